#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace quillmere {

struct NoLock {
    void lock() {}
    void unlock() {}
};

/// Native objects that scripts know by a number. Numbers count up from 0 and come again only after 2^32 others; one
/// that is in use is passed over. What `get_mut` points at is good until the table changes: not across script.
template <class Resource, class Lock = NoLock>
class ResourceTable {
public:
    std::uint32_t add(Resource resource) {
        const std::lock_guard guard(lock_);
        while (resources_.contains(next_id_)) ++next_id_;
        resources_.emplace(next_id_, std::move(resource));
        return next_id_++;
    }
    /// A number for a resource that comes later, with put().
    std::uint32_t reserve() {
        const std::lock_guard guard(lock_);
        while (resources_.contains(next_id_)) ++next_id_;
        return next_id_++;
    }
    void put(std::uint32_t id, Resource resource) {
        const std::lock_guard guard(lock_);
        resources_.insert_or_assign(id, std::move(resource));
    }
    /// A copy; shared resources are shared pointers.
    std::optional<Resource> get(std::uint32_t id) const {
        const std::lock_guard guard(lock_);
        const auto found = resources_.find(id);
        return found == resources_.end() ? std::nullopt : std::optional<Resource>(found->second);
    }
    Resource* get_mut(std::uint32_t id) requires std::same_as<Lock, NoLock> {
        const auto found = resources_.find(id);
        return found == resources_.end() ? nullptr : &found->second;
    }
    std::optional<Resource> remove(std::uint32_t id) {
        const std::lock_guard guard(lock_);
        auto node = resources_.extract(id);
        return node ? std::optional<Resource>(std::move(node.mapped())) : std::nullopt;
    }
    void remove_if(auto&& is_over) {
        const std::lock_guard guard(lock_);
        std::erase_if(resources_, [&](const auto& row) { return is_over(row.second); });
    }
    std::size_t size() const {
        const std::lock_guard guard(lock_);
        return resources_.size();
    }

private:
    mutable Lock lock_;
    std::unordered_map<std::uint32_t, Resource> resources_;
    std::uint32_t next_id_ = 0;
};

/// The same for use on several threads.
template <class Resource>
using SyncResourceTable = ResourceTable<Resource, std::mutex>;

}
