#include "vtbackend/FerroHost/FerroAudioFileSettings.h"

#include "vtbackend/metadata/MetadataResource.h"

namespace vtb {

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

}  // namespace vtb
