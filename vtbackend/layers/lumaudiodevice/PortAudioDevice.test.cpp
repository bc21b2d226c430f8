#include "support/TempFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace lumaudiodevice {
namespace {

using Samples = std::vector<float>;

test::Bytes ToBytes(const Samples& inSamples) {
    test::Bytes bytes(inSamples.size() * sizeof(float));
    std::memcpy(bytes.data(), inSamples.data(), bytes.size());
    return bytes;
}
Samples ToSamples(const test::Bytes& inBytes) {
    Samples samples(inBytes.size() / sizeof(float));
    std::memcpy(samples.data(), inBytes.data(), samples.size() * sizeof(float));
    return samples;
}

/// A sound system without hardware: what is played goes into one file, what is recorded comes from another.
class HardwareDevice : public ::testing::Test {
protected:
    static constexpr std::size_t kRecorded = 2 * 500000;

    HardwareDevice() {
        Samples input(kRecorded);
        for (std::size_t i = 0; i < input.size(); ++i) input[i] = static_cast<float>(i / 2 + 1) / (1 << 20);
        test::WriteFile(mFolder / "input", ToBytes(input));
        PlayInto(GetFolder() + "output");
    }
    ~HardwareDevice() override {
        SetCycleFunction({});
        UseNoDevice();
    }

    std::string GetFolder() const { return mFolder.Path().string() + "/"; }
    void PlayInto(const std::string& inFile) const {
        const std::string text = "pcm.!default {\n type file\n slave.pcm \"null\"\n file \"" + inFile +
                                 "\"\n infile \"" + GetFolder() + "input\"\n format \"raw\"\n}\n";
        test::WriteFile(mFolder / "config", test::Bytes(text.begin(), text.end()));
        ::setenv("ALSA_CONFIG_PATH", ("/usr/share/alsa/alsa.conf:" + GetFolder() + "config").c_str(), 1);
    }

    test::TempFolder mFolder;
};

TEST_F(HardwareDevice, PlaysAndRecordsWithoutGaps) {
    const auto devices = GetHardwareDevices();
    EXPECT_TRUE(std::any_of(devices.begin(), devices.end(), [](const auto& d) { return d.name == "default"; }));
    constexpr std::int64_t kEnough = 20000;
    std::atomic<std::int64_t> played{0};
    vidavad::threads::Gate end(false);  // without hardware nothing else slows the cycles down
    Samples heard;
    heard.reserve(kRecorded);
    SetCycleFunction([&](std::uint32_t inSamples) {
        if (played >= kEnough) end.PassThrough(-1);
        const auto out = GetCurrentStream(false), in = GetCurrentStream(true);
        for (std::uint32_t c = 0; c < 2; ++c) {
            WriteRegion regions[2];
            out->GetWriteRegions(c, inSamples, regions);
            float next = static_cast<float>(played + 1);
            for (const WriteRegion& region : regions)
                for (std::uint32_t i = 0; i < region.length; ++i) region.samples[i] = next++ / (1 << 20);
            out->SetChannelWritten(c);
        }
        out->Advance(inSamples);
        if (heard.size() + inSamples <= heard.capacity()) {
            heard.resize(heard.size() + inSamples);
            in->ReadChannel(1, heard.data() + heard.size() - inSamples, inSamples);
        }
        in->Advance(inSamples);
        played += inSamples;
    });
    ASSERT_TRUE(UseHardwareDevice({.input = HardwareDeviceOptions::kDefault,
                                   .output = HardwareDeviceOptions::kDefault,
                                   .sampleRate = 48000.0f,
                                   .cycleLength = 512}));
    EXPECT_EQ(GetCurrentDevice()->GetSampleRate(), 48000.0f);
    while (played < kEnough) std::this_thread::yield();
    end.Open();
    UseNoDevice();

    const auto goesOn = [](const Samples& inSamples, std::size_t inStep) {
        const auto first = std::find_if(inSamples.begin(), inSamples.end(), [](float s) { return s != 0.0f; });
        if (first == inSamples.end()) return std::int64_t(0);
        auto count = static_cast<std::int64_t>(*first * (1 << 20));
        std::int64_t right = 0;
        for (auto i = first; i < inSamples.end() && *i == static_cast<float>(count) / (1 << 20); ++count, ++right) {
            if (inSamples.end() - i <= static_cast<std::ptrdiff_t>(inStep)) break;
            i += static_cast<std::ptrdiff_t>(inStep);
        }
        return right;
    };
    constexpr std::int64_t kSurelyThere = 10000;
    EXPECT_GT(goesOn(ToSamples(test::ReadFile(mFolder / "output")), 2), kSurelyThere);
    EXPECT_GT(goesOn(heard, 1), kSurelyThere);
}

/// At the document's rate one of its cycles lasts longer than the engine's may.
TEST_F(HardwareDevice, OneThatOnlyRecordsLosesNothingHoweverLongItsCycles) {
    constexpr std::size_t kEnough = 300000;
    constexpr float kRatio = 4.0f, kStep = 1.0f / (1 << 20) / kRatio;  // of the input, at the document's rate
    SetDeviceChangedFunction([](bool) { SetRenderSampleRate(kRatio * 48000.0f); });  // before the first cycle
    std::atomic<bool> isThere{false};
    vidavad::threads::Gate end(false);
    Samples heard;
    SetCycleFunction([&](std::uint32_t inSamples) {
        if (isThere) end.PassThrough(-1);
        const auto in = GetCurrentStream(true);
        heard.resize(heard.size() + inSamples);
        in->ReadChannel(0, heard.data() + heard.size() - inSamples, inSamples);
        in->Advance(inSamples);
        isThere = heard.size() > kEnough;
    });
    ASSERT_TRUE(UseHardwareDevice({.input = HardwareDeviceOptions::kDefault,
                                   .output = HardwareDeviceOptions::kNone,
                                   .sampleRate = 48000.0f,
                                   .cycleLength = 4096}));
    while (!isThere) std::this_thread::yield();
    SetDeviceChangedFunction({});
    end.Open();
    UseNoDevice();
    for (std::size_t i = kEnough / 10; i < kEnough; ++i) ASSERT_NEAR(heard[i] - heard[i - 1], kStep, kStep) << i;
}

TEST_F(HardwareDevice, OneThatFailsWhileItPlaysIsLost) {
    PlayInto("/dev/full");
    vidavad::threads::Gate lost(false);
    SetDeviceLostFunction([&] { lost.Open(); });
    if (UseHardwareDevice({})) lost.PassThrough(-1);  // it may also fail before it has begun
    EXPECT_FALSE(GetCurrentDevice());
    SetDeviceLostFunction({});
    PlayInto(GetFolder() + "output");
    EXPECT_TRUE(UseHardwareDevice({}));  // it is back
}

/// The file that its samples go into is a pipe, whose other end is closed while nobody can render.
TEST_F(HardwareDevice, WhatOneHasBroughtBeforeItFailsIsRecorded) {
    const std::string pipe = GetFolder() + "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), S_IRUSR | S_IWUSR), 0);
    const int end = ::open(pipe.c_str(), O_RDWR);
    const auto onBrokenPipe = std::signal(SIGPIPE, SIG_IGN);
    PlayInto(pipe);
    vidavad::threads::Gate lost(false);
    SetDeviceLostFunction([&] { lost.Open(); });
    std::atomic<std::int64_t> recorded{0};
    SetCycleFunction([&](std::uint32_t inSamples) { recorded += inSamples; });
    ASSERT_TRUE(UseHardwareDevice({.cycleLength = 512}));

    std::int64_t passed = 0;
    const auto waitFor = [&](std::int64_t inSamples) {
        constexpr std::int64_t kBytes = 2 * 2 * sizeof(float);  // two channels each of what is played and recorded
        for (test::Bytes block(512 * kBytes); passed < inSamples;)
            passed += ::read(end, block.data(), block.size()) / kBytes;
    };
    waitFor(10000);
    {
        const CyclePause pause;
        waitFor(30000);
        ::close(end);
    }
    lost.PassThrough(-1);
    EXPECT_GE(recorded, passed);
    SetDeviceLostFunction({});
    std::signal(SIGPIPE, onBrokenPipe);
}

}  // namespace
}  // namespace lumaudiodevice
