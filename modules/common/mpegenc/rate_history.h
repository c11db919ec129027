// The dropping of pictures, and a memory of the last ones that were coded.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::mpegenc {

// Lets through as many of the captured pictures as the coding frame rate asks for.
class FrameSchedule {
 public:
    // After a lowered rate one picture counts as coded already, so that the next does not come early.
    void Restart(s32 captureRate, s32 codingRate, bool lowered = false) {
        capturePeriod_ = kTicksPerSecond / captureRate;
        codingPeriod_ = kTicksPerSecond / codingRate;
        clock_ = last_ = 0;
        accepted_ = lowered;
    }

    // Another picture was captured: is it to be coded?
    bool Accept(bool key) {
        clock_ += capturePeriod_;
        if (!key && clock_ - last_ < codingPeriod_ && clock_ < accepted_ * codingPeriod_) return false;
        ++accepted_;
        previous_ = last_;
        last_ = clock_;
        return true;
    }

    // The picture that was accepted last did not come out.
    void GiveBack() {
        --accepted_;
        last_ = previous_;
    }

 private:
    static constexpr s32 kTicksPerSecond = 1024000;

    s32 capturePeriod_, codingPeriod_;
    s64 clock_, last_, previous_;
    s64 accepted_;
};

// The quantisers and sizes of the last 32 pictures; a longer look back meets the same ones again.
class PictureHistory {
 public:
    struct Entry {
        s32 qp, bits;
    };
    struct Summary {
        s64 bits, largest;
        bool gettingCoarser;  // the later half has more pictures above the given quantiser than the earlier
    };

    void Restart() { next_ = 0; }
    void Add(s32 qp, s32 bits) { ring_[next_++ % kEntries] = {qp, bits}; }
    const Entry& Back(s32 age) const { return ring_[(next_ - 1 - static_cast<u32>(age)) % kEntries]; }

    template <class Condition>
    s32 Count(s32 pictures, Condition holds) const {
        s32 count = 0;
        for (s32 age = 0; age < pictures; ++age)
            count += holds(Back(age));
        return count;
    }

    // Whether no more than one, or none, of the last pictures was coded coarsely tells if bits can be saved.
    static constexpr s32 kFineQp = 5;
    s32 CountCoarse(s32 pictures) const {
        return Count(pictures, [](const Entry& entry) { return entry.qp > kFineQp; });
    }

    Summary Summarise(s32 pictures, s32 highQp) const {
        Summary summary = {};
        s32 balance = 0;
        for (s32 age = 0; age < pictures; ++age) {
            summary.bits += Back(age).bits;
            summary.largest = std::max<s64>(summary.largest, Back(age).bits);
            // A picture in the very middle belongs to both halves.
            if (Back(age).qp > highQp) balance += (age < pictures - pictures / 2) - (age >= pictures / 2);
        }
        summary.gettingCoarser = balance > 0;
        return summary;
    }

 private:
    static constexpr u32 kEntries = 32;

    Entry ring_[kEntries];
    u32 next_;
};

}  // namespace orv::mpegenc
