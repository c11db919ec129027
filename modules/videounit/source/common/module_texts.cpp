// Version texts and the names of error codes, which need no instance.
#include <algorithm>

#include "common/version/version_text.h"
#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_bannerlogo.h"
#include "imagelib/include/img_crossfilter.h"
#include "imagelib/include/img_deblock.h"
#include "imagelib/include/img_deinterlace.h"
#include "imagelib/include/img_logo.h"
#include "imagelib/include/img_motionsurveil.h"
#include "imagelib/include/img_resizer.h"
#include "imagelib/include/img_temporalfilter.h"
#include "videounit/source/common/entry.h"
#include "videounit/source/common/frame_errors.h"
#include "videounit/source/common/registry.h"

namespace orv {
namespace {

using AnalyzeOperation = u32 (*)(u32 code, s32 length, char* buffer);

// The order here is the order of asking. If two modules knew the same code, the earlier one would
// name it.
constexpr AnalyzeOperation kEncoderImageModules[] = {
    ImgResizerAnalyzeErrorCode,    ImgLogoAnalyzeErrorCode,          ImgBannerAnalyzeErrorCode,
    ImgBannerLogoAnalyzeErrorCode, ImgMotionSurveilAnalyzeErrorCode, ImgTemporalFilterAnalyzeErrorCode,
    ImgDeinterlaceAnalyzeErrorCode};

// A decoder has deblocking and the cross filter in place of the encoder's temporal filter and
// deinterlacer, so codes of those two are not looked up for it.
constexpr AnalyzeOperation kDecoderImageModules[] = {ImgDeblockAnalyzeErrorCode,      ImgCrossFilterAnalyzeErrorCode,
                                                     ImgResizerAnalyzeErrorCode,      ImgLogoAnalyzeErrorCode,
                                                     ImgBannerAnalyzeErrorCode,       ImgBannerLogoAnalyzeErrorCode,
                                                     ImgMotionSurveilAnalyzeErrorCode};

u32 VideoUnitAnalyzeSelfError(u32 code, s32 length, char* buffer) {
    // The missing buffer gets its own error before the table is searched for a name to write.
    if (!buffer) return kFrameErrors["ERR_VID_SELF_ANALYZE_ERROR_CODE_INPUT_BUFFER"];
    return kFrameErrors.Analyze(code, length, buffer);
}

// Asks the codecs and then the image modules, until one writes a name.
template <class Desc>
bool AskModules(std::span<const Desc* const> codecs, std::span<const AnalyzeOperation> imageModules, u32 code,
                s32 length, char* buffer) {
    // A module knows the code if its function returns 0, which also means that the name is in the
    // buffer. A missing function counts as not knowing.
    const auto knows = [&](AnalyzeOperation analyze) { return analyze && analyze(code, length, buffer) == 0; };
    // Registry entries may be null or have no operations; both are passed over.
    for (const Desc* codec : codecs)
        if (codec && codec->operations && knows(codec->operations->AnalyzeErrorCode)) return true;
    // The search ends at the first module that answers, so later ones cannot overwrite the name.
    return std::ranges::any_of(imageModules, knows);
}

// Codecs and modules that do not know the code answer with errors of their own, which are dropped.
// The host gets this single failure code when nobody knew it.
u32 VideoUnitEncAnalyzeCodecError(u32 code, s32 length, char* buffer) {
    if (AskModules(EncoderRegistry(), kEncoderImageModules, code, length, buffer)) return 0;
    return kFrameErrors["ERR_VID_ENC_ANALYZE_ERRORCODE_FAILED"];
}

// This differs from the encoder's search in the registry, the module list and the failure code.
u32 VideoUnitDecAnalyzeCodecError(u32 code, s32 length, char* buffer) {
    if (AskModules(DecoderRegistry(), kDecoderImageModules, code, length, buffer)) return 0;
    return kFrameErrors["ERR_VID_DEC_ANALYZE_ERRORCODE_FAILED"];
}

u32 VideoUnitEncGetVersion(char* buffer, s32 length, s32* textLength) {
    // The three codes stand in the order handle, pointer, length, and WriteVersionText picks from
    // them, so hosts see encoder errors here and decoder errors in the twin below.
    return WriteVersionText(
        "Version: video.videounitenc_v301.028", buffer, length, textLength,
        {kFrameErrors["ERR_VID_ENC_GET_VERSION_HANDLE"], kFrameErrors["ERR_VID_ENC_GET_VERSION_POINTER"],
         kFrameErrors["ERR_VID_ENC_GET_VERSION_LENGTH"]});
}

u32 VideoUnitDecGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText(
        "Version: video.videounitdec_v301.032", buffer, length, textLength,
        {kFrameErrors["ERR_VID_DEC_GET_VERSION_HANDLE"], kFrameErrors["ERR_VID_DEC_GET_VERSION_POINTER"],
         kFrameErrors["ERR_VID_DEC_GET_VERSION_LENGTH"]});
}

}  // namespace
}  // namespace orv

using namespace orv;

// The handle is not read, so a host can pass null, for instance to name the error of a failed
// Open.
ORV_ENTRY u32 VideoUnitEncoderAnalyzeErrorCode(const VideoUnitEncoder*, u32 code, s32 length, char* buffer) {
    const u32 own = VideoUnitAnalyzeSelfError(code, length, buffer);
    // Only an unknown code is passed on to the codecs and modules. Success and other errors, such
    // as that for a missing buffer, are returned at once.
    return own == VID_ERR_CODE_UNKNOWN ? VideoUnitEncAnalyzeCodecError(code, length, buffer) : own;
}

ORV_ENTRY u32 VideoUnitDecoderAnalyzeErrorCode(const VideoUnitDecoder*, u32 code, s32 length, char* buffer) {
    const u32 own = VideoUnitAnalyzeSelfError(code, length, buffer);
    // The frame's own table serves both directions; only the search behind it is the decoder's.
    return own == VID_ERR_CODE_UNKNOWN ? VideoUnitDecAnalyzeCodecError(code, length, buffer) : own;
}

ORV_ENTRY u32 VideoUnitEncoderGetVersion(char* buffer, s32 length, s32* textLength, u32 codecId) {
    // This id asks for the version of the frame itself, so it is handled before the codec lookup.
    if (codecId == VID_CODEC_VIDEOUNIT) return VideoUnitEncGetVersion(buffer, length, textLength);
    const VidEncoderOps* codec = VideoUnitFindEncoder(codecId);
    // An id without a codec and a codec without a version function give different errors, so a
    // host can tell the two apart.
    if (!codec) return kFrameErrors["ERR_VID_SELF_ENC_TYPE"];
    if (!codec->GetVersion) return kFrameErrors["ERR_VID_SELF_ENC_VERSION"];
    return codec->GetVersion(buffer, length, textLength);
}

ORV_ENTRY u32 VideoUnitDecoderGetVersion(char* buffer, s32 length, s32* textLength, u32 codecId) {
    if (codecId == VID_CODEC_VIDEOUNIT) return VideoUnitDecGetVersion(buffer, length, textLength);
    const VidDecoderOps* codec = VideoUnitFindDecoder(codecId);
    if (!codec) return kFrameErrors["ERR_VID_SELF_DEC_TYPE"];
    // GetVersion is optional in a decoder's table and must be tested before the call.
    if (!codec->GetVersion) return kFrameErrors["ERR_VID_SELF_DEC_VERSION"];
    return codec->GetVersion(buffer, length, textLength);
}
