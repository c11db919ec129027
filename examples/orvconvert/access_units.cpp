#include "access_units.h"

#include <cstring>
#include <utility>

namespace {
constexpr size_t kStartCodeBytes = 3;
}

AccessUnits::AccessUnits(ByteSpan stream, StreamSyntax syntax)
    : stream_(stream), syntax_(std::move(syntax)), nextUnit_(syntax_.length ? stream.size() : FindStartCode(0)) {}

// The place of the next start code from the given place on, or the end.
size_t AccessUnits::FindStartCode(size_t from) const {
    for (; from + kStartCodeBytes <= stream_.size(); ++from) {
        const auto* zero = static_cast<const uint8_t*>(std::memchr(&stream_[from], 0, stream_.size() - from - 2));
        if (!zero) break;
        from = static_cast<size_t>(zero - stream_.data());
        if (zero[1] == 0 && (zero[2] & syntax_.codeMask) == syntax_.code) return from;
    }
    return stream_.size();
}

ByteSpan AccessUnits::TakeUpTo(size_t end) {
    const size_t start = std::exchange(taken_, end);
    return stream_.subspan(start, end - start);
}

ByteSpan AccessUnits::Next() {
    if (syntax_.length) return TakeUpTo(taken_ + syntax_.length(stream_.subspan(taken_)));
    while (nextUnit_ < stream_.size()) {
        const size_t start = nextUnit_, header = start + kStartCodeBytes;
        nextUnit_ = FindStartCode(header);
        const UnitRole role =
            nextUnit_ > header ? syntax_.role(stream_.subspan(header, nextUnit_ - header)) : UnitRole::kOther;
        const bool endsPicture = hasPicture_ && (role == UnitRole::kFirst || role == UnitRole::kPrefix);
        if (role != UnitRole::kOther) hasPicture_ = role != UnitRole::kPrefix;
        if (endsPicture) return TakeUpTo(syntax_.longStartCodes && stream_[start - 1] == 0 ? start - 1 : start);
    }
    return TakeUpTo(stream_.size());
}
