#include "extensions/profile.h"

namespace quillmere {

extern const ScriptSource webidl_scripts[], webidl_modules[];
constinit const Extension webidl_extension{
    .name = "quillmere:webidl", .scripts = webidl_scripts, .modules = webidl_modules};

}
