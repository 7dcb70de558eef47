// Every embedded source parses.

#include <gtest/gtest.h>

#include "engine/syntax/parse.h"
#include "extensions/profile.h"

using namespace quillmere;

TEST(EmbeddedSources, Parse) {
    for (const Extension& extension : reference_profile()) {
        for (const ScriptSource* sources : {extension.scripts, extension.modules}) {
            for (; sources && !sources->name.empty(); ++sources) {
                const auto parsed =
                    quor::syntax::parse(std::string(sources->text), {.goal = quor::syntax::Goal::Module});
                for (const auto& diagnostic : parsed->diagnostics) {
                    const std::size_t at = diagnostic.spans.empty() ? 0 : diagnostic.spans[0].span.start;
                    ADD_FAILURE() << sources->name << ": " << diagnostic.message << " at "
                                  << sources->text.substr(at, 60);
                }
            }
        }
    }
}
