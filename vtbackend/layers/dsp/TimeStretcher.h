/// The core of all time stretching.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace dsp::stretch {

/// Where each input frame belongs in the output. From a point to the next the ratio, output per input, is constant.
class TimeMap {
public:
    explicit TimeMap(double inRatio = 1.0) { AddPoint(0, inRatio); }
    /// Positions rise; at the last point's own position the ratio is replaced. A ratio that is no length counts as 1.
    void AddPoint(std::int64_t inInput, double inRatio);
    double ToOutput(double inInput) const;
    double ToInput(double inOutput) const;
    double GetSmallestRatio() const;

private:
    struct Point {
        double input, output, ratio;
    };
    std::vector<Point> mPoints;
};

/// Stretches in the time domain. The output is a chain of grains, each faded into the next halfway. A grain is taken
/// from near its place in the input, from where it continues the one before best, for all channels alike.
///
/// An onset (a sudden rise) is heard once and at its place: the grains around it are laid so that they agree on it, and
/// all others keep off it.
///
/// Each grain follows from the one before, so two streams of one sound differ, unless both begin where the other did.
/// So that a stream can begin anywhere, a new chain of grains begins now and then, at an anchor, without regard to what
/// was before. What is heard comes nearer to it grain by grain, and from some seconds behind the anchor on it is the
/// new chain: so a stream that began there is the same.
///
/// One thread at a time. Memory is only allocated when more input arrives at once than was reserved for.
class TimeStretcher {
public:
    struct Settings {
        std::uint32_t channels = 1, sampleRate = 44100;
        double grain = 0.030, search = 0.010;  // seconds; the search goes this far to both sides
        float onsetRise = 2.0f;                // how much louder than what was just heard an onset is
        double anchors = 0;                    // seconds of output from one to the next; 0: there are none
    };
    TimeStretcher(const Settings&, TimeMap);
    TimeStretcher(const TimeStretcher&) = delete;
    TimeStretcher& operator=(const TimeStretcher&) = delete;

    /// The most input that rendering so many frames in one go can ask for.
    std::int64_t GetLargestInput(std::int64_t inOutput) const;
    void Reserve(std::int64_t inLargestInput);  // before the first Append
    /// From silence. What is rendered from this output frame on is the same as in a stream from the sound's start. The
    /// stream begins at an anchor some seconds before it at least, which GetInput and GetOutput tell.
    void Restart(std::int64_t inOutput = 0);
    /// Where the input must have got to before the output can.
    std::int64_t GetNeededInput(std::int64_t inOutput) const;
    std::int64_t GetReadyOutput() const;  // frames that can be rendered now
    std::int64_t GetInput() const { return mInput; }
    std::int64_t GetOutput() const { return mOutput; }
    void Append(const float* const* inChannels, std::int64_t inFrames);  // null: silence
    /// Input that is missing is silence. Null channels: nobody hears it.
    void Render(float* const* outChannels, std::int64_t inOffset, std::int64_t inFrames);

private:
    struct Onset {
        std::int64_t input, output;
    };
    struct Range {
        std::int64_t first, last;
    };
    struct Chain {
        std::int64_t grain = 0;     // where the current one begins
        std::vector<Onset> onsets;  // rising; the last one that was heard, and those ahead
    };
    enum class Choice { kNominal, kBestJoin, kNearNext };
    /// Of the last blocks, but for the newest ones when a sound takes longer than a block to rise.
    class Steepness {
    public:
        static constexpr std::size_t kBlocks = 20;

        explicit Steepness(std::size_t inLeftOut = 0) : mLeftOut(inLeftOut) {}
        float GetHighest() const;
        bool Rises(float inStep, float inRise);  // the next block's step to more than so many times the highest

    private:
        std::array<float, kBlocks> mSteps{};  // in a ring
        std::size_t mNext = 0, mLeftOut;
    };

    // Positions in the input are frames since the sound's start; mFirst is where the buffers begin.
    std::size_t GetIndex(std::int64_t inPosition) const { return static_cast<std::size_t>(inPosition - mFirst); }
    std::int64_t GetPlace(std::int64_t inInput) const;  // in the output
    std::int64_t GetNominalStart(std::int64_t inOutput) const;
    std::int64_t GetOnsetsEnd(std::int64_t inOutput) const;
    void MakeRoom(std::int64_t inFrames);
    void AddToSums(std::int64_t inFrames);
    void FindOnsets(std::int64_t inEnd);
    void RenderHop();
    void ChooseGrains();
    void ChooseGrain(Chain& ioChain, Choice);
    bool IsBass(std::int64_t inGrain) const;
    std::int64_t FindBestStart(std::int64_t inFollow, std::int64_t inNominal, Range) const;
    std::int64_t FindStartNearNext(std::int64_t inFollow, std::int64_t inBest, Range) const;
    float GetLikeness(std::int64_t inFirst, std::int64_t inSecond) const;  // of what begins there, for a hop

    const std::int64_t mHop;  // half a grain
    const std::int64_t mSearch, mBassSearch;
    const std::int64_t mStep;       // input frames for one coarse one
    const double mBassChange;       // of the energy, from one coarse frame to the next
    const std::int64_t mBlock;      // in which onsets are looked for
    const std::int64_t mKeepOff;    // from an onset that was heard
    const std::int64_t mTolerance;  // within which an onset may move for a better join
    const std::int64_t mAnchor;     // output frames from one to the next, or 0
    const std::int64_t mApproach;   // output frames behind an anchor, after which its chain is what is heard
    const std::int64_t mLeadIn;     // input in front of an anchor, after which the same onsets are found as always
    const std::int64_t mPadding;    // silence in front of the input
    const float mOnsetRise;
    const TimeMap mMap;
    std::vector<float> mFade;

    std::vector<std::vector<float>> mSamples;  // one a channel
    std::vector<float> mSum, mCoarse;          // of all channels; and its average over each step
    std::int64_t mFirst = 0, mInput = 0;       // a multiple of mStep; where the next goes
    std::size_t mCapacity = 0;

    std::int64_t mNextBlock = 0;
    Steepness mSteepness, mLowSteepness;
    std::array<float, 3> mMeans{};  // of the last blocks, the newest first

    Chain mHeard, mNext;                   // the next is that of the last anchor
    bool mHasNext = false;                 // until it is heard
    std::vector<std::vector<float>> mOut;  // a hop
    std::int64_t mStart = 0;               // where the stream began
    std::int64_t mOutput = 0;              // where the next goes
    std::int64_t mRendered = 0;            // where the next hop goes
};

}  // namespace dsp::stretch
