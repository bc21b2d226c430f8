#include "vtbackend/PlayerSupport/Take.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <utility>

namespace vtb {

Take::Take(DocumentPtr inDocument, FilePtr inFile)
    : mDocument(std::move(inDocument)),
      mFile(std::move(inFile)),
      mFormatHold(mFile ? mDocument->HoldFormat() : nullptr) {
    mDocument->CopyAllBlocksInTimeRange(mDocumentBefore, 0, mDocument->GetDuration());
}

Take::~Take() = default;

auto Take::GetPlace() const -> Range {
    return mLastPlace ? *mLastPlace : mDocument->GetPlaceOfTake(mSources);
}

void Take::Begin(std::int64_t inPosition, const std::vector<bool>& inChannels) {
    for (std::uint64_t c = 0; c < inChannels.size(); ++c)
        if (inChannels[c]) mSources[c] = AudioSource::Create(mFile->GetVirtualAudioFile(), mFile->GetFileChannel(c));
    mFirstPosition = inPosition;
    mDocument->BeginTake(mSources, inPosition, mLoop);
}

/// For the document, each pass is a take of its own: an undo brings back no more than belongs to the place.
void Take::Turn(const PlayerAudioFileInterface::WrittenAudio& inNext) {
    mShift = inNext.shift;
    for (auto& [channel, source] : mSources) source = AudioSource::Create(source, source->GetCurrentChannelIndex());
    mDocument->BeginTake(mSources, mFirstPosition + inNext.start + mShift, mLoop, inNext.start);
}

void Take::Grow(std::int64_t inPosition, const std::vector<bool>& inChannels, const Range& inLoop) {
    if (!mFile || !mFile->GetVirtualAudioFile()) return;
    if (std::exchange(mLoop, inLoop) != inLoop) mDocument->SetLoopOfTake(mSources, inLoop);
    if (mSources.empty()) Begin(inPosition, inChannels);
    // Not what comes meanwhile: in a short loop that may be more each time. A listener may stop the recording, which
    // comes back here, and finds only what has been written since.
    const std::int64_t end = mFile->GetSampleCount();
    std::int64_t taken = 0;
    while (taken < end) {
        const auto written = mFile->TakeWrittenAudio();
        if (written.count == 0) return;
        taken = written.start + written.count;
        if (written.shift != mShift) Turn(written);
        mDocument->GrowTake(mSources, written.peaks);
    }
}

void Take::ReserveRoom(std::int64_t inEnd) {
    if (!mSources.empty()) mDocument->ReserveRoom(mSources, inEnd);
}

void Take::End() {
    mLastPlace = GetPlace();
    mFormatHold.reset();
    if (!mSources.empty()) mDocument->EndTake(mSources);
}

}  // namespace vtb
