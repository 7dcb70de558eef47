// What embedded sources stand on, when a script has changed all that it could before any of them ran.

#include <gtest/gtest.h>

#include "extensions/profile.h"
#include "runtime/runtime.h"

using namespace quillmere;

namespace {

constexpr ScriptSource modules[] = {
    {"quillmere:internal/under_test", R"(
        import { defineClass, List, load, receiver, resolved, SafeMap, SafeSet, toJSON, toText, upon } from "quillmere:internal/kit";

        let listOf;
        export class Names {
            #list = new List();
            static { listOf = receiver(self => #list in self && self.#list); }
            add(...names) { for (const name of names) listOf(this).push(toText(name)); }
            static make() { return new Names(); }
        }
        defineClass(Names);

        export const lists = () => {
            const list = List.from([3, 1, 2]);
            list.push(4);
            list.shift();
            return toJSON([...list.map(x => x * 2).filter(x => x > 2), list.indexOf(4), new SafeMap([[1, 2]]).get(1),
                new SafeSet([1]).has(1), load("quillmere:internal/kit").List === List]);
        };
        export const later = callback => upon(resolved("later"), callback);
    )",
     "Names +lists later"},
    {},
};
constexpr Extension under_test = {.name = "test", .modules = modules};

}

TEST(Kit, StaysAsItIs) {
    const auto profile = reference_profile();
    std::vector<Extension> extensions(profile.begin(), profile.end());
    extensions.push_back(under_test);
    const std::string program = R"(
        const { stringify } = JSON, { keys } = Object, { ownKeys } = Reflect, { prototype } = Array, broken = () => { throw new Error("broken"); };
        for (const name of ["push", "shift", "map", "filter", "indexOf"]) prototype[name] = broken;
        for (const holder of [Map.prototype, Set.prototype, Promise.prototype, Promise, Object, Reflect, JSON]) {
            for (const name of ownKeys(holder)) {
                if (name !== "constructor") try { holder[name] = broken; } catch {}
            }
        }
        Object.prototype.get = Object.prototype.value = Object.prototype.enumerable = broken;
        const check = (found, wanted) => { if (found !== wanted) throw new Error(`${found} is not ${wanted}`); };
        check(lists(), "[4,8,2,2,true,true]");
        check(stringify(keys(Names.prototype)), '["add"]');
        check(stringify(keys(Names)), '["make"]');
        check(`${Names.make()}`, "[object Names]");
        Names.make().add("a", 5);
        let message;
        try { Names.prototype.add.call({}, "a"); } catch (error) { message = error.message; }
        check(message, "Illegal invocation");
        later(text => { if (text === "later") globalThis.ended = true; });
        setTimeout(() => check(globalThis.ended, true));
    )";
    const auto runtime = Runtime::create({.extensions = extensions}).value();
    auto result = runtime->run_file("program.js", program);
    if (result) result = runtime->run();
    EXPECT_TRUE(result) << result.error().message;
}
