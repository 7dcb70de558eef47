#pragma once

// The vector instructions of x86-64, up to SSE4.1. SIMDe has them for other processors and steps aside on this one.

#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse4.1.h>
