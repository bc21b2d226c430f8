#include "vtbackend/AudioFileSubSystem/Drive.h"

#include "support/AudioStore.h"
#include "support/Patience.h"
#include "support/TestDrive.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <gtest/gtest.h>

#include <thread>

using namespace vtb::afs;
using zodedezezuriz::AudioFormat;

namespace {

/// Recordings on a drive of their own, beside the temporary folder's.
class DriveThreads : public testing::Test {
protected:
    using FilePtr = AudioFileSystem::FilePtr;
    static constexpr std::int64_t kFrames = 300'000;  // mono: 20 blocks

    static FilePtr Record(const std::u16string& inPath) {
        return AudioFileSystem::AudioFileOpenWave(inPath, AudioFormat::CreateDefaultAudioFormat(1, 48000), false);
    }
    static FilePtr Create() {
        return AudioFileSystem::AudioFileCreate(AudioFormat::CreateDefaultAudioFormat(1, 48000));
    }
    static bool Write(const FilePtr& inFile, std::int64_t inStart = 0, std::int64_t inCount = kFrames) {
        std::vector<float> samples(static_cast<std::size_t>(inCount));
        for (std::int64_t i = 0; i < inCount; ++i) samples[i] = static_cast<float>(inStart + i);
        return inFile->WriteChannels(inStart, inCount, {samples.data()}, 0, 0);
    }
    static std::int64_t CountRight(const FilePtr& inFile, std::int64_t inCount = kFrames) {
        std::vector<float> samples(static_cast<std::size_t>(inCount), -1.0f);
        inFile->ReadChannels(0, inCount, {samples.data()}, 0, 0);
        std::int64_t right = 0;
        for (std::int64_t i = 0; i < inCount; ++i) right += samples[i] == static_cast<float>(i);
        return right;
    }
    static std::int64_t CountRight(const std::u16string& inPath) {
        const auto format = AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const FilePtr file = AudioFileSystem::AudioFileOpenWave(inPath, format, true);
        return file ? CountRight(file) : -1;
    }

    const test::Patience mPatience{std::chrono::milliseconds(200)};
    test::AudioStore mStore;
    test::TestDrive mDrive;
};

TEST_F(DriveThreads, ThatSleepHoldUpNobodyWhoUsesAnother) {
    FilePtr take = Record(mDrive / "take.wav"), other = Create();
    take->SetIsHighPriorityWrite(true);
    ASSERT_TRUE(Write(take) && Write(other));
    mDrive.Sleep();
    CacheManager::GetInstance().SetCacheRequest();
    mDrive.WaitUntilAsked();

    const FilePtr more = Record(mStore.Folder() / "more.wav");
    ASSERT_TRUE(more && Write(more));
    EXPECT_FALSE(AudioFileSystem::FlushSystemForRecover(nullptr, false)) << "the take isn't safe yet";
    EXPECT_EQ(CountRight(other), kFrames);
    other.reset();
    take.reset();  // its end goes on without us
    EXPECT_EQ(CountRight(more), kFrames);

    mDrive.Wake();
    while (!AudioFileSystem::FlushSystemForRecover(nullptr, false)) std::this_thread::yield();
    EXPECT_EQ(CountRight(mDrive / "take.wav"), kFrames);
}

TEST_F(DriveThreads, WithTheFirstTemporaryFolderAreNotWaitedForByWhatIsNew) {
    AudioFileSystem::Terminate();
    AudioFileSystem::Initialize();
    const test::TestVolume volume(mDrive.GetFolder().u16string());
    ASSERT_TRUE(AudioFileSystem::SetupTempDirs(mDrive.GetFolder().u16string(), mStore.TempDir(), {},
                                               mStore.RecoveryDir(), false));
    const FilePtr before = Create();
    ASSERT_TRUE(Write(before));
    mDrive.Sleep();
    CacheManager::GetInstance().SetCacheRequest();
    while (!Drive::OfTempFolder(1)->IsSilent(Drive::kWriting)) std::this_thread::yield();
    const FilePtr after = Create();
    EXPECT_TRUE(Write(after));
    EXPECT_EQ(CountRight(after), kFrames);
    mDrive.Wake();
    EXPECT_EQ(CountRight(before), kFrames);
}

}  // namespace
