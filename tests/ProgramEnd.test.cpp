// An editor that records, saves, opens, mixes and scans, all at once, and then ends: in order, or killed on its way.
#include "support/ChildProcess.h"
#include "support/DocumentPlayer.h"
#include "support/MediaStore.h"
#include "support/Patience.h"
#include "support/TestDrive.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/queues/AsyncQueueManager.h"
#include "vtbackend/start/Initializer.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

using namespace vtb;
using test::operator+;
namespace fs = std::filesystem;

namespace {

constexpr std::int64_t kFrames = 1'000'000;
constexpr std::int64_t kCycle = 512, kLongestRecording = 100 * kCycle;

/// The application's objects. It still holds them when it ends the engine.
class Editor {
public:
    explicit Editor(const fs::path& inFolder)
        : mSong(test::Open(FerroHost::Instance(), (inFolder / "song.wav").u16string())) {
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
        mPlayer = NewPlayerFactory::Create(AudioSourceSequence::CreateEmpty(
            u"Recording", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000)));
        ActivePlayerManager::Get().SetActivePlayer(mPlayer);
        mPlayer->Record();

        Start(test::MakeSave(FerroHost::Instance(), mSong, (inFolder / "song.wav").u16string(), true));
        Start(test::MakeOperation(
            FerroHost::Instance(),
            {.document = mSong.document, .settings = mSong.settings, .target = (inFolder / "copy.wav").u16string()}));
        Open((inFolder / "other.wav").u16string());
        MixDown();
        mSong.document->TryRescanPeak(true);
    }

    /// Turns the main loop until so much has been recorded.
    void RunUntil(std::int64_t inRecorded) {
        const test::Channels input(2, test::Samples(kCycle, 0.25f));
        while (mPlayer->GetPosition() < inRecorded) {
            test::RunDevice(kCycle, kCycle, input);
            ThreadUtils::GetUIThreadExecutor()->RunPending();
            test::ChildProcess::TellStep();
        }
    }

private:
    void Start(const AsyncOperation::Ptr& inOperation) {
        mOperations.push_back(inOperation);
        AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    }
    void Open(const std::u16string& inPath) {
        FerroFileWrapper file;
        ASSERT_TRUE(FerroHost::Instance().OpenFile(inPath, file));
        Start(new ConformOperation(u"", u"", file.GetMediaReader()));
    }
    void MixDown() {
        const auto session = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
        const auto track = AudioClipTrack::Create(session->GetAudioFormat(), u"");
        session->AppendAudioClipTrack(track);
        session->AddAudioSourceSequenceClip(
            AudioSourceSequenceClip::CreateClip(0, kFrames, 0, mSong.document->GetAudioFormat(), mSong.document), track,
            true, true);
        Start(new MultitrackMixdownOperation(u"", u"", session, 0, kFrames, false));
    }

    const test::OpenedMedia mSong;
    std::shared_ptr<zedevirav::Player> mPlayer;
    std::vector<AsyncOperation::Ptr> mOperations;
};

void WorkAndEnd(const fs::path& inFolder) {
    const fs::path temp = inFolder / "temp";
    fs::create_directory(temp);
    test::FormatFolder formats;
    formats.AddWave();
    Initializer engine;
    engine.Initialize();
    FerroHost::Instance().Initialize(nullptr, {}, {});
    afs::AudioFileSystem::SetupTempDirs(temp.u16string(), {}, {}, temp.u16string(), false);
    AsyncQueueManager::Initialize(3);
    {
        Editor editor(inFolder);
        editor.RunUntil(kLongestRecording);
        engine.Terminate();
    }
    FerroHost::Instance().Terminate();
}

TEST(ProgramEndThreads, LeavesOnlyWholeFilesWhateverIsUnderWay) {
    if (test::ChildProcess::IsInside()) return WorkAndEnd(test::ChildProcess::Argument());

    const test::TempFolder folder;
    const fs::path song = folder.Path() / "song.wav", copy = folder.Path() / "copy.wav";
    test::Bytes samples;
    for (std::uint32_t i = 0; i < kFrames; ++i) test::Append(samples, i * 2654435761u >> 8, 2);
    const test::Bytes file = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples));
    for (const fs::path& path : {song, folder.Path() / "other.wav"}) test::WriteFile(path.u16string(), file);
    test::MediaStore store;
    const auto read = [&](const fs::path& inPath) {
        return test::ReadAll(*test::Open(store.host, inPath.u16string()).document);
    };
    const test::Channels audio = read(song);

    EXPECT_TRUE(test::ChildProcess(folder.Path()).Succeeds());
    EXPECT_TRUE(fs::is_empty(folder.Path() / "temp"));
    for (const auto& entry : fs::directory_iterator(folder.Path()))
        EXPECT_FALSE(entry.path().filename().string().starts_with("~")) << entry.path();
    for (const int steps : {0, 1, 3, 10, 30, 90}) {
        EXPECT_TRUE(read(song) == audio);
        EXPECT_TRUE(!fs::exists(copy) || read(copy) == audio);
        test::ChildProcess child(folder.Path());
        for (int i = 0; i < steps; ++i) ASSERT_TRUE(child.HearStep()) << "the program ended by itself";
        child.Kill();
    }
    EXPECT_TRUE(read(song) == audio);
}

/// In a program of its own, which ends at once: the threads that a drive held up may still have to let go of things.
void RunAsProgram(const std::function<void()>& inMain) {
    if (!test::ChildProcess::IsInside()) {
        EXPECT_TRUE(test::ChildProcess({}).Succeeds());
        return;
    }
    inMain();
    std::fflush(nullptr);
    std::_Exit(testing::Test::HasFailure());
}

/// The drive falls asleep as the operation begins.
void EndBesideSleepingDrive(test::TestDrive& ioDrive, const std::u16string& inTempFolder,
                            const std::function<AsyncOperation::Ptr()>& inMake) {
    const test::Patience patience(std::chrono::milliseconds(100));
    test::FormatFolder formats;
    formats.AddWave();
    Initializer engine;
    engine.Initialize();
    FerroHost::Instance().Initialize(nullptr, {}, {});
    afs::AudioFileSystem::SetupTempDirs(inTempFolder, {}, {}, {}, false);
    AsyncQueueManager::Initialize(1);
    {
        const AsyncOperation::Ptr operation = inMake();
        ioDrive.Sleep();
        AsyncQueueManager::Queue(operation, AsyncQueueManager::General);
        while (!ioDrive.IsAsked()) ThreadUtils::GetUIThreadExecutor()->RunPending();
        engine.Terminate();
        ioDrive.Wake();
        while (operation->GetOperationStatus() == AsyncOperation::Processing) std::this_thread::yield();
        // It fails when the drive has slept for too long before the end.
        EXPECT_NE(operation->GetOperationStatus(), AsyncOperation::Completed);
    }
    FerroHost::Instance().Terminate();
}

test::Bytes MakeSilentFile(std::int64_t inFrames) {
    return test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) +
                          test::MakeChunk("data", test::Bytes(static_cast<std::size_t>(2 * inFrames))));
}

void EndDuringExport() {
    test::TestDrive drive;
    const test::TempFolder folder;
    const std::u16string song = drive / "song.wav", target = (folder.Path() / "copy.wav").u16string();
    test::WriteFile(song, MakeSilentFile(kFrames));
    test::WriteFile(target, MakeSilentFile(10));
    EndBesideSleepingDrive(drive, folder.Path().u16string(), [&] {
        const auto opened = test::Open(FerroHost::Instance(), song, true);
        return test::MakeOperation(FerroHost::Instance(),
                                   {.document = opened.document, .settings = opened.settings, .target = target});
    });
    EXPECT_EQ(test::ReadFile(target), MakeSilentFile(10));
}

void EndDuringCopy() {
    test::TestDrive drive;
    const test::TempFolder folder;
    const std::u16string song = (folder.Path() / "song.wav").u16string();
    test::WriteFile(song, MakeSilentFile(20 * kFrames));
    EndBesideSleepingDrive(drive, drive.GetFolder().u16string(), [&] {
        FerroFileWrapper file;
        EXPECT_TRUE(FerroHost::Instance().OpenFile(song, file));
        return new ConformOperation(u"", u"", file.GetMediaReader());
    });
}

TEST(ProgramEndThreads, ComesWhileAnExportReadsFromADriveThatSleeps) {
    RunAsProgram(&EndDuringExport);
}

TEST(ProgramEndThreads, ComesWhileAFileIsCopiedToADriveThatSleeps) {
    RunAsProgram(&EndDuringCopy);
}

}  // namespace
