// Native libraries: scripts call their functions, and their functions call scripts back.

#include <dlfcn.h>

#include <atomic>
#include <chrono>
#include <future>
#include <new>
#include <thread>

#include "engine/objects/operations.h"
#include "extensions/ffi/signature.h"
#include "extensions/profile.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"

namespace quillmere {

namespace {

/// A native function as scripts call it. It lies in an ArrayBuffer that no script sees, which the collector frees after
/// the last script function that calls it.
struct NativeFunction {
    void (*address)();
    std::uint32_t library;  // 0: it was given by its address
    Signature signature;

    static NativeFunction& in(quor::Block& block) { return *reinterpret_cast<NativeFunction*>(block.data()); }
};
static_assert(std::is_trivially_destructible_v<NativeFunction>);

struct CloseLibrary {
    void operator()(void* library) const { dlclose(library); }
};
struct Library {
    std::unique_ptr<void, CloseLibrary> handle;
    std::unordered_map<std::string, quor::BlockPointer> functions;
};

/// A script's function as native code calls it.
class Callback : public std::enable_shared_from_this<Callback> {
public:
    /// Makes the native code, once the signature is read.
    bool connect(Agent& agent, Value function);
    ~Callback() {
        if (closure_) ffi_closure_free(closure_);
    }
    const void* address() const { return code_; }
    /// The runtime ends, and native threads may go on: whatever they call here answers 0 from now on.
    void outlive_runtime() {
        host_ = nullptr;
        function_ = {};
        itself_ = shared_from_this();
    }

    Signature signature;

private:
    static void enter(ffi_cif*, void* result, void** arguments, void* callback);
    /// What the function throws is reported; then the native code gets 0.
    NativeValue run(void** arguments, Gc gc);

    HostData* host_ = nullptr;  // only the engine's thread may use it and the function
    quor::Global<Value> function_;
    const std::thread::id thread_ = std::this_thread::get_id();
    std::weak_ptr<IoChannel> channel_;  // other threads ask for it, also when the runtime has ended
    std::shared_ptr<Callback> itself_;  // set when the runtime ends: then it is never freed
    ffi_closure* closure_ = nullptr;
    void* code_ = nullptr;
};

struct FfiState {
    std::unordered_map<std::uint32_t, std::shared_ptr<Library>> libraries;
    std::unordered_map<std::uint32_t, std::shared_ptr<Callback>> callbacks;
    std::optional<Gc> gc;                       // during the call of a native function: its callbacks run within it
    std::vector<std::shared_ptr<void>> closed;  // during such a call: native code may still return there

    /// While there are callbacks, a thread of a library may still call one: then the libraries stay loaded.
    ~FfiState() {
        if (callbacks.empty()) return;
        for (const auto& [id, callback] : callbacks) callback->outlive_runtime();
        for (const auto& [id, library] : libraries) (void)library->handle.release();
    }

    template <class Resource>
    void close(std::unordered_map<std::uint32_t, std::shared_ptr<Resource>>& table, std::uint32_t id) {
        auto node = table.extract(id);
        if (node && gc) closed.push_back(std::move(node.mapped()));
    }
};

/// The call of a native function, from the conversion of its arguments on.
class CallScope {
public:
    CallScope(FfiState& state, Gc gc) : state_(state), outer_(std::exchange(state.gc, gc)) {}
    CallScope(const CallScope&) = delete;
    ~CallScope() {
        state_.gc = outer_;
        if (!outer_ && !state_.closed.empty()) std::exchange(state_.closed, {}).clear();
    }

private:
    FfiState& state_;
    const std::optional<Gc> outer_;
};

// Ids are never used again in a process, not even by another worker.
constinit std::atomic<std::uint32_t> next_library_id = 1, next_callback_id = 1;

// --- Calls

ThrowOr<> call(Agent& agent, const NativeFunction& function, Arguments arguments, Gc gc) {
    TRY(agent.check_stack());
    const CallScope scope(storage<FfiState>(agent), gc);
    const Signature& signature = function.signature;
    NativeValue values[Signature::most_parameters];
    void* places[Signature::most_parameters];
    std::vector<quor::BlockPointer> buffers;  // a callback may detach them
    // Addresses are taken last: the conversion of other arguments may run script.
    for (const bool in_buffers : {false, true}) {
        for (std::uint32_t i = 0; i < signature.size(); ++i) {
            const NativeType& type = signature.parameter(i);
            if ((type.kind == NativeType::Address && arguments[i].is_object()) != in_buffers) continue;
            values[i] = TRY(type.from_script(agent, arguments[i], gc));
            places[i] = &values[i];
            if (!in_buffers) continue;
            const quor::Index<quor::BufferHeapData> buffer(buffer_of(agent, arguments[i]));
            buffers.push_back(agent.heap[buffer].block);
        }
    }
    NativeValue result{};
    ffi_call(signature.interface(), function.address, &result, places);
    return signature.result().to_script(agent, &result);
}

/// The code of the functions that scripts get.
ThrowOr<> call_native(Agent& agent, Value, Arguments arguments, Gc gc) {
    const quor::Index<quor::BuiltinFunctionHeapData> running(agent.running_function());
    const quor::Index<quor::BufferHeapData> buffer(agent.heap[running].data);
    const NativeFunction& function = NativeFunction::in(*agent.heap[buffer].block.get());
    if (function.library && !storage<FfiState>(agent).libraries.contains(function.library))
        return agent.throw_error("Library not found");
    return call(agent, function, arguments, gc);
}
Value make_function(Agent& agent, quor::BlockPointer block, std::string_view name) {
    const auto length = static_cast<std::uint8_t>(NativeFunction::in(*block.get()).signature.size());
    const quor::Object buffer = quor::create_buffer(agent, std::move(block), false);
    return quor::create_builtin_function(agent, call_native, length, quor::make_string_from_utf8(agent, name), buffer);
}

/// What a definition describes, still without an address.
ThrowOr<quor::BlockPointer> read_function(Agent& agent, Value definition, Gc gc) {
    quor::BlockPointer block = quor::BlockPointer::allocate(sizeof(NativeFunction), sizeof(NativeFunction), false);
    if (!block) throw std::bad_alloc();
    NativeFunction& function = *new (block->data()) NativeFunction{};
    if (definition.tag() != quor::Tag::Object || !TRY(function.signature.read(agent, quor::Object(definition), gc)))
        return agent.throw_error("Failed to parse function definition");
    return block;
}

// --- Libraries

using LibraryId = Id<"Library ID must be a number">;

/// The name as a C string; null if a NUL stands in it, other than at the end.
const char* c_name(std::string& name) {
    if (name.ends_with('\0')) name.pop_back();
    return name.find('\0') == std::string::npos ? name.c_str() : nullptr;
}

ThrowOr<std::uint32_t> ffi_dlopen(Agent& agent, FfiState& state, GivenText path) {
    if (!path) return agent.throw_type_error("Filename must be a string");
    const char* const name = c_name(*path);
    // Without a name the system opens the program itself.
    void* const handle = name && *name ? dlopen(name, RTLD_NOW | RTLD_LOCAL) : nullptr;
    if (!handle) return agent.throw_error("Failed to load dynamic library");
    const std::uint32_t id = next_library_id++;
    state.libraries[id] = std::make_shared<Library>(std::unique_ptr<void, CloseLibrary>(handle));
    return id;
}
void ffi_dlclose(FfiState& state, LibraryId id) { state.close(state.libraries, id); }

/// Takes what an ordinary op would take, and runs script after that: the definition may have getters.
ThrowOr<> ffi_dlopen_get_symbol(Agent& agent, Value, Arguments arguments, Gc gc) {
    Parameter<LibraryId> id;
    if (!id.read(agent, arguments, 0, gc)) return quor::Threw{};
    GivenText name = Parameter<GivenText>().get(agent, arguments, 1);
    if (!name) return agent.throw_type_error("Symbol name must be a string");
    quor::BlockPointer block = TRY(read_function(agent, arguments[2], gc));
    auto& libraries = storage<FfiState>(agent).libraries;
    const auto library = libraries.find(id.value);
    const bool has_name = name->find('\0') == std::string::npos;
    void* const address =
        library != libraries.end() && has_name ? dlsym(library->second->handle.get(), name->c_str()) : nullptr;
    if (!address) return agent.throw_error("Failed to get symbol");
    NativeFunction& function = NativeFunction::in(*block.get());
    function.address = reinterpret_cast<void (*)()>(address), function.library = id.value;
    library->second->functions[*name] = std::move(block);
    return quor::make_number(agent.heap, reinterpret_cast<std::uint64_t>(address));
}

/// The function that ffi_dlopen_get_symbol() found.
ThrowOr<quor::BlockPointer> find_function(Agent& agent, std::uint32_t library, const std::string& name) {
    auto& libraries = storage<FfiState>(agent).libraries;
    const auto found = libraries.find(library);
    if (found == libraries.end()) return agent.throw_error("Library not found");
    const auto function = found->second->functions.find(name);
    if (function == found->second->functions.end()) return agent.throw_error("Symbol not found");
    return function->second;
}
ThrowOr<> ffi_call_symbol(Agent& agent, Value, Arguments arguments, Gc gc) {
    Parameter<LibraryId> id;
    if (!id.read(agent, arguments, 0, gc)) return quor::Threw{};
    const GivenText name = Parameter<GivenText>().get(agent, arguments, 1);
    if (!name) return agent.throw_type_error("Symbol name must be a string");
    const CallScope scope(storage<FfiState>(agent), gc);  // the arguments may have getters, too
    const quor::BlockPointer block = TRY(find_function(agent, id.value, *name));
    const NativeFunction& function = NativeFunction::in(*block.get());
    quor::ScopedList<Value> values(agent);
    if (arguments[2].is_object()) {
        for (std::uint32_t i = 0; i < function.signature.size(); ++i)
            values.push_back(TRY(quor::Get(agent, quor::Object(arguments[2]), quor::PropertyKey::integer(i), gc)));
    }
    return call(agent, function, {values.items().data(), static_cast<std::uint32_t>(values.size())}, gc);
}

/// What scripts get as `library.symbols.name`.
ThrowOr<> library_function(Agent& agent, U32 library, Text name) {
    return make_function(agent, TRY(find_function(agent, library, name)), name);
}
/// pointerFunction(pointer, definition)
ThrowOr<> pointer_function(Agent& agent, Value, Arguments arguments, Gc gc) {
    const quor::BlockPointer block = TRY(read_function(agent, arguments[1], gc));
    const Value pointer = TRY(quor::ToNumeric(agent, arguments[0], gc));
    const std::uint64_t address = pointer.is_bigint() ? quor::bigint::to_uint64(agent, pointer)
                                                      : quor::wrap(quor::number_of(agent.heap, pointer));
    if (!address) return agent.throw_type_error("A null pointer can't be called");
    NativeFunction::in(*block.get()).address = reinterpret_cast<void (*)()>(address);
    return make_function(agent, block, "call");
}

}

// --- Callbacks

bool Callback::connect(Agent& agent, Value function) {
    host_ = &host_data(agent);
    channel_ = host_->loop.channel;
    function_ = quor::Global(agent, function);
    closure_ = static_cast<ffi_closure*>(ffi_closure_alloc(sizeof(ffi_closure), &code_));
    return closure_ && ffi_prep_closure_loc(closure_, signature.interface(), enter, this, code_) == FFI_OK;
}

NativeValue Callback::run(void** arguments, Gc gc) {
    Agent& agent = *host_->agent;
    std::vector<Value> values(signature.size());
    for (std::uint32_t i = 0; i < values.size(); ++i) values[i] = signature.parameter(i).to_script(agent, arguments[i]);
    const auto answer = [&]() -> ThrowOr<NativeValue> {
        const Value returned = TRY(quor::Call(agent, *function_, quor::undefined, values, gc));
        return signature.result().from_script(agent, returned, gc);
    };
    ThrowOr<NativeValue> native = answer();
    if (!native.threw()) return native.take();
    host_->on_error(take_thrown(agent, ErrorKind::ExecutionError, gc));
    return {};
}

void Callback::enter(ffi_cif*, void* result, void** arguments, void* data) {
    Callback& callback = *static_cast<Callback*>(data);
    auto& answer = *static_cast<NativeValue*>(result);
    answer = {};
    const auto run_from_outside = [&answer, arguments](Callback& callback) {
        HostData& host = *callback.host_;
        host.agent->run_in_realm(host.realm, [&](Gc gc) { answer = callback.run(arguments, gc); });
    };
    if (std::this_thread::get_id() == callback.thread_) {
        if (!callback.host_) return;
        const std::optional<Gc>& gc = callback.host_->states.get<FfiState>().gc;
        if (gc) return (void)(answer = callback.run(arguments, *gc));
        return run_from_outside(callback);
    }
    // Another thread waits until the engine's has run the callback. A runtime that ends first drops the work and so
    // breaks the promise, which ends the wait.
    const std::shared_ptr<IoChannel> channel = callback.channel_.lock();
    if (!channel) return;
    std::promise<void> done;
    const std::future<void> end = done.get_future();
    channel->post([run_from_outside, callback = callback.shared_from_this(), done = std::move(done)]() mutable {
        callback->host_->loop.announce_task();
        run_from_outside(*callback);
        callback.reset();  // here, not on the thread that goes on
        done.set_value();
    });
    // What is posted while the channel closes may stay there.
    while (end.wait_for(std::chrono::seconds(1)) == std::future_status::timeout && !channel->closed()) {}
}

namespace {

using CallbackId = Id<"Callback ID must be a number">;

ThrowOr<> ffi_create_callback(Agent& agent, Value, Arguments arguments, Gc gc) {
    const auto callback = std::make_shared<Callback>();
    if (!quor::is_callable(agent, arguments[1])) return agent.throw_type_error("The callback must be a function");
    if (arguments[0].tag() != quor::Tag::Object ||
        !TRY(callback->signature.read(agent, quor::Object(arguments[0]), gc)))
        return agent.throw_error("Failed to parse function definition");
    if (!callback->connect(agent, arguments[1])) throw std::bad_alloc();
    const std::uint32_t id = next_callback_id++;
    storage<FfiState>(agent).callbacks[id] = callback;
    return Value::integer(id);
}
/// 0 for one that is closed.
ThrowOr<> ffi_get_callback_pointer(Agent& agent, FfiState& state, CallbackId id) {
    const auto found = state.callbacks.find(id);
    const void* const address = found == state.callbacks.end() ? nullptr : found->second->address();
    return quor::bigint::from(agent, reinterpret_cast<std::uint64_t>(address));
}
void ffi_callback_close(FfiState& state, CallbackId id) { state.close(state.callbacks, id); }

constexpr Op ops[] = {
    {"ffi_dlopen", op<ffi_dlopen>, 2},
    {"ffi_dlopen_get_symbol", ffi_dlopen_get_symbol, 3},
    {"ffi_call_symbol", ffi_call_symbol, 3},
    {"ffi_dlclose", op<ffi_dlclose>, 1},
    {"ffi_create_callback", ffi_create_callback, 2},
    {"ffi_get_callback_pointer", op<ffi_get_callback_pointer>, 1},
    {"ffi_callback_close", op<ffi_callback_close>, 1},
};
constexpr Op native_ops[] = {
    {"libraryFunction", op<library_function>, 2},
    {"pointerFunction", pointer_function, 2},
};

}

extern const ScriptSource ffi_modules[];

constinit const Extension ffi_extension{
    .name = "quillmere:ffi",
    .ops = ops,
    .native_ops = native_ops,
    .modules = ffi_modules,
};

}
