#pragma once

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/shared_array.hpp>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// The side of a port that meets the device. Owned by the port; the streams belong to the device and are shared.
class AudioIOPortInfoImpl {
public:
    virtual ~AudioIOPortInfoImpl() = default;
    /// Mixes a block into the device's next one; null for silence where nobody has written yet.
    virtual void AddData(float* const*, std::int64_t) {}
    /// Reads a block from the device.
    virtual void Prepare(float* const*, std::int64_t) {}
    std::int64_t GetNumSamplesInStream() const { return mStream ? mStream->GetNumSamplesAvailable() : 0; }
    const boost::shared_array<int>& GetChannelMap() const { return mChannelMap; }

    /// In this block some channel was written first, rather than added to.
    bool WroteFirst() const { return mWroteFirst; }
    void SetWroteFirst(bool inWroteFirst) { mWroteFirst = inWroteFirst; }

protected:
    using StreamPtr = boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream>;

    AudioIOPortInfoImpl(StreamPtr inStream, boost::shared_array<int> inChannelMap, std::uint64_t inChannelCount)
        : mStream(std::move(inStream)), mChannelMap(std::move(inChannelMap)), mChannelCount(inChannelCount) {}

    const StreamPtr mStream;                     ///< null without a device
    const boost::shared_array<int> mChannelMap;  ///< by port channel the device channel, -1 for none; may be empty
    const std::uint64_t mChannelCount;           ///< of the port

private:
    bool mWroteFirst = false;
};

class CInputImpl : public AudioIOPortInfoImpl {
public:
    CInputImpl(std::uint32_t inPortID, const zodedezezuriz::AudioFormat& inFormat, std::uint64_t inChannelCount);
    void Prepare(float* const* outChannels, std::int64_t inCount) override;
};

/// Mixes into the regions that the device stream hands out. What the device has no speaker for is folded into the
/// others.
class COutputImpl : public AudioIOPortInfoImpl {
public:
    COutputImpl(std::uint32_t inPortID, const zodedezezuriz::AudioFormat& inFormat, std::uint64_t inChannelCount);
    void AddData(float* const* inChannels, std::int64_t inCount) override;

private:
    void MixIntoChannel(std::uint32_t inDeviceChannel, const float* inSamples, float inGain, std::int64_t inCount);

    struct Feed {
        int deviceChannel;
        std::size_t channel;  ///< of the port
        float gain;
    };
    std::vector<Feed> mFeeds;
};

}  // namespace vtb
