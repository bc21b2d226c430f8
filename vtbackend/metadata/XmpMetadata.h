/// The XMP packet of a media file.
#pragma once

#include <cstdint>

namespace vtb {

class XmpMetadata {
public:
    static std::uint32_t XmpHandlerIdUnknown() { return 0x20202020; }  // four blanks: no known XMP file handler
};

}  // namespace vtb
