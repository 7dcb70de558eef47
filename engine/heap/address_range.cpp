#include "engine/heap/address_range.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <list>
#include <map>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

namespace quor {

namespace {

constexpr std::size_t page = 4 << 10, huge_page = 2 << 20;

constexpr int readable = PROT_READ | PROT_WRITE, lazy = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

/// Keeps a part of a mapping and gives the rest back.
std::byte* keep_part(std::byte* mapping, std::size_t size, std::byte* part, std::size_t bytes) {
    std::byte* const end = part + bytes;
    if (part > mapping) munmap(mapping, part - mapping);
    if (end < mapping + size) munmap(end, mapping + size - end);
    madvise(part, bytes, MADV_NOHUGEPAGE);
    return part;
}

/// Hands out zeroed pieces of larger ones; what is given back serves those who want as much again.
class Pieces {
public:
    /// Null: the system refuses.
    std::byte* take(std::size_t bytes, auto&& more) {
        const std::lock_guard lock(mutex_);
        for (auto& [data, size] : free_) {
            if (size != bytes) continue;
            std::byte* const found = data;
            std::swap(data, free_.back().first), std::swap(size, free_.back().second);
            free_.pop_back();
            return found;
        }
        if (bytes > left_) {
            const auto [data, size] = more();
            if (!data) return nullptr;
            next_ = data, left_ = size;
        }
        left_ -= bytes;
        return std::exchange(next_, next_ + bytes);
    }
    void give_back(std::byte* data, std::size_t bytes) {
        const std::lock_guard lock(mutex_);
        try {
            free_.emplace_back(data, bytes);
        } catch (const std::bad_alloc&) {}  // then nobody uses it again: destructors can't throw
    }

private:
    std::mutex mutex_;
    std::byte* next_ = nullptr;
    std::size_t left_ = 0;
    std::vector<std::pair<std::byte*, std::size_t>> free_;
};
Pieces& ranges = *new Pieces;  // never destroyed: threads may end later
Pieces& windows = *new Pieces;

/// A multiple of 2 MiB, aligned so, out of 1 GiB that has one table of page tables, or less where the system refuses it.
std::byte* take_near(std::size_t bytes) {
    return ranges.take(bytes, [bytes]() -> std::pair<std::byte*, std::size_t> {
        std::size_t size = 1 << 30;
        void* data;
        while ((data = mmap(nullptr, 2 * size, readable, lazy, -1, 0)) == MAP_FAILED) {
            if ((size /= 2) < bytes) return {};
        }
        const std::uintptr_t aligned = (std::bit_cast<std::uintptr_t>(data) + size - 1) & ~(size - 1);
        return {keep_part(static_cast<std::byte*>(data), 2 * size, std::bit_cast<std::byte*>(aligned), size), size};
    });
}

/// Enough for whatever must fit into the machine's memory.
std::size_t largest_need() {
    static const std::size_t pages = sysconf(_SC_PHYS_PAGES), bytes = std::bit_ceil(pages * sysconf(_SC_PAGESIZE));
    return bytes;
}

/// What a small range takes out of the memory that they share.
std::size_t near_bytes(std::size_t bytes) { return (bytes + huge_page + huge_page - 1) & ~(huge_page - 1); }

constexpr std::size_t first_piece = 16 << 10, small_bytes = 256 << 10;

/// Puts fresh memory in the place of used one.
bool renew(std::byte* data, std::size_t bytes) {
    if (mmap(data, bytes, readable, lazy | MAP_FIXED, -1, 0) == MAP_FAILED) return false;
    madvise(data, bytes, MADV_NOHUGEPAGE);
    return true;
}

/// Lets what lies at `old` lie at `added` as well, in the same memory from now on. False: the system refuses.
bool move_to_both(std::byte* old, std::byte* added, std::size_t bytes) {
    const auto map = [bytes](std::byte* place, int kind, int file) {
        return mmap(place, bytes, readable, MAP_SHARED | MAP_FIXED | MAP_POPULATE | kind, file, 0) != MAP_FAILED;
    };
    if (!map(added, MAP_ANONYMOUS, -1)) return false;
    std::memcpy(added, old, bytes);
    if (mremap(added, 0, bytes, MREMAP_MAYMOVE | MREMAP_FIXED, old) != MAP_FAILED)  // of size 0: stays there, too
        return madvise(old, bytes, MADV_POPULATE_WRITE), true;
    // Emulators of other processors know only how to move memory. Files can lie at two places there, too.
    const int file = memfd_create("quor", MFD_CLOEXEC);
    const bool done = file >= 0 && pwrite(file, old, bytes, 0) == static_cast<ssize_t>(bytes) && map(added, 0, file) &&
                      map(old, 0, file);
    if (file >= 0) close(file);
    return done;
}

/// `small_bytes` before the next border of huge pages. There ranges begin: their first pages are small, the others huge.
std::byte* align(void* place) {
    const auto address = std::bit_cast<std::uintptr_t>(place);
    return std::bit_cast<std::byte*>(((address + small_bytes + huge_page - 1) & ~(huge_page - 1)) - small_bytes);
}

}

/// Address space in equal parts that ranges share. A range has a place in every part, at the same distance from its
/// front.
struct SharedSpace {
    std::size_t parts, part_bytes;
    std::size_t usable = part_bytes;                 // of each part, from its front on
    std::byte* data = nullptr;                       // null: the system refuses
    std::map<std::size_t, std::size_t> ranges = {};  // where each begins, and the bytes that it has claimed

    SharedSpace(std::size_t parts, std::size_t part_bytes) : parts(parts), part_bytes(part_bytes) {}
    SharedSpace(const SharedSpace&) = delete;
    ~SharedSpace() {
        for (std::size_t part = 0; data && part < parts; ++part) munmap(data + part * part_bytes, usable);
    }

    /// Reserves it as a whole, if the system has `others` more.
    bool reserve(std::size_t others);
    /// Where the system refuses so much, only the fronts of the parts: half of each, and so on.
    bool reserve_fronts();

    /// How far a range can grow: to the next one.
    std::size_t room(std::map<std::size_t, std::size_t>::iterator range) const {
        const auto next = std::next(range);
        return (next == ranges.end() ? usable : next->first) - range->first;
    }

private:
    bool reserve_fronts(std::byte* place);
};

namespace {

constexpr std::size_t space_bytes = std::size_t{64} << 30, smallest_claim = 2 * huge_page;

std::mutex spaces_mutex;
std::list<SharedSpace>& spaces = *new std::list<SharedSpace>;  // never destroyed: threads may end later

struct Place {
    SharedSpace* space = nullptr;
    std::size_t start = 0, room = smallest_claim - 1;
};

/// Where a new range has most room without taking what others have claimed.
Place find_place(std::size_t parts) {
    Place best;
    for (SharedSpace& space : spaces) {
        if (space.parts != parts) continue;
        const auto consider = [&](std::size_t start, std::size_t end) {
            if (end - start > best.room) best = {&space, start, end - start};
        };
        consider(0, space.ranges.begin()->first);
        for (auto range = space.ranges.begin(); range != space.ranges.end(); ++range) {
            const std::size_t room = space.room(range), half = std::bit_ceil(room) / 2;
            if (range->second <= half) consider(range->first + half, range->first + room);
        }
    }
    return best;
}

}

bool SharedSpace::reserve(std::size_t others) {
    const std::size_t bytes = parts * part_bytes;
    void* const mapping = mmap(nullptr, bytes + others, readable, lazy, -1, 0);
    if (mapping == MAP_FAILED) return false;
    const auto start = static_cast<std::byte*>(mapping);
    // At the upper end: the system maps from above, and what is free stays in one piece.
    data = keep_part(start, bytes + others, align(start + others - huge_page), bytes);
    return true;
}

bool SharedSpace::reserve_fronts() {
    void* const probe = mmap(nullptr, page, PROT_NONE, lazy, -1, 0);
    if (probe == MAP_FAILED) return false;
    munmap(probe, page);
    std::byte* const highest = align(probe) - huge_page;
    while ((usable /= 2) >= smallest_claim) {
        // Below all that is there already; whatever else comes to lie between the fronts later does no harm.
        for (std::size_t tries = 1; tries <= 64; ++tries) {
            if (reserve_fronts(highest - tries * parts * part_bytes)) return true;
            if (errno == ENOMEM) break;
        }
    }
    return false;
}

bool SharedSpace::reserve_fronts(std::byte* place) {
    for (std::size_t part = 0; part < parts; ++part) {
        std::byte* const front = place + part * part_bytes;
        if (mmap(front, usable, readable, lazy | MAP_FIXED_NOREPLACE, -1, 0) == front) continue;
        const int reason = errno;
        while (part--) munmap(place + part * part_bytes, usable);
        errno = reason;
        return false;
    }
    usable /= 2;  // others need address space, too
    for (std::size_t part = 0; part < parts; ++part) {
        munmap(place + part * part_bytes + usable, usable);
        madvise(place + part * part_bytes, usable, MADV_NOHUGEPAGE);
    }
    data = place;
    return true;
}

AddressRange::AddressRange(std::size_t bytes, std::size_t parts) : size_(std::bit_ceil(bytes)) {  // see grow()
    constexpr std::size_t largest_near = 64 << 20;
    if (parts == 1 && size_ <= largest_near) {
        for (; size_ >= page; size_ /= 2) {  // or half of it, and so on
            std::byte* const mapping = take_near(near_bytes(size_));
            if (!mapping) continue;
            data_ = align(mapping), claimed_ = size_;
            return;
        }
        throw std::bad_alloc();
    }
    const std::lock_guard lock(spaces_mutex);
    Place place = find_place(parts);
    if (place.room < std::min(size_, largest_need())) {
        // Half of the address space is for others: buffers, stacks, libraries.
        spaces.emplace_back(parts, std::max(size_, space_bytes / parts));
        SharedSpace& added = spaces.back();
        if (added.reserve(spaces.size() * space_bytes) || (!place.space && added.reserve_fronts())) {
            place = {&added, 0, added.usable};
        } else {
            spaces.pop_back();
        }
    }
    if (!place.space) throw std::bad_alloc();
    space_ = place.space;
    space_->ranges.emplace(place.start, 0);
    data_ = space_->data + place.start;
}

AddressRange::AddressRange(AddressRange&& other) noexcept { *this = std::move(other); }

AddressRange& AddressRange::operator=(AddressRange&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(claimed_, other.claimed_);
    std::swap(space_, other.space_);
    return *this;
}

AddressRange::~AddressRange() {
    if (!data_) return;
    if (!space_) {
        std::byte* const mapping = data_ + small_bytes - huge_page;
        if (renew(mapping, near_bytes(size_))) ranges.give_back(mapping, near_bytes(size_));
        return;
    }
    for (std::size_t part = 0; claimed_ && part < space_->parts; ++part) {
        if (!renew(data_ + part * space_->part_bytes, claimed_)) return;
    }
    const std::lock_guard lock(spaces_mutex);
    space_->ranges.erase(data_ - space_->data);
    if (space_->ranges.empty()) spaces.remove_if([this](const SharedSpace& space) { return &space == space_; });
}

std::size_t AddressRange::room() const {
    if (!space_) return size_;
    const std::lock_guard lock(spaces_mutex);
    return space_->room(space_->ranges.find(data_ - space_->data));
}

void AddressRange::claim(std::size_t bytes) {
    if (bytes > size_) throw std::bad_alloc();
    const std::size_t least = std::bit_ceil(bytes), wanted = std::max(2 * least, smallest_claim);
    if (!space_ || wanted <= claimed_) return;
    const std::lock_guard lock(spaces_mutex);
    const auto range = space_->ranges.find(data_ - space_->data);
    const std::size_t most = std::bit_floor(space_->room(range));
    if (least > most) throw std::bad_alloc();
    range->second = claimed_ = std::min(wanted, most);
}

void AddressRange::pass_power_of_two(std::size_t before, std::size_t after, std::size_t part) {
    claim(after);
    std::byte* const from = data_ + (space_ ? part * space_->part_bytes : 0);
    for (std::size_t piece = first_piece; piece <= small_bytes; piece *= 4) {
        const std::size_t start = piece == first_piece ? 0 : piece / 4;
        if (before <= start && after > start && piece <= claimed_)
            madvise(from + start, piece - start, MADV_POPULATE_WRITE);  // older systems refuse it
    }
    // The next range begins within the last huge page, which so stays as it is.
    const std::size_t end = space_ ? claimed_ : near_bytes(size_);
    if (after > small_bytes) madvise(from + small_bytes, end - huge_page, MADV_HUGEPAGE);
}

void GrowingRange::open(std::size_t bytes, bool fixed) {
    size_ = bytes;
    if (!fixed) {
        window_ = windows.take(window_bytes, []() -> std::pair<std::byte*, std::size_t> {
            std::byte* const block = take_near(huge_page);
            if (!block) return {};
            madvise(block, huge_page, MADV_HUGEPAGE);
            return {block, huge_page};
        });
    }
    if (!window_) range_ = AddressRange(size_);
}

GrowingRange::~GrowingRange() {
    if (!window_) return;
    if (!range_) {
        std::memset(window_, 0, window_bytes);
    } else if (mmap(window_, window_bytes, readable, lazy | MAP_FIXED, -1, 0) == MAP_FAILED) {
        return;
    }
    windows.give_back(window_, window_bytes);
}

void GrowingRange::leave_window() {
    AddressRange range(size_);
    range.claim(window_bytes);
    if (!move_to_both(window_, range.data(), window_bytes)) throw std::bad_alloc();
    range_ = std::move(range);
}

}
