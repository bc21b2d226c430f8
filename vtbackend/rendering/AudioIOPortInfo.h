#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/components/PaddedChannels.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/shared_array.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace lumaudiodevice {
class AudioDeviceStream;
}

namespace vtb {

class AudioBufferCache;
class AudioIOPortInfoImpl;

/// The block of one device port in a render graph: an output port collects what the tracks send there, an input port
/// holds what was read for them. In playback a port is bound to the device and mixes straight into its stream; offline
/// it is a plain buffer.
///
/// Made on the control side before rendering, used by the render side, which neither allocates nor waits.
class AudioIOPortInfo : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioIOPortInfo>;
    enum PortType : std::int32_t { kPortType_Output = 0, kPortType_Input = 1 };

    AudioIOPortInfo(std::uint32_t inPortID, std::uint64_t inChannelCount, std::int64_t inBufferSize, PortType inType,
                    bool inOffline, const zodedezezuriz::AudioFormat& inFormat);
    ~AudioIOPortInfo() override;
    AudioIOPortInfo(const AudioIOPortInfo&) = delete;
    AudioIOPortInfo& operator=(const AudioIOPortInfo&) = delete;

    /// Adds the block that lies the line's delay back. Null: silence, on a device only where nobody has written yet.
    void AddData(const AudioBufferCache* inLine, std::int64_t inCount);
    /// The same with a block of any width: a mono one goes to the port's first two channels, channels that it lacks are
    /// silent.
    void AddDataRaw(float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inCount);
    /// One pointer for each channel of the port, and silence behind them for whoever wants more.
    float** GetDataPointer(std::int64_t inOffset);
    /// Reads a block from the device.
    void Prepare(std::int64_t inCount);
    std::int64_t GetNumSamplesInStream() const;
    /// For each channel of the port's format its channel on the device, -1 for none. Empty offline.
    boost::shared_array<int> GetChannelMap() const;
    /// False: a new block begins.
    void SetDirty(bool inDirty);
    bool IsDirty() const { return mDirty; }  ///< has data in this block
    std::uint32_t GetPortID() const { return mPortID; }
    std::uint64_t GetChannels() const { return mBufferChannelCount; }
    const zodedezezuriz::AudioChannelLayout& GetLayout() const { return mLayout; }

    // The streams that all ports share
    static void AdvanceAllOutputs(std::int64_t inCount);
    static void AdvanceAllInputs(std::int64_t inCount);
    static std::int64_t GetKeptInput();  ///< how much earlier cycles have left; it is read first
    static std::int64_t GetInputTime();  ///< the device's time at which the next input came in
    static bool IsSymmetrical();         ///< input and output run in one cycle
    static bool IsResamplingInput();

private:
    const std::uint32_t mPortID;
    const zodedezezuriz::AudioChannelLayout mLayout;
    const std::uint64_t mChannelCount;  ///< asked for
    std::uint64_t mBufferChannelCount;
    std::vector<float> mSamples;
    std::vector<float*> mChannels;      ///< into mSamples
    std::vector<float*> mDataChannels;  ///< the same, moved by the offset asked for
    PaddedChannels mDataPointers, mSource;
    bool mDirty = false;
    std::unique_ptr<AudioIOPortInfoImpl> mDevice;  ///< null offline
};

/// For each channel of a layout the device channel that belongs to it, -1 for none. Null without such a port.
boost::shared_array<int> CreateInputSourceToDeviceChannelMap(
    const zodedezezuriz::AudioChannelLayout& inLayout,
    const boost::intrusive_ptr<lumaudiodevice::AudioDeviceStream>& inStream, std::uint32_t inPortID);
boost::shared_array<int> CreateOutputSourceToDeviceChannelMap(const zodedezezuriz::AudioChannelLayout& inLayout,
                                                              std::uint32_t inPortID);

}  // namespace vtb
