// The image modules behind the codec of a decoder, and the buffers between them.
#pragma once

#include "imagelib/include/img_crossfilter.h"
#include "imagelib/include/img_deblock.h"
#include "videounit/source/common/decoder_settings.h"
#include "videounit/source/common/overlays.h"

namespace orv {

class DecoderChain {
 public:
    // Takes the buffers, and opens the modules whose memory depends on the largest picture.
    u32 Open(const DecoderSettings& settings, VideoManager* manager);

    // Opens and changes the modules as the settings want it.
    u32 Configure(const DecoderSettings& settings, ImgBannerLogoParam& movingLogos);

    // Brings the modules back to the former settings after a change that was refused, here or by the codec.
    void Restore(const DecoderSettings& settings);

    void TakeOverlays(const DecoderChain& other) { overlays_.TakeOver(other.overlays_); }

    u8* BufferForCodec(const DecoderSettings& settings) const;
    void ClearBuffers();

    // Follows the codec's pictures in size and fields; a failure leaves it to the next picture to try again.
    u32 VideoUnitDecReconfigure(const DecoderSettings& settings, const VidDecOutput& decoded);

    // Brings the codec's picture into the host's buffer.
    u32 Process(const DecoderSettings& settings, u8* decodedPicture, u8* output) const;

    u32 GetStatus(const DecoderSettings& settings, VidDecParam& param) const;
    void VideoUnitDecCloseChain();

 private:
    void VideoUnitDecOpenDeblock(const DecodedPicture& largest);
    u32 VideoUnitDecOpenCross(const DecodedPicture& largest);

    u32 SetSource(const DecoderSettings& settings, const DecodedPicture& source);
    u32 VideoUnitDecSetResizer(const DecoderSettings& settings, const DecodedPicture& source);
    void VideoUnitDecSetCross(const DecoderSettings& settings, const DecodedPicture& source);
    void VideoUnitDecSetDeblock(const DecoderSettings& settings, const DecodedPicture& source);
    bool Deblocks(const DecoderSettings& settings) const;

    u32 FilterCrosswise(const ImgPicture& picture) const;
    u32 VideoUnitDecDeblockPicture(ImgPicture& picture) const;
    u32 VideoUnitDecGetResizerStatus(const DecoderSettings& settings, VidDecParam& param) const;

    VideoManager* manager_ = nullptr;
    s64 bufferBytes_ = 0;
    u8* decodeBuffer_ = nullptr;
    u8* deblockBuffer_ = nullptr;  // the codec writes here while pictures are deblocked into the decode buffer
    DecodedPicture source_;        // what the modules are set up for; empty after a failure
    bool crossFilterFits_ = false;
    bool deblockFits_ = false;
    ImageStage<ImgCrossFilterOpen, ImgCrossFilterSetParam, ImgCrossFilterClose> crossFilter_;
    ImageStage<ImgDeblockOpen, ImgDeblockSetParam, ImgDeblockClose> deblock_;
    ImageStage<ImgResizerOpen, ImgResizerSetParam, ImgResizerClose> converter_;
    MotionStage motion_;
    Overlays overlays_;
};

}  // namespace orv
