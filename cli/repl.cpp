#include "cli/repl.h"

#include "engine/bytecode/interpreter.h"
#include "engine/execution/promise.h"
#include "engine/execution/script.h"
#include "engine/objects/operations.h"
#include "extensions/profile.h"
#include "runtime/install.h"
#include "runtime/modules/sources.h"
#include "runtime/runtime.h"

namespace quillmere {

namespace {

using Kind = ReplResult::Kind;

Kind kind_of(const Agent& agent, Value value) {
    if (value.is_undefined()) return Kind::Undefined;
    if (value.is_null()) return Kind::Null;
    if (value.is_boolean()) return Kind::Boolean;
    if (value.is_numeric()) return Kind::Number;
    if (value.is_symbol()) return Kind::Symbol;
    if (!value.is_object()) return Kind::String;
    if (quor::is_callable(agent, value)) return Kind::Function;
    return value.tag() == quor::Tag::Array ? Kind::Array : Kind::Object;
}

class RuntimeEvaluator final : public ReplEvaluator {
public:
    explicit RuntimeEvaluator(Runtime& runtime) : runtime_(runtime), agent_(runtime.agent) {
        runtime.host.on_error = [this](CoreError error) { errors_.push_back(std::move(error)); };
    }

    ReplResult evaluate(const std::string& entry) override {
        std::shared_ptr<const quor::syntax::ParsedSource> parsed =
            quor::syntax::parse(entry, {.goal = quor::syntax::Goal::Script,
                                        .strict = true,
                                        .top_level_await = true,
                                        .typescript = true,
                                        .stack_limit = agent_.native_stack_limit});
        if (!parsed->diagnostics.empty())
            return {.error = describe_diagnostics(*parsed, "<repl>", ErrorKind::ParseError)};
        std::optional<quor::Global<quor::Object>> awaited;
        const ReplResult result = runtime_.enter([&](Gc gc) -> ReplResult {
            const auto program = quor::add_source(agent_, parsed, "<repl>", runtime_.host.realm, {});
            const ThrowOr<> value = quor::run_program(agent_, program, {}, agent_.realm().global_object, gc);
            if (value.threw()) return {.error = take_thrown(agent_, ErrorKind::RuntimeError, gc)};
            if (!parsed->program->has_await) return describe(value.take(), gc);
            awaited.emplace(agent_, quor::Object(value.take()));
            return {};
        });
        return awaited ? settle(*awaited) : result;
    }

    void collect_garbage() override {
        if (agent_.heap.automatic) agent_.collect();
    }

    bool run_due(const std::function<void()>& before_first) override {
        EventLoop& loop = runtime_.host.loop;
        loop.before_task = before_first;
        do {
            if (auto jobs = runtime_.run_jobs(); !jobs) errors_.push_back(std::move(jobs).error());
        } while (loop.run_task());
        loop.before_task = nullptr;
        return loop.work_left();
    }
    std::vector<CoreError> take_errors() override { return std::exchange(errors_, {}); }

private:
    ReplResult describe(Value value, Gc gc) {
        ReplResult result{.kind = kind_of(agent_, value)};
        const ThrowOr<quor::String> text = show(value, result.kind, gc);
        if (text.threw()) {
            agent_.thrown = {};
        } else {
            result.text = quor::to_utf8(agent_, text.take());
        }
        return result;
    }
    /// Objects look as inside a list on the console: their texts say nothing of them, but for regular expressions.
    ThrowOr<quor::String> show(Value value, Kind kind, Gc gc) {
        const bool is_inspected = kind == Kind::Object || kind == Kind::Array || kind == Kind::Symbol;
        if (!is_inspected || value.tag() == quor::Tag::RegExp) return quor::ToString(agent_, value, gc);
        const quor::Scoped shown(agent_, value);
        const quor::Object formats =
            TRY(runtime_.host.modules.load_exports(agent_, "quillmere:internal/console/format", gc));
        const Value format = TRY(quor::Get(agent_, formats, quor::to_key(agent_.heap, "formatInContainer"), gc));
        const Value text = TRY(quor::Call(agent_, format, quor::undefined, {*shown}, gc));
        return quor::ToString(agent_, text, gc);
    }

    /// Runs the event loop until an entry that awaits has come to its end, or nothing is left that could end it.
    ReplResult settle(const quor::Global<quor::Object>& entry) {
        const auto promise = [&]() -> quor::PromiseHeapData& {
            return agent_.heap.edit(quor::Index<quor::PromiseHeapData>(*entry));
        };
        quor::mark_handled(agent_, *entry);
        while (run_due([] {}), promise().state == quor::PromiseHeapData::Pending) {
            if (!runtime_.host.loop.work_left())
                return {.error = make_error(ErrorKind::RuntimeError, {"Nothing is left that could end this wait"})};
            runtime_.host.loop.wait();
        }
        return runtime_.enter([&](Gc gc) -> ReplResult {
            const Value result = promise().result;
            if (promise().state == quor::PromiseHeapData::Fulfilled) return describe(result, gc);
            return {.error = describe_thrown(agent_, result, ErrorKind::RuntimeError, gc)};
        });
    }

    Runtime& runtime_;
    Agent& agent_;
    std::vector<CoreError> errors_;
};

}

std::expected<void, CoreError> run_repl(const ReplOptions& options, const QuillmereConfig& config) {
    auto created = Runtime::create({.extensions = reference_profile(),
                                    .print_internals = options.print_internals || config.runtime.print_internals});
    if (!created) return std::unexpected(std::move(created).error());
    Runtime& runtime = *created->release();  // until the process ends
    runtime.agent.heap.automatic = !(options.disable_gc || config.runtime.disable_gc);
    if (options.expose_internals || config.runtime.expose_internals)
        runtime.enter([&](Gc gc) { install_internals(runtime.agent, gc); });
    RuntimeEvaluator evaluator(runtime);
    run_repl_loop(evaluator);
}

}
