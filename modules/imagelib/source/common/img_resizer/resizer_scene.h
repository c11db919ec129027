// Notices that a picture has little to do with the one before, so that the encoder can start afresh.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_picture.h"

namespace orv::resizer {

// The mean samples of the previous picture, zeros before the first.
struct SceneMeans {
    u8 means[3];  // Y, U, V; bytes, so that the handle fits its promised size
};

// Takes the means of a planar picture and tells whether they jumped.
bool SceneChanged(SceneMeans& previous, const Picture& picture);

}  // namespace orv::resizer
