#include "vtbackend/layers/vidavad/LegacyText.h"

#include "vtbackend/layers/vidavad/Text.h"

namespace vidavad::utility {

UTF8String ReadLegacyText(const UTF8String& inBytes) {
    if (UTF16to8(UTF8to16(inBytes)) == inBytes) return inBytes;
    // From 0x80 to 0x9F; all others are the first 256 characters of Unicode.
    constexpr char16_t kOwn[] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
                                 0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
                                 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};
    UTF16String text = AsciiToUTF16(inBytes);
    for (char16_t& unit : text)
        if (unit >= 0x80 && unit < 0xA0) unit = kOwn[unit - 0x80];
    return UTF16to8(text);
}

}  // namespace vidavad::utility
