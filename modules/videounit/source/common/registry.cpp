/*
 * Keeps one fixed table of encoder descriptors and one of decoder descriptors, and finds a codec's
 * operations in them by its id. The registry functions hand out the whole tables, sentinels and
 * null places included, while the two lookups go through the same tables with Find.
 */
#include "videounit/source/common/registry.h"

namespace orv {

// Weak: a program may link any choice of codecs.
#define ORV_WEAK __attribute__((weak))
// The address of a weak descriptor that nobody defines is null instead of an error at link time,
// so it has to be tested before it is read.
extern ORV_WEAK const VidEncoderDesc MPEG4_ENC, H264_ENC, H263_ENC, H265_ENC, MPEG2_ENC, JPEG_ENC;
extern ORV_WEAK const VidDecoderDesc MPEG4_DEC, H264_DEC, H263_DEC, H265_DEC, SVAC2_DEC, MPEG2_DEC, JPEG_DEC, SVAC_DEC;

namespace {

constexpr VidEncoderDesc kEncBegin = {0, nullptr, "VID_ENC_BEGIN"};
constexpr VidEncoderDesc kEncEnd = {0, nullptr, "VID_ENC_END"};
const VidEncoderDesc* const kEncoders[] = {&kEncBegin, &MPEG4_ENC, &H264_ENC, &H263_ENC,
                                           &H265_ENC,  &MPEG2_ENC, &JPEG_ENC, &kEncEnd};

constexpr VidDecoderDesc kDecBegin = {0, nullptr, "VID_DEC_BEGIN"};
constexpr VidDecoderDesc kDecEnd = {0, nullptr, "VID_DEC_END"};
const VidDecoderDesc* const kDecoders[] = {&kDecBegin, &MPEG4_DEC, &H264_DEC, &H263_DEC, &H265_DEC,
                                           &SVAC2_DEC, &MPEG2_DEC, &JPEG_DEC, &SVAC_DEC, &kDecEnd};

// The first match wins. Id 0 matches the opening sentinel and so gives null, just like an unknown
// id.
template <class Ops>
const Ops* Find(std::span<const VidCodecDesc<Ops>* const> registry, u32 codecId) {
    for (const VidCodecDesc<Ops>* codec : registry)
        if (codec && codec->codecId == codecId) return codec->operations;
    return nullptr;
}

}  // namespace

std::span<const VidEncoderDesc* const> EncoderRegistry() {
    return kEncoders;
}

std::span<const VidDecoderDesc* const> DecoderRegistry() {
    return kDecoders;
}

const VidEncoderOps* VideoUnitFindEncoder(u32 codecId) {
    return Find(EncoderRegistry(), codecId);
}

const VidDecoderOps* VideoUnitFindDecoder(u32 codecId) {
    return Find(DecoderRegistry(), codecId);
}

}  // namespace orv
