#include "vtbackend/AudioSourceSequence/AudioSource.h"

#include "support/AudioStore.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <gmock/gmock.h>

using namespace vtb;
using testing::Each;
using vidavad::proplist::PropList;
using Samples = std::vector<float>;

namespace {

constexpr std::int64_t kLength = 1000;

afs::AudioFileSystem::FilePtr MakeFile(std::uint64_t inChannels) {
    const auto layout =
        zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inChannels));
    const auto file = afs::AudioFileSystem::AudioFileCreateNormal(48000, layout);
    std::vector<Samples> samples;
    std::vector<float*> buffers;
    for (std::uint64_t i = 0; i < inChannels; ++i) samples.emplace_back(kLength, 0.25f * static_cast<float>(i + 1));
    for (Samples& channel : samples) buffers.push_back(channel.data());
    EXPECT_TRUE(file->WriteChannels(0, kLength, buffers, 0, 0));
    return file;
}

}  // namespace

TEST(AudioSource, ReadsOnlyWhatLiesInside) {
    const test::AudioStore store;
    Samples memory(kLength, 0.75f);
    const auto raw = CreateRawBufferAudioSource(memory.data(), kLength);
    const auto file = AudioSource::Create(AudioSource::Create(MakeFile(3), 0), 2);
    EXPECT_EQ(file->GetCurrentChannelIndex(), 2u);
    EXPECT_EQ(file->GetNumAvailableChannels(), 3u);
    for (const auto& source : {raw, file}) {
        ASSERT_EQ(source->GetSampleCount(), kLength);
        for (const auto& [start, count] :
             {std::pair<std::int64_t, std::int64_t>{990, 20}, {-1, 2}, {1001, 0}, {5, INT64_MAX}}) {
            Samples out(20, -7.0f);
            EXPECT_FALSE(source->GetAudioData(start, count, out.data()));
            EXPECT_FALSE(source->GetAudioData_Native(start, count, out.data(), source->GetSampleType()));
            EXPECT_THAT(out, Each(-7.0f)) << start;
        }
        Samples out(20, -7.0f);
        EXPECT_FALSE(source->GetAudioData_Native(0, 20, out.data(), zodedezezuriz::kAudioSampleType_Int16));
        EXPECT_THAT(out, Each(-7.0f));
        EXPECT_TRUE(source->GetAudioData(980, 20, out.data()));
        EXPECT_THAT(out, Each(0.75f));
    }
}

TEST(AudioSource, SilenceIsTheZeroOfItsType) {
    for (const auto& [type, zero] : {std::pair{zodedezezuriz::kAudioSampleType_UInt8, 0x80},
                                     {zodedezezuriz::kAudioSampleType_Int16, 0},
                                     {zodedezezuriz::kAudioSampleType_Float32, 0}}) {
        const auto source = CreateSilentAudioSource(type, 2, 0)->Copy(3);
        EXPECT_EQ(source->GetCurrentChannelIndex(), 3u);
        EXPECT_EQ(source->GetNumAvailableChannels(), 2u);
        std::vector<int> bytes;
        std::uint8_t samples[16] = {1};
        EXPECT_TRUE(source->GetAudioData_Native(INT64_MAX - 4, 4, samples, type));
        bytes.assign(samples, samples + 4 * zodedezezuriz::GetBytesPerSample(type));
        EXPECT_THAT(bytes, Each(zero)) << type;
    }
}

TEST(AudioSource, ComesBackFromItsListOrNotAtAll) {
    const test::AudioStore store;
    PropList list;
    CreateRawBufferAudioSource(nullptr, 0)->SerializeOut(list);
    EXPECT_TRUE(list.IsEmpty());
    EXPECT_FALSE(AudioSource::CreateFromSerialized(list));

    CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Int24, 2, 1)->SerializeOut(list);
    const auto silence = AudioSource::CreateFromSerialized(list);
    ASSERT_TRUE(silence);
    EXPECT_EQ(silence->GetSampleType(), zodedezezuriz::kAudioSampleType_Int24);
    EXPECT_EQ(silence->GetCurrentChannelIndex(), 1u);
    list.RemoveValue("MyChannel");
    EXPECT_FALSE(AudioSource::CreateFromSerialized(list));

    struct Case {
        std::uint64_t channels;
        std::int32_t index;
        bool comesBack;
    };
    for (const Case& c : {Case{2, 1, true}, {2, 2, false}, {2, -1, false}, {1, 5, true}, {1, -1, false}}) {
        const auto file = MakeFile(c.channels);
        AudioSource::Create(file, 0)->SerializeOut(list);
        list.SetValue("ChannelIndex", c.index);
        const auto source = AudioSource::CreateFromSerialized(list);
        ASSERT_EQ(source != nullptr, c.comesBack) << c.index << " of " << c.channels;
        Samples out(10);
        if (!source) continue;
        EXPECT_TRUE(source->GetAudioData(0, 10, out.data()));
        EXPECT_THAT(out, Each(c.channels == 1 ? 0.25f : 0.5f));
    }
}
