// Functions that run by the clock.

#include <deque>

#include "engine/bytecode/calls.h"
#include "extensions/cron/schedule.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"

namespace quillmere {

namespace {

using std::chrono::system_clock;

struct CronJob {
    CronSchedule schedule;
    quor::Global<Value> handler;
    CronSchedule::Minute due;
};
/// They stay until the runtime ends.
struct CronJobs {
    std::deque<CronJob> all;
};

void wait_for(HostData& host, CronJob& job);

/// Runs the job if its time has come.
void look_at_clock(HostData& host, CronJob& job) {
    const system_clock::time_point now = system_clock::now();
    const bool is_due = now >= job.due;
    const auto next = job.schedule.next(now);  // also when it isn't due: somebody may have set the clock
    if (next) {
        job.due = *next;
        wait_for(host, job);
    } else {
        --host.loop.pending;
    }
    if (is_due) host.agent->run_in_realm(host.realm, [&](Gc gc) { host.call_back(*job.handler, {}, gc); });
}

/// Looks at the clock at least once a minute: timers stand still while the machine sleeps.
void wait_for(HostData& host, CronJob& job) {
    const system_clock::duration left = job.due - system_clock::now();
    const auto wait = std::min<system_clock::duration>(left, std::chrono::minutes(1));
    host.loop.timers.add(Clock::now() + wait, [&host, &job] { look_at_clock(host, job); });
}

bool is_name_character(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("-_ \t\n\f\r").contains(c);
}

/// cron(name, schedule, handler)
ThrowOr<> cron(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments.size() < 3) return agent.throw_type_error("cron expects 3 arguments: name, schedule, handler");
    const std::string name = TRY(convert_text(agent, arguments[0], gc));
    if (name.empty()) return agent.throw_type_error("Cron name must not be empty");
    if (name.size() > 64) return agent.throw_type_error("Cron name must not exceed 64 characters");
    if (!std::ranges::all_of(name, is_name_character)) {
        return agent.throw_type_error(
            "Cron name may only contain alphanumeric characters, whitespace, hyphens, and underscores");
    }
    const std::string text = TRY(convert_text(agent, arguments[1], gc));
    const auto schedule = CronSchedule::parse(text);
    if (!schedule) return agent.throw_type_error("Invalid cron schedule: " + text);
    if (!quor::is_callable(agent, arguments[2])) return agent.throw_type_error("Cron handler must be a function");

    HostData& host = host_data(agent);
    const auto due = schedule->next(system_clock::now());
    if (!due) return quor::undefined;  // there is no such day
    ++host.loop.pending;
    wait_for(host, host.states.get<CronJobs>().all.emplace_back(*schedule, quor::Global(agent, arguments[2]), *due));
    return quor::undefined;
}

constexpr Op ops[] = {{"cron", cron, 3}};

}

extern const ScriptSource cron_modules[];

constinit const Extension cron_extension{
    .name = "quillmere:cron",
    .ops = ops,
    .modules = cron_modules,
};

}
