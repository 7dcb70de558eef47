#pragma once

// The decoders of the Encoding Standard. Texts are UTF-8.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace quillmere {

struct Encoding {
    enum Decoder : std::uint8_t { Utf8, Utf16LittleEndian, Utf16BigEndian, SingleByte, UserDefined, Converter };

    std::string_view name;  // in lower case
    Decoder decoder;
    const char16_t* data;  // see text_encodings.def
    std::string_view labels;
};

/// The encoding with this label; case and surrounding white space do not matter. Null for an unknown one and for those
/// that the standard replaces, as they are unsafe.
const Encoding* find_encoding(std::string_view label);

/// Decodes a text that arrives in pieces, which may end anywhere.
class TextDecoder {
public:
    struct Options {
        bool fatal = false;       // malformed bytes are an error; otherwise each such sequence becomes U+FFFD
        bool ignore_bom = false;  // a byte order mark stays in the text as U+FEFF
    };

    TextDecoder(const Encoding& encoding, Options options);

    /// Appends the text of the next bytes. A character that they leave unfinished waits for the next call or, with
    /// `last`, is malformed; then the decoder is ready for another text. False when `fatal` and malformed; some text
    /// may have been appended, and the decoder begins anew.
    [[nodiscard]] bool decode(std::string_view bytes, bool last, std::string& text);

private:
    struct CloseConverter {
        void operator()(void* converter) const;
    };

    bool decode_utf8(std::string_view bytes, bool last, std::string& text);
    bool decode_utf16(std::string_view bytes, bool last, std::string& text);
    bool decode_single_bytes(std::string_view bytes, std::string& text);
    bool convert(std::string_view bytes, bool last, std::string& text);

    const Encoding* encoding_;
    Options options_;
    bool at_start_ = true;  // of the text, where a byte order mark may stand
    std::string waiting_;   // the bytes of an unfinished character
    std::unique_ptr<void, CloseConverter> converter_;
};

/// The longest beginning of a text that has at most `capacity` bytes and ends between two characters.
std::string_view fitting_text(std::string_view text, std::size_t capacity);

}
