#include "cli/repl.h"

namespace quillmere {

std::expected<void, CoreError> run_repl(const ReplOptions&, const QuillmereConfig&) {
    return std::unexpected(
        make_error(ErrorKind::RuntimeError, {"This build holds no runtime yet: it cannot evaluate entries."}));
}

}
