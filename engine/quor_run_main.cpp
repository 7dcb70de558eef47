// quor-run FILE: runs a script, or a module (--module, or a name that ends in .mjs), with `print` and the `$262` of the
// public ECMAScript conformance suite. Status 1 when an error was thrown.

#include <cstdio>
#include <cstring>
#include <deque>
#include <fstream>
#include <iterator>
#include <map>

#include "engine/execution/host_hooks.h"
#include "engine/execution/script.h"
#include "engine/objects/buffer.h"
#include "engine/objects/object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

class TestHost final : public HostHooks {
public:
    void enqueue_job(Agent&, Job job) override { jobs_.push_back(job); }
    std::uint64_t enqueue_timeout_job(Agent&, Job job, double milliseconds) override {
        timeouts_.emplace(milliseconds, std::pair(++last_timeout_, job));
        return last_timeout_;
    }
    void cancel_timeout_job(std::uint64_t key) override {
        std::erase_if(timeouts_, [&](const auto& entry) { return entry.second.first == key; });
    }
    void load_imported_module(Agent& agent, Word, const ModuleRequest&, Value, Gc) override {
        (void)agent.throw_type_error("modules cannot be loaded yet");
    }
    void post_from_any_thread(std::move_only_function<void(Agent&)>) override {}
    void for_each_handle(HandleVisitor& visitor) override {
        for (Job& job : jobs_) job.for_each_handle(visitor);
        for (auto& [time, entry] : timeouts_) entry.second.for_each_handle(visitor);
    }

    ThrowOr<void> run_jobs(Agent& agent, Gc gc) {
        while (!jobs_.empty() || !timeouts_.empty()) {
            if (jobs_.empty()) {
                jobs_.push_back(timeouts_.begin()->second.second);
                timeouts_.erase(timeouts_.begin());
            }
            const Job job = jobs_.front();
            jobs_.pop_front();
            TRY(run_job(agent, job, gc));
            agent.kept_alive.clear();
        }
        return {};
    }

private:
    std::deque<Job> jobs_;
    std::multimap<double, std::pair<std::uint64_t, Job>> timeouts_;
    std::uint64_t last_timeout_ = 0;
};

// --- print and $262

Value create_262(Agent& agent);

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
    agent.heap.edit(Index<BufferHeapData>(arguments[0])).block = {};
    return null;
}
/// Collections start between two instructions: here one becomes due.
ThrowOr<> collect_garbage(Agent& agent, Value, Arguments, Gc) {
    agent.heap.charge(std::size_t{1} << 40);
    return undefined;
}

/// Defines `print` and `$262` in the running realm.
Value create_262(Agent& agent) {
    const Index<ObjectRecord> global(agent.realm().global_object);
    const auto function = [&](NativeFunction code, const char* name) {
        return create_builtin_function(agent, code, 1, make_string(agent, name));
    };
    const Object object = create_object(agent);
    const auto add = [&](const char* name, Value value) {
        add_property(agent, Index<ObjectRecord>(object), to_key(agent.heap, name), value, HiddenAttributes);
    };
    add("createRealm", function(create_test_realm, "createRealm"));
    add("evalScript", function(eval_script, "evalScript"));
    add("detachArrayBuffer", function(detach_array_buffer, "detachArrayBuffer"));
    add("gc", function(collect_garbage, "gc"));
    add("global", agent.realm().global_object);
    add_property(agent, global, to_key(agent.heap, "print"), function(print, "print"), HiddenAttributes);
    add_property(agent, global, to_key(agent.heap, "$262"), object, HiddenAttributes);
    return object;
}

/// Writes the error that nobody caught.
int report(Agent& agent, Gc gc) {
    const Scoped error(agent, std::exchange(agent.thrown, {}));
    const ThrowOr<String> text = ToString(agent, *error, gc);
    std::fprintf(stderr, "Uncaught %s\n", text.threw() ? "object" : to_utf8(agent, text.take()).c_str());
    return 1;
}

int run_file(const std::string& code, const char* name, bool module) {
    TestHost host;
    Agent agent(host);
    return agent.run_in_realm(create_realm(agent), [&](Gc gc) {
        create_262(agent);
        if (module) {
            std::fputs("quor-run: no modules yet\n", stderr);
            return 2;
        }
        if (evaluate_script(agent, code, name, gc).threw()) return report(agent, gc);
        return host.run_jobs(agent, gc).threw() ? report(agent, gc) : 0;
    });
}

}

}

int main(int count, char** arguments) {
    bool module = false;
    const char* file = nullptr;
    for (int i = 1; i < count; ++i) {
        if (std::strcmp(arguments[i], "--module") == 0) {
            module = true;
        } else {
            file = arguments[i];
        }
    }
    std::ifstream stream(file ? file : "", std::ios::binary);
    if (!stream) {
        std::fputs(file ? "quor-run: cannot read the file\n" : "usage: quor-run [--module] FILE\n", stderr);
        return 2;
    }
    const std::string code{std::istreambuf_iterator<char>(stream), {}};
    const int status = quor::run_file(code, file, module || std::string_view(file).ends_with(".mjs"));
    std::fflush(stdout);
    return status;
}
