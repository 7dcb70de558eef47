#include "support/error.h"

namespace quillmere {

const ErrorDescription& describe(ErrorKind kind) {
    static constexpr ErrorDescription descriptions[] = {
#define ERROR_KIND(name, code, label, help) {code, label, help},
#include "support/error_kinds.def"
    };
    return descriptions[static_cast<std::size_t>(kind)];
}

}
