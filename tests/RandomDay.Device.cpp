#include "RandomDay.h"

#include "support/PlainMixer.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"

#include <gtest/gtest.h>

namespace test {

using namespace vtb;

namespace {

/// After the turn of a loop automated controls glide for a cycle to where they belong. Only missing sound shows there.
constexpr float kGlideError = 1.0f;
constexpr std::uint32_t kFade = 1000;  // of a sound that breaks off: at most so many samples
/// The player of a converted take begins anew while the next cycles run.
constexpr std::int64_t kNewStart = 8 * DeviceThread::kLongestCycle + kFade;

}  // namespace

void RandomDay::Use(Playback inPlayback) {
    Stop();
    mPlayback = std::move(inPlayback);
    mPlayback.metFullDisk = mIsDiskFull;
    if (mPlayback.take) mPlayback.rack = mPlayback.take->document->GetAudioFilterComponentRack();
    if (ActivePlayerManager::Get().GetActivePlayer() == mPlayback.player) return;
    mPlayback.player->StopSynchronous(true, true);  // what was begun in its window
    ActivePlayerManager::Get().SetActivePlayer(mPlayback.player);
    GuardCycles();
}

void RandomDay::Play() {
    const TakePtr take = PickTake();
    Use({.player = PickPlayer(take->windows), .take = take, .isBackwards = Pick(4) == 0});
    MoveAnywhere();
    Press(&zedevirav::Player::Play);
}

void RandomDay::PlaySession() {
    const SessionPtr session = PickSession();
    Use({.player = PickPlayer(session->windows), .session = session, .isBackwards = Pick(4) == 0});
    MoveAnywhere();
    Press(&zedevirav::Player::Play);
}

/// An effect may refuse, and then nothing begins.
void RandomDay::Press(void (zedevirav::Player::*inButton)()) {
    mPlayback.metRefusal = !TestFilter::sHasLicence;
    try {
        (*mPlayback.player.*inButton)();
    } catch (const std::runtime_error& error) {
        Tell(": ", error.what());
        EXPECT_FALSE(TestFilter::sHasLicence);
        EXPECT_TRUE(mPlayback.player->IsStopped());
        Stop();
    }
}

/// Forwards and without a loop, and nothing is on its way that would change its place.
bool RandomDay::PlaysStraightOn() const {
    return mPlayback.player && !mPlayback.recorder && !mPlayback.isBackwards && !mPlayback.metRefusal &&
           mPlayback.loopEnd == mPlayback.loopStart && mPlayback.disturbed <= 0 && mPlayback.player->IsPlaying();
}

/// Into a new document. It is a take as soon as it ends.
void RandomDay::Record() {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, PickRate());
    const TakePtr take(new OpenTake({AudioSourceSequence::CreateEmpty(u"Recording", format), Channels(2)}));
    Use({.player = PickPlayer(take->windows), .take = take});
    mPlayback.player->SetSpeed(1.0f);
    BeginRecording(take, {});
}

/// Over a take, which is edited meanwhile: from anywhere, or at any moment as it plays.
void RandomDay::RecordOver() {
    constexpr std::int64_t kFarthest = 3000;  // behind its end
    if (mIsDiskFull) return;
    Listen();
    if (mPlayback.session || !PlaysStraightOn()) {
        const TakePtr take = PickTake();
        Use({.player = PickPlayer(take->windows), .take = take});
        mPlayback.player->SetSpeed(1.0f);
        mPlayback.player->SetLooping(false);
        mPlayback.player->SetEndTime(zedevirav::Playable::kInvalidPunchTime);
        mPlayback.player->SetPosition(Pick(take->GetLength() + kFarthest));
    }
    BeginRecording(mPlayback.take, {});
}

/// Into a clip on a track of its own: at any moment as the session plays, or from its start. What is new is a take as
/// soon as it ends.
void RandomDay::RecordInSession() {
    Listen();
    const bool joins = mPlayback.session && PlaysStraightOn();
    const SessionPtr session = joins ? mPlayback.session : PickSession();
    const auto format = session->document->GetAudioFormat();
    TakePtr take = PickTake();
    const std::int64_t length = take->GetLength();
    const bool isNew = mIsDiskFull || length == 0 || IsRecorded(*take) ||
                       take->document->GetAudioFormat().GetSampleRate() != format.GetSampleRate() ||
                       take->audio.size() != 2;
    if (isNew) take.reset(new OpenTake({AudioSourceSequence::CreateEmpty(u"Recording", format), Channels(2)}));
    if (!joins) {
        Use({.player = PickPlayer(session->windows), .session = session});
        mPlayback.player->SetSpeed(1.0f);
        mPlayback.player->SetLooping(false);
        mPlayback.player->SetPosition(0);
    }
    mPlayback.track = AudioClipTrack::Create(format, u"Microphone");
    session->document->AppendAudioClipTrack(mPlayback.track);
    mPlayback.track->ArmForRecord(true);
    const std::int64_t start = isNew ? 0 : Pick(RandomSession::kLength), inPoint = isNew ? 0 : Pick(length);
    const auto clip = AudioSourceSequenceClip::CreateClip(start, isNew ? 0 : start + length - inPoint, inPoint, format,
                                                          take->document);
    clip->ArmForRecord(true);
    session->document->AddAudioSourceSequenceClip(clip, mPlayback.track, true, true);
    BeginRecording(take, clip);
    mDevice.Start({1});  // its beginning would wait for what the next edit changes
    mDevice.Finish();
}

static std::int64_t GetDocumentPosition(const AudioSourceSequenceClip& inClip) {
    return inClip.GetStartTime() - inClip.GetContentInPoint();
}

void RandomDay::BeginRecording(const TakePtr& inTake, const AudioSourceSequenceClip::Ptr& inClip) {
    const bool joins = mPlayback.player->IsPlaying();
    inTake->KeepStep();
    mPlayback.take = inTake;
    mPlayback.saidAtLeast = mDevice.time;
    mPlayback.recorder.reset(new Recorder{.take = inTake,
                                          .joins = joins,
                                          .delay = joins || inClip ? DeviceThread::kLatency : 0,
                                          .begun = mDevice.time,
                                          .position = mPlayback.player->GetPosition(),
                                          .clip = inClip});
    if (inClip && inTake->GetLength() > 0) mPlayback.recorder->documentPosition = GetDocumentPosition(*inClip);
    mPlayback.recorder->Begin();
    Tell(" at ", mPlayback.recorder->position, joins ? ", joining in" : "");
    Press(&zedevirav::Player::Record);
}

void RandomDay::Recorder::Begin() {
    dataAdded = take->document->ConnectRecordingDataAdded([this](const auto&, std::int64_t, std::int64_t) {
        Follow();
        const RunningTake now = take->document->GetAudioSourceChannel(std::uint64_t{0})->GetTakes().at(0);
        if (input->count == 0 && !joins) FindStart(now.end - now.count);
        input->count = now.count;
        take->Record();
    });
}

/// As soon as the document knows where the next sample goes, edits move that place. The first one lies where was played
/// what it was said to.
void RandomDay::Recorder::Follow() {
    if (take->recording || input->count > 0) return;
    const std::vector<RunningTake> takes = take->document->GetAudioSourceChannel(std::uint64_t{0})->GetTakes();
    if (takes.empty()) return;
    take->recording = Recording{input, std::vector(take->audio.size(), takes[0].start)};
    if (clip && !documentPosition) documentPosition = GetDocumentPosition(*clip);
    const std::int64_t start = takes[0].start + documentPosition.value_or(0);
    EXPECT_GE(start, position - (joins ? delay : 0));
    input->start = begun + start - position + delay;
}

/// Playback begins when its first samples have been read, anew after an edit.
void RandomDay::Recorder::FindStart(std::int64_t inPosition) {
    constexpr std::int64_t kLongestWait = 100000;
    float first = 0;
    float* const sample = &first;
    while (!take->document->GetAudioData(inPosition, 1, 1, &sample, false)) std::this_thread::yield();  // it sleeps
    const std::int64_t earliest = input->start;
    while (DeviceThread::GetSaid(0, input->start) != first && input->start < earliest + kLongestWait) ++input->start;
    EXPECT_LT(input->start, earliest + kLongestWait);
}

/// A session plays on.
void RandomDay::StopRecording() {
    if (!mPlayback.recorder || !mPlayback.session) return Stop();
    mDevice.Finish();
    mPlayback.player->StopRecord();
    while (mPlayback.take->document->IsFormatHeld()) ThreadUtils::FlushUIThreadExecutor();
    mPlayback.saidAtLeast = mDevice.time;
    const Playback ended = std::exchange(mPlayback, {.player = mPlayback.player, .session = mPlayback.session});
    End(ended);
    Disturb(mPlayback.session);
}

void RandomDay::Jump() {
    Listen();
    if (!mPlayback.player || mPlayback.recorder) return;
    MoveAnywhere();
    if (IsAutomated()) Disturb(mPlayback.session);  // its controls glide to the new place
}

/// Into a loop, or not.
void RandomDay::MoveAnywhere() {
    mDevice.Finish();
    mDevice.heard.assign(2, {});
    const std::int64_t length = mPlayback.session ? RandomSession::kLength : mPlayback.take->GetLength();
    mPlayback.loopStart = mPlayback.loopEnd = Pick(length + 1);
    if (!mPlayback.isBackwards && Pick(3) == 0) mPlayback.loopEnd += Pick(length - mPlayback.loopStart + 1);
    const bool isLooping = mPlayback.loopEnd > mPlayback.loopStart;
    mPlayback.player->SetLoopBackTime(mPlayback.loopStart);
    mPlayback.player->SetEndTime(isLooping ? mPlayback.loopEnd : zedevirav::Playable::kInvalidPunchTime);
    mPlayback.player->SetLooping(isLooping);
    mPlayback.player->SetSpeed(mPlayback.isBackwards ? -1.0f : 1.0f);
    mPlayback.position = Pick(isLooping ? mPlayback.loopEnd : length + 1);
    mPlayback.player->SetPosition(mPlayback.position);
    Tell(mPlayback.isBackwards ? " backwards from " : " from ", mPlayback.position);
    if (isLooping) Tell(", looping ", mPlayback.loopStart, " to ", mPlayback.loopEnd);
}

void RandomDay::Stop() {
    mDevice.Finish();
    Playback ended = std::exchange(mPlayback, {});
    if (!ended.player) return;
    ended.player->StopSynchronous(true, true);
    ended.saidAtLeast = mDevice.time;
    End(ended);
}

/// The window of what plays is closed, in the middle of a cycle.
void RandomDay::Vanish() {
    Playback ended = std::exchange(mPlayback, {});
    if (!ended.player) return;
    ActivePlayerManager::Get().SetActivePlayer({});
    Windows& windows = ended.session ? ended.session->windows : ended.take->windows;
    std::replace(windows.players.begin(), windows.players.end(), std::exchange(ended.player, {}), {});
    if (!ended.recorder) ended = {};  // and so is the document, unless somebody has it
    End(ended);
}

void RandomDay::End(const Playback& inPlayback) {
    LetFade();
    if (!inPlayback.recorder) return;
    OpenTake& take = *inPlayback.take;
    Recording::Input& input = *inPlayback.recorder->input;
    input.hasEnded = true;
    if (take.recording) take.Record();
    if (inPlayback.metFullDisk) {
        take.audio = ReadAll(*take.document);
        take.steps.clear();
        take.undone.clear();
    } else {
        EXPECT_TRUE(input.count == 0 || input.start + input.count >= inPlayback.saidAtLeast);
        ExpectSame(ReadAll(*take.document), take.audio);
    }
    if (inPlayback.track) inPlayback.session->document->RemoveAudioClipTrack(inPlayback.track->GetIndex());
    if (!IsOpen(inPlayback.take)) AddTake(inPlayback.take);
}

/// Another one of the same document goes on.
void RandomDay::CloseWindow() {
    const TakePtr take = mPlayback.take;
    const SessionPtr session = mPlayback.session;
    const bool wasRecording = mPlayback.recorder != nullptr;
    if (!mPlayback.player) return;
    Vanish();
    Windows& windows = session ? session->windows : take->windows;
    const bool isFirst = !windows.players[0];
    windows.players[isFirst ? 0 : 1] =
        session ? NewPlayerFactory::Create(session->document) : NewPlayerFactory::Create(take->document);
    if (wasRecording) return;
    Use({.player = windows.players[isFirst ? 1 : 0], .take = take, .session = session});
    MoveAnywhere();
    Press(&zedevirav::Player::Play);
}

void RandomDay::PullPlug() {
    mDevice.Replug(static_cast<float>(PickRate()));
    while (mPlayback.player && !mPlayback.player->IsStopped()) ThreadUtils::FlushUIThreadExecutor();
    Stop();
}

/// One whose player doesn't have the device, so nothing of it is heard.
void RandomDay::UseOtherWindow() {
    const PlayerPtr player = PickPlayer(Pick(2) == 0 ? PickTake()->windows : PickSession()->windows);
    if (player == ActivePlayerManager::Get().GetActivePlayer()) return;
    const std::int64_t button = Pick(6);
    Tell(", button ", button);
    switch (button) {
        case 0:
            return player->StopSynchronous(true, true);
        case 1:
            return player->SetPosition(Pick(RandomSession::kLength));
        case 2:
            return player->SetSpeed(Pick(2) == 0 ? 1.0f : -1.0f);
        case 3:
            return player->SetInputMonitoring(Pick(2) == 0);
        default:
            if (TestFilter::sHasLicence) player->Play();
    }
}

/// Before an edit of a take, which sessions may hold.
void RandomDay::Disturb(const TakePtr& inTake) {
    if (IsRecorded(*inTake)) mPlayback.recorder->Follow();
    if (mPlayback.session || mPlayback.take == inTake) mPlayback.disturbed = kFade;
}

/// Before an edit of a session.
void RandomDay::Disturb(const SessionPtr& inSession) {
    if (IsRecordedIn(inSession)) mPlayback.recorder->Follow();
    if (mPlayback.session == inSession) mPlayback.disturbed = kFade;
}

/// The next samples that are heard, if nobody disturbs it. One channel is heard on both sides.
Channels RandomDay::GetExpected(std::int64_t inCount) const {
    const auto getAudio = [this](std::int64_t inStart, std::int64_t inLength) {
        const Channels audio = mPlayback.session ? PlainMixer(*mPlayback.session->document, inStart, inLength).Mix()
                                                 : Cut(mPlayback.take->audio, inStart, inLength);
        return Channels{audio.front(), audio.back()};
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

bool RandomDay::IsAutomated() const {
    return mPlayback.session && mPlayback.session->isAutomated;
}

/// To what was played since the last time.
void RandomDay::Listen() {
    mDevice.Finish();
    if (!mPlayback.player || mPlayback.recorder) return;
    const std::int64_t count = std::ssize(mDevice.heard[0]);
    const auto rack = mPlayback.take ? mPlayback.take->document->GetAudioFilterComponentRack() : nullptr;
    if (std::exchange(mPlayback.rack, rack) != rack) {
        mPlayback.disturbed = count + kNewStart;
        const zedevirav::PlaybackStream& stream = *mPlayback.player->GetMasterPlaybackStream();
        mPlayback.loopStart = stream.GetLoopBackTime();
        mPlayback.loopEnd = stream.IsLooping() ? stream.GetEndTime() : mPlayback.loopStart;
    }
    if (mPlayback.disturbed > 0) {
        mPlayback.disturbed -= count;
        if (mPlayback.session) {  // old audio is still on its way through effects
            MoveAnywhere();
            LetFade();
            mPlayback.disturbed = 0;
        }
    } else if (!mPlayback.metRefusal) {
        SCOPED_TRACE("what was heard from " + std::to_string(mPlayback.position) + " on");
        const bool mayGlide = IsAutomated() && mPlayback.loopEnd > mPlayback.loopStart;
        ExpectSame(mDevice.heard, GetExpected(count),
                   mayGlide            ? kGlideError
                   : mPlayback.session ? mPlayback.session->GetError()
                                       : kSilence);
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
    const std::int64_t longest = IsAutomated() ? kLongestAutomatedCycle : DeviceThread::kLongestCycle;
    for (std::uint32_t& cycle : cycles) cycle = static_cast<std::uint32_t>(1 + Pick(longest));
    mPlayback.saidAtLeast = mDevice.time;
    mDevice.Start(cycles);
}

}  // namespace test
