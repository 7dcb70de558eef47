#pragma once

#include "engine/values/string.h"

namespace quor {

/// The value of a JSON text (WTF-8, outside the heap or of a string that stays). A SyntaxError tells what is wrong.
ThrowOr<> parse_json(Agent& agent, std::string_view text);

/// 25.5.2 JSON.stringify ( value [ , replacer [ , space ] ] ): a String or undefined
ThrowOr<> json_stringify(Agent& agent, Value this_value, Arguments arguments, Gc gc);

}
