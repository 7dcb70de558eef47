#include "io/spawn.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <algorithm>
#include <asio/buffer.hpp>
#include <asio/posix/stream_descriptor.hpp>
#include <csignal>
#include <mutex>
#include <ranges>
#include <system_error>
#include <thread>

namespace quillmere {

namespace {

struct SpawnSettings {
    SpawnSettings() {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        // What this process ignores or holds back is no business of its children.
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        for (const int signal : {SIGPIPE, SIGXFSZ}) sigaddset(&signals, signal);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    ~SpawnSettings() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

/// For the system: texts one after the other, and a null behind them.
std::vector<char*> pointers(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

std::vector<std::string> environment_of(const ProgramCall& call) {
    std::vector<std::string> all;
    for (char** each = environ; !call.clear_environment && each && *each; ++each) all.emplace_back(*each);
    for (const auto& [name, value] : call.variables) {
        std::erase_if(all, [&](const std::string& each) { return each.starts_with(name) && each[name.size()] == '='; });
        all.push_back(name + "=" + value);
    }
    return all;
}

/// Looks for the program where PATH leads: this process's own, unless the program is given another one.
int spawn(pid_t& id, const ProgramCall& call, const SpawnSettings& settings) {
    std::vector<std::string> words = call.arguments;
    words.insert(words.begin(), call.program);
    const std::vector<std::string> environment = environment_of(call);
    const auto start = [&](decltype(posix_spawn)* spawn, const std::string& program) {
        return spawn(&id, program.c_str(), &settings.actions, &settings.attributes, pointers(words).data(),
                     pointers(environment).data());
    };
    const auto is_path = [](const auto& variable) { return variable.first == "PATH"; };
    const auto given = std::ranges::find_if(call.variables, is_path);
    if (given == call.variables.end() || call.program.empty() || call.program.contains('/'))
        return start(posix_spawnp, call.program);
    int error = ENOENT;
    for (const auto folder : std::views::split(given->second, ':')) {
        const std::string name(folder.begin(), folder.end());
        const int problem = start(posix_spawn, (name.empty() ? "." : name) + "/" + call.program);
        if (problem != ENOENT && problem != ENOTDIR && problem != EACCES) return problem;
        if (problem == EACCES) error = problem;  // perhaps a later folder has one that may run
    }
    return error;
}

/// Whether the system would take all of it as it is given.
bool is_sound(const ProgramCall& call) {
    const auto has_nul = [](const std::string& text) { return text.contains('\0'); };
    constexpr std::uint32_t unchanged = -1;  // as the system understands this number
    return call.user != unchanged && call.group != unchanged && !has_nul(call.program) && !has_nul(call.folder) &&
           std::ranges::none_of(call.arguments, has_nul) &&
           std::ranges::none_of(call.variables, [&](const auto& variable) {
               const auto& [name, value] = variable;
               return name.empty() || name.contains('=') || has_nul(name) || has_nul(value);
           });
}

/// Takes the rights of another user and group, for this thread and what it starts. The C library's functions would
/// change those of all threads.
int change_user(const ProgramCall& call) {
    const bool drops_groups = call.user && geteuid() == 0;
    if ((drops_groups && syscall(SYS_setgroups, 0, nullptr) != 0) ||
        (call.group && syscall(SYS_setresgid, *call.group, *call.group, *call.group) != 0) ||
        (call.user && syscall(SYS_setresuid, *call.user, *call.user, *call.user) != 0))
        return errno;
    return 0;
}

/// The end of a process, which is told once; none: it still runs.
std::optional<ExitStatus> take_end(const Descriptor& process) {
    siginfo_t end{};
    if (waitid(P_PIDFD, static_cast<id_t>(process.number()), &end, WEXITED | WNOHANG) != 0)
        return ExitStatus{1, ""};  // somebody else has taken it
    if (end.si_pid == 0) return {};
    if (end.si_code == CLD_EXITED) return ExitStatus{end.si_status, ""};
    const char* const letters = sigabbrev_np(end.si_status);
    return ExitStatus{1, "SIG" + std::string(letters ? letters : "RT")};
}

/// Children that still ran when their record went, as that of a worker does when it is ended.
constinit std::vector<pid_t> forgotten;
constinit std::mutex forgetting;

}

Child::~Child() {
    if (!process || take_end(process)) return;
    const std::lock_guard lock(forgetting);
    forgotten.push_back(id);
}

Io<Child> start_program(const ProgramCall& call) {
    if (!is_sound(call)) return std::unexpected(system_error(EINVAL));
    {
        const std::lock_guard lock(forgetting);
        std::erase_if(forgotten, [](pid_t id) { return waitpid(id, nullptr, WNOHANG) != 0; });
    }
    SpawnSettings settings;
    Child child;
    std::array<Descriptor, 3> theirs;
    for (int stream = 0; stream < 3; ++stream) {
        if (call.streams[stream] == ChildStream::Null) {
            posix_spawn_file_actions_addopen(&settings.actions, stream, "/dev/null", stream ? O_WRONLY : O_RDONLY, 0);
        } else if (call.streams[stream] == ChildStream::Pipe) {
            int ends[2];  // to read from, to write to
            if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(system_error());
            child.pipes[stream].end = Descriptor(ends[stream == 0]);
            theirs[stream] = Descriptor(ends[stream != 0]);
            posix_spawn_file_actions_adddup2(&settings.actions, theirs[stream].number(), stream);
        }
    }
    if (!call.folder.empty()) posix_spawn_file_actions_addchdir_np(&settings.actions, call.folder.c_str());
    posix_spawn_file_actions_addclosefrom_np(&settings.actions, 3);  // whoever opened them

    const auto start = [&] { return spawn(child.id, call, settings); };
    int error = 0;
    if (call.user || call.group) {
        try {
            std::thread([&] { error = change_user(call), error = error ? error : start(); }).join();
        } catch (const std::system_error& failure) { error = failure.code().value(); }
    } else {
        error = start();
    }
    if (error != 0) return std::unexpected(system_error(error));
    child.process = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, child.id, 0)));
    if (child.process) return child;
    error = errno;  // too many descriptors: nobody could wait for it
    kill(child.id, SIGKILL);
    waitpid(child.id, nullptr, 0);
    return std::unexpected(system_error(error));
}

Io<> Child::send_signal(int signal) const {
    if (process && syscall(SYS_pidfd_send_signal, process.number(), signal, nullptr, 0) != 0 && errno != ESRCH)
        return std::unexpected(system_error());
    return {};
}

void Child::settle() {
    if (!process || !(end = take_end(process))) return;
    process.close();
    pipes[0].end.close();
    for (ChildPipe& pipe : pipes) {
        if (!pipe.end) continue;
        // Children of the child may hold the other end and write on. What the child has left is no more than a pipe
        // holds.
        const int most = fcntl(pipe.end.number(), F_GETPIPE_SZ);
        fcntl(pipe.end.number(), F_SETFL, O_NONBLOCK);
        char part[4096];
        ssize_t size = -1;
        while (std::cmp_less_equal(pipe.read.size(), most) && (size = read(pipe.end.number(), part, sizeof part)) > 0)
            pipe.read.append(part, size);
        if (size == 0) pipe.end.close();
    }
}

namespace {

/// Waits until there is something to read, or seems to be: asio may take news of a descriptor that is closed for news of
/// this one.
auto readable(asio::posix::stream_descriptor& descriptor) {
    return suspend([&](Resume resume) {
        descriptor.async_wait(descriptor.wait_read,
                              [resume = std::move(resume)](std::error_code) mutable { resume(); });
    });
}

/// Reads what has come through a pipe. False: that was its end.
Io<bool> read_part(int pipe, LargeString& text, std::size_t most) {
    char part[1 << 16];  // only while it is filled: many programs may run at once, and say nothing
    const ssize_t size = read(pipe, part, sizeof part);
    if (size < 0 && errno != EAGAIN) return std::unexpected(system_error());
    if (size > 0) text.append(part, std::min<std::size_t>(size, most - text.size()));
    return size != 0;
}

}

Async<Io<ExitStatus>> wait_for_end(IoChannel& channel, std::shared_ptr<Child> child) {
    if (child->end) co_return *child->end;
    struct Process {
        asio::posix::stream_descriptor descriptor;
        ~Process() {
            if (descriptor.is_open()) descriptor.release();  // it is the child's
        }
    } process{asio::posix::stream_descriptor(channel.context())};
    std::error_code refused;
    process.descriptor.assign(child->process.number(), refused);
    if (refused) co_return std::unexpected(system_error(refused.value()));
    std::optional<ExitStatus> end;
    while (!end) {
        co_await readable(process.descriptor);
        end = take_end(child->process);
    }
    co_return *std::move(end);
}

Async<Io<LargeString>> read_pipe(IoChannel& channel, ChildPipe pipe, std::size_t most) {
    LargeString text(std::string_view(pipe.read).substr(0, most));
    if (!pipe.end) co_return std::move(text);
    asio::posix::stream_descriptor stream(channel.context());
    std::error_code refused;
    stream.assign(pipe.end.number(), refused);
    if (!refused) pipe.end.release(), stream.non_blocking(true, refused);
    if (refused) co_return std::unexpected(system_error(refused.value()));
    for (;;) {
        co_await readable(stream);
        const Io<bool> more = read_part(stream.native_handle(), text, most);
        if (!more) co_return std::unexpected(more.error());
        if (!*more) co_return std::move(text);
    }
}

int signal_number(std::string_view name) {
    constexpr std::pair<std::string_view, int> other_names[] = {
        {"SIGIO", SIGIO}, {"SIGPOLL", SIGPOLL}, {"SIGIOT", SIGIOT}, {"SIGUNUSED", SIGSYS}};
    for (const auto& [other_name, signal] : other_names)
        if (name == other_name) return signal;
    for (int signal = 1; signal < NSIG; ++signal) {
        const char* const letters = sigabbrev_np(signal);
        if (letters && name.starts_with("SIG") && name.substr(3) == letters) return signal;
    }
    return SIGTERM;
}

}
