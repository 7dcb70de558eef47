#pragma once

#include <span>

#include "runtime/op.h"
#include "runtime/script_source.h"

namespace quillmere {

/// What an extension consists of: constant data. extensions/extensions.def lists them.
struct Extension {
    std::string_view name;                    // "quillmere:console"
    std::span<const std::string_view> needs;  // extensions that are installed before this one
    std::span<const Op> ops;                  // properties of the op object `__quillmere__`
    std::span<const Op> global_ops;           // properties of the global object
    std::span<const Op> native_ops;           // properties of `import.meta.native`, which only embedded sources have
    const ScriptSource* modules = nullptr;    // its embedded sources
    bool on_main_thread = false;              // workers do without it
};

}
