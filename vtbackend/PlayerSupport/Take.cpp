#include "vtbackend/PlayerSupport/Take.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <algorithm>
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
    if (mLastPlace) return *mLastPlace;
    const Range place = mDocument->GetPlaceOfTake(mSources);
    if (!mEarlierPasses) return place;
    return {std::min(place.start, mEarlierPasses->start), std::max(place.end, mEarlierPasses->end)};
}

void Take::Begin(std::int64_t inPosition, const std::vector<bool>& inChannels, const Range& inLoop) {
    for (std::uint64_t c = 0; c < inChannels.size(); ++c)
        if (inChannels[c]) mSources[c] = AudioSource::Create(mFile->GetVirtualAudioFile(), mFile->GetFileChannel(c));
    mFirstPosition = inPosition;
    mLoop = inLoop;
    mDocument->BeginTake(mSources, inPosition, inLoop);
}

/// For the document, each pass is a take of its own: an undo brings back no more than belongs to the place.
void Take::Turn(const PlayerAudioFileInterface::WrittenAudio& inNext, const Range& inLoop) {
    mEarlierPasses = GetPlace();
    mShift = inNext.shift;
    mLoop = inLoop;
    for (auto& [channel, source] : mSources) source = AudioSource::Create(source, source->GetCurrentChannelIndex());
    mDocument->BeginTake(mSources, mFirstPosition + inNext.start + mShift, inLoop, inNext.start);
}

/// Who restores the document after a crash goes by the latest one.
void Take::ChangeLoop(std::int64_t inRecorded, const Range& inLoop) {
    mEarlierPasses = GetPlace();
    mLoop = inLoop;
    mDocument->BeginTake(mSources, mDocument->GetPlaceOfTake(mSources).end, inLoop, inRecorded);
}

void Take::Grow(std::int64_t inPosition, const std::vector<bool>& inChannels, const Range& inLoop) {
    if (!mFile || !mFile->GetVirtualAudioFile()) return;
    if (mSources.empty()) Begin(inPosition, inChannels, inLoop);
    // Not what comes meanwhile: in a short loop that may be more each time. A listener may stop the recording, which
    // comes back here, and finds only what has been written since.
    const std::int64_t end = mFile->GetSampleCount();
    std::int64_t taken = 0;
    while (taken < end) {
        const auto written = mFile->TakeWrittenAudio();
        if (written.count == 0) return;
        taken = written.start + written.count;
        if (written.shift != mShift)
            Turn(written, inLoop);
        else if (inLoop != mLoop && written.start > 0)
            ChangeLoop(written.start, inLoop);
        mDocument->GrowTake(mSources, written.peaks);
    }
}

void Take::ReserveRoom(std::int64_t inEnd) {
    if (!mSources.empty()) mDocument->ReserveRoom(inEnd);
}

void Take::End() {
    mLastPlace = GetPlace();
    mFormatHold.reset();
    if (!mSources.empty()) mDocument->EndTake(mSources);
}

}  // namespace vtb
