/*
 * Builds an eight-bar stereo session around the guitar take: tracks first, then a bus, then the
 * master. All positions are multiples of the bar and beat lengths from band, so every part lands
 * on one common grid. Arrange does the work in order, and SetParameter and SetVolumeEnvelope serve
 * it for effect settings and volume ramps. An effect has to sit in its slot before its parameters
 * can be set, and a bus has to be in the session before tracks are led to it.
 */
#include "Song.h"

#include "Band.h"
#include "host/Host.h"
#include "vtbackend/layers/lumaudiofilters/HardLimiter.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"

#include <iostream>
#include <map>

using namespace vtb;
using namespace lumaudiofilters;
using band::kBar;
using band::kBeat;

namespace {

/// In the unit that the effect shows, such as Hz or dB.
void SetParameter(AudioFilterComponentRack& ioRack, std::uint32_t inSlot, std::uint32_t inIndex, float inValue) {
    // The rack takes normalized values only, so the effect's own description of the parameter
    // converts the shown unit. The slot must already hold an effect.
    const auto parameter = ioRack.GetSlotEffect(inSlot)->GetParameterInfo(inIndex);
    ioRack.GetSlotVtComp(inSlot)->SetParam(inIndex, parameter->GetNormalizedValue(inValue));
}

/// Gains by time. Between them the fader moves in a straight line.
void SetVolumeEnvelope(AudioTrack& ioTrack, const std::map<std::int64_t, float>& inGains) {
    // Buses and the master pass through here as well as plain tracks, each with a fader of its
    // own.
    const auto volume =
        ioTrack.GetFaderComp()->GetAudioParameterList()->GetSharedAudioParameter(AudioFaderComponent::kVolume);
    // The map hands the keyframes over in ascending time and holds one gain for each time.
    for (const auto& [time, gain] : inGains)
        volume->GetKeyframeContainer()->InsertKeyframe(time, volume->GetNormalizer()->GetNormalizedValue(gain), false,
                                                       true);
}

}  // namespace

Song Arrange(const AudioSourceSequence::Ptr& inGuitar) {
    const auto session = MultitrackSequence::Create(u"Song", zodedezezuriz::CreateStereoChannelLayout(), band::kRate);
    const auto master = session->GetAudioTrackGroup()->GetMasterTrack();

    std::cout << "Put the guitar on a track, twice\n";
    const auto guitar = host::AddTrack(*session, u"Guitar");
    host::AddClip(*session, guitar, inGuitar, 0, 4 * kBar);
    host::AddClip(*session, guitar, inGuitar, 4 * kBar, 8 * kBar);
    // The ramp spans two beats, with the bar line where the bells enter in its middle.
    SetVolumeEnvelope(*guitar, {{4 * kBar - kBeat, 1.0f}, {4 * kBar + kBeat, 0.4f}});  // makes room for the bells

    std::cout << "Add bells, bass and drums\n";
    const auto bells = host::AddTrack(*session, u"Bells");
    host::AddClip(*session, bells, band::PlayBells(), 4 * kBar, 8 * kBar)
        ->SetFadeInParams({.start = 0, .end = kBar, .fadeIn = true});
    const auto bass = host::AddTrack(*session, u"Bass");
    host::AddClip(*session, bass, band::PlayBass(), 4 * kBar, 8 * kBar);
    const auto drums = host::AddTrack(*session, u"Drums");
    // Looping lets a shorter pattern fill the six bars of the clip.
    host::AddClip(*session, drums, band::PlayDrums(), 2 * kBar, 8 * kBar)->SetLooped(true);

    std::cout << "Lead bass and drums to a bus with an equalizer, which gets louder\n";
    const BusTrack::Ptr rhythm(new BusTrack(session->GetAudioFormat(), u"Rhythm"));
    session->InsertBusTrack(rhythm, drums->GetIndex() + 1, true);
    for (const auto& track : {bass, drums}) session->AssignAudioOutput(track, rhythm->GetID(), true, true);
    const auto equalizer = rhythm->GetAudioFilterComponentRack();
    equalizer->SetSlotEffect(0, kParametricEQID, true, nullptr);
    SetParameter(*equalizer, 0, ParametricEQ::GetIndex(4, ParametricEQ::kGain), 6);  // dB, of the highest band
    // The rise starts where the drums enter and ends where the bass joins them.
    SetVolumeEnvelope(*rhythm, {{2 * kBar, 0.1f}, {4 * kBar, 0.8f}});

    std::cout << "Limit the master, and fade it out\n";
    const auto limiter = master->GetAudioFilterComponentRack();
    limiter->SetSlotEffect(0, kHardLimiterID, true, nullptr);
    SetParameter(*limiter, 0, HardLimiter::kMaximumLevel, -1);  // dB
    SetVolumeEnvelope(*master, {{7 * kBar, 1.0f}, {8 * kBar, 0.0f}});

    const auto mark = [](const char16_t* inName, std::int64_t inStart) {
        return Marker::Ptr(new Marker(inName, kMarkerType_Cue, inStart, 0, u""));
    };
    // The markers stand where the arrangement changes. They travel beside the session, and
    // main.cpp adds them to the mixdown.
    return {session, {mark(u"Guitar", 0), mark(u"Drums", 2 * kBar), mark(u"All", 4 * kBar), mark(u"End", 7 * kBar)}};
}
