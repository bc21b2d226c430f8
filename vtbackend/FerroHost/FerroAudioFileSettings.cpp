/*
 * Copies settings for callers that want to change their own, hands metadata lists in and out, and
 * swaps file-bound metadata for copies in memory.
 */
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"

#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <algorithm>
#include <utility>

namespace vtb {

FerroAudioFileSettings::FerroAudioFileSettings() = default;
// Written out because an atomic cannot be copied, so a new field has to be added here too.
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
        // What is in memory already stays, so a second call does not copy it again.
        if (dynamic_cast<const MetadataResourceBuffer*>(resource.get())) continue;
        // Earlier clones keep the old resource, since just this list's pointer changes.
        if (auto copy = MetadataResourceBuffer::CreateByCopy(*resource)) resource = std::move(copy);
    }
}

}  // namespace vtb
