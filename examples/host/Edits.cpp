#include "Edits.h"

#include "Engine.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/AudioSourceSequence/EditFades.h"
#include "vtbackend/metadata/RiffMarkers.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>
#include <stdexcept>

namespace host {

using namespace vtb;

namespace {

AudioSourceChannelGroup GetAllChannels(const AudioSourceSequence& inDocument) {
    return {inDocument.ChannelBegin(), inDocument.ChannelEnd()};
}

void Check(bool inIsTaken) {
    if (!inIsTaken) throw std::runtime_error("The edit doesn't fit the document.");
}

/// Those that follow move up, and those that lay in the stretch go.
void CutMarkers(std::vector<Marker::Ptr>& ioMarkers, std::int64_t inStart, std::int64_t inEnd) {
    const auto getEnd = [](const Marker& inMarker) { return inMarker.GetStart() + inMarker.GetLength(); };
    const auto move = [=](std::int64_t inPosition) {
        return inPosition < inEnd ? std::min(inPosition, inStart) : inPosition - (inEnd - inStart);
    };
    std::erase_if(ioMarkers, [&](const Marker::Ptr& inMarker) {
        return inMarker->GetStart() >= inStart && inMarker->GetStart() < inEnd && getEnd(*inMarker) <= inEnd;
    });
    for (const Marker::Ptr& marker : ioMarkers) {
        const std::int64_t start = move(marker->GetStart());
        marker->SetStartAndLength(start, move(getEnd(*marker)) - start, false);
    }
}

}  // namespace

void Cut(const Document& inDocument, std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t longestFade = inDocument->GetSampleRate() / 100;
    const AudioSelection joint = CrossfadeUtils::CreateFadesForRippleDelete(inDocument, GetAllChannels(*inDocument),
                                                                            inStart, inEnd - inStart, longestFade);
    Check(inDocument->RemoveAudio(inStart, inEnd, true) && inDocument->ReplaceAudio(joint));
}

void Cut(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd) {
    Cut(inMedia.document, inStart, inEnd);

    // A file can hold markers in two places: in chunks, which all programs know, and among the other metadata.
    std::vector<Marker::Ptr> markers;
    std::vector<PlayListItem::Ptr> items;
    FerroAudioFileSettings::MetadataList chunks;
    inMedia.settings->GetMetadata(chunks);
    ExtractMarkersFromRiffData(chunks, markers, items);
    CutMarkers(markers, inStart, inEnd);
    InsertMarkersIntoRiffData(chunks, markers, items);
    inMedia.settings->SetMetadata(chunks);

    const int rate = inMedia.document->GetSampleRate();
    inMedia.metadata->GetPrimaryMarkers(markers, rate);
    inMedia.metadata->GetSecondaryMarkers(markers, rate);
    if (markers.empty()) return;
    CutMarkers(markers, inStart, inEnd);
    inMedia.metadata->SetMarkers(markers, rate);
}

void Paste(const Document& inDocument, std::int64_t inStart, std::int64_t inEnd, AudioSelection inAudio,
           std::int64_t inLongestFade) {
    Check(inAudio.size() == inDocument->GetChannelCount());  // else the other channels would stay where they are
    SetStartOffsetOfSelection(inAudio, inStart);
    const auto [startFade, endFade] = CrossfadeUtils::CreateFadesForReplaceAudio(
        inDocument, inAudio, inStart, inEnd - inStart, GetSelectionLength(inAudio), inLongestFade);
    Check(inDocument->ReplaceAudio(inStart, inEnd, inAudio) && inDocument->ReplaceAudio(startFade) &&
          inDocument->ReplaceAudio(endFade));
}

void Append(const Document& inDocument, const Document& inOther, std::int64_t inCrossfade) {
    const std::int64_t end = inDocument->GetDuration();
    const std::int64_t crossfade = std::min({inCrossfade, end, inOther->GetDuration() / 2});
    Paste(inDocument, end - crossfade, end, Keep(inOther), crossfade);
}

AudioSelection Keep(const Document& inDocument) {
    AudioSelection audio;
    inDocument->CopyAllBlocksInTimeRange(audio, 0, inDocument->GetDuration());
    return audio;
}

void Undo(const Document& inDocument, const AudioSelection& inKept) {
    Check(inDocument->ReplaceAudio(0, inDocument->GetDuration(), inKept));
}

void Apply(const boost::intrusive_ptr<AsyncSequenceRenderOperation>& inOperation) {
    Run(inOperation);
    AudioSelection result;
    inOperation->GetAudioData(result);
    const std::int64_t start = inOperation->GetStart();
    Check(inOperation->GetAudioSourceSequence()->ReplaceAudio(start, start + inOperation->GetLength(), result));
}

void ApplyEffects(const Document& inDocument) {
    // The gain is an effect of its own, rendered together with fade and effects.
    Apply(new AudioFilterRenderOperation(inDocument->GetAmplifyRenderingComponent(), u"Apply effects",
                                         inDocument->GetName(), inDocument, GetAllChannels(*inDocument), 0,
                                         inDocument->GetDuration()));
    inDocument->SetMasterGain(0.0);
    inDocument->ClearFadeParams();
    inDocument->GetAudioFilterComponentRack()->ClearRack();
}

void Convert(const Document& inDocument, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout) {
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = inSampleRate;
    parameters.bitDepth = 32;
    parameters.channelLayout = inLayout;
    parameters.firstMixLevel = parameters.secondMixLevel = 100.0;  // as loud as before; by default nearly silent
    parameters.quality = 100.0;
    parameters.dither = false;
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> conversion(new ConvertSampleTypeRenderOperation(
        {}, u"Convert " + inDocument->GetName(), inDocument->GetName(), inDocument, parameters, false));
    Run(conversion);
    AudioSelection result;
    conversion->GetAudioData(result);
    Check(inDocument->SetNewFormat(conversion->GetFormat(), result));
}

}  // namespace host
