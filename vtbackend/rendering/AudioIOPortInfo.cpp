#include "vtbackend/rendering/AudioIOPortInfo.h"

#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/rendering/AudioIOPortInfoImpl.h"

#include <algorithm>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zedevirav::AudioDeviceRenderer;

AudioIOPortInfo::AudioIOPortInfo(std::uint32_t inPortID, std::uint64_t inChannelCount, std::int64_t inBufferSize,
                                 PortType inType, bool inOffline, const zodedezezuriz::AudioFormat& inFormat)
    : mPortID(inPortID),
      mLayout(inFormat.GetChannelLayout()),
      mChannelCount(inChannelCount),
      mBufferChannelCount(inChannelCount),
      mDataPointers(inBufferSize),
      mSource(inBufferSize) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    const bool spreads = inType != kPortType_Input && inChannelCount == 1 && port && port->GetNumChannels() >= 2;
    if (spreads) mBufferChannelCount = 2;
    const auto size = static_cast<std::size_t>(inBufferSize);
    mSamples.resize(size * mBufferChannelCount);
    for (std::size_t c = 0; c < mBufferChannelCount; ++c) mChannels.push_back(mSamples.data() + c * size);
    mDataChannels = mChannels;
    if (inOffline) return;
    if (inType == kPortType_Input) mDevice = std::make_unique<CInputImpl>(inPortID, inFormat, inChannelCount);
    if (inType == kPortType_Output) mDevice = std::make_unique<COutputImpl>(inPortID, inFormat, inChannelCount);
}

AudioIOPortInfo::~AudioIOPortInfo() = default;

void AudioIOPortInfo::AddData(const AudioBufferCache* inLine, std::int64_t inCount) {
    if (inLine)
        AddDataRaw(inLine->GetDelayedOutput(inCount), inLine->GetChannelCount(), inCount);
    else
        AddDataRaw(nullptr, 0, inCount);
}

void AudioIOPortInfo::AddDataRaw(float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inCount) {
    float** source = mSource.Pad(inChannels, inChannelCount, mBufferChannelCount);
    // A mono block, or one for a mono port, is heard on both sides.
    if (source && mBufferChannelCount >= 2 && (inChannelCount == 1 || mChannelCount == 1)) source[1] = source[0];
    if (mDevice) {
        mDevice->AddData(source, inCount);
        mDirty = mDevice->WroteFirst();
        return;
    }
    const auto count = static_cast<std::size_t>(inCount);
    for (std::size_t c = 0; c < mChannels.size(); ++c) {
        if (!source)
            vectors::Zero(count, mChannels[c]);
        else if (mDirty)
            vectors::Add_InPlace(count, source[c], mChannels[c]);
        else
            vectors::Copy(count, source[c], mChannels[c]);
    }
    mDirty = true;
}

float** AudioIOPortInfo::GetDataPointer(std::int64_t inOffset) {
    std::transform(mChannels.begin(), mChannels.end(), mDataChannels.begin(),
                   [=](float* inChannel) { return inChannel + inOffset; });
    return mDataPointers.Pad(mDataChannels.data(), mDataChannels.size(), zodedezezuriz::kMostChannels);
}

void AudioIOPortInfo::Prepare(std::int64_t inCount) {
    if (mDevice) mDevice->Prepare(mChannels.data(), inCount);
}

std::int64_t AudioIOPortInfo::GetNumSamplesInStream() const {
    return mDevice ? mDevice->GetNumSamplesInStream() : 0;
}

boost::shared_array<int> AudioIOPortInfo::GetChannelMap() const {
    return mDevice ? mDevice->GetChannelMap() : boost::shared_array<int>();
}

void AudioIOPortInfo::SetDirty(bool inDirty) {
    mDirty = inDirty;
    if (mDevice) mDevice->SetWroteFirst(inDirty);
}

void AudioIOPortInfo::AdvanceAllOutputs(std::int64_t inCount) {
    if (const auto stream = AudioDeviceRenderer::Instance().GetOutputStream())
        stream->Advance(static_cast<std::uint32_t>(inCount));
}

void AudioIOPortInfo::AdvanceAllInputs(std::int64_t inCount) {
    if (const auto stream = AudioDeviceRenderer::Instance().GetInputStream())
        stream->Advance(static_cast<std::uint32_t>(inCount));
}

std::int64_t AudioIOPortInfo::GetKeptInput() {
    const auto stream = AudioDeviceRenderer::Instance().GetInputStream();
    return stream ? stream->GetNumSamplesKept() : 0;
}

std::int64_t AudioIOPortInfo::GetInputTime() {
    const auto stream = AudioDeviceRenderer::Instance().GetInputStream();
    return stream ? static_cast<std::int64_t>(stream->GetPosition()) : 0;
}

bool AudioIOPortInfo::IsSymmetrical() {
    const auto device = lumaudiodevice::GetCurrentDevice();
    return device && device->IsSymmetrical();
}

bool AudioIOPortInfo::IsResamplingInput() {
    const auto stream = AudioDeviceRenderer::Instance().GetInputStream();
    return stream && stream->IsResampling();
}

}  // namespace vtb
