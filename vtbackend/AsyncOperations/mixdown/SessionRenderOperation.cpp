#include "vtbackend/AsyncOperations/mixdown/SessionRenderOperation.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <utility>

namespace vtb {

namespace {

constexpr std::int64_t kLongestPauseInSeconds = 1;  // echoes may be so far apart

void RefuseMissingEffects(const AudioFilterComponentRack& inRack) {
    if (const auto effect = inRack.GetMissingEffect())
        throw AsyncOperationException(CreateEffectMissingError(effect->GetDisplayName()));
}

void RefuseOtherRate(const AudioClip& inClip, int inRate) {
    const int rate = inClip.GetAudioFormat().GetSampleRate();
    if (rate == inRate || inClip.IsOffline()) return;
    const auto toText = [](int inNumber) { return vidavad::utility::AsciiToUTF16(std::to_string(inNumber)); };
    FailOperation(
        vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ClipRateError=The clip \"@0\" has a sample rate of @1 Hz and "
                         "the session one of @2 Hz, so it would be missing in the result.",
                         inClip.GetName(), toText(rate), toText(inRate)));
}

void RefuseBusy(const AudioClip& inClip) {
    if (!inClip.IsBusy() || inClip.IsMuted(true)) return;
    FailOperation(
        vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ClipBusyError=The clip \"@0\" is still being worked on, so it "
                         "would be missing in the result.",
                         inClip.GetName()));
}

}  // namespace

SessionRenderOperation::SessionRenderOperation(const vidavad::UTF16String& inProgressDescription,
                                               const vidavad::UTF16String& inGeneralDescription, DocumentPtr inDocument)
    : RenderOperation(inProgressDescription, inGeneralDescription), mDocument(std::move(inDocument)) {}

SessionRenderOperation::~SessionRenderOperation() = default;

void SessionRenderOperation::ReleaseSnapshot() {
    mRenderer.reset();
    mDocument.reset();
}

void SessionRenderOperation::TellMissingSound() {
    const auto tracks = mDocument->GetAudioTrackGroup();
    for (std::int32_t i = 0; i < tracks->GetNumTracks(); ++i) {
        const AudioTrack::Ptr track = tracks->GetAudioTrackAtIndex(i);
        RefuseMissingEffects(*track->GetAudioFilterComponentRack());
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track.get());
        ClipContainer::ClipVector clips;
        if (clipTrack && !clipTrack->GetPreRenderedFile()) clipTrack->GetClips(clips);
        for (const Clip::Ptr& clip : clips) {
            const auto* const audioClip = dynamic_cast<const AudioClip*>(clip.get());
            if (!audioClip) continue;
            RefuseOtherRate(*audioClip, mDocument->GetSampleRate());
            RefuseBusy(*audioClip);
            if (audioClip->IsOffline() && !audioClip->IsMuted(true)) WarnOfOffline(audioClip->GetName());
            if (audioClip->HasRack()) RefuseMissingEffects(*audioClip->GetAudioFilterComponentRack());
        }
    }
}

/// Who can't find a file any more still wants his mix.
void SessionRenderOperation::WarnOfOffline(const vidavad::UTF16String& inClip) {
    Warn(
        vidavad::ZString("$$$/VtBackEnd/AsyncOperation/ClipOffline=The audio of the clip \"@0\" is not there, so it is "
                         "missing in the result.",
                         inClip));
}

RenderOperation::RendererRun SessionRenderOperation::PrepareRun(std::int64_t inStart, std::int64_t inLength,
                                                                bool inTail,
                                                                const zodedezezuriz::AudioFormat& inFormat) {
    RefuseOtherSampleRate(*mDocument, inFormat);
    TellMissingSound();
    const std::int64_t rate = mDocument->GetSampleRate();
    return {.start = inStart,
            .length = inLength,
            .tail = inTail ? kLongestTailInSeconds * rate : 0,
            .pause = kLongestPauseInSeconds * rate,
            .largestBlock = perf::GetSequenceRendererBlockSize(),
            .outputPort = mDocument->GetAudioTrackGroup()->GetMasterTrack()->GetOutputPortID(),
            .channels = GetFirstChannels(inFormat.GetChannelCount())};
}

}  // namespace vtb
