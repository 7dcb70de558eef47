#pragma once

#include <bitset>

namespace quillmere::regex {

/// What may stand at a position: the values of the next byte, and 256 for the end of the text.
using Next = std::bitset<257>;

constexpr std::size_t text_end = 256;
inline const Next everything = ~Next();

/// What may stand where a part of a pattern starts to match. Never too little, perhaps too much.
struct Lead {
    Next consumed;  // when the part takes characters
    Next passed;    // when it takes none; then what follows must also be able to start there

    Next before(const Next& following) const { return consumed | (passed & following); }
    bool may_be_empty() const { return passed.any(); }
};

}
