/*
 * Writes an SVG image of a document before and after its edits, one above the other, with a
 * coloured ribbon from each edited range to what became of it. DrawBeforeAndAfter derives one
 * scale from the longer document, so equal widths mean equal durations in both halves. Picture
 * gathers the elements as text in mSvg, and as SVG paints later elements over earlier ones, the
 * order of the draw calls decides what covers what. Only Save touches the disk.
 */
#include "Picture.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <stdexcept>

namespace {

constexpr double kLeft = 40, kWidth = 1120, kWaveHeight = 170;
// The upper wave reaches from 70 to 240 and the lower one from 370 to 540, which leaves 130
// between them for the ribbons.
constexpr double kBeforeTop = 70, kAfterTop = 370, kHeight = 600, kMostTimes = 12;
constexpr const char* kWaveColour = "#94a3b8";
constexpr const char* kStyle = R"(
text { font: 12px sans-serif; fill: #64748b; text-anchor: middle }
.title { font-size: 16px; font-weight: bold; text-anchor: start }
.mark { font-size: 14px; font-weight: bold }
.ribbon { fill-opacity: 0.14; stroke-opacity: 0.5 }
.time { stroke: #e2e8f0 }
)";

class Picture {
public:
    Picture(double inSamplesPerPixel, int inRate) : mSamplesPerPixel(inSamplesPerPixel), mRate(inRate) {
        // Holds for all later output to mSvg: coordinates have one decimal, such as 40.0.
        mSvg << std::fixed << std::setprecision(1);
    }

    void DrawTitle(double inTop, const char* inText) {
        mSvg << "<text x='" << kLeft << "' y='" << inTop - 26 << "' class='title'>" << inText << "</text>\n";
    }

    /// Lines behind the waveform, with their times above it.
    void DrawTimes(double inTop, std::int64_t inEnd) {
        // The step comes from the full width, not from inEnd, so both halves get the same grid.
        // For 30 seconds, 30 / 12 = 2.5 is rounded up to 5, which gives lines at 0, 5 and so on up
        // to 30.
        const double step = GetStep(kWidth * mSamplesPerPixel / mRate / kMostTimes);  // seconds
        for (double time = 0; time * mRate <= static_cast<double>(inEnd); time += step) {
            // Adding up steps such as 0.1 gathers small errors, so each time is rounded to the
            // nearest sample.
            const auto sample = static_cast<std::int64_t>(std::lround(time * mRate));
            const double x = GetX(sample);
            mSvg << "<path d='M" << x << ' ' << inTop - 4 << 'v' << kWaveHeight + 8 << "' class='time'/>"
                 << "<text x='" << x << "' y='" << inTop - 8 << "'>" << FormatTime(sample, mRate, step < 1 ? 3 : 0)
                 << "</text>\n";
        }
    }

    /// The channels one below the other.
    void DrawWave(const Document& inDocument, double inTop, Range inRange, const std::string& inColour) {
        // Rounded up so that a last, partly filled pixel is drawn: 1000 samples at 300 per pixel
        // take 4.
        const auto count =
            static_cast<unsigned>(std::ceil(static_cast<double>(inRange.end - inRange.start) / mSamplesPerPixel));
        // An empty range would give a path without points.
        if (count == 0) return;
        // Two channels get 85 each, with their middles 42.5 and 127.5 below inTop.
        const double height = kWaveHeight / static_cast<double>(inDocument->GetChannelCount());
        double middle = inTop + height / 2;
        std::vector<float> peaks(2 * count);  // maximum and minimum of each pixel
        for (auto channel = inDocument->ChannelBegin(); channel != inDocument->ChannelEnd(); ++channel) {
            channel->second->GetPeakData(static_cast<double>(inRange.start), mSamplesPerPixel, count, peaks.data(),
                                         1.0f, false);
            const auto drawTo = [&](unsigned inPixel, float inPeak, double inOutset) {
                mSvg << GetX(inRange.start) + inPixel << ' ' << middle - inPeak * height / 2 + inOutset << ' ';
            };
            mSvg << "<path fill='" << inColour << "' d='M";
            // The outline runs along the maxima to the right and back along the minima to the
            // left. The second loop tests before it decrements, so the unsigned index ends after
            // pixel 0.
            for (unsigned i = 0; i < count; ++i) drawTo(i, peaks[2 * i], -0.4);
            for (unsigned i = count; i-- > 0;) drawTo(i, peaks[2 * i + 1], 0.4);
            mSvg << "z'/>\n";
            middle += height;
        }
    }

    /// From the audio that an edit was about down to what has become of it.
    void DrawRibbon(const Mark& inMark) {
        const double top = kBeforeTop + kWaveHeight, bottom = kAfterTop, middle = (top + bottom) / 2;
        // In order around the ribbon: 0 and 3 are its left edge, 1 and 2 its right edge.
        const double x[] = {GetX(inMark.before.start), GetX(inMark.before.end), GetX(inMark.after.end),
                            GetX(inMark.after.start)};
        // Both control points lie at half height, one straight below or above each end, so the
        // curve meets the waves vertically.
        const auto curve = [&](double inFrom, double inTo, double inY) {
            mSvg << 'C' << inFrom << ' ' << middle << ' ' << inTo << ' ' << middle << ' ' << inTo << ' ' << inY;
        };
        // Goes down the left edge, across the bottom and up the right edge. The outline takes in
        // both waves as well as the gap between them.
        mSvg << "<path fill='" << inMark.colour << "' stroke='" << inMark.colour << "' class='ribbon' d='M" << x[0]
             << ' ' << kBeforeTop << 'V' << top;
        curve(x[0], x[3], bottom);
        mSvg << 'v' << kWaveHeight << 'H' << x[2] << 'v' << -kWaveHeight;
        curve(x[2], x[1], top);
        mSvg << 'V' << kBeforeTop << "z'/>\n<text x='" << (x[0] + x[1] + x[2] + x[3]) / 4 << "' y='" << middle + 4
             << "' class='mark' style='fill:" << inMark.colour << "'>" << inMark.name << "</text>\n";
    }

    void Save(const std::filesystem::path& inPath) const {
        std::ofstream file(inPath);
        file << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 " << 2 * kLeft + kWidth << ' ' << kHeight
             << "'>\n<style>" << kStyle << "</style>\n<rect width='100%' height='100%' fill='white'/>\n"
             << mSvg.str() << "</svg>\n";
        // One check is enough: a stream that failed to open or write stays failed, and flushing
        // brings out errors of text still in the buffer.
        if (!file.flush()) throw std::runtime_error(inPath.string() + ": The file could not be written.");
    }

private:
    double GetX(std::int64_t inSample) const { return kLeft + static_cast<double>(inSample) / mSamplesPerPixel; }

    /// The first of 1, 2, 5, 10, 20, … that is long enough.
    static double GetStep(double inSeconds) {
        // The largest power of ten that is not above the wish. For 0.3 it is 0.1, and the step
        // becomes 0.5. For 7 it is 1, where even 5 is too short, so 10 is returned.
        const double power = std::pow(10.0, std::floor(std::log10(inSeconds)));
        for (const double step : {1.0, 2.0, 5.0})
            if (step * power >= inSeconds) return step * power;
        return 10 * power;
    }

    const double mSamplesPerPixel;
    const int mRate;
    std::ostringstream mSvg;
};

}  // namespace

std::string FormatTime(std::int64_t inSample, int inSampleRate, int inDecimals) {
    const std::int64_t minute = std::int64_t{60} * inSampleRate;
    std::ostringstream text;
    // The width counts two digits for the seconds, the point and the decimals. At 48000 Hz, sample
    // 3000000 with one decimal leaves 120000 after the full minute and reads 1:02.5.
    text << inSample / minute << ':' << std::fixed << std::setprecision(inDecimals) << std::setfill('0')
         << std::setw(inDecimals ? 3 + inDecimals : 2) << static_cast<double>(inSample % minute) / inSampleRate;
    return text.str();
}

void DrawBeforeAndAfter(const Document& inBefore, const Document& inAfter, const std::vector<Mark>& inMarks,
                        const std::filesystem::path& inPath) {
    const std::int64_t longest = std::max(inBefore->GetDuration(), inAfter->GetDuration());
    // The rate of inBefore labels both halves, so both documents need the same one.
    Picture picture(static_cast<double>(longest) / kWidth, inBefore->GetSampleRate());
    const auto draw = [&](const char* inTitle, const Document& inDocument, double inTop) {
        picture.DrawTitle(inTop, inTitle);
        picture.DrawTimes(inTop, inDocument->GetDuration());
        picture.DrawWave(inDocument, inTop, {0, inDocument->GetDuration()}, kWaveColour);
    };
    draw("Before", inBefore, kBeforeTop);
    draw("After", inAfter, kAfterTop);
    // Comes after both grey waves. Within a mark the ribbon goes first, so that its range is then
    // redrawn in full colour on top of the tint.
    for (const Mark& mark : inMarks) {
        picture.DrawRibbon(mark);
        picture.DrawWave(inBefore, kBeforeTop, mark.before, mark.colour);
        picture.DrawWave(inAfter, kAfterTop, mark.after, mark.colour);
    }
    picture.Save(inPath);
}
