/*
 * Sets up comparisons of the spectral code with simpler work that serves as a yardstick. Each
 * comparison has a name, a ratio and a function that prepares the data and returns a pair of
 * closures, the subject and the baseline. What both need is held by shared or intrusive pointers
 * which the closures capture, so it outlives the preparing function. Drawing is set beside a
 * memory copy, computing and editing beside bare transforms, and a long recording beside a short
 * one.
 */
#include "Harness.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataRequest.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"
#include "vtbackend/Spectral/BitMask.h"
#include "vtbackend/Spectral/SpecEdit.h"

#include <cstring>
#include <memory>
#include <vector>

using namespace vtb::spectral;
using namespace vuridevideraz;

namespace {

constexpr std::uint32_t kViewWidth = 1900;  // columns
constexpr std::uint32_t kChannels = 2;

/// A cache in which everything is computed, and a view's buffers beside a copy of them.
class Picture {
public:
    // Fills the cache in three steps that build on each other: sizes first, then the columns of
    // the full width, then the range on display with its own columns.
    explicit Picture(std::uint32_t inValues) : mValues(inValues) {
        mCache->SetFFTSize(mValues);
        mCache->SetDimensions(kChannels, std::int64_t(kFullWidth) * mCache->GetSamplesPerColumn());
        // Made after both setters, so that it carries the change count as it stands once the sizes
        // are set.
        const SpectralDataCache::Origin origin{mValues, kChannels, mCache->GetChangeCount()};
        const std::vector<float> column(mValues, 8000.0f);
        // Goes from coarse to fine and stores each column once: stride 16 takes 0, 16, 32, then
        // stride 8 takes only the odd multiples 8, 24, 40, and so on down to stride 1, which takes
        // the odd columns.
        for (std::uint32_t stride = 16; stride > 0; stride /= 2)  // in the worker's order
            for (std::uint32_t i = 0; i < kFullWidth; i += stride)
                for (std::uint32_t channel = 0; channel < kChannels && (i / stride % 2 || stride == 16); ++channel)
                    mCache->SetColumn(i, channel, column.data(), origin);
        mCache->SetDisplayRange(0.0, kViewWidth, kViewWidth, origin);
        // One display column holds the values of both channels, one after the other.
        const std::vector<std::uint16_t> displayColumn(kChannels * mValues, 8000);
        for (std::uint32_t i = 0; i < kViewWidth; ++i) mCache->SetDisplayColumn(i, displayColumn.data(), origin);
        for (std::uint32_t i = 0; i < kChannels; ++i)
            mView[i] = mCopied[i] = std::vector<std::uint16_t>(kViewWidth * mValues, 1);
    }

    // The yardstick for both ways of drawing: it writes the whole view, for 512 values 1900 * 512
    // * 2 bytes or about 1.9 MB per channel.
    void Copy() {
        for (std::uint32_t i = 0; i < kChannels; ++i)
            std::memcpy(mView[i].data(), mCopied[i].data(), mView[i].size() * sizeof(std::uint16_t));
    }
    // Asks for just the range that the constructor passed to SetDisplayRange, 0 to 1900 in 1900
    // columns, all of which it has stored. The two missing bounds are therefore not looked at.
    void DrawZoomedIn() {
        double missingStart = 0.0, missingEnd = 0.0;
        mCache->GetDisplayColumns(0.0, kViewWidth, kViewWidth, {mView[0].data(), mView[1].data()}, missingStart,
                                  missingEnd);
    }
    // Fetches every third column of the full width, as 5700 / 1900 is 3, so the last one read is
    // 5697. Each channel's pointer moves on by mValues per column, which lays the columns end to
    // end in mView.
    void DrawZoomedOut() {
        SpectralDataCache::Outputs column(kChannels);
        for (std::uint32_t i = 0; i < kViewWidth; ++i) {
            for (std::uint32_t channel = 0; channel < kChannels; ++channel)
                column[channel] = mView[channel].data() + i * mValues;
            mCache->GetColumn(i * (kFullWidth / kViewWidth), column);
        }
    }

private:
    // Three views wide, so that DrawZoomedOut has columns to skip.
    static constexpr std::uint32_t kFullWidth = 3 * kViewWidth;
    const std::uint32_t mValues;
    const SpectralDataCache::Ptr mCache = SpectralDataCache::Create();
    std::vector<std::uint16_t> mView[kChannels], mCopied[kChannels];
};

// The picture is built when the inner function is called, not when the comparison is made, and
// both closures share it. inDraw chooses the method to be measured.
benchmarks::Comparison Draw(const char* inName, double inRatio, std::uint32_t inValues, void (Picture::*inDraw)()) {
    return {inName, inRatio, [=] {
                const auto picture = std::make_shared<Picture>(inValues);
                return benchmarks::Pair{[=] { ((*picture).*inDraw)(); }, [=] { picture->Copy(); }};
            }};
}

/// A view of a document of which nothing is computed yet, from the request to the stored columns, beside the bare
/// transforms of its columns.
benchmarks::Comparison Scan(const char* inName, std::uint32_t inValues, double inStep) {
    // inStep is the number of samples per column: 1900 columns at 100.0 make a document of 190,000
    // samples.
    return {inName, 2.0, [=] {
                const auto length = static_cast<std::int64_t>(kViewWidth * inStep);
                const auto samples = std::make_shared<std::vector<float>>(length, 0.1f);
                // Both channels refer to the same buffer by a bare pointer. The vector lives as
                // long as the baseline closure, which holds the shared pointer to it.
                const auto document = vtb::AudioSourceSequence::CreateEmpty(
                    u"", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(kChannels, 48000));
                for (std::uint32_t i = 0; i < kChannels; ++i)
                    document->GetAudioSourceChannel(i)->AddAudioSourceBlock(
                        vtb::AudioSourceBlock::Create(0, length, 0,
                                                      vtb::CreateRawBufferAudioSource(samples->data(), length)),
                        false);
                document->UpdateDuration();

                const auto transform = std::make_shared<transform::FFTImpl<FFTState_Float, float>>();
                transform->SetSize(2 * inValues);
                // A real transform of 2 * inValues samples gives inValues + 1 complex numbers, so
                // 512 values need 513 pairs, or 1026 floats.
                const auto pairs = std::make_shared<std::vector<float>>(2 * inValues + 2);
                return benchmarks::Pair{.subject =
                                            [=] {
                                                // A new cache in every run, because columns left
                                                // from the run before would spare the request its
                                                // work.
                                                const SpectralDataCache::Ptr cache = SpectralDataCache::Create();
                                                cache->SetFFTSize(inValues);
                                                cache->SetDimensions(kChannels, length);
                                                const SpectralDataRequest::Ptr request(new SpectralDataRequest);
                                                request->Init(document, 0.0, static_cast<double>(length), kViewWidth,
                                                              inValues, kFFTWindowType_BlackmanHarris, cache);
                                                request->ProcessSpectralRequest();
                                            },
                                        .baseline =
                                            [=] {
                                                // One transform for each column and channel, 3800 in
                                                // all. They all read the start of the samples, so
                                                // reading from the document, windowing and storing
                                                // are left out.
                                                for (std::uint32_t i = 0; i < kViewWidth * kChannels; ++i)
                                                    transform->ProcessFwd(samples->data(), pairs->data());
                                            }};
            }};
}

/// A minute under a painted mask, beside the transforms that it takes: two frames there and back for every two hops.
const benchmarks::Comparison kMaskedEdit("Spectral edit: a masked minute to its bare transforms", 1.6, [] {
    constexpr std::int32_t kLength = 60 * 48000;
    const BitMask::Ptr mask(new BitMask(1000, 500));
    // The cast keeps the low eight bits, so the values climb by one about every 143 entries and
    // start again at 0 after 255. The mask thus holds every strength instead of one.
    for (std::uint32_t i = 0; i < 1000 * 500; ++i) mask->GetMask()[i] = static_cast<std::uint8_t>(i * 7 / 1000);
    const boost::intrusive_ptr<SpecEdit> edit(new SpecEdit);
    edit->SetSampleRate(48000.0);
    edit->SetFreqRange(1000.0, 1100.0);
    edit->SetNumSamples(kLength);
    edit->SetBitMask(mask);
    // Read after rate, range, length and mask are set. The latency is taken to be one transform
    // plus one hop, which leaves the hop.
    const std::uint32_t size = edit->GetFFTSize(), hop = edit->GetLatency() - size;

    struct Buffers {
        // edited is declared after samples because it is initialised as a copy of it.
        std::vector<float> samples = std::vector<float>(kLength, 0.1f), edited = samples;
        std::vector<double> real, imaginary;
        transform::FFTImpl<FFTState_Complex_Double_Deinterleaved, double> transform;
    };
    const auto buffers = std::make_shared<Buffers>();
    buffers->real.resize(size, 0.1);
    buffers->imaginary.resize(size, 0.2);
    buffers->transform.SetSize(size);
    return benchmarks::Pair{
        .subject =
            [=] {
                // Starts each run afresh, so that no run continues from the state of the last.
                // PreProcess and Process both begin at the first sample, which makes no difference
                // to a constant signal.
                edit->Deinitialize();
                edit->Initialize(0);
                edit->PreProcess(buffers->samples.data(), static_cast<std::int32_t>(edit->GetPreProcess()));
                edit->Process(buffers->samples.data(), buffers->edited.data(), kLength);
            },
        .baseline =
            [=] {
                double *const real = buffers->real.data(), *const imaginary = buffers->imaginary.data();
                // A complex transform can carry two real frames, one as the real and one as the
                // imaginary part, hence one pair of calls for every two hops.
                for (std::uint32_t i = 0; i < kLength; i += 2 * hop) {
                    buffers->transform.ProcessFwd(real, imaginary, real, imaginary);
                    buffers->transform.ProcessInv(real, imaginary, real, imaginary);
                }
            }};
});

/// What a recording costs the cache for every buffer of the device: the same, however long it has been running.
const benchmarks::Comparison kRecording("Spectral cache: 30 s of recording after ten hours to the first 30 s", 1.5, [] {
    // 480 samples are 5 ms, so 30 s are 6000 buffers.
    constexpr std::int64_t kRate = 96000, kBuffer = 480, kLength = 30 * kRate;
    const auto record = [](const SpectralDataCache::Ptr& inCache, std::int64_t inStart) {
        // Grows the document by one buffer at a time and then marks just that buffer as changed,
        // so the range always lies inside the dimensions.
        for (std::int64_t end = inStart + kBuffer; end <= inStart + kLength; end += kBuffer) {
            inCache->SetDimensions(kChannels, end);
            inCache->InvalidateRange(end - kBuffer, end);
        }
    };
    const auto recordAgain = [=](std::int64_t inStart) {
        const SpectralDataCache::Ptr cache = SpectralDataCache::Create();
        return [=] {
            // The cache is kept between runs, so its length is set back to inStart first.
            // Otherwise only the first run would make it grow.
            cache->SetDimensions(kChannels, inStart);
            record(cache, inStart);
        };
    };
    // Both sides run the same code and differ only in the start. Ten hours are 3,456,000,000
    // samples, more than a signed 32-bit integer holds, which is why the constants are 64 bits
    // wide.
    return benchmarks::Pair{recordAgain(10 * 3600 * kRate), recordAgain(0)};
});

// With 512 values a transform spans 1024 samples: at 100 samples per column neighbouring ones
// overlap, at 3000 they leave gaps.
const benchmarks::Comparison kComparisons[] = {
    Scan("Spectrogram: computing it zoomed in to its bare transforms, 512 values", 512, 100.0),
    Scan("Spectrogram: computing it zoomed out to its bare transforms, 512 values", 512, 3000.0),
    Scan("Spectrogram: computing it zoomed in to its bare transforms, 4096 values", 4096, 1000.0),
    Draw("Spectrogram: drawing zoomed in to a copy, 512 values", 2.5, 512, &Picture::DrawZoomedIn),
    Draw("Spectrogram: drawing zoomed in to a copy, 2048 values", 2.5, 2048, &Picture::DrawZoomedIn),
    Draw("Spectrogram: drawing zoomed out to a copy, 512 values", 5.0, 512, &Picture::DrawZoomedOut),
    Draw("Spectrogram: drawing zoomed out to a copy, 2048 values", 5.0, 2048, &Picture::DrawZoomedOut),
};

}  // namespace
