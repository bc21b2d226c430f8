/*
 * Copies, cuts and pastes ranges of a document and inserts silence into it, hiding new joints
 * under short fades. Each edit first computes its fades, then changes the audio, then writes the
 * fades with ReplaceAudio. Copy leaves the document as it is.
 */
#include "Edits.h"

#include "vtbackend/AudioSourceSequence/EditFades.h"

using namespace vtb;

namespace {

// At 48000 Hz this is 480 samples. A remainder is dropped.
std::int64_t GetLongestFade(const Document& inDocument) {
    return inDocument->GetSampleRate() / 100;  // 10 ms
}

AudioSourceChannelGroup GetAllChannels(const Document& inDocument) {
    return {inDocument->ChannelBegin(), inDocument->ChannelEnd()};
}

}  // namespace

AudioSelection Copy(const Document& inDocument, Range inRange) {
    AudioSelection audio;
    inDocument->CopyAllBlocksInTimeRange(audio, inRange.start, inRange.end);
    return audio;
}

// The fades are made of the audio as it is before the edit, and laid over the new edges after it.

void Cut(const Document& inDocument, Range inRange) {
    // The fade takes a start and a length, while RemoveAudio takes a start and an end.
    const AudioSelection joint = CrossfadeUtils::CreateFadesForRippleDelete(
        inDocument, GetAllChannels(inDocument), inRange.start, inRange.end - inRange.start, GetLongestFade(inDocument));
    inDocument->RemoveAudio(inRange.start, inRange.end, true);
    inDocument->ReplaceAudio(joint);
}

void Paste(const Document& inDocument, Range inRange, const AudioSelection& inAudio) {
    AudioSelection audio;
    // The shift to the target works on a copy, as the caller's selection is const.
    CopySelection(inAudio, audio);
    SetStartOffsetOfSelection(audio, inRange.start);
    // The new length may differ from the old one, so both are passed.
    const auto [startFade, endFade] =
        CrossfadeUtils::CreateFadesForReplaceAudio(inDocument, audio, inRange.start, inRange.end - inRange.start,
                                                   GetSelectionLength(audio), GetLongestFade(inDocument));
    inDocument->ReplaceAudio(inRange.start, inRange.end, audio);
    inDocument->ReplaceAudio(startFade);
    inDocument->ReplaceAudio(endFade);
}

void InsertSilence(const Document& inDocument, Range inRange) {
    // The 0 is the length replaced: silence is only added.
    const auto [startFade, endFade] =
        CrossfadeUtils::CreateFadesForSilenceOperation(inDocument, GetAllChannels(inDocument), inRange.start, 0,
                                                       inRange.end - inRange.start, GetLongestFade(inDocument));
    inDocument->AddSilence(inRange.start, inRange.end, false);
    inDocument->ReplaceAudio(startFade);
    inDocument->ReplaceAudio(endFade);
}
