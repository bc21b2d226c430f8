#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace lumaudiodevice {
namespace {

/// A host may choose one for each time that it plays.
TEST(ManualDevice, NothingStaysOfOneThatIsNoLongerUsed) {
    struct Device : CycleDevice {
        explicit Device(int& ioCount)
            : CycleDevice({.inputLayout = {}, .outputLayout = zodedezezuriz::CreateMonoChannelLayout()}),
              count(ioCount) {
            ++count;
        }
        ~Device() override { --count; }
        int& count;
    };
    int count = 0;
    for (int i = 0; i < 3; ++i) {
        DeviceState::Get().Use(new Device(count));
        if (i == 1) UnplugManualDevice();
        EXPECT_EQ(count, 1);
    }
    UseNoDevice();
    EXPECT_EQ(count, 0);
}

TEST(ManualDevice, PlaysWhatEachCycleDelivers) {
    const auto mono = zodedezezuriz::CreateMonoChannelLayout();
    UseManualDevice({.inputLayout = mono, .outputLayout = mono});
    std::vector<std::uint32_t> cycles;
    SetCycleFunction([&](std::uint32_t inSamples) {
        cycles.push_back(inSamples);
        std::vector<float> samples(inSamples);
        GetCurrentStream(true)->ReadChannel(0, samples.data(), inSamples);
        GetCurrentStream(true)->Advance(inSamples);
        AudioDeviceStream& output = *GetCurrentStream(false);
        WriteRegion regions[2];
        output.GetWriteRegions(0, inSamples - 10, regions);
        const float* source = samples.data();
        for (const WriteRegion& region : regions)  // as ports do: the first writes, the others add
            for (std::uint32_t i = 0; i < region.length; ++i)
                region.samples[i] = *source++ + (output.IsChannelWritten(0) ? region.samples[i] : 0.0f);
        output.SetChannelWritten(0);
        if (cycles.size() == 2) throw 2;  // a cycle that fails half-way
        output.Advance(inSamples - 10);
    });
    constexpr std::uint32_t kSamples = 20000;
    std::vector<float> in(kSamples, 1.0f), out(kSamples, 99.0f);
    const float* input = in.data();
    float* output = out.data();
    RunManualCycle(kSamples, &input, &output);
    SetCycleFunction({});
    UseNoDevice();
    RunManualCycle(100, &input, &output);

    EXPECT_EQ(cycles, (std::vector<std::uint32_t>{8192, 8192, 20000 - 2 * 8192}));
    std::vector<float> expected(kSamples, 1.0f);
    std::fill_n(expected.begin() + 8192 - 10, 10 + 8192, 0.0f);
    std::fill(expected.end() - 10, expected.end(), 0.0f);
    EXPECT_EQ(out, expected) << "silence for what was not delivered, and for a cycle that failed";
    EXPECT_FALSE(GetCurrentDevice() || GetCurrentStream(true) || GetPort(1, false));
}

}  // namespace
}  // namespace lumaudiodevice
