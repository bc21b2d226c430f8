// A day at work that nobody has planned: takes are opened, recorded, edited, played, converted, mixed down and saved,
// several things at once, while the device goes on with a thread of its own. The process is killed on its way, again
// and again, and the next one goes on with what is left.
//
// Beside everything lie plain arrays. A failure tells what was done until then. Other days come with another
// GTEST_RANDOM_SEED. Whoever adds a deed writes a function for it and a line into the table of deeds.
#include "support/AudioStore.h"
#include "support/ChildProcess.h"
#include "support/DeviceThread.h"
#include "support/DocumentPlayer.h"
#include "support/MediaStore.h"
#include "support/PlainMixer.h"
#include "support/RandomSession.h"
#include "support/Studio.h"
#include "support/Takes.h"
#include "support/TempFolder.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <list>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

using namespace vtb;
using test::Channels;
using test::Samples;
namespace fs = std::filesystem;

namespace {

constexpr float kNoiseFloor = 1e-8f;         // rendered silence is noise far below any sample
constexpr float k16BitError = 2.0f / 32768;  // with dither
constexpr float kMixingError = 1e-4f;
/// Whoever plays follows an envelope from cycle to cycle, so short ones keep near it.
constexpr std::uint32_t kLongestAutomatedCycle = 100;
constexpr float kAutomationError = 0.05f;
/// After the turn of a loop automated controls glide for a cycle to where they belong. Only missing sound shows there.
constexpr float kGlideError = 1.0f;
constexpr std::uint32_t kFade = 1000;  // of a sound that breaks off: at most so many samples

Channels Cut(const Channels& inAudio, std::int64_t inStart, std::int64_t inCount) {
    Channels part;
    for (const Samples& samples : inAudio) {
        const std::int64_t start = std::min(inStart, std::ssize(samples));
        part.emplace_back(samples.begin() + start, samples.begin() + std::min(start + inCount, std::ssize(samples)));
        part.back().resize(static_cast<std::size_t>(inCount));
    }
    return part;
}

/// What samples of 16 bits can hold of it.
Channels Clip(Channels inAudio) {
    for (Samples& samples : inAudio)
        for (float& sample : samples) sample = std::clamp(sample, -1.0f, 1.0f);
    return inAudio;
}

/// A file, and what it may hold: a save that is under way, or was when the process ended, has replaced it or not.
class SavedFile {
public:
    struct Version {
        fs::path arrays;
        Channels audio;
        bool isWritten;
    };
    using VersionPtr = std::shared_ptr<Version>;
    struct Save {
        VersionPtr version;
        std::vector<VersionPtr> replaced;
    };

    explicit SavedFile(const fs::path& inPath) : path(inPath), mFolder(inPath.string() + " versions") {
        fs::create_directory(mFolder);
        for (const auto& entry : fs::directory_iterator(mFolder))
            mVersions.push_back(std::make_shared<Version>(Version{entry.path(), test::ReadArrays(entry.path()), true}));
    }

    /// What it holds when somebody begins to read it now.
    std::function<bool(const Channels&)> GetCheck() const {
        return [versions = mVersions](const Channels& inAudio) {
            return std::any_of(versions.begin(), versions.end(), [&](const VersionPtr& inVersion) {
                return test::AreNear(inAudio, inVersion->audio, k16BitError);
            });
        };
    }
    Save BeginSave(const Channels& inAudio) {
        Save save{std::make_shared<Version>(
                      Version{mFolder / vidavad::utility::Guid::CreateUnique().AsString(), inAudio, false}),
                  {}};
        std::copy_if(mVersions.begin(), mVersions.end(), std::back_inserter(save.replaced),
                     [](const VersionPtr& inVersion) { return inVersion->isWritten; });
        test::WriteArrays(save.version->arrays, inAudio);
        mVersions.push_back(save.version);
        return save;
    }
    void EndSave(const Save& inSave, bool inIsWritten) {
        inSave.version->isWritten = inIsWritten;
        for (const VersionPtr& version : inIsWritten ? inSave.replaced : std::vector{inSave.version}) {
            fs::remove(version->arrays);
            std::erase(mVersions, version);
        }
    }

    const fs::path path;

private:
    const fs::path mFolder;
    std::vector<VersionPtr> mVersions;
};

class RandomDay : test::Studio {
public:
    /// The first morning of a day is number 0; each one after it follows a crash.
    RandomDay(const fs::path& inFolder, unsigned inSeed, int inMorning);
    ~RandomDay();

    void DoSomething();

private:
    /// It keeps its player, which hears of each edit, as long as it is open.
    struct OpenTake : test::OpenTake {
        explicit OpenTake(test::Take inTake) : test::OpenTake{std::move(inTake)} {}
        const std::shared_ptr<zedevirav::Player> player = NewPlayerFactory::Create(document);
    };
    using TakePtr = std::shared_ptr<OpenTake>;
    struct Session : test::RandomSession {
        using RandomSession::RandomSession;
        const std::shared_ptr<zedevirav::Player> player = NewPlayerFactory::Create(document);
        float GetError() const { return isAutomated ? kAutomationError : kMixingError; }
        bool isAutomated = false;
    };
    struct Deed {
        const char* name;
        int weight;
        void (RandomDay::*act)();
    };
    static const Deed kDeeds[];
    struct Job {
        AsyncOperation::Ptr operation;
        const SavedFile* reads = nullptr;
        const SavedFile* writes = nullptr;
        bool mayFail = false, hasEnded = false;
        boost::signals2::scoped_connection started = {}, finished = {};
    };
    /// What plays or is recorded.
    struct Playback {
        std::shared_ptr<zedevirav::Player> player;
        TakePtr take = {};  // null: the session
        std::int64_t position = 0;
        std::int64_t loopStart = 0, loopEnd = 0;  // the same: none
        bool isBackwards = false;
        bool isRecording = false;
        AudioClipTrack::Ptr track = {};  // of the session, for what is recorded there
        std::int64_t saidBefore = 0;
        bool metFullDisk = false;  // which keeps a recording from going on
        /// An edit while cycles run may be heard in them, or not yet, and a moment may be missing. So many samples
        /// later nothing is left of that.
        std::int64_t disturbed = 0;
    };

    std::int64_t Pick(std::int64_t inBelow) {
        return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
    }
    TakePtr PickTake();
    SavedFile& PickFile();
    template <class... Values>
    void Tell(const Values&... inValues) {
        (mDiary << ... << inValues) << std::flush;
    }

    // Takes
    void AddTake(const TakePtr& inTake);
    void AddTake(test::Take inTake) { AddTake(std::make_shared<OpenTake>(std::move(inTake))); }
    void AddResult(const AudioSelection& inAudio, const std::function<bool(const Channels&)>& inIsRight);
    void Edit();
    void Undo();
    void Close();
    void Check();
    void Note();

    // Work that takes time
    Job& Begin(const AsyncOperation::Ptr& inOperation, const std::function<void()>& inAtStart,
               const std::function<void(bool inHasSucceeded)>& inAtEnd);
    template <class Operation>
    void BeginRendering(const boost::intrusive_ptr<Operation>& inOperation, float inTolerance,
                        const std::function<Channels()>& inGetExpected);
    void Cancel();
    void KeepFromReplacing(const SavedFile& inFile);
    void Open();
    void OpenInPlace();
    void Save();
    void Amplify();
    void Convert();
    void Measure();
    void MixDown();
    void FillDisk();

    // The session
    void OpenSession();
    void ChangeSession();
    void Automate();
    void PutOnTrack();

    // The device
    void Play();
    void PlaySession();
    void Record();
    void RecordInSession();
    void Jump();
    void MoveAnywhere();
    void Stop();
    void PullPlug();
    void Use(Playback inPlayback);
    void Disturb(const TakePtr& inTake);
    Channels GetExpected(std::int64_t inCount) const;
    Channels GetRecorded(const Playback& inPlayback) const;
    void Listen();
    void LetFade();
    void RunDevice();

    std::mt19937 mRandom;
    std::ofstream mDiary;
    const char* mDeed = "";  // what is done just now
    int mTakeCount = 0;
    const test::TestFilter::Installation mEffect{70};  // samples late
    test::Scissors mScissors{mRandom};
    test::Notebook mNotebook{mFolder};
    std::vector<TakePtr> mTakes;
    std::vector<SavedFile> mFiles;
    std::unique_ptr<Session> mSession;
    std::list<Job> mJobs;
    bool mIsDiskFull = false;
    test::DeviceThread mDevice;
    Playback mPlayback;
};

const RandomDay::Deed RandomDay::kDeeds[] = {
    {"edits", 20, &RandomDay::Edit},
    {"takes back", 6, &RandomDay::Undo},
    {"closes", 2, &RandomDay::Close},
    {"looks at", 5, &RandomDay::Check},
    {"notes what is open", 2, &RandomDay::Note},
    {"cancels", 2, &RandomDay::Cancel},
    {"opens", 4, &RandomDay::Open},
    {"opens in place", 4, &RandomDay::OpenInPlace},
    {"saves", 6, &RandomDay::Save},
    {"amplifies", 4, &RandomDay::Amplify},
    {"converts", 2, &RandomDay::Convert},
    {"measures", 2, &RandomDay::Measure},
    {"mixes down", 4, &RandomDay::MixDown},
    {"fills the disk, or makes room", 2, &RandomDay::FillDisk},
    {"opens another session", 1, &RandomDay::OpenSession},
    {"changes the session", 10, &RandomDay::ChangeSession},
    {"automates the session", 1, &RandomDay::Automate},
    {"puts on a track", 2, &RandomDay::PutOnTrack},
    {"plays", 5, &RandomDay::Play},
    {"plays the session", 5, &RandomDay::PlaySession},
    {"records", 3, &RandomDay::Record},
    {"records in the session", 2, &RandomDay::RecordInSession},
    {"jumps", 5, &RandomDay::Jump},
    {"stops", 4, &RandomDay::Stop},
    {"pulls the plug", 1, &RandomDay::PullPlug},
};

RandomDay::RandomDay(const fs::path& inFolder, unsigned inSeed, int inMorning)
    : Studio(inFolder),
      mRandom(inSeed * 100 + static_cast<unsigned>(inMorning)),
      mDiary(inFolder / "diary", std::ios::app),
      mSession(std::make_unique<Session>(mRandom())) {
    Tell("\nMorning ", inMorning);
    for (test::Take& take : mNotebook.Read()) {
        AddTake(std::move(take));
        SCOPED_TRACE("take " + std::to_string(mTakeCount) + ", after the crash");
        test::ExpectSame(test::ReadAll(*mTakes.back()->document), mTakes.back()->audio);
    }
    const Channels noise{test::MakeNoise(30000, mRandom()), test::MakeNoise(30000, mRandom())};
    if (mTakes.empty()) AddTake({test::MakeDocument(noise), noise});
    for (const char* const name : {"one.wav", "two.wav"}) {
        SavedFile& file = mFiles.emplace_back(mFolder / "files" / name);
        if (inMorning > 0) {
            const auto document = test::Open(FerroHost::Instance(), file.path.u16string()).document;
            EXPECT_TRUE(file.GetCheck()(test::ReadAll(*document))) << name << " holds no version whole";
            continue;
        }
        const test::OpenedMedia media{mTakes[0]->document, new FerroAudioFileSettings};
        media.settings->SetAudioFormat(media.document->GetAudioFormat());
        const SavedFile::Save save = file.BeginSave(noise);
        file.EndSave(save, test::Save(FerroHost::Instance(), media, file.path.u16string())->DidSaveComplete());
    }
}

/// Whatever still runs is left alone.
RandomDay::~RandomDay() {
    Tell("\nEvening\n");
    mJobs.clear();
    mDevice.Finish();
}

void RandomDay::DoSomething() {
    int weights = 0;
    for (const Deed& deed : kDeeds) weights += deed.weight;
    std::int64_t picked = Pick(weights);
    const Deed* deed = kDeeds;
    while (picked >= deed->weight) picked -= deed++->weight;
    mDeed = deed->name;
    Tell("\n", mDeed);
    {
        SCOPED_TRACE(mDeed);
        (this->*deed->act)();
        Listen();
    }
    RunDevice();
    ThreadUtils::FlushUIThreadExecutor();
    std::erase_if(mJobs, [](const Job& inJob) { return inJob.hasEnded; });
}

// ---- Takes

RandomDay::TakePtr RandomDay::PickTake() {
    const TakePtr take = mTakes[static_cast<std::size_t>(Pick(std::ssize(mTakes)))];
    Tell(" ", vidavad::utility::UTF16to8(take->document->GetName()));
    return take;
}

SavedFile& RandomDay::PickFile() {
    SavedFile& file = mFiles[static_cast<std::size_t>(Pick(std::ssize(mFiles)))];
    Tell(" ", file.path.filename().string());
    return file;
}

void RandomDay::AddTake(const TakePtr& inTake) {
    constexpr std::size_t kMostTakes = 6;
    if (mTakes.size() == kMostTakes) Close();
    inTake->document->SetName(u"take " + vidavad::utility::UTF8to16(std::to_string(++mTakeCount)));
    Tell(" -> take ", mTakeCount);
    mTakes.push_back(inTake);
}

void RandomDay::AddResult(const AudioSelection& inAudio, const std::function<bool(const Channels&)>& inIsRight) {
    const auto document = AudioSourceSequence::Create(u"Result", inAudio, zodedezezuriz::kAudioSampleType_Float32);
    const Channels audio = test::ReadAll(*document);
    EXPECT_TRUE(inIsRight(audio));
    AddTake({document, audio});
}

void RandomDay::Edit() {
    constexpr std::int64_t kLongest = 200000;
    const TakePtr take = PickTake();
    Disturb(take);
    take->KeepStep();
    mScissors.Edit(*take);
    if (take->GetLength() > kLongest) take->Undo();
}

void RandomDay::Undo() {
    const TakePtr take = PickTake();
    Disturb(take);
    take->Undo();
}

void RandomDay::Close() {
    if (mTakes.size() > 1) std::erase(mTakes, PickTake());
}

void RandomDay::Check() {
    const TakePtr take = PickTake();
    const Channels audio = test::ReadAll(*take->document);
    test::ExpectSame(audio, take->audio);
    if (take->document->IsGeneratingPeaks()) return;
    for (std::uint64_t i = 0; i < 2; ++i)
        EXPECT_TRUE(test::HasPeaksOf(*take->document->GetAudioSourceChannel(i), audio[i]));
}

void RandomDay::Note() {
    std::vector<test::Take> takes;
    for (const TakePtr& take : mTakes) {
        Tell(" ", vidavad::utility::UTF16to8(take->document->GetName()));
        takes.push_back(*take);
    }
    mNotebook.Write(takes);
}

// ---- Work that takes time

RandomDay::Job& RandomDay::Begin(const AsyncOperation::Ptr& inOperation, const std::function<void()>& inAtStart,
                                 const std::function<void(bool)>& inAtEnd) {
    Job& job = mJobs.emplace_back(Job{.operation = inOperation, .mayFail = mIsDiskFull});
    job.started = inOperation->ConnectToProcessingStartedSignal([=](const AsyncOperation::Ptr&) { inAtStart(); }, 0);
    job.finished = inOperation->ConnectToProcessingFinishedSignal(
        [=, this, &job, deed = mDeed](const AsyncOperation::Ptr& inEnded) {
            const bool hasSucceeded = inEnded->GetOperationStatus() == AsyncOperation::Completed;
            SCOPED_TRACE(deed);
            Tell("\n    ", deed, ": ", hasSucceeded ? "done" : "not done");
            EXPECT_TRUE(hasSucceeded || job.mayFail)
                << vidavad::utility::UTF16to8(inEnded->GetOperationError().GetErrorText());
            inAtEnd(hasSucceeded);
            job.hasEnded = true;
        },
        0);
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    return job;
}

/// The result becomes a take.
template <class Operation>
void RandomDay::BeginRendering(const boost::intrusive_ptr<Operation>& inOperation, float inTolerance,
                               const std::function<Channels()>& inGetExpected) {
    const auto expected = std::make_shared<Channels>();
    Begin(
        inOperation, [=] { *expected = inGetExpected(); },
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded || expected->empty()) return;
            inOperation->GetAudioData(audio);
            AddResult(audio, [=](const Channels& inAudio) { return test::AreNear(inAudio, *expected, inTolerance); });
        });
}

void RandomDay::Cancel() {
    if (mJobs.empty()) return;
    Job& job = *std::next(mJobs.begin(), Pick(std::ssize(mJobs)));
    job.mayFail = true;
    AsyncQueueManager::Cancel(job.operation);
}

/// No save replaces a file while somebody reads it.
void RandomDay::KeepFromReplacing(const SavedFile& inFile) {
    for (Job& job : mJobs) job.mayFail |= job.writes == &inFile;
}

void RandomDay::Open() {
    SavedFile& file = PickFile();
    KeepFromReplacing(file);
    const auto isRight = file.GetCheck();
    FerroFileWrapper media;
    ASSERT_TRUE(FerroHost::Instance().OpenFile(file.path.u16string(), media));
    const boost::intrusive_ptr<ConformOperation> copy(new ConformOperation(u"", u"", media.GetMediaReader()));
    Job& job = Begin(
        copy, [] {},
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded) return;
            copy->GetAudioData(audio);
            AddResult(audio, isRight);
        });
    job.reads = &file;
}

void RandomDay::OpenInPlace() {
    SavedFile& file = PickFile();
    KeepFromReplacing(file);
    const auto isRight = file.GetCheck();
    const auto document = test::Open(FerroHost::Instance(), file.path.u16string(), true).document;
    const Channels audio = test::ReadAll(*document);
    EXPECT_TRUE(isRight(audio));
    AddTake({document, audio});
}

void RandomDay::Save() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    SavedFile& file = PickFile();
    const test::OpenedMedia media{take->document, new FerroAudioFileSettings};
    const bool isSmall = Pick(2) == 0;
    zodedezezuriz::AudioFormat format = take->document->GetAudioFormat();
    format.SetSampleType(isSmall ? zodedezezuriz::kAudioSampleType_Int16 : zodedezezuriz::kAudioSampleType_Float32);
    media.settings->SetAudioFormat(format);
    const test::ExportPtr operation = test::MakeSave(FerroHost::Instance(), media, file.path.u16string(), Pick(2) == 0);
    const auto save = std::make_shared<SavedFile::Save>();
    Job& job = Begin(
        operation, [=, &file] { *save = file.BeginSave(isSmall ? Clip(take->audio) : take->audio); },
        [=, &file](bool) {
            if (save->version) file.EndSave(*save, operation->DidSaveComplete());
        });
    job.writes = &file;
    job.mayFail |= std::any_of(mJobs.begin(), mJobs.end(), [&](const Job& inJob) { return inJob.reads == &file; });
}

void RandomDay::Amplify() {
    constexpr float kGain = 0.5f;
    const TakePtr take = PickTake();
    const std::int64_t length = take->GetLength(), start = Pick(length + 1), count = Pick(length - start + 1);
    if (count == 0) return;
    const test::TestFilter::Ptr effect(new test::TestFilter(70));
    effect->SetParameter(0, kGain);
    const AudioSourceChannelGroup channels{take->document->ChannelBegin(), take->document->ChannelEnd()};
    BeginRendering(boost::intrusive_ptr<AudioFilterRenderOperation>(
                       new AudioFilterRenderOperation(effect, u"", u"", take->document, channels, start, count)),
                   kNoiseFloor, [=] {
                       const std::int64_t rest = take->GetLength() - start;  // some may have been cut meanwhile
                       if (rest <= 0) return Channels();
                       Channels audio = Cut(take->audio, start, std::min(count, rest));
                       for (Samples& samples : audio)
                           for (float& sample : samples) sample *= kGain;
                       return audio;
                   });
}

void RandomDay::Convert() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = take->document->GetSampleRate();
    parameters.dither = false;
    BeginRendering(boost::intrusive_ptr<ConvertSampleTypeRenderOperation>(
                       new ConvertSampleTypeRenderOperation(u"", u"", u"", take->document, parameters, false)),
                   k16BitError, [=] { return Clip(take->audio); });
}

void RandomDay::Measure() {
    const TakePtr take = PickTake();
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> levels(
        new AudioStatisticsAnalyzer(50, false, false, true, true));
    const boost::intrusive_ptr<AnalyzeAudioSourceSequenceOperation> operation(
        new AnalyzeAudioSourceSequenceOperation(u"", u"", take->document, {}, levels));
    const auto audio = std::make_shared<Channels>();
    Begin(
        operation, [=] { *audio = Cut(take->audio, 0, operation->GetLength()); },
        [=](bool inHasSucceeded) {
            if (!inHasSucceeded) return;
            for (const auto& [channel, data] : levels->GetStatisticResultData().channels) {
                float peak = 0;
                for (const float sample : (*audio)[channel]) peak = std::max(peak, std::fabs(sample));
                EXPECT_NEAR(data.peak, peak, kNoiseFloor);
            }
        });
}

void RandomDay::MixDown() {
    if (mPlayback.track) return;  // it grows
    constexpr std::int64_t kLength = test::RandomSession::kLength;
    const Channels mix = test::PlainMixer(*mSession->document, 0, kLength).Mix();
    BeginRendering(boost::intrusive_ptr<MultitrackMixdownOperation>(
                       new MultitrackMixdownOperation(u"", u"", mSession->document->Clone(true), 0, kLength, false)),
                   mSession->GetError(), [=] { return mix; });
}

/// The one for temporary storage. What is open can be played and edited all the same.
void RandomDay::FillDisk() {
    mIsDiskFull = !mIsDiskFull;
    mVolume.SetFree(mIsDiskFull ? 0 : test::AudioStore::kPlenty);
    afs::AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // measures the drives
    Tell(mIsDiskFull ? ": full" : ": room");
    if (!mIsDiskFull) return;
    mPlayback.metFullDisk = true;
    for (Job& job : mJobs) job.mayFail = true;
}

// ---- The session

void RandomDay::OpenSession() {
    if (mIsDiskFull) return;
    if (mPlayback.player == mSession->player) Stop();
    mSession = std::make_unique<Session>(mRandom());
}

void RandomDay::ChangeSession() {
    if (mPlayback.track) return;  // which could be removed
    Disturb(nullptr);
    mSession->Edit();
}

void RandomDay::Automate() {
    Disturb(nullptr);
    mSession->Automate();
    mSession->isAutomated = true;
}

/// The clip follows each edit of the take.
void RandomDay::PutOnTrack() {
    Disturb(nullptr);
    const auto group = mSession->document->GetAudioTrackGroup();
    const auto track =
        *(group->AudioClipTrackBegin() + Pick(static_cast<std::int64_t>(group->GetAudioClipTrackCount())));
    const std::int64_t start = Pick(test::RandomSession::kLength), length = 1 + Pick(2000);
    const auto clip = AudioSourceSequenceClip::CreateClip(start, start + length, Pick(2000),
                                                          mSession->document->GetAudioFormat(), PickTake()->document);
    clip->SetZOrder(mSession->document->GetMaxZOrder() + 1);
    mSession->document->AddAudioSourceSequenceClip(clip, track, true, true);
}

// ---- The device

void RandomDay::Use(Playback inPlayback) {
    Stop();
    mPlayback = std::move(inPlayback);
    mPlayback.metFullDisk = mIsDiskFull;
    mPlayback.saidBefore = std::ssize(mDevice.said[0]);
    if (ActivePlayerManager::Get().GetActivePlayer() == mPlayback.player) return;
    ActivePlayerManager::Get().SetActivePlayer(mPlayback.player);
    test::GuardCycles();
}

void RandomDay::Play() {
    const TakePtr take = PickTake();
    Use({.player = take->player, .take = take, .isBackwards = Pick(4) == 0});
    MoveAnywhere();
    mPlayback.player->Play();
}

void RandomDay::PlaySession() {
    Use({.player = mSession->player, .isBackwards = Pick(4) == 0});
    MoveAnywhere();
    mPlayback.player->Play();
}

/// Into a new document. It is a take as soon as it ends.
void RandomDay::Record() {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
    const TakePtr take(new OpenTake({AudioSourceSequence::CreateEmpty(u"Recording", format), Channels(2)}));
    Use({.player = take->player, .take = take, .isRecording = true});
    mPlayback.player->SetSpeed(1.0f);
    mPlayback.player->Record();
}

/// Into a clip on a track of its own. It is a take as soon as it ends.
void RandomDay::RecordInSession() {
    const auto format = mSession->document->GetAudioFormat();
    const TakePtr take(new OpenTake({AudioSourceSequence::CreateEmpty(u"Recording", format), Channels(2)}));
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(format, u"Microphone");
    Use({.player = mSession->player, .take = take, .isRecording = true, .track = track});
    mSession->document->AppendAudioClipTrack(track);
    track->ArmForRecord(true);
    const auto clip = AudioSourceSequenceClip::CreateClip(0, 0, 0, format, take->document);
    clip->ArmForRecord(true);
    mSession->document->AddAudioSourceSequenceClip(clip, track, true, true);
    mPlayback.player->SetSpeed(1.0f);
    mPlayback.player->SetLooping(false);
    mPlayback.player->SetPosition(0);
    mPlayback.player->Record();
    mDevice.Start({1});  // its beginning would wait for what the next edit changes
}

void RandomDay::Jump() {
    Listen();
    if (!mPlayback.player || mPlayback.isRecording) return;
    MoveAnywhere();
    if (!mPlayback.take && mSession->isAutomated) Disturb(nullptr);  // its controls glide to the new place
}

/// Into a loop, or not.
void RandomDay::MoveAnywhere() {
    mDevice.Finish();
    mDevice.heard.assign(2, {});
    const std::int64_t length = mPlayback.take ? mPlayback.take->GetLength() : test::RandomSession::kLength;
    mPlayback.loopStart = mPlayback.loopEnd = Pick(length + 1);
    if (!mPlayback.isBackwards && Pick(3) == 0) mPlayback.loopEnd += Pick(length - mPlayback.loopStart + 1);
    const bool isLooping = mPlayback.loopEnd > mPlayback.loopStart;
    mPlayback.player->SetLoopBackTime(mPlayback.loopStart);
    mPlayback.player->SetEndTime(isLooping ? mPlayback.loopEnd : zedevirav::Playable::kInvalidPunchTime);
    mPlayback.player->SetLooping(isLooping);
    mPlayback.player->SetSpeed(mPlayback.isBackwards ? -1.0f : 1.0f);
    mPlayback.position = Pick(isLooping ? mPlayback.loopEnd : length + 1);
    mPlayback.player->SetPosition(mPlayback.position);
    mPlayback.disturbed = 0;
    Tell(mPlayback.isBackwards ? " backwards from " : " from ", mPlayback.position);
    if (isLooping) Tell(", looping ", mPlayback.loopStart, " to ", mPlayback.loopEnd);
}

void RandomDay::Stop() {
    mDevice.Finish();
    const Playback ended = std::exchange(mPlayback, {});
    if (!ended.player) return;
    ended.player->StopSynchronous(true, true);
    if (!ended.isRecording) return LetFade();
    ended.take->audio = test::ReadAll(*ended.take->document);
    if (!ended.metFullDisk) test::ExpectSame(ended.take->audio, GetRecorded(ended));
    LetFade();  // what the session played meanwhile
    if (ended.track) mSession->document->RemoveAudioClipTrack(ended.track->GetIndex());
    AddTake(ended.take);
}

void RandomDay::PullPlug() {
    mDevice.Replug();
    while (mPlayback.player && !mPlayback.player->IsStopped()) ThreadUtils::FlushUIThreadExecutor();
    Stop();
}

/// In a session the first sample is the one that was played to its beginning.
Channels RandomDay::GetRecorded(const Playback& inPlayback) const {
    const std::int64_t start = inPlayback.saidBefore + (inPlayback.track ? test::DeviceThread::kLatency : 0);
    return Cut(mDevice.said, start, std::max<std::int64_t>(std::ssize(mDevice.said[0]) - start, 0));
}

/// Before an edit of a take, or of the session.
void RandomDay::Disturb(const TakePtr& inTake) {
    if (!mPlayback.take || mPlayback.take == inTake) mPlayback.disturbed = kFade;
}

/// The next samples that are heard, if nobody disturbs it.
Channels RandomDay::GetExpected(std::int64_t inCount) const {
    const auto getAudio = [this](std::int64_t inStart, std::int64_t inLength) {
        return mPlayback.take ? Cut(mPlayback.take->audio, inStart, inLength)
                              : test::PlainMixer(*mSession->document, inStart, inLength).Mix();
    };
    if (mPlayback.isBackwards) {
        const std::int64_t start = std::max<std::int64_t>(mPlayback.position - inCount, 0);
        Channels audio = getAudio(start, mPlayback.position - start);
        for (Samples& samples : audio) {
            std::reverse(samples.begin(), samples.end());
            samples.resize(static_cast<std::size_t>(inCount));
        }
        return audio;
    }
    const bool isLooping = mPlayback.loopEnd > mPlayback.loopStart;
    Channels expected(2);
    for (std::int64_t position = mPlayback.position; inCount > 0; position = mPlayback.loopStart) {
        const std::int64_t count = isLooping ? std::min(inCount, mPlayback.loopEnd - position) : inCount;
        const Channels piece = getAudio(position, count);
        for (std::size_t c = 0; c < 2; ++c) expected[c].insert(expected[c].end(), piece[c].begin(), piece[c].end());
        inCount -= count;
    }
    return expected;
}

/// To what was played since the last time.
void RandomDay::Listen() {
    mDevice.Finish();
    if (!mPlayback.player || mPlayback.isRecording) return;
    const std::int64_t count = std::ssize(mDevice.heard[0]);
    if (mPlayback.disturbed > 0) {
        mPlayback.disturbed -= count;
        if (!mPlayback.take) {  // old audio is still on its way through effects
            MoveAnywhere();
            LetFade();
        }
    } else {
        SCOPED_TRACE("what was heard from " + std::to_string(mPlayback.position) + " on");
        const bool mayGlide = mSession->isAutomated && mPlayback.loopEnd > mPlayback.loopStart;
        const float sessionError = mayGlide ? kGlideError : mSession->GetError();
        test::ExpectSame(mDevice.heard, GetExpected(count), mPlayback.take ? kNoiseFloor : sessionError);
    }
    mDevice.heard.assign(2, {});
    mPlayback.position = mPlayback.player->GetPosition();
}

void RandomDay::LetFade() {
    // In short cycles: in the one after a long one, automated controls would still be on their way.
    mDevice.Start(std::vector<std::uint32_t>(kFade / kLongestAutomatedCycle, kLongestAutomatedCycle));
    mDevice.Finish();
}

void RandomDay::RunDevice() {
    std::vector<std::uint32_t> cycles(static_cast<std::size_t>(1 + Pick(8)));
    const std::int64_t longest = mSession->isAutomated ? kLongestAutomatedCycle : test::DeviceThread::kLongestCycle;
    for (std::uint32_t& cycle : cycles) cycle = static_cast<std::uint32_t>(1 + Pick(longest));
    mDevice.Start(cycles);
}

// ---- The day

class RandomDayThreads : public testing::TestWithParam<unsigned> {
protected:
    static unsigned GetSeed() { return GetParam() + 1000 * static_cast<unsigned>(GTEST_FLAG_GET(random_seed)); }
    /// The argument of the process is the number of the morning and the folder.
    static void Work(const std::string& inArgument) {
        std::size_t length = 0;
        const int morning = std::stoi(inArgument, &length);
        RandomDay day(inArgument.substr(length), GetSeed(), morning);
        for (int i = 0; i < kDeedsInAWholeDay && !HasFailure(); ++i) {
            day.DoSomething();
            test::ChildProcess::TellStep();
        }
    }
    static constexpr int kDeedsInAWholeDay = 150;
};

TEST_P(RandomDayThreads, LosesNothingWhateverHappens) {
    if (test::ChildProcess::IsInside()) return Work(test::ChildProcess::Argument());
    const test::TempFolder folder;
    std::minstd_rand random(GetSeed());
    int morning = 0;
    for (; morning < 3 && !HasFailure(); ++morning) {
        test::ChildProcess child(std::to_string(morning) + folder.Path().string());
        for (auto deeds = 1 + random() % kDeedsInAWholeDay; deeds > 0 && !HasFailure(); --deeds)
            EXPECT_TRUE(child.HearStep()) << "the process ended by itself";
    }
    if (!HasFailure()) {
        EXPECT_TRUE(test::ChildProcess(std::to_string(morning) + folder.Path().string()).Succeeds());
        for (const char* const name : {"temp", "recovery"})
            for (const auto& left : fs::directory_iterator(folder.Path() / name)) ADD_FAILURE() << left << " is left";
    }
    if (!HasFailure()) return;
    std::stringstream diary;
    diary << std::ifstream(folder.Path() / "diary").rdbuf();
    ADD_FAILURE() << "GTEST_RANDOM_SEED=" << GTEST_FLAG_GET(random_seed) << "\n" << diary.str();
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomDayThreads, testing::Range(1u, 4u));

}  // namespace
