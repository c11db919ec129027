// How the exported functions are entered.
#pragma once

// Hosts in 32 bits may call with a stack that is aligned to 4 bytes; SSE code needs 16.
#if defined(__i386__)
#define ORV_ENTRY __attribute__((force_align_arg_pointer))
#else
#define ORV_ENTRY
#endif
