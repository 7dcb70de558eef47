// setTimeout, setInterval and sleep: entries of the event loop's timer queue.

#include <unordered_map>

#include "extensions/profile.h"
#include "runtime/host_data.h"

namespace quillmere {

namespace {

using std::chrono::milliseconds;

struct Timer {
    TimeKey due;
    milliseconds period;  // of an interval
    quor::Global<Value> callback;
    std::vector<quor::Global<Value>> arguments;
};
/// Timeouts and intervals, numbered together: either kind can be cleared by the other's function.
struct TimerTable {
    std::unordered_map<std::uint32_t, Timer> timers;
    std::uint32_t last_id = 0;
};

/// ToUint32, but for negative numbers: they mean "at once".
ThrowOr<milliseconds> read_delay(Agent& agent, Value value, Gc gc) {
    const double number = TRY(quor::ToNumber(agent, value, gc));
    if (number < 0) return milliseconds(0);
    return milliseconds(TRY(quor::ToUint32(agent, quor::make_number(agent.heap, number), gc)));
}

/// Calls the callback with the arguments that were given for it.
void run_callback(HostData& host, const Timer& timer) {
    host.agent->run_in_realm(host.realm, [&](Gc gc) {
        std::vector<Value> arguments;
        for (const auto& argument : timer.arguments) arguments.push_back(*argument);
        host.call_back(*timer.callback, arguments, gc);
    });
}

void fire_timeout(HostData& host, std::uint32_t id) {
    const auto timer = host.states.get<TimerTable>().timers.extract(id);
    --host.loop.pending;
    run_callback(host, timer.mapped());
}

/// Schedules the next tick. Ticks that were missed are left out.
void fire_interval(HostData& host, std::uint32_t id) {
    Timer& timer = host.states.get<TimerTable>().timers.at(id);
    const Clock::time_point now = Clock::now();
    const Clock::time_point from = now - timer.due.time <= milliseconds(5) ? timer.due.time : now;
    timer.due = host.loop.timers.add(from + timer.period, [&host, id] { fire_interval(host, id); });
    run_callback(host, timer);
}

/// `fire` runs once the delay is over.
ThrowOr<> set_timer(Agent& agent, Arguments arguments, milliseconds delay, void (*fire)(HostData&, std::uint32_t)) {
    HostData& host = host_data(agent);
    TimerTable& table = host.states.get<TimerTable>();
    while (table.timers.contains(++table.last_id)) {}
    const std::uint32_t id = table.last_id;
    Timer timer{.due = {}, .period = delay, .callback = quor::Global(agent, arguments[0]), .arguments = {}};
    for (std::uint32_t i = 2; i < arguments.size(); ++i) timer.arguments.emplace_back(agent, arguments[i]);
    Timer& kept = table.timers.emplace(id, std::move(timer)).first->second;
    // Last, since memory may run out before: a time without a timer would have nothing to call.
    kept.due = host.loop.timers.add(Clock::now() + delay, [&host, fire, id] { fire(host, id); });
    ++host.loop.pending;
    return Value::integer(id);
}

ThrowOr<> set_timeout(Agent& agent, Value, Arguments arguments, Gc gc) {
    return set_timer(agent, arguments, TRY(read_delay(agent, arguments[1], gc)), fire_timeout);
}

ThrowOr<> set_interval(Agent& agent, Value, Arguments arguments, Gc gc) {
    const milliseconds period = TRY(read_delay(agent, arguments[1], gc));
    return set_timer(agent, arguments, std::max(period, milliseconds(1)), fire_interval);
}

void clear_timer(Agent& agent, TimerTable& table, U32 id) {
    const auto timer = table.timers.extract(id);
    if (!timer) return;
    HostData& host = host_data(agent);
    host.loop.timers.remove(timer.mapped().due);
    --host.loop.pending;
}

ThrowOr<> internal_sleep(Agent& agent, Value, Arguments arguments, Gc gc) {
    const milliseconds delay = TRY(read_delay(agent, arguments[0], gc));
    HostData& host = host_data(agent);
    return host.ops.begin(
        [&](OpId op) { host.loop.timers.add(Clock::now() + delay, [&host, op] { host.ops.end(op, Outcome<>()); }); });
}

constexpr Op ops[] = {{"internal_sleep", internal_sleep, 1}};
constexpr Op native_ops[] = {
    {"setInterval", set_interval, 2},
    {"clearInterval", op<clear_timer>, 1},
    {"setTimeout", set_timeout, 2},
};
constexpr Op global_ops[] = {
    {"setInterval", set_interval, 2},
    {"clearInterval", op<clear_timer>, 1},
    {"setTimeout", set_timeout, 2},
    {"clearTimeout", op<clear_timer>, 1},
};

}

extern const ScriptSource time_modules[];

constinit const Extension time_extension{
    .name = "quillmere:time",
    .ops = ops,
    .global_ops = global_ops,
    .native_ops = native_ops,
    .modules = time_modules,
};

}
