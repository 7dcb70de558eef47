#include "runtime/host_data.h"

#include <algorithm>

#include "engine/bytecode/calls.h"
#include "io/report.h"

namespace quillmere {

HostData::HostData(std::span<const Extension> extensions, ProfileOptions profile)
    : extensions(extensions),
      profile(std::move(profile)),
      modules(extensions, this->profile.reload),
      on_error(report_error) {}

void HostData::call_back(Value function, std::span<const Value> arguments, Gc gc) {
    if (!quor::is_callable(*agent, function)) return;
    if (quor::Call(*agent, function, quor::undefined, arguments, gc).threw())
        on_error(take_thrown(*agent, ErrorKind::ExecutionError, gc));
}

void HostData::release() {
    loop.timers.entries().clear();
    states.clear();
    loop.channel->close();
}

TimeKey HostData::enqueue_timeout_job(Agent&, quor::Job job, double milliseconds) {
    const auto delay = std::chrono::duration<double, std::milli>(std::min(milliseconds, 1e12));
    return loop.timeout_jobs.add(Clock::now() + std::chrono::ceil<Clock::duration>(delay), job);
}

void HostData::promise_rejection_tracker(Agent&, quor::Object promise, Rejection operation) noexcept {
    rejections.track(*agent, promise, operation);
}

ThrowOr<quor::ModuleIndex> HostData::load_imported_module(Agent&, quor::ModuleIndex referrer,
                                                          const quor::ModuleRequest& request) {
    return modules.load(*agent, referrer, request.specifier);
}

void HostData::get_import_meta_properties(Agent&, quor::ModuleIndex module, quor::Object meta) {
    modules.fill_import_meta(*agent, module, meta);
}

void HostData::post_from_any_thread(std::move_only_function<void(Agent&)> work) {
    loop.channel->post([this, work = std::move(work)]() mutable {
        loop.announce_task();
        work(*agent);
    });
}

void HostData::for_each_handle(quor::HandleVisitor& visitor) {
    loop.jobs.for_each_handle(visitor);
    for (auto& [key, job] : loop.timeout_jobs.entries()) job.for_each_handle(visitor);
    ops.for_each_handle(visitor);
    rejections.for_each_handle(visitor);
    modules.for_each_handle(visitor);
    visitor(realm);
}

}
