#pragma once

#include <string_view>

namespace quillmere {

/// An embedded JavaScript source: its file name, or the specifier under which scripts import it; only embedded ones can
/// import "quillmere:internal/...". A table ends with an empty row. CMake makes the tables NAME_scripts and
/// NAME_modules from extensions/NAME/ (see cmake/embed.cmake).
struct ScriptSource {
    std::string_view name, text;
    /// The global names that a source defines, with spaces between them: it runs only once one of them is touched. A
    /// module defines them by exporting what they name.
    /// "+name" is enumerable. ".name" is a property of `__quillmere__` instead. "@name" belongs to another script, and
    /// this one runs right after that.
    std::string_view globals;
};

}
