/*
 * Renders the short fades that hide the edges of an edit. The three Create functions work out how
 * long a fade can be and which parts of the document it reads, then hand RenderPiece a function
 * that calls FadeAudio or CrossfadeAudio. RenderPiece gives that function a new file to write to
 * and turns the result into a selection for the right channels. The document is read as it is
 * before the edit, while the pieces carry the positions they have after it. A render that fails
 * yields an empty piece.
 */
#include "vtbackend/AudioSourceSequence/EditFades.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/interfaces/AudioDestinations.h"
#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"
#include "vtbackend/core/CrossfadeUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <algorithm>

namespace vtb::CrossfadeUtils {

namespace {

using Input = boost::intrusive_ptr<BasicIAudioInterface>;
using Output = boost::intrusive_ptr<BasicOAudioInterface>;

// At least 1 for a positive length, since the loops step by it and would not end with 0. For a
// length of 0 or less the loops don't run, and MakeBuffer turns a negative size into 0.
std::int64_t GetBlockSize(std::int64_t inLength) {
    return std::min<std::int64_t>(inLength, std::max(perf::GetProcessingBlockSize(), 1u));
}

dsp::AudioBuffer MakeBuffer(std::uint64_t inChannels, std::int64_t inFrames) {
    return {static_cast<std::uint32_t>(inChannels), static_cast<std::uint32_t>(std::max<std::int64_t>(inFrames, 0))};
}

/// Renders a piece for [inStart, inStart + inLength) of the document into a file of its own. Whoever edits doesn't wait
/// for a drive that sleeps.
template <class Render>
AudioSelection RenderPiece(const AudioSourceSequence& inDocument, const AudioSourceChannelGroup& inChannels,
                           std::int64_t inStart, std::int64_t inLength, Render inRender) {
    if (inChannels.empty()) return {};
    const afs::Patience patience;
    const auto file = afs::AudioFileSystem::AudioFileCreateNormal(inDocument.GetSampleRate(),
                                                                  GetChannelLayoutFromChannelGroup(inChannels));
    if (!file) return {};
    const auto peaks = pk::CreatePeakChannels(inChannels.size(), inStart);
    // The render functions write from 0; the place in the document comes from inStart, which the
    // peaks, the destination and the blocks share. A failure may leave part of the audio in the
    // file, so nothing of it is used.
    if (!inRender(Output(new TypicalAudioDestination(file, peaks, inStart)))) return {};
    file->FlushWrittenDataToDisk();

    const auto blocks = AudioSourceBlock::CreateBlocksFromMultiChannelSource(inStart, inStart + inLength, 0, file);
    AudioSelection piece =
        AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, peaks, file->GetFormat());
    // By order, not by label: the file was laid out from these channels in the same order, and two
    // of them may have the same label. A piece for channel 1 alone thus ends up under index 1.
    MapSelectionToChannelGroup(inChannels, piece, false);
    return piece;
}

// The document's own channels under the indices that the selection uses, without those that are
// absent.
AudioSourceChannelGroup GetChannelsOfSelection(const AudioSourceSequence& inDocument,
                                               const AudioSelection& inSelection) {
    std::vector<std::uint64_t> indices;
    for (const auto& [index, entry] : inSelection) indices.push_back(index);
    AudioSourceChannelGroup channels;
    inDocument.GetAudioSourceChannelGroup(indices, channels);
    return OmitAbsentChannels(channels);
}

}  // namespace

// Works in place, block by block. Each block is told its position within the whole length, so the
// blocks form one continuous curve: 1000 samples in blocks of 400 are faded as 400, 400 and 200.
// Channel counts are compared before anything is read or written.
bool FadeAudio(const Input& inInput, std::int64_t inInputStart, const Output& inOutput, std::int64_t inOutputStart,
               std::int64_t inLength, bool inFadeOut) {
    const std::uint64_t channels = inInput->GetChannelCount();
    if (inOutput->GetChannelCount() != channels) return false;
    const std::int64_t block = GetBlockSize(inLength);
    dsp::AudioBuffer audio = MakeBuffer(channels, block);
    float** const buffers = audio.GetBuffersAsFloats();
    for (std::int64_t position = 0; position < inLength; position += block) {
        const std::int64_t count = std::min(block, inLength - position);
        if (!inInput->GetAudio(buffers, channels, inInputStart + position, count)) return false;
        FadeMultipleChannels(buffers, buffers, static_cast<std::int32_t>(channels), count, position, inLength,
                             inFadeOut);
        if (!inOutput->PutAudio_Optimized(buffers, channels, inOutputStart + position, count)) return false;
    }
    return true;
}

bool CrossfadeAudio(const Input& inOutgoing, std::int64_t inOutgoingStart, const Input& inIncoming,
                    std::int64_t inIncomingStart, const Output& inOutput, std::int64_t inOutputStart,
                    std::int64_t inLength) {
    const std::uint64_t channels = inOutgoing->GetChannelCount();
    if (inIncoming->GetChannelCount() != channels || inOutput->GetChannelCount() != channels) return false;
    const std::int64_t block = GetBlockSize(inLength);
    dsp::AudioBuffer outgoingAudio = MakeBuffer(channels, block), incomingAudio = MakeBuffer(channels, block);
    float** const outgoing = outgoingAudio.GetBuffersAsFloats();
    float** const incoming = incomingAudio.GetBuffersAsFloats();
    for (std::int64_t position = 0; position < inLength; position += block) {
        const std::int64_t count = std::min(block, inLength - position);
        if (!inOutgoing->GetAudio(outgoing, channels, inOutgoingStart + position, count)) return false;
        if (!inIncoming->GetAudio(incoming, channels, inIncomingStart + position, count)) return false;
        // The mix overwrites the outgoing buffer, which is read anew for the next block.
        CrossfadeMultipleChannels(outgoing, incoming, outgoing, static_cast<std::int32_t>(channels), count, position,
                                  inLength);
        if (!inOutput->PutAudio_Optimized(outgoing, channels, inOutputStart + position, count)) return false;
    }
    return true;
}

EdgePieces CreateFadesForReplaceAudio(const AudioSourceSequence::Ptr& inDocument, const AudioSelection& inNewAudio,
                                      std::int64_t inStart, std::int64_t inOldLength, std::int64_t inNewLength,
                                      std::int64_t inMaximumFade) {
    EdgePieces pieces;
    // Half of the new audio at most, rounded up, so that both fades fit: 300 new samples allow 150
    // each, 5 allow 3 each, which share the middle one.
    const std::int64_t fade = std::min((inNewLength + 1) / 2, inMaximumFade);
    const std::int64_t oldEnd = inStart + inOldLength;
    const bool hasStartEdge = inStart != 0, hasEndEdge = oldEnd < inDocument->GetDuration();
    if (fade < 2 || (!hasStartEdge && !hasEndEdge)) return pieces;

    const AudioSourceChannelGroup channels = GetChannelsOfSelection(*inDocument, inNewAudio);
    const Input document = new AudioSourceChannelGroupInterface(channels, 0);
    const Input newAudio = new AudioSourceSequenceInterface(
        AudioSourceSequence::Create({}, inNewAudio, zodedezezuriz::kAudioSampleType_Float32), 0);
    if (hasStartEdge) {
        pieces.first = RenderPiece(*inDocument, channels, inStart, fade, [&](const Output& inOutput) {
            // The replaced audio runs on under the new audio, which takes a whole fade of document
            // behind inStart. With 1000 samples, an edit at 950 and a fade of 100 there are just
            // 50, so the new audio fades in alone.
            return inDocument->GetDuration() - inStart >= fade
                       ? CrossfadeAudio(document, inStart, newAudio, 0, inOutput, 0, fade)
                       : FadeAudio(newAudio, 0, inOutput, 0, fade, false);
        });
    }
    if (hasEndEdge) {
        pieces.second =
            RenderPiece(*inDocument, channels, inStart + inNewLength - fade, fade, [&](const Output& inOutput) {
                // The incoming part ends at oldEnd, where the document goes on after the edit.
                // Replacing 200 samples at 400 by 300 with a fade of 100 puts the piece at 600; it
                // reads the document from 500 and the new audio from 200.
                return oldEnd >= fade
                           ? CrossfadeAudio(newAudio, inNewLength - fade, document, oldEnd - fade, inOutput, 0, fade)
                           : FadeAudio(newAudio, inNewLength - fade, inOutput, 0, fade, true);
            });
    }
    return pieces;
}

AudioSelection CreateFadesForRippleDelete(const AudioSourceSequence::Ptr& inDocument,
                                          const AudioSourceChannelGroup& inChannels, std::int64_t inPosition,
                                          std::int64_t inDeletedLength, std::int64_t inMaximumFade) {
    // The fade lies across the joint, half on either side. Twice the position keeps its start from
    // going below 0, the deleted length keeps the two parts it reads from overlapping, and the
    // first term keeps it within what is left behind the cut. Deleting 1000 of 3000 samples at 100
    // with a maximum of 500 gives 200, from 0 to 200. A cut at the very start or end gives no
    // fade.
    const std::int64_t fade = std::min(
        {inDocument->GetDuration() - inPosition - inDeletedLength, 2 * inPosition, inDeletedLength, inMaximumFade});
    if (fade < 1) return {};
    const std::int64_t start = inPosition - fade / 2;
    const AudioSourceChannelGroup channels = OmitAbsentChannels(inChannels);
    const Input document = new AudioSourceChannelGroupInterface(channels, 0);
    return RenderPiece(*inDocument, channels, start, fade, [&](const Output& inOutput) {
        // The same document twice: what led up to the cut goes out while the audio from
        // inDeletedLength further on comes in.
        return CrossfadeAudio(document, start, document, start + inDeletedLength, inOutput, 0, fade);
    });
}

EdgePieces CreateFadesForSilenceOperation(const AudioSourceSequence::Ptr& inDocument,
                                          const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                          std::int64_t inOldLength, std::int64_t inNewLength,
                                          std::int64_t inMaximumFade) {
    EdgePieces pieces;
    const std::int64_t duration = inDocument->GetDuration();
    const std::int64_t oldEnd = inStart + inOldLength;
    const std::int64_t fade = std::min((inNewLength + 1) / 2, inMaximumFade);
    // There is no second sound to mix with, so a fade that finds too little audio gets shorter
    // instead of changing its kind. An edge at the start or end of the document has no neighbour
    // and gets 0.
    const std::int64_t startFade = inStart != 0 ? std::min(duration - inStart, fade) : 0;
    const std::int64_t endFade = oldEnd != duration ? std::min(oldEnd, fade) : 0;
    const AudioSourceChannelGroup channels = OmitAbsentChannels(inChannels);
    const Input document = new AudioSourceChannelGroupInterface(channels, 0);
    if (startFade >= 2) {
        pieces.first = RenderPiece(*inDocument, channels, inStart, startFade, [&](const Output& inOutput) {
            return FadeAudio(document, inStart, inOutput, 0, startFade, true);
        });
    }
    if (endFade >= 2) {
        pieces.second = RenderPiece(
            *inDocument, channels, inStart + inNewLength - endFade, endFade,
            [&](const Output& inOutput) { return FadeAudio(document, oldEnd - endFade, inOutput, 0, endFade, false); });
    }
    return pieces;
}

}  // namespace vtb::CrossfadeUtils
