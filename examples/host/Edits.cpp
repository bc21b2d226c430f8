#include "Edits.h"

#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFadeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/NormalizeRenderOperation.h"
#include "vtbackend/AudioSourceSequence/EditFades.h"
#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>
#include <cmath>

namespace host {

using namespace vtb;
using lumaudiofilterhost::PresetData;

namespace {

void Check(bool inIsTaken) {
    if (!inIsTaken) throw std::runtime_error("The edit doesn't fit the document.");
}

AudioSourceChannelGroup GetAllChannels(const AudioSourceSequence& inDocument) {
    return {inDocument.ChannelBegin(), inDocument.ChannelEnd()};
}

void SetHeard(const Media& inMedia, State inState) {
    inMedia.document->SetMasterGain(inState.gain);
    inMedia.document->SetFadeParams(inState.fade);
    if (!(Keep(inMedia).effects == inState.effects))
        inMedia.document->GetAudioFilterComponentRack()->LoadSettings(PresetData(inState.effects));
}

/// When in the day, or in a film, the document begins, where the file tells it.
template <class Move>
void MoveTimecode(XmpMetadata& ioMetadata, const Move& inMove) {
    std::int64_t time = 0;
    if (ioMetadata.GetBwfTimeOffset(time)) ioMetadata.SetBwfTimeOffset(std::max<std::int64_t>(inMove(time), 0));
}

/// A stretch has got another length, 0 when it was taken out. Of an empty one, something was put in.
void FollowSound(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, std::int64_t inLength) {
    const std::int64_t growth = inLength - (inEnd - inStart);
    const auto move = [=](std::int64_t inPosition) {
        if (inPosition >= inEnd) return inPosition + growth;
        const double share = static_cast<double>(inPosition - inStart) / static_cast<double>(inEnd - inStart);
        return inPosition <= inStart ? inPosition : inStart + std::int64_t(share * static_cast<double>(inLength));
    };
    for (const Marker::Ptr& marker : inMedia.markers->GetAllMarkers()) {
        const std::int64_t start = marker->GetStart(), end = start + marker->GetLength();
        const bool isGone = inLength == 0 && start >= inStart && start < inEnd && end <= inEnd;
        if (isGone) inMedia.markers->RemoveMarker(marker);
        marker->SetStartAndLength(move(start), move(end) - move(start), false);
    }
    if (inStart == 0 && (inEnd == 0 || inLength == 0))
        MoveTimecode(*inMedia.metadata, [=](std::int64_t inTime) { return inTime - growth; });
}

void Replace(const Document& inDocument, std::int64_t inStart, std::int64_t inEnd, AudioSelection inAudio,
             std::int64_t inLongestFade) {
    // With fewer channels the others would stay where they are.
    Check(inStart <= inEnd && inAudio.size() == inDocument->GetChannelCount());
    SetStartOffsetOfSelection(inAudio, inStart);
    const auto [startFade, endFade] = CrossfadeUtils::CreateFadesForReplaceAudio(
        inDocument, inAudio, inStart, inEnd - inStart, GetSelectionLength(inAudio), inLongestFade);
    Check(inDocument->ReplaceAudio(inStart, inEnd, inAudio) && inDocument->ReplaceAudio(startFade) &&
          inDocument->ReplaceAudio(endFade));
}

/// What comes of the operation is put in place, unless somebody has made another change meanwhile.
Work<> Change(const Media& inMedia, const AsyncOperation::Ptr& inOperation, const std::function<void()>& inPutInPlace) {
    return {inOperation, [=, before = Keep(inMedia)] {
                if (!SoundTheSame(Keep(inMedia), before))
                    throw std::runtime_error("The audio has been changed meanwhile, and stays as it is now.");
                inPutInPlace();
            }};
}

bool AreSame(const AudioSelection::value_type& inLeft, const AudioSelection::value_type& inRight) {
    const PieceTable *const left = inLeft.second.blocks.GetPieces(), *const right = inRight.second.blocks.GetPieces();
    if (!left || !right) return left == right;  // none where there is no audio
    return left->GetPieces(0, left->GetLength()) == right->GetPieces(0, right->GetLength());
}

/// Gets the audio piece by piece, on a thread of the engine.
struct PauseFinder : AudioAnalyzer {
    explicit PauseFinder(double inLoudest) : loudest(inLoudest) {}
    bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) override {
        float** const channels = ioChunk.GetBuffersAsFloats();
        for (std::int64_t i = 0; i < ioChunk.GetFrameCount(); ++i) {
            if (std::any_of(channels, channels + ioChunk.GetChannelCount(),
                            [&](const float* inSamples) { return std::abs(inSamples[i]) > loudest; }))
                continue;
            if (pauses.empty() || pauses.back().end != inPosition + i)
                pauses.emplace_back(inPosition + i, inPosition + i);
            ++pauses.back().end;
        }
        return true;
    }
    void FinalizeIteration(int) override {}
    void Finalize() override {}

    const double loudest;
    Stretches pauses;
};

}  // namespace

State Keep(const Media& inMedia) {
    AudioSourceSequence& document = *inMedia.document;
    State state{
        .format = document.GetAudioFormat(), .gain = document.GetMasterGain(), .fade = document.GetFadeParams()};
    document.CopyAllBlocksInTimeRange(state.audio, 0, document.GetDuration());
    PresetData effects(state.effects);
    document.GetAudioFilterComponentRack()->SaveSettings(effects);
    for (const Marker::Ptr& marker : inMedia.markers->GetAllMarkers())
        state.markers.emplace_back(marker, marker->Clone());
    inMedia.metadata->GetBwfTimeOffset(state.timecode);
    return state;
}

void Undo(const Media& inMedia, const State& inBefore) {
    AudioSourceSequence& document = *inMedia.document;
    Check(document.GetAudioFormat() == inBefore.format
              ? document.ReplaceAudio(0, document.GetDuration(), inBefore.audio)
              : document.SetNewFormat(inBefore.format, inBefore.audio));
    SetHeard(inMedia, inBefore);
    inMedia.markers->Clear();
    for (const auto& [marker, contents] : inBefore.markers) {
        marker->SetContents(contents);
        inMedia.markers->AddMarker(marker);
    }
    MoveTimecode(*inMedia.metadata, [&](std::int64_t) { return inBefore.timecode; });
}

bool SoundTheSame(const State& inLeft, const State& inRight) {
    return inLeft.format == inRight.format && inLeft.gain == inRight.gain && inLeft.fade == inRight.fade &&
           inLeft.effects == inRight.effects &&
           std::equal(inLeft.audio.begin(), inLeft.audio.end(), inRight.audio.begin(), inRight.audio.end(), AreSame);
}

void Cut(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd) {
    const Document& document = inMedia.document;
    const std::int64_t end = std::min(inEnd, document->GetDuration()), longestFade = document->GetSampleRate() / 100;
    const AudioSelection joint = CrossfadeUtils::CreateFadesForRippleDelete(document, GetAllChannels(*document),
                                                                            inStart, end - inStart, longestFade);
    Check(document->RemoveAudio(inStart, end, true) && document->ReplaceAudio(joint));
    FollowSound(inMedia, inStart, end, 0);
}

void Paste(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, AudioSelection inAudio,
           std::int64_t inLongestFade) {
    const std::int64_t end = std::min(inEnd, inMedia.document->GetDuration()), length = GetSelectionLength(inAudio);
    Replace(inMedia.document, inStart, end, std::move(inAudio), inLongestFade);
    FollowSound(inMedia, inStart, end, 0);
    FollowSound(inMedia, inStart, inStart, length);
}

Work<> Append(const Media& inMedia, const Media& inOther, std::int64_t inCrossfade) {
    const Document& document = inMedia.document;
    const Media part(AudioSourceSequence::CreateByCopy(inOther.document, {}, false, false));
    for (const Marker::Ptr& marker : inOther.markers->GetAllMarkers()) part.markers->AddMarker(marker->Clone());
    const Work<> conversion = Convert(part, document->GetSampleRate(), document->GetChannelLayout());
    return {conversion.operation, [=] {
                conversion.finish();
                const std::int64_t end = document->GetDuration();
                const std::int64_t start = end - std::min({inCrossfade, end, part.document->GetDuration() / 2});
                Replace(document, start, end, Keep(part).audio, end - start);
                for (const Marker::Ptr& marker : part.markers->GetAllMarkers()) {
                    marker->SetStartAndLength(start + marker->GetStart(), marker->GetLength(), false);
                    inMedia.markers->AddMarker(marker);
                }
            }};
}

Work<> Convert(const Media& inMedia, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout) {
    const Document& document = inMedia.document;
    ConvertSampleTypeParameters parameters{.sampleRate = inSampleRate, .bitDepth = 32, .channelLayout = inLayout};
    // Speech in the middle stays as loud as it was: two sides that become one are added.
    parameters.firstMixLevel = parameters.secondMixLevel = inLayout.size() == 1 ? 50 : 100;
    parameters.quality = 100;
    parameters.dither = false;
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> conversion(
        new ConvertSampleTypeRenderOperation({}, u"Convert " + document->GetName(), document->GetName(), document,
                                             parameters, /*inReadSpectralAudio*/ false));
    return Change(inMedia, conversion, [=] {
        State heard = Keep(inMedia);
        const std::int64_t length = document->GetDuration(), rate = document->GetSampleRate();
        zodedezezuriz::AudioFormat format = conversion->GetFormat();
        format.SetSampleType(heard.format.GetSampleType());
        AudioSelection audio;
        conversion->GetAudioData(audio);
        Check(document->SetNewFormat(format, audio));
        heard.fade.start = heard.fade.start * inSampleRate / rate;
        heard.fade.end = heard.fade.end * inSampleRate / rate;
        SetHeard(inMedia, heard);  // a new format begins without
        FollowSound(inMedia, 0, length, document->GetDuration());
        MoveTimecode(*inMedia.metadata, [=](std::int64_t inTime) { return inTime * inSampleRate / rate; });
    });
}

Work<> Fade(const Media& inMedia, const FadeParameters& inFade) {
    // Of a copy, since the document may have a fade and effects of its own.
    const std::u16string name = inMedia.document->GetName();
    const Document copy = AudioSourceSequence::CreateByCopy(inMedia.document, name, false, false);
    copy->SetFadeParams(inFade);
    return Apply(inMedia, new AudioFadeRenderOperation(u"Fade " + name, name, copy, GetAllChannels(*copy)));
}

Work<> Level(const Media& inMedia, double inPeak) {
    const Document& document = inMedia.document;
    return Apply(inMedia, new NormalizeRenderOperation(
                              u"Level " + document->GetName(), document->GetName(), document, GetAllChannels(*document),
                              0, document->GetDuration(), /*inNormalizes*/ true, 100 * dsp::DecibelsToGain(inPeak),
                              /*inRemovesDC*/ false, 0, /*inHasEqualGains*/ true, /*inIsSpectral*/ false));
}

Work<> ApplyEffects(const Media& inMedia) {
    const Document& document = inMedia.document;
    // The gain is an effect of its own, rendered together with fade and effects.
    const Work<> rendering =
        Apply(inMedia, new AudioFilterRenderOperation(document->GetAmplifyRenderingComponent(),
                                                      u"Apply effects to " + document->GetName(), document->GetName(),
                                                      document, GetAllChannels(*document), 0, document->GetDuration()));
    return {rendering.operation, [=] {
                rendering.finish();
                document->SetMasterGain(0.0);
                document->ClearFadeParams();
                document->GetAudioFilterComponentRack()->ClearRack();
            }};
}

Work<> Apply(const Media& inMedia, const boost::intrusive_ptr<AsyncSequenceRenderOperation>& inOperation) {
    return Change(inMedia, inOperation, [=] {
        AudioSelection result;
        inOperation->GetAudioData(result);
        const std::int64_t start = inOperation->GetStart(), end = start + inOperation->GetLength();
        Check(inMedia.document->ReplaceAudio(start, end, result));
        FollowSound(inMedia, start, end, GetSelectionLength(result));
    });
}

Work<Stretches> FindPauses(const Document& inDocument, double inLoudest, std::int64_t inShortest) {
    const boost::intrusive_ptr<PauseFinder> finder(new PauseFinder(dsp::DecibelsToGain(inLoudest)));
    return {new AnalyzeAudioSourceSequenceOperation(u"Find pauses in " + inDocument->GetName(), inDocument->GetName(),
                                                    inDocument, /*inChannels: all*/ {}, finder),
            [=] {
                std::erase_if(finder->pauses, [=](const auto& i) { return i.end - i.start < inShortest; });
                return finder->pauses;
            }};
}

}  // namespace host
