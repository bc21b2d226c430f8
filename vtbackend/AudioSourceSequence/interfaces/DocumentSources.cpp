#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <utility>

namespace vtb {

namespace {

constexpr std::int32_t kDefaultSampleRate = 44100;

std::int32_t GetGroupSampleRate(const AudioSourceChannelGroup& inChannels) {
    return inChannels.empty() ? kDefaultSampleRate : inChannels.begin()->second->GetSampleRate();
}

}  // namespace

AudioSourceSequenceInterface::AudioSourceSequenceInterface(AudioSourceSequence::Ptr inDocument,
                                                           std::int64_t inStartOffset)
    : mDocument(std::move(inDocument)), mStartOffset(inStartOffset) {}

AudioSourceSequenceInterface::~AudioSourceSequenceInterface() = default;

void AudioSourceSequenceInterface::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
}

std::uint64_t AudioSourceSequenceInterface::GetChannelCount() const {
    return mDocument->GetChannelCount();
}

std::int32_t AudioSourceSequenceInterface::GetSampleRate() const {
    return mDocument->GetSampleRate();
}

bool AudioSourceSequenceInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                            std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    return mDocument->GetAudioData(mStartOffset + inPosition, inLength, inChannelCount, outBuffers, false);
}

AudioSourceChannelGroupInterface::AudioSourceChannelGroupInterface(const AudioSourceChannelGroup& inChannels,
                                                                   std::int64_t inStartOffset)
    : mChannels(OmitAbsentChannels(inChannels)), mStartOffset(inStartOffset) {}

AudioSourceChannelGroupInterface::~AudioSourceChannelGroupInterface() = default;

void AudioSourceChannelGroupInterface::TakeSnapshot() {
    mChannels = CreateSnapshot(std::move(mChannels));
}

std::int32_t AudioSourceChannelGroupInterface::GetSampleRate() const {
    return GetGroupSampleRate(mChannels);
}

bool AudioSourceChannelGroupInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount,
                                                std::int64_t inPosition, std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    bool isRead = true;
    for (const auto& [index, channel] : mChannels)
        isRead = channel->GetAudioData(mStartOffset + inPosition, inLength, *outBuffers++, false) && isRead;
    return isRead;
}

SpectralAudioInterface::SpectralAudioInterface(std::int64_t inStartOffset, bool inCacheOutside)
    : mStartOffset(inStartOffset), mCacheOutside(inCacheOutside) {}

void SpectralAudioInterface::SetFinalAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination,
                                                      std::int64_t inStart) {
    mDestination = std::move(inDestination);
    mDestinationStart = inStart;
}

bool SpectralAudioInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                      std::int64_t inLength) {
    if (inChannelCount != GetChannelCount()) return false;
    float** const rest = mCacheOutside ? PrepareOutsideBuffer(inChannelCount, inPosition, inLength) : nullptr;
    const bool isRead = ReadSpectralAudio(mStartOffset + inPosition, inLength, inChannelCount, outBuffers, rest);
    if (!isRead) mCachedLength = 0;
    return isRead;
}

float** SpectralAudioInterface::PrepareOutsideBuffer(std::uint64_t inChannelCount, std::int64_t inPosition,
                                                     std::int64_t inLength) {
    if (inChannelCount > 0 && inLength > 0)
        mOutside.Init(static_cast<std::uint32_t>(inChannelCount), static_cast<std::uint32_t>(inLength));
    mCachedPosition = inPosition;
    mCachedLength = inLength;
    return mOutside.GetBuffersAsFloats();
}

float** SpectralAudioInterface::GetOutsideAudio(std::uint64_t inChannelCount, std::int64_t inPosition,
                                                std::int64_t inLength) {
    if (mCachedPosition == inPosition && mCachedLength >= inLength) return mOutside.GetBuffersAsFloats();
    float** const rest = PrepareOutsideBuffer(inChannelCount, inPosition, inLength);
    if (ReadSpectralAudio(mStartOffset + inPosition, inLength, inChannelCount, nullptr, rest)) return rest;
    mCachedLength = 0;
    return nullptr;
}

bool SpectralAudioInterface::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                std::int64_t inPosition, std::int64_t inLength) {
    if (!mDestination || inChannelCount != GetChannelCount()) return false;
    if (inLength > 0) {
        float** const outside = GetOutsideAudio(inChannelCount, inPosition, inLength);
        if (!outside) return false;
        for (std::uint64_t i = 0; i < inChannelCount; ++i) {
            vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(inLength), outside[i], ioBuffers[i]);
        }
    }
    return mDestination->PutAudio_Optimized(ioBuffers, inChannelCount, mDestinationStart + inPosition, inLength);
}

AudioSourceSequenceSpectralInterface::AudioSourceSequenceSpectralInterface(AudioSourceSequence::Ptr inDocument,
                                                                           std::int64_t inStartOffset,
                                                                           bool inCacheOutside)
    : SpectralAudioInterface(inStartOffset, inCacheOutside), mDocument(std::move(inDocument)) {}

AudioSourceSequenceSpectralInterface::~AudioSourceSequenceSpectralInterface() = default;

void AudioSourceSequenceSpectralInterface::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
}

std::uint64_t AudioSourceSequenceSpectralInterface::GetChannelCount() const {
    return mDocument->GetChannelCount();
}

std::int32_t AudioSourceSequenceSpectralInterface::GetSampleRate() const {
    return mDocument->GetSampleRate();
}

bool AudioSourceSequenceSpectralInterface::ReadSpectralAudio(std::int64_t inStart, std::int64_t inLength,
                                                             std::uint64_t inChannelCount, float* const* outSelected,
                                                             float* const* outRest) {
    return mDocument->GetSpectralAudioData(inStart, inLength, inChannelCount, outSelected, outRest);
}

AudioSourceChannelGroupSpectralInterface::AudioSourceChannelGroupSpectralInterface(
    const AudioSourceChannelGroup& inChannels, std::int64_t inStartOffset, bool inCacheOutside)
    : SpectralAudioInterface(inStartOffset, inCacheOutside), mChannels(OmitAbsentChannels(inChannels)) {}

AudioSourceChannelGroupSpectralInterface::~AudioSourceChannelGroupSpectralInterface() = default;

void AudioSourceChannelGroupSpectralInterface::TakeSnapshot() {
    mChannels = CreateSnapshot(std::move(mChannels));
}

std::int32_t AudioSourceChannelGroupSpectralInterface::GetSampleRate() const {
    return GetGroupSampleRate(mChannels);
}

bool AudioSourceChannelGroupSpectralInterface::ReadSpectralAudio(std::int64_t inStart, std::int64_t inLength,
                                                                 std::uint64_t, float* const* outSelected,
                                                                 float* const* outRest) {
    bool isRead = true;
    std::size_t i = 0;
    for (const auto& [index, channel] : mChannels) {
        isRead = channel->GetSpectralAudioData(inStart, inLength, outSelected ? outSelected[i] : nullptr,
                                               outRest ? outRest[i] : nullptr) &&
                 isRead;
        ++i;
    }
    return isRead;
}

}  // namespace vtb
