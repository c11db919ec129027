// A recorder of the H.264 encoder that also knows its digests.
#pragma once

#include "h264enc/insides.h"
#include "support/encoder_params.h"

namespace orv::h264enc {

using test::Items;
using test::Scene;
using test::WithFields;
using test::WithQp;

VidEncParam Record(s32 width, s32 height, u32 flags = 0, const void* items = nullptr);

class Recorder : public test::Recorder {
 public:
    explicit Recorder(const VidEncParam& record) : test::Recorder(kInsides, record) { EXPECT_EQ(codec.opened, 0u); }

    H264EncHandle& Handle() const { return *static_cast<H264EncHandle*>(codec.handle); }

    // Our decoder must give the reconstructions and accept the digests.
    void ExpectDecodes() const;
};

}  // namespace orv::h264enc
