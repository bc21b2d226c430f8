#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <numeric>
#include <vector>

namespace lumaudiodevice {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::ChannelMap;

namespace {

constexpr std::uint32_t kLongestCycle = 8192;
constexpr std::uint32_t kDefaultPort = 1;

ChannelMap MakeIdentityMap(const AudioChannelLayout& inLayout) {
    std::vector<int> channels(inLayout.size());
    std::iota(channels.begin(), channels.end(), 0);
    return {channels, inLayout};
}

/// All speakers that the device knows; else its first two channels are taken for left and right.
AudioChannelLayout GetDefaultPortLayout(const AudioChannelLayout& inLayout) {
    if (HasChannelLabeling(inLayout) || inLayout.empty()) return inLayout;
    return inLayout.size() == 1 ? zodedezezuriz::CreateMonoChannelLayout() : zodedezezuriz::CreateStereoChannelLayout();
}

/// Samples on their way between the engine and the device, in one ring for each channel. The engine's end and the
/// device's end are used in turn within a cycle, never at once.
class ManualStream : public AudioDeviceStream {
public:
    ManualStream(const AudioChannelLayout& inLayout, bool inResamples)
        : mMap(MakeIdentityMap(inLayout)),
          mResamples(inResamples),
          mRings(inLayout.size(), std::vector<float>(kLongestCycle)),
          mWritten(inLayout.size()) {}

    std::uint32_t GetNumChannels() const override { return static_cast<std::uint32_t>(mRings.size()); }
    const ChannelMap& GetChannelMap() const override { return mMap; }
    bool IsResampling() const override { return mResamples; }

    void GetWriteRegions(std::uint32_t inChannel, std::uint32_t inSamples, WriteRegion (&outRegions)[2]) override {
        GetRegions(inChannel, mWritePosition, inSamples, outRegions);
    }
    bool IsChannelWritten(std::uint32_t inChannel) const override { return mWritten[inChannel]; }
    void SetChannelWritten(std::uint32_t inChannel) override { mWritten[inChannel] = true; }
    // What one writer has left is for the next one to add to, and regions always start at the write position.
    void Restart() override {}

    void ReadChannel(std::uint32_t inChannel, float* outSamples, std::uint32_t inSamples) override {
        const std::uint32_t held = std::min(inSamples, GetHeld());
        WriteRegion regions[2];
        GetRegions(inChannel, mReadPosition, held, regions);
        vectors::Copy(regions[0].length, regions[0].samples, outSamples);
        vectors::Copy(regions[1].length, regions[1].samples, outSamples + regions[0].length);
        vectors::Zero(inSamples - held, outSamples + held);
    }
    std::int32_t GetNumSamplesAvailable() const override { return static_cast<std::int32_t>(GetHeld()); }

    void Advance(std::uint32_t inSamples) override = 0;
    std::uint64_t GetPosition() const override = 0;

protected:
    void Write(const float* const* inChannels, std::uint32_t inSamples) {
        for (std::uint32_t channel = 0; channel < GetNumChannels(); ++channel) {
            WriteRegion regions[2];
            GetWriteRegions(channel, inSamples, regions);
            const float* source = inChannels[channel];
            for (const WriteRegion& region : regions) {
                vectors::Copy(region.length, source, region.samples);
                source += region.length;
            }
        }
    }
    void MoveWritePosition(std::uint32_t inSamples) {
        mWritePosition += inSamples;
        mReadPosition =
            std::max(mReadPosition, mWritePosition - std::min<std::uint64_t>(mWritePosition, kLongestCycle));
        std::fill(mWritten.begin(), mWritten.end(), false);
    }
    std::uint64_t GetWritePosition() const { return mWritePosition; }
    std::uint64_t GetReadPosition() const { return mReadPosition; }
    void MoveReadPosition(std::uint32_t inSamples) { mReadPosition += std::min(inSamples, GetHeld()); }
    /// Where nobody writes next time there is silence. A cycle that failed has left its marks, and samples behind the
    /// write position.
    void ClearWritten() {
        for (std::uint32_t channel = 0; channel < GetNumChannels(); ++channel) {
            const bool isUnfinished = mWritten[channel].exchange(false);
            WriteRegion regions[2];
            GetRegions(channel, mReadPosition, isUnfinished ? kLongestCycle : GetHeld(), regions);
            for (const WriteRegion& region : regions) vectors::Zero(region.length, region.samples);
        }
    }

private:
    std::uint32_t GetHeld() const { return static_cast<std::uint32_t>(mWritePosition - mReadPosition); }
    void GetRegions(std::uint32_t inChannel, std::uint64_t inPosition, std::uint32_t inSamples,
                    WriteRegion (&outRegions)[2]) {
        const auto start = static_cast<std::uint32_t>(inPosition % kLongestCycle);
        const std::uint32_t total = std::min(inSamples, kLongestCycle);
        const std::uint32_t first = std::min(total, kLongestCycle - start);
        outRegions[0] = {mRings[inChannel].data() + start, first};
        outRegions[1] = {mRings[inChannel].data(), total - first};
    }

    const ChannelMap mMap;
    const bool mResamples;
    std::vector<std::vector<float>> mRings;
    std::vector<std::atomic<bool>> mWritten;
    std::uint64_t mWritePosition = 0, mReadPosition = 0;
};

class ManualInput : public ManualStream {
public:
    using ManualStream::ManualStream;
    void Advance(std::uint32_t inSamples) override { MoveReadPosition(inSamples); }
    std::uint64_t GetPosition() const override { return GetReadPosition(); }
    /// What nobody has read for a whole ring is lost.
    void Record(const float* const* inChannels, std::uint32_t inSamples) {
        Write(inChannels, inSamples);
        MoveWritePosition(inSamples);
    }
};

class ManualOutput : public ManualStream {
public:
    using ManualStream::ManualStream;
    void Advance(std::uint32_t inSamples) override { MoveWritePosition(inSamples); }
    std::uint64_t GetPosition() const override { return GetWritePosition(); }
    /// The engine advances by as much as the cycle asks for; what is missing is silent, and more than that is lost.
    void Play(float* const* outChannels, std::uint32_t inSamples) {
        for (std::uint32_t channel = 0; outChannels && channel < GetNumChannels(); ++channel)
            ReadChannel(channel, outChannels[channel], inSamples);
        ClearWritten();
        MoveReadPosition(kLongestCycle);
    }
};

class ManualPort : public DevicePort {
public:
    ManualPort(std::uint32_t inID, ChannelMap inMap) : mID(inID), mMap(std::move(inMap)) {}
    std::uint32_t GetPortID() const override { return mID; }
    int GetNumChannels() const override { return mMap.GetNumberOfChannels(); }
    const ChannelMap& GetChannelMap() const override { return mMap; }

private:
    const std::uint32_t mID;
    const ChannelMap mMap;
};

class ManualDevice : public Device {
public:
    explicit ManualDevice(const ManualDeviceOptions& inOptions)
        : input(new ManualInput(inOptions.inputLayout, inOptions.resamples)),
          output(new ManualOutput(inOptions.outputLayout, inOptions.resamples)),
          mOptions(inOptions) {}
    float GetSampleRate() const override { return mOptions.sampleRate; }
    bool IsSymmetrical() const override { return mOptions.symmetrical; }

    boost::intrusive_ptr<DevicePort> GetPort(std::uint32_t inID, bool inInput) const {
        const AudioChannelLayout& layout = inInput ? mOptions.inputLayout : mOptions.outputLayout;
        if (inID < kDefaultPort || inID > kDefaultPort + layout.size()) return nullptr;
        if (inID == kDefaultPort) return new ManualPort(inID, MakeIdentityMap(GetDefaultPortLayout(layout)));
        const int channel = static_cast<int>(inID - kDefaultPort) - 1;
        return new ManualPort(inID, {{channel}, zodedezezuriz::CreateMonoChannelLayout()});
    }

    const boost::intrusive_ptr<ManualInput> input;
    const boost::intrusive_ptr<ManualOutput> output;

private:
    const ManualDeviceOptions mOptions;
};

struct State {
    std::mutex cycleLock;  // held for a cycle; guards the function
    CycleFunction cycleFunction;
    /// A cycle may ask for its device without waiting, so what was in use once stays until the end.
    std::mutex devicesLock;
    std::vector<boost::intrusive_ptr<ManualDevice>> devices;
    std::atomic<ManualDevice*> current{nullptr};

    static State& Get() {
        static State state;
        return state;
    }
};

void RunCycleFunction(const CycleFunction& inFunction, std::uint32_t inSamples) {
    try {
        if (inFunction) inFunction(inSamples);
    } catch (const std::exception& error) {
        vidavad::debug::Trace(std::string("An audio cycle failed: ") + error.what() + "\r\n");
    } catch (...) {
        vidavad::debug::Trace("An audio cycle failed\r\n");
    }
}

}  // namespace

boost::intrusive_ptr<Device> GetCurrentDevice() {
    return State::Get().current.load();
}

boost::intrusive_ptr<AudioDeviceStream> GetCurrentStream(bool inInput) {
    const ManualDevice* device = State::Get().current;
    if (!device) return nullptr;
    return inInput ? boost::intrusive_ptr<AudioDeviceStream>(device->input) : device->output;
}

boost::intrusive_ptr<DevicePort> GetPort(std::uint32_t inID, bool inInput) {
    const ManualDevice* device = State::Get().current;
    return device ? device->GetPort(inID, inInput) : nullptr;
}

void SetCycleFunction(CycleFunction inFunction) {
    const std::lock_guard lock(State::Get().cycleLock);
    State::Get().cycleFunction.swap(inFunction);
}

CyclePause::CyclePause() {
    State::Get().cycleLock.lock();
}

CyclePause::~CyclePause() {
    State::Get().cycleLock.unlock();
}

bool RunBetweenCycles(const boost::function<void()>& inFunction) {
    const CyclePause pause;
    inFunction();
    return true;
}

void UseManualDevice(const ManualDeviceOptions& inOptions) {
    const boost::intrusive_ptr<ManualDevice> device(new ManualDevice(inOptions));
    const std::lock_guard lock(State::Get().devicesLock);
    State::Get().devices.push_back(device);
    State::Get().current = device.get();
}

void UseNoDevice() {
    State::Get().current = nullptr;
}

void RunManualCycle(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput) {
    const std::lock_guard lock(State::Get().cycleLock);
    const boost::intrusive_ptr<ManualDevice> device = State::Get().current.load();
    if (!device) return;
    const std::vector<float> silence(inInput ? 0 : kLongestCycle);
    std::vector<const float*> input(device->input->GetNumChannels(), silence.data());
    if (inInput) std::copy_n(inInput, input.size(), input.begin());
    std::vector<float*> output(outOutput, outOutput + (outOutput ? device->output->GetNumChannels() : 0));
    while (inSamples > 0) {
        const std::uint32_t count = std::min(inSamples, kLongestCycle);
        device->input->Record(input.data(), count);
        RunCycleFunction(State::Get().cycleFunction, count);
        device->output->Play(outOutput ? output.data() : nullptr, count);
        if (inInput)
            for (const float*& channel : input) channel += count;
        for (float*& channel : output) channel += count;
        inSamples -= count;
    }
}

}  // namespace lumaudiodevice
