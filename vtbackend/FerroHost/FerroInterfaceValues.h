/// Texts and buffers as they cross the plug-in interface.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <vector>

namespace ferro {
struct FerroStringBuffer;
struct FerroStringList;
}  // namespace ferro

namespace vtb {

vidavad::UTF16String TextOrEmpty(const char16_t* inText);  // null counts as empty

/// Reads 36 characters, or fewer up to the NUL. Anything but an id gives the null Guid.
vidavad::utility::Guid GuidFromText(const char* inText);

/// The list's texts in order, each byte widened to one character.
std::vector<vidavad::UTF16String> WidenTexts(const ferro::FerroStringList* inList);

/// Fills a buffer of the plug-in, with a new array when its own is too small.
void CopyText(const vidavad::UTF8String& inText, ferro::FerroStringBuffer& ioBuffer);

void* ChannelBuffer(const std::vector<void*>& inChannels, std::int32_t inChannel);  // null when out of range

}  // namespace vtb
