#include "Session.h"

#include "Engine.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"

namespace host {

using namespace vtb;

AudioClipTrack::Ptr AddTrack(MultitrackSequence& ioSession, const vidavad::UTF16String& inName) {
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(ioSession.GetAudioFormat(), inName);
    ioSession.AppendAudioClipTrack(track);
    return track;
}

AudioSourceSequenceClip::Ptr AddClip(MultitrackSequence& ioSession, const AudioClipTrack::Ptr& inTrack,
                                     const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart,
                                     std::int64_t inEnd) {
    const auto clip = AudioSourceSequenceClip::CreateClip(inStart, inEnd, 0, inDocument->GetAudioFormat(), inDocument);
    clip->SetName(inDocument->GetName());
    clip->SetZOrder(ioSession.GetMaxZOrder() + 1);
    ioSession.AddAudioSourceSequenceClip(clip, inTrack, true, true);
    return clip;
}

AudioSourceSequence::Ptr MixDown(const MultitrackSequence& inSession) {
    // A copy is rendered, so that the session can be played and edited meanwhile.
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"Mix down " + inSession.GetName(), inSession.GetName(), inSession.Clone(false),
                                       0, inSession.GetContentDuration(), false));
    Run(mixdown);
    AudioSelection audio;
    mixdown->GetAudioData(audio);
    return AudioSourceSequence::Create(inSession.GetName(), audio, zodedezezuriz::kAudioSampleType_Float32);
}

}  // namespace host
