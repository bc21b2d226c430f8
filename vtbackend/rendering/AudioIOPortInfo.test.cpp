#include "vtbackend/rendering/AudioIOPortInfo.h"

#include "support/Format.h"
#include "support/RenderSide.h"
#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <gtest/gtest.h>

#include <functional>

namespace vtb {
namespace {

using namespace zodedezezuriz;
using Frame = std::vector<float>;
using test::MakeFormat;
constexpr std::int64_t kBlock = 1000;  // the device's rings of 8192 wrap within some of the blocks

/// A block whose sample i of channel c is (first + c) x i / 1000: it tells when a part comes from elsewhere.
class Ramp {
public:
    Ramp(std::uint64_t inChannels, float inFirst) : mSamples(inChannels, Frame(kBlock)) {
        for (std::size_t c = 0; c < inChannels; ++c) {
            for (std::size_t i = 0; i < kBlock; ++i)
                mSamples[c][i] = (inFirst + static_cast<float>(c)) * static_cast<float>(i) / kBlock;
            mChannels.push_back(mSamples[c].data());
        }
    }
    void AddTo(AudioIOPortInfo& ioPort) const { ioPort.AddDataRaw(mChannels.data(), mChannels.size(), kBlock); }
    float* const* GetChannels() const { return mChannels.data(); }

private:
    std::vector<Frame> mSamples;
    std::vector<float*> mChannels;
};

class DevicePorts : public ::testing::Test {
protected:
    ~DevicePorts() override {
        lumaudiodevice::SetCycleFunction({});
        lumaudiodevice::UseNoDevice();
    }
    static void UseDevice(std::uint64_t inInputs, std::uint64_t inOutputs, bool inResamples = false) {
        lumaudiodevice::UseManualDevice({.inputLayout = MakeFormat(inInputs).GetChannelLayout(),
                                         .outputLayout = MakeFormat(inOutputs).GetChannelLayout(),
                                         .resamples = inResamples});
    }
    static AudioIOPortInfo::Ptr MakePort(std::uint32_t inID, std::uint64_t inChannels,
                                         AudioIOPortInfo::PortType inType = AudioIOPortInfo::kPortType_Output) {
        return new AudioIOPortInfo(inID, inChannels, kBlock, inType, false, MakeFormat(inChannels));
    }
    /// Runs cycles until every channel was played, and gives the slopes of the last one, which must be even.
    Frame Play(std::uint64_t inOutputs, const std::function<void()>& inMix) {
        std::vector<Frame> played(inOutputs, Frame(kBlock, 99.0f));
        std::vector<float*> channels;
        for (Frame& channel : played) channels.push_back(channel.data());
        lumaudiodevice::SetCycleFunction([&](std::uint32_t) {
            test::RenderSide guard;
            inMix();
            AudioIOPortInfo::AdvanceAllOutputs(kBlock);
        });
        Frame slopes;
        for (int cycle = 0; cycle < 10; ++cycle) {
            lumaudiodevice::RunManualCycle(kBlock, nullptr, channels.data());
            slopes.clear();
            for (const Frame& channel : played) {
                slopes.push_back(channel[kBlock / 2] * 2);
                for (std::size_t i = 0; i < kBlock; ++i)
                    EXPECT_NEAR(channel[i], slopes.back() * static_cast<float>(i) / kBlock, 1e-4f) << cycle << " " << i;
            }
        }
        return slopes;
    }
};

TEST_F(DevicePorts, MixWhatTracksSend) {
    constexpr float k = 0.70710677f;
    const struct {
        std::uint64_t deviceChannels;
        std::vector<std::pair<std::uint32_t, std::uint64_t>> ports;  // id and width
        std::vector<std::pair<std::size_t, std::uint64_t>> blocks;   // port and width; channels have slopes 1, 2 ...
        Frame slopes;
    } cases[] = {{2, {{1, 2}}, {{0, 2}}, {1, 2}},
                 {2, {{1, 2}}, {{0, 2}, {0, 2}, {0, 1}}, {3, 5}},        // the first copies, the others add
                 {4, {{1, 2}, {1, 2}}, {{0, 2}, {1, 2}}, {2, 4, 0, 0}},  // two ports on one pair of channels
                 {2, {{1, 1}}, {{0, 1}}, {1, 1}},                        // mono is heard on both sides
                 {2, {{1, 1}}, {{0, 2}}, {1, 1}},
                 {6, {{1, 2}}, {{0, 1}}, {1, 1, 0, 0, 0, 0}},
                 {6, {{1, 6}}, {{0, 2}}, {1, 2, 0, 0, 0, 0}},  // what a block lacks is silent
                 {8, {{1, 6}}, {{0, 6}}, {1, 2, 3, 4, 5, 6, 0, 0}},
                 {2, {{1, 6}}, {{0, 6}}, {1 + k * (3 + 5), 2 + k * (3 + 6)}},  // 5.1 on headphones
                 {2, {{3, 1}, {1, 1}}, {{0, 1}, {1, 1}}, {1, 2}},  // the left port's mono beside the second channel
                 {2, {{1, 2}}, {}, {0, 0}}};
    for (const auto& c : cases) {
        UseDevice(0, c.deviceChannels);
        std::vector<AudioIOPortInfo::Ptr> ports;
        for (const auto& [id, width] : c.ports) ports.push_back(MakePort(id, width));
        std::vector<std::pair<AudioIOPortInfo::Ptr, Ramp>> blocks;
        for (const auto& [port, width] : c.blocks) blocks.emplace_back(ports[port], Ramp(width, 1.0f));
        const Frame slopes = Play(c.deviceChannels, [&] {
            for (const auto& port : ports) port->SetDirty(false);
            for (const auto& [port, block] : blocks) block.AddTo(*port);
            for (const auto& port : ports)
                if (!port->IsDirty()) port->AddData(nullptr, kBlock);
        });
        for (std::size_t i = 0; i < slopes.size(); ++i)
            EXPECT_NEAR(slopes[i], c.slopes[i], 1e-4f) << "case " << &c - cases << ", channel " << i;
    }
}

TEST_F(DevicePorts, PortChannelsThatShareADeviceChannelAreScaled) {
    UseDevice(0, 2);
    const AudioFormat lefts =
        AudioFormat::CreateAudioFormat(AudioChannelLayout(3, AudioChannelDescription(kAudioChannelLabel_Left)), 48000);
    const AudioIOPortInfo::Ptr port(new AudioIOPortInfo(1, 3, kBlock, AudioIOPortInfo::kPortType_Output, false, lefts));
    const Ramp block(3, 1.0f);
    EXPECT_NEAR(Play(2, [&] { block.AddTo(*port); })[0], 2.0f, 1e-4f);
}

TEST_F(DevicePorts, ASingleChannelIsHeardOnBothSidesAndRecordsTheFirstWhateverItsLabel) {
    for (const auto label :
         {kAudioChannelLabel_Discrete, kAudioChannelLabel_Left, kAudioChannelLabel_Right, kAudioChannelLabel_Center}) {
        UseDevice(2, 2);
        const AudioFormat format = AudioFormat::CreateAudioFormat({AudioChannelDescription(label)}, 48000);
        const auto make = [&](AudioIOPortInfo::PortType inType) {
            return AudioIOPortInfo::Ptr(new AudioIOPortInfo(1, 1, kBlock, inType, false, format));
        };
        const AudioIOPortInfo::Ptr output = make(AudioIOPortInfo::kPortType_Output);
        const Ramp mono(1, 3.0f), input(2, 1.0f);
        EXPECT_EQ(Play(2, [&] { mono.AddTo(*output); }), (Frame{3.0f, 3.0f})) << label;
        UseDevice(2, 2);
        const AudioIOPortInfo::Ptr microphone = make(AudioIOPortInfo::kPortType_Input);
        lumaudiodevice::SetCycleFunction([&](std::uint32_t) { microphone->Prepare(kBlock); });
        lumaudiodevice::RunManualCycle(kBlock, input.GetChannels(), nullptr);
        EXPECT_EQ(microphone->GetDataPointer(0)[0][500], 0.5f) << label;
    }
}

TEST_F(DevicePorts, AreSilentWhenNobodyWritesAndOutliveTheirDevice) {
    UseDevice(0, 6, true);
    const auto old = MakePort(1, 6);
    const Ramp block(6, 1.0f);
    EXPECT_EQ(Play(6, [&] { block.AddTo(*old); })[5], 6.0f);
    EXPECT_EQ(Play(6, [] {}), Frame(6, 0.0f)) << "also if the device resamples";

    UseDevice(0, 2, true);
    const auto port = MakePort(1, 2);
    EXPECT_EQ(Play(2,
                   [&] {
                       block.AddTo(*old);
                       block.AddTo(*port);
                   }),
              (Frame{1.0f, 2.0f}));
}

TEST_F(DevicePorts, RecordFromTheChannelsOfTheirPort) {
    UseDevice(6, 2);
    const Ramp input(6, 1.0f);
    const auto stereo = MakePort(1, 2, AudioIOPortInfo::kPortType_Input);
    const auto microphone = MakePort(4, 2, AudioIOPortInfo::kPortType_Input);
    const auto unknown = MakePort(77, 2, AudioIOPortInfo::kPortType_Input);
    EXPECT_EQ(microphone->GetChannelMap()[0], microphone->GetChannelMap()[1]) << "one channel for both sides";
    EXPECT_FALSE(unknown->GetChannelMap());
    lumaudiodevice::SetCycleFunction([&](std::uint32_t) {
        test::RenderSide guard;
        EXPECT_EQ(stereo->GetNumSamplesInStream(), kBlock);
        for (const auto& port : {stereo, microphone, unknown}) port->Prepare(kBlock);
        AudioIOPortInfo::AdvanceAllInputs(kBlock);
    });
    for (int cycle = 0; cycle < 10; ++cycle) {
        lumaudiodevice::RunManualCycle(kBlock, input.GetChannels(), nullptr);
        EXPECT_EQ(stereo->GetDataPointer(0)[1][500], 1.0f);
        EXPECT_EQ(stereo->GetDataPointer(100)[0][400], 0.5f);
        EXPECT_EQ(stereo->GetDataPointer(0)[5][500], 0.0f) << "for a track that is wider than its port";
        EXPECT_EQ(microphone->GetDataPointer(0)[0][500], 1.5f);
        EXPECT_EQ(microphone->GetDataPointer(0)[1][500], 1.5f);
        EXPECT_EQ(unknown->GetDataPointer(0)[0][500], 0.0f);
    }
    EXPECT_TRUE(AudioIOPortInfo::IsSymmetrical());

    // Inputs that the device doesn't name: the first six are 5.1, fewer what so many channels usually are.
    const auto quad = AudioFormat::CreateAudioFormat(CreateMultichannelLayoutWithDefaultLabels(4), 48000);
    for (const auto& [inputs, format] : {std::pair{8, MakeFormat(6)}, {4, quad}, {4, MakeFormat(4)}}) {
        UseDevice(static_cast<std::uint64_t>(inputs), 2);
        const Ramp wide(static_cast<std::uint64_t>(inputs), 1.0f);
        const std::uint64_t channels = format.GetChannelCount();
        const AudioIOPortInfo::Ptr port(
            new AudioIOPortInfo(1, channels, kBlock, AudioIOPortInfo::kPortType_Input, false, format));
        lumaudiodevice::SetCycleFunction([&](std::uint32_t) { port->Prepare(kBlock); });
        lumaudiodevice::RunManualCycle(kBlock, wide.GetChannels(), nullptr);
        for (std::size_t c = 0; c < channels; ++c)
            EXPECT_EQ(port->GetDataPointer(0)[c][500], wide.GetChannels()[c][500]) << inputs << " inputs, " << c;
    }
    lumaudiodevice::UseNoDevice();
    EXPECT_FALSE(AudioIOPortInfo::IsSymmetrical() || AudioIOPortInfo::IsResamplingInput());
    AudioIOPortInfo::AdvanceAllOutputs(kBlock);
}

TEST(AudioIOPortInfo, IsAPlainBufferOffline) {
    const AudioIOPortInfo::Ptr port(
        new AudioIOPortInfo(1, 2, kBlock, AudioIOPortInfo::kPortType_Output, true, MakeFormat(2)));
    const Ramp stereo(2, 1.0f), mono(1, 5.0f);
    for (int block = 0; block < 2; ++block) {
        port->SetDirty(false);
        stereo.AddTo(*port);
        EXPECT_TRUE(port->IsDirty());
        mono.AddTo(*port);
        EXPECT_EQ(port->GetDataPointer(0)[0][500], 3.0f);
        EXPECT_EQ(port->GetDataPointer(0)[1][500], 3.5f);
    }
    AudioBufferCache line(kBlock, 10, MakeFormat(2));
    AudioBuffer block(kBlock, MakeFormat(2));
    block.MixInData(stereo.GetChannels(), kBlock, 0);
    line.WriteData(&block);
    port->SetDirty(false);
    port->AddData(&line, kBlock);
    EXPECT_EQ(port->GetDataPointer(10)[1][500], 1.0f) << "ten samples late";
}

}  // namespace
}  // namespace vtb
