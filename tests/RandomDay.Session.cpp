#include "RandomDay.h"

#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"

#include <gtest/gtest.h>

namespace test {

using namespace vtb;

void RandomDay::OpenSession() {
    if (mIsDiskFull) return;
    if (!mPlayback.take || mPlayback.track) Stop();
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

/// The user lowers the volume of a track for a while, as the session plays. From then on it moves as he did it.
void RandomDay::Ride() {
    constexpr int kMoves = 60;
    constexpr float kDepth = 0.2f;
    constexpr float kThinningError = 0.1f;  // what lies near a line through others is left out
    if (mPlayback.track) return;
    const auto fader = mSession->PickTrack()->GetFaderComp();
    const auto getVolume = [parameter = fader->GetAudioParameterList()->GetSharedAudioParameter(
                                AudioFaderComponent::kVolume)](std::int64_t inPosition) {
        const auto envelope = parameter->GetKeyframeContainer();
        return envelope->IsEmpty() ? parameter->GetParameterValue()
                                   : parameter->GetNormalizer()->GetOriginalValue(envelope->GetValue(inPosition));
    };
    std::vector<float> volumes;  // by position
    for (std::int64_t i = 0; i < 2 * RandomSession::kLength; ++i) volumes.push_back(getVolume(i));
    const std::int64_t start = Pick(RandomSession::kLength / 2);
    Use({.player = PickPlayer(mSession->windows)});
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
    mSession->isAutomated = true;
    Samples ridden;
    for (std::int64_t i = 0; i < std::ssize(volumes); ++i) ridden.push_back(getVolume(i));
    ExpectSame(ridden, volumes, kThinningError);
}

void RandomDay::ReloadEffects() {
    if (mPlayback.track) return;
    Disturb(nullptr);
    mSession->ReloadEffects();
}

/// The clip follows each edit of the take. One of another rate than the session's is silent there.
void RandomDay::PutOnTrack() {
    Disturb(nullptr);
    const auto group = mSession->document->GetAudioTrackGroup();
    const auto track =
        *(group->AudioClipTrackBegin() + Pick(static_cast<std::int64_t>(group->GetAudioClipTrackCount())));
    const std::int64_t start = Pick(RandomSession::kLength), length = 1 + Pick(2000);
    const auto clip = AudioSourceSequenceClip::CreateClip(start, start + length, Pick(2000),
                                                          mSession->document->GetAudioFormat(), PickTake()->document);
    clip->SetZOrder(mSession->document->GetMaxZOrder() + 1);
    mSession->document->AddAudioSourceSequenceClip(clip, track, true, true);
}

}  // namespace test
