#pragma once

#include <string>
#include <string_view>

namespace quor::syntax {

/// `&amp;`, `&#65;` and `&#x41;` as characters; what is none stays.
std::string decode_entities(std::string_view text);

/// The text between elements: lines lose the white space around them, empty ones vanish, the others are joined with a
/// space.
std::string clean_jsx_text(std::string_view text);

}
