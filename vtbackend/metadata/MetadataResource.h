/// Typed blocks of bytes that belong to a media file: its chunks and its XMP packet.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cstdint>

namespace vtb {

class MetadataResource : public vidavad::utility::RefCountedObject {
public:
    virtual vidavad::utility::Guid GetTypeID() = 0;
    virtual std::uint64_t GetSize() const = 0;
    /// False, with outBytes untouched, unless the whole range can be read.
    virtual bool ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const = 0;
    /// Where in its file the item belongs, in the terms of the format plug-in that reported it.
    virtual double GetLocationHint() const { return 1.0; }

    static vidavad::utility::Guid GetGenericAiffMetadataResourceID();  // one whole chunk, with its header
    static vidavad::utility::Guid GetGenericWaveMetadataResourceID();  // the same
    static vidavad::utility::Guid GetXmpMetadataResourceID();

protected:
    /// True when inCount bytes at inOffset, at least one, lie within inSize.
    static bool IsReadable(std::int64_t inOffset, std::int64_t inCount, std::uint64_t inSize);
};

}  // namespace vtb
