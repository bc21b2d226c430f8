/*
 * Gives the type IDs under which chunks and XMP packets are known to plug-ins, and the range check
 * that resources share.
 */
#include "vtbackend/metadata/MetadataResource.h"

#include "vtbackend/plugin/ferro.h"

using vidavad::UTF8String;
using vidavad::utility::Guid;

namespace vtb {

Guid MetadataResource::GetGenericAiffMetadataResourceID() {
    return Guid::StringToGUID(UTF8String(ferro::kMetadataType_GenericAiff));
}

Guid MetadataResource::GetGenericWaveMetadataResourceID() {
    return Guid::StringToGUID(UTF8String(ferro::kMetadataType_GenericWave));
}

Guid MetadataResource::GetXmpMetadataResourceID() {
    return Guid::StringToGUID(UTF8String(ferro::kMetadataType_Xmp));
}

// The sum is taken unsigned: two non-negative 64-bit numbers can't overflow it, whereas the signed
// sum could.
bool MetadataResource::IsReadable(std::int64_t inOffset, std::int64_t inCount, std::uint64_t inSize) {
    return inOffset >= 0 && inCount >= 1 &&
           static_cast<std::uint64_t>(inOffset) + static_cast<std::uint64_t>(inCount) <= inSize;
}

}  // namespace vtb
