/*
 * Times the conversion of a long text from UTF-16 to UTF-8 and back against a plain copy, once for
 * ASCII and once for characters of one to four UTF-8 bytes.
 */
#include "vtbackend/layers/vidavad/Text.h"

#include "Harness.h"

#include <cstring>
#include <memory>

using namespace vidavad;

namespace {

constexpr std::size_t kBytes = 10'000'000;

/// There and back, beside a copy of the text between buffers that exist.
benchmarks::Comparison RoundTrip(const char* inName, double inAllowedRatio, const UTF16String& inPattern) {
    // Copying the capture copies the string behind the reference, which is needed as the table
    // below passes temporaries. The pattern must not be empty, or the loop would not end; 23
    // characters are repeated 217,392 times.
    return {inName, inAllowedRatio, [=] {
                UTF16String text;
                while (text.size() * sizeof(char16_t) < kBytes) text += inPattern;
                auto source = std::make_shared<const UTF16String>(std::move(text));
                auto copy = std::make_shared<UTF16String>(*source);
                return benchmarks::Pair{
                    [=] { benchmarks::Keep(utility::UTF8to16(utility::UTF16to8(*source)).size()); },
                    [=] { std::memcpy(copy->data(), source->data(), source->size() * sizeof(char16_t)); }};
            }};
}

const benchmarks::Comparison kComparisons[] = {
    RoundTrip("Text.AsciiRoundTripToCopy", 8, u"Take 12, second verse; "),
    RoundTrip("Text.OtherRoundTripToCopy", 80, u"Stra\u00DFe, \u65E5\u672C\u8A9E \U0001D11E "),
};

}  // namespace
