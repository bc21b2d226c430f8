#pragma once

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/lumaudiodevice/HeardOutput.h"
#include "vtbackend/layers/vidavad/Published.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <numeric>
#include <vector>

namespace lumaudiodevice {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::ChannelMap;

constexpr std::uint32_t kManualDeviceClass = 1, kHardwareDeviceClass = 2;

/// The device's channels from one on, with the labels of a layout.
inline ChannelMap MakeChannelMap(const AudioChannelLayout& inLayout, int inFirstChannel = 0) {
    std::vector<int> channels(inLayout.size());
    std::iota(channels.begin(), channels.end(), inFirstChannel);
    return {channels, inLayout};
}

/// Samples on their way between the engine and the device. The engine's end and the device's end are used in turn
/// within a cycle, never at once.
class CycleStream : public AudioDeviceStream {
public:
    CycleStream(const AudioChannelLayout& inLayout, bool inResamples)
        : mMap(MakeChannelMap(inLayout)), mResamples(inResamples), mWritten(inLayout.size()) {}

    std::uint32_t GetNumChannels() const override { return static_cast<std::uint32_t>(mWritten.size()); }
    const ChannelMap& GetChannelMap() const override { return mMap; }
    bool IsResampling() const override { return mResamples; }
    bool IsChannelWritten(std::uint32_t inChannel) const override { return mWritten[inChannel]; }
    void SetChannelWritten(std::uint32_t inChannel) override { mWritten[inChannel] = true; }
    std::uint64_t GetPosition() const override { return mPosition; }

protected:
    void MovePosition(std::uint32_t inSamples) { mPosition += inSamples; }
    /// Whether a cycle has failed, which leaves its marks.
    bool ClearWritten() {
        bool wasWritten = false;
        for (std::atomic<bool>& written : mWritten) wasWritten |= written.exchange(false);
        return wasWritten;
    }

private:
    const ChannelMap mMap;
    const bool mResamples;
    std::vector<std::atomic<bool>> mWritten;
    std::atomic<std::uint64_t> mPosition{0};
};

/// One ring for each channel.
class CycleInput : public CycleStream {
public:
    /// More than anybody who renders is kept waiting for: eleven seconds at 48 kHz.
    static constexpr std::uint32_t kMostKept = 1 << 19;

    CycleInput(const AudioChannelLayout& inLayout, bool inResamples) : CycleStream(inLayout, inResamples) {
        // Where nothing was ever kept, it takes no memory.
        for (std::size_t c = 0; c < inLayout.size(); ++c)
            mRings.push_back(std::make_unique_for_overwrite<float[]>(kMostKept));
    }

    void GetWriteRegions(std::uint32_t inChannel, std::uint32_t inSamples, WriteRegion (&outRegions)[2]) override {
        GetRegions(inChannel, mEnd, inSamples, outRegions);
    }
    void SetSpeed(double) override {}
    std::uint32_t GetNumSamplesMissing(std::uint32_t) const override { return 0; }
    void Forget() override {}
    void ReadChannel(std::uint32_t inChannel, float* outSamples, std::uint32_t inSamples) override {
        const std::uint32_t held = std::min(inSamples, GetHeld());
        WriteRegion regions[2];
        GetRegions(inChannel, GetPosition(), held, regions);
        vectors::Copy(regions[0].length, regions[0].samples, outSamples);
        vectors::Copy(regions[1].length, regions[1].samples, outSamples + regions[0].length);
        vectors::Zero(inSamples - held, outSamples + held);
    }
    std::int32_t GetNumSamplesAvailable() const override { return static_cast<std::int32_t>(GetHeld()); }
    void Keep() override { mIsKept = true; }
    std::uint32_t GetNumSamplesKept() const override {
        const std::uint64_t position = GetPosition();
        return static_cast<std::uint32_t>(std::max(mCycleStart.load(), position) - position);
    }
    void Advance(std::uint32_t inSamples) override { MovePosition(std::min(inSamples, GetHeld())); }

    void BeginCycle(const float* const* inChannels, std::uint32_t inSamples) {
        if (GetHeld() == 0) mRingStart = mEnd;
        if (GetHeld() + inSamples > kMostKept) MovePosition(GetHeld() + inSamples - kMostKept);
        for (std::uint32_t channel = 0; channel < GetNumChannels(); ++channel) {
            WriteRegion regions[2];
            GetWriteRegions(channel, inSamples, regions);
            const float* source = inChannels[channel];
            for (const WriteRegion& region : regions) {
                vectors::Copy(region.length, source, region.samples);
                source += region.length;
            }
        }
        mEnd += inSamples;
        mIsKept = false;
    }
    void EndCycle() {
        if (!mIsKept) MovePosition(GetHeld());
        mCycleStart = mEnd;
    }

private:
    std::uint32_t GetHeld() const { return static_cast<std::uint32_t>(mEnd - GetPosition()); }
    void GetRegions(std::uint32_t inChannel, std::uint64_t inPosition, std::uint32_t inSamples,
                    WriteRegion (&outRegions)[2]) {
        const auto start = static_cast<std::uint32_t>((inPosition - mRingStart) % kMostKept);
        const std::uint32_t first = std::min(inSamples, kMostKept - start);
        outRegions[0] = {mRings[inChannel].get() + start, first};
        outRegions[1] = {mRings[inChannel].get(), inSamples - first};
    }

    std::vector<std::unique_ptr<float[]>> mRings;
    std::uint64_t mRingStart = 0;               ///< the position at which they begin
    std::atomic<std::uint64_t> mCycleStart{0};  ///< of the one that runs
    std::uint64_t mEnd = 0;                     ///< of what has come in
    bool mIsKept = false;                       ///< what nobody reads in it
};

class CycleOutput : public CycleStream {
public:
    CycleOutput(const AudioChannelLayout& inLayout, bool inResamples)
        : CycleStream(inLayout, inResamples), mHeard(inLayout.size(), kLongestCycle) {}

    void GetWriteRegions(std::uint32_t inChannel, std::uint32_t inSamples, WriteRegion (&outRegions)[2]) override {
        outRegions[0] = {mHeard.GetRoom(inChannel), std::min(inSamples, kLongestCycle)};
        outRegions[1] = {};
    }
    void SetSpeed(double inSpeed) override { mHeard.SetSpeed(inSpeed); }
    std::uint32_t GetNumSamplesMissing(std::uint32_t inSamples) const override {
        return static_cast<std::uint32_t>(mHeard.GetMissing(inSamples));
    }
    void Forget() override { mHeard.Forget(); }
    void ReadChannel(std::uint32_t, float* outSamples, std::uint32_t inSamples) override {
        vectors::Zero(inSamples, outSamples);
    }
    std::int32_t GetNumSamplesAvailable() const override { return 0; }
    void Keep() override {}
    std::uint32_t GetNumSamplesKept() const override { return 0; }
    void Advance(std::uint32_t inSamples) override {
        mHeard.Add(std::min(inSamples, kLongestCycle));
        MovePosition(inSamples);
        ClearWritten();
    }
    /// The engine advances by as much as is missing.
    void Play(float* const* outChannels, std::uint32_t inSamples) {
        if (ClearWritten()) mHeard.ClearRoom();
        mHeard.Take(outChannels, inSamples);
    }

private:
    HeardOutput mHeard;
};

/// A device whose cycles somebody runs: a test, or the thread of a sound system.
///
/// Port 1 has all speakers of a layout, port 2 only the first channel, port 3 only the second, and so on.
class CycleDevice : public Device {
public:
    explicit CycleDevice(const ManualDeviceOptions& inOptions);
    float GetSampleRate() const override { return mOptions.sampleRate; }
    std::int64_t GetInputLatency() const override { return mOptions.inputLatency; }
    std::int64_t GetOutputLatency() const override { return mOptions.outputLatency; }
    std::int64_t GetCycleLatency() const override {
        return mOptions.cycleLatency > 0 ? mOptions.cycleLatency : mCycleLength;
    }
    bool IsSymmetrical() const override { return mOptions.symmetrical; }
    boost::intrusive_ptr<DevicePort> GetPort(std::uint32_t inID, bool inInput) const;

    /// One pointer a channel; null for nobody who listens. At most kLongestCycle samples, with the cycle lock.
    void RunCycle(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput,
                  const CycleFunction& inFunction);

    /// The samples of a cycle come at this rate from now on. Control thread, between two cycles.
    virtual void SetRenderSampleRate(float) {}
    /// Whether the latencies are those of its cycles. Before the first ones they are what the sound system promises.
    virtual bool IsLatencyMeasured() const { return true; }
    /// Whether the next cycle comes by itself, and soon.
    virtual bool IsAtWork() const { return false; }
    /// Another device is used from now on, or none. It may be called again.
    virtual void Close() {}

    const boost::intrusive_ptr<CycleInput> input;
    const boost::intrusive_ptr<CycleOutput> output;

private:
    const ManualDeviceOptions mOptions;
    std::int64_t mCycleLength = 0;  // of the one that runs
};

struct DeviceState {
    std::mutex cycleLock;  // held for a cycle; guards the function
    CycleFunction cycleFunction;
    bool isCycleUnheard = false;  // the cycle's
    struct Devices {
        boost::intrusive_ptr<CycleDevice> current;   // null: none
        boost::intrusive_ptr<CycleDevice> recorded;  // whose input is read: the one in use, or the one that was lost
    };
    vidavad::threads::Published<Devices> devices;  // a cycle may ask for its device without waiting
    std::mutex listenersLock;                      // guards the functions
    boost::function<void()> lostFunction;
    boost::function<void(bool inIsLost)> changedFunction;

    static DeviceState& Get();
    boost::intrusive_ptr<CycleDevice> GetCurrent() const { return devices.Read()->current; }
    void Use(const boost::intrusive_ptr<CycleDevice>& inDevice);  // null: none
    void Lose(CycleDevice& inDevice);                             // which runs no more cycles
    void Tell(bool inIsLost);
};

/// Of the device in use.
bool IsLatencyMeasured();

/// From within a cycle: whether it only makes up for one that a pause has kept from running, and nobody hears it.
bool IsCycleUnheard();

}  // namespace lumaudiodevice
