#pragma once

#include <new>
#include <vector>

#include "engine/execution/host_hooks.h"

namespace quor {

/// A host without timers and modules. Its jobs wait in a list for the test to run them.
class PlainHost final : public HostHooks {
public:
    std::vector<Job> jobs;
    bool lacks_memory = false;  // for jobs

    void enqueue_job(Agent&, Job job) override {
        if (lacks_memory) throw std::bad_alloc();
        jobs.push_back(job);
    }
    TimeKey enqueue_timeout_job(Agent&, Job, double) override { return {}; }
    void cancel_timeout_job(TimeKey) override {}
    ThrowOr<Index<SourceTextModuleRecord>> load_imported_module(Agent&, Index<SourceTextModuleRecord>,
                                                                const ModuleRequest&) override {
        return Threw{};
    }
    void post_from_any_thread(std::move_only_function<void(Agent&)>) override {}
    void for_each_handle(HandleVisitor& visitor) override {
        for (Job& job : jobs) job.for_each_handle(visitor);
    }
};

}
