#include "io/guarded_read.h"

#include <csetjmp>
#include <csignal>
#include <cstring>

namespace quillmere {

namespace {

/// Where this thread goes on when it can't read; null while it doesn't read here.
constinit thread_local sigjmp_buf* volatile way_out = nullptr;

/// Takes over what the system sends a thread that touches a bad address.
template <int signal>
struct FaultHandler {
    FaultHandler() {
        struct sigaction action {};
        action.sa_sigaction = handle;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        sigaction(signal, &action, &before);
    }
    static void handle(int, siginfo_t* info, void*) {
        if (way_out) siglongjmp(*way_out, 1);
        // A fault of somebody else: it comes again at once, and goes where it went before.
        sigaction(signal, &before, nullptr);
        if (info->si_code <= 0) raise(signal);  // another process has sent it
    }
    static inline struct sigaction before;
};

template <class Word>
struct [[gnu::packed, gnu::may_alias]] Unaligned {
    Word word;
};
template <class Word>
[[gnu::no_sanitize("address", "thread", "undefined")]] void read_word(std::uint64_t address, std::byte* place) {
    const Word word = reinterpret_cast<const volatile Unaligned<Word>*>(address)->word;
    std::memcpy(place, &word, sizeof word);
}

}

bool read_guarded(std::uint64_t address, std::span<std::byte> place) {
    static const FaultHandler<SIGSEGV> nothing_there;
    static const FaultHandler<SIGBUS> behind_the_end_of_a_file;
    sigjmp_buf here;
    if (sigsetjmp(here, 0) != 0) {
        way_out = nullptr;
        return false;
    }
    way_out = &here;
    switch (place.size()) {
        case 1: read_word<std::uint8_t>(address, place.data()); break;
        case 2: read_word<std::uint16_t>(address, place.data()); break;
        case 4: read_word<std::uint32_t>(address, place.data()); break;
        case 8: read_word<std::uint64_t>(address, place.data()); break;
        default: way_out = nullptr; return false;
    }
    way_out = nullptr;
    return true;
}

}
