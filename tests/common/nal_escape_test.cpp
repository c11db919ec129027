/*
 * Checks which bytes escaping puts into a unit, with every output capacity from 0 up to the exact
 * size needed.
 */
#include "common/nal/nal_escape.h"

#include <gtest/gtest.h>

#include <vector>

namespace orv {
namespace {

using Bytes = std::vector<u8>;

TEST(NalEscape, EscapesAndKnowsItsEnd) {
    // A 3 goes in before a byte of 0 to 3 that follows two zeros, and the count of zeros then
    // starts anew: 5 0 0 0 0 1 gets one 3 before its third zero and another before the 1.
    const std::pair<Bytes, Bytes> cases[] = {{{5}, {5}},
                                             {{5, 0, 0, 4}, {5, 0, 0, 4}},
                                             {{5, 0, 0, 1}, {5, 0, 0, 3, 1}},
                                             {{0, 0, 3, 0, 7}, {0, 0, 3, 3, 0, 7}},
                                             {{5, 0, 0, 0, 0, 1}, {5, 0, 0, 3, 0, 0, 3, 1}},
                                             {{5, 0, 0, 0, 2, 0, 0, 2}, {5, 0, 0, 3, 0, 2, 0, 0, 3, 2}}};
    for (const auto& [unit, escaped] : cases) {
        for (s64 capacity = 0; capacity <= std::ssize(escaped); ++capacity) {
            Bytes out(escaped.size(), 0xA5);
            const s64 written = EscapeNalUnit(unit.data(), std::ssize(unit), out.data(), capacity);
            if (capacity == std::ssize(escaped)) {
                EXPECT_EQ(written, capacity);
                EXPECT_EQ(out, escaped);
            } else {
                EXPECT_EQ(written, kNalDoesNotFit);
                // The byte at the capacity must keep its filling. It lies inside the buffer, as
                // the capacity is below the escaped size here.
                EXPECT_EQ(out[static_cast<size_t>(capacity)], 0xA5);
            }
        }
    }
}

}  // namespace
}  // namespace orv
