// Synthetic pictures for the encoders, the same in every build.
#pragma once

#include <random>

#include "support/stream_files.h"

namespace orv::test {

enum class Scene {
    kMoving,  // a textured ground that pans, with patches that move otherwise or flicker
    kRacing,  // the same, too fast for the search to follow inside the picture
    kStill,
    kNoise,
    kCard  // black and white macroblocks that swap
};
inline constexpr Scene kScenes[] = {Scene::kMoving, Scene::kRacing, Scene::kCard, Scene::kNoise, Scene::kStill};

// Rounded like a sine, from -64 to 64, with a period of 256.
inline s32 Wave(s32 phase) {
    const s32 height = (phase & 127) * (128 - (phase & 127)) / 64;
    return phase & 128 ? -height : height;
}

// At a position in quarter samples.
inline s32 Texture(s32 x, s32 y) {
    return 128 + Wave(2 * x + Wave(y) / 2) * 3 / 4 + Wave(3 * y) * Wave(x / 2) / 100 + Wave(13 * x + 9 * y) / 4;
}

inline s32 SampleOf(Scene scene, s32 x, s32 y, s32 time, std::minstd_rand& random) {
    if (scene == Scene::kNoise) return static_cast<s32>(random() >> 8 & 255);
    if (scene == Scene::kCard) return (x / 16 + y / 16 + time / 2) % 2 * 255;
    if (scene == Scene::kStill) return Texture(4 * x, 4 * y);
    const s32 speed = scene == Scene::kRacing ? 7 * (time % 2 ? time : -time) : time;
    const s32 patch = (x / 24 * 5 + y / 24 * 3) % 8;
    if (patch == 0) return Texture(4 * x - 10 * speed, 4 * y + 5 * speed);
    if (patch == 3) return 60 + time * 37 % 100 + (x + time * y) % 16 / 8 * (time % 3) * 30;
    return Texture(4 * x + 5 * speed, 4 * y - 3 * speed);
}

// Planar 4:2:0
inline Bytes MakePicture(Scene scene, s32 width, s32 height, s32 time) {
    std::minstd_rand random(static_cast<u32>(time + 1));
    Bytes samples;
    samples.reserve(static_cast<size_t>(width * height * 3 / 2));
    for (s32 plane = 0; plane < 3; ++plane)
        for (s32 y = 0; y < height; y += plane ? 2 : 1)
            for (s32 x = 0; x < width; x += plane ? 2 : 1)
                samples.push_back(ClipU8(SampleOf(scene, x, y, time, random)) ^ (plane == 2 ? 255 : 0));
    return samples;
}

}  // namespace orv::test
