#include "support/error.h"

#include <system_error>

#include "support/check.h"
#include "support/project.h"

namespace quillmere {

const ErrorDescription& describe(ErrorKind kind) {
    static constexpr ErrorDescription descriptions[] = {
#define ERROR_KIND(name, code, message, label, help) {code, message, label, help},
#include "support/error_kinds.def"
    };
    return descriptions[static_cast<std::size_t>(kind)];
}

CoreError make_error(ErrorKind kind, std::initializer_list<std::optional<std::string_view>> fields,
                     std::vector<std::string> causes) {
    const std::string_view text = describe(kind).message;
    std::string message;
    const auto* field = fields.begin();
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '{') {
            QUOR_CHECK(field != fields.end() && field->has_value());
            message += **field++;
            ++at;  // the closing brace
        } else if (text[at] == '[') {
            QUOR_CHECK(field != fields.end());
            if (!field->has_value()) at = text.find(']', at), ++field;
        } else if (text[at] != ']') {
            message += text[at];
        }
    }
    QUOR_CHECK(field == fields.end());
    return {.kind = kind, .message = std::move(message), .causes = std::move(causes)};
}

std::string system_error_text(int number) { return std::generic_category().message(number); }

}
