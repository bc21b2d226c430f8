/// A metadata resource in a temporary file.
#pragma once

#include "vtbackend/metadata/MetadataResource.h"

namespace vtb {

namespace afs {
class VirtualBinaryFile;
}

/// Copies share the file, and each sees what the others write.
class MetadataResourceFile : public MetadataResource {
public:
    explicit MetadataResourceFile(const vidavad::utility::Guid& inTypeID);
    MetadataResourceFile(const MetadataResourceFile& inOther);
    ~MetadataResourceFile() override;

    vidavad::utility::Guid GetTypeID() override { return mTypeID; }
    std::uint64_t GetSize() const override;
    bool ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const override;
    /// inOffset lies between 0 and the size; writing past the end extends the file.
    bool WriteBytes(std::int64_t inOffset, std::int64_t inCount, const void* inBytes);
    double GetLocationHint() const override { return mLocationHint; }
    void SetLocationHint(double inHint) { mLocationHint = inHint; }

private:
    vidavad::utility::Guid mTypeID;
    double mLocationHint = 1.0;
    boost::intrusive_ptr<afs::VirtualBinaryFile> mFile;  // null when none could be made
};

}  // namespace vtb
