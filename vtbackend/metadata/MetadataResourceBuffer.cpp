/*
 * Keeps a resource's bytes in memory, either handed over at construction or copied from another
 * resource piece by piece. Reads are checked against the size before anything is copied.
 */
#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <algorithm>
#include <cstring>

namespace vtb {

MetadataResourceBuffer::MetadataResourceBuffer(const vidavad::utility::Guid& inTypeID, const void* inBytes,
                                               std::uint64_t inCount)
    : mTypeID(inTypeID) {
    const auto* bytes = static_cast<const std::uint8_t*>(inBytes);
    // A null pointer gives an empty resource, whatever the count says.
    if (bytes) mBytes.assign(bytes, bytes + inCount);
}

boost::intrusive_ptr<MetadataResourceBuffer> MetadataResourceBuffer::CreateByCopy(MetadataResource& inOther) {
    constexpr std::uint64_t kPiece = 1 << 24;  // format plug-ins refuse much larger reads
    const std::uint64_t size = inOther.GetSize();
    const boost::intrusive_ptr copy(new MetadataResourceBuffer(inOther.GetTypeID(), nullptr, 0));
    // A resource of 40 MiB is read as 16, 16 and 8 MiB; an empty one skips the loop and gives an
    // empty copy.
    for (std::uint64_t done = 0; done < size; done += kPiece) {
        const std::uint64_t count = std::min(kPiece, size - done);
        // As far as it could be read: what a plug-in says is no reason to set memory aside.
        copy->mBytes.resize(done + count);
        if (!inOther.ReadBytes(static_cast<std::int64_t>(done), static_cast<std::int64_t>(count),
                               copy->mBytes.data() + done))
            return nullptr;
    }
    // The constructor doesn't take the hint, so it has to be carried over separately.
    copy->SetLocationHint(inOther.GetLocationHint());
    return copy;
}

bool MetadataResourceBuffer::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    if (!outBytes || !IsReadable(inOffset, inCount, GetSize())) return false;
    std::memcpy(outBytes, mBytes.data() + inOffset, static_cast<std::size_t>(inCount));
    return true;
}

}  // namespace vtb
