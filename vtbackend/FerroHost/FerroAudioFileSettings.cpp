#include "vtbackend/FerroHost/FerroAudioFileSettings.h"

#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

/// Null when it cannot be read.
boost::intrusive_ptr<MetadataResource> CopyToMemory(MetadataResource& inResource) {
    constexpr std::uint64_t kPiece = 1 << 24;  // format plug-ins refuse much larger reads
    const std::uint64_t size = inResource.GetSize();
    std::vector<std::uint8_t> bytes;
    for (std::uint64_t done = 0; done < size; done += kPiece) {
        const std::uint64_t count = std::min(kPiece, size - done);
        bytes.resize(done + count);  // as far as it could be read: what a plug-in says is no reason to set memory aside
        if (!inResource.ReadBytes(static_cast<std::int64_t>(done), static_cast<std::int64_t>(count),
                                  bytes.data() + done))
            return nullptr;
    }
    const boost::intrusive_ptr<MetadataResourceBuffer> copy(
        new MetadataResourceBuffer(inResource.GetTypeID(), bytes.data(), bytes.size()));
    copy->SetLocationHint(inResource.GetLocationHint());
    return copy;
}

}  // namespace

FerroAudioFileSettings::FerroAudioFileSettings() = default;
FerroAudioFileSettings::~FerroAudioFileSettings() = default;

FerroAudioFileSettings::FerroAudioFileSettings(const FerroAudioFileSettings& inOther)
    : RefCountedObject(),
      mAudioFormat(inOther.mAudioFormat),
      mHandlerID(inOther.mHandlerID),
      mPrivateSettings(inOther.mPrivateSettings),
      mMetadata(inOther.mMetadata),
      mSampleCount(inOther.GetSampleCount()),
      mConformingSampleCount(inOther.mConformingSampleCount),
      mOriginalMediaPrivateSettings(inOther.mOriginalMediaPrivateSettings) {}

boost::intrusive_ptr<FerroAudioFileSettings> FerroAudioFileSettings::Clone() const {
    return new FerroAudioFileSettings(*this);
}

void FerroAudioFileSettings::GetMetadata(MetadataList& outMetadata) const {
    outMetadata = mMetadata;
}

void FerroAudioFileSettings::SetMetadata(const MetadataList& inMetadata) {
    mMetadata = inMetadata;
}

void FerroAudioFileSettings::KeepMetadata() {
    for (auto& resource : mMetadata) {
        if (dynamic_cast<const MetadataResourceBuffer*>(resource.get())) continue;
        if (auto copy = CopyToMemory(*resource)) resource = std::move(copy);
    }
}

}  // namespace vtb
