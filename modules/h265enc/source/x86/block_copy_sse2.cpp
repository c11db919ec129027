// Saves blocks of samples and fills blocks of motion vectors, with SSE2.
#include "common/simd/vectors.h"
#include "h265enc/include/kernel_forms.h"

namespace orv::h265enc {

using namespace simd;

void H265EncSaveBuf_sse2(Plane to, ConstPlane from, s32 size) {
    h265::WithBlockSize(std::countr_zero(static_cast<u32>(size)), [=]<s32 kLog2Size>() {
        constexpr s32 kSize = 1 << kLog2Size, kWidth = std::min(kSize, 16);
        for (s32 y = 0; y < kSize; ++y)
            for (s32 x = 0; x < kSize; x += kWidth)
                StoreRow<kWidth>(to.At(x, y).samples, LoadRow<kWidth>(from.At(x, y).samples));
    });
}

// A vector holds two partitions; most PUs have four in a row.
void H265EncSetMvValue_sse2(PlaneOf<H265EncPartition> partitions, s32 columns, s32 rows, H265EncPartition value) {
    const Vector two = _mm_set1_epi64x(std::bit_cast<s64>(value));
    const auto strip = [=](s32 x, auto store) {
        for (s32 y = 0; y < rows; ++y)
            store(partitions.At(x, y).samples);
    };
    for (s32 x = 0; x + 4 <= columns; x += 4)
        strip(x, [=](H265EncPartition* at) { Store16(at, two), Store16(at + 2, two); });
    if (columns & 2) strip(columns & ~3, [=](H265EncPartition* at) { Store16(at, two); });
    if (columns & 1) strip(columns - 1, [=](H265EncPartition* at) { Store8(at, two); });
}

}  // namespace orv::h265enc
