#pragma once

#include <cstddef>
#include <string>

#include "support/error.h"

namespace quillmere {

struct ReportLook {
    bool colors = false;
    std::size_t columns = 0;  // where long texts are wrapped; 0: nowhere
};

/// The error as a user reads it: code, message, causes, the marked place in its source, and what to do next.
std::string render_report(const CoreError& error, const ReportLook& look = {});

/// Writes the report to standard error, in colours and wrapped on a terminal, behind all that was printed before.
void report_error(const CoreError& error);

}
