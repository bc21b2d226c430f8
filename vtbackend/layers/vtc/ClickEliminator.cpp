/*
 * Finds clicks in a range of an offline input and mends them, either to list them or to write the
 * mended audio out. Scans and renders share Mend: a scan lets its callback throw the audio away
 * and stops by mStopScan, a render puts each block to the first output and stops by the flag it is
 * given. A scan needs its input and range set beforehand. Both replace mClicks, which no lock
 * guards, so it may be read only once they have ended.
 */
#include "vtbackend/layers/dsp/ClickRepair.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/layers/vtc/ThreadedOfflineComponent.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <utility>

namespace vtc::components {

namespace {

constexpr std::int64_t kBlock = 4096;
// The smallest level that ScanAllLevels asks for: a thousandth of full scale, or 20 * log10(0.001)
// = -60 dB.
constexpr float kQuietest = 0.001f;

class ClickEliminator : public ThreadedComponent<ClickPopEliminator> {
public:
    // Suspends while Render and mClicks still exist; when the base destructor runs, this part of
    // the object is gone.
    ~ClickEliminator() override { ClickEliminator::Suspend(); }

    vidavad::UTF16String GetID() const override { return u"Builtin.ClickPopEliminator"; }
    vidavad::UTF16String GetDisplayName() const override { return u"Click/Pop Eliminator"; }

    void SetOfflineInput(boost::intrusive_ptr<OfflineIInterface> inInput) override {
        mInput = inInput;
        ThreadedComponent::SetOfflineInput(std::move(inInput));
    }
    void SetScanRange(std::int64_t inStart, std::int64_t inLength) override {
        mScanStart = inStart;
        mScanLength = inLength;
    }
    void SetThresholdLevel(float inLevel) override { mThreshold = inLevel; }
    void ScanAllLevels() override { Scan(kQuietest); }
    void ScanThresholdLevels() override { Scan(mThreshold); }
    const std::vector<FoundClick>& GetClicks() const override { return mClicks; }
    void CancelOfflineProcessing() override {
        // A scan looks at this flag alone; Render is handed another one by its caller.
        mStopScan = true;
        ThreadedComponent::CancelOfflineProcessing();
    }

protected:
    void Render(OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart, std::int64_t inLength,
                const std::atomic<bool>& inStop) override {
        if (inOutputs.empty()) return;
        // The list is exchanged only when the run is over. After a stop halfway it holds the
        // clicks found until then.
        mClicks = Mend(
            ioInput, inStart, inLength, mThreshold, GetSampleRate(), inStop, [&](float* const* channels, int count) {
                return OfflineRun::Put(*inOutputs.front(), channels, ioInput.GetChannelCount(), count, inStop);
            });
    }

private:
    using Write = std::function<bool(float* const* inChannels, int inCount)>;  // false: stop

    void Scan(float inSmallestLevel) {
        mClicks.clear();
        // A flag left by an earlier cancel would end the loop in Mend before its first block.
        mStopScan = false;
        if (mInput)
            mClicks = Mend(*mInput, mScanStart, mScanLength, inSmallestLevel, GetSampleRate(), mStopScan,
                           [](float* const*, int) { return true; });
    }

    /// Goes through the range block by block, with what lies around each; mended audio stays mended in the next block's
    /// surroundings.
    static std::vector<FoundClick> Mend(OfflineIInterface& ioInput, std::int64_t inStart, std::int64_t inLength,
                                        float inSmallestLevel, float inSampleRate, const std::atomic<bool>& inStop,
                                        const Write& inWrite) {
        dsp::ClickRepair repair(inSmallestLevel, inSampleRate);
        const auto context = static_cast<std::int64_t>(repair.GetContext());
        const auto channelCount = static_cast<std::uint32_t>(ioInput.GetChannelCount());
        dsp::AudioBuffer buffer(channelCount, static_cast<std::uint32_t>(kBlock + 2 * context));
        std::vector<FoundClick> clicks;
        std::int64_t first = 0, read = 0;  // of the range: where the buffer begins, and how far it goes
        for (std::int64_t done = 0; done < inLength && !inStop; done += kBlock) {
            // With a context of 1000, the second block begins at 4096 and keeps what lies from
            // 3096 on. The first pass had read 5096 frames, so 2000 move to the front and the next
            // read appends 4096 behind them, up to 9192. The move needs the old value of first,
            // which therefore changes only after all channels are done.
            const std::int64_t keepFrom = std::max<std::int64_t>(0, done - context);
            for (std::uint32_t i = 0; i < channelCount; ++i) {
                float* const samples = buffer.GetBuffersAsFloats()[i];
                std::copy(samples + keepFrom - first, samples + read - first, samples);
            }
            first = keepFrom;
            const std::int64_t wanted = std::min(inLength, done + kBlock + context);
            if (wanted > read) Read(ioInput, inStart + read, wanted - read, buffer.GetBuffersAsFloats(read - first));
            read = std::max(read, wanted);

            const std::int64_t end = std::min(done + kBlock, inLength);
            // Click positions count from the start of the buffer; first makes them relative to the
            // range and inStart to the input. Position 1500 with first at 3096 and inStart at
            // 100000 is frame 104596.
            for (std::uint32_t i = 0; i < channelCount; ++i)
                for (const dsp::Click& click :
                     repair.Mend(buffer.GetBuffersAsFloats()[i], static_cast<std::size_t>(read - first),
                                 static_cast<std::size_t>(done - first), static_cast<std::size_t>(end - first)))
                    clicks.push_back({i, inStart + first + click.position, click.length, click.level});
            // Only the block goes out, without its surroundings. Its clicks are listed by now, and
            // stay so when the write ends the run.
            if (!inWrite(buffer.GetBuffersAsFloats(done - first), static_cast<int>(end - done))) break;
        }
        return clicks;
    }

    /// A damaged sample comes as silence, which is a click where there is sound.
    static void Read(OfflineIInterface& ioInput, std::int64_t inPosition, std::int64_t inCount,
                     float* const* outChannels) {
        const std::uint64_t channelCount = ioInput.GetChannelCount();
        ioInput.GetAudio(outChannels, channelCount, inPosition, static_cast<int>(inCount));
        for (std::uint64_t i = 0; i < channelCount; ++i)
            dsp::CopyFinite(static_cast<std::size_t>(inCount), outChannels[i], outChannels[i]);
    }

    boost::intrusive_ptr<OfflineIInterface> mInput;
    std::int64_t mScanStart = 0, mScanLength = 0;
    std::atomic<float> mThreshold{0};  // what stands out is a click, in a quiet recording too
    std::atomic<bool> mStopScan{false};
    std::vector<FoundClick> mClicks;
};

}  // namespace

boost::intrusive_ptr<ClickPopEliminator> CreateClickPopEliminator() {
    return new ClickEliminator;
}

}  // namespace vtc::components
