#include "extensions/fs/fs_call.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "support/ascii.h"

namespace quillmere {

ThrowOr<> to_value(Agent& agent, FsValue result) {
    return std::visit([&](auto& value) { return to_value(agent, std::move(value)); }, result.value);
}

namespace {

const FsOperation* find_operation(std::string_view name) {
    for (const auto operations : {open_file_operations, path_operations}) {
        const auto found = std::ranges::find(operations, name, &FsOperation::name);
        if (found != operations.end()) return &*found;
    }
    return nullptr;
}

}

FsCall::FsCall(std::shared_ptr<Files> files, std::vector<std::string> texts, std::optional<std::string_view> data,
               std::uint64_t most)
    : files(std::move(files)), data(data), most(most), texts_(std::move(texts)), operation_(find_operation(texts_[0])) {
    if (!operation_ || operation_->paths > 0) return;
    if (const auto id = read_integer<std::uint32_t>(text(0))) file_ = this->files->get(*id).value_or(nullptr);
}

FsOutcome FsCall::run() {
    if (!operation_) return std::unexpected("TypeError: unknown filesystem operation '" + texts_[0] + "'");
    for (std::size_t at = 0; at < operation_->paths; ++at) {
        if (!text(at).contains('\0')) continue;  // the system would take what stands before it
        return operation_->name == "exists" ? FsValue{"false"} : failure(system_error(EINVAL));
    }
    return operation_->run(*this);
}

Sequence* FsCall::sequence() const {
    if (!file_ || operation_->name == "close") return nullptr;  // what has begun keeps the file open
    return operation_->name == "read" && !file_->has_position ? &file_->reading : &file_->order;
}

bool FsCall::may_wait() const {
    struct stat status;
    for (std::size_t at = 0; operation_ && operation_->opens && at < operation_->paths; ++at) {
        if (stat(path(at), &status) == 0 && (S_ISFIFO(status.st_mode) || S_ISCHR(status.st_mode))) return true;
    }
    return false;
}

void FsCall::keep_data() {
    if (!data) return;
    kept_data_.assign(data->begin(), data->end());
    data = {kept_data_.data(), kept_data_.size()};
}

const std::string& FsCall::text(std::size_t at) const {
    static const std::string none;
    return at + 1 < texts_.size() ? texts_[at + 1] : none;
}

timespec FsCall::time(std::size_t at, std::string_view name) {
    const std::string& number = text(at);
    const char* const end = number.data() + number.size();
    double seconds = 0;
    const auto [read, error] = std::from_chars(number.data() + number.starts_with('+'), end, seconds);
    if (error == std::errc::invalid_argument || read != end || number.starts_with("+-")) {
        refuse("TypeError: " + std::string(name) + " must be a number");
    } else if (error != std::errc() || !(seconds >= 0) || std::isinf(seconds)) {
        refuse("TypeError: " + std::string(name) + " must be a non-negative number of seconds");
    } else if (seconds > 9e12) {  // later than any Date
        refuse(failure(system_error(EINVAL)).error());
    }
    if (refused()) return {};
    // Finer digits are only noise, from dividing the milliseconds of a Date.
    const std::int64_t microseconds = std::llround(seconds * 1e6);
    return {microseconds / 1'000'000, microseconds % 1'000'000 * 1000};
}

OpenFile* FsCall::file() {
    number<std::uint32_t>(0, "rid");
    if (!file_) refuse("BadResource: Bad resource ID");
    return refused() ? nullptr : file_.get();
}

FsOutcome FsCall::failure(const IoError& error) const {
    std::string context = to_lower(texts_[0]);
    for (std::size_t at = 0; at < operation_->paths; ++at) context += (at ? " -> '" : " '") + text(at) + "'";
    return std::unexpected(describe(error, context));
}

}
