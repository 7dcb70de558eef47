#pragma once

#include <string_view>

namespace quillmere {

/// An embedded JavaScript module. Scripts import it by its specifier; only other embedded modules can import
/// "quillmere:internal/...". A table ends with an empty row. CMake makes the table NAME_modules from extensions/NAME/
/// (see cmake/embed.cmake).
struct ScriptSource {
    std::string_view name;  // the specifier
    std::string_view text;
    /// Which exports are globals, too, with spaces between them: see runtime/lazy_globals.cpp. "+name" is enumerable,
    /// ".name" is a property of `__quillmere__` instead.
    std::string_view globals;
};

}
