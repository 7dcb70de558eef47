#include "support/check.h"

#include <cstdio>
#include <cstdlib>

void fail_check(const char* condition, std::source_location where) {
    std::fprintf(stderr, "%s:%u: internal error: %s does not hold\n", where.file_name(), where.line(), condition);
    std::abort();
}
