#pragma once

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>

namespace zedevirav {

/// The device's output for one block. Whoever renders the block writes to the device stream itself, or leaves it; in
/// the end the stream has advanced by the block, with silence where nobody has written.
class DeviceOutput {
public:
    explicit DeviceOutput(std::int64_t inCount);
    ~DeviceOutput();
    DeviceOutput(const DeviceOutput&) = delete;
    DeviceOutput& operator=(const DeviceOutput&) = delete;

    /// Channel by channel; a mono block is heard on both sides.
    void Write(float* const* inChannels, std::size_t inChannelCount);
    static void WriteSilence(std::int64_t inCount) { DeviceOutput silence(inCount); }

private:
    void WriteChannel(std::uint32_t inChannel, const float* inSamples);

    const boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream> mStream;  ///< null without a device
    const std::uint32_t mCount;
    const std::uint64_t mStart;  ///< the stream's position
};

}  // namespace zedevirav
