#include "vtbackend/rendering/AudioIOPortInfoImpl.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/rendering/AudioIOPortInfo.h"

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

/// Behind the left and right that are taken for granted, a device may have channels that it doesn't name: they are
/// those of the layout, in the usual order. -1 for none.
int FindUnnamedChannel(const lumaudiodevice::AudioDeviceStream& inStream, const AudioChannelLayout& inLayout,
                       std::size_t inChannel) {
    const AudioChannelLayout usual =
        zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inLayout.size()));
    const std::size_t place = FindSpeaker(usual, inLayout[inChannel].label).value_or(inChannel);
    return std::max(inStream.GetChannelMap().GetSourceChannelIndexForLabelIndex(static_cast<std::uint32_t>(place)), -1);
}

}  // namespace

/// A channel with a speaker that the device lacks is folded into the others; only one that nobody names has an output
/// to itself.
boost::shared_array<int> CreateOutputSourceToDeviceChannelMap(const AudioChannelLayout& inLayout,
                                                              std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, false);
    if (!port) return {};
    const auto stream = lumaudiodevice::GetCurrentStream(false);
    const bool spreads = stream && port->GetNumChannels() > 1 && !HasChannelLabeling(inLayout);
    boost::shared_array<int> map(new int[inLayout.size()]);
    for (std::size_t i = 0; i < inLayout.size(); ++i) {
        map[i] = FindDeviceChannel(*port, inLayout, i);
        if (map[i] < 0 && spreads) map[i] = FindUnnamedChannel(*stream, inLayout, i);
    }
    return map;
}

boost::shared_array<int> CreateInputSourceToDeviceChannelMap(
    const AudioChannelLayout& inLayout, const boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream>& inStream,
    std::uint32_t inPortID) {
    const auto port = lumaudiodevice::GetPort(inPortID, true);
    if (!port) return {};
    boost::shared_array<int> map(new int[inLayout.size()]);
    std::fill_n(map.get(), inLayout.size(), -1);
    if (!inStream) return map;
    if (port->GetNumChannels() == 1) {  // a microphone: the first channel hears it, and in stereo the second one too
        const std::size_t hearing = inLayout.size() == 2 ? 2 : std::min<std::size_t>(inLayout.size(), 1);
        std::fill_n(map.get(), hearing, inStream->GetChannelMap().Find(port->GetChannelMap()[0]));
        return map;
    }
    for (std::size_t i = 0; i < inLayout.size(); ++i) {
        const int channel = FindDeviceChannel(*port, inLayout, i);
        map[i] = inStream->GetChannelMap().Find(channel >= 0 ? channel : FindUnnamedChannel(*inStream, inLayout, i));
    }
    return map;
}

// ---- Both directions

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
    const int *const map = mChannelMap.get(), *const mapEnd = map + mChannelCount;
    for (std::size_t channel = 0; channel < mChannelCount; ++channel) {
        if (const int own = map[channel]; own >= 0) {
            mFeeds.push_back({own, channel, 1.0f / static_cast<float>(std::count(map, mapEnd, own))});
            continue;
        }
        for (std::size_t speaker = 0; speaker < matrix.size(); ++speaker)
            if (const double gain = matrix[speaker][channel]; gain != 0.0)
                mFeeds.push_back({devices[static_cast<int>(speaker)], channel, static_cast<float>(gain)});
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
