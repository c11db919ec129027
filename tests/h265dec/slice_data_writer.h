// Random coding tree units for H265StreamWriter: PCM, intra and inter blocks whose residuals are a single DC level.
#pragma once

#include "common/cabac/cabac_encoder.h"
#include "common/h265/cabac_contexts.h"
#include "h265dec/stream_writer.h"

namespace orv::test {

// Draws each choice at random and codes it at once, writing just those syntax elements that a
// decoder would read at that point. A caller begins a region, codes CTUs with Continue between
// them, and takes the bytes with EndSegment. The tools and the random engine are held by reference
// and must outlive the writer.
class H265SliceDataWriter {
 public:
    static constexpr s32 kQp = 38, kActiveReferences = 2, kPcmBits = 6;

    H265SliceDataWriter(const H265Tools& tools, std::mt19937& random)
        : tools_(tools), random_(random), blocks_(static_cast<size_t>(tools.width * tools.height / 64)) {}

    // Slices and tiles are regions: each starts its contexts anew, and sees no neighbours in another.
    void BeginRegion(s32 lists) {
        lists_ = lists;
        // A new number makes all blocks marked so far foreign without clearing them. Blocks start
        // with region 0 and the first region is 1, so none matches by chance.
        ++region_;
        for (s32 i = 0; i < h265::kContextCount; ++i) {
            const s32 value = h265::kContextInitValues[lists][i];
            models_[i] = CabacInitialState(h265::ContextSlope(value), h265::ContextOffset(value), kQp);
        }
    }

    void Ctu(s32 x, s32 y) {
        Sao(x, y);
        const bool split = tools_.log2MinCb == 3 && RandomBin(h265::kCtxSplitCuFlag + Neighbours(x, y, &Block::small));
        for (s32 i = 0; i < (split ? 4 : 1); ++i)
            CodingUnit(x + 8 * (i & 1), y + 8 * (i >> 1), split ? 3 : 4);
    }

    // Codes the terminating bin as 0, which says after a CTU that the segment goes on and in an
    // intra unit that no PCM samples follow. Finish codes the same bin as 1.
    void Continue() { coder_.Continue(); }
    // The next substream goes on in the same buffer, right behind the bytes of this one.
    void EndCode() { coder_ = CabacEncoder(data_.data(), std::ssize(data_), coder_.Finish()); }
    s64 BytesSoFar() const { return coder_.Position() / 8; }

    // Goes back to the start of the buffer but leaves the context models alone, so that a
    // dependent segment carries on with them.
    Bytes EndSegment() {
        const Bytes segment(data_.begin(), data_.begin() + static_cast<ptrdiff_t>(coder_.Finish()));
        coder_ = CabacEncoder(data_.data(), std::ssize(data_));
        return segment;
    }

 private:
    struct Block {
        s32 region;
        bool small, skipped;
    };

    // The remainder is taken by hand because the standard fixes the output of mt19937 but not that
    // of its distributions. The same seed thus gives the same stream with every library.
    u32 Below(u32 limit) { return static_cast<u32>(random_() % limit); }
    bool Bin(s32 model, bool bin) {
        coder_.Decision(models_[model], bin);
        return bin;
    }
    bool RandomBin(s32 model, u32 oneIn = 2) { return Bin(model, Below(oneIn) == 0); }
    u32 RandomBits(u32 count) {
        const u32 bits = Below(1u << count);
        coder_.BypassBins(bits, count);
        return bits;
    }
    u32 RandomUnary(u32 limit) {
        u32 value = 0;
        // At the limit no closing 0 is written, as a decoder that knows the limit doesn't read
        // one.
        while (value < limit && RandomBits(1))
            ++value;
        return value;
    }

    // One entry covers 8 by 8 samples. At a width of 80, the place (16, 8) gives 80 / 8 + 2 = 12.
    Block& At(s32 x, s32 y) { return blocks_[static_cast<size_t>(y / 8 * tools_.width / 8 + x / 8)]; }
    bool Has(s32 x, s32 y) { return x >= 0 && y >= 0 && At(x, y).region == region_; }
    s32 Neighbours(s32 x, s32 y, bool Block::*flag) {
        return (Has(x - 1, y) && At(x - 1, y).*flag) + (Has(x, y - 1) && At(x, y - 1).*flag);
    }

    // Edge offsets for luma.
    void Sao(s32 x, s32 y) {
        // A merged CTU takes over its neighbour's offsets, so nothing more may be coded. Left is
        // asked before above.
        if (Has(x - 1, y) && RandomBin(h265::kCtxSaoMergeFlag, 4)) return;
        if (Has(x, y - 1) && RandomBin(h265::kCtxSaoMergeFlag, 4)) return;
        Bin(h265::kCtxSaoTypeIdx, true);
        coder_.Bypass(true);
        for (s32 i = 0; i < 4; ++i)
            RandomUnary(7);
        // The edge direction. Signs are not coded for edge offsets, as they follow from the
        // category.
        RandomBits(2);
    }

    void CodingUnit(s32 x, s32 y, s32 log2Size) {
        const bool skipped = lists_ > 0 && RandomBin(h265::kCtxCuSkipFlag + Neighbours(x, y, &Block::skipped), 3);
        for (s32 i = 0; i < (log2Size == 4 ? 4 : 1); ++i)
            At(x + 8 * (i & 1), y + 8 * (i >> 1)) = {region_, log2Size == 3, skipped};
        if (skipped)
            MergeIndex();
        else if (lists_ == 0 || RandomBin(h265::kCtxPredModeFlag, 6))
            IntraUnit(log2Size);
        else
            InterUnit(log2Size);
    }

    void IntraUnit(s32 log2Size) {
        if (log2Size == tools_.log2MinCb) Bin(h265::kCtxPartMode, true);
        if (Below(2)) return Pcm(log2Size);
        Continue();
        RandomBin(h265::kCtxPrevIntraLumaPredFlag) ? RandomUnary(2) : RandomBits(5);
        Bin(h265::kCtxIntraChromaPredMode, false);
        TransformTree(log2Size, true);
    }

    // Nearly flat, so that the deblocking filter takes hold.
    void Pcm(s32 log2Size) {
        // Finishing the code tells that PCM follows and gives the byte where the raw samples
        // start. The arithmetic coder then begins afresh behind them.
        const s64 start = coder_.Finish();
        BitWriter samples(data_.data() + start, std::ssize(data_) - start);
        const u32 level = 28 + Below(6);
        // Luma and both chroma planes: 3 << 7 = 384 samples for a block of 16, that is 256 + 2 *
        // 64.
        for (s32 i = 0; i < 3 << (2 * log2Size - 1); ++i)
            samples.Bits(level + (Below(8) == 0), kPcmBits);
        coder_ = CabacEncoder(data_.data(), std::ssize(data_), start + samples.Flush());
    }

    void InterUnit(s32 log2Size) {
        s32 units = 1;
        if (!RandomBin(h265::kCtxPartMode)) {
            const bool rows = RandomBin(h265::kCtxPartMode + 1), mayQuarter = log2Size == 4 && tools_.log2MinCb == 4;
            // The third bin exists just for an upright split of a smallest block of 16. The order
            // of the conditions keeps it from being written elsewhere.
            units = !rows && mayQuarter && !RandomBin(h265::kCtxPartMode + 2) ? 4 : 2;
        }
        bool merged = false;
        for (s32 i = 0; i < units; ++i) {
            merged = RandomBin(h265::kCtxMergeFlag);
            // The halves of an 8 by 8 block may not predict from both lists, so the bin for that
            // is left out.
            merged ? MergeIndex() : ExplicitMotion(4 - log2Size, log2Size == 4 || units == 1);
        }
        // An undivided merged unit without a residual would have been coded as skipped. The flag
        // is therefore not sent for it and the residual is taken as given.
        if ((merged && units == 1) || RandomBin(h265::kCtxRqtRootCbf)) TransformTree(log2Size, false);
    }

    void MergeIndex() {
        if (RandomBin(h265::kCtxMergeIdx)) RandomUnary(3);
    }

    void ExplicitMotion(s32 depth, bool mayUseBoth) {
        const bool both = lists_ == 2 && mayUseBoth && RandomBin(h265::kCtxInterPredIdc + depth);
        if (lists_ == 2 && !both) RandomBin(h265::kCtxInterPredIdc + 4);
        for (s32 list = 0; list <= both; ++list) {
            RandomBin(h265::kCtxRefIdx);
            // Both components are flagged as above 1, so the remainder coded below is the size
            // less 2. At most that is 899 + 2 = 901 quarter samples, about 225 whole ones.
            for (const s32 model : {h265::kCtxAbsMvdGreater0, h265::kCtxAbsMvdGreater1}) {
                Bin(model, true);
                Bin(model, true);
            }
            for (s32 component = 0; component < 2; ++component) {
                coder_.BypassExpGolomb(Below(Below(16) ? 12 : 900), 1);  // now and then far out of the picture
                RandomBits(1);
            }
            RandomBin(h265::kCtxMvpFlag);
        }
    }

    // One level deep, luma alone.
    void TransformTree(s32 log2Size, bool intra) {
        const bool split = log2Size > tools_.log2MinTb && RandomBin(h265::kCtxSplitTransformFlag + 5 - log2Size);
        // With both chroma flags 0 at the top, the parts of a split tree code none of their own.
        Bin(h265::kCtxCbfChroma, false);
        Bin(h265::kCtxCbfChroma, false);
        for (s32 i = 0; i < (split ? 4 : 1); ++i) {
            // For an undivided inter block the luma flag isn't sent: with no chroma coded, a
            // residual must be luma.
            if ((intra || split) && !RandomBin(h265::kCtxCbfLuma + !split)) continue;
            const s32 bySize = 3 * (log2Size - split - 2);
            // The last position is (0, 0), so the DC level is the one coefficient, of size 1 and
            // with a random sign.
            Bin(h265::kCtxLastXPrefix + bySize, false);
            Bin(h265::kCtxLastYPrefix + bySize, false);
            Bin(h265::kCtxGreater1Flag + 1, false);
            RandomBits(1);
        }
    }

    const H265Tools& tools_;
    std::mt19937& random_;
    std::vector<Block> blocks_;
    Bytes data_ = Bytes(1 << 16);
    // Must stay behind data_ in the class, as members are initialised in order of declaration.
    // Resizing data_ would leave the coder with a dangling pointer.
    CabacEncoder coder_{data_.data(), std::ssize(data_)};
    CabacState models_[h265::kContextCount] = {};
    s32 lists_ = 0, region_ = 0;
};

}  // namespace orv::test
