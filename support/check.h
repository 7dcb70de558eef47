#pragma once

#include <source_location>

/// Ends the process: an invariant of the program itself is broken. Nothing that a script or a user does may reach this.
[[noreturn]] void fail_check(const char* condition, std::source_location where = std::source_location::current());

#define QUOR_CHECK(...) ((__VA_ARGS__) ? (void)0 : fail_check(#__VA_ARGS__))

/// A check that is too slow for the optimised build.
#ifdef QUILLMERE_CHECKED
#define QUOR_DEBUG_CHECK(...) QUOR_CHECK(__VA_ARGS__)
#else
#define QUOR_DEBUG_CHECK(...) ((void)0)
#endif
