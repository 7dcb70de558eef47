#pragma once

#include <fstream>
#include <iterator>
#include <string>

namespace quillmere {

/// All that a file holds; less when `stream` turns bad. Its size is asked for first, so that the text never moves.
inline std::string read_all(std::ifstream& stream) {
    std::string text;
    const std::streamoff size = stream.seekg(0, std::ios::end).tellg();
    stream.clear();
    stream.seekg(0);
    stream.clear();  // a pipe has neither
    if (size > 0) {
        text.resize_and_overwrite(static_cast<std::size_t>(size), [&](char* start, std::size_t wanted) {
            stream.read(start, static_cast<std::streamsize>(wanted));
            return static_cast<std::size_t>(stream.gcount());
        });
    }
    // Files that the system makes up while they are read tell no size.
    if (stream) text.append(std::istreambuf_iterator<char>(stream), {});
    return text;
}

}
