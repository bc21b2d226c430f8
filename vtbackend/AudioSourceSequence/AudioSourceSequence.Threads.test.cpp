#include "support/Documents.h"
#include "support/Patience.h"
#include "support/StuckDisk.h"
#include "vtbackend/AudioSourceSequence/EditFades.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/NoDisk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

using namespace vtb;
using zodedezezuriz::AudioFormat;

namespace {

/// A document with everybody at work on it who runs beside the main thread.
class BusyDocumentThreads : public testing::Test {
protected:
    BusyDocumentThreads() {
        spectral::SpectralDataManager::GetInstance().Initialize();
        pitch::PitchThreadQueue::Initialize();
    }
    ~BusyDocumentThreads() override {
        pitch::PitchThreadQueue::Terminate();
        spectral::SpectralDataManager::GetInstance().Terminate();
    }

    test::DocumentStore mStore;
};

TEST_F(BusyDocumentThreads, MayChangeItsFormat) {
    const AudioSelection mono = test::MakeSelection({test::MakeNoise(100000, 1)});
    const AudioSelection stereo = test::MakeSelection({test::MakeNoise(100000, 2), test::MakeNoise(100000, 3)});
    const auto document = AudioSourceSequence::Create(u"", stereo, zodedezezuriz::kAudioSampleType_Float32);
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        std::vector<float> left(1000), right(1000);
        float* const buffers[] = {left.data(), right.data()};
        while (!isDone) {
            document->GetAudioData(0, 1000, 2, buffers, false);
            document->GetSpectralAudioData(0, 1000, 2, buffers, nullptr);
        }
    });
    std::vector<std::uint16_t> image(2 * 512 * 100);
    for (int i = 0; i < 50; ++i) {
        const std::uint64_t channels = i % 2 + 1;
        document->GetSpectralData(0.0, i % 3 ? 100000.0 : 5000.0, 100, 0.0, 0.0,
                                  {image.data(), image.data() + 512 * 100});
        pitch::PitchThreadQueue::Queue(document);
        document->TryRescanPeak(i % 3 == 0);
        document->SetSpecEditRange(100, 500, 100.0, 1000.0);
        ASSERT_TRUE(document->SetNewFormat(AudioFormat::CreateDefaultAudioFormat(channels, 44100 * (i % 2 + 1)),
                                           channels == 1 ? mono : stereo));
        document->SetChannelLayout(document->GetChannelLayout());
        document->SetName(i % 2 ? u"a rather long name, which is not kept in place" : u"b");
        mStore.Pump();
    }
    isDone = true;
    reader.join();
}

TEST_F(BusyDocumentThreads, ShowsAnEditWholeOrNotAtAll) {
    constexpr std::int64_t kLength = 40'000;  // several blocks of storage
    const auto makeSelection = [](float inValue) {
        return test::MakeSelection(test::Channels(2, test::Samples(kLength, inValue)));
    };
    const auto document = AudioSourceSequence::Create(u"", makeSelection(0), zodedezezuriz::kAudioSampleType_Float32);
    std::atomic<bool> isDone{false};
    std::atomic<int> mixtures{0};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            while (!isDone) {
                const test::Channels channels = test::Read(*document, 0, kLength);
                for (const test::Samples& samples : channels)
                    mixtures += std::ranges::count(samples, channels[0][0]) != kLength;
            }
        });
    }
    for (int i = 1; i <= 50; ++i) ASSERT_TRUE(document->ReplaceAudio(0, kLength, makeSelection(static_cast<float>(i))));
    isDone = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(mixtures, 0);
}

TEST_F(BusyDocumentThreads, HasItsChannelsWhileTheyAreExchanged) {
    const auto document = test::MakeDocument({test::Samples(10), test::Samples(10)});
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        while (!isDone) {
            const AudioSourceChannel::Ptr channel = document->GetAudioSourceChannel(std::uint64_t{0});
            EXPECT_EQ(channel->GetChannelIndex(), 0u);
        }
    });
    for (int i = 0; i < 200; ++i) document->SetNewFormat(AudioFormat::CreateDefaultAudioFormat(2 + i % 5, 48000), {});
    isDone = true;
    reader.join();
}

TEST(DocumentOnASlowDiskThreads, IsEditedWhileItIsReadOrPlayed) {
    const test::AudioStore store;
    const std::int64_t block = perf::GetAFSBlockSize(), frames = block / static_cast<std::int64_t>(sizeof(float));
    const AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
    for (const bool isPlayed : {false, true}) {
        const boost::intrusive_ptr<test::StuckDisk> disk(new test::StuckDisk(block));
        const auto file = afs::AudioFileSystem::AudioFileOpen(store.Folder() / "slow", 2 * block, 0, disk);
        file->SetFormat(format);
        const auto document = AudioSourceSequence::CreateEmpty(u"", format);
        ASSERT_TRUE(document->ReplaceAudio(AudioSource::Create(file, 0), 0));

        std::thread reader([&] {
            float sample = 0, rest = 1;
            float *const samples[] = {&sample}, *const others[] = {&rest};
            EXPECT_TRUE(isPlayed ? document->GetSpectralAudioData(frames, 1, 1, samples, others)
                                 : document->GetAudioData(frames, 1, 1, samples, false));
            EXPECT_EQ(sample, static_cast<float>(frames));
            EXPECT_EQ(rest, isPlayed ? 0 : 1);
        });
        disk->WaitUntilAsked();
        EXPECT_TRUE(document->RemoveAudio(0, frames, true));
        EXPECT_EQ(document->GetDuration(), frames);
        disk->Answer();
        reader.join();
    }
}

/// A document that reads a file in place, whose second block comes only when the disk is awake.
class SleepingDocumentThreads : public BusyDocumentThreads {
protected:
    SleepingDocumentThreads() {
        const auto file = afs::AudioFileSystem::AudioFileOpen(mStore.Folder() / "asleep", 3 * mBlock, 0, mDisk);
        file->SetFormat(AudioFormat::CreateDefaultAudioFormat(1, 48000));
        mDocument = AudioSourceSequence::CreateEmpty(u"", file->GetFormat());
        EXPECT_TRUE(mDocument->ReplaceAudio(AudioSource::Create(file, 0), 0));
    }
    ~SleepingDocumentThreads() override { mDisk->Answer(); }

    const test::Patience mPatience{std::chrono::milliseconds(200)};
    const std::int64_t mBlock = perf::GetAFSBlockSize();
    const std::int64_t mFrames = mBlock / static_cast<std::int64_t>(sizeof(float));  // in a block
    const boost::intrusive_ptr<test::StuckDisk> mDisk{new test::StuckDisk(mBlock)};
    AudioSourceSequence::Ptr mDocument;
};

TEST_F(SleepingDocumentThreads, AreDrawnAndEditedAtOnceAndOthersGetTheirOverview) {
    const auto channel = mDocument->GetAudioSourceChannel(std::uint64_t{0});
    mDocument->TryRescanPeak(true);
    mDisk->WaitUntilAsked();
    const auto other = test::MakeDocument({test::MakeNoise(100'000)});
    other->TryRescanPeak(true);
    const auto hasOverview = [](const AudioSourceSequence::Ptr& inDocument) {
        const auto channel = inDocument->GetAudioSourceChannel(std::uint64_t{0});
        return test::HasPeaksOf(*channel, test::ReadAll(*inDocument)[0]);
    };
    mStore.PumpUntil([&] { return hasOverview(other); });

    {
        const vidavad::filesupport::NoDisk window(vidavad::filesupport::NoDisk::kMoment);
        std::vector<float> pixels(20);
        EXPECT_TRUE(channel->GetPeakData(static_cast<double>(mFrames) + 10, 10, 10, pixels.data(), 1, false));
        const AudioSourceChannelGroup all{mDocument->ChannelBegin(), mDocument->ChannelEnd()};
        std::int64_t start = mFrames + 1000, end = mFrames + 2000;
        EXPECT_FALSE(mDocument->FindZeroCrossingAdjust(true, 1, start, end, all));
        EXPECT_EQ(start, mFrames + 1000);
        EXPECT_TRUE(CrossfadeUtils::CreateFadesForRippleDelete(mDocument, all, start, end - start, 100).empty());
        EXPECT_TRUE(mDocument->RemoveAudio(start, end, true));
        EXPECT_EQ(mDocument->GetDuration(), 3 * mFrames - 1000);
    }
    mDisk->Answer();
    mStore.PumpUntil([&] { return hasOverview(mDocument); });
}

TEST_F(SleepingDocumentThreads, AreNotAskedForTheirPitchAgainAndAgain) {
    std::atomic<int> scans{0};
    AudioSourceSequence::KeyframeSet pitch;
    const auto show = [&](const AudioSequence::Ptr&) { mDocument->GetPitchProfile(pitch, true); };
    const boost::signals2::scoped_connection connections[] = {
        mDocument->ConnectPitchProfileScanFinished(show),
        mDocument->ConnectPitchProfileScanFinishedToQueue([&](const AudioSequence::Ptr&) { ++scans; })};
    show(mDocument);
    mDisk->WaitUntilAsked();
    const int before = scans;
    mStore.PumpUntil([&] { return scans > before; });
    for (int i = 0; i < 1000; ++i) mStore.Pump(), std::this_thread::yield();
    EXPECT_LT(scans, before + 5);  // on a busy machine the awake drive may count as asleep, too
    const int asleep = scans;
    mDisk->Answer();
    mStore.PumpUntil([&] { return scans > asleep; });
}

TEST_F(SleepingDocumentThreads, TakeOverSettingsAtOnce) {
    AudioSourceSequence::KeyframeSet pitch;
    mDocument->GetPitchProfile(pitch, true);
    mDisk->WaitUntilAsked();
    mDocument->SetPitchCorrectFFTSize(2048, false);

    mDocument->SetSpecEditRange(mFrames, 10'000, 100, 1000);
    std::atomic<bool> isReading{false};
    std::thread player([&] {
        std::vector<float> samples(1000);
        float* const buffers[] = {samples.data()};
        isReading = true;
        mDocument->GetSpectralAudioData(mFrames, 1000, 1, buffers, nullptr);
    });
    while (!isReading) std::this_thread::yield();
    mDocument->SetSpecEditRange(mFrames + 100, 10'000, 100, 1000);
    EXPECT_TRUE(mDocument->RemoveAudio(0, 100, true));
    mDisk->Answer();
    player.join();
}

/// It tries long before it gives up, each time.
TEST_F(BusyDocumentThreads, HaveAnOverviewAroundADamagedPlaceOfTheDisk) {
    static constexpr std::chrono::milliseconds kPatience{100};
    const test::Patience patience(kPatience);
    const std::int64_t block = perf::GetAFSBlockSize();
    struct DamagedDisk final : FileReader {
        explicit DamagedDisk(std::int64_t inPlace) : place(inPlace) {}
        bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) override {
            std::memset(outBytes, 0, static_cast<std::size_t>(inCount));
            if (inPosition > place || inPosition + inCount <= place) return true;
            std::this_thread::sleep_for(3 * kPatience);
            return false;
        }
        const std::int64_t place;
    };
    const auto file = afs::AudioFileSystem::AudioFileOpen(mStore.Folder() / "damaged", 8 * block, 0,
                                                          boost::intrusive_ptr<FileReader>(new DamagedDisk(block)));
    file->SetFormat(AudioFormat::CreateDefaultAudioFormat(1, 48000));
    const auto document = AudioSourceSequence::CreateEmpty(u"", file->GetFormat());
    ASSERT_TRUE(document->ReplaceAudio(AudioSource::Create(file, 0), 0));
    const auto channel = document->GetAudioSourceChannel(std::uint64_t{0});
    mStore.PumpUntil([&] { return channel->CountOutdatedPeakData() < document->GetDuration() / 2; });
}

}  // namespace
