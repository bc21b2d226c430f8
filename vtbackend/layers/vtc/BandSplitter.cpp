/*
 * Splits audio into frequency bands at given edges and renders them offline, one whole band after
 * the other. A band is the difference of two low-pass signals, so neighbouring bands cancel out at
 * their common edge when added. Render makes fresh filters for a band, feeds them the region with
 * a margin on both sides, and drops the output that belongs to the margin. The count of finished
 * bands is atomic, so it can be asked for while rendering goes on.
 */
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/layers/vtc/ThreadedOfflineComponent.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <string>
#include <vector>

namespace vtc::components {

namespace {

// One order for both edges of a band: their outputs are subtracted sample by sample and must lag
// equally.
constexpr std::uint32_t kFilterOrder = 8192;
// Sizes the delay lines and the scratch buffer of Band, so no call may pass more samples than
// this.
constexpr int kBlock = 2048;

// Rounds for the name only, 199.6 becoming "200"; the filter gets the exact edge.
vidavad::UTF16String ToText(double inFrequency) {
    return vidavad::utility::AsciiToUTF16(std::to_string(std::lround(inFrequency)));
}

dsp::FFTFilt MakeLowPassFilter(double inCutoff) {
    dsp::FFTFilt filter;
    filter.SetFilterOrder(kFilterOrder);
    filter.SetLowPassCutoff(inCutoff);
    filter.Initialize();
    return filter;
}

/// What lies below an edge, of one channel, beside the same samples unfiltered.
class LowPass {
public:
    LowPass(double inCutoff, std::uint32_t inFrames)
        : mFilter(MakeLowPassFilter(inCutoff)), mInput(new DelayLine(inFrames, GetLatency(), 1)) {}
    std::int32_t GetLatency() const { return mFilter.GetLatency(); }
    // Belongs after Process for the same block, which is what puts the samples into the delay
    // line.
    const float* GetOriginal(int inCount) const { return mInput->GetDelayedOutput(inCount)[0]; }

    void Process(const float* inSamples, float* outLow, int inCount) {
        mInput->WriteData(&inSamples, inCount);
        mFilter.Process(inSamples, outLow, inCount);
    }

private:
    using DelayLine = lumaudiofilterhost::DelayLine;

    // Must stay declared before mInput, whose construction asks this filter for its latency.
    dsp::FFTFilt mFilter;
    boost::intrusive_ptr<DelayLine> mInput;  // the filter lags behind it
};

/// What lies between two edges, which are fractions of the sample rate, or 0 for none: all below the upper one without
/// what is below the lower one. So the bands of a signal add up to it.
class Band {
public:
    Band(double inLower, double inUpper, std::uint32_t inChannels)
        : mLower(MakeFilters(inLower, inChannels)), mUpper(MakeFilters(inUpper, inChannels)), mBelow(kBlock) {}

    // Either filter can answer, as both have the same order. Without edges the samples are merely
    // copied and nothing lags.
    std::int64_t GetLatency() const {
        const std::vector<LowPass>& filters = mUpper.empty() ? mLower : mUpper;
        return filters.empty() ? 0 : filters.front().GetLatency();
    }

    /// At most kBlock samples.
    void Process(std::size_t inChannel, const float* inSamples, float* outBand, int inCount) {
        // With edges at 200 and 2000 Hz the bands are low(200), low(2000) - low(200) and original
        // - low(2000), whose sum is the original. The output must not be the input buffer, since
        // the lower filter reads the input after this line has written the output.
        if (!mUpper.empty()) mUpper[inChannel].Process(inSamples, outBand, inCount);
        if (!mLower.empty()) mLower[inChannel].Process(inSamples, mBelow.data(), inCount);
        // Without an upper edge the band starts from the original. If something is to be
        // subtracted, it must be the delayed original, in step with the filter; the lower filter's
        // Process above has just stored this block.
        if (mUpper.empty())
            std::copy_n(mLower.empty() ? inSamples : mLower[inChannel].GetOriginal(inCount), inCount, outBand);
        if (!mLower.empty()) std::transform(outBand, outBand + inCount, mBelow.begin(), outBand, std::minus<>());
    }

private:
    static std::vector<LowPass> MakeFilters(double inEdge, std::uint32_t inChannels) {
        std::vector<LowPass> filters;
        // An edge of 0 makes no filters, and the empty vector is how Process recognises a missing
        // edge.
        for (std::uint32_t c = 0; inEdge > 0 && c < inChannels; ++c) filters.emplace_back(inEdge, kBlock);
        return filters;
    }

    std::vector<LowPass> mLower, mUpper;  // by channel
    // Scratch space shared by the channels, so they have to be processed one after the other.
    std::vector<float> mBelow;
};

/// The host reads one output after the other, so the bands are rendered one after the other too.
class BandSplitter : public ThreadedComponent<FrequencyBandSplitter> {
public:
    explicit BandSplitter(std::vector<double> inEdges) : mEdges(std::move(inEdges)) {
        // Written as a negation so that NaN is removed too; it would break the order that sort
        // needs.
        std::erase_if(mEdges, [](double inEdge) { return !(inEdge > 0.0 && std::isfinite(inEdge)); });
        std::sort(mEdges.begin(), mEdges.end());
        // Equal edges would enclose an empty band. {2000, 200, 200, -1} ends as {200, 2000}, which
        // makes three bands.
        mEdges.erase(std::unique(mEdges.begin(), mEdges.end()), mEdges.end());
    }
    // Called here because mEdges and mFinishedBands, which Render uses, are gone by the time a
    // base destructor runs.
    ~BandSplitter() override { BandSplitter::Suspend(); }

    vidavad::UTF16String GetID() const override { return u"Builtin.FrequencyBandSplitter"; }
    vidavad::UTF16String GetDisplayName() const override {
        return vidavad::ZString("$$$/vtc/FrequencyBandSplitter/Name=Frequency Band Splitter");
    }
    void GetBandNames(std::vector<vidavad::UTF16String>& outNames) override {
        outNames.clear();
        // One band more than there are edges, hence <=; without edges there is a single band.
        for (std::size_t band = 0; band <= mEdges.size(); ++band) outNames.push_back(GetBandName(band));
    }
    void SetBandOutputs(const std::vector<boost::intrusive_ptr<OfflineOInterface>>& inOutputs) override {
        GetRun().SetOutputs(inOutputs);
    }
    void StartOfflineProcessing(std::int64_t inStart, std::int64_t inLength) override {
        // Comes before the reset, since a Render still at work could raise the count again
        // afterwards.
        GetRun().End();
        mFinishedBands = 0;
        ThreadedComponent::StartOfflineProcessing(inStart, inLength);
    }
    bool IsBandFinished(std::size_t inBand) override { return OfflineProcessFinished() || inBand < mFinishedBands; }

protected:
    void Render(OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart, std::int64_t inLength,
                const std::atomic<bool>& inStop) override {
        // Outputs beyond the last band are left alone, and bands without an output are not
        // rendered.
        for (std::size_t band = 0; band < std::min(inOutputs.size(), mEdges.size() + 1); ++band) {
            RenderBand(band, ioInput, *inOutputs[band], inStart, inLength, inStop);
            // A stopped band is neither flushed nor counted, so it does not pass for finished.
            if (inStop) return;
            inOutputs[band]->Flush();
            // Raised only after the flush, so whoever sees the band as finished does not come
            // before its last samples are flushed.
            mFinishedBands = band + 1;
        }
    }

private:
    vidavad::UTF16String GetBandName(std::size_t inBand) const {
        // Must be asked first: front() and back() need at least one edge. With 200 and 2000 the
        // names are "Below 200 Hz", "200 to 2000 Hz" and "Above 2000 Hz".
        if (mEdges.empty()) return vidavad::ZString("$$$/vtc/FrequencyBandSplitter/Everything=All frequencies");
        if (inBand == 0)
            return vidavad::ZString("$$$/vtc/FrequencyBandSplitter/Lowest=Below @0 Hz", ToText(mEdges.front()));
        if (inBand == mEdges.size())
            return vidavad::ZString("$$$/vtc/FrequencyBandSplitter/Highest=Above @0 Hz", ToText(mEdges.back()));
        return vidavad::ZString("$$$/vtc/FrequencyBandSplitter/Between=@0 to @1 Hz", ToText(mEdges[inBand - 1]),
                                ToText(mEdges[inBand]));
    }

    /// The filters hear what lies around the region too.
    void RenderBand(std::size_t inBand, OfflineIInterface& ioInput, OfflineOInterface& ioOutput, std::int64_t inStart,
                    std::int64_t inLength, const std::atomic<bool>& inStop) {
        const auto channelCount = static_cast<std::uint32_t>(ioInput.GetChannelCount());
        const double rate = GetSampleRate();
        // Band takes fractions of the sample rate: 12000 Hz at 48000 is 0.25. The outermost bands
        // pass 0 for the side that has no edge.
        Band band(inBand == 0 ? 0.0 : mEdges[inBand - 1] / rate, inBand == mEdges.size() ? 0.0 : mEdges[inBand] / rate,
                  channelCount);
        // Reading starts one latency early and the filter lags by another, so the first 2 *
        // latency output samples lie before the region. With a latency of 3000 and a length of
        // 10000, 16000 samples are read and 6000 skipped: two whole blocks and 1904 samples of the
        // third. Exactly 10000 remain to be put out.
        const std::int64_t latency = band.GetLatency(), end = inLength + 2 * latency;
        dsp::AudioBuffer input(channelCount, kBlock), output(input);
        std::int64_t toSkip = 2 * latency;
        for (std::int64_t done = 0; done < end && !inStop; done += kBlock) {
            const int count = static_cast<int>(std::min<std::int64_t>(kBlock, end - done));
            float** const in = input.GetBuffersAsFloats();
            float** const out = output.GetBuffersAsFloats();
            // The position is negative when the region starts less than one latency after 0, and
            // it runs one latency past the region's end.
            ioInput.GetAudio(in, channelCount, inStart - latency + done, count);
            for (std::uint32_t c = 0; c < channelCount; ++c) band.Process(c, in[c], out[c], count);
            const int skipped = static_cast<int>(std::min<std::int64_t>(toSkip, count));
            toSkip -= skipped;
            // The output starts behind the skipped samples; for a block skipped whole, the count
            // is 0.
            OfflineRun::Put(ioOutput, output.GetBuffersAsFloats(skipped), channelCount, count - skipped, inStop);
        }
    }

    std::vector<double> mEdges;  // rising, in hertz
    std::atomic<std::size_t> mFinishedBands{0};
};

}  // namespace

boost::intrusive_ptr<FrequencyBandSplitter> CreateFrequencyBandSplitter(const std::vector<double>& inEdges) {
    return new BandSplitter(inEdges);
}

}  // namespace vtc::components
