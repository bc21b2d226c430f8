#include "vtbackend/AsyncOperations/files/PlacesInSamples.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/Rescaling.h"
#include "vtbackend/metadata/AiffMarkers.h"
#include "vtbackend/metadata/RiffMarkers.h"
#include "vtbackend/metadata/RiffPlaces.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <vector>

namespace vtb {

PlacesInSamples::PlacesInSamples(const AudioSourceSequence* inDocument, const FerroAudioFileSettings* inSettings,
                                 const XmpMetadata* inMetadata) {
    if (inDocument) mSampleRate = inDocument->GetSampleRate();
    if (inSettings) inSettings->GetMetadata(mChunks);
    if (inMetadata) inMetadata->GetBwfTimeOffset(mTimecode);
}

void PlacesInSamples::Follow(const AudioSourceSequence& inDocument, FerroAudioFileSettings& ioSettings,
                             XmpMetadata* ioMetadata) const {
    PlacesInSamples now(&inDocument, &ioSettings, ioMetadata);
    if (mSampleRate == 0 || now.mSampleRate == mSampleRate) return;
    const auto follow = [&](std::int64_t i) {
        return UpdateValueFromSampleRateChange(i, mSampleRate, now.mSampleRate);
    };
    if (now.mTimecode != 0 && now.mTimecode == mTimecode) ioMetadata->SetBwfTimeOffset(follow(mTimecode));
    if (now.mChunks != mChunks) return;

    std::vector<Marker::Ptr> markers;
    std::vector<PlayListItem::Ptr> playList;
    const auto move = [&] {
        for (const Marker::Ptr& marker : markers)
            marker->SetStartAndLength(follow(marker->GetStart()), follow(marker->GetLength()), false);
    };
    ExtractMarkersFromRiffData(mChunks, markers, playList);
    move();
    InsertMarkersIntoRiffData(now.mChunks, markers, playList);
    ExtractMarkersFromAiffData(mChunks, markers);
    move();
    InsertMarkersIntoAiffData(now.mChunks, markers);
    FollowEditInRiffData(now.mChunks, now.mSampleRate,
                         [&](const Stretch& i) { return Stretch(follow(i.start), follow(i.end)); });
    ioSettings.SetMetadata(now.mChunks);
}

}  // namespace vtb
