// Copies of audio tracks.
#include "vtbackend/multitrack/AudioTrack.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

namespace vtb {

// Passing this makes a counted pointer for the time of the call, so the track must already be held
// by a Ptr: otherwise the count would fall back to zero and delete it.
AudioTrack::Ptr AudioTrack::Clone() {
    const Ptr clone(new AudioTrack(mFormat));
    clone->Copy(this);
    return clone;
}

// The ID is copied as well, so it doesn't tell the two tracks apart. A source without a rack
// leaves the one here in place.
void AudioTrack::Copy(Ptr inSource) {
    SetOutputTrackID(inSource->mOutputTrackID);
    SetInputPortID(inSource->mInputPortID);
    SetOutputPortID(inSource->mOutputPortID);
    SetIndex(inSource->GetIndex());
    SetID(inSource->GetID());
    mNullInputPort = inSource->mNullInputPort;
    mNullOutputPort = inSource->mNullOutputPort;
    SetSolo(inSource->mSolo);
    SetSoloSafe(inSource->mSoloSafe);
    SetMuting(inSource->IsMuting());
    SetMute(inSource->IsMute());
    SetAutomationVisibilityState(inSource->GetAutomationVisibilityState());
    SetAutomationMode(inSource->mAutomationMode);
    SetHeight(inSource->GetHeight());
    SetHue(inSource->GetHue());
    mEditParameters = inSource->mEditParameters;
    for (std::int32_t i = 0; i < kSendCount; ++i) CopySend(i, *inSource);
    if (inSource->mRack) SetRack(inSource->mRack->Clone(false));
    CopyComponents(*inSource);
}

void AudioTrack::CopySend(std::int32_t inIndex, const AudioTrack& inSource) {
    const auto source = inSource.GetAudioSendComponent(inIndex);
    const auto send = GetAudioSendComponent(inIndex);
    // As an ordinary send it would be heard there. The effect that it fed belongs to the source's document.
    const bool feedsSideChain = source->GetSideChainComponent() || send->GetSideChainComponent();
    // A side chain on either end is enough to leave the copied send without a destination. Its own
    // settings are still copied below.
    const std::int32_t destination = feedsSideChain ? kNoTrack : inSource.GetSendDestTrackID(inIndex);
    AssignAudioSend(inIndex, destination,
                    destination == kNoTrack ? zodedezezuriz::AudioFormat() : source->GetOutputFormat(), nullptr);
    send->Copy(source);
    send->CopyOutputComponent(*source);
}

// Invert and EQ are expected on both tracks. Mute and fader are copied only where both have one,
// while the output is replaced by a clone, so this track needs none beforehand.
void AudioTrack::CopyComponents(const AudioTrack& inSource) {
    mInvert->Copy(inSource.mInvert);
    if (mMute && inSource.mMute) mMute->Copy(inSource.mMute);
    if (mFader && inSource.mFader) mFader->Copy(inSource.mFader);
    if (inSource.mOutput) mOutput = inSource.mOutput->Clone();
    mEQ->Copy(inSource.mEQ);
}

}  // namespace vtb
