/*
 * Checks the MD5 code against known digests in hex, and that a message fed in pieces gives the
 * digest of the same bytes taken at once.
 */
#include "common/md5/md5.h"

#include <gtest/gtest.h>

#include <string>

namespace orv {
namespace {

std::string Text(const Md5Digest& digest) {
    std::string text;
    for (const u8 byte : digest)
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

TEST(Md5, KnownDigests) {
    EXPECT_EQ("d41d8cd98f00b204e9800998ecf8427e", Text(Md5::Of("", 0)));
    EXPECT_EQ("900150983cd24fb0d6963f7d28e17f72", Text(Md5::Of("abc", 3)));
    // At 80 bytes this message goes past MD5's block of 64.
    const std::string digits = "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
    EXPECT_EQ("57edf4a22be3c955ac49da2e2107b67a", Text(Md5::Of(digits.data(), digits.size())));
}

TEST(Md5, PiecesGiveTheDigestOfTheWhole) {
    const std::string data(300, 'x');
    for (size_t length = 0; length <= data.size(); ++length) {
        Md5 pieces;
        // Sizes run 1, 3, 9, 27, 81, 41, 22 and so on; as 101 is prime, none becomes 0, which
        // would loop forever. The last piece is clipped to what is left.
        for (size_t at = 0, size = 1; at < length; at += size, size = size * 3 % 101)
            pieces.Update(data.data() + at, std::min(size, length - at));
        ASSERT_EQ(Md5::Of(data.data(), length), pieces.Final()) << length;
    }
}

}  // namespace
}  // namespace orv
