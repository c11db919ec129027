#include "formats.h"

#include <orvcodec/orvcodec.h>

static constexpr StreamFormat kFormats[] = {
    {".jpg", VID_CODEC_JPEG, nullptr},
    {".264", VID_CODEC_H264, H264UnitRole},
};

const StreamFormat* FindFormat(const std::string& ending) {
    for (const StreamFormat& format : kFormats)
        if (ending == format.ending) return &format;
    return nullptr;
}
