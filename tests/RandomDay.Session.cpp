#include "RandomDay.h"

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"

#include <gtest/gtest.h>

namespace test {

using namespace vtb;

RandomDay::SessionPtr& RandomDay::PickSession() {
    const std::int64_t index = Pick(std::ssize(mSessions));
    Tell(" session ", index + 1);
    return mSessions[static_cast<std::size_t>(index)];
}

/// Which means that its tracks must stay.
bool RandomDay::IsRecordedIn(const SessionPtr& inSession) const {
    return mPlayback.track && mPlayback.session == inSession;
}

void RandomDay::OpenSession() {
    if (mIsDiskFull) return;
    SessionPtr& session = PickSession();
    const bool isInUse = mPlayback.session == session;
    session = std::make_shared<Session>(mRandom());
    if (isInUse) Vanish();
}

void RandomDay::ChangeSession() {
    const SessionPtr session = PickSession();
    Disturb(session);
    session->Edit();
}

void RandomDay::Automate() {
    const SessionPtr session = PickSession();
    Disturb(session);
    session->Automate();
    session->isAutomated = true;
}

/// The user lowers the volume of a track for a while, as the session plays. From then on it moves as he did it.
void RandomDay::Ride() {
    constexpr int kMoves = 60;
    constexpr float kDepth = 0.2f;
    constexpr float kThinningError = 0.1f;  // what lies near a line through others is left out
    const SessionPtr session = PickSession();
    if (IsRecordedIn(session)) return;
    const RandomSession::TrackPtr track = session->PickTrack();
    if (!track->GetPreFader())  // nobody writes a fader whose work lies in a file
        session->document->SetPreRenderedFile(boost::dynamic_pointer_cast<AudioClipTrack>(track), nullptr);
    const auto fader = track->GetFaderComp();
    const auto getVolume = [parameter = fader->GetAudioParameterList()->GetSharedAudioParameter(
                                AudioFaderComponent::kVolume)](std::int64_t inPosition) {
        const auto envelope = parameter->GetKeyframeContainer();
        return envelope->IsEmpty() ? parameter->GetParameterValue()
                                   : parameter->GetNormalizer()->GetOriginalValue(envelope->GetValue(inPosition));
    };
    std::vector<float> volumes;  // by position
    for (std::int64_t i = 0; i < 2 * RandomSession::kLength; ++i) volumes.push_back(getVolume(i));
    const std::int64_t start = Pick(RandomSession::kLength / 2);
    Use({.player = PickPlayer(session->windows), .session = session});
    mPlayback.player->SetSpeed(1.0f);
    mPlayback.player->SetLooping(false);
    mPlayback.player->SetPosition(start);
    const std::array modes{kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch};
    fader->SetAutomationModeOnAllParameters(modes[static_cast<std::size_t>(Pick(std::ssize(modes)))]);
    Tell(" from ", start, ", mode ", fader->GetAudioParameterList()->GetAutomationMode(AudioFaderComponent::kVolume));
    AudioComponent::SetMinimumTimeIntervalThinning(false);  // each move is kept
    Press(&zedevirav::Player::Play);
    for (int i = 0; i < kMoves && mPlayback.player; ++i) {
        const std::int64_t position = mPlayback.player->GetPosition();
        const float share = static_cast<float>(i) / kMoves;
        const float volume = volumes[static_cast<std::size_t>(position)] * (1 - kDepth * 4 * share * (1 - share));
        fader->SetParam(AudioFaderComponent::kVolume, volume);
        mDevice.Start({static_cast<std::uint32_t>(1 + Pick(kLongestAutomatedCycle))});
        mDevice.Finish();
        std::fill(volumes.begin() + position, volumes.begin() + mPlayback.player->GetPosition(), volume);
    }
    Stop();
    fader->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    session->isAutomated = true;
    Samples ridden;
    for (std::int64_t i = 0; i < std::ssize(volumes); ++i) ridden.push_back(getVolume(i));
    ExpectSame(ridden, volumes, kThinningError);
}

void RandomDay::ReloadEffects() {
    const SessionPtr session = PickSession();
    Disturb(session);
    session->ReloadEffects();
}

void RandomDay::TakeFreezeBack() {
    const SessionPtr session = PickSession();
    Disturb(session);
    session->TakeFreezeBack();
}

/// The clip follows each edit of the take. One of another rate than the session's is silent there.
void RandomDay::PutOnTrack() {
    const SessionPtr session = PickSession();
    Disturb(session);
    const AudioClipTrack::Ptr track = session->PickClipTrack();
    const std::int64_t start = Pick(RandomSession::kLength), length = 1 + Pick(2000);
    const auto clip = AudioSourceSequenceClip::CreateClip(start, start + length, Pick(2000),
                                                          session->document->GetAudioFormat(), PickTake()->document);
    clip->SetZOrder(session->document->GetMaxZOrder() + 1);
    session->document->AddAudioSourceSequenceClip(clip, track, true, true);
}

}  // namespace test
