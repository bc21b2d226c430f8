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

void Take::Begin(std::int64_t inPosition, const std::vector<bool>& inChannels) {
    for (std::uint64_t c = 0; c < inChannels.size(); ++c)
        if (inChannels[c]) mSources[c] = AudioSource::Create(mFile->GetVirtualAudioFile(), mFile->GetFileChannel(c));
    mDocument->BeginTake(mSources, inPosition);
}

void Take::Grow(std::int64_t inPosition, const std::vector<bool>& inChannels) {
    if (!mFile || !mFile->GetVirtualAudioFile()) return;
    if (mSources.empty()) Begin(inPosition, inChannels);
    // A listener may stop the recording, which comes back here, and finds only what has been written since.
    for (auto written = mFile->TakeWrittenAudio(); written.count > 0; written = mFile->TakeWrittenAudio())
        mDocument->GrowTake(mSources, written.peaks);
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
