// A file that is edited, undone and saved over while the document still reads it, with cancelled saves and full disks
// on the way: it is always the whole file of the last save, and the document and its undo steps keep their audio.
#include "support/Disk.h"
#include "support/FullDisk.h"
#include "support/ManualClock.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/files/CopyFileOnDiskOperation.h"
#include "vtbackend/AsyncOperations/files/InjectXmpOperation.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/SaveMark.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <random>
#include <string>

using namespace vtb;
using test::operator+;
using vidavad::filesupport::File;

namespace {

class SavingSession {
public:
    explicit SavingSession(unsigned inSeed) : mRandom(inSeed) {
        test::Bytes samples;
        for (std::int64_t i = Draw(1, 300000); i > 0; --i) test::Append(samples, mRandom() >> 8, 2);
        mFile = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples));
        test::WriteFile(mPath, mFile);
        Open();
    }

    void Run(int inSteps) {
        for (int step = 0; step < inSteps && !testing::Test::HasFailure(); ++step) {
            SCOPED_TRACE(testing::Message() << "step " << step);
            switch (Draw(0, 7)) {
                case 0:
                    Open();
                    break;
                case 1:
                    Undo();
                    break;
                case 2:
                case 3:
                    Save();
                    break;
                default:
                    Edit();
            }
            EXPECT_TRUE(test::ReadAll(*mTake.document)[0] == mAudio);
            mStore.store.Pump();
        }
    }

private:
    struct Step {
        AudioSelection selection;
        test::Samples audio;
    };

    std::int64_t Draw(std::int64_t inFirst, std::int64_t inLast) {
        return std::uniform_int_distribution(inFirst, inLast)(mRandom);
    }

    void Open() {
        mSteps.clear();
        mTake = test::Open(mStore.host, mPath, Draw(0, 3) > 0);
        mAudio = test::ReadAll(*mTake.document)[0];
    }

    void Edit() {
        const auto length = static_cast<std::int64_t>(mAudio.size());
        const std::int64_t start = Draw(0, length - 1), end = Draw(start + 1, std::min(length, start + 50000)),
                           target = Draw(0, length);
        AudioSelection all, part;
        mTake.document->CopyAllBlocksInTimeRange(all, 0, length);
        mSteps.push_back({all, mAudio});
        if (end - start < length && Draw(0, 1) == 0) {
            mTake.document->RemoveAudio(start, end, true);
            mAudio.erase(mAudio.begin() + start, mAudio.begin() + end);
        } else if (Draw(0, 1) == 0) {
            mTake.document->AddSilence(target, target + end - start, false);
            mAudio.insert(mAudio.begin() + target, static_cast<std::size_t>(end - start), 0.0f);
        } else {
            const test::Samples copy(mAudio.begin() + start, mAudio.begin() + end);
            mTake.document->CopyAllBlocksInTimeRange(part, start, end);
            SetStartOffsetOfSelection(part, target);
            mTake.document->AddAudio(part, false);
            mAudio.insert(mAudio.begin() + target, copy.begin(), copy.end());
        }
    }

    void Undo() {
        if (mSteps.empty()) return;
        const Step step = mSteps[static_cast<std::size_t>(Draw(0, std::ssize(mSteps) - 1))];
        mTake.document->ReplaceAudio(0, mTake.document->GetDuration(), step.selection);
        mAudio = step.audio;
    }

    void Save() {
        const test::ExportPtr save = test::MakeSave(mStore.host, mTake, mPath, true);
        const test::ProgressWatch watch(*save, Draw(0, 1) == 0 ? static_cast<int>(Draw(0, 12)) : -1);
        {
            std::optional<test::FullDisk> disk;
            if (Draw(0, 2) == 0) disk.emplace(Draw(0, 700000));
            save->ProcessStart(true);
        }
        if (save->DidSaveComplete()) {
            mFile = test::ReadFile(mPath);
            EXPECT_TRUE(test::ReadAll(*test::Open(mStore.host, mPath).document)[0] == mAudio);
        } else {
            EXPECT_TRUE(test::ReadFile(mPath) == mFile);
        }
        for (const std::string& name : mStore.ListFiles())
            EXPECT_TRUE(name == "take.wav" || name == "take.pkf") << name;
    }

    test::MediaStore mStore;
    const std::u16string mPath = mStore / "take.wav";
    std::mt19937 mRandom;
    test::OpenedMedia mTake;
    test::Samples mAudio;  // of the document
    std::vector<Step> mSteps;
    test::Bytes mFile;
};

TEST(Saving, LosesNothingHoweverItEnds) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        SCOPED_TRACE(testing::Message() << "session " << seed);
        SavingSession(seed).Run(25);
    }
}

/// Between its last look at the old file and the new one's place.
struct OpenerMeanwhile : test::Disk {
    explicit OpenerMeanwhile(std::function<void()> inOpen) : open(std::move(inOpen)) { Set(this); }
    ~OpenerMeanwhile() override { Set(nullptr); }
    int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) override {
        constexpr std::chrono::milliseconds kLongEnough{100};                  // for who doesn't wait
        const bool isInPlace = std::string_view(inTo).ends_with("/take.wav");  // not one of a plug-in's own
        if (isInPlace && !opening.valid()) opening = std::async(std::launch::async, open);
        if (isInPlace) opening.wait_for(kLongEnough);
        return Disk::Rename(inFrom, inTo, inIfTaken);
    }
    const std::function<void()> open;
    std::future<void> opening;
};

test::Bytes MakeTake() {
    return test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", test::Bytes(200000, 7)));
}

TEST(SavingThreads, WhoeverLooksIntoTheFileMeanwhileFindsTheNewOne) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeTake());
    const test::OpenedMedia take = test::Open(store.host, path);
    take.document->RemoveAudio(0, 1000, true);
    FerroFileWrapper found;
    {
        OpenerMeanwhile disk([&] {
            FerroReaderOpenOptions options{.evenWhileSaved = true};
            store.host.OpenFileWithOptions(path, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), found,
                                           options);
        });
        EXPECT_TRUE(test::Save(store.host, take, path)->DidSaveComplete());
        disk.opening.get();
    }
    EXPECT_EQ(found.GetMediaReader()->GetSampleCount(), take.document->GetDuration());
}

/// Under another name, too. He would have the old audio before him, and the file would count as in use.
TEST(Saving, WhoeverSavesAndClosesAndOpensTheFileAgainAtOnceIsToldToWait) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav", link = store / "link.wav";
    test::WriteFile(path, MakeTake());
    std::filesystem::create_symlink("take.wav", link);
    test::OpenedMedia take = test::Open(store.host, path, /*inInPlace*/ true);
    take.document->RemoveAudio(0, 1000, true);
    const std::int64_t length = take.document->GetDuration();
    const test::ExportPtr save = test::MakeSave(store.host, take, path);
    take = {};
    const auto expectRefusal = [&] {
        for (const std::u16string& name : {path, link}) {
            FerroFileWrapper file;
            EXPECT_FALSE(store.host.OpenFile(name, file));
            EXPECT_NE(file.GetErrorInfo().GetErrorText().find(u"is being saved"), std::u16string::npos);
        }
    };
    expectRefusal();
    save->ConnectToProgressChangedSignal([&](float, bool) { expectRefusal(); });
    save->ProcessStart(true);
    EXPECT_TRUE(save->DidSaveComplete());
    EXPECT_EQ(test::Open(store.host, link).document->GetDuration(), length);

    const File other(store / "other.wav");
    test::WriteFile(other.FullPath(), MakeTake());
    const AsyncOperation::Ptr copy(new CopyFileOnDiskOperation(u"", u"", other, File(path)));
    expectRefusal();
    copy->ProcessStart(true);
    EXPECT_EQ(test::Open(store.host, link).document->GetDuration(), length + 1000);

    const boost::intrusive_ptr metadata(new XmpMetadata);
    metadata->SetAudioTitle(u"One");
    const AsyncOperation::Ptr title(new InjectXmpOperation(u"", u"", path, metadata, 0));
    expectRefusal();
    title->ProcessStart(true);
    EXPECT_EQ(test::ReadTitle(path), u"One");
    test::Open(store.host, link);
}

/// Falls asleep once, in one of the calls that write "take.wav".
struct SleepyDisk : test::Disk {
    explicit SleepyDisk(int inCalls) : calls(inCalls) { Set(this); }
    ~SleepyDisk() override { Set(nullptr); }
    ssize_t Write(int inDescriptor, const void* inBytes, std::size_t inCount, off_t inPosition) override {
        Sleep(GetPath(inDescriptor));
        return Disk::Write(inDescriptor, inBytes, inCount, inPosition);
    }
    int Sync(int inDescriptor) override {
        Sleep(GetPath(inDescriptor));
        return Disk::Sync(inDescriptor);
    }
    int Rename(const char* inFrom, const char* inTo, IfTaken inIfTaken) override {
        if (std::string_view(inTo).ends_with("/take.wav")) isReplacing = true;
        Sleep(inFrom);
        return Disk::Rename(inFrom, inTo, inIfTaken);
    }
    static std::filesystem::path GetPath(int inDescriptor) {
        return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(inDescriptor));
    }
    void Sleep(const std::filesystem::path& inFile) {
        if (!inFile.filename().string().starts_with("~$take") || calls-- != 0) return;
        isAsleep = true;
        awake.PassThrough(-1);
    }
    std::atomic<int> calls;
    std::atomic<bool> isAsleep{false}, isReplacing{false};
    vidavad::threads::Gate awake{false};
};

/// Somebody saves into a network folder that hangs, cancels that, and saves elsewhere. Once the new file is on its way
/// into the old one's place nobody knows what comes of it, so nobody is told that all stays as it was.
TEST(SavingThreads, GoesOnElsewhereWhenADriveSleepsAndNothingIsReplacedWhenItWakes) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav", other = store / "other.wav";
    const test::Bytes old =
        test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", test::Bytes(2000, 7)));
    AsyncQueueManager::Initialize(1);
    int moments = 0;
    for (bool hasSlept = true; hasSlept; ++moments) {
        SCOPED_TRACE(moments);
        test::WriteFile(path, old);
        test::WriteFile(other, old);
        const test::OpenedMedia take = test::Open(store.host, path), copy = test::Open(store.host, other);
        take.document->RemoveAudio(0, 100, true);
        copy.document->RemoveAudio(0, 100, true);
        const AsyncOperation::Ptr save = test::MakeSave(store.host, take, path),
                                  next = test::MakeSave(store.host, copy, other);
        const auto hasEnded = [](const AsyncOperation::Ptr& i) {
            return i->GetOperationStatus() > AsyncOperation::Processing;
        };
        test::ManualClock clock;
        SleepyDisk disk(moments);
        AsyncQueueManager::Queue(save, AsyncQueueManager::IOBound);
        AsyncQueueManager::Queue(next, AsyncQueueManager::IOBound);
        store.store.PumpUntil([&] { return disk.isAsleep || hasEnded(save); });
        hasSlept = disk.isAsleep;
        AsyncQueueManager::Cancel(save);
        clock.Advance(afs::Patience::GetLastChance());
        store.store.PumpUntil([&] { return hasEnded(next); });
        EXPECT_EQ(next->GetOperationStatus(), AsyncOperation::Completed);
        const bool isOnItsWay = hasSlept && disk.isReplacing;
        EXPECT_EQ(save->GetOperationStatus(), isOnItsWay ? AsyncOperation::Failed
                                              : hasSlept ? AsyncOperation::Canceled
                                                         : AsyncOperation::Completed);
        EXPECT_EQ(SaveMark::IsOn(File(path)), isOnItsWay);  // else nobody could open the old one
        disk.awake.Open();
        store.store.PumpUntil([&] { return !save->IsShared(); });
        EXPECT_EQ(test::ReadFile(path) == old, !disk.isReplacing);
        EXPECT_EQ(store.ListFiles(), (std::vector<std::string>{"other.wav", "take.wav"}));
    }
    EXPECT_GT(moments, 4);
    AsyncQueueManager::Terminate();
}

TEST(Saving, NoTitleIsWrittenByWhatWasLeftBehind) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, MakeTake());
    const test::Bytes before = test::ReadFile(path);
    XmpMetadata metadata;
    metadata.SetAudioTitle(u"One");
    vidavad::filesupport::ReplacePermit permit;
    permit.Withdraw();
    const vidavad::filesupport::ReplacePermit::Scope scope(permit);
    EXPECT_FALSE(metadata.WriteToFile(path, 0, nullptr));
    EXPECT_TRUE(test::ReadFile(path) == before);
    EXPECT_EQ(store.ListFiles(), std::vector<std::string>{"take.wav"});
}

}  // namespace
