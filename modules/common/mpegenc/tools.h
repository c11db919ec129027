// The tools of the motion search in H.263 and MPEG-4, and the quality levels by which a host may name them.
#pragma once

#include "common/base/types.h"

namespace orv::mpegenc {

// H.263 knows only the last.
enum Tools : u32 { TOOL_FOUR_VECTORS = 1, TOOL_HALF_SAMPLE_BLOCKS = 2, TOOL_HALF_SAMPLE = 4 };
enum Quality : u32 { QUALITY_FASTEST = 0x100, QUALITY_FAST = 0x200, QUALITY_GOOD = 0x400, QUALITY_BEST = 0x800 };

// A host's flags with the tools of their lowest level. False, and nothing set, for high bits without a level.
constexpr bool ChooseTools(u32 flags, u32& tools) {
    if (flags < QUALITY_FASTEST || (flags & QUALITY_FASTEST))
        tools = flags;
    else if (flags & QUALITY_FAST)
        tools = flags | TOOL_HALF_SAMPLE;
    else if (flags & QUALITY_GOOD)
        tools = flags | TOOL_HALF_SAMPLE | TOOL_FOUR_VECTORS;
    else if (flags & QUALITY_BEST)
        tools = flags | TOOL_HALF_SAMPLE | TOOL_FOUR_VECTORS | TOOL_HALF_SAMPLE_BLOCKS;
    else
        return false;
    return true;
}

}  // namespace orv::mpegenc
