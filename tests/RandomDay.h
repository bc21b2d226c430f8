/// A day at work that nobody has planned: takes are opened, recorded, edited, played, converted, mixed down and saved,
/// several things at once, while the device goes on with a thread of its own, disks fall asleep and effects refuse.
///
/// Beside everything lie plain arrays. Whoever adds a deed writes a function for it and a line into the table of deeds.
///
/// Sources: RandomDay.cpp, and one for each of the topics below.
#pragma once

#include "support/DeviceThread.h"
#include "support/DocumentPlayer.h"
#include "support/Labels.h"
#include "support/RandomSession.h"
#include "support/SavedFile.h"
#include "support/Studio.h"
#include "support/Takes.h"
#include "support/TestDrive.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace test {

class RandomDay : Studio {
public:
    /// The first morning of a day is number 0; each one after it follows a crash.
    RandomDay(const std::filesystem::path& inFolder, unsigned inSeed, int inMorning);
    ~RandomDay();

    void DoSomething();

private:
    /// Whoever plays follows an envelope from cycle to cycle, so short ones keep near it.
    static constexpr std::uint32_t kLongestAutomatedCycle = 100;
    static constexpr float kAutomationError = 0.05f, kMixingError = 1e-4f;

    using PlayerPtr = std::shared_ptr<zedevirav::Player>;
    /// Two windows show each document. Their players hear of every edit as long as it is open.
    struct Windows {
        template <class Document>
        explicit Windows(const Document& inDocument)
            : players{vtb::NewPlayerFactory::Create(inDocument), vtb::NewPlayerFactory::Create(inDocument)} {}
        std::array<PlayerPtr, 2> players;
    };
    struct OpenTake : test::OpenTake {
        explicit OpenTake(Take inTake) : test::OpenTake{std::move(inTake)} {}
        Windows windows{document};
        Labels labels;
    };
    using TakePtr = std::shared_ptr<OpenTake>;
    struct Session : RandomSession {
        using RandomSession::RandomSession;
        Windows windows{document};
        bool isAutomated = false;
        float GetError() const { return isAutomated ? kAutomationError : kMixingError; }
    };
    using SessionPtr = std::shared_ptr<Session>;
    struct Deed {
        const char* name;
        int weight;
        void (RandomDay::*act)();
    };
    static const Deed kDeeds[];
    struct Job {
        vtb::AsyncOperation::Ptr operation;
        const SavedFile* reads = nullptr;
        const SavedFile* writes = nullptr;
        bool mayFail = false, usesEffects = false, hasEnded = false;
        boost::signals2::scoped_connection started = {}, finished = {};
    };
    /// Keeps the arrays of a take in step with what comes into its document.
    struct Recorder {
        TakePtr take;
        bool joins = false;                           // what plays
        std::int64_t delay = 0;                       // until what is said to a place comes in
        std::int64_t begun = 0, position = 0;         // the device's time, and where it stood then
        vtb::AudioSourceSequenceClip::Ptr clip = {};  // in a session
        /// There, when it began, whatever becomes of the clip. An empty one is put to where its first sample was heard.
        std::optional<std::int64_t> documentPosition = {};
        std::shared_ptr<Recording::Input> input = std::make_shared<Recording::Input>();
        boost::signals2::scoped_connection dataAdded = {};
        void Begin();
        void Follow();
        void FindStart(std::int64_t inPosition);
    };
    /// What plays or is recorded.
    struct Playback {
        PlayerPtr player;
        TakePtr take = {};        // what plays, or is recorded
        SessionPtr session = {};  // what plays, or is recorded in
        std::int64_t position = 0;
        std::int64_t loopStart = 0, loopEnd = 0;  // the same: none
        bool isBackwards = false;
        std::shared_ptr<Recorder> recorder = {};  // while it records
        vtb::AudioClipTrack::Ptr track = {};      // for what is recorded in the session
        std::int64_t saidAtLeast = 0;             // into the microphone, up to this time
        bool metFullDisk = false;                 // which keeps a recording from going on
        bool metRefusal = false;                  // of an effect, which is left out until the next start
        boost::intrusive_ptr<vtb::AudioFilterComponentRack> rack = {};  // the take's: a conversion gives it a new one
        /// An edit while cycles run may be heard in them, or not yet, and a moment may be missing. So many samples
        /// later nothing is left of that.
        std::int64_t disturbed = 0;
    };

    std::int64_t Pick(std::int64_t inBelow) {
        return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
    }
    PlayerPtr PickPlayer(const Windows& inWindows) { return inWindows.players[static_cast<std::size_t>(Pick(2))]; }
    std::int32_t PickRate() { return std::array{44100, 48000, 48000, 96000}[static_cast<std::size_t>(Pick(4))]; }
    TakePtr PickTake();
    SessionPtr& PickSession();
    bool IsRecordedIn(const SessionPtr& inSession) const;
    bool IsRecorded(const OpenTake& inTake) const { return mPlayback.recorder && mPlayback.take.get() == &inTake; }
    bool IsOpen(const TakePtr& inTake) const { return std::ranges::find(mTakes, inTake) != mTakes.end(); }
    SavedFile& PickFile();
    template <class... Values>
    void Tell(const Values&... inValues) {
        (mDiary << ... << inValues) << std::flush;
    }

    // Takes
    void AddTake(const TakePtr& inTake);
    void AddTake(Take inTake) { AddTake(std::make_shared<OpenTake>(std::move(inTake))); }
    void AddResult(const vtb::AudioSelection& inAudio, const std::function<bool(const Channels&)>& inIsRight);
    void Edit();
    void Undo();
    void Redo();
    void Close();
    void Label();
    void LabelFile();
    void Check();
    bool WriteNote();
    void Note() { WriteNote(); }

    // Work that takes time
    Job& Begin(const vtb::AsyncOperation::Ptr& inOperation, const std::function<void(Job&)>& inAtStart,
               const std::function<void(bool inHasSucceeded)>& inAtEnd);
    void UseEffects(Job& ioJob);
    void Cancel();
    std::function<bool(const Channels&)> Read(const SavedFile& inFile, vtb::FerroFileWrapper& outMedia);
    void Open();
    void OpenInPlace();
    void Save();
    void Amplify();
    void Level();
    void Convert();
    void Measure();
    void MixDown();

    // Sessions
    void OpenSession();
    void ChangeSession();
    void Automate();
    void Ride();
    void PutOnTrack();
    void ReloadEffects();
    void Freeze();
    void TakeFreezeBack();

    // The device
    void Play();
    void PlaySession();
    void Press(void (zedevirav::Player::*inButton)());
    bool PlaysStraightOn() const;
    void Record();
    void RecordOver();
    void RecordInSession();
    void BeginRecording(const TakePtr& inTake, const vtb::AudioSourceSequenceClip::Ptr& inClip);
    void StopRecording();
    void Jump();
    void MoveAnywhere();
    void Stop();
    void Vanish();
    void End(const Playback& inPlayback);
    void CloseWindow();
    void PullPlug();
    void UseOtherWindow();
    void Use(Playback inPlayback);
    void Disturb(const TakePtr& inTake);
    void Disturb(const SessionPtr& inSession);
    bool IsAutomated() const;  // what plays
    Channels GetExpected(std::int64_t inCount) const;
    void Listen();
    void LetFade();
    void RunDevice();

    // What goes wrong
    void FillDisk();
    void TakeFileAway();
    void SendDriveToSleep();
    void WakeDrive();
    void ChangeLicence();

    std::mt19937 mRandom;
    std::ofstream mDiary;
    const char* mDeed = "";  // what is done just now
    int mTakeCount = 0;
    const TestFilter::Installation mEffect{70};  // samples late
    Scissors mScissors{mRandom};
    Notebook mNotebook{mFolder};
    std::vector<TakePtr> mTakes;
    std::vector<SavedFile> mFiles;
    std::array<SessionPtr, 2> mSessions;  // which share the takes
    std::list<Job> mJobs;
    bool mIsDiskFull = false;
    std::list<TestDrive> mDrives;
    std::thread mWaker;
    DeviceThread mDevice;
    Playback mPlayback;
};

}  // namespace test
