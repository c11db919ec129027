// The parameter record of an encoder as the options ask for it, with everything that it points to.
#pragma once

#include <orvcodec/orvcodec.h>

#include "formats.h"
#include "options.h"

class EncoderRecord {
 public:
    // For pictures of the given size that come at the given rate.
    EncoderRecord(const StreamFormat& format, const Options& options, Size input, double rate);
    EncoderRecord(const EncoderRecord&) = delete;
    EncoderRecord& operator=(const EncoderRecord&) = delete;

    VidEncParam* Param() { return &param_; }

    // Room for any picture of this encoder.
    size_t StreamBytes() const;

 private:
    void SetRates(const EncoderLimits& limits, const Options& options, double rate);
    void SetItems(int threads);

    VidEncParam param_ = {};
    VidEncPreProcParam preProc_ = {};
    VidEncThreadItem threads_ = {};
    VidSwitchItem forFiles_ = {};
    VidParamItem* items_[2] = {};
    VidParamList list_ = {};
};
