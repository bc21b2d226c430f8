/// Drives that are pulled out, or come back new after the computer slept: what was open there stays dead, but the files
/// are whole.
#include "support/ManualClock.h"
#include "support/MediaStore.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/FileMark.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <random>

using namespace vtb;
using namespace std::chrono_literals;
using test::Bytes;
using test::operator+;

namespace {

constexpr std::size_t kTitleLength = 4;

/// Films that are mono sound, with a title behind it. They are read through the descriptor that their opening got.
void AddFilms(test::FerroScript& ioScript) {
    using namespace ferro;
    const auto getFile = [](void* inSession) { return static_cast<int>(reinterpret_cast<std::intptr_t>(inSession)); };
    const auto getSoundLength = [](int inFile) {
        struct stat status {};
        return ::fstat(inFile, &status) == 0 ? status.st_size - std::int64_t{kTitleLength} : 0;
    };
    const auto read = [=](void* inSession, void* outBytes, std::int64_t inCount, std::int64_t inPosition) {
        const auto count = static_cast<std::size_t>(inCount);
        return ::pread(getFile(inSession), outBytes, count, inPosition) == inCount ? 0 : -1;
    };
    ioScript.answers[kFerroInterfaceCommand_OpenForRead] = [](void*, void* inInterface) {
        auto& film = *static_cast<FerroOpenInterface*>(inInterface);
        const int file = ::open(film.GetFilePathUTF8(), O_RDONLY);
        film.SetFormatFlags(kFormatFlag_RawSamples | kFormatFlag_RawSamplesInRealTime);
        if (file >= 0) film.SetSessionData(reinterpret_cast<void*>(std::intptr_t{file}));
        return file >= 0 ? 0 : -1;
    };
    ioScript.answers[kFerroInterfaceCommand_GetVideoFormat] = [=](void* inSession, void* inInterface) {
        auto& format = *static_cast<FerroFormatInterface*>(inInterface);
        format.SetSampleRate(48000);
        format.SetSampleType(kAudioSampleType_UInt8);
        format.SetChannelCount(1);
        format.SetSampleCount(getSoundLength(getFile(inSession)));
        format.AddMetadataResource(0, kMetadataType_GenericWave, kTitleLength, 1.0);
        return 0;
    };
    ioScript.answers[kFerroInterfaceCommand_ReadSamplesRaw] = [=](void* inSession, void* inInterface) {
        auto& samples = *static_cast<FerroReadSamplesRawInterface*>(inInterface);
        return read(inSession, samples.GetBuffer(), samples.GetByteCount(), samples.GetByteOffset());
    };
    ioScript.answers[kFerroInterfaceCommand_ReadMetadata] = [=](void* inSession, void* inInterface) {
        auto& title = *static_cast<FerroReadMetadataInterface*>(inInterface);
        return read(inSession, title.GetBuffer(), title.GetSize(), getSoundLength(getFile(inSession)));
    };
    ioScript.answers[kFerroInterfaceCommand_ReadVideoFrame] = [=](void* inSession, void*) {
        char pixel = 0;
        return read(inSession, &pixel, 1, 0);
    };
    ioScript.answers[kFerroInterfaceCommand_Close] = [=](void* inSession, void*) {
        return ::close(getFile(inSession));
    };
}

struct AwayDrive : testing::Test {
    test::ManualClock clock;
    test::MediaStore store;
    test::TestDrive drive;
};

/// All that is read of a film lives through the same days, and a plain model tells what must be there.
TEST_F(AwayDrive, GivesEverythingBackThatIsStillTheSameFilm) {
    AddFilms(store.formats.AddScripted("Film"));
    store.host.Initialize(nullptr, {}, {});
    const std::u16string path = drive / "film.scr";
    const std::filesystem::path aside = drive / "aside";
    const Bytes sound{1, 2, 3, 4, 5, 6, 7, 8}, title{'T', 'a', 'k', 'e'}, otherTitle{'B', 'e', 's', 't'};
    for (unsigned seed = 0; seed < 300 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        drive.PlugIn();
        std::filesystem::remove(aside);
        test::WriteFile(path, sound + title);
        FerroFileWrapper film;
        ASSERT_TRUE(store.host.OpenFile(path, film));
        const auto reader = film.GetMediaReader();
        boost::intrusive_ptr<FerroAudioFileSettings> settings;
        film.GetSettings(settings);
        FerroAudioFileSettings::MetadataList items;
        settings->GetMetadata(items);
        VideoFrameContent picture;
        ASSERT_TRUE(reader->ReadVideoFrame(0, &picture));

        bool isOut = false, isOther = false, isTitleKept = false, isSoundOpen = true, arePicturesOpen = true;
        const auto isThere = [&](bool& ioIsOpen) { return ioIsOpen = ioIsOpen || (!isOut && !isOther); };
        std::string story;
        for (int step = 0; step < 30 && !HasFailure(); ++step) {
            const int what = std::uniform_int_distribution(0, 7)(random);
            story += std::to_string(what);
            SCOPED_TRACE(story);
            clock.Advance(1s);
            if (what == 0) {
                drive.PullOut();
                isOut = true;
                isSoundOpen = arePicturesOpen = false;
            } else if (what == 1) {
                drive.PlugIn();
                isOut = false;
            } else if (what == 2 && !isOut) {  // another program lends the name to another film
                isOther = !isOther;
                if (isOther) {
                    std::filesystem::rename(path, aside);
                    test::WriteFile(path, sound + sound + title);
                } else {
                    std::filesystem::rename(aside, path);
                }
            } else if (what == 3 && !isOut && !isOther && isSoundOpen) {  // a title is saved, which makes a new file
                reader->KeepMetadata();
                isTitleKept = true;
                test::WriteFile(aside.u16string(), sound + otherTitle);
                std::filesystem::rename(aside, path);
            } else if (what == 4) {
                EXPECT_EQ(reader->ReadVideoFrame(0, &picture), isThere(arePicturesOpen));
            } else if (what == 5) {
                Bytes read(title.size());
                EXPECT_EQ(items.front()->ReadBytes(0, 4, read.data()), isTitleKept || isThere(isSoundOpen));
                EXPECT_EQ(read, isTitleKept || isSoundOpen ? title : Bytes(title.size()));
            } else {
                Bytes read(sound.size());
                EXPECT_EQ(reader->ReadRawSampleBytes(0, 8, read.data()), isThere(isSoundOpen));
                EXPECT_EQ(read, isSoundOpen ? sound : Bytes(sound.size()));
            }
        }
    }
}

TEST_F(AwayDrive, GivesNoOtherAudioOfTheSameLengthForThatOfADocument) {
    const auto makeTake = [](std::uint8_t inSample) {
        return test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", Bytes(1000, inSample)));
    };
    const std::u16string path = drive / "take.wav";
    test::WriteFile(path, makeTake(200));
    FerroFileWrapper take;
    ASSERT_TRUE(store.host.OpenFile(path, take));
    drive.PullOut();
    drive.PlugIn();
    std::filesystem::rename(path, std::filesystem::path(drive / "aside"));
    do {
        std::filesystem::remove(path);
        test::WriteFile(path, makeTake(100));
    } while (afs::FileMark::Of(path).Fits(afs::FileMark::Of(drive / "aside")));  // made in the same moment
    std::uint8_t sample = 0;
    EXPECT_FALSE(take.GetMediaReader()->ReadRawSampleBytes(0, 1, &sample));
    std::filesystem::rename(std::filesystem::path(drive / "aside"), path);
    clock.Advance(1s);
    EXPECT_TRUE(take.GetMediaReader()->ReadRawSampleBytes(0, 1, &sample));
    EXPECT_EQ(sample, 200);
}

/// Chunks may lie elsewhere then, and what stands at the old places could be anything.
TEST_F(AwayDrive, GivesNoMetadataOfAFileThatWasWrittenIntoMeanwhile) {
    AddFilms(store.formats.AddScripted("Film"));
    store.host.Initialize(nullptr, {}, {});
    const std::u16string path = drive / "film.scr";
    const Bytes sound{1, 2, 3, 4}, title{'T', 'a', 'k', 'e'}, otherTitle{'B', 'e', 's', 't'};
    test::WriteFile(path, sound + title);
    FerroFileWrapper film;
    ASSERT_TRUE(store.host.OpenFile(path, film));
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    film.GetSettings(settings);
    FerroAudioFileSettings::MetadataList items;
    settings->GetMetadata(items);
    drive.PullOut();
    drive.PlugIn();
    test::WriteFile(path, sound + otherTitle);
    std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + 1h);
    Bytes read(4);
    EXPECT_FALSE(items.front()->ReadBytes(0, 4, read.data()));
    EXPECT_TRUE(film.GetMediaReader()->ReadRawSampleBytes(0, 4, read.data()));
    EXPECT_EQ(read, sound);
}

TEST_F(AwayDrive, LeavesNoOverviewFlat) {
    constexpr std::int64_t kFrames = 100'000;
    const std::u16string path = drive / "take.wav";
    test::WriteFile(
        path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 8) + test::MakeChunk("data", Bytes(kFrames, 200))));
    auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_UInt8);
    const auto file = afs::AudioFileSystem::AudioFileOpenWave(path, format, true);
    drive.PullOut();
    const auto document = AudioSourceSequence::Create(u"", file, u"");
    const auto getPeak = [&] {
        float peaks[2] = {};
        document->GetAudioSourceChannel(std::uint64_t{0})->GetPeakData(kFrames / 2, 1000, 1, peaks, 1, false);
        return peaks[0];
    };
    store.store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    EXPECT_EQ(getPeak(), 0);
    drive.PlugIn();
    store.store.PumpUntil([&] {
        clock.Advance(100ms);
        return getPeak() > 0.5f;
    });
}

TEST_F(AwayDrive, EndsNoOpening) {
    AddFilms(store.formats.AddScripted("Film"));
    store.host.Initialize(nullptr, {}, {});
    test::WriteFile(drive / "film.scr", Bytes(1'000'000, 200));
    FerroFileWrapper film;
    ASSERT_TRUE(store.host.OpenFile(drive / "film.scr", film));
    const boost::intrusive_ptr<ConformOperation> opening(new ConformOperation(u"", u"", film.GetMediaReader()));
    int calls = 0;
    opening->ConnectToProgressChangedSignal([&](float, bool) {
        if (calls++) return;
        drive.PullOut();
        drive.PlugIn();
    });
    opening->ProcessStart(true);
    EXPECT_GT(calls, 1);
    EXPECT_EQ(opening->GetOperationStatus(), AsyncOperation::Completed);
}

}  // namespace
