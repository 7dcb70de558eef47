#include <gtest/gtest.h>

#include "engine/bytecode/trace.h"
#include "engine/bytecode/verifier.h"
#include "engine/execution/script.h"
#include "tests/engine/plain_host.h"

namespace quor {
namespace {

class Compiler : public testing::Test {
protected:
    /// The first function of a script, compiled.
    const Code& compile_function(std::string_view text) {
        SourceCodeHeapData source;
        source.parsed = syntax::parse(std::string(text), {});
        source.realm = realm_;
        EXPECT_TRUE(source.parsed->diagnostics.empty()) << text;
        const syntax::Function* node = source.parsed->functions[2];
        const Index<FunctionCode> function =
            agent_.heap.make(FunctionCode{.source = agent_.heap.make(std::move(source)), .node = node});
        agent_.run_in_realm(realm_, [&](Gc) { EXPECT_FALSE(compile(agent_, function).threw()); });
        return *agent_.heap[function].code;
    }
    static std::string names(const Code& code) {
        std::string text;
        for (std::size_t at = 0; at < code.instructions.size();) {
            const Op op = Op(code.instructions[at].opcode);
            text += (text.empty() ? "" : " ") + std::string(name_of(op));
            at += 1 + site_units(op);
        }
        return text;
    }

    PlainHost host_;
    Agent agent_{host_};
    const Index<RealmRecord> realm_ = create_realm(agent_);
};

/// What decides the engine's speed: a superfluous instruction in one of these is felt everywhere.
TEST_F(Compiler, WritesShortCodeForWhatRunsMost) {
    constexpr std::pair<const char*, const char*> cases[] = {
        {"function f(n) { return n < 2 ? n : f(n - 1) }",
         "JumpIfNotLessInteger ReturnRegister GetGlobal SubtractRI CallFunction Return"},
        {"function f(a, n) { let s = 0; for (let i = 0; i < n; i++) s += a[i] * 2; return s }",
         "LoadIntegerTo LoadIntegerTo Jump GetElement MultiplyAIPassing AddRA IncrementLocal JumpIfLess "
         "ReturnRegister"},
        {"function f(o, x) { o.a = o.b - x.c; o.d += 1; if (o.e === null) o.g() }",
         "GetNamed GetNamed SubtractRA PutNamed GetNamed AddAI PutNamed GetNamed JumpIfNotNull Move GetMethod "
         "CallRegisters ReturnUndefined"},
        {"function f(a) { for (const x of a) x.y = { z: x, w: 1 } }",
         "Load GetIterator SaveScope Jump Move LoadIntegerTo CreateObjectOf PutNamed IteratorNext Jump RestoreScope "
         "IteratorCloseQuietly Throw ReturnUndefined"},
        {"function f(x, y) { let z = x || y; while (z < 100000) z = y ? z + 1 : x; }",
         "Move JumpIfTrue Move LoadIntegerTo Jump JumpIfNot AddRI Jump Move JumpIfLess "
         "ReturnUndefined"},
    };
    for (const auto& [source, wanted] : cases) EXPECT_EQ(names(compile_function(source)), wanted) << source;
}

/// Jumps have 16 bits where they compare; larger functions are compiled anew with far ones.
TEST_F(Compiler, ReachesFarTargets) {
    std::string body;
    for (int i = 0; i < 20000; ++i) body += "x.a = x.b;";
    const Code& code = compile_function("function f(x) { for (const y of x) while (x < y) { " + body + " } }");
    EXPECT_GT(code.instructions.size(), 70000u);
    EXPECT_EQ(verify(code), "");
}

TEST_F(Compiler, TracesWhatRuns) {
    testing::internal::CaptureStderr();
    set_trace(agent_, true);
    agent_.run_in_realm(realm_, [&](Gc gc) {
        (void)evaluate_script(agent_, "try { throw 1.5 } catch (e) { if (!e) debugger }", "script", gc);
    });
    const std::string trace = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(
        trace.starts_with("\n=== Compiling Script ===\n\n\n=== Executing Executable ===\nConstants: [undefined, 1.5]\n"
                          "\nInstructions:\n  0: LoadConstantTo(r2, undefined)\n"))
        << trace;
    const std::size_t thrown = trace.find("Executing: Throw\n");
    ASSERT_NE(thrown, std::string::npos) << trace;
    EXPECT_EQ(trace.substr(thrown), R"(Executing: Throw
Error: SmallF64(1.5)
Jumping to catch block in 6

Executing: RestoreScope
Executing: LoadConstantTo
Executing: Store
Executing: LoadConstantTo
Executing: JumpIfTrue
Comparison succeeded, jumping to 12
Executing: ReturnRegister
Exiting function with result

)");
}

TEST_F(Compiler, FindsFaultyCode) {
    Code code = compile_function("function f(x) { while (x < 5) x++ }");
    EXPECT_EQ(verify(code), "");
    code.instructions[0].set_wide(99);
    EXPECT_EQ(verify(code), "instruction 0: no such target");
}

}
}
