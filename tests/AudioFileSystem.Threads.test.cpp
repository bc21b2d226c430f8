// The audio file system under many threads at once. Run it under the thread sanitizer.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "support/AudioStore.h"
#include "vtbackend/AudioFileSubSystem/CacheManager.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <thread>

using namespace vtb::afs;

namespace {

using Samples = std::vector<float>;

constexpr std::int64_t kFrames = 40000;  // several blocks

AudioFileSystem::FilePtr MakeStereoFile() {
    return AudioFileSystem::AudioFileCreateNormal(48000, zodedezezuriz::CreateStereoChannelLayout());
}

bool Write(VirtualAudioFile& ioFile, std::int64_t inStart, float inValue, std::uint32_t inFlags) {
    Samples left(kFrames, inValue), right(kFrames, -inValue);
    return ioFile.WriteChannels(inStart, kFrames, {left.data(), right.data()}, inFlags, 0);
}

bool Holds(VirtualAudioFile& ioFile, std::int64_t inStart, float inValue) {
    Samples left(kFrames), right(kFrames);
    return ioFile.ReadChannels(inStart, kFrames, {left.data(), right.data()}, 0, 0) &&
           left == Samples(kFrames, inValue) && right == Samples(kFrames, -inValue);
}

template <class Work>
void RunOnThreads(int inCount, Work inWork) {
    std::vector<std::thread> threads;
    for (int i = 0; i < inCount; ++i) threads.emplace_back([=] { inWork(i); });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace

TEST(AudioFileSystemThreads, FilesAreWrittenReadFlushedCopiedAndClosedAtOnce) {
    test::AudioStore store;
    RunOnThreads(6, [](int inThread) {
        for (int round = 1; round <= 6; ++round) {
            const float value = static_cast<float>(inThread * 10 + round) / 100;
            const auto file = MakeStereoFile();
            file->SetIsHighPriorityWrite(inThread % 2 == 0);
            std::uint32_t flags = 0;
            if (round % 3 == 0) flags = kChannelIO_WriteThrough;
            ASSERT_TRUE(Write(*file, 0, value, flags));
            ASSERT_TRUE(Write(*file, 2 * kFrames, value + 0.5f, 0));
            if (round % 2 == 0) file->FlushWrittenDataToDisk();
            const auto copy = AudioFileSystem::AudioFileCreateByCopy(file, 8 * kFrames, 16 * kFrames);
            ASSERT_TRUE(copy);
            ASSERT_TRUE(Holds(*copy, kFrames, value + 0.5f));
            ASSERT_TRUE(Holds(*file, 0, value));
            vidavad::proplist::PropList list;
            file->SerializeOut(list);
            ASSERT_EQ(AudioFileSystem::AudioFileCreateFromSerialized(list), file);
        }
    });
    EXPECT_EQ(AudioFileSystem::GetAudioFileSystemUsedSpaceInK(), 0);
}

TEST(AudioFileSystemThreads, OneFileServesReadersWhileItGrows) {
    test::AudioStore store;
    const auto file = MakeStereoFile();
    ASSERT_TRUE(Write(*file, 0, 0.25f, 0));
    RunOnThreads(5, [file](int inThread) {
        for (int round = 1; round <= 10; ++round) {
            if (inThread == 0) {
                EXPECT_TRUE(Write(*file, round * kFrames, 0.25f, 0));
            } else if (inThread == 1) {
                file->FlushWrittenDataToDisk();
                AudioFileSystem::FindVirtualAudioFileFromFilename(u"another file");
                vidavad::UTF16StringStream page;
                vidavad::debug::WriteDebugMonitorPage("vtb.AudioFileSystem", page);
                AudioFileSystem::GetAudioFileSystemUsedSpaceInK();
            } else {
                const std::int64_t frames = file->GetSampleCount();
                EXPECT_TRUE(Holds(*file, frames - kFrames, 0.25f));
            }
        }
    });
    EXPECT_EQ(file->GetSampleCount(), 11 * kFrames);
}

TEST(AudioFileSystemThreads, AFileEndsWithItsOwnerWhoeverLooksForOthers) {
    test::AudioStore store;
    const std::u16string path = store.Folder() / "take.wav";
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::atomic<bool> isDone{false};
    std::thread seeker([&] {
        while (!isDone) AudioFileSystem::FindVirtualAudioFileFromFilename(u"another file");
    });
    std::vector<std::uintmax_t> sizes;
    for (int round = 0; round < 50; ++round) {
        auto file = AudioFileSystem::AudioFileOpenWave(path, format, false);
        EXPECT_EQ(file->SeekWrite(0, 4, "take", true), 4u);  // as a whole block, which is cut at the end
        file.reset();
        sizes.push_back(std::filesystem::file_size(std::filesystem::path(path)));
    }
    isDone = true;
    seeker.join();
    EXPECT_EQ(sizes, std::vector(sizes.size(), sizes.front()));
    EXPECT_LT(sizes.front(), 1000u);
}

/// More dirty blocks than the pool holds at first: every cache is asked for memory while others write.
TEST(AudioFileSystemThreads, CachesLendEachOtherTheirMemory) {
    test::AudioStore store;
    RunOnThreads(8, [](int inThread) {
        std::vector<AudioFileSystem::FilePtr> files;
        for (int i = 0; i < 6; ++i) {
            files.push_back(MakeStereoFile());
            for (int part = 0; part < 4; ++part) ASSERT_TRUE(Write(*files.back(), part * kFrames, 0.5f, 0));
        }
        for (const auto& file : files) ASSERT_TRUE(Holds(*file, kFrames, 0.5f));
    });
    int blocks = 0, free = 0;
    CacheManager::GetInstance().GetCacheBlockStatsData(blocks, free);
    EXPECT_EQ(blocks, free);
}
