// Whether a frame-parallel decoder uses workers, and how many.
#pragma once

#include "common/base/types.h"
#include "orvcodec/orvcodec.h"

namespace orv {

constexpr s64 kDecThreadedPixels = 901120;  // pictures from this size on are decoded in parallel

// Whether the record has the item for workers, switched on; only the SVAC decoder uses none without it.
bool DecWorkersWanted(const VidDecParam& param);

// The workers that the record asks for, at least 2; and those that it gets, at most 7.
s32 DecWorkersAsked(const VidDecParam& param);
s32 DecWorkerCount(const VidDecParam& param);

// A host that asks for too many workers learns from its own item how many it gets.
void DecTellWorkerCount(const VidDecParam& param);

// For the memory figures of H.265 and SVAC2: they count, and tell, the workers of an item that is switched on by any
// value, though only 1 starts them.
s32 DecWorkersCounted(const VidDecParam& param);

// Every decision for or against workers goes through here.
bool DecUsesWorkers(s64 pixels, s64 threshold = kDecThreadedPixels);

// For tests, while no decoder is open: workers on small pictures, or none on large ones.
enum class DecWorkerRule { kBySize, kAlways, kNever };
void DecSetWorkerRule(DecWorkerRule rule);

}  // namespace orv
