/*
 * Passes each read on to a stream or to the track itself, depending on whether a stream was given
 * at construction.
 */
#include "vtbackend/rendering/MultitrackTrackContentReader.h"

#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/rendering/PrefetchedAudio.h"

#include <utility>

namespace vtb {

MultitrackTrackContentReader::MultitrackTrackContentReader(
    boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inStream, boost::intrusive_ptr<AudioClipTrack> inTrack)
    : mStream(std::move(inStream)), mTrack(std::move(inTrack)) {}

void MultitrackTrackContentReader::SetInitialDelay(std::int64_t inSamples) {
    mTrack->SetInitialDelay(inSamples);
}

std::int64_t MultitrackTrackContentReader::ReadAudioData(float** outChannels, std::int64_t inPosition,
                                                         std::int64_t inCount, bool) {
    const std::size_t channels = mTrack->GetAudioFormat().GetChannelCount();
    // A gap in the stream is filled with silence and counts as read; only a failed read from the
    // track is reported.
    if (mStream)
        ReadPrefetchedAudio(*mStream, mTrack->GetPrefetchSourceID(), inPosition, inCount, outChannels, channels);
    else if (!mTrack->ReadAudioData(inPosition, inCount, outChannels, channels))
        ReportFailure();
    // Stays the full count after a failure too, so the count does not tell callers of one.
    return inCount;
}

}  // namespace vtb
