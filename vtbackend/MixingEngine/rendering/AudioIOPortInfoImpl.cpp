#include "vtbackend/MixingEngine/rendering/AudioIOPortInfoImpl.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/MixingEngine/rendering/AudioIOPortInfo.h"

#include <algorithm>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using lumaudiodevice::WriteRegion;
using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::AudioFormat;
using zodedezezuriz::ChannelMap;

namespace {

/// The device channel for a channel of a layout, -1 for none. A single channel is the port's first, whatever its label.
int FindDeviceChannel(const lumaudiodevice::DevicePort& inPort, const AudioChannelLayout& inLayout,
                      std::size_t inChannel) {
    if (inLayout.size() == 1) return inPort.GetChannelMap()[0];
    const auto place = FindCounterpart(inLayout, inChannel, inPort.GetSourceChannelLayout());
    return place ? inPort.GetChannelMap()[static_cast<int>(*place)] : -1;
}

}  // namespace

boost::shared_array<int> CreateOutputSourceToDeviceChannelMap(const AudioChannelLayout& inLayout,
                                                              std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    if (!port) return {};
    boost::shared_array<int> map(new int[inLayout.size()]);
    for (std::size_t i = 0; i < inLayout.size(); ++i) map[i] = FindDeviceChannel(*port, inLayout, i);
    return map;
}

boost::shared_array<int> CreateInputSourceToDeviceChannelMap(
    const AudioChannelLayout& inLayout, const boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream>& inStream,
    std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, true);
    if (!port) return {};
    // The first channel hears a microphone, and the second one too in stereo.
    const bool isMicrophone = port->GetNumChannels() == 1;
    const std::size_t hearing = inLayout.size() == 2 ? 2 : 1;
    boost::shared_array<int> map(new int[inLayout.size()]);
    for (std::size_t i = 0; i < inLayout.size(); ++i) {
        int channel = -1;
        if (!isMicrophone)
            channel = FindDeviceChannel(*port, inLayout, i);
        else if (i < hearing)
            channel = port->GetChannelMap()[0];
        map[i] = channel >= 0 && inStream ? inStream->GetChannelMap().Find(channel) : -1;
    }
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

COutputImpl::COutputImpl(std::uint32_t inPortID, const AudioFormat& inFormat, std::uint64_t inChannelCount)
    : AudioIOPortInfoImpl(zedevirav::AudioDeviceRenderer::Instance().GetOutputStream(),
                          CreateOutputSourceToDeviceChannelMap(inFormat.GetChannelLayout(), inPortID),
                          std::min(inChannelCount, inFormat.GetChannelCount())) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    if (!port || mChannelCount == 0) return;
    const ChannelMap& devices = port->GetChannelMap();
    const AudioChannelLayout& speakers = port->GetSourceChannelLayout();
    if (mChannelCount == 1) {  // heard on both sides
        mFeeds.push_back({devices[0], 0, 1.0f});
        const auto right = FindSpeaker(speakers, zodedezezuriz::kAudioChannelLabel_Right);
        const int otherSide = devices[static_cast<int>(right.value_or(1))];
        if (otherSide >= 0 && otherSide != devices[0]) mFeeds.push_back({otherSide, 0, 1.0f});
        return;
    }
    const auto matrix = ComputeChannelConversionMatrix(inFormat.GetChannelLayout(), speakers);
    for (std::size_t speaker = 0; speaker < matrix.size(); ++speaker) {
        const std::vector<double>& gains = matrix[speaker];
        const auto sharing = std::max<std::ptrdiff_t>(std::count(gains.begin(), gains.end(), 1.0), 1);
        for (std::size_t channel = 0; channel < mChannelCount; ++channel) {
            const double gain = gains[channel] == 1.0 ? 1.0 / static_cast<double>(sharing) : gains[channel];
            if (gain != 0.0) mFeeds.push_back({devices[static_cast<int>(speaker)], channel, static_cast<float>(gain)});
        }
    }
}

void COutputImpl::AddData(float* const* inChannels, std::int64_t inCount) {
    if (!mStream) return;
    for (std::uint32_t d = 0; d < mStream->GetNumChannels(); ++d) {
        const int number = mStream->GetChannelMap()[static_cast<int>(d)];
        bool isFed = false;
        for (const Feed& feed : mFeeds) {
            if (feed.deviceChannel != number) continue;
            MixIntoChannel(d, inChannels ? inChannels[feed.channel] : nullptr, feed.gain, inCount);
            isFed = true;
        }
        if (!isFed) MixIntoChannel(d, nullptr, 1.0f, inCount);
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
