// What embedded sources stand on: builtins that no script has changed, each other, and promises.

#include "engine/execution/builtin_table.h"
#include "engine/execution/job.h"
#include "engine/objects/operations.h"
#include "extensions/profile.h"
#include "extensions/webidl/promises.h"
#include "runtime/host_data.h"
#include "runtime/modules/sources.h"

namespace quillmere {

namespace {

/// builtin(name): a new object with the members that a table of engine/builtins/builtins.def gives a builtin. It
/// inherits nothing.
ThrowOr<> builtin(Agent& agent, Text name) {
    static const std::pair<std::string_view, std::span<const quor::BuiltinProperty>> tables[] = {
#define OBJECT(name) {#name, quor::builtins::name.properties},
#define CONSTRUCTOR(name) {#name, quor::builtins::name.properties},
#include "engine/builtins/builtins.def"
    };
    const auto found = std::ranges::find(tables, std::string_view(name), &std::decay_t<decltype(*tables)>::first);
    if (found == std::end(tables)) return agent.throw_type_error("There is no builtin " + name);
    const quor::Object made = quor::create_object(agent);
    quor::set_prototype(agent, quor::backing_object(agent, made), {});
    quor::define_builtins(agent, made, found->second);
    return made;
}

/// load(specifier): the exports of an embedded module, which runs when nobody has imported it yet.
ThrowOr<> load(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Text specifier = TRY(convert_text(agent, arguments[0], gc));
    return TRY(host_data(agent).modules.load_exports(agent, specifier, gc));
}

/// cleanUp(registry): calls its callback for all objects that were collected.
ThrowOr<> clean_up(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(quor::clean_up_registry(agent, quor::Object(arguments[0]), gc));
    return quor::undefined;
}

constexpr Op native_ops[] = {
    {"builtin", op<builtin>, 1},
    {"load", load, 1},
    {"cleanUp", clean_up, 1},
    {"placeOf", op<place_of>, 1},
    {"newPromise", promises::new_promise, 1},
    {"resolve", promises::resolve, 2},
    {"reject", promises::reject, 2},
    {"isSettled", promises::is_settled, 1},
    {"then", promises::then, 3},
    {"call", promises::call, 2},
};

}

extern const ScriptSource webidl_modules[];
constinit const Extension webidl_extension{
    .name = "quillmere:webidl", .native_ops = native_ops, .modules = webidl_modules};

}
