#include "extensions/profile.h"

#include <array>

namespace quillmere {

extern const ScriptSource webidl_scripts[], webidl_modules[];
constinit const Extension webidl_extension{
    .name = "quillmere:webidl", .scripts = webidl_scripts, .modules = webidl_modules};

std::span<const Extension> reference_profile() {
    static const std::array extensions = {
        webidl_extension, console_extension, time_extension,  url_extension,
        web_extension,    streams_extension, locks_extension,
    };
    return extensions;
}

}
