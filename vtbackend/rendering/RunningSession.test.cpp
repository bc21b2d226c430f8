#include "support/ExpectSame.h"
#include "support/PlainMixer.h"
#include "support/RendererOnDevice.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <vector>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;
using zodedezezuriz::AudioFormat;
constexpr std::int64_t kRate = 48000;
constexpr std::int64_t kBlock = 512;
constexpr float kTolerance = 1e-5f;

/// An effect that does not start while its licence is missing.
class Licensed : public test::TestFilter {
public:
    static constexpr const char16_t* kID = u"Test.Licensed";
    static inline bool sHasLicence = true;

    vidavad::UTF16String GetID() const override { return kID; }
    void Resume() override {
        if (!sHasLicence) throw std::runtime_error("No licence");
        TestFilter::Resume();
    }
};

/// Sessions that play while something else wants the same components.
class RunningSession : public ::testing::Test {
protected:
    using Playback = test::RendererOnDevice<MultitrackSequenceRenderer>;

    RunningSession() {
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(Licensed::kID, u"Licensed", [] {
            return boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>(new Licensed);
        });
        Licensed::sHasLicence = true;
    }
    ~RunningSession() override {
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(Licensed::kID, {}, {});
    }

    AudioClipTrack::Ptr AddTrack() const {
        const AudioClipTrack::Ptr track = AudioClipTrack::Create(session->GetAudioFormat(), u"");
        session->AppendAudioClipTrack(track);
        return track;
    }
    AudioSourceSequenceClip::Ptr AddClip(const AudioClipTrack::Ptr& inTrack, std::int64_t inStart,
                                         std::int64_t inLength = 20000) {
        const auto audio = test::MakeDocument({test::MakeNoise(inLength, ++mSeed), test::MakeNoise(inLength, ++mSeed)});
        const auto clip =
            AudioSourceSequenceClip::CreateClip(inStart, inStart + inLength, 0, session->GetAudioFormat(), audio);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }
    MultitrackSequenceRenderer::Ptr CreateRenderer() const {
        return MultitrackSequenceRenderer::Create(session, nullptr, kRenderingContext_Playback);
    }
    /// Puts one in that halves the sound.
    static void AddEffect(const AudioFilterComponentRack::Ptr& inRack, const char16_t* inID = Licensed::kID) {
        inRack->SetSlotEffect(0, inID, true, nullptr);
        inRack->GetSlotVtComp(0)->SetParam(0, 0.5f);
    }
    Channels Mix(std::int64_t inStart, std::int64_t inCount = kBlock) const {
        return test::PlainMixer(*session, inStart, inCount).Mix();
    }
    static Channels Play(Playback& ioPlayback, std::int64_t inStart) {
        ioPlayback.Start(inStart, 1 << 30);
        return ioPlayback.Play(kBlock);
    }

    test::DocumentStore store;
    const test::TestFilter::Installation installation;
    const MultitrackSequence::Ptr session =
        MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), kRate);

private:
    unsigned mSeed = 0;
};

TEST_F(RunningSession, AnEffectThatDoesNotStartWhileItPlaysIsLeftOutUntilItDoes) {
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0);
    Playback playback(CreateRenderer());
    for (const auto& rack : {clip->GetAudioFilterComponentRack(), track->GetAudioFilterComponentRack()}) {
        SCOPED_TRACE(rack == clip->GetAudioFilterComponentRack() ? "clip" : "track");
        const Channels without = Mix(kBlock);
        Play(playback, 0);
        Licensed::sHasLicence = false;
        AddEffect(rack);
        int timesTold = 0;
        rack->GetSlotEffect(0)->ConnectOutputSilenced([&] { ++timesTold; });
        ExpectSame(playback.Play(kBlock), without, kTolerance);
        playback.GetRenderer().PumpMessages();
        store.Pump();
        EXPECT_EQ(timesTold, 1);
        EXPECT_THROW(Play(playback, 0), std::runtime_error) << "at a start the host hears of it at once";
        Licensed::sHasLicence = true;
        ExpectSame(Play(playback, 0), Mix(0), kTolerance);
        playback.GetRenderer().Stop();
        rack->RemoveSlotEffect(0, nullptr, true);
    }
}

TEST_F(RunningSession, ATrackWhoseEffectDoesNotStartIsHeardWithoutIt) {
    Playback playback(CreateRenderer());
    Play(playback, 0);
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(session->GetAudioFormat(), u"");
    AddClip(AddTrack(), 0);
    const Channels before = Mix(kBlock);
    AddEffect(track->GetAudioFilterComponentRack());
    Licensed::sHasLicence = false;
    session->AppendAudioClipTrack(track);
    ExpectSame(playback.Play(kBlock), before, kTolerance);
    AddClip(track, 0);
    track->GetAudioFilterComponentRack()->GetSlotVtComp(0)->SetParam(0, 1.0f);  // as it sounds without
    ExpectSame(playback.Play(kBlock), Mix(2 * kBlock), kTolerance);
}

TEST_F(RunningSession, AClipWhoseEffectDoesNotStartSilencesNoOther) {
    constexpr std::int64_t kFarAway = 40 * kRate;
    const AudioSourceSequenceClip::Ptr refused = AddClip(AddTrack(), kFarAway);
    AddClip(AddTrack(), kFarAway);
    AddEffect(refused->GetAudioFilterComponentRack());
    Playback playback(CreateRenderer());
    Play(playback, 0);
    Licensed::sHasLicence = false;
    EXPECT_NO_THROW(playback.GetRenderer().PrepareJump(kFarAway));
    playback.JumpTo(kFarAway);
    refused->GetAudioFilterComponentRack()->GetSlotVtComp(0)->SetParam(0, 1.0f);
    ExpectSame(playback.Play(kBlock), Mix(kFarAway), kTolerance);
}

TEST_F(RunningSession, AnEditOfAClipWhoseEffectDidNotStartStartsNothing) {
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0);
    const auto rack = clip->GetAudioFilterComponentRack();
    AddEffect(rack);
    Playback playback(CreateRenderer());
    Licensed::sHasLicence = false;
    EXPECT_THROW(Play(playback, 0), std::runtime_error);
    EXPECT_NO_THROW(rack->SetSlotEffect(1, test::TestFilter::kID, true, nullptr));
    EXPECT_NO_THROW(clip->TrimEnd(-1000));
    playback.GetRenderer().PumpMessages();
    EXPECT_FALSE(rack->GetAudioComponentGroup()->IsBusy());
    EXPECT_FALSE(clip->GetVolumeComponent()->IsBusy());
}

/// An effect that knows how long it takes when it starts.
class Measured : public test::TestFilter {
public:
    static constexpr const char16_t* kID = u"Test.Measured";
    vidavad::UTF16String GetID() const override { return kID; }
    void Resume() override {
        if (++mTimes > 10) throw std::runtime_error("It is started again and again");
        SendLatencyChanged();
        TestFilter::Resume();
        SendLatencyChanged();
    }

private:
    int mTimes = 0;
};

TEST_F(RunningSession, AnEffectMayTellOfItsLatencyWhenItStarts) {
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0);
    Playback playback(CreateRenderer());
    for (const bool isPlaying : {false, true}) {
        for (const auto& rack : {track->GetAudioFilterComponentRack(), clip->GetAudioFilterComponentRack()}) {
            SCOPED_TRACE(isPlaying);
            const boost::intrusive_ptr<Measured> effect(new Measured);
            const AudioFilterComponent::Ptr component(new AudioFilterComponent(session->GetAudioFormat()));
            component->SetVtComponent(effect);
            if (isPlaying) Play(playback, 0);
            rack->SetSlotInfo(0, {component, true}, false, nullptr);
            if (!isPlaying) Play(playback, 0);
            for (int i = 0; i < 3; ++i) playback.Play(kBlock);
            ExpectSame(playback.Play(kBlock), Mix(4 * kBlock), kTolerance);
            playback.GetRenderer().Stop();
            EXPECT_TRUE(effect->IsSuspended());
            rack->RemoveSlotEffect(0, nullptr, true);
        }
    }
}

// Hosts answer to new automation by whatever the user wants next.
TEST_F(RunningSession, WhoHearsOfRecordedAutomationMayPlayAndRemoveTracks) {
    std::vector<AudioClipTrack::Ptr> tracks;
    for (int i = 0; i < 3; ++i) {
        tracks.push_back(AddTrack());
        AddClip(tracks.back(), 0);
    }
    Playback playback(CreateRenderer());
    const auto ride = [&](const AudioClipTrack::Ptr& inTrack) {
        inTrack->GetFaderComp()->SetAutomationModeOnAllParameters(kAutomationMode_Write);
        Play(playback, 0);
        for (int i = 0; i < 20; ++i) {
            inTrack->GetFaderComp()->SetParam(AudioFaderComponent::kVolume, i % 2 == 0 ? 0.25f : 0.5f);
            playback.Play(kBlock);
        }
    };
    int timesTold = 0;
    const auto listen = [&](const AudioClipTrack::Ptr& inTrack, const std::function<void()>& inAnswer) {
        return boost::signals2::scoped_connection(
            inTrack->GetFaderComp()->GetAudioParameterList()->ConnectKeyframesChanged([&, inAnswer](int, bool) {
                if (playback.GetRenderer().IsRunning() || timesTold++ > 0) return;
                for (const auto& track : tracks) EXPECT_FALSE(track->GetFaderComp()->IsBusy());
                inAnswer();
            }));
    };
    ride(tracks[0]);
    {
        const auto listener = listen(tracks[0], [&] { playback.Start(0, 1 << 30); });
        playback.GetRenderer().Stop();
    }
    EXPECT_EQ(timesTold, 1);
    EXPECT_TRUE(playback.GetRenderer().IsRunning());
    tracks[0]->GetFaderComp()->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    ExpectSame(Play(playback, 15000), Mix(15000), kTolerance);

    timesTold = 0;
    ride(tracks[1]);
    const auto listener = listen(tracks[1], [&] {
        for (const auto& track : tracks) session->RemoveAudioTrack(track->GetIndex());
    });
    playback.GetRenderer().Stop();
    EXPECT_EQ(timesTold, 1);
    ExpectSame(Play(playback, 0), Mix(0), kTolerance);
}

// The one at rest hears of the same selection, punch times and edits.
TEST_F(RunningSession, ARestingPlayerOfTheSessionLeavesThePlayingOneAlone) {
    const AudioClipTrack::Ptr track = AddTrack();
    AddClip(track, 0);
    AddEffect(track->GetAudioFilterComponentRack());
    const auto resting = CreateRenderer();
    Playback playback(CreateRenderer());
    ExpectSame(Play(playback, 0), Mix(0), kTolerance);
    resting->SetComponentsProcessingRegion(0, 10);
    resting->SetPunchInTime(5);
    resting->SetEndTime(100);
    resting->UpdateAutomationForRendering(7);
    resting->PumpMessages();
    ExpectSame(playback.Play(kBlock), Mix(kBlock), kTolerance);
    float levels[2] = {};
    resting->ResetMeter(1.0f);
    EXPECT_TRUE(playback.GetRenderer().GetMeterValues(kBlock, levels, 2));
    EXPECT_GT(levels[0], 0.0f);
}

TEST_F(RunningSession, ATrackLeadsOnlyOneWayInEachPlayer) {
    const AudioClipTrack::Ptr track = AddTrack();
    AddClip(track, 0);
    const BusTrack::Ptr surround(
        new BusTrack(AudioFormat::CreateAudioFormat(zodedezezuriz::CreateBroadcast51ChannelLayout(), kRate), u""));
    session->InsertBusTrack(surround, 0, true);
    const auto first = CreateRenderer(), second = CreateRenderer();
    session->AssignAudioOutput(track, surround->GetID(), true, true);
    Channels heard[2];
    for (int i = 0; i < 2; ++i) {
        Playback playback(i == 0 ? first : second);
        heard[i] = Play(playback, 0);
    }
    ExpectSame(heard[1], heard[0]);
}

TEST_F(RunningSession, ATrackKeepsItsPanWhereverItLedMeanwhile) {
    const AudioClipTrack::Ptr track = AddTrack();
    const auto renderer = CreateRenderer();
    const std::int32_t master = track->GetOutputTrackID();
    track->GetOutputComp()->SetPan(50.0);
    track->GetOutputComp()->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(1000, 0.7f, false, true);
    track->SetSumToMono(true);
    for (const std::uint64_t channels : {6, 4, 1}) {
        const BusTrack::Ptr bus(new BusTrack(AudioFormat::CreateDefaultAudioFormat(channels, kRate), u""));
        session->InsertBusTrack(bus, 0, true);
        session->AssignAudioOutput(track, bus->GetID(), true, true);
        EXPECT_TRUE(track->GetSumToMono()) << channels;
        session->AssignAudioOutput(track, master, true, true);
        EXPECT_EQ(track->GetOutputComp()->GetPan(), 50.0) << channels;
        EXPECT_TRUE(track->GetOutputComp()->HasAutomatedParameters()) << channels;
        EXPECT_TRUE(track->GetSumToMono()) << channels;
    }
}

TEST_F(RunningSession, AMonoTrackOnTheSamePortLeavesTheSessionStereo) {
    AddClip(AddTrack(), 0);
    const Channels expected = Mix(0);
    const AudioClipTrack::Ptr mono = AudioClipTrack::Create(AudioFormat::CreateDefaultAudioFormat(1, kRate), u"");
    session->AppendAudioClipTrack(mono);
    session->AssignAudioOutputPort(mono, AudioTrack::kFirstPort, true);
    Playback playback(CreateRenderer());
    ExpectSame(Play(playback, 0), expected, kTolerance);
}

TEST_F(RunningSession, AWiderTrackThatComesToAPortIsHeardWhole) {
    const auto mono = MultitrackSequence::Create({}, zodedezezuriz::CreateMonoChannelLayout(), kRate);
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0);
    session->RemoveAudioTrack(track->GetIndex());
    Playback playback(MultitrackSequenceRenderer::Create(mono, nullptr, kRenderingContext_Playback));
    Play(playback, 0);
    mono->AppendAudioClipTrack(track);
    mono->AssignAudioOutputPort(track, AudioTrack::kFirstPort, true);
    playback.Play(3 * kBlock);  // fades in
    const Channels heard = playback.Play(kBlock);
    ExpectSame(heard, Play(playback, 4 * kBlock), kTolerance);
    EXPECT_NE(heard[0], heard[1]);
}

TEST_F(RunningSession, ClipsAreReadAheadAsFarWhenTheirTrackCameBack) {
    const test::TestFilter::Installation slow{5000};
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0);
    AddEffect(session->GetAudioTrackGroup()->GetMasterTrack()->GetAudioFilterComponentRack(), test::TestFilter::kID);
    Playback playback(CreateRenderer());
    Play(playback, 0);
    EXPECT_EQ(clip->GetTrackInitialDelay(), 5000);
    const std::int32_t index = track->GetIndex();
    session->RemoveAudioTrack(index);
    session->InsertAudioClipTrack(track, index, true);
    playback.Play(kBlock);
    playback.GetRenderer().PumpMessages();
    EXPECT_EQ(clip->GetTrackInitialDelay(), 5000);
}

// The bass is not heard in the reverb either.
TEST_F(RunningSession, SoloSilencesTheSendsOfOthers) {
    const AudioClipTrack::Ptr voice = AddTrack(), bass = AddTrack();
    AddClip(voice, 0);
    const BusTrack::Ptr reverb(new BusTrack(session->GetAudioFormat(), u""));
    session->InsertBusTrack(reverb, 0, true);
    for (const auto& track : {voice, bass}) {
        session->AssignAudioSend(track, 0, reverb->GetID(), -1);
        track->GetAudioSendComponent(0)->SetPrePost(true);
        track->GetAudioSendComponent(0)->SetParam(AudioSendComponent::kPower, 1.0f);
        track->GetAudioSendComponent(0)->SetParam(AudioSendComponent::kLevel, 1.0f);
    }
    const Channels voiceAlone = Mix(0);
    AddClip(bass, 0);
    session->GetAudioTrackGroup()->SetTrackSolo(voice, true, false, false);
    Playback playback(CreateRenderer());
    ExpectSame(Play(playback, 0), voiceAlone, kTolerance);
}

TEST_F(RunningSession, TracksStayTogetherWhenALatencyChangesWhileTheyPlay) {
    AddClip(AddTrack(), 0, 200000);
    const AudioClipTrack::Ptr track = AddTrack();
    const AudioSourceSequenceClip::Ptr clip = AddClip(track, 0, 200000);
    Playback playback(CreateRenderer());
    for (const auto& rack : {track->GetAudioFilterComponentRack(), clip->GetAudioFilterComponentRack(),
                             session->GetAudioTrackGroup()->GetMasterTrack()->GetAudioFilterComponentRack()}) {
        const boost::intrusive_ptr<test::LookAhead> effect(new test::LookAhead);
        const AudioFilterComponent::Ptr component(new AudioFilterComponent(session->GetAudioFormat()));
        component->SetVtComponent(effect);
        rack->SetSlotInfo(0, {component, true}, false, nullptr);
        ExpectSame(Play(playback, 0), Mix(0), kTolerance);
        for (std::int64_t position = kBlock; const std::int64_t latency : {700, 300, 0}) {
            effect->Turn(latency);
            EXPECT_EQ(rack->GetInitialDelay(), latency);
            for (int i = 0; i < 6; ++i, position += kBlock) playback.Play(kBlock);  // what was on its way goes by
            ExpectSame(playback.Play(kBlock), Mix(position), kTolerance);
            position += kBlock;
        }
        playback.GetRenderer().Stop();
        effect->Turn(500);
        EXPECT_EQ(rack->GetInitialDelay(), 500) << "at rest too";
        rack->RemoveSlotEffect(0, nullptr, true);
        effect->Turn(0);
    }
}

}  // namespace
}  // namespace vtb
