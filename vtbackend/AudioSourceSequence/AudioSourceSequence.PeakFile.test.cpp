#include "support/Documents.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"

#include <gtest/gtest.h>

#include <sys/resource.h>

#include <filesystem>

using namespace vtb;
using test::Bytes;
using test::operator+;

namespace {

constexpr std::int64_t kDuration = 256000;  // the shortest that is saved
constexpr std::size_t kHeaderBytes = 20;

/// A stereo WAVE file, which documents open in place.
class PeakFiles : public testing::Test {
protected:
    PeakFiles() { WriteWave(kDuration); }

    void WriteWave(std::int64_t inFrames) {
        Bytes data(static_cast<std::size_t>(inFrames) * 4);
        unsigned seed = 1;
        for (auto& byte : data) byte = static_cast<std::uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
        test::WriteFile(mAudio, test::MakeWave(test::MakeFormatChunk(1, 2, 48000, 16) + test::MakeChunk("data", data)));
    }
    AudioSourceSequence::Ptr Open() const {
        zodedezezuriz::AudioFormat format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
        format.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
        return AudioSourceSequence::Create(u"", afs::AudioFileSystem::AudioFileOpenWave(mAudio, format, true), u"");
    }
    AudioSourceSequence::Ptr OpenAndScan() {
        const auto document = Open();
        mStore.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
        return document;
    }
    static void ExpectWholeOverview(const AudioSourceSequence& inDocument) {
        const test::Channels audio = test::ReadAll(inDocument);
        for (std::uint64_t i = 0; i < audio.size(); ++i)
            EXPECT_TRUE(test::HasPeaksOf(*inDocument.GetAudioSourceChannel(i), audio[i]));
    }
    void SetAge(const std::u16string& inPath, int inSeconds) const {
        const auto now = std::filesystem::last_write_time(std::filesystem::path(mAudio));
        std::filesystem::last_write_time(std::filesystem::path(inPath), now - std::chrono::seconds(inSeconds));
    }

    test::DocumentStore mStore;
    const std::u16string mAudio = mStore.Folder() / "Take 1.wav";
    const std::u16string mPeaks = mStore.Folder() / "Take 1.pkf";
};

TEST_F(PeakFiles, ShowTheWaveformAtOnce) {
    EXPECT_EQ(AudioSourceSequence::GetPeakFilename(mAudio), mPeaks);
    EXPECT_TRUE(OpenAndScan()->SavePeakFile(u""));
    EXPECT_TRUE(std::filesystem::exists(mPeaks));

    const auto document = Open();
    EXPECT_TRUE(document->PeakFileExists(u""));
    EXPECT_FALSE(document->PeakFileExists(mStore.Folder() / "Take 2.wav"));
    EXPECT_FALSE(document->IsGeneratingPeaks());
    ExpectWholeOverview(*document);
}

TEST_F(PeakFiles, AreNotWrittenForShortOrNamelessAudio) {
    WriteWave(kDuration - 1);
    EXPECT_TRUE(OpenAndScan()->SavePeakFile(mAudio));
    EXPECT_FALSE(std::filesystem::exists(mPeaks));

    const auto untitled = test::MakeDocument({test::Samples(kDuration)});
    EXPECT_FALSE(untitled->SavePeakFile(u""));  // "Document" names no folder
    EXPECT_FALSE(untitled->SavePeakFile(mStore.Folder() / "missing/Take 1.wav"));
}

TEST_F(PeakFiles, OfOtherProgramsAreOutdatedWhenTheAudioIsNewer) {
    OpenAndScan()->SavePeakFile(u"");
    SetAge(mPeaks, 1);  // recorded when the clock was ahead
    EXPECT_FALSE(Open()->IsGeneratingPeaks());
    std::filesystem::resize_file(mPeaks, std::filesystem::file_size(mPeaks) - 20);
    for (const auto& [age, isRead] : {std::pair{0, true}, {1, false}, {-1, true}}) {
        SetAge(mPeaks, age);
        EXPECT_EQ(Open()->IsGeneratingPeaks(), !isRead) << age << " seconds older than the audio";
    }
}

TEST_F(PeakFiles, BelongToOneVersionOfARecording) {
    const std::u16string yesterday = mStore.Folder() / "yesterday.wav";
    std::filesystem::copy_file(mAudio, yesterday);
    SetAge(yesterday, 86400);
    OpenAndScan()->SavePeakFile(u"");
    EXPECT_FALSE(Open()->IsGeneratingPeaks());
    std::filesystem::rename(yesterday, mAudio);  // of equal length, and older than the overview
    EXPECT_TRUE(Open()->IsGeneratingPeaks());

    // Other programs don't say to which one theirs belongs.
    const auto document = OpenAndScan();
    document->SavePeakFile(u"");
    std::filesystem::resize_file(mPeaks, std::filesystem::file_size(mPeaks) - 20);
    EXPECT_FALSE(Open()->IsGeneratingPeaks());
}

TEST_F(PeakFiles, OfAnUnfinishedScanAreScannedAgain) {
    pk::PeakThreadQueue::Terminate();  // the scan waits
    EXPECT_TRUE(Open()->SavePeakFile(u""));
    pk::PeakThreadQueue::Initialize();
    const auto document = Open();
    EXPECT_TRUE(document->IsGeneratingPeaks());
    mStore.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    ExpectWholeOverview(*document);
}

TEST_F(PeakFiles, OfAudioThatWasReplacedMeanwhileAreScannedAgain) {
    const auto document = OpenAndScan();
    pk::PeakThreadQueue::Terminate();  // the scan waits
    document->ReplaceAudio(AudioSource::Create(test::MakeAudioFile({test::MakeNoise(1000)}), 0), 500);
    EXPECT_TRUE(document->SavePeakFile(u""));
    EXPECT_TRUE(Open()->IsGeneratingPeaks());
    pk::PeakThreadQueue::Initialize();
    mStore.PumpUntil([&] { return !pk::PeakThreadQueue::IsPending(document.get()); });
}

TEST_F(PeakFiles, DamagedAnywhereAreRefusedOrStillFit) {
    OpenAndScan()->SavePeakFile(u"");
    const Bytes sound = test::ReadFile(mPeaks);
    const auto getMemory = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    [[maybe_unused]] const long memory = getMemory();
    const auto expectUsable = [&](const Bytes& inBytes, const std::string& inDamage) {
        test::WriteFile(mPeaks, inBytes);
        const auto document = Open();
        mStore.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
        for (std::uint64_t i = 0; i < 2; ++i)
            EXPECT_EQ(document->GetAudioSourceChannel(i)->GetPeakChannel()->GetDuration(), kDuration) << inDamage;
    };
    // Each byte of the headers, and a few of the many peaks.
    const std::size_t secondChannel = kHeaderBytes + (sound.size() - kHeaderBytes) / 2;
    for (std::size_t i = 0; i < sound.size(); i += i % secondChannel < 40 ? 1 : 2003) {
        for (const std::uint8_t damage : {0x01, 0x80, 0xff}) {
            Bytes damaged = sound;
            damaged[i] ^= damage;
            expectUsable(damaged, "byte " + std::to_string(i));
        }
    }
    for (std::size_t size = 0; size < sound.size(); size += size < 40 ? 1 : 4999)
        expectUsable(Bytes(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(size)),
                     "cut to " + std::to_string(size));
#ifndef __SANITIZE_ADDRESS__                     // which keeps what is freed for a while
    EXPECT_LT(getMemory() - memory, 64 * 1024);  // kilobytes
#endif
}

}  // namespace
