#pragma once

#include "io/descriptor.h"
#include "io/io_error.h"
#include "io/sequence.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "runtime/resource_table.h"

namespace quillmere {

/// A file that a script has opened. The calls that use it share it: when the script closes it, those that have begun
/// still finish, and then the descriptor is closed.
struct OpenFile {
    Descriptor descriptor;
    bool has_position;
    /// What the script doesn't await happens in the order of its calls. Where there is no position to share, as in
    /// pipes and terminals, reading may wait for ever and doesn't hold up the rest.
    ThreadPool& threads = has_position ? ThreadPool::shared() : ThreadPool::for_waiting();
    Sequence order{threads}, reading{threads};
};
using Files = SyncResourceTable<std::shared_ptr<OpenFile>>;

/// What an operation on files answers: a text or bytes.
struct FsValue {
    std::variant<std::string, ByteArray> value;
};
ThrowOr<> to_value(Agent& agent, FsValue result);
using FsOutcome = Outcome<FsValue>;

class FsCall;

/// An operation behind fs_op and fs_op_sync.
struct FsOperation {
    std::string_view name;
    std::size_t paths;  // how many of its first arguments are paths; 0: the first is the number of an open file
    FsOutcome (*run)(FsCall& call);
    bool opens = false;  // what a path names: that may take for ever
};
extern const std::span<const FsOperation> open_file_operations, path_operations;

/// One call of an operation, on any thread. Arguments are checked in the order in which the operation asks for them;
/// the first that is refused counts.
class FsCall {
public:
    FsCall(std::shared_ptr<Files> files, std::vector<std::string> texts, std::optional<std::string_view> data,
           std::uint64_t most);

    FsOutcome run();
    /// The work that this call has to wait for; null: none.
    Sequence* sequence() const;
    /// Whether one of its paths leads to a FIFO, a terminal or the like. To open that may take for ever.
    bool may_wait() const;
    /// Copies the data, which the script may change meanwhile.
    void keep_data();

    // --- For operations. Arguments count from 0; one that is missing is "".

    const std::string& text(std::size_t at) const;
    const char* path(std::size_t at) const { return text(at).c_str(); }
    template <class Number>
    Number number(std::size_t at, std::string_view name) {
        const std::optional<Number> number = read_integer<Number>(text(at));
        if (!number) refuse("TypeError: " + std::string(name) + " must be a number");
        return number.value_or(0);
    }
    /// Seconds since 1970.
    timespec time(std::size_t at, std::string_view name);
    /// The open file; null when anything has been refused.
    OpenFile* file();

    /// Keeps the first text only.
    void refuse(std::string text) {
        if (refusal_.empty()) refusal_ = std::move(text);
    }
    bool refused() const { return !refusal_.empty(); }
    FsOutcome refusal() const { return std::unexpected(refusal_); }
    /// The system's error, with the operation and its paths.
    FsOutcome failure(const IoError& error = system_error()) const;

    const std::shared_ptr<Files> files;
    std::optional<std::string_view> data;  // the bytes that were given as second argument
    const std::uint64_t most;              // how many bytes the script could take

private:
    std::vector<std::string> texts_;  // the operation's name first
    const FsOperation* operation_ = nullptr;
    std::shared_ptr<OpenFile> file_;
    std::vector<char> kept_data_;
    std::string refusal_;
};

}
