#include "support/url/form.h"

#include <algorithm>

#include "support/url/percent.h"
#include "support/utf.h"

namespace quillmere {

namespace {

std::string decode(std::string_view text) {
    std::string spaced(text);
    std::ranges::replace(spaced, '+', ' ');
    return utf::to_valid_utf8(percent_decode(spaced));
}

void encode(std::string& result, std::string_view text) {
    for (std::size_t space; (space = text.find(' ')) != text.npos; text.remove_prefix(space + 1)) {
        append_percent_encoded(result, text.substr(0, space), EncodeSet::Form);
        result += '+';
    }
    append_percent_encoded(result, text, EncodeSet::Form);
}

}

std::vector<NameValuePair> parse_form(std::string_view text) {
    std::vector<NameValuePair> pairs;
    while (!text.empty()) {
        const std::string_view piece = text.substr(0, text.find('&'));
        text.remove_prefix(piece.size());
        if (!text.empty()) text.remove_prefix(1);
        if (piece.empty()) continue;
        const std::size_t equals = std::min(piece.find('='), piece.size());
        pairs.emplace_back(decode(piece.substr(0, equals)), decode(piece.substr(std::min(equals + 1, piece.size()))));
    }
    return pairs;
}

std::string serialize_form(std::span<const NameValuePair> pairs) {
    std::string text;
    for (const auto& [name, value] : pairs) {
        if (!text.empty()) text += '&';
        encode(text, name);
        text += '=';
        encode(text, value);
    }
    return text;
}

}
