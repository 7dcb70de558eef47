// A runtime with an extension of its own: what extensions can offer, and how ops end later.

#include "runtime/runtime.h"

#include <gtest/gtest.h>

#include <latch>

#include "runtime/async_op.h"
#include "runtime/bytes.h"

using namespace quillmere;

namespace {

struct Log {
    std::string text;
};
void record(Log& log, Text text) { log.text += text + ";"; }
std::string shout(Text text) { return text + "!"; }
std::latch released(1), ended(2);
Value read_later(Agent& agent, Text text) {
    return run_blocking(agent, [text]() -> Outcome<std::string> {
        if (text == "bad") return std::unexpected("no such text");
        if (text == "stuck") released.wait(), ended.count_down();
        return "later " + text;
    });
}

std::string take(Id<"ID must be a number"> id, Decimal<std::uint16_t, "Invalid port"> port, GivenText text) {
    return std::to_string(id) + " " + std::to_string(port) + " " + text.value_or("none");
}
Value fill_memory(Agent& agent) {
    return run_blocking(agent, []() -> Outcome<std::string> { throw std::bad_alloc(); });
}
/// What it comes to doesn't fit into the heap.
struct Huge {};
ThrowOr<> to_value(Agent&, Huge) { throw std::bad_alloc(); }
Value answer_too_much(Agent& agent) {
    return run_blocking(agent, []() -> Outcome<Huge> { return Huge(); });
}
/// It can't even begin.
Value refuse(Agent& agent) {
    struct {
        void run(std::move_only_function<void()>) { throw std::bad_alloc(); }
    } threads;
    return run_blocking(
        agent, []() -> Outcome<std::string> { return ""; }, threads);
}
/// Waits for the channel's next turn, or for ever.
Async<Io<std::string>> wait_for(IoChannel& channel, std::string text) {
    if (text == "nothing") co_return std::unexpected(IoError{EINVAL, "no text"});
    if (text == "later") co_await suspend([&](Resume resume) { channel.post(std::move(resume)); });
    if (text == "stuck") co_await suspend([&](Resume resume) { channel.keep(std::move(resume)); });
    co_return "waited " + text;
}
Async<Io<std::string>> wait(Agent& agent, Text text) { return wait_for(*host_data(agent).loop.channel, text); }

Value fill_later(Agent& agent, U32 size) {
    return run_blocking(agent, [size]() -> Outcome<ByteArray> {
        ByteArray array = ByteArray::allocate(size);
        std::ranges::fill(array.bytes(), std::byte(7));
        return array;
    });
}

constexpr Op ops[] = {
    {"fill_later", op<fill_later>, 1},   {"record", op<record>, 1},
    {"read_later", op<read_later>, 1},   {"take", op<take>, 3},
    {"fill_memory", op<fill_memory>, 0}, {"wait", op<wait>, 1},
    {"refuse", op<refuse>, 0},           {"answer_too_much", op<answer_too_much>, 0},
};
constexpr Op native_ops[] = {{"shout", op<shout>, 1}};
constexpr ScriptSource modules[] = {
    {"quillmere:heavy", R"(
        import.meta.native.ops.record("heavy runs");
        export const heavy = import.meta.native.shout("heavy"), late_op = () => "late";
        globalThis.light = 1;)",
     "+heavy light .late_op"},
    {},
};
constexpr Extension extensions[] = {{
    .name = "test",
    .ops = ops,
    .native_ops = native_ops,
    .modules = modules,
}};

/// What a program records.
std::string run(const std::string& program) {
    const std::string ops = "const { record, read_later, take, fill_memory, wait } = __quillmere__;";
    const auto runtime = Runtime::create({.extensions = extensions}).value();
    auto result = runtime->run_file("program.js", ops + program);
    if (result) result = runtime->run();
    if (!result) return result.error().message;
    return runtime->host.states.get<Log>().text;
}

}

TEST(LazyGlobals, RunTheirScriptsWhenTouched) {
    EXPECT_EQ(run("record('heavy' in globalThis)"), "true;");
    EXPECT_EQ(run("record(heavy); record(heavy)"), "heavy runs;heavy!;heavy!;");
    EXPECT_EQ(run("record(Object.getOwnPropertyDescriptor(globalThis, 'heavy').value)"), "heavy runs;heavy!;");
    EXPECT_EQ(run("light = 5; record(light); record(heavy)"), "heavy runs;5;heavy!;");
    EXPECT_EQ(run("const ops = __quillmere__; delete globalThis.__quillmere__; record(ops.late_op())"),
              "heavy runs;late;");
    EXPECT_EQ(run("delete globalThis.heavy; record(light + typeof heavy)"), "heavy runs;1undefined;");
}

TEST(ImportMeta, HidesNativeOpsFromUsers) { EXPECT_EQ(run("record(import.meta.native)"), "undefined;"); }

TEST(Ops, RefuseArgumentsOnceAllAreConverted) {
    EXPECT_EQ(run("record(take(1.9, '+80', 'x')); record(take(-1, 80, 5)); record(take(2e10, 80, ''))"),
              "1 80 x;0 80 none;4294967295 80 ;");
    EXPECT_EQ(run("record(take(1, 65536)); record(take(1, '+-5')); record(take(1, { toString: () => record('ran') }))"),
              "Invalid port;Invalid port;ran;Invalid port;");
    EXPECT_EQ(run("try { take(1n, 80) } catch (error) { record(error) }"), "TypeError: ID must be a number;");
}

TEST(AsyncOps, SettleInTurnsOfTheirOwn) {
    EXPECT_EQ(run(R"(
        const all = [read_later('a'), read_later('b')];
        record('now');
        for (const one of all) record(await one);
        try { await read_later('bad') } catch (reason) { record('caught ' + reason) })"),
              "now;later a;later b;caught no such text;");
    EXPECT_EQ(run("const bytes = await __quillmere__.fill_later(3); record(bytes.constructor.name + bytes)"),
              "Uint8Array7,7,7;");
    EXPECT_EQ(run("await 0; read_later('bad')"), "Runtime error: Unhandled promise rejection");
    EXPECT_EQ(run("Promise.reject(1); for (const one of 'ab') Promise.reject(one).catch(record)"),
              "Runtime error: Unhandled promise rejection");
    EXPECT_EQ(run("fill_memory().catch(record)"), "Cannot allocate memory (os error 12);");
    EXPECT_EQ(run("__quillmere__.answer_too_much().catch(({ name }) => record(name))"), "RangeError;");
    EXPECT_EQ(run("try { __quillmere__.refuse() } catch ({ name }) { record(name) }"), "RangeError;");  // and ends
    EXPECT_EQ(run("await new Promise(() => {})"), "");
    EXPECT_EQ(run("try { 'x'.repeat(2 ** 40) } catch {} await new Promise(() => {})"), "");
    EXPECT_EQ(run("try { __quillmere__.refuse() } catch {} await new Promise(() => {})"),
              "The program waits for something that got lost when memory was missing");
    EXPECT_EQ(run(R"(
        record('first');
        Promise.resolve().then(() => record('job'));
        for (const text of ['now', 'later']) wait(text).then(record);
        await wait('nothing').catch(record);
        record('last'))"),
              "first;job;waited now;waited later;no text;last;");
}

TEST(AsyncOps, DoNotHoldUpAFailure) {
    EXPECT_EQ(run("read_later('stuck'); throw 'over'"), "over");
    EXPECT_EQ(run("read_later('stuck'); await null; throw 'over'"), "over");
    EXPECT_EQ(run("wait('stuck'); await null; throw 'over'"), "over");
    released.count_down();  // their outcomes find nobody
    ended.wait();
}
