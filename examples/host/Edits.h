/// What applications do with a media. Nothing clicks, everything can be undone, and markers and timecode stay with
/// their sound.
#pragma once

#include "Media.h"
#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace host {

/// All that edits change, as it was at one moment: a step of undo. It shares the audio, so it costs next to nothing.
struct State {
    vtb::AudioSelection audio = {};
    zodedezezuriz::AudioFormat format = {};
    double gain = 0;
    vtb::FadeParameters fade = {};
    vidavad::proplist::PropList effects = {};
    std::vector<std::pair<vtb::Marker::Ptr, vtb::Marker::Ptr>> markers = {};  // each with a copy of what it said
    std::int64_t timecode = 0;
};
State Keep(const Media& inMedia);
void Undo(const Media& inMedia, const State& inBefore);
/// The same audio, heard in the same way. An edit that is made twice gives new audio.
bool SoundTheSame(const State& inLeft, const State& inRight);

// These throw std::runtime_error when the document doesn't take the edit.

/// Takes a stretch out, and joins the rest.
void Cut(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd);
/// Puts audio of the document's format in the place of a stretch. The fades at both ends are at most so long.
void Paste(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, vtb::AudioSelection inAudio,
           std::int64_t inLongestFade);

// When somebody has changed the sound before these are done, that stays, and they throw.

/// The end of the one and the start of the other, in whatever format, are heard together for as long as the crossfade.
Work<> Append(const Media& inMedia, const Media& inOther, std::int64_t inCrossfade);
Work<> Convert(const Media& inMedia, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout);
Work<> Fade(const Media& inMedia, const vtb::FadeParameters& inFade);
/// Brings the loudest sample to so many decibels.
Work<> Level(const Media& inMedia, double inPeak);
/// Makes gain, fade and effects part of the samples, as a saved file needs it.
Work<> ApplyEffects(const Media& inMedia);
/// Puts the result of any other operation in the place of the audio that it was made for.
Work<> Apply(const Media& inMedia, const boost::intrusive_ptr<vtb::AsyncSequenceRenderOperation>& inOperation);

/// Stretches in which no channel is louder than so many decibels for at least so many samples, in their order.
using Stretches = std::vector<vidavad::value_range<std::int64_t>>;
Work<Stretches> FindPauses(const Document& inDocument, double inLoudest, std::int64_t inShortest);

}  // namespace host
