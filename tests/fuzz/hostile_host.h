// A host that feeds a decoder any bytes through the exported functions. The first bytes of its input choose size, mode,
// layout, items and flags; the rest is the stream. Every buffer is exactly as large as the public header asks.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"
#include "orvconvert/formats.h"
#include "runtime/include/dec_workers.h"

namespace orv::test {

constexpr size_t kHostChoiceBytes = 8;  // all zeros: a plain host of pictures up to 352x288

// Keeps one decoder from construction to destruction; between them Decode and Flush may be called
// in any number. The record param_ points at members of this object (items_, mode_, and through
// items_ the chosen items), which is why it must not be copied.
class HostileHost {
 public:
    // Reads choices[0] to choices[7], so the caller must pass at least kHostChoiceBytes. The size
    // has to be set before ChooseOutput and ChooseItems, which read it back from param_.
    HostileHost(const StreamFormat& format, ByteSpan choices) : whims_(choices[6] + 1u), moody_(choices[7] & 1) {
        constexpr s32 kSizes[][2] = {{352, 288}, {176, 144}, {200, 152}, {64, 64},   {320, 180}, {198, 150},
                                     {16, 16},   {352, 240}, {256, 256}, {352, 480}, {128, 96},  {416, 240}};
        const auto [width, height] = kSizes[choices[0] % std::size(kSizes)];
        param_.tCodec = {format.codecId, 0, width, height, &items_};
        ChooseOutput(choices[1], choices[2]);
        ChooseItems(choices[3], choices[4]);
        // The rule is set outside the instance, so it must be in place before the open, and the
        // destructor puts kBySize back for the next input.
        DecSetWorkerRule(choices[5] % 4 == 1 ? DecWorkerRule::kAlways : DecWorkerRule::kBySize);
        // One entry for each 16x16 block, with partial blocks counted whole: 200x152 gives 13 * 10
        // = 130.
        mbInfo_.resize(static_cast<size_t>((width + 15) / 16 * ((height + 15) / 16)));
        // A refused open is a normal outcome: Decode and Flush then do nothing.
        if (VideoUnitDecoderOpen(&decoder_, &param_) != 0) decoder_ = nullptr;
    }
    ~HostileHost() {
        if (decoder_) VideoUnitDecoderClose(decoder_);
        DecSetWorkerRule(DecWorkerRule::kBySize);
    }
    HostileHost(const HostileHost&) = delete;
    HostileHost& operator=(const HostileHost&) = delete;

    void Decode(ByteSpan unit) {
        if (!decoder_) return;
        const std::vector<u8> copy(unit.begin(), unit.end());  // with nothing behind it
        VidDecInput input = {};
        input.pu8Stream = copy.data();
        input.l32Length = static_cast<s32>(copy.size());
        input.u8MbInfo = Whim(2);
        input.u32Flags = (Whim(2) ? 3 : 0) | (Whim(8) ? VID_DECFLAG_NO_OUTPUT : 0) |
                         (Whim(8) ? VID_DECFLAG_DEINTERLACE : 0) | (Whim(16) ? VID_DECFLAG_FORGET_PARAM_SETS : 0);
        Process(input);
        if (Whim(16)) Flush();
        // Hands over the unchanged record again between two units. A refusal is ignored, as
        // decoding simply goes on.
        if (Whim(16)) VideoUnitDecoderSetParam(decoder_, &param_);
    }

    // Calls the decoder without a stream until it answers VID_NO_PICTURE. Any other answer, an
    // error too, counts as not yet finished, so a decoder that never gets there aborts after its
    // 101st call instead of hanging.
    void Flush() {
        constexpr s32 kMostCalls = 100;
        VidDecInput input = {};
        input.u8Flush = 1;
        input.u32Flags = Whim(4) ? VID_DECFLAG_NO_OUTPUT : 0;
        for (s32 calls = 0; decoder_ && Process(input) != VID_NO_PICTURE; ++calls)
            if (calls == kMostCalls) std::abort();
    }

 private:
    // True about once in oneIn draws. A host that is not moody draws nothing and gets false
    // throughout.
    bool Whim(u32 oneIn) { return moody_ && whims_() % oneIn == 0; }

    // An even layout byte chooses direct mode, an odd one filter mode with a layout of its own.
    // For example, layout 7 gives 7 / 2 % 5 = 3, which is VID_YUV_NV12.
    void ChooseOutput(u8 layout, u8 size) {
        constexpr u32 kLayouts[] = {VID_YUV_420, VID_YUV_422, VID_YUV_422P, VID_YUV_NV12, VID_YUV_YUYV};
        s32 width = param_.tCodec.l32MaxWidth, height = param_.tCodec.l32MaxHeight;
        param_.ptMode = &mode_;
        if (layout % 2 == 0) {
            mode_ = {VID_DECMODE_DIRECT, 0};
            // Direct mode needs room for sides rounded up to 16: 200x152 becomes 208x160, which is
            // 49920 bytes.
            picture_.resize(static_cast<size_t>(AlignUp(width, 16) * AlignUp(height, 16) * 3 / 2));
            return;
        }
        mode_ = {VID_DECMODE_FILTER, size % 4};
        const u32 type = kLayouts[layout / 2 % std::size(kLayouts)];
        // Asks for an output size that does not depend on the size the decoder was opened with.
        if (size & 4) width = 96, height = 64;
        param_.tOutput = {type, VID_IMAGE_FRAME, width, height, 0, 0};
        const bool is420 = type == VID_YUV_420 || type == VID_YUV_NV12;
        // The 4:2:0 layouts take one and a half bytes a pixel, the others two: 96x64 needs 9216 or
        // 12288.
        picture_.resize(static_cast<size_t>(is420 ? width * height * 3 / 2 : width * height * 2));
    }

    void ChooseItems(u8 which, u8 values) {
        // One byte is split into three values: 75 gives 75 % 8 = 3 threads, 75 / 8 % 4 = 1 for
        // deinterlacing and 75 / 32 % 4 = 2 for the hint.
        threads_ = {VID_ITEM_DEC_THREADS, 1, values % 8};
        deinterlace_ = {VID_ITEM_DEC_DEINTERLACE, 1, values / 8 % 4};
        hint_ = {VID_ITEM_DEC_STRUCT_HINT, param_.tCodec.l32MaxWidth, param_.tCodec.l32MaxHeight, values / 32 % 4};
        void* const all[] = {&threads_, &deinterlace_, &hint_, &validMap_, &digest_};
        // Each of the five lowest bits adds one item, packed to the front so that the first
        // l32Count pointers are set. With which = 5, the list holds threads_ and then hint_.
        for (size_t i = 0; i < std::size(all); ++i)
            if (which >> i & 1) chosen_[items_.l32Count++] = static_cast<VidParamItem*>(all[i]);
    }

    // Makes one decoder call with fresh output items and returns its answer. The caller must have
    // checked that decoder_ is not null.
    u32 Process(VidDecInput& input) {
        VidDecOutItem validArea = {VID_ITEM_DEC_OUT_VALID_AREA, 0, {}, 0}, digest = {VID_ITEM_DEC_OUT_DIGEST, 0, {}, 0};
        VidParamItem* const outItems[] = {reinterpret_cast<VidParamItem*>(&validArea),
                                          reinterpret_cast<VidParamItem*>(&digest)};
        VidParamList list = {VID_PARAM_LIST_MAGIC, 2, outItems};
        VidDecOutput output = {};
        const bool needsNoBuffer = input.u32Flags & VID_DECFLAG_NO_OUTPUT;
        // Without output the picture pointer may be null; a moody host tries both.
        output.pu8Picture = needsNoBuffer && Whim(2) ? nullptr : picture_.data();
        output.ptMbInfo = mbInfo_.data();
        output.ptItems = &list;
        const u32 answer = VideoUnitDecoderProcess(decoder_, &input, &output);
        char name[200];
        // Success and VID_NO_PICTURE are not errors, so only answers above them are looked up.
        if (answer > VID_NO_PICTURE && VideoUnitDecoderAnalyzeErrorCode(decoder_, answer, sizeof name, name) != 0)
            std::abort();  // every code has a name
        return answer;
    }

    std::minstd_rand whims_;
    bool moody_;  // sets flags, flushes and calls SetParam on whims
    VidDecParam param_ = {};
    VidDecModeParam mode_ = {};
    VidDecThreadItem threads_ = {};
    VidDeinterlaceItem deinterlace_ = {};
    VidStructHintItem hint_ = {};
    VidSwitchItem validMap_ = {VID_ITEM_DEC_VALID_MAP, 1}, digest_ = {VID_ITEM_DEC_DIGEST_CHECK, 1};
    VidParamItem* chosen_[5] = {};
    VidParamList items_ = {VID_PARAM_LIST_MAGIC, 0, chosen_};
    std::vector<u8> picture_;
    std::vector<VidMbInfo> mbInfo_;
    VideoUnitDecoder* decoder_ = nullptr;
};

// Too short an input is dropped before first() and subspan(), which need the choice bytes to be
// there. The remaining bytes are split into units by the format's own syntax, and the last flush
// fetches the pictures still held back.
inline void RunHostileHost(const StreamFormat& format, ByteSpan input) {
    constexpr s32 kMostUnits = 24;  // tiny units can each cost a whole picture
    if (input.size() < kHostChoiceBytes) return;
    HostileHost host(format, input.first(kHostChoiceBytes));
    AccessUnits units(input.subspan(kHostChoiceBytes), format.syntax());
    ByteSpan unit;
    for (s32 count = 0; count < kMostUnits && !(unit = units.Next()).empty(); ++count)
        host.Decode(unit);
    host.Flush();
}

}  // namespace orv::test
