#pragma once

#include <mutex>

#include "runtime/packet.h"
#include "runtime/runtime.h"

namespace quillmere {

/// An agent that other threads may stop, even before it exists.
class RunningAgent {
public:
    void stop_at(Clock::time_point time);
    /// While it is there, so is the agent.
    class Run {
    public:
        Run(RunningAgent& place, Agent& agent);
        ~Run();

    private:
        RunningAgent& place_;
    };

private:
    std::mutex mutex_;
    Agent* agent_ = nullptr;
    Clock::time_point stop_time_ = Clock::time_point::max();
};

/// What the thread of a worker and its parent share.
///
/// Each reaches the other by posting handlers to its channel. Only these may use the pointer to the runtime of that
/// channel: once it has gone, nobody runs them.
struct Worker {
    std::uint32_t id;
    std::string name, script;
    std::shared_ptr<IoChannel> parent_inbox;
    HostData* parent;  // for handlers of `parent_inbox`
    std::shared_ptr<IoChannel> inbox = std::make_shared<IoChannel>();
    HostData* host = nullptr;  // the worker's own, for handlers of `inbox`
    bool closing = false;      // the parent has asked it to end: it takes no more messages
    RunningAgent agent = {};
};

/// What one of the dispatch functions of worker.js is called with.
struct WorkerEvent {
    std::vector<std::string> texts;           // its kind comes first
    std::vector<Packet::Buffer> shared = {};  // handed on as an Array of SharedArrayBuffers
    std::optional<Packet> packet = {};        // the function fetches it by takePacket()
};

void send_to_worker(Worker& worker, WorkerEvent event);
void send_to_parent(Worker& worker, WorkerEvent event);

/// Starts the thread that runs a worker to its end, then tells the parent. False: the system refuses.
bool start_worker(RuntimeOptions options);

/// What a runtime keeps about workers.
struct Workers {
    explicit Workers(HostData& host) : self(host.profile.worker) {}

    const std::shared_ptr<Worker> self;  // null: this runtime is no worker
    std::unordered_map<std::uint32_t, std::shared_ptr<Worker>> children;
    std::uint32_t next_id = 0;
    std::optional<Packet> arrived;  // of the event that is being dispatched

    ~Workers();
};

}
