#include "engine/execution/agent.h"

#include <pthread.h>
#include <sys/auxv.h>
#include <sys/resource.h>
#include <unistd.h>

#include "engine/bytecode/operations.h"
#include "engine/bytecode/trace.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/realm.h"
#include "engine/execution/waiting.h"
#include "engine/objects/exotic.h"
#include "engine/objects/primitive_object.h"
#include "engine/objects/regexp.h"
#include "engine/values/string.h"
#include "support/reserve.h"

namespace quor {

namespace {

constexpr std::size_t stack_bytes = 64 << 20;
constexpr std::size_t stack_step = 8192;  // values
#ifdef QUILLMERE_CHECKED
constexpr std::size_t native_reserve = 1 << 20;  // instrumented functions have large frames
#else
constexpr std::size_t native_reserve = 256 << 10;
#endif

/// Answers how far the main thread's stack can grow below `begin`. Where address space is limited, it grows now: later, the
/// heap would have taken the place.
std::size_t grow_main_stack(std::uintptr_t begin, std::size_t size) {
    rlimit limit{};
    getrlimit(RLIMIT_AS, &limit);
    if (limit.rlim_cur == RLIM_INFINITY) return size;
    size = std::min(size, limit.rlim_cur / 8);
    // A call that writes to its far end tells whether the system lets it grow so far. The program's name, which lies above
    // `begin`, counts as part of it.
    constexpr std::size_t longest_name = 8 << 10;
    const auto grows = [&] { return getrlimit(RLIMIT_AS, std::bit_cast<rlimit*>(begin - size + longest_name)) == 0; };
    while (size > 2 * native_reserve && !grows()) size /= 2;
    return size;
}

/// The lowest address that native recursion may reach.
const void* find_native_stack_limit() {
    constexpr rlim_t wanted = 64 << 20;
    if (gettid() == getpid()) {
        // The main thread's stack grows as far as its limit says, which may be raised while it runs. It begins with the
        // program's name. pthread_getattr_np() would read a list of all mappings.
        rlimit limit{};
        getrlimit(RLIMIT_STACK, &limit);
        if (limit.rlim_cur < wanted) {
            limit.rlim_cur = std::min(wanted, limit.rlim_max);
            setrlimit(RLIMIT_STACK, &limit);
            getrlimit(RLIMIT_STACK, &limit);  // emulators of other processors leave it as it was
        }
        const auto begin = getauxval(AT_EXECFN);
        const std::size_t size = grow_main_stack(begin, std::min(wanted, limit.rlim_cur));
        return std::bit_cast<const std::byte*>(begin - size + native_reserve);
    }
    pthread_attr_t attributes;
    void* lowest = nullptr;
    std::size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return nullptr;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    const std::size_t used =
        static_cast<std::byte*>(lowest) + size - static_cast<std::byte*>(__builtin_frame_address(0));
    if (size > wanted) lowest = static_cast<std::byte*>(lowest) + (size - std::max<std::size_t>(wanted, used));
    return static_cast<std::byte*>(lowest) + native_reserve;
}

Word environment_word(Slots environment) { return environment ? Word(Tag::Environment, environment.number()) : Word(); }

}

Agent::Agent(HostHooks& host)
    : host(host),
      regexps(std::make_unique<RegExpMemory>()),
      stack_range_(stack_bytes),
      frame_range_(sizeof(Frame) * (max_frames + 1)) {
    stack = stack_top = reinterpret_cast<Value*>(stack_range_.data());
    stack_end = stack + stack_range_.size() / sizeof(Value);
    stack_limit = stack + stack_step;
    frames = frame = reinterpret_cast<Frame*>(frame_range_.data());
    last_frame = frames + max_frames;
    new (frame) Frame{};
    frame->registers = stack + 1;
    stack_top = stack + 2;
    native_stack_limit = find_native_stack_limit();
#ifdef QUILLMERE_CHECKED
    stress = std::getenv("QUOR_STRESS") != nullptr;
#endif
}

Agent::~Agent() {
    forget_waits(*this);
    roots_ = nullptr;
}

bool extend_stacks(Agent& agent, const Frame* frame, const Value* top) {
    if (frame > agent.last_frame || top > agent.stack_end) {
        (void)agent.throw_stack_overflow();
        return false;
    }
    while (top > agent.stack_limit) agent.stack_limit = std::min(agent.stack_limit + stack_step, agent.stack_end);
    return true;
}

void Agent::for_each_root(HandleVisitor& visitor) {
    for (Root* root = roots_; root; root = root->previous_) root->visit_(*root, visitor);
    for (Value& global : globals_) visitor(global);
    for (Value& value : kept_alive) visitor(value);
    for (Value& value : heap.registered_symbols) visitor(value);
    for (Index<RealmRecord>& realm : realms) visitor(realm);
    visitor(thrown), visitor(last_thrown), visitor(thrown_place.source);
    host.for_each_handle(visitor);

    // Above the top lies what ended frames left. New ones don't clear their registers, and must not find there what this
    // collection frees or moves.
    Value* top = top_of_stack(*this);
    for (Value* value = stack; value < top; ++value) visitor(*value);
    std::fill(top, stack_limit, Value());
    for (Frame* each = frames; each <= frame; ++each) {
        Word environment = environment_word(each->environment);
        visitor(environment), visitor(each->result);
        if (each->entry & Frame::New) visitor(each->new_target);
        if (each->entry & Frame::Resumed) visitor(each->suspension);
    }
    for (Frame* each = frame + 1; each <= last_frame && each->registers; ++each) *each = {};
}

RealmRecord& Agent::realm() const { return realm_of(*frame); }

Object Agent::running_function() const {
    const Value function = frame->registers[-1];
    return function.is_object() ? Object(function) : Object();
}

Agent::EnterRealm::EnterRealm(Agent& agent, Index<RealmRecord> realm) : agent(agent) {
    Value* top = top_of_stack(agent);
    QUOR_CHECK(agent.frame < agent.last_frame && top + 2 <= agent.stack_end);
    (void)extend_stacks(agent, agent.frame + 1, top + 2);
    top[0] = top[1] = undefined;
    *++agent.frame = Frame{};
    agent.frame->registers = top + 1;
    agent.frame->realm = &agent.heap.edit(realm);
    agent.stack_top = top + 2;
}
Agent::EnterRealm::~EnterRealm() {
    agent.stack_top = agent.frame->registers - 1;
    --agent.frame;
}

// --- Errors

SourcePlace Agent::place(bool outside_constructors) const {
    SourcePlace caller;  // of the program's own code that waited: nobody else may run by now
    for (const Frame* each = frame; each > frames; --each) {
        if (!each->code || !each->ip) continue;
        const FunctionCode& function = heap[code_of(heap, each->registers[-1])];
        if (heap[function.source].embedded) {
            if (caller.source || !(each->entry & Frame::Resumed)) continue;
            caller = heap[each->suspension].caller;
            continue;
        }
        if (outside_constructors && function.node->kind == syntax::FunctionKind::DerivedConstructor) continue;
        const auto running = static_cast<std::uint32_t>(each->ip - each->code->instructions.data()) - 1;
        const syntax::Span span = each->code->position_of(running);
        return {function.source, span.start, span.end};
    }
    return caller;
}

void Agent::blame(SourcePlace place) {
    thrown_place = place;
    if (thrown.tag() == Tag::Error) heap.edit(Index<ErrorHeapData>(thrown)).place = place;
}

Threw Agent::throw_value(Value value) {
    thrown = last_thrown = value;
    thrown_place = place();
    return {};
}

Threw Agent::throw_error(ErrorType type, std::string_view message) {
    thrown_place = place();
    ErrorHeapData error;
    error.type = type;
    error.message = make_string(*this, message);
    error.place = thrown_place;
    thrown = last_thrown = keep_realm(*this, Object(heap.make(error).word()));
    return {};
}

Threw Agent::throw_stack_overflow() { return throw_range_error("Maximum call stack size exceeded"); }

Threw Agent::throw_allocation_exception() {
    return throw_range_error("memory allocation failed because the memory allocator returned an error");
}

Threw Agent::throw_out_of_memory() {
    const bool may_refuse = std::exchange(heap.may_refuse, false);
    (void)throw_allocation_exception();
    heap.may_refuse = may_refuse;
    heap.has_refused = has_lacked_memory = true;
    heap.collect_soon();
    return {};
}

// --- Between two instructions

ThrowOr<void> handle_interrupt(Agent& agent) {
    if (agent.heap.is_stopped()) return agent.throw_value(undefined);
    if (!agent.heap.collection_due()) return {};
    if (agent.heap.automatic) agent.collect();
    // Right after such an error the script gets some more, to let go of what it holds.
    const bool lenient = std::exchange(agent.heap.has_refused, false) && agent.heap.has_room(0);
    if (lenient || (!agent.heap.is_full() && quillmere::restore_reserve())) return {};
    agent.heap.has_refused = agent.has_lacked_memory = true;
    return agent.throw_allocation_exception();
}

void before_step(Agent& agent) {
    if (agent.trace) trace_instruction(agent);
    if (!agent.stress) return;
    const char* const wanted = std::getenv("QUOR_STRESS");
    static const int every = wanted ? std::max(1, std::atoi(wanted)) : 1;
    if (++agent.steps % every == 0) agent.collect();
}

}
