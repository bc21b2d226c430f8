#include "Host.h"

#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"

namespace host {

using namespace vtb;
using NewPlayerFactory::PlayerPtr;

AudioClipTrack::Ptr AddTrack(MultitrackSequence& ioSession, const vidavad::UTF16String& inName) {
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(ioSession.GetAudioFormat(), inName);
    ioSession.AppendAudioClipTrack(track);
    return track;
}

AudioSourceSequenceClip::Ptr AddClip(MultitrackSequence& ioSession, const AudioClipTrack::Ptr& inTrack,
                                     const Document& inDocument, std::int64_t inStart, std::int64_t inEnd) {
    if (inDocument->GetSampleRate() != ioSession.GetSampleRate())
        throw std::runtime_error("The document has another sample rate than the session, which would not play it.");
    const auto clip = AudioSourceSequenceClip::CreateClip(inStart, inEnd, 0, inDocument->GetAudioFormat(), inDocument);
    clip->SetName(inDocument->GetName());
    clip->SetZOrder(ioSession.GetMaxZOrder() + 1);
    ioSession.AddAudioSourceSequenceClip(clip, inTrack, true, true);
    return clip;
}

Work<Media> MixDown(const MultitrackSequence& inSession) {
    const std::int64_t length = inSession.GetValidContentDuration();
    if (length == 0) throw std::runtime_error("There is nothing to be heard in the session.");
    const std::u16string name = inSession.GetName();
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"Mix down " + name, name, inSession.Clone(false), 0, length, /*inTail*/ true));
    return {mixdown, [=] {
                AudioSelection audio;
                mixdown->GetAudioData(audio);
                return Media(AudioSourceSequence::Create(name, audio, zodedezezuriz::kAudioSampleType_Float32));
            }};
}

PlayerPtr Connect(const PlayerPtr& inPlayer) {
    // One that is in use stays so, until it is unplugged.
    if (!lumaudiodevice::GetCurrentDevice() && !lumaudiodevice::UseHardwareDevice({}))
        throw std::runtime_error("There is no sound device.");
    ActivePlayerManager::Get().SetActivePlayer(inPlayer);
    static int sConnections = 0;  // the last one counts, also of the same player
    return {inPlayer.get(), [inPlayer, connection = ++sConnections](auto*) {
                if (connection == sConnections) ActivePlayerManager::Get().SetActivePlayer({});
            }};
}

static void PlayUntil(std::int64_t inEnd, const PlayerPtr& inPlayer) {
    const PlayerPtr player = Connect(inPlayer);
    player->SetEndTime(inEnd);
    player->SetStopAtEndTime(true);
    player->Play();
    RunMainLoopUntil([&] { return player->IsStopped(); });
}

void Play(const AudioSourceSequence::Ptr& inDocument) {
    PlayUntil(inDocument->GetDuration(), NewPlayerFactory::Create(inDocument));
}

void Play(const MultitrackSequence::Ptr& inSession) {
    PlayUntil(inSession->GetContentDuration(), NewPlayerFactory::Create(inSession));  // its duration is ahead of that
}

}  // namespace host
