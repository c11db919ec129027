// Cuts an elementary stream into the pieces that a decoder takes one a call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

using Bytes = std::span<const uint8_t>;

// What a unit behind a start code is to the picture before it.
enum class UnitRole {
    kFirst,   // the first unit of a picture's data
    kMore,    // more data of the same picture
    kPrefix,  // belongs to the picture that follows
};
using UnitRoleOf = UnitRole (*)(Bytes unit);

UnitRole H264UnitRole(Bytes unit);

class AccessUnits {
 public:
    // Without a role every stream is one piece.
    AccessUnits(Bytes stream, UnitRoleOf role) : rest_(stream), role_(role) {}

    // The next piece, start codes included; empty at the end.
    Bytes Next();

 private:
    Bytes rest_;
    UnitRoleOf role_;
};
