/// Mixes music and a voice, with an effect of its own that makes the music softer while somebody speaks.
///
///     duck MUSIC.wav VOICE.wav MIX.wav
#include "effect/Ducker.h"
#include "host/Host.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("duck MUSIC.wav VOICE.wav MIX.wav", inCount == 4, [&] {
        // The rack below is given nothing but the id, so the factory has to know it by then.
        Ducker::Register();
        const host::Media music = host::Open(inArguments[1]).Wait(), voice = host::Open(inArguments[2]).Wait();
        const int rate = music.document->GetSampleRate();
        // The session runs at the music's rate. The voice is brought to it first, so that the
        // duration read for its clip below counts samples of that rate.
        host::Convert(voice, rate, voice.document->GetChannelLayout()).Wait();
        const auto session = vtb::MultitrackSequence::Create(u"Mix", zodedezezuriz::CreateStereoChannelLayout(),
                                                             static_cast<std::uint32_t>(rate));
        const auto musicTrack = host::AddTrack(*session, u"Music"), voiceTrack = host::AddTrack(*session, u"Voice");
        host::AddClip(*session, musicTrack, music.document, 0, music.document->GetDuration());
        host::AddClip(*session, voiceTrack, voice.document, 0, voice.document->GetDuration());

        constexpr int kSlot = 0, kSend = 0;
        musicTrack->GetAudioFilterComponentRack()->SetSlotEffect(kSlot, Ducker::kID, true, nullptr);
        // The voice track feeds the slot that holds the ducker, not the music track's own sound.
        // There it arrives as the side chain that the effect listens to.
        session->AssignAudioSend(voiceTrack, kSend, musicTrack->GetID(), kSlot);
        const auto send = voiceTrack->GetAudioSendComponent(kSend);
        send->SetBypass(false);
        send->SetParam(vtb::AudioSendComponent::kLevel, 1.0f);

        // Each Wait lets one step end before the next uses its result, and the last keeps the
        // engine running until the file is written.
        host::Save(host::MixDown(*session).Wait(), inArguments[3]).Wait();
    });
}
