// The one-dimensional forward transforms, for numbers and for vectors of them.
#pragma once

namespace orv::h264enc {
namespace {  // the including file may be compiled for another processor

// Each transform makes one pass in place over its 4 or 8 values, so a two-dimensional block needs
// a second pass in the other direction. Sums and differences are taken before v is overwritten.
// Forward4 turns 1, 2, 3, 4 into 10, -7, 0, -1.
template <class T>
[[gnu::always_inline]] inline void Forward4(T (&v)[4]) {
    const T s03 = v[0] + v[3], s12 = v[1] + v[2], d03 = v[0] - v[3], d12 = v[1] - v[2];
    v[0] = s03 + s12;
    v[1] = d03 + d03 + d12;
    v[2] = s03 - s12;
    v[3] = d03 - d12 - d12;
}

template <class T>
[[gnu::always_inline]] inline void Forward8(T (&v)[8]) {
    const T s07 = v[0] + v[7], s16 = v[1] + v[6], s25 = v[2] + v[5], s34 = v[3] + v[4];
    const T d07 = v[0] - v[7], d16 = v[1] - v[6], d25 = v[2] - v[5], d34 = v[3] - v[4];
    const T b0 = s07 + s34, b1 = s16 + s25, b2 = s07 - s34, b3 = s16 - s25;
    // The shifts give the fractions of the integer transform and round down, -3 >> 1 being -2, so
    // regrouping terms would change results.
    const T b4 = d16 + d25 + d07 + (d07 >> 1), b5 = d07 - d34 - d25 - (d25 >> 1);
    const T b6 = d07 + d34 - d16 - (d16 >> 1), b7 = d16 - d25 + d34 + (d34 >> 1);
    v[0] = b0 + b1;
    v[1] = b4 + (b7 >> 2);
    v[2] = b2 + (b3 >> 1);
    v[3] = b5 + (b6 >> 2);
    v[4] = b0 - b1;
    v[5] = b6 - (b5 >> 2);
    v[6] = (b2 >> 1) - b3;
    v[7] = (b4 >> 2) - b7;
}

// Results are ordered by their number of sign changes: 1, 2, 3, 4 gives 10, -4, 0, -2.
template <class T>
[[gnu::always_inline]] inline void Hadamard4(T (&v)[4]) {
    const T s01 = v[0] + v[1], s23 = v[2] + v[3], d01 = v[0] - v[1], d23 = v[2] - v[3];
    v[0] = s01 + s23;
    v[1] = s01 - s23;
    v[2] = d01 - d23;
    v[3] = d01 + d23;
}

}  // namespace
}  // namespace orv::h264enc
