#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <cstring>

namespace vtb {

MetadataResourceBuffer::MetadataResourceBuffer(const vidavad::utility::Guid& inTypeID, const void* inBytes,
                                               std::uint64_t inCount)
    : mTypeID(inTypeID) {
    const auto* bytes = static_cast<const std::uint8_t*>(inBytes);
    if (bytes) mBytes.assign(bytes, bytes + inCount);
}

bool MetadataResourceBuffer::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    if (!outBytes || !IsReadable(inOffset, inCount, GetSize())) return false;
    std::memcpy(outBytes, mBytes.data() + inOffset, static_cast<std::size_t>(inCount));
    return true;
}

}  // namespace vtb
