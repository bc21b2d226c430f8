#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"

#include "vtbackend/layers/vidavad/Denormals.h"
#include "vtbackend/layers/vidavad/Failures.h"

namespace lumaudiodevice {

namespace {

/// All speakers that the device knows. Else its first six channels are taken for 5.1, or with fewer the first two for
/// left and right.
AudioChannelLayout GetDefaultPortLayout(const AudioChannelLayout& inLayout) {
    if (HasChannelLabeling(inLayout) || inLayout.empty()) return inLayout;
    if (inLayout.size() == 1) return zodedezezuriz::CreateMonoChannelLayout();
    AudioChannelLayout layout = zodedezezuriz::CreateBroadcast51ChannelLayout();
    if (inLayout.size() < layout.size()) return zodedezezuriz::CreateStereoChannelLayout();
    layout.resize(inLayout.size());
    return layout;
}

class CyclePort : public DevicePort {
public:
    CyclePort(std::uint32_t inID, const AudioChannelLayout& inLayout, int inFirstChannel)
        : mID(inID), mMap(MakeChannelMap(inLayout, inFirstChannel)), mLayout(inLayout) {}
    std::uint32_t GetPortID() const override { return mID; }
    int GetNumChannels() const override { return mMap.GetNumberOfChannels(); }
    const ChannelMap& GetChannelMap() const override { return mMap; }
    const AudioChannelLayout& GetSourceChannelLayout() const override { return mLayout; }

private:
    const std::uint32_t mID;
    const ChannelMap mMap;
    const AudioChannelLayout mLayout;
};

void RunCycleFunction(const CycleFunction& inFunction, std::uint32_t inSamples) {
    try {
        if (inFunction) inFunction(inSamples);
    } catch (...) {
        vidavad::debug::TraceFailure("An audio cycle failed");
    }
}

}  // namespace

// ---- A device

CycleDevice::CycleDevice(const ManualDeviceOptions& inOptions)
    : input(new CycleInput(inOptions.inputLayout, inOptions.resamples)),
      output(new CycleOutput(inOptions.outputLayout, inOptions.resamples)),
      mOptions(inOptions) {}

boost::intrusive_ptr<DevicePort> CycleDevice::GetPort(std::uint32_t inID, bool inInput) const {
    const AudioChannelLayout& layout = inInput ? mOptions.inputLayout : mOptions.outputLayout;
    if (inID < kDefaultPort || inID > kDefaultPort + layout.size()) return nullptr;
    if (inID == kDefaultPort) return new CyclePort(inID, GetDefaultPortLayout(layout), 0);
    return new CyclePort(inID, zodedezezuriz::CreateMonoChannelLayout(), static_cast<int>(inID - kDefaultPort) - 1);
}

void CycleDevice::RunCycle(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput,
                           const CycleFunction& inFunction) {
    const vidavad::DenormalsAreZero scope;
    mCycleLength = inSamples;
    input->BeginCycle(inInput, inSamples);
    RunCycleFunction(inFunction, inSamples);
    input->EndCycle();
    output->Play(outOutput, inSamples);
}

// ---- The one in use

/// Never destroyed: a host may leave its last player to the end of the process, which comes after the devices' end.
DeviceState& DeviceState::Get() {
    static DeviceState& state = *new DeviceState;
    static const struct Closer {
        ~Closer() {
            SetDeviceChangedFunction({});
            state.Use(nullptr);
        }
    } closer;
    return state;
}

void DeviceState::Use(const boost::intrusive_ptr<CycleDevice>& inDevice) {
    if (devices.Read()->recorded) Tell(false);  // a recording still fetches its last samples from it
    boost::intrusive_ptr<CycleDevice> before;
    {
        const std::lock_guard cycle(cycleLock);  // a cycle keeps its device to the end
        devices.Change([&](Devices& ioDevices) {
            before = ioDevices.recorded;
            ioDevices = {inDevice, inDevice};
        });
    }
    if (before) before->Close();  // one that was lost is still open
    Tell(false);
}

void DeviceState::Lose(CycleDevice& inDevice) {
    bool isInUse = false;
    devices.Change([&](Devices& outDevices) {
        isInUse = outDevices.current == &inDevice;
        if (isInUse) outDevices.current = nullptr;
    });
    if (isInUse) Tell(true);
}

void DeviceState::Tell(bool inIsLost) {
    boost::function<void(bool)> changed;
    boost::function<void()> lost;
    {
        const std::lock_guard lock(listenersLock);
        changed = changedFunction;
        if (inIsLost) lost = lostFunction;
    }
    if (changed) changed(inIsLost);
    if (lost) lost();
}

boost::intrusive_ptr<Device> GetCurrentDevice() {
    return DeviceState::Get().GetCurrent();
}

boost::intrusive_ptr<AudioDeviceStream> GetCurrentStream(bool inInput) {
    const auto devices = DeviceState::Get().devices.Read();
    if (inInput) return devices->recorded ? devices->recorded->input : nullptr;
    return devices->current ? devices->current->output : nullptr;
}

boost::intrusive_ptr<DevicePort> GetPort(std::uint32_t inID, bool inInput) {
    const auto device = DeviceState::Get().GetCurrent();
    return device ? device->GetPort(inID, inInput) : nullptr;
}

void UseNoDevice() {
    DeviceState::Get().Use(nullptr);
}

void SetRenderSampleRate(float inRate) {
    const CyclePause pause;
    if (const auto device = DeviceState::Get().GetCurrent()) device->SetRenderSampleRate(inRate);
}

// ---- Cycles

void SetCycleFunction(CycleFunction inFunction) {
    const std::lock_guard lock(DeviceState::Get().cycleLock);
    DeviceState::Get().cycleFunction.swap(inFunction);
}

void SetDeviceLostFunction(boost::function<void()> inFunction) {
    const std::lock_guard lock(DeviceState::Get().listenersLock);
    DeviceState::Get().lostFunction.swap(inFunction);
}

void SetDeviceChangedFunction(boost::function<void(bool)> inFunction) {
    const std::lock_guard lock(DeviceState::Get().listenersLock);
    DeviceState::Get().changedFunction.swap(inFunction);
}

CyclePause::CyclePause() {
    DeviceState::Get().cycleLock.lock();
}

CyclePause::~CyclePause() {
    DeviceState::Get().cycleLock.unlock();
}

bool IsLatencyMeasured() {
    const auto device = DeviceState::Get().GetCurrent();
    return !device || device->IsLatencyMeasured();
}

bool IsCycleUnheard() {
    return DeviceState::Get().isCycleUnheard;
}

bool RunBetweenCycles(const boost::function<void()>& inFunction) {
    const auto device = DeviceState::Get().GetCurrent();
    if (device && device->IsAtWork()) return false;
    const CyclePause pause;
    inFunction();
    return true;
}

}  // namespace lumaudiodevice
