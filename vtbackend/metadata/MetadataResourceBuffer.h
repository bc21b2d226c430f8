/// A metadata resource in memory.
#pragma once

#include "vtbackend/metadata/MetadataResource.h"

#include <vector>

namespace vtb {

/// The bytes never change.
class MetadataResourceBuffer : public MetadataResource {
public:
    MetadataResourceBuffer(const vidavad::utility::Guid& inTypeID, const void* inBytes, std::uint64_t inCount);
    /// Null when the other cannot be read.
    static boost::intrusive_ptr<MetadataResourceBuffer> CreateByCopy(MetadataResource& inOther);

    vidavad::utility::Guid GetTypeID() override { return mTypeID; }
    std::uint64_t GetSize() const override { return mBytes.size(); }
    bool ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const override;
    double GetLocationHint() const override { return mLocationHint; }
    void SetLocationHint(double inHint) { mLocationHint = inHint; }

private:
    vidavad::utility::Guid mTypeID;
    std::vector<std::uint8_t> mBytes;
    double mLocationHint = 1.0;
};

}  // namespace vtb
