#include "support/Documents.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

using namespace vtb;
using test::Channels;
using test::Samples;
using zodedezezuriz::AudioFormat;

namespace {

AudioSourceSequence::Ptr MakeEmpty(std::uint64_t inChannels) {
    return AudioSourceSequence::CreateEmpty(u"", AudioFormat::CreateDefaultAudioFormat(inChannels, 48000));
}

TEST(Document, ShowsAFileAndScansItsOverview) {
    test::DocumentStore store;
    const Channels audio = {test::MakeNoise(100000, 1), test::MakeNoise(100000, 2)};
    const auto document = AudioSourceSequence::Create(u"Take 1", test::MakeAudioFile(audio), u"Take 1.wav");
    EXPECT_EQ(document->GetName(), u"Take 1");
    EXPECT_EQ(document->GetSampleRate(), 48000);
    EXPECT_EQ(document->GetDuration(), 100000);
    EXPECT_EQ(test::ReadAll(*document), audio);
    EXPECT_EQ(document->GetPeakProgressText(), u"Reading Take 1.wav...");

    EXPECT_TRUE(document->IsGeneratingPeaks());  // until the main thread has heard of the end
    int started = 0, finished = 0;
    document->ConnectPeakGenerationStarted([&](AudioSequence::Ptr) { ++started; });
    document->ConnectPeakGenerationFinished([&](AudioSequence::Ptr) { ++finished; });
    store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    EXPECT_EQ(started, 0);
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(document->GetPeakProgress(), 100u);
    EXPECT_EQ(document->GetTimeLeftForPeakGenerationInSeconds(), 0.0);
    for (std::uint64_t i = 0; i < 2; ++i) EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(i), audio[i]));
}

TEST(Document, WithoutAFileHasNoChannels) {
    test::DocumentStore store;
    const auto document = AudioSourceSequence::Create(u"Nothing", nullptr, u"");
    EXPECT_EQ(document->GetChannelCount(), 0u);
    EXPECT_EQ(document->GetSampleRate(), 48000);
    EXPECT_EQ(document->GetDuration(), 0);
    EXPECT_FALSE(document->IsGeneratingPeaks());
    EXPECT_NE(document->GetAudioFadeComponent(), nullptr);
}

TEST(Document, TakesChannelsInAndOut) {
    test::DocumentStore store;
    const auto document = MakeEmpty(2);
    EXPECT_FALSE(document->AddAudioSourceChannel(nullptr));
    const auto channel = AudioSourceChannel::Create(1, zodedezezuriz::kAudioChannelLabel_Right, 48000);
    channel->AddSilence(0, 700, true);
    EXPECT_TRUE(document->AddAudioSourceChannel(channel));  // in place of the empty one
    EXPECT_EQ(std::distance(document->ChannelBegin(), document->ChannelEnd()), 2);
    EXPECT_EQ(document->GetAudioSourceChannel(zodedezezuriz::kAudioChannelLabel_Right), channel);
    EXPECT_EQ(document->GetAudioSourceChannel(zodedezezuriz::kAudioChannelLabel_LFE), nullptr);
    EXPECT_EQ(document->GetDuration(), 700);

    EXPECT_FALSE(document->RemoveAudioSourceChannel(-1));
    EXPECT_FALSE(document->RemoveAudioSourceChannel(2));
    EXPECT_TRUE(document->RemoveAudioSourceChannel(0));
    EXPECT_TRUE(document->RemoveAudioSourceChannel(1));
    EXPECT_EQ(document->GetAudioSourceChannel(std::uint64_t{1}), nullptr);
    EXPECT_EQ(document->GetDuration(), 700);  // the last channel leaves it
}

TEST(Document, TellsThatItWentOffline) {
    test::DocumentStore store;
    const auto document = MakeEmpty(1);
    std::vector<bool> states;
    document->ConnectOfflineStatusChanged([&](AudioSequence::Ptr, bool inOffline) { states.push_back(inOffline); });
    document->SetOffline();
    EXPECT_EQ(states, std::vector<bool>{true});
    EXPECT_TRUE(document->IsOffline());
}

TEST(Document, ReadsIntoTheBuffersThatItGets) {
    test::DocumentStore store;
    const Channels audio = {test::MakeNoise(1000, 1), test::MakeNoise(1000, 2)};
    const auto document = test::MakeDocument(audio);
    Channels buffers(3, Samples(10, 9.0f));
    const auto read = [&](std::uint64_t inCount, std::vector<float*> inBuffers) {
        document->GetAudioData(990, 10, inCount, inBuffers.data(), false);
    };
    read(1, {buffers[0].data(), buffers[1].data()});
    EXPECT_EQ(buffers[0], Samples(audio[0].end() - 10, audio[0].end()));
    EXPECT_EQ(buffers[1], Samples(10, 9.0f));
    read(3, {nullptr, buffers[1].data(), buffers[2].data()});
    EXPECT_EQ(buffers[1], Samples(audio[1].end() - 10, audio[1].end()));
    EXPECT_EQ(buffers[2], Samples(10, 9.0f));
}

TEST(Document, ReadsAsManyChannelsAsItsLayoutCounts) {
    test::DocumentStore store;
    Channels buffers;
    std::vector<float*> floats;
    std::vector<void*> native;
    constexpr auto kFloat = zodedezezuriz::kAudioSampleType_Float32;
    const std::function<void(AudioSourceSequence&)> reads[] = {
        [&](auto& d) { d.GetAudioData(0, 10, d.GetChannelCount(), floats.data(), false); },
        [&](auto& d) { d.GetAudioData_Native(0, 10, d.GetChannelCount(), native.data(), kFloat, false); },
        [&](auto& d) { d.GetSpectralAudioData(0, 10, d.GetChannelCount(), floats.data(), nullptr); },
        [&](auto& d) { d.GetSpectralAudioData_Native(0, 10, d.GetChannelCount(), native.data(), kFloat); },
    };
    const auto shorter = test::MakeDocument({Samples(1000, 0.25f), Samples(1000, 0.5f)});
    shorter->SetChannelLayout({zodedezezuriz::kAudioChannelLabel_Center});
    const auto bereft = test::MakeDocument({Samples(1000, 0.5f), Samples(1000, 0.25f)});
    bereft->RemoveAudioSourceChannel(0);
    for (const auto& [document, second] : {std::pair{shorter, 9.0f}, {bereft, 0.0f}}) {
        for (const auto& read : reads) {
            buffers.assign(2, Samples(10, 9.0f));
            floats = {buffers[0].data(), buffers[1].data()};
            native = {buffers[0].data(), buffers[1].data()};
            read(*document);
            EXPECT_EQ(buffers, (Channels{Samples(10, 0.25f), Samples(10, second)})) << "read " << &read - reads;
        }
    }
}

TEST(Document, LoopsNativeReads) {
    test::DocumentStore store;
    const Channels audio = {test::MakeNoise(1000, 1), test::MakeNoise(1000, 2)};
    const auto document = test::MakeDocument(audio);
    for (const std::int64_t start : {900, -100, -2100, 0, 4999}) {
        Channels buffers(2, Samples(2300));
        std::vector<void*> pointers = {buffers[0].data(), buffers[1].data()};
        document->GetAudioData_Native(start, 2300, 2, pointers.data(), zodedezezuriz::kAudioSampleType_Float32, true);
        for (std::size_t i = 0; i < 2300; ++i) {
            const std::size_t position = static_cast<std::size_t>(start + 5000 + static_cast<std::int64_t>(i)) % 1000;
            ASSERT_EQ(buffers[0][i], audio[0][position]) << "start " << start << ", sample " << i;
            ASSERT_EQ(buffers[1][i], audio[1][position]);
        }
    }

    std::vector<unsigned char> bytes(50, 7);
    void* pointer = bytes.data();
    MakeEmpty(1)->GetAudioData_Native(5, 50, 1, &pointer, zodedezezuriz::kAudioSampleType_UInt8, true);
    EXPECT_THAT(bytes, testing::Each(0x80));  // nothing to loop over is silence
}

/// Notes where it is read.
class NotingSource : public AudioSource {
public:
    explicit NotingSource(std::vector<std::int64_t>& outReads) : AudioSource({}, 0), mReads(outReads) {}
    std::int64_t GetSampleCount() const override { return 1000000; }
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        for (std::int64_t i = 0; i < inCount; ++i) outSamples[i] = static_cast<float>(inStart + i);
        mReads.push_back(inStart);
        return true;
    }

private:
    std::vector<std::int64_t>& mReads;
};

TEST(Document, LongReadsGoThroughAllChannelsTogether) {
    test::DocumentStore store;
    const auto document = MakeEmpty(2);
    std::vector<std::int64_t> reads;
    for (std::uint64_t i = 0; i < 2; ++i) {
        const boost::intrusive_ptr<NotingSource> source(new NotingSource(reads));
        document->GetAudioSourceChannel(i)->AddAudioSourceBlock(AudioSourceBlock::Create(0, 1000000, 0, source), true);
    }
    reads.clear();
    Channels audio(2, Samples(300000));
    float* const buffers[] = {audio[0].data(), audio[1].data()};
    ASSERT_TRUE(document->GetAudioData(1000, 300000, 2, buffers, false));
    EXPECT_TRUE(std::is_sorted(reads.begin(), reads.end()));  // a file that delivers both is read once
    EXPECT_GT(reads.size(), 4u);
    for (const Samples& samples : audio)
        for (std::size_t i = 0; i < samples.size(); ++i) ASSERT_EQ(samples[i], static_cast<float>(1000 + i));
}

}  // namespace
