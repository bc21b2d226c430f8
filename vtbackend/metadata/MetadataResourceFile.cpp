/*
 * Keeps a resource's bytes in a temporary file that can grow. Without a file the resource is empty
 * and refuses reads and writes.
 */
#include "vtbackend/metadata/MetadataResourceFile.h"

#include "vtbackend/AudioFileSubSystem/VirtualBinaryFile.h"

namespace vtb {

MetadataResourceFile::MetadataResourceFile(const vidavad::utility::Guid& inTypeID)
    : mTypeID(inTypeID), mFile(new afs::VirtualBinaryFile) {
    if (!mFile->Initialize()) mFile.reset();
}

MetadataResourceFile::MetadataResourceFile(const MetadataResourceFile& inOther) = default;
// Defined here because the header only declares VirtualBinaryFile, and releasing the pointer needs
// the whole type.
MetadataResourceFile::~MetadataResourceFile() = default;

std::uint64_t MetadataResourceFile::GetSize() const {
    return mFile ? static_cast<std::uint64_t>(mFile->GetSize()) : 0;
}

bool MetadataResourceFile::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    // Without a file the size is 0, so IsReadable refuses before mFile is used.
    return outBytes && IsReadable(inOffset, inCount, GetSize()) && mFile->ReadBytes(inOffset, inCount, outBytes);
}

bool MetadataResourceFile::WriteBytes(std::int64_t inOffset, std::int64_t inCount, const void* inBytes) {
    return mFile && mFile->WriteBytes(inOffset, inCount, inBytes);
}

}  // namespace vtb
