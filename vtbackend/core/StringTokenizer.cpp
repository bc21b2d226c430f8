/*
 * Returns the stretch up to the next delimiter and moves the position behind it, until kEnd says
 * that nothing is left.
 */
#include "vtbackend/core/StringTokenizer.h"

#include <algorithm>

namespace vtb {

vidavad::UTF16String& StringTokenizer::NextToken(StringTokenizer& ioTokenizer, vidavad::UTF16String& outToken) {
    outToken.clear();
    std::uint64_t& position = ioTokenizer.position;
    if (position == kEnd) return outToken;

    const vidavad::UTF16String& text = *ioTokenizer.text;
    const std::uint64_t start = std::min<std::uint64_t>(position, text.size());
    // Without a further delimiter the search gives the largest value, which the minimum turns into
    // the end of the text.
    const std::uint64_t end = std::min<std::uint64_t>(text.find_first_of(ioTokenizer.delimiters, start), text.size());
    outToken.assign(text, start, end - start);
    position = end + 1;
    if (ioTokenizer.compress && ioTokenizer.delimiters.size() == 1)
        while (position < text.size() && text[position] == ioTokenizer.delimiters.front()) ++position;
    if (position >= text.size()) position = kEnd;
    return outToken;
}

}  // namespace vtb
