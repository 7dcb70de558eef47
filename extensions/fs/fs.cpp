// Files for scripts: two ops, whose first argument names an operation of open_files.cpp or paths.cpp.

#include "extensions/fs/fs_call.h"
#include "extensions/profile.h"
#include "runtime/async_op.h"

namespace quillmere {

namespace {

struct FsState {
    std::shared_ptr<Files> files = std::make_shared<Files>();  // calls that run share it
};

ThrowOr<FsCall> read_call(Agent& agent, Arguments arguments, Gc gc) {
    std::vector<std::string> texts(std::max<std::size_t>(arguments.size(), 1));
    for (std::uint32_t at = 0; at < arguments.size(); ++at) {
        if (arguments[at].tag() != quor::Tag::Uint8Array) texts[at] = TRY(convert_text(agent, arguments[at], gc));
    }
    std::optional<std::string_view> data;
    if (arguments[2].tag() == quor::Tag::Uint8Array) data = bytes_of(agent, arguments[2]).text();
    return FsCall(storage<FsState>(agent).files, std::move(texts), data,
                  static_cast<std::uint64_t>(agent.heap.limit()));
}

/// fs_op_sync(name, ...arguments): the outcome, or an Error with its text.
ThrowOr<> fs_op_sync(Agent& agent, Value, Arguments arguments, Gc gc) {
    FsCall call = TRY(read_call(agent, arguments, gc));
    if (Sequence* const before = call.sequence()) before->wait();
    FsOutcome outcome = call.run();
    if (!outcome) return agent.throw_error(outcome.error());
    return to_value(agent, *std::move(outcome));
}

/// Finds out on a thread of the pool whether a call may wait; then it goes on elsewhere.
struct ThreadsOfCall {
    std::shared_ptr<const FsCall> call;

    void run(std::move_only_function<void()> work) {
        ThreadPool::shared().run([call = std::move(call), work = std::move(work)]() mutable {
            call->may_wait() ? ThreadPool::for_waiting().run(std::move(work)) : work();
        });
    }
};

/// fs_op(name, ...arguments): the same as a promise; what rejects it is the text alone.
ThrowOr<> fs_op(Agent& agent, Value, Arguments arguments, Gc gc) {
    const auto call = std::make_shared<FsCall>(TRY(read_call(agent, arguments, gc)));
    call->keep_data();
    const auto work = [call] { return call->run(); };
    if (Sequence* const before = call->sequence()) return run_blocking(agent, work, *before);
    ThreadsOfCall threads{call};
    return run_blocking(agent, work, threads);
}

constexpr Op ops[] = {{"fs_op", fs_op, 5}, {"fs_op_sync", fs_op_sync, 5}};

}

extern const ScriptSource fs_modules[];

constinit const Extension fs_extension{
    .name = "quillmere:fs",
    .ops = ops,
    .native_ops = ops,
    .modules = fs_modules,
};

}
