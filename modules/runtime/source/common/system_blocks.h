// Where the memory manager gets its memory: small blocks from the C library, large ones as pages of their own, which go
// back to the system at once and cannot fragment the host's heap. Under the address sanitizer all come from the C
// library, between wide poisoned gaps.
#pragma once

#include "common/base/types.h"

namespace orv {

enum class BlockUse {
    kRecords,  // filled with zeros; large ones cost memory only where they are touched
    kPictures  // with any contents, and used all over
};

// Null when there is no memory. The alignment is a power of two up to 128.
u8* VideoManagerAlignedMalloc(s64 bytes, u32 alignment, BlockUse use);
void VideoManagerAlignedFree(void* block);  // may be null

}  // namespace orv
