#include "Host.h"

#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFadeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/NormalizeRenderOperation.h"
#include "vtbackend/AudioSourceSequence/EditFades.h"
#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/metadata/RiffPlaces.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace host {

using namespace vtb;
using lumaudiofilterhost::PresetData;
using vidavad::proplist::PropList;
using MetadataList = FerroAudioFileSettings::MetadataList;

namespace {

void Check(bool inIsTaken) {
    if (!inIsTaken) throw std::runtime_error("The edit doesn't fit the document.");
}

AudioSourceChannelGroup GetAllChannels(const AudioSourceSequence& inDocument) {
    return {inDocument.ChannelBegin(), inDocument.ChannelEnd()};
}

/// Where a position has come to when a stretch has got another length.
std::int64_t MoveWithSound(std::int64_t inPosition, std::int64_t inStart, std::int64_t inEnd, std::int64_t inLength) {
    if (inPosition >= inEnd) return inPosition + inLength - (inEnd - inStart);
    const double share = double(inPosition - inStart) / double(inEnd - inStart);
    return inPosition <= inStart ? inPosition : inStart + std::lround(share * double(inLength));
}

/// The same for all that stands beside the sound. The length is 0 when the stretch was taken out. Of an empty one,
/// something was put in.
void FollowSound(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, std::int64_t inLength) {
    const std::int64_t growth = inLength - (inEnd - inStart);
    const auto move = [=](std::int64_t inPosition) { return MoveWithSound(inPosition, inStart, inEnd, inLength); };
    const auto follow = [=](const Stretch& inPlace) -> std::optional<Stretch> {
        if (inLength == 0 && inPlace.start >= inStart && inPlace.start < inEnd && inPlace.end <= inEnd) return {};
        const bool endsBefore = inPlace.start < inStart && inPlace.end == inStart;  // what is put in, and stays so long
        return Stretch(move(inPlace.start), endsBefore ? inPlace.end : move(inPlace.end));
    };
    for (const Marker::Ptr& marker : inMedia.markers->GetAllMarkers()) {
        if (const auto place = follow({marker->GetStart(), marker->GetStart() + marker->GetLength()}))
            marker->SetStartAndLength(place->start, place->end - place->start, false);
        else
            inMedia.markers->RemoveMarker(marker);
    }
    MetadataList chunks;
    inMedia.settings->GetMetadata(chunks);
    FollowEditInRiffData(chunks, inMedia.document->GetSampleRate(), follow);
    inMedia.settings->SetMetadata(chunks);
    // When in the day, or in a film, the document begins, where the file tells it.
    std::int64_t time = 0;
    if (inStart == 0 && (inEnd == 0 || inLength == 0) && inMedia.metadata->GetBwfTimeOffset(time))
        inMedia.metadata->SetBwfTimeOffset(std::max<std::int64_t>(time - growth, 0));
}

/// Puts a result in place, unless somebody has made another change since the work was begun.
std::function<void()> Guard(const Media& inMedia, const AsyncOperation::Ptr& inOperation,
                            const std::function<void(State inNow)>& inPutInPlace) {
    const auto before = std::make_shared<State>(Keep(inMedia));
    const auto isStale = std::make_shared<bool>(false);  // what the operation reads
    inOperation->ConnectToProcessingStartedSignal(
        [=](const auto&) { *isStale = !SoundTheSame(Keep(inMedia), *before); }, 0);
    return [=] {
        const State now = Keep(inMedia);
        const auto isRecorded = [](const auto& inEntry) { return !inEntry.second.takes.empty(); };
        if (std::ranges::any_of(now.audio, isRecorded))
            throw std::runtime_error("The document is being recorded, and stays as it is until that has ended.");
        if (*isStale || !SoundTheSame(now, *before))
            throw std::runtime_error("The audio has been changed meanwhile, and stays as it is now.");
        inPutInPlace(now);
    };
}

bool AreSame(const AudioSelection::value_type& inLeft, const AudioSelection::value_type& inRight) {
    const PieceTable *const left = inLeft.second.blocks.GetPieces(), *const right = inRight.second.blocks.GetPieces();
    if (!left || !right) return left == right;  // none where there is no audio
    return left->GetPieces(0, left->GetLength()) == right->GetPieces(0, right->GetLength());
}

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
    inMedia.settings->GetMetadata(state.chunks);
    return state;
}

void Restore(const Media& inMedia, const State& inState) {
    AudioSourceSequence& document = *inMedia.document;
    const bool keepsFormat = document.GetAudioFormat() == inState.format;
    if (!keepsFormat && document.IsFormatHeld())
        throw std::runtime_error("The document is being recorded, and keeps its format.");
    Check(keepsFormat || document.SetNewFormat(inState.format, inState.audio));
    document.SetMasterGain(inState.gain);
    document.SetFadeParams(inState.fade);
    // Behind the fade, which it keeps off what has been recorded since.
    Check(!keepsFormat || document.ReplaceAudio(0, document.GetDuration(), inState.audio));
    if (PropList effects = inState.effects; !(Keep(inMedia).effects == effects))
        document.GetAudioFilterComponentRack()->LoadSettings(PresetData(effects));
    inMedia.markers->Clear();
    for (const auto& [marker, contents] : inState.markers) {
        marker->SetContents(contents);
        inMedia.markers->AddMarker(marker);
    }
    if (std::int64_t time = 0; inMedia.metadata->GetBwfTimeOffset(time))
        inMedia.metadata->SetBwfTimeOffset(inState.timecode);
    inMedia.settings->SetMetadata(inState.chunks);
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

void Paste(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, const Media& inOther,
           std::int64_t inLongestFade) {
    const Document& document = inMedia.document;
    AudioSelection audio = Keep(inOther).audio;
    const std::int64_t end = std::min(inEnd, document->GetDuration()), length = GetSelectionLength(audio);
    // With fewer channels the others would stay where they are.
    Check(inStart <= end && audio.size() == document->GetChannelCount());
    SetStartOffsetOfSelection(audio, inStart);
    const auto [startFade, endFade] =
        CrossfadeUtils::CreateFadesForReplaceAudio(document, audio, inStart, end - inStart, length, inLongestFade);
    Check(document->ReplaceAudio(inStart, end, audio) && document->ReplaceAudio(startFade) &&
          document->ReplaceAudio(endFade));
    // What was there is heard until it has faded.
    const std::int64_t faded = inStart == 0 ? 0 : std::min(inStart + inLongestFade, end);
    FollowSound(inMedia, faded, end, 0);
    FollowSound(inMedia, faded, faded, inStart + length - faded);
    for (const Marker::Ptr& marker : inOther.markers->GetAllMarkers()) {
        const Marker::Ptr copy = marker->Clone();
        copy->SetStartAndLength(inStart + marker->GetStart(), marker->GetLength(), false);
        inMedia.markers->AddMarker(copy);
    }
}

Work<> Append(const Media& inMedia, const Media& inOther, std::int64_t inCrossfade) {
    const Document& document = inMedia.document;
    const Media part(AudioSourceSequence::CreateByCopy(inOther.document, {}, false, false));
    for (const Marker::Ptr& marker : inOther.markers->GetAllMarkers()) part.markers->AddMarker(marker->Clone());
    Work<> work = Convert(part, document->GetSampleRate(), document->GetChannelLayout());
    work.finish = [=, convert = work.finish] {
        convert();
        const std::int64_t end = document->GetDuration(), crossfade = std::min(inCrossfade, end / 2);
        Paste(inMedia, end - crossfade, end, part, crossfade);
    };
    work.queue = Queue::IOBound;  // parts follow each other as they were asked for
    return work;
}

Work<> Convert(const Media& inMedia, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout) {
    const Document& document = inMedia.document;
    const std::u16string name = document->GetName();
    if (document->GetSampleRate() == inSampleRate && document->GetChannelLayout() == inLayout)
        return {new Job(u"Convert " + name, [](Job&) {}), [] {}};
    ConvertSampleTypeParameters parameters{.sampleRate = inSampleRate, .bitDepth = 32, .channelLayout = inLayout};
    // Speech in the middle stays as loud as it was: two sides that become one are added.
    parameters.firstMixLevel = parameters.secondMixLevel = inLayout.size() == 1 ? 50 : 100;
    parameters.quality = 100;
    parameters.dither = false;
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> conversion(new ConvertSampleTypeRenderOperation(
        {}, u"Convert " + name, name, document, parameters, /*inReadSpectralAudio*/ false));
    const auto putInPlace = [=](State inNow) {
        const std::int64_t lengthBefore = GetSelectionLength(inNow.audio);
        conversion->GetAudioData(inNow.audio);
        const std::int64_t length = GetSelectionLength(inNow.audio);
        inNow.format = conversion->GetFormat();
        inNow.format.SetSampleType(document->GetSampleType());
        for (std::int64_t* const place : {&inNow.fade.start, &inNow.fade.end, &inNow.fade.silenceEnd})
            *place = MoveWithSound(*place, 0, lengthBefore, length);
        inNow.timecode = inNow.timecode * inSampleRate / document->GetSampleRate();
        Restore(inMedia, inNow);
        FollowSound(inMedia, 0, lengthBefore, length);
    };
    return {conversion, Guard(inMedia, conversion, putInPlace)};
}

Work<> Fade(const Media& inMedia, const FadeParameters& inFade) {
    // Of a copy, since the document may have a fade and effects of its own.
    const std::u16string name = inMedia.document->GetName();
    const Document copy = AudioSourceSequence::CreateByCopy(inMedia.document, name, false, false);
    copy->SetFadeParams(inFade);
    return Apply(inMedia, new AudioFadeRenderOperation(u"Fade " + name, name, copy, GetAllChannels(*copy)));
}

Work<> Level(const Media& inMedia, double inPeak) {
    const std::u16string name = inMedia.document->GetName();
    return Apply(inMedia, new NormalizeRenderOperation(
                              u"Level " + name, name, inMedia.document, GetAllChannels(*inMedia.document), 0,
                              inMedia.document->GetDuration(), /*inNormalizes*/ true, 100 * dsp::DecibelsToGain(inPeak),
                              /*inRemovesDC*/ false, 0, /*inHasEqualGains*/ true,
                              /*inIsSpectral*/ false));
}

Work<> ApplyEffects(const Media& inMedia) {
    const Document& document = inMedia.document;
    const std::u16string name = document->GetName();
    // The gain is an effect of its own, rendered together with fade and effects.
    Work<> work = Apply(
        inMedia, new AudioFilterRenderOperation(document->GetAmplifyRenderingComponent(), u"Apply effects to " + name,
                                                name, document, GetAllChannels(*document), 0, document->GetDuration()));
    work.finish = [=, putInPlace = work.finish] {
        putInPlace();
        document->SetMasterGain(0.0);
        document->ClearFadeParams();
        document->GetAudioFilterComponentRack()->ClearRack();
    };
    return work;
}

Work<> Apply(const Media& inMedia, const boost::intrusive_ptr<AsyncSequenceRenderOperation>& inOperation) {
    const auto putInPlace = [=](const State& inNow) {
        AudioSelection result;
        inOperation->GetAudioData(result);
        const std::int64_t start = inOperation->GetStart(), end = start + inOperation->GetLength();
        const std::int64_t length = GetSelectionLength(result);
        Check(inMedia.document->ReplaceAudio(start, end, result));
        FollowSound(inMedia, start, end, length);
        if (length == end - start) return;
        FadeParameters fade = inNow.fade;  // the document takes it for other sound, which isn't faded
        for (std::int64_t* const place : {&fade.start, &fade.end, &fade.silenceEnd})
            *place = MoveWithSound(*place, start, end, length);
        inMedia.document->SetFadeParams(fade);
    };
    return {inOperation, Guard(inMedia, inOperation, putInPlace)};
}

Work<Stretches> FindPauses(const Document& inDocument, double inLoudest, std::int64_t inShortest) {
    const auto pauses = std::make_shared<Stretches>();
    const auto find = [=, document = AudioSourceSequence::CreateSnapshot(inDocument)](Job& ioJob) {
        constexpr std::uint32_t kBlock = 1 << 16;
        const std::uint64_t channelCount = document->GetChannelCount();
        const std::int64_t length = document->GetDuration();
        const double loudest = dsp::DecibelsToGain(inLoudest);
        dsp::AudioBuffer block(static_cast<std::uint32_t>(channelCount), kBlock);
        float* const* const channels = block.GetBuffersAsFloats();
        std::int64_t start = 0;  // of the present pause
        for (std::int64_t i = 0; i < length; ++i) {
            if (i % kBlock == 0 && ioJob.SetProgress(100.0f * static_cast<float>(i) / static_cast<float>(length)))
                return;
            if (i % kBlock == 0 && !document->GetAudioData(i, kBlock, channelCount, channels, false))
                throw AsyncOperationException(CreateAudioReadError());
            if (std::none_of(channels, channels + channelCount,
                             [&](const float* inSamples) { return std::abs(inSamples[i % kBlock]) > loudest; }))
                continue;
            if (i - start >= inShortest) pauses->emplace_back(start, i);
            start = i + 1;
        }
        if (length - start >= inShortest) pauses->emplace_back(start, length);
    };
    return {new Job(u"Find pauses in " + inDocument->GetName(), find), [=] { return *pauses; }};
}

}  // namespace host
