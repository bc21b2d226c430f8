/*
 * Turns texts, ids and buffers between the plug-in interface's raw form and the host's own types,
 * with null and out-of-range input given a harmless value.
 */
#include "vtbackend/FerroHost/FerroInterfaceValues.h"

#include "vtbackend/plugin/ferro.h"

#include <cstring>

using namespace vidavad;

namespace vtb {

UTF16String TextOrEmpty(const char16_t* inText) {
    return inText ? UTF16String(inText) : UTF16String();
}

utility::Guid GuidFromText(const char* inText) {
    // The bound keeps strnlen from running past an id that has no NUL behind it.
    constexpr std::size_t kGuidLength = 36;
    return inText ? utility::Guid::StringToGUID(UTF8String(inText, ::strnlen(inText, kGuidLength))) : utility::Guid();
}

std::vector<UTF16String> WidenTexts(const ferro::FerroStringList* inList) {
    std::vector<UTF16String> texts;
    ferro::ForEachText(inList, [&](const char* inText) { texts.push_back(utility::AsciiToUTF16(inText)); });
    return texts;
}

void CopyText(const UTF8String& inText, ferro::FerroStringBuffer& ioBuffer) {
    // Room for the NUL too: "abc" needs a capacity of 4, while the length reported below is 3.
    const auto needed = static_cast<std::int32_t>(inText.size() + 1);
    if (!ioBuffer.data || ioBuffer.capacity < needed) {
        ioBuffer.data = new char[inText.size() + 1];
        ioBuffer.capacity = needed;
    }
    std::memcpy(ioBuffer.data, inText.c_str(), inText.size() + 1);
    ioBuffer.length = needed - 1;
}

void* ChannelBuffer(const std::vector<void*>& inChannels, std::int32_t inChannel) {
    // The sign is tested first, since -1 cast to size_t would become a huge index.
    const bool exists = inChannel >= 0 && static_cast<std::size_t>(inChannel) < inChannels.size();
    return exists ? inChannels[static_cast<std::size_t>(inChannel)] : nullptr;
}

}  // namespace vtb
