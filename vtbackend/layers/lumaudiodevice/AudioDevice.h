/// Audio devices, their ports and streams, and a device that is driven by hand.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>

#include <atomic>
#include <cstdint>
#include <utility>
#include <vector>

namespace lumaudiodevice {

constexpr std::uint32_t kLongestCycle = 8192;  // samples; longer ones are cut
constexpr std::uint32_t kDefaultPort = 1;      // all channels of the device. Behind it, each has a port of its own

/// One way to reach devices, and the settings that its devices are made with. Any thread may call it.
class DeviceClass : public vidavad::utility::RefCountedObject {
public:
    void SetStartInputOnDeviceCreation(bool inStart) { mStartInputOnDeviceCreation = inStart; }
    bool GetStartInputOnDeviceCreation() const { return mStartInputOnDeviceCreation; }

private:
    std::atomic<bool> mStartInputOnDeviceCreation{false};
};

class Device : public vidavad::utility::RefCountedObject {
public:
    virtual float GetSampleRate() const = 0;
    virtual bool IsSymmetrical() const = 0;  // input and output in one cycle
    // Between the engine and the world outside, in the engine's samples. All three together lie between a sample that
    // is played and its return over a wire.
    virtual std::int64_t GetInputLatency() const { return 0; }
    virtual std::int64_t GetOutputLatency() const { return 0; }
    virtual std::int64_t GetCycleLatency() const { return 0; }  // until the input of a cycle is complete; within one
};

class DevicePort : public vidavad::utility::RefCountedObject {
public:
    virtual std::uint32_t GetPortID() const = 0;
    virtual int GetNumChannels() const = 0;
    virtual const zodedezezuriz::ChannelMap& GetChannelMap() const = 0;
    virtual const zodedezezuriz::AudioChannelLayout& GetSourceChannelLayout() const = 0;  // of the same channels
};

struct WriteRegion {
    float* samples = nullptr;
    std::uint32_t length = 0;
};

class AudioDeviceStream : public vidavad::utility::RefCountedObject {
public:
    virtual std::uint32_t GetNumChannels() const = 0;
    virtual const zodedezezuriz::ChannelMap& GetChannelMap() const = 0;
    virtual bool IsResampling() const = 0;
    // output. A stream that resamples hands out regions of a buffer of its own, and converts what they hold in Advance.
    virtual void GetWriteRegions(std::uint32_t inChannel, std::uint32_t inSamples, WriteRegion (&outRegions)[2]) = 0;
    virtual bool IsChannelWritten(std::uint32_t inChannel) const = 0;  // in this cycle
    virtual void SetChannelWritten(std::uint32_t inChannel) = 0;
    /// What is written from now on is heard so many times as fast: 0.5 an octave lower, over twice the time.
    virtual void SetSpeed(double inSpeed) = 0;
    /// How much must still be written before the device has so many samples.
    virtual std::uint32_t GetNumSamplesMissing(std::uint32_t inSamples) const = 0;
    virtual void Forget() = 0;  // what was written and isn't heard yet, at other speeds than 1
    // input. What nobody has read is gone with the cycle, unless it is kept. The position is the device's time.
    virtual void ReadChannel(std::uint32_t inChannel, float* outSamples, std::uint32_t inSamples) = 0;
    virtual std::int32_t GetNumSamplesAvailable() const = 0;
    virtual void Keep() = 0;                              // for the next cycle
    virtual std::uint32_t GetNumSamplesKept() const = 0;  // of earlier cycles. They are read first
    // both
    virtual void Advance(std::uint32_t inSamples) = 0;
    virtual std::uint64_t GetPosition() const = 0;  // by how much it has advanced
};

// Between Initialize and Shutdown there is a list of device classes; both may be repeated.
void Initialize(int, int);  // (16, kLongestCycle)
void Shutdown();
std::vector<std::uint32_t> GetDeviceClassList();                             // may be empty
boost::intrusive_ptr<DeviceClass> GetDeviceClass(std::uint32_t inID);        // null when unknown
boost::intrusive_ptr<DevicePort> GetPort(std::uint32_t inID, bool inInput);  // null when unknown
// Null when none. Both may be asked within a cycle: they never wait. The input of a device that was lost stays until
// another one is used: what it has kept may still be read.
boost::intrusive_ptr<Device> GetCurrentDevice();
boost::intrusive_ptr<AudioDeviceStream> GetCurrentStream(bool inInput);

// What the device renderer runs in each cycle. Setting it returns when the old one no longer runs, so never from
// within.
using CycleFunction = boost::function<void(std::uint32_t inSamples)>;
void SetCycleFunction(CycleFunction);

/// Called on any thread when the device in use has gone by itself: somebody has pulled the plug. From then on there is
/// none, until another one is used.
void SetDeviceLostFunction(boost::function<void()>);
/// For whoever renders, who had begun with the old device and hears and records nothing more. Called whenever another
/// one is used, or none, on the thread that has chosen it, before and after the exchange; and when it was lost, before
/// the application is told.
void SetDeviceChangedFunction(boost::function<void(bool inIsLost)>);

/// While one lives no cycle runs; it begins with waiting for the one that does. A device with a time of its own plays
/// silence meanwhile, so it is for moments. Not from within a cycle.
class CyclePause {
public:
    CyclePause();
    ~CyclePause();
    CyclePause(const CyclePause&) = delete;
    CyclePause& operator=(const CyclePause&) = delete;
};
/// For what a cycle may be using: a stopped player is still pulled while input is monitored.
template <class T>
void SwapBetweenCycles(T& ioInUse, T& ioNew) {
    const CyclePause pause;
    std::swap(ioInUse, ioNew);
}
/// Runs a function while no cycle does. False, and it has not run: the device is at work, and its next cycle is near.
bool RunBetweenCycles(const boost::function<void()>& inFunction);

/// A device for tests and for machines without sound: its time passes when somebody calls RunManualCycle.
///
/// Port 1 has all speakers of a layout, port 2 only the first channel, port 3 only the second, and so on. With
/// resamples it says that it has another rate, but passes everything on unchanged.
struct ManualDeviceOptions {
    float sampleRate = 48000.0f;
    zodedezezuriz::AudioChannelLayout inputLayout, outputLayout;
    bool symmetrical = true, resamples = false;
    std::int64_t inputLatency = 0, outputLatency = 0;  // samples, that it reports
    std::int64_t cycleLatency = 0;                     // the same; 0: as long as the cycle
};
void UseManualDevice(const ManualDeviceOptions&);
/// On the calling thread. Each array has a pointer for every channel; without one there is silence, or nobody listens.
void RunManualCycle(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput);
void UnplugManualDevice();
void UseNoDevice();

/// The machine's sound devices. Nobody looks for them before somebody asks, and one is opened when it is used.
struct HardwareDeviceInfo {
    int id = 0;
    vidavad::UTF8String name, soundSystem;
    int inputChannels = 0, outputChannels = 0;
    float sampleRate = 0.0f;  // its own
};
/// The first call, on whichever thread, takes a fraction of a second. An application that makes it on another thread
/// when it starts need not wait later on, here or in UseHardwareDevice.
std::vector<HardwareDeviceInfo> GetHardwareDevices();

struct HardwareDeviceOptions {
    static constexpr int kDefault = -1, kNone = -2;
    int input = kDefault, output = kDefault;    // ids
    float sampleRate = 0.0f;                    // 0: that of the output
    std::uint32_t cycleLength = 0;              // 0: what suits the device
    int inputChannels = 0, outputChannels = 0;  // 0: all, but two of a sound server, which takes any number
};
/// False when it cannot be used; the device in use stays when this one cannot even be opened.
bool UseHardwareDevice(const HardwareDeviceOptions& inOptions);

/// The rate at which the cycle function renders. Hardware with another rate of its own converts.
void SetRenderSampleRate(float inRate);

}  // namespace lumaudiodevice
