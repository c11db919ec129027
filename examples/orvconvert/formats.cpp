#include "formats.h"

#include <orvcodec/orvcodec.h>

constexpr uint32_t kWeakestPostFilter = 3;

// clang-format off
constexpr StreamFormat kFormats[] = {
    // ending  codec            syntax       parallel  flags                 rates  qp  bits  tools  threads
    {".jpg",   VID_CODEC_JPEG,  JpegSyntax},
    {".264",   VID_CODEC_H264,  H264Syntax,  true,     0,                  {1,  30, 51, 0.12, true,  true}},
    {".265",   VID_CODEC_H265,  H265Syntax,  true,     0,                  {1,  60, 51, 0.10, false, true}},
    {".m4v",   VID_CODEC_MPEG4, Mpeg4Syntax, false,    kWeakestPostFilter, {1,  30, 31, 0.18, true,  false}},
    {".263",   VID_CODEC_H263,  H263Syntax,  false,    0,                  {1,  30, 31, 0.20, true,  false}},
    {".m2v",   VID_CODEC_MPEG2, Mpeg2Syntax, false,    0,                  {25, 30, 31, 0.22, true,  false}},
    {".svac",  VID_CODEC_SVAC,  SvacSyntax,  true},
    {".svac2", VID_CODEC_SVAC2, Svac2Syntax, true},
};
// clang-format on

const StreamFormat* FindFormat(const std::string& ending) {
    for (const StreamFormat& format : kFormats)
        if (ending == format.ending) return &format;
    return nullptr;
}
