#include "support/error.h"

#include <algorithm>
#include <system_error>

#include "support/check.h"
#include "support/project.h"
#include "support/utf.h"

namespace quillmere {

TextPosition position_in(std::string_view text, std::size_t at) {
    const std::string_view before = text.substr(0, at);
    return {.line = 1 + static_cast<std::size_t>(std::ranges::count(before, '\n')),
            .column = 1 + utf::utf16_length(before.substr(before.rfind('\n') + 1))};
}

const ErrorDescription& describe(ErrorKind kind) {
    static constexpr ErrorDescription descriptions[] = {
#define ERROR_KIND(name, code, message, label, help) {code, message, label, help},
#include "support/error_kinds.def"
    };
    return descriptions[static_cast<std::size_t>(kind)];
}

CoreError make_error(ErrorKind kind, std::initializer_list<std::string_view> fields, std::vector<std::string> causes) {
    const std::string_view text = describe(kind).message;
    std::string message;
    const auto* field = fields.begin();
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '{') {
            QUOR_CHECK(field != fields.end());
            message += *field++;
            ++at;  // the closing brace
        } else {
            message += text[at];
        }
    }
    QUOR_CHECK(field == fields.end());
    return {.kind = kind, .message = std::move(message), .causes = std::move(causes)};
}

std::string system_error_text(int number) { return std::generic_category().message(number); }

}
