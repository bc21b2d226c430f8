/*
 * Collects rendered samples in a temporary file and feeds the same samples to one peak channel per
 * audio channel. Both are tied to the document by mStart: the file counts from 0, the peaks from
 * mStart. A file that could not be made does not fail the constructor; CheckFile, a write or Flush
 * reports it, while the getters return empty values.
 */
#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/queues/AsyncOperationError.h"

namespace vtb {

RenderedAudio::RenderedAudio(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inStart)
    : mFile(afs::AudioFileSystem::AudioFileCreate(inFormat)),
      mPeaks(pk::CreatePeakChannels(inFormat.GetChannelCount(), inStart)),
      mStart(inStart),
      mChannels(inFormat.GetChannelCount()) {}

// Defined here because the header only forward-declares VirtualAudioFile, and releasing mFile
// needs the full type.
RenderedAudio::~RenderedAudio() = default;

zodedezezuriz::AudioFormat RenderedAudio::GetFormat() const {
    return mFile ? mFile->GetFormat() : zodedezezuriz::AudioFormat();
}

std::int64_t RenderedAudio::GetFrameCount() const {
    return mFile ? mFile->GetSampleCount() : 0;
}

void RenderedAudio::SetStart(std::int64_t inStart) {
    // Both have to move together, since WritePeaks adds mStart to each position.
    mStart = inStart;
    for (const pk::PeakChannel::Ptr& peaks : mPeaks) peaks->SetStartOffset(inStart);
}

void RenderedAudio::CheckFile() const {
    if (!mFile) throw AsyncOperationException(CreateTempFileWriteError());
}

void RenderedAudio::Write(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels) {
    WritePeaks(inPosition, inCount, inChannels);
    WriteSamples(inPosition, inCount, inChannels);
}

void RenderedAudio::WritePeaks(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels) {
    for (const pk::PeakChannel::Ptr& peaks : mPeaks) peaks->AddAudioData(mStart + inPosition, inCount, *inChannels++);
}

void RenderedAudio::WriteSamples(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels) {
    // Refills a shared member, so two writes must not overlap in time.
    mChannels.assign(inChannels, inChannels + mPeaks.size());
    if (!mFile || !mFile->WriteChannels(inPosition, inCount, mChannels, 0, 0))
        throw AsyncOperationException(CreateTempFileWriteError());
}

void RenderedAudio::Flush() {
    if (!mFile || !mFile->FlushWrittenDataToDisk()) throw AsyncOperationException(CreateTempFileWriteError());
}

AudioSelection RenderedAudio::GetSelection() const {
    return GetSelection(mStart, GetFrameCount());
}

AudioSelection RenderedAudio::GetSelection(std::int64_t inPosition, std::int64_t inCount) const {
    if (!mFile || inCount < 1) return {};
    // With mStart 1000, inPosition 1200 and inCount 300, the blocks cover 1200 to 1500 of the
    // document and begin at frame 200 of the file. inPosition must therefore not lie before
    // mStart.
    return AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(
        AudioSourceBlock::CreateBlocksFromMultiChannelSource(inPosition, inPosition + inCount, inPosition - mStart,
                                                             mFile),
        mPeaks, GetFormat());
}

}  // namespace vtb
