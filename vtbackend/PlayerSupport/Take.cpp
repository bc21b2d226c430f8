#include "vtbackend/PlayerSupport/Take.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <utility>

namespace vtb {

Take::Take(DocumentPtr inDocument, FilePtr inFile) : mDocument(std::move(inDocument)), mFile(std::move(inFile)) {
    mDocument->CopyAllBlocksInTimeRange(mDocumentBefore, 0, mDocument->GetDuration());
}

Take::~Take() = default;

void Take::Begin(std::int64_t inPosition, const std::vector<bool>& inChannels) {
    std::map<std::uint64_t, AudioSource::Ptr> sources;
    for (std::uint64_t c = 0; c < inChannels.size(); ++c)
        if (inChannels[c]) sources[c] = AudioSource::Create(mFile->GetVirtualAudioFile(), mFile->GetFileChannel(c));
    mRoom = CreateRoomForRecording(mFile->GetVirtualAudioFile());
    mSources.swap(sources);  // all or none
    if (!IsEmpty()) mStart = mEnd = inPosition;
}

void Take::Grow(std::int64_t inPosition, const std::vector<bool>& inChannels) {
    // First what there was no memory for the last time.
    while (mFile && (mWritten.count > 0 || (mWritten = mFile->TakeWrittenAudio()).count > 0)) {
        if (IsEmpty()) Begin(inPosition, inChannels);
        AudioSourceSequence::RecordedChannels channels;
        for (const auto& [index, source] : mSources) channels[index] = {source, mWritten.peaks[index]};
        // A listener may stop the recording, which comes back here: it must not find the same audio again.
        PlayerAudioFileInterface::WrittenAudio written = std::exchange(mWritten, {});
        try {
            mDocument->ExtendRecording(channels, written.start, mEnd);
        } catch (...) {
            mWritten = std::move(written);
            throw;
        }
    }
}

void Take::ReserveRoom(std::int64_t inEnd) {
    if (!IsEmpty()) mDocument->ReserveRoom(inEnd, mRoom);
}

void Take::End() {
    if (mRoom) mDocument->RemoveRoom(mRoom);
    for (const auto& [index, source] : mSources) {
        const AudioSourceChannel::Ptr channel = mDocument->GetAudioSourceChannel(index);
        if (!channel) continue;
        const std::int64_t start = channel->FindSample(source, 0, mStart);
        const std::int64_t last = channel->FindSample(source, mFile->GetSampleCount() - 1, mEnd - 1);
        if (start >= 0) mStart = start;
        if (last >= 0) mEnd = last + 1;
    }
}

}  // namespace vtb
