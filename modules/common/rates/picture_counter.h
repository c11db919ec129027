// When the encoders code a key picture.
#pragma once

#include <utility>

#include "common/base/types.h"

namespace orv {

// Counts delivered pictures only.
struct PictureCounter {
    s64 delivered;
    s64 lastKey;
    s32 keyInterval;
    bool keyOwed;     // the host asked for a key picture, or one was refused, and none has been delivered since
    bool keyRefused;  // the last time that one was tried
    s32 keyPause;     // calls until one is tried again

    // Whether the next picture is a key picture.
    bool ChooseKey(bool forced) {
        keyOwed |= forced;
        if (keyPause > 0) {
            --keyPause;
            return false;
        }
        return keyOwed || (delivered - lastKey) % keyInterval == 0;
    }

    // How many pictures behind the last key picture the next one comes.
    s64 SinceKey(bool key) const { return key ? 0 : delivered - lastKey; }

    void Deliver(bool key) {
        if (key) {
            lastKey = delivered;
            keyOwed = false;
        }
        keyRefused = false;
        ++delivered;
    }

    // The next picture is a key picture again. When one is refused twice in a row, also at the coarsest quantiser,
    // others come out for a second before that, unless the stream has yet to begin.
    void Refuse(bool key, bool coarsest, s32 callsPerSecond) {
        if (!key) return;
        keyOwed = true;
        if (std::exchange(keyRefused, true) && coarsest && delivered > 0) keyPause = callsPerSecond;
    }
};

}  // namespace orv
