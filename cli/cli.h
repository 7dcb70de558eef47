#pragma once

#include <string>
#include <vector>

namespace quillmere {

/// Carries out a command line, `arguments` being without the program's own name. The answer is the exit status.
int run_cli(const std::vector<std::string>& arguments);

}
