/*
 * Hashes a byte stream by folding each block of 64 bytes into four state words. Update sends whole
 * blocks straight from the caller's buffer to Blocks and keeps an incomplete tail in pending_ for
 * the next call. Final feeds the padding and the length through Update too, then copies the state
 * out. The byte count is both the message length and, modulo 64, the fill of pending_, so the two
 * must change together.
 */
#include "common/md5/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace orv {
namespace {

constexpr size_t kBlockBytes = 64;

// The integer part of 2^32 |sin(i + 1)|
constexpr u32 kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};

constexpr int kRotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

u32 Mix(int round, u32 b, u32 c, u32 d) {
    switch (round) {
        case 0:
            return (b & c) | (~b & d);
        case 1:
            return (b & d) | (c & ~d);
        case 2:
            return b ^ c ^ d;
        default:
            return c ^ (b | ~d);
    }
}

}  // namespace

void Md5::Blocks(const u8* data, size_t count) {
    constexpr int kFirstWord[4] = {0, 1, 5, 0}, kWordStep[4] = {1, 5, 3, 7};
    for (; count > 0; --count, data += kBlockBytes) {
        u32 words[16];
        std::memcpy(words, data, kBlockBytes);  // little-endian, like the processor
        auto [a, b, c, d] = state_;
        for (int i = 0; i < 64; ++i) {
            const int round = i / 16;
            // The round's first 16 * round steps vanish modulo 16, so i needs no reduction: i = 16
            // takes word 1, i = 17 word 6.
            const u32 word = words[(kFirstWord[round] + kWordStep[round] * i) % 16];
            const u32 sum = a + Mix(round, b, c, d) + word + kSines[i];
            a = d;
            d = c;
            c = b;
            b += std::rotl(sum, kRotations[round][i % 4]);
        }
        // The structured binding copied the state, so state_ still holds the values from before
        // this block.
        state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
    }
}

void Md5::Update(const void* data, size_t bytes) {
    const u8* next = static_cast<const u8*>(data);
    const size_t held = bytes_ % kBlockBytes;
    bytes_ += bytes;
    if (held > 0) {
        const size_t fill = std::min(bytes, kBlockBytes - held);
        std::memcpy(pending_ + held, next, fill);
        next += fill;
        bytes -= fill;
        // Leaving here keeps the partial block, which the copy at the end would overwrite from its
        // start.
        if (held + fill < kBlockBytes) return;
        Blocks(pending_, 1);
    }
    Blocks(next, bytes / kBlockBytes);
    std::memcpy(pending_, next + bytes / kBlockBytes * kBlockBytes, bytes % kBlockBytes);
}

Md5Digest Md5::Final() {
    // Taken before the padding, which Update counts as well.
    const u64 bits = bytes_ * 8;
    constexpr u8 kPadding[kBlockBytes] = {0x80};
    // Pads to 56 modulo 64, leaving room for the 8 length bytes. With 55 bytes held this is 1
    // byte, with 56 it is 64, the whole of kPadding.
    Update(kPadding, 1 + (kBlockBytes + 55 - bytes_ % kBlockBytes) % kBlockBytes);
    Update(&bits, sizeof bits);
    Md5Digest digest;
    std::memcpy(digest.data(), state_.data(), digest.size());
    return digest;
}

}  // namespace orv
