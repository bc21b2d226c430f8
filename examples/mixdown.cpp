/// Plays two recordings at once: a session with a track for each, the second one softer and fading in, mixed down into
/// a new file.
///
///     mixdown ONE.wav OTHER.wav MIX.wav
#include "host/Host.h"

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("mixdown ONE.wav OTHER.wav MIX.wav", inCount == 4, [&] {
        const host::Media first = host::Open(inArguments[1]).Wait(), second = host::Open(inArguments[2]).Wait();
        const host::Document one = first.document, other = second.document;
        const int rate = one->GetSampleRate();
        host::Convert(second, rate, other->GetChannelLayout()).Wait();
        const auto session = vtb::MultitrackSequence::Create(u"Mix", zodedezezuriz::CreateStereoChannelLayout(),
                                                             static_cast<std::uint32_t>(rate));
        host::AddClip(*session, host::AddTrack(*session, u"One"), one, 0, one->GetDuration());

        const auto track = host::AddTrack(*session, u"Other");
        const auto clip = host::AddClip(*session, track, other, 0, other->GetDuration());
        track->SetFaderGain(0.5f);
        clip->SetFadeInParams({.start = 0, .end = rate, .fadeIn = true});

        host::Save(host::MixDown(*session).Wait(), inArguments[3]).Wait();
    });
}
