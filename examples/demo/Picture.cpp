/*
 * Draws a song as one SVG file: the recording with its edits, a lane for each track, the mixdown
 * and its spectrum, all on one time axis. DrawSong works from top to bottom, moves a Lane down as
 * it goes and lets Picture append elements to a text stream. Later elements cover earlier ones, so
 * the order of calls decides what is visible. Save comes last, because the height is known only
 * then. Drawing waves and spectra runs the main loop until the data is there.
 */
#include "Picture.h"

#include "Band.h"
#include "host/Host.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Keyframes.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/Spectral/FFTWindowType.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

using namespace vtb;
using vidavad::utility::UTF16to8;

namespace {

constexpr double kLeft = 124, kWidth = 1280, kMargin = 30, kGap = 6;
constexpr double kClipLane = 80, kBusLane = 62, kHeader = 16;
constexpr int kBars = 8;
// 8 bars of 96,000 samples over 1280 pixels make 600 samples per pixel.
constexpr double kSamplesPerPixel = kBars * band::kBar / kWidth;
constexpr const char* kClipColours[] = {"#60a5fa", "#c084fc", "#34d399", "#fb923c"};
constexpr const char* kHeat[] = {"#1b2244", "#2d2a66", "#4c2a80", "#742d87", "#9d3582",
                                 "#c64374", "#e65f5c", "#f78a48", "#fcb94d", "#fdeb93"};
constexpr const char* kStyle = R"(
.paper { fill: #14171f }
text { font: 12px sans-serif; fill: #b6c2d3 }
.title { font-size: 15px; font-weight: bold; fill: #e2e8f0 }
.lane { fill: #1e2330 }
.bar { stroke: #334155 }
.clip { fill-opacity: 0.22; stroke: #14171f }
.wave { fill-opacity: 0.75 }
.fade { fill: none; stroke: #e2e8f0; stroke-opacity: 0.7 }
.envelope { fill: none; stroke: #facc15; stroke-width: 1.5 }
.keyframe { fill: #facc15 }
.volume { fill: #facc15; text-anchor: end }
.marker { stroke: #f472b6; stroke-dasharray: 4 3 }
.flag { fill: #f472b6 }
.flagname { fill: #14171f; font-weight: bold; text-anchor: middle }
)";

// The start of the second bar, sample 96,000, lies at 124 + 160 = 284.
double GetX(std::int64_t inTime) {
    return kLeft + static_cast<double>(inTime) / kSamplesPerPixel;
}

// A horizontal strip. Values from 0 to 1 map to its bottom and top, while y grows downwards in
// SVG.
struct Lane {
    double top, height;
    double GetY(double inValue) const { return top + height * (1 - inValue); }  // 1 at the top
    Lane GetBody() const { return {top + kHeader, height - kHeader}; }          // below the line for names
};

class Picture {
public:
    void DrawText(double inX, double inY, const std::string& inText, const char* inClass = "") {
        mSvg << "<text x='" << inX << "' y='" << inY << "' class='" << inClass << "'>" << inText << "</text>\n";
    }
    void DrawLane(const Lane& inLane, const std::string& inName, const std::string& inRemark) {
        // The colour stays empty because the rule for .lane in kStyle sets the fill. The rule for
        // .clip sets none, so there the colour passed to DrawBox counts.
        DrawBox(inLane, 0, kBars * band::kBar, "", "lane");
        for (int bar = 1; bar < kBars; ++bar) DrawLine(bar * band::kBar, inLane.top, inLane.top + inLane.height, "bar");
        DrawText(kMargin, inLane.top + 18, inName, "title");
        DrawText(kMargin, inLane.top + 35, inRemark);
    }
    void DrawBox(const Lane& inLane, std::int64_t inStart, std::int64_t inEnd, const std::string& inColour,
                 const char* inClass) {
        mSvg << "<rect x='" << GetX(inStart) << "' y='" << inLane.top << "' width='" << GetX(inEnd) - GetX(inStart)
             << "' height='" << inLane.height << "' rx='3' fill='" << inColour << "' class='" << inClass << "'/>\n";
    }
    void DrawLine(std::int64_t inTime, double inTop, double inBottom, const char* inClass) {
        mSvg << "<path d='M" << GetX(inTime) << ' ' << inTop << 'V' << inBottom << "' class='" << inClass << "'/>\n";
    }

    /// One channel, from its sample inFrom on, at a time of the picture.
    void DrawWave(const AudioSourceSequence& inDocument, std::uint64_t inChannel, const Lane& inLane,
                  std::int64_t inStart, std::int64_t inEnd, std::int64_t inFrom, bool inLoop,
                  const std::string& inColour) {
        // Peaks may still be in the making, and they are read only once, so this waits for them.
        host::RunMainLoopUntil([&] { return !inDocument.IsGeneratingPeaks(); });
        // The peaks of the last pixel would take in what follows.
        const auto count = static_cast<unsigned>(GetX(inEnd) - GetX(inStart)) - 1;
        // A clip of two bars is 320 pixels wide and gets 319 pairs. One pixel is held back, so the
        // stretch must be wider than that for a wave to appear.
        std::vector<float> peaks(2 * count);  // maximum and minimum of each pixel
        inDocument.GetAudioSourceChannel(inChannel)->GetPeakData(static_cast<double>(inFrom), kSamplesPerPixel, count,
                                                                 peaks.data(), 1.0f, inLoop);
        const auto drawTo = [&](unsigned inPixel, float inPeak, double inOutset) {
            mSvg << GetX(inStart) + inPixel << ' '
                 << inLane.GetY(0.5 + 0.5 * std::clamp(inPeak, -1.0f, 1.0f)) + inOutset << ' ';
        };
        mSvg << "<path fill='" << inColour << "' class='wave' d='M";
        // The outline runs along the maxima to the right and back along the minima to the left,
        // then closes. The second loop tests before it decrements, so the unsigned counter stops
        // properly after 0.
        for (unsigned i = 0; i < count; ++i) drawTo(i, peaks[2 * i], -0.4);
        for (unsigned i = count; i-- > 0;) drawTo(i, peaks[2 * i + 1], 0.4);
        mSvg << "z'/>\n";
    }

    /// Time against pitch, an octave as high as any other. What is louder is brighter.
    void DrawSpectrum(AudioSourceSequence& ioDocument, const Lane& inLane) {
        constexpr unsigned kValues = 2048, kColumns = 1280, kRows = 120;
        // Eight octaves from 50 Hz reach 12,800 Hz, and 120 rows give each octave 15. Levels are
        // counted in 36 steps per decibel.
        constexpr double kLowest = 50, kOctaves = 8, kStepsPerDecibel = 36, kLoudest = 16383 - 12 * kStepsPerDecibel;
        std::vector<std::uint16_t> left(kColumns * kValues), right(left.size());
        ioDocument.SetSpectralAttributes(kValues, spectral::kFFTWindowType_Hann, 0);
        // Asks again and again until the call reports success; only then are both buffers read.
        host::RunMainLoopUntil([&] {
            return ioDocument.GetSpectralData(0, kBars * band::kBar, kColumns, 0, 0, {left.data(), right.data()});
        });
        const double width = kWidth / kColumns, height = inLane.height / kRows;
        const auto getLevel = [&](unsigned inColumn, unsigned inRow) {
            const double pitch = kLowest * std::exp2(kOctaves * (inRow + 0.5) / kRows);
            // The values are evenly spaced from 0 to half the sample rate: 1000 Hz falls on 4096 *
            // 1000 / 48000, cut to 85. The top row, at about 12,500 Hz, stays well below 2048.
            const unsigned place = inColumn * kValues + static_cast<unsigned>(2 * kValues * pitch / band::kRate);
            return std::max(left[place], right[place]);
        };
        // Paints from dark to bright, each shade over the last, with thresholds 6 dB apart. The
        // first starts 60 dB below kLoudest, at 15951 - 2160 = 13791, and whatever is quieter
        // shows the lane.
        for (std::size_t shade = 0; shade < std::size(kHeat); ++shade) {
            const double least = kLoudest - 6 * kStepsPerDecibel * static_cast<double>(std::size(kHeat) - shade);
            mSvg << "<path stroke='" << kHeat[shade] << "' stroke-width='" << height + 0.2 << "' d='";
            for (unsigned row = 0; row < kRows; ++row)
                for (unsigned start = 0, end; start < kColumns; start = end + 1) {
                    // Joins neighbouring columns that reach the threshold into one stroke, which
                    // keeps the file small. The search goes on at end + 1, as column end is
                    // already known to be too quiet.
                    for (end = start; end < kColumns && getLevel(end, row) >= least;) ++end;
                    if (end > start)
                        mSvg << 'M' << kLeft + start * width << ' ' << inLane.GetY((row + 0.5) / kRows) << 'h'
                             << (end - start) * width;
                }
            mSvg << "'/>\n";
        }
    }

    void DrawClip(const AudioSourceSequenceClip& inClip, const Lane& inLane, const std::string& inColour) {
        const std::int64_t start = inClip.GetStartTime(), end = inClip.GetEndTime();
        DrawBox(inLane, start, end, inColour, "clip");
        DrawText(GetX(start) + 5, inLane.top + 12, UTF16to8(inClip.GetName()));
        // Leaves the top 16 pixels to the name. Both channels are drawn into the same body, one
        // over the other.
        const Lane wave = inLane.GetBody();
        for (const std::uint64_t channel : {0, 1})
            DrawWave(*inClip.GetActiveAudioSourceSequence(), channel, wave, start, end, inClip.GetContentInPoint(),
                     inClip.IsLooped(), inColour);
        if (!inClip.HasFadeIn()) return;
        // The curve rises from the bottom left to the top right of the fade. Both control points
        // sit halfway across, one at the bottom and one at the top, which makes it an S.
        const double left = GetX(start), right = GetX(start + inClip.GetFadeInParams().end),
                     middle = (left + right) / 2;
        mSvg << "<path class='fade' d='M" << left << ' ' << wave.GetY(0) << 'C' << middle << ' ' << wave.GetY(0) << ' '
             << middle << ' ' << wave.GetY(1) << ' ' << right << ' ' << wave.GetY(1) << "'/>\n";
    }

    /// Of the track's volume, as high as its fader stands.
    void DrawEnvelope(const AudioTrack& inTrack, const Lane& inLane) {
        const auto volume =
            inTrack.GetFaderComp()->GetAudioParameterList()->GetKeyframeContainer(AudioFaderComponent::kVolume);
        vtc::KeyframeSet keyframes;
        volume->GetKeyframes(keyframes);
        // Without keyframes there is no curve to show, and the label is left out too.
        if (keyframes.empty()) return;
        DrawText(kLeft + kWidth - 5, inLane.top - 4, "volume", "volume");
        // Starts with the value at time 0, as the first keyframe may come later, and after the
        // last one runs level to the right edge.
        mSvg << "<path class='envelope' d='M" << GetX(0) << ' ' << inLane.GetY(volume->GetValue(0));
        for (const auto& keyframe : keyframes)
            mSvg << 'L' << GetX(keyframe.position) << ' ' << inLane.GetY(keyframe.value);
        mSvg << 'H' << GetX(kBars * band::kBar) << "'/>\n";
        for (const auto& keyframe : keyframes)
            mSvg << "<circle class='keyframe' r='3.5' cx='" << GetX(keyframe.position) << "' cy='"
                 << inLane.GetY(keyframe.value) << "'/>\n";
    }

    void DrawMarker(const Marker& inMarker, double inTop, double inBottom) {
        constexpr double kFlagWidth = 62;
        const double x = GetX(inMarker.GetStart());
        DrawLine(inMarker.GetStart(), inTop, inBottom, "marker");
        mSvg << "<rect class='flag' x='" << x << "' y='" << inTop << "' width='" << kFlagWidth
             << "' height='18' rx='2'/>\n";
        // The class centres the text, so x is the middle of the flag.
        DrawText(x + kFlagWidth / 2, inTop + 13, UTF16to8(inMarker.GetName()), "flagname");
    }

    // The style and the background go before the collected elements, which would otherwise be
    // covered. The height comes from the caller, who has laid out the lanes.
    void Save(const std::filesystem::path& inPath, double inHeight) const {
        std::ofstream file(inPath);
        file << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 " << kLeft + kWidth + kMargin << ' ' << inHeight
             << "'><style>" << kStyle << "</style>\n<rect width='100%' height='100%' class='paper'/>\n"
             << mSvg.str() << "</svg>\n";
        // Flushing brings write errors to light before the file closes. A file that could not be
        // opened fails here as well.
        if (!file.flush()) throw std::runtime_error("cannot write " + inPath.string());
    }

private:
    std::ostringstream mSvg;
};

std::string ListEffects(const AudioFilterComponentRack& inRack) {
    AudioFilterComponentRack::SlotMap slots;
    inRack.GetSlotInfos(slots);
    std::string names;
    for (const auto& [slot, info] : slots) names += UTF16to8(inRack.GetSlotEffect(slot)->GetDisplayName()) + " ";
    return names;
}

// A track whose output ID belongs to no track of the session counts as going to the device.
std::string DescribeRoute(const MultitrackSequence& inSession, const AudioTrack& inTrack) {
    const auto destination = inSession.GetTrackFromID(inTrack.GetOutputTrackID());
    return destination ? "to " + UTF16to8(destination->GetName()) : "to the device";
}

}  // namespace

// inRecording must be the take as it was before the edits, since the positions in inEdits refer to
// that.
void DrawSong(const AudioSourceSequence::Ptr& inRecording, const std::vector<Edit>& inEdits, const Song& inSong,
              const AudioSourceSequence::Ptr& inMixdown, const std::filesystem::path& inPath) {
    Picture picture;
    Lane lane{kMargin + 18, kClipLane};
    picture.DrawLane(lane, "Recording", "and its edits");
    for (const std::uint64_t channel : {0, 1})
        picture.DrawWave(*inRecording, channel, lane, 0, inRecording->GetDuration(), 0, false, "#94a3b8");
    for (const Edit& edit : inEdits) {
        picture.DrawBox(lane, edit.start, edit.end, edit.colour, "clip");
        picture.DrawText(GetX(edit.start) + 5, lane.top - 6, edit.name);
    }

    // Flags are 18 pixels high and the tracks begin 24 below this line, so the two do not touch.
    const double markers = lane.top + lane.height + kMargin;
    lane.top = markers + 24;
    // Counts only tracks with clips. It indexes kClipColours, so a song may have at most four of
    // them.
    int clipTrack = 0;
    for (const auto& track : inSong.session->GetTracks(true, true, true, false, false)) {
        // The cast to a reference throws if a track is no AudioTrack; the one to a pointer gives
        // null for tracks without clips, which get the lower lane.
        const auto& audioTrack = dynamic_cast<const AudioTrack&>(*track);
        const auto* const withClips = dynamic_cast<const AudioClipTrack*>(track.get());
        lane.height = withClips ? kClipLane : kBusLane;
        picture.DrawLane(lane, UTF16to8(track->GetName()), DescribeRoute(*inSong.session, audioTrack));
        if (withClips) {
            std::vector<AudioSourceSequenceClip::Ptr> clips;
            withClips->GetAudioSourceSequenceClips(clips);
            for (const auto& clip : clips) picture.DrawClip(*clip, lane, kClipColours[clipTrack]);
            ++clipTrack;
        }
        picture.DrawText(GetX(0) + 5, lane.top + 12, ListEffects(*audioTrack.GetAudioFilterComponentRack()));
        picture.DrawEnvelope(audioTrack, lane.GetBody());
        lane.top += lane.height + kGap;
    }

    // Twice the height of a clip lane, so that each channel gets a half of its own.
    lane = {lane.top + kMargin, 2 * kClipLane};
    picture.DrawLane(lane, "Mixdown", "song.wav");
    for (const std::uint64_t channel : {0, 1})
        picture.DrawWave(*inMixdown, channel, {lane.top + static_cast<double>(channel) * kClipLane, kClipLane}, 0,
                         inMixdown->GetDuration(), 0, false, "#38bdf8");
    lane = {lane.top + lane.height + kGap, 1.5 * kClipLane};
    picture.DrawLane(lane, "Spectrum", "up to 12.8 kHz");
    picture.DrawSpectrum(*inMixdown, lane);
    const double bottom = lane.top + lane.height;
    // Adding 100 and dropping the first digit pads the seconds to two places: bar 1 gives 102 and
    // thus 0:02, bar 5 gives 110 and 0:10.
    for (int bar = 0; bar < kBars; ++bar)
        picture.DrawText(GetX(bar * band::kBar), bottom + 16,
                         "0:" + std::to_string(100 + bar * band::kBar / band::kRate).substr(1));
    // Drawn last, so that the lines run over all lanes from the tracks down to the spectrum.
    for (const auto& marker : inSong.markers) picture.DrawMarker(*marker, markers, bottom);
    picture.Save(inPath, bottom + kMargin);
}
