// quor-run [SCRIPT ...] FILE: runs the scripts, then the file, with `print`, `limitMemory` and the `$262` of the public
// ECMAScript conformance suite. The file is a module with --module, or when its name ends in .mjs; --strict makes it
// strict. Status 1 when an error was thrown, or the module waits for what never comes.

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <map>
#include <mutex>
#include <thread>

#include "engine/builtins/json/json.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/module.h"
#include "engine/execution/script.h"
#include "engine/objects/buffer.h"
#include "engine/objects/operations.h"
#include "engine/values/convert.h"
#include "io/files.h"
#include "support/memory.h"
#include "support/reserve.h"

namespace quor {

namespace {

using Clock = std::chrono::steady_clock;

class TestHost final : public HostHooks {
public:
    void enqueue_job(Agent&, Job job) override { jobs_.push_back(job); }
    TimeKey enqueue_timeout_job(Agent&, Job job, double milliseconds) override {
        const auto time = std::chrono::duration<double, std::milli>(milliseconds);
        const TimeKey key{Clock::now() + std::chrono::ceil<Clock::duration>(time), ++last_timeout_};
        timeouts_.emplace(key, job);
        return key;
    }
    void cancel_timeout_job(TimeKey key) override { timeouts_.erase(key); }
    ThrowOr<ModuleIndex> load_imported_module(Agent& agent, ModuleIndex referrer,
                                              const ModuleRequest& request) override {
        const std::filesystem::path importer = referrer ? module_name(agent, referrer) : main_file;
        return load_module(agent, (importer.parent_path() / request.specifier).lexically_normal());
    }
    /// The module of a file; the same one for the same path.
    ThrowOr<ModuleIndex> load_module(Agent& agent, const std::string& path) {
        if (const auto known = modules_.find(path); known != modules_.end()) return known->second;
        const auto text = quillmere::read_file(path);
        if (!text) return agent.throw_type_error("cannot read " + path);
        const ModuleIndex module = TRY(make_module(agent, path, *text));
        modules_.emplace(path, module);
        return module;
    }
    std::string main_file;

    bool waits_for_others = false;  // an agent that hasn't left yet: other threads may still post work

    void post_from_any_thread(std::move_only_function<void(Agent&)> work) override {
        const std::lock_guard lock(mutex_);
        posted_.push_back(std::move(work));
        wake_.notify_one();
    }
    void for_each_handle(HandleVisitor& visitor) override {
        for (Job& job : jobs_) job.for_each_handle(visitor);
        for (auto& [key, job] : timeouts_) job.for_each_handle(visitor);
        for (auto& [path, module] : modules_) visitor(module);
    }

    ThrowOr<void> run_jobs(Agent& agent, Gc gc) {
        while (await_job(agent)) {
            const Job job = jobs_.front();
            jobs_.pop_front();
            TRY(run_job(agent, job, gc));
            agent.kept_alive.clear();
        }
        return {};
    }

private:
    static ThrowOr<ModuleIndex> make_module(Agent& agent, const std::string& path, const std::string& text) {
        if (path.ends_with(".json"))
            return create_json_module(agent, TRY(parse_json(agent, text)), path, realm_index(agent));
        std::shared_ptr<const syntax::ParsedSource> parsed = syntax::parse(text, {.goal = syntax::Goal::Module});
        if (parsed->diagnostics.empty()) return create_module(agent, std::move(parsed), path, realm_index(agent));
        return agent.throw_error(ErrorType::SyntaxError, parsed->diagnostics.front().message);
    }
    /// Waits for the next job; false: there will be none.
    bool await_job(Agent& agent) {
        for (;;) {
            std::unique_lock lock(mutex_);
            for (auto& work : std::exchange(posted_, {})) work(agent);
            // Also while promises keep the jobs coming: the suite waits in loops of them.
            while (!timeouts_.empty() && timeouts_.begin()->first.time <= Clock::now()) {
                jobs_.push_back(timeouts_.begin()->second);
                timeouts_.erase(timeouts_.begin());
            }
            if (!jobs_.empty()) return true;
            if (!timeouts_.empty()) {
                wake_.wait_until(lock, timeouts_.begin()->first.time, [&] { return !posted_.empty(); });
            } else if (waits_for_others) {
                wake_.wait(lock, [&] { return !posted_.empty(); });
            } else {
                return false;
            }
        }
    }

    std::deque<Job> jobs_;
    std::map<TimeKey, Job> timeouts_;
    std::uint64_t last_timeout_ = 0;
    std::mutex mutex_;
    std::condition_variable wake_;
    std::vector<std::move_only_function<void(Agent&)>> posted_;
    std::map<std::string, ModuleIndex> modules_;
};

// --- print and $262

Value create_262(Agent& agent);
int report(Agent& agent, Gc gc);

ThrowOr<> print(Agent& agent, Value, Arguments arguments, Gc gc) {
    std::string line;
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        const String text = TRY(ToString(agent, arguments[i], gc));
        line.append(i ? " " : "").append(to_utf8(agent, text));
    }
    std::puts(line.c_str());
    return undefined;
}
ThrowOr<> create_test_realm(Agent& agent, Value, Arguments, Gc) {
    return agent.run_in_realm(create_realm(agent), [&](Gc) { return create_262(agent); });
}
ThrowOr<> eval_script(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String code = TRY(ToString(agent, arguments[0], gc));
    const std::string text(text_of(agent, code));
    return evaluate_script(agent, text, "evalScript", gc);
}
ThrowOr<> detach_array_buffer(Agent& agent, Value, Arguments arguments, Gc) {
    if (arguments[0].tag() != Tag::ArrayBuffer) return agent.throw_type_error("not an ArrayBuffer");
    DetachArrayBuffer(agent, Index<BufferHeapData>(arguments[0]));
    return null;
}
/// Collections start between two instructions: here one becomes due.
ThrowOr<> collect_garbage(Agent& agent, Value, Arguments, Gc) {
    agent.heap.collect_soon();
    return undefined;
}

/// limitMemory(bytes): what may live in the heap.
ThrowOr<> limit_memory(Agent& agent, Value, Arguments arguments, Gc) {
    agent.heap.set_limit(arguments[0].as_integer());
    return undefined;
}

// --- $262.agent: other threads with engines of their own

/// What the agents tell each other. Lives until the process ends, since its threads do.
struct Agents {
    std::mutex mutex;
    std::condition_variable changed;
    unsigned started = 0, received = 0, broadcasts = 0;
    BlockPointer block;
    bool growable = false;
    std::deque<std::string> reports;
};
Agents& agents() {
    static Agents* const all = new Agents;
    return *all;
}

ThrowOr<> start_agent(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String code = TRY(ToString(agent, arguments[0], gc));
    {
        const std::lock_guard lock(agents().mutex);
        ++agents().started;
    }
    std::thread([code = std::string(text_of(agent, code))] {
        TestHost host;
        host.waits_for_others = true;
        Agent agent(host);
        agent.run_in_realm(create_realm(agent), [&](Gc gc) {
            create_262(agent);
            if (evaluate_script(agent, code, "agent", gc).threw() || host.run_jobs(agent, gc).threw())
                report(agent, gc);
        });
    }).detach();
    return undefined;
}
/// Waits until every agent has the buffer.
ThrowOr<> broadcast(Agent& agent, Value, Arguments arguments, Gc) {
    if (arguments[0].tag() != Tag::SharedArrayBuffer) return agent.throw_type_error("not a SharedArrayBuffer");
    const BufferHeapData& buffer = agent.heap[Index<BufferHeapData>(arguments[0])];
    Agents& all = agents();
    std::unique_lock lock(all.mutex);
    all.block = buffer.block, all.growable = buffer.resizable;
    ++all.broadcasts, all.received = 0;
    all.changed.notify_all();
    all.changed.wait(lock, [&] { return all.received == all.started; });
    return undefined;
}
ThrowOr<> receive_broadcast(Agent& agent, Value, Arguments arguments, Gc gc) {
    thread_local unsigned seen = 0;
    Agents& all = agents();
    std::unique_lock lock(all.mutex);
    all.changed.wait(lock, [&] { return all.broadcasts > seen; });
    seen = all.broadcasts, ++all.received;
    all.changed.notify_all();
    const Object buffer = create_buffer(agent, all.block, all.growable);
    lock.unlock();
    return Call(agent, arguments[0], undefined, {buffer}, gc);
}
ThrowOr<> send_report(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String text = TRY(ToString(agent, arguments[0], gc));
    const std::lock_guard lock(agents().mutex);
    agents().reports.emplace_back(text_of(agent, text));
    return undefined;
}
ThrowOr<> get_report(Agent& agent, Value, Arguments, Gc) {
    const std::lock_guard lock(agents().mutex);
    if (agents().reports.empty()) return null;
    const String text = make_string(agent, agents().reports.front());
    agents().reports.pop_front();
    return text;
}
ThrowOr<> sleep(Agent& agent, Value, Arguments arguments, Gc gc) {
    std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(TRY(ToNumber(agent, arguments[0], gc))));
    return undefined;
}
ThrowOr<> leaving(Agent& agent, Value, Arguments, Gc) {
    static_cast<TestHost&>(agent.host).waits_for_others = false;
    return undefined;
}
ThrowOr<> monotonic_now(Agent& agent, Value, Arguments, Gc) {
    const std::chrono::duration<double, std::milli> now = Clock::now().time_since_epoch();
    return make_number(agent.heap, now.count());
}

/// Defines `print` and `$262` in the running realm.
Value create_262(Agent& agent) {
    const Index<ObjectRecord> global(agent.realm().global_object);
    const auto function = [&](NativeFunction code, const char* name) {
        return create_builtin_function(agent, code, 1, make_string(agent, name));
    };
    Object object = create_object(agent);
    const auto add = [&](const char* name, Value value) {
        add_property(agent, Index<ObjectRecord>(object), to_key(agent.heap, name), value, HiddenAttributes);
    };
    add("start", function(start_agent, "start"));
    add("broadcast", function(broadcast, "broadcast"));
    add("receiveBroadcast", function(receive_broadcast, "receiveBroadcast"));
    add("report", function(send_report, "report"));
    add("getReport", function(get_report, "getReport"));
    add("sleep", function(sleep, "sleep"));
    add("leaving", function(leaving, "leaving"));
    add("monotonicNow", function(monotonic_now, "monotonicNow"));
    const Object others = std::exchange(object, create_object(agent));
    add("agent", others);
    add("createRealm", function(create_test_realm, "createRealm"));
    add("evalScript", function(eval_script, "evalScript"));
    add("detachArrayBuffer", function(detach_array_buffer, "detachArrayBuffer"));
    add("gc", function(collect_garbage, "gc"));
    add("global", agent.realm().global_object);
    add_property(agent, global, to_key(agent.heap, "print"), function(print, "print"), HiddenAttributes);
    add_property(agent, global, to_key(agent.heap, "limitMemory"), function(limit_memory, "limitMemory"),
                 HiddenAttributes);
    add_property(agent, global, to_key(agent.heap, "$262"), object, HiddenAttributes);
    return object;
}

/// Writes the error that nobody caught.
int report(Agent& agent, Gc gc) {
    const auto [source, start, end] = agent.thrown_place;
    if (source) {
        const std::string_view before = std::string_view(agent.heap[source].parsed->text).substr(0, start);
        std::fprintf(stderr, "%s:%td: ", agent.heap[source].name.c_str(), 1 + std::ranges::count(before, '\n'));
    }
    const Scoped error(agent, std::exchange(agent.thrown, {}));
    const ThrowOr<String> text = ToString(agent, *error, gc);
    std::fprintf(stderr, "Uncaught %s\n", text.threw() ? "object" : to_utf8(agent, text.take()).c_str());
    return 1;
}

ThrowOr<> run_module(TestHost& host, Agent& agent, Gc gc) {
    const ModuleIndex module = TRY(host.load_module(agent, host.main_file));
    const Value result = TRY(load_link_and_evaluate_module(agent, module, gc));
    if (!result.is_object()) return result;
    const Scoped promise(agent, Index<PromiseHeapData>(result));
    TRY(host.run_jobs(agent, gc));
    const PromiseHeapData& ended = agent.heap[*promise];
    if (ended.state == PromiseHeapData::Rejected) return agent.throw_value(ended.result);
    if (ended.state == PromiseHeapData::Pending) return agent.throw_type_error("the module waits for ever");
    return undefined;
}

struct File {
    std::string name, code;
};

[[noreturn]] void run_files(const std::vector<File>& files, bool module) {
    TestHost host;
    Agent agent(host);
    const int status = agent.run_in_realm(create_realm(agent), [&](Gc gc) {
        create_262(agent);
        host.main_file = files.back().name;
        for (const File& file : files) {
            const bool is_module = module && &file == &files.back();
            if ((is_module ? run_module(host, agent, gc) : evaluate_script(agent, file.code, file.name, gc)).threw())
                return report(agent, gc);
        }
        return host.run_jobs(agent, gc).threw() ? report(agent, gc) : 0;
    });
    std::fflush(stdout);
    _exit(status);  // which frees all at once
}

}

}

int main(int count, char** arguments) {
    quillmere::take_memory_in_pieces();
    quillmere::make_reserve();
    bool module = false, strict = false;
    std::vector<quor::File> files;
    for (int i = 1; i < count; ++i) {
        const std::string_view word = arguments[i];
        if (word == "--module") {
            module = true;
        } else if (word == "--strict") {
            strict = true;
        } else {
            auto text = quillmere::read_file(arguments[i]);
            if (!text) {
                std::fprintf(stderr, "quor-run: cannot read %s\n", arguments[i]);
                return 2;
            }
            files.push_back({arguments[i], std::move(*text)});
        }
    }
    if (files.empty()) {
        std::fputs("usage: quor-run [--module] [--strict] [SCRIPT ...] FILE\n", stderr);
        return 2;
    }
    if (strict) files.back().code.insert(0, "'use strict';\n");
    quor::run_files(files, module || files.back().name.ends_with(".mjs"));
}
