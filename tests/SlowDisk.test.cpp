// Recordings on a disk that takes long to have for good what it was given. A child process records a band, ends takes
// and begins others, and is killed somewhere on its way.
#include "support/SlowDisk.h"
#include "support/ChildProcess.h"
#include "support/Patience.h"
#include "support/TempFolder.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <array>
#include <fstream>
#include <random>

using namespace vtb::afs;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

constexpr std::size_t kTakes = 16;
using Lengths = std::array<std::int64_t, kTakes>;  // in samples

float GetSample(std::size_t inTake, std::int64_t inPosition) {
    return static_cast<float>(inPosition * static_cast<std::int64_t>(kTakes) + static_cast<std::int64_t>(inTake) + 1);
}

/// Notes after each step how much of each take can't be lost any more.
class Band {
public:
    explicit Band(const std::filesystem::path& inFolder) : mFolder(inFolder) {
        vtb::ThreadUtils::Initialize();
        AudioFileSystem::Initialize();
        const std::u16string recovery = (mFolder / "recovery").u16string();
        const bool isAfterKill = AudioFileSystem::DoesFolderHaveValidRecoveryData(recovery);
        AudioFileSystem::SetupTempDirs((mFolder / "audio").u16string(), {}, {}, recovery, isAfterKill);
    }
    ~Band() {
        AudioFileSystem::Terminate();
        vtb::ThreadUtils::Terminate();
    }

    void Record(std::uint32_t inSeed) {
        const test::Patience patience(std::chrono::milliseconds(20));
        test::SlowDisk disk(mFolder / "audio");
        std::mt19937 random(inSeed);
        const std::size_t count = 1 + random() % kTakes;
        std::array<AudioFileSystem::FilePtr, kTakes> takes;
        std::array<bool, kTakes> isOver{};
        std::ofstream notes(mFolder / "notes", std::ios::binary);
        for (Lengths lengths{};;) {
            for (std::size_t i = 0; i < count; ++i) {
                if (!takes[i]) takes[i] = Begin(i, random() % 2 == 0);
                if (isOver[i]) continue;
                Write(*takes[i], i, lengths[i], 1 + random() % 40'000);
                isOver[i] = random() % 8 == 0;
                if (isOver[i]) takes[i]->EndRecording();
            }
            for (std::size_t i = 0; i < count; ++i) takes[i]->FlushWrittenDataToDisk();
            AudioFileSystem::FlushSystemForRecover(nullptr, false);
            notes.seekp(0).write(reinterpret_cast<const char*>(lengths.data()), sizeof(lengths)).flush();
            test::ChildProcess::TellStep();
            if (random() % 4 == 0) disk.EndSyncs();
        }
    }

    void ExpectAllBack() const {
        Lengths lengths{};
        std::ifstream(mFolder / "notes", std::ios::binary)
            .read(reinterpret_cast<char*>(lengths.data()), sizeof(lengths));
        for (std::size_t i = 0; i < kTakes; ++i) {
            if (lengths[i] == 0) continue;
            PropList stored;
            ASSERT_TRUE(vidavad::proplist::utils::LoadPropList(GetNote(i), stored));
            const auto take = AudioFileSystem::AudioFileCreateFromSerialized(stored);
            ASSERT_TRUE(take);
            take->UpdateLengthToMaxAvailable();
            std::vector<float> samples(static_cast<std::size_t>(lengths[i]));
            take->ReadChannels(0, lengths[i], {samples.data()}, 0, 0);
            std::int64_t right = 0;
            while (right < lengths[i] && samples[static_cast<std::size_t>(right)] == GetSample(i, right)) ++right;
            EXPECT_EQ(right, lengths[i]) << "take " << i;
        }
    }

private:
    File GetNote(std::size_t inTake) const { return File((mFolder / (std::to_string(inTake) + ".xml")).u16string()); }

    AudioFileSystem::FilePtr Begin(std::size_t inTake, bool inIntoFile) const {
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const std::filesystem::path path = mFolder / "audio" / (std::to_string(inTake) + ".wav");
        auto take = inIntoFile ? AudioFileSystem::AudioFileOpenWave(path.u16string(), format, false)
                               : AudioFileSystem::AudioFileCreate(format);
        take->SetIsHighPriorityWrite(true);
        take->PrimeStartingBlock();
        PropList stored;
        take->SerializeOut(stored);
        vidavad::proplist::utils::SavePropList(GetNote(inTake), stored);
        return take;
    }
    static void Write(VirtualAudioFile& ioTake, std::size_t inNumber, std::int64_t& ioLength, std::int64_t inCount) {
        std::vector<float> samples(static_cast<std::size_t>(inCount));
        for (std::int64_t i = 0; i < inCount; ++i)
            samples[static_cast<std::size_t>(i)] = GetSample(inNumber, ioLength + i);
        if (ioTake.WriteChannels(ioLength, inCount, {samples.data()}, 0, 0)) ioLength += inCount;
    }

    const std::filesystem::path mFolder;
};

}  // namespace

TEST(SlowDisk, HasAllTakesAfterAKill) {
    if (test::ChildProcess::IsInside()) {
        const std::filesystem::path folder = test::ChildProcess::Argument();
        Band(folder).Record(static_cast<std::uint32_t>(std::stoul(folder.filename().string())));
    }
    const test::TempFolder folder;
    std::mt19937 random(1);
    for (int seed = 1; seed <= 8; ++seed) {
        SCOPED_TRACE(seed);
        const std::filesystem::path own = folder.Path() / std::to_string(seed);
        for (const char* const name : {"audio", "recovery"}) std::filesystem::create_directories(own / name);
        {
            test::ChildProcess child(own.string());
            for (unsigned steps = 1 + random() % 12; steps > 0; --steps) ASSERT_TRUE(child.HearStep());
            child.Kill();
        }
        Band(own).ExpectAllBack();
    }
}
