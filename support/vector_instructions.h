#pragma once

// The vector instructions of x86-64, up to SSE4.1. On other processors, SIMDe translates them.

#ifdef __x86_64__
#include <smmintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse4.1.h>
#endif
