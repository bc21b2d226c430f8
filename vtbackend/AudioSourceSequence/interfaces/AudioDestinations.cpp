#include "vtbackend/AudioSourceSequence/interfaces/AudioDestinations.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/CrossfadeUtils.h"

#include <algorithm>
#include <utility>

namespace vtb {

TempFileInterface::TempFileInterface(boost::intrusive_ptr<afs::VirtualAudioFile> inFile) : mFile(std::move(inFile)) {}

TempFileInterface::~TempFileInterface() = default;

std::uint64_t TempFileInterface::GetChannelCount() const {
    return mFile->GetFormat().GetChannelCount();
}

std::int32_t TempFileInterface::GetSampleRate() const {
    return mFile->GetFormat().GetSampleRate();
}

bool TempFileInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                 std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    return mFile->ReadChannels(inPosition, inLength, std::vector<float*>(outBuffers, outBuffers + inChannelCount), 0,
                               0);
}

bool TempFileInterface::PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount,
                                      std::int64_t inPosition, std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    std::vector<float*> channels(inChannelCount);
    std::transform(inBuffers, inBuffers + inChannelCount, channels.begin(),
                   [](const float* inChannel) { return const_cast<float*>(inChannel); });  // only read
    return mFile->WriteChannels(inPosition, inLength, channels, 0, 0);
}

PeakDataInterface::PeakDataInterface(const std::vector<pk::PeakChannel::Ptr>& inPeaks, std::int32_t inSampleRate,
                                     std::int64_t inStartOffset)
    : mPeaks(inPeaks), mSampleRate(inSampleRate), mStartOffset(inStartOffset) {}

bool PeakDataInterface::PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount,
                                      std::int64_t inPosition, std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    for (const auto& peaks : mPeaks) peaks->AddAudioData(mStartOffset + inPosition, inLength, *inBuffers++);
    return true;
}

TypicalAudioDestination::TypicalAudioDestination(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile,
                                                 const std::vector<pk::PeakChannel::Ptr>& inPeaks,
                                                 std::int64_t inPeakStart)
    : mAudio(new TempFileInterface(inFile)),
      mPeaks(new PeakDataInterface(inPeaks, mAudio->GetSampleRate(), inPeakStart)) {}

TypicalAudioDestination::TypicalAudioDestination(boost::intrusive_ptr<BasicIOAudioInterface> inAudio,
                                                 boost::intrusive_ptr<BasicOAudioInterface> inPeaks)
    : mAudio(std::move(inAudio)), mPeaks(std::move(inPeaks)) {}

bool TypicalAudioDestination::PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount,
                                            std::int64_t inPosition, std::int64_t inLength) {
    const bool isStored = mAudio->PutAudio_Safe(inBuffers, inChannelCount, inPosition, inLength);
    mPeaks->PutAudio_Safe(inBuffers, inChannelCount, inPosition, inLength);
    return isStored;
}

StreamedAudioDestination::StreamedAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination,
                                                   std::int64_t inStart)
    : mDestination(std::move(inDestination)), mPosition(inStart) {}

std::int64_t StreamedAudioDestination::Advance(std::int64_t inLength) {
    return std::exchange(mPosition, mPosition + inLength);
}

bool StreamedAudioDestination::PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount,
                                             std::int64_t inLength) {
    return mDestination->PutAudio_Safe(inBuffers, inChannelCount, Advance(inLength), inLength);
}

bool StreamedAudioDestination::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                  std::int64_t inLength) {
    return mDestination->PutAudio_Optimized(ioBuffers, inChannelCount, Advance(inLength), inLength);
}

CrossfadedAudioDestination::CrossfadedAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination,
                                                       std::int64_t inStart,
                                                       boost::intrusive_ptr<BasicIAudioInterface> inExisting,
                                                       std::int64_t inExistingStart)
    : mDestination(std::move(inDestination)),
      mStart(inStart),
      mExisting(std::move(inExisting)),
      mExistingStart(inExistingStart) {}

void CrossfadedAudioDestination::SetFadeTimes(std::int64_t inTotalLength, std::int64_t inFadeIn,
                                              std::int64_t inFadeOut) {
    mFadeInLength = inFadeIn;
    mFadeOutLength = inFadeOut;
    mFadeOutStart = inTotalLength - inFadeOut;
}

const std::vector<float*>* CrossfadedAudioDestination::GetAudioBuffersForFading(std::uint64_t inChannelCount,
                                                                                std::int64_t inPosition,
                                                                                std::int64_t inLength) {
    if (mLentBuffers) return mLentBuffers;
    if (!mExisting || inChannelCount < 1 || inLength < 1) return nullptr;
    mExistingAudio.Init(static_cast<std::uint32_t>(inChannelCount), static_cast<std::uint32_t>(inLength));
    float** const buffers = mExistingAudio.GetBuffersAsFloats();
    if (!mExisting->GetAudio(buffers, inChannelCount, mExistingStart + inPosition, inLength)) return nullptr;
    mExistingPointers.assign(buffers, buffers + inChannelCount);
    return &mExistingPointers;
}

bool CrossfadedAudioDestination::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                    std::int64_t inPosition, std::int64_t inLength) {
    const auto channels = static_cast<std::int32_t>(inChannelCount);
    const bool fadesIn = inPosition < mFadeInLength;
    const bool fadesOut = inPosition + inLength > mFadeOutStart;
    const std::vector<float*>* existing =
        fadesIn || fadesOut ? GetAudioBuffersForFading(inChannelCount, inPosition, inLength) : nullptr;
    if (existing && fadesIn) {
        CrossfadeUtils::CrossfadeMultipleChannels(existing->data(), ioBuffers, ioBuffers, channels,
                                                  std::min(mFadeInLength - inPosition, inLength), inPosition,
                                                  mFadeInLength);
    }
    if (existing && fadesOut) {
        const std::int64_t skip = std::max<std::int64_t>(mFadeOutStart - inPosition, 0);
        std::vector<float*> incoming(*existing), outgoing(ioBuffers, ioBuffers + inChannelCount);
        for (float*& channel : incoming) channel += skip;
        for (float*& channel : outgoing) channel += skip;
        CrossfadeUtils::CrossfadeMultipleChannels(outgoing.data(), incoming.data(), outgoing.data(), channels,
                                                  inLength - skip, inPosition + skip - mFadeOutStart, mFadeOutLength);
    }
    mLentBuffers = nullptr;
    return mDestination->PutAudio_Optimized(ioBuffers, inChannelCount, mStart + inPosition, inLength);
}

}  // namespace vtb
