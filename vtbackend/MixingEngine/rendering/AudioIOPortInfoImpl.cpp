#include "vtbackend/MixingEngine/rendering/AudioIOPortInfoImpl.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/rendering/AudioIOPortInfo.h"

#include <algorithm>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using lumaudiodevice::WriteRegion;
using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::AudioFormat;
using zodedezezuriz::ChannelMap;
using zodedezezuriz::kAudioChannelLabel_Right;

namespace {

/// The device channel for a channel of a layout: by its label, or by its position when it has none. -1 for none. A
/// single channel is the port's first, whatever its label: mono files call theirs centre, or left, or nothing.
int FindDeviceChannel(const ChannelMap& inPort, const AudioChannelLayout& inLayout, std::size_t inIndex) {
    constexpr int kSamePosition = -2;
    if (inLayout.size() == 1) return inPort[0];
    if (inLayout[inIndex].label != zodedezezuriz::kAudioChannelLabel_Discrete)
        return inPort.GetSourceChannelIndexForChannelLabel(inLayout[inIndex].label);
    const int channel = inPort.GetSourceChannelIndexForLabelIndex(static_cast<std::uint32_t>(inIndex));
    return channel == kSamePosition ? inPort[static_cast<int>(inIndex)] : channel;
}

int FindRightChannel(std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    if (!port) return -1;
    const int channel = port->GetChannelMap().GetSourceChannelIndexForChannelLabel(kAudioChannelLabel_Right);
    return channel >= 0 ? channel : port->GetChannelMap()[1];
}

}  // namespace

boost::shared_array<int> CreateOutputSourceToDeviceChannelMap(const AudioChannelLayout& inLayout,
                                                              std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    if (!port) return {};
    boost::shared_array<int> map(new int[inLayout.size()]);
    for (std::size_t i = 0; i < inLayout.size(); ++i) map[i] = FindDeviceChannel(port->GetChannelMap(), inLayout, i);
    return map;
}

boost::shared_array<int> CreateInputSourceToDeviceChannelMap(
    const AudioChannelLayout& inLayout, const boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream>& inStream,
    std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, true);
    if (!port) return {};
    boost::shared_array<int> map(new int[inLayout.size()]);
    for (std::size_t i = 0; i < inLayout.size(); ++i) {
        const int channel = FindDeviceChannel(port->GetChannelMap(), inLayout, i);
        map[i] = channel >= 0 && inStream ? inStream->GetChannelMap().Find(channel) : -1;
    }
    // Both channels of a stereo track hear a microphone.
    if (port->GetNumChannels() == 1 && inLayout.size() == 2 && map[1] == -1) map[1] = map[0];
    return map;
}

// ---- Both directions

void AudioIOPortInfoImpl::AddData(float* const*, std::int64_t) {}
void AudioIOPortInfoImpl::Prepare(float* const*, std::int64_t) {}

std::int64_t AudioIOPortInfoImpl::GetNumSamplesInStream() const {
    return mStream ? mStream->GetNumSamplesAvailable() : 0;
}

void AudioIOPortInfoImpl::SetWroteFirst(bool inWroteFirst) {
    mWroteFirst = inWroteFirst;
    if (!inWroteFirst && mStream) mStream->Restart();
}

// ---- Input

CInputImpl::CInputImpl(std::uint32_t inPortID, const AudioFormat& inFormat, std::uint64_t inChannelCount)
    : AudioIOPortInfoImpl(
          zedevirav::AudioDeviceRenderer::Instance().GetInputStream(),
          CreateInputSourceToDeviceChannelMap(inFormat.GetChannelLayout(),
                                              zedevirav::AudioDeviceRenderer::Instance().GetInputStream(), inPortID),
          std::min(inChannelCount, inFormat.GetChannelCount())) {}

void CInputImpl::Prepare(float* const* outChannels, std::int64_t inCount) {
    if (!mStream) return;
    for (std::uint64_t c = 0; c < mChannelCount; ++c) {
        const int channel = mChannelMap ? mChannelMap[static_cast<std::ptrdiff_t>(c)] : -1;
        if (channel < 0)
            vectors::Zero(static_cast<std::size_t>(inCount), outChannels[c]);
        else
            mStream->ReadChannel(static_cast<std::uint32_t>(channel), outChannels[c],
                                 static_cast<std::uint32_t>(inCount));
    }
}

// ---- Output

COutputImpl::COutputImpl(std::uint32_t inPortID, const AudioFormat& inFormat, std::uint64_t inChannelCount,
                         bool inSpreads)
    : AudioIOPortInfoImpl(zedevirav::AudioDeviceRenderer::Instance().GetOutputStream(),
                          CreateOutputSourceToDeviceChannelMap(inFormat.GetChannelLayout(), inPortID),
                          std::min(inChannelCount, inFormat.GetChannelCount())),
      mOtherSide(inSpreads ? FindRightChannel(inPortID) : -1) {}

void COutputImpl::AddData(float* const* inChannels, std::int64_t inCount) {
    if (!mStream) return;
    const ChannelMap& streamMap = mStream->GetChannelMap();
    const int* map = mChannelMap.get();
    const int* mapEnd = map ? map + mChannelCount : map;
    for (std::uint32_t d = 0; d < mStream->GetNumChannels(); ++d) {
        const int number = streamMap[static_cast<int>(d)];
        const auto feeding = std::count(map, mapEnd, number);
        if (feeding == 0) {
            const bool isOtherSide = inChannels && mOtherSide >= 0 && number == mOtherSide;
            MixIntoChannel(d, isOtherSide ? inChannels[0] : nullptr, 1.0f, inCount);
            continue;
        }
        for (const int* entry = map; entry != mapEnd; ++entry)
            if (*entry == number)
                MixIntoChannel(d, inChannels ? inChannels[entry - map] : nullptr, 1.0f / static_cast<float>(feeding),
                               inCount);
    }
    if (!WroteFirst()) mStream->Restart();
}

// The first who writes to a device channel in a cycle replaces what is there, the others add. A channel that was only
// cleared still waits for its first.
void COutputImpl::MixIntoChannel(std::uint32_t inDeviceChannel, const float* inSamples, float inGain,
                                 std::int64_t inCount) {
    const bool isWritten = mStream->IsChannelWritten(inDeviceChannel);
    if (!inSamples && isWritten) return;
    WriteRegion regions[2];
    mStream->GetWriteRegions(inDeviceChannel, static_cast<std::uint32_t>(inCount), regions);
    for (const WriteRegion& region : regions) {
        if (!inSamples) {
            vectors::Zero(region.length, region.samples);
            continue;
        }
        if (isWritten)
            vectors::AddConstantProduct(region.length, inSamples, inGain, region.samples);
        else
            vectors::MulConstant(region.length, inSamples, inGain, region.samples);
        inSamples += region.length;
    }
    if (inSamples) mStream->SetChannelWritten(inDeviceChannel);
    if (!isWritten) SetWroteFirst(true);
}

}  // namespace vtb
