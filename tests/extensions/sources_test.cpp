// Every embedded source parses, and finds the native operations that it means.

#include <gtest/gtest.h>

#include <set>

#include "engine/syntax/parse.h"
#include "extensions/profile.h"
#include "runtime/install.h"

using namespace quillmere;

TEST(EmbeddedSources, Parse) {
    for (const Extension& extension : reference_profile()) {
        for (const ScriptSource* module = extension.modules; module && !module->name.empty(); ++module) {
            const auto parsed = quor::syntax::parse(std::string(module->text), {.goal = quor::syntax::Goal::Module});
            for (const auto& diagnostic : parsed->diagnostics) {
                const std::size_t at = diagnostic.spans.empty() ? 0 : diagnostic.spans[0].span.start;
                ADD_FAILURE() << module->name << ": " << diagnostic.message << " at " << module->text.substr(at, 60);
            }
        }
    }
}

TEST(ReferenceProfile, StandsInTheOrderOfInstallation) {
    std::vector<const Extension*> listed;
    for (const Extension& extension : reference_profile()) listed.push_back(&extension);
    const auto ordered = order_extensions(reference_profile());
    ASSERT_TRUE(ordered) << ordered.error().message;
    EXPECT_EQ(*ordered, listed);
}

TEST(NativeOperations, HaveANameOfTheirOwn) {  // all stand in one object, import.meta.native
    std::set<std::string_view> names;
    for (const Extension& extension : reference_profile()) {
        for (const Op& op : extension.native_ops)
            EXPECT_TRUE(names.insert(op.name).second) << extension.name << " has a second " << op.name;
    }
}
