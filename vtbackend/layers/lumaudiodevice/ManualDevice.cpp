#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"

#include <algorithm>
#include <vector>

namespace lumaudiodevice {

void UseManualDevice(const ManualDeviceOptions& inOptions) {
    DeviceState::Get().Use(new CycleDevice(inOptions));
}

void RunManualCycle(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput) {
    DeviceState& state = DeviceState::Get();
    const std::lock_guard lock(state.cycleLock);
    const boost::intrusive_ptr<CycleDevice> device = state.GetCurrent();
    if (!device) return;
    const std::vector<float> silence(inInput ? 0 : kLongestCycle);
    std::vector<const float*> input(device->input->GetNumChannels(), silence.data());
    if (inInput) std::copy_n(inInput, input.size(), input.begin());
    std::vector<float*> output(outOutput, outOutput + (outOutput ? device->output->GetNumChannels() : 0));
    while (inSamples > 0) {
        const std::uint32_t count = std::min(inSamples, kLongestCycle);
        device->RunCycle(count, input.data(), outOutput ? output.data() : nullptr, state.cycleFunction);
        if (inInput)
            for (const float*& channel : input) channel += count;
        for (float*& channel : output) channel += count;
        inSamples -= count;
    }
}

void UnplugManualDevice() {
    if (const auto device = DeviceState::Get().GetCurrent()) DeviceState::Get().Lose(*device);
}

}  // namespace lumaudiodevice
