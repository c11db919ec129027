#include "runtime/include/dec_workers.h"

#include <algorithm>

#include "common/params/param_items.h"
#include "runtime/include/frame_ring.h"

namespace orv {
namespace {

constexpr s32 kMinWorkers = 2;
constexpr s32 kMaxWorkers = kMaxRingMembers - 1;

DecWorkerRule workerRule = DecWorkerRule::kBySize;

VidDecThreadItem* FindThreadItem(const VidDecParam& param) {
    auto* item = FindParamItem<VidDecThreadItem>(param.tCodec.ptExtension, VID_ITEM_DEC_THREADS);
    return item && item->l32On == 1 ? item : nullptr;
}

}  // namespace

bool DecWorkersWanted(const VidDecParam& param) {
    return FindThreadItem(param) != nullptr;
}

s32 DecWorkersAsked(const VidDecParam& param) {
    const VidDecThreadItem* item = FindThreadItem(param);
    return item ? std::max(item->l32Count, kMinWorkers) : kMinWorkers;
}

s32 DecWorkerCount(const VidDecParam& param) {
    return std::min(DecWorkersAsked(param), kMaxWorkers);
}

void DecTellWorkerCount(const VidDecParam& param) {
    if (DecWorkersAsked(param) > kMaxWorkers) FindThreadItem(param)->l32Count = kMaxWorkers;
}

s32 DecWorkersCounted(const VidDecParam& param) {
    auto* const item = FindParamItem<VidDecThreadItem>(param.tCodec.ptExtension, VID_ITEM_DEC_THREADS);
    if (!item || item->l32On == 0) return kMinWorkers;
    if (item->l32Count > kMaxWorkers) item->l32Count = kMaxWorkers;
    return std::max(item->l32Count, kMinWorkers);
}

bool DecUsesWorkers(s64 pixels, s64 threshold) {
    return workerRule == DecWorkerRule::kBySize ? pixels >= threshold : workerRule == DecWorkerRule::kAlways;
}

void DecSetWorkerRule(DecWorkerRule rule) {
    workerRule = rule;
}

}  // namespace orv
