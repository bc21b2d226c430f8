#pragma once

#include "vtbackend/layers/vidavad/Text.h"

#include <cstdint>

namespace vtb {

/// Cuts a text at single characters, one token at a time.
struct StringTokenizer {
    static constexpr std::uint64_t kEnd = ~std::uint64_t{0};

    const vidavad::UTF16String* text;  ///< not owned; must not change meanwhile
    vidavad::UTF16String delimiters;   ///< each character counts on its own
    std::uint64_t position = 0;        ///< of the next token; kEnd when there is none
    /// With one delimiter, a run of it ends a token only once; it does nothing with several.
    bool compress = false;

    /// Writes the next token and returns it. It is empty between two delimiters, in front of one at the start of the
    /// text, for an empty text, and behind the end.
    static vidavad::UTF16String& NextToken(StringTokenizer& ioTokenizer, vidavad::UTF16String& outToken);
};

}  // namespace vtb
