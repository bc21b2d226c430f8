/*
 * The example is factorized into a dictionary of spectral shapes for each channel, and the region
 * is then explained by those fixed shapes plus free ones. Only the share of the free shapes is
 * kept: it scales the region's complex spectra, which are turned back into samples by overlapping
 * frames. DoProcess runs these stages in order, and one Spectra object serves both directions, so
 * analysis and synthesis use the same window. Cancelling is noticed between and within the stages
 * through mCancelRequested.
 */
#include "vtbackend/AsyncOperations/restoration/DynamicSoundRemovalOperation.h"

#include "vtbackend/AsyncOperations/analysis/Factorization.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace vtb {

namespace {

constexpr unsigned kSeed = 77;
// The four shares add up to 100. Learning and separation divide theirs among the channels.
constexpr float kLearningShare = 5, kAnalysisShare = 5, kSeparationShare = 85, kSynthesisShare = 5;  // percent

/// In place of sizes that the caller leaves open.
DynamicSoundRemovalSettings ChooseSizes(DynamicSoundRemovalSettings inSettings, std::int32_t inSampleRate) {
    // About 0.17 seconds, rounded up to a power of two: 44100 Hz gives 7526 samples and so 8192,
    // 96000 Hz gives 16384.
    constexpr double kLength = 8192 / 48000.0;  // seconds
    if (inSettings.fftSize == 0)
        inSettings.fftSize = static_cast<int>(std::bit_ceil(static_cast<unsigned>(kLength * inSampleRate)));
    // Comes after the choice of fftSize, since it halves the final value. An fftSize of 1 leaves a
    // hop of 0, which DoProcess refuses.
    if (inSettings.hopSize == 0) inSettings.hopSize = inSettings.fftSize / 2;
    return inSettings;
}

}  // namespace

/// Frames of samples to spectra, of interleaved real and imaginary parts, and back.
class DynamicSoundRemovalOperation::Spectra {
public:
    // At a hop of half a frame the window is the root of a Hann window, otherwise the Hann window
    // itself. At a quarter of a frame its four overlapping squares add up to 1.5, so mGain becomes
    // 2/3. The sum can't be 0: the window is 0 only at its first sample, and with such hops
    // another frame covers that place.
    explicit Spectra(const DynamicSoundRemovalSettings& inSettings)
        : mWindowed(static_cast<std::size_t>(inSettings.fftSize)) {
        const auto size = static_cast<std::size_t>(inSettings.fftSize),
                   hop = static_cast<std::size_t>(inSettings.hopSize);
        mTransform.SetSize(static_cast<std::uint32_t>(size));
        for (std::size_t i = 0; i < size; ++i) {
            const double angle = 2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(size);
            const double value = 0.5 - 0.5 * std::cos(angle);
            mWindow.push_back(static_cast<float>(hop == size / 2 ? std::sqrt(value) : value));
        }
        // The window counts twice. At half a frame its squares add up to 1; closer frames add up to more.
        mGain.assign(hop, 1.0f);
        for (std::size_t i = 0; i < hop && hop < size / 2; ++i) {
            float sum = 0;
            for (std::size_t place = i; place < size; place += hop) sum += mWindow[place] * mWindow[place];
            mGain[i] = 1.0f / sum;
        }
    }

    // The windowed copy goes to mWindowed, so inSamples stays as it is for the next, overlapping
    // frame. AddFrame uses the same scratch buffer, so one object can't serve two threads at once.
    void Analyze(const float* inSamples, float* outSpectrum) {
        dsp::ApplyWindow(mWindow, inSamples, mWindowed.data());
        mTransform.ProcessFwd(mWindowed.data(), outSpectrum);
    }
    // Adds to what earlier frames left in ioSamples, so the caller has to clear the places that no
    // frame has reached yet.
    void AddFrame(const float* inSpectrum, float* ioSamples) {
        mTransform.ProcessInv(inSpectrum, mWindowed.data());
        vuridevideraz::utility::Mul_InPlace(mWindowed.size(), mWindow.data(), mWindowed.data());
        vuridevideraz::utility::Add_InPlace(mWindowed.size(), mWindowed.data(), ioSamples);
    }
    /// Once all frames are added that a hop lies in.
    void Normalize(float* ioSamples) const {
        // Touches only the first hop of ioSamples. It must be applied once to each hop, or the
        // gain counts twice.
        vuridevideraz::utility::Mul_InPlace(mGain.size(), mGain.data(), ioSamples);
    }

private:
    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
    std::vector<float> mWindow, mGain, mWindowed;
};

// inDocument has been moved away when mSettings is set up, so the sample rate comes from
// GetDocument(). Without a document 48000 is assumed.
DynamicSoundRemovalOperation::DynamicSoundRemovalOperation(const vidavad::UTF16String& inProgressDescription,
                                                           const vidavad::UTF16String& inGeneralDescription,
                                                           boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                                           const AudioSourceChannelGroup& inChannels,
                                                           std::int64_t inStart, std::int64_t inLength,
                                                           const float* const* inExample, std::int64_t inExampleLength,
                                                           const DynamicSoundRemovalSettings& inSettings)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength),
      mSettings(ChooseSizes(inSettings, GetDocument() ? GetDocument()->GetSampleRate() : 48000)) {
    // The hops are rounded up, so the last frame is padded: 10000 samples at size 8192 and hop
    // 4096 make 3 hops and a length of 16384. The sizes are still unchecked here, so a hop of 0
    // must not become a divisor, and the later max keeps room for the whole example even if
    // fftSize is too small.
    const std::int64_t hop = std::max(1, mSettings.hopSize), hops = (inExampleLength + hop - 1) / hop;
    // Sizes that can't be used are refused when it runs.
    const std::int64_t length = std::max(mSettings.fftSize + (hops - 1) * hop, inExampleLength);
    // mExample stays empty then, which DoProcess takes as nothing to remove.
    if (GetChannels().empty() || hops < 1) return;
    mExample.Init(static_cast<std::uint32_t>(GetChannels().size()), static_cast<std::uint32_t>(length));
    float* const* const channels = mExample.GetBuffersAsFloats();
    for (std::size_t i = 0; i < GetChannels().size(); ++i)
        if (inExample[i]) std::copy_n(inExample[i], inExampleLength, channels[i]);
}

// All hops but one that a frame spans, and at least one: size 8192 gives 4096 at hop 4096, and
// 6144 at hop 2048. It has to be a multiple of the hop, so that one frame in Synthesize starts
// exactly at position 0.
std::int64_t DynamicSoundRemovalOperation::GetLeadIn() const {
    const std::int64_t size = mSettings.fftSize, hop = mSettings.hopSize;
    return std::max<std::int64_t>(1, (size + hop - 1) / hop - 1) * hop;
}

// Rises in a straight line from 1 at bin 0 almost to spectralTilt at the top: with a tilt of 3 and
// 4097 bins, bin 2048 gets about 2. The bin never reaches the bin count, so even a tilt of 0
// leaves a divisor above 0 for Gate.
float DynamicSoundRemovalOperation::GetTilt(std::uint64_t inBin) const {
    return (mSettings.spectralTilt - 1) * static_cast<float>(inBin) / static_cast<float>(GetBinCount()) + 1;
}

void DynamicSoundRemovalOperation::DoProcess() {
    // The later stages divide by the hop and subtract the frame size from the example's length, so
    // they rely on this check.
    if (mSettings.hopSize < 1 || mSettings.hopSize > mSettings.fftSize ||
        !std::has_single_bit(static_cast<unsigned>(mSettings.fftSize)))
        FailOperation(
            vidavad::ZString("$$$/VtBackEnd/DynamicSoundRemovalOperation/SizeError=The size of the spectra must be a "
                             "power of two, and their distance no longer than that."));
    // Before the first factorization, so that random numbers drawn from here on repeat from run to
    // run.
    if (SilenceUtils::IsUsingDeterministicNoiseBuffer()) vidavad::utility::SeedRand(kSeed);
    if (mExample.GetFrameCount() > 0 && GetLength() > 0) {
        Spectra spectra(mSettings);
        const std::vector<array> sound = LearnSound(spectra);
        std::vector<array> region = AnalyzeRegion(spectra);
        for (std::size_t channel = 0; channel < region.size(); ++channel) {
            // False means cancelled. Returning here skips Synthesize, so no channel is written
            // while another still holds the sound.
            if (RemoveSound(sound[channel], region[channel])) continue;
            SetProgress(100.0f);
            return;
        }
        Synthesize(spectra, region);
    }
    if (!mCancelRequested) SetProgress(100.0f);
}

// The power comes first, then the tilt, and Gate undoes them in the opposite order. With exponent
// 2 and a tilt gain of 2, a magnitude of 3 becomes 18, and Gate leads it back over 9 to 3. Example
// and region both pass through here, since a dictionary only fits magnitudes of the same scale.
void DynamicSoundRemovalOperation::GetMagnitudes(const array& inSpectra, array& outMagnitudes) const {
    outMagnitudes.resize(GetBinCount(), inSpectra.cols());
    vuridevideraz::utility::Magnitude(outMagnitudes.size(), inSpectra.data(), outMagnitudes.data());
    if (mSettings.magnitudeExponent != 1.0f)
        std::transform(outMagnitudes.data(), outMagnitudes.data() + outMagnitudes.size(), outMagnitudes.data(),
                       [&](float magnitude) { return std::pow(magnitude, mSettings.magnitudeExponent); });
    if (mSettings.spectralTilt == 1.0f) return;
    for (std::uint64_t frame = 0; frame < outMagnitudes.cols(); ++frame)
        for (std::uint64_t bin = 0; bin < outMagnitudes.rows(); ++bin) outMagnitudes.column(frame)[bin] *= GetTilt(bin);
}

/// A dictionary for each channel.
std::vector<array> DynamicSoundRemovalOperation::LearnSound(Spectra& ioSpectra) {
    const std::size_t channelCount = GetChannels().size();
    const auto hop = static_cast<std::size_t>(mSettings.hopSize), size = static_cast<std::size_t>(mSettings.fftSize);
    // The constructor padded the example to at least one frame, so the difference can't be
    // negative. 16384 samples at size 8192 and hop 4096 give 3 frames.
    const std::size_t frames = (mExample.GetFrameCount() - size) / hop + 1;
    std::vector<array> sound(channelCount);
    array spectra, magnitudes;
    for (std::size_t channel = 0; channel < channelCount; ++channel) {
        // These two arrays are reused for the next channel; only the dictionary in sound outlives
        // the round.
        spectra.resize(2 * GetBinCount(), frames);
        for (std::size_t frame = 0; frame < frames; ++frame)
            ioSpectra.Analyze(mExample.GetBuffersAsFloats()[channel] + frame * hop, spectra.column(frame));
        GetMagnitudes(spectra, magnitudes);
        FactorizeNMF(magnitudes, sound[channel], static_cast<std::uint64_t>(mSettings.soundComponents),
                     static_cast<std::uint64_t>(mSettings.learnIterations), mSettings.beta,
                     kLearningShare / static_cast<float>(channelCount), &mCancelRequested, &GetProgressRef());
    }
    return sound;
}

/// The spectra of each channel, a frame a column.
std::vector<array> DynamicSoundRemovalOperation::AnalyzeRegion(Spectra& ioSpectra) {
    const std::size_t channelCount = GetChannels().size();
    const std::int64_t hop = mSettings.hopSize, size = mSettings.fftSize;
    // Rounded up to cover the end of the region: 10000 samples with hop and lead-in of 4096 need 4
    // frames.
    const auto frames = static_cast<std::uint64_t>((GetLength() + GetLeadIn() + hop - 1) / hop);
    std::vector<array> result(channelCount);
    for (array& spectra : result) spectra.resize(2 * GetBinCount(), frames);

    dsp::AudioBuffer samples(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(size));
    const float firstPercent = GetProgress();
    std::int64_t read = 0;
    for (std::uint64_t frame = 0; frame < frames && !mCancelRequested; ++frame) {
        // The first frame fills the whole buffer. Later ones read only one hop of new samples,
        // behind those kept from the frame before.
        const std::int64_t count = frame == 0 ? size : hop;
        ReadChannels(GetStart() - GetLeadIn() + read, count, false, samples.GetBuffersAsFloats(size - count), nullptr);
        read += count;
        float* const* const channels = samples.GetBuffersAsFloats();
        for (std::size_t channel = 0; channel < channelCount; ++channel) {
            ioSpectra.Analyze(channels[channel], result[channel].column(frame));
            // Moves the overlap to the front. Source and target may overlap here, as std::copy
            // allows a target that begins before its source.
            std::copy(channels[channel] + hop, channels[channel] + size, channels[channel]);
        }
        SetProgress(firstPercent + kAnalysisShare * static_cast<float>(frame + 1) / static_cast<float>(frames));
    }
    return result;
}

/// Leaves what the free components explain. False when cancelled.
bool DynamicSoundRemovalOperation::RemoveSound(const array& inSound, array& ioSpectra) {
    // AnalyzeRegion stops early when cancelled and leaves columns unfilled, so they must not be
    // used.
    if (mCancelRequested) return false;
    array mixture, rest, sound;
    GetMagnitudes(ioSpectra, mixture);
    FactorizeWithFixedBasis(mixture, inSound, rest, sound, static_cast<std::uint64_t>(mSettings.otherComponents),
                            mSettings.separationIterations, mSettings.beta, mSettings.sparsity,
                            kSeparationShare / static_cast<float>(GetChannels().size()), &mCancelRequested,
                            &GetProgressRef(), false);
    if (mCancelRequested) return false;
    // Scales both parts so that together they give the mixture again: for a mixture of 6, a rest
    // of 1 and a sound of 2 become 2 and 4. kEpsilon keeps the divisor above 0 where both parts
    // are 0.
    if (mSettings.wienerScaling) {
        for (std::uint64_t i = 0; i < rest.size(); ++i) {
            const float gain = mixture.data()[i] / (rest.data()[i] + sound.data()[i] + Factorization::kEpsilon);
            rest.data()[i] *= gain;
            sound.data()[i] *= gain;
        }
    }
    // Comes after the scaling, and while both parts are still raised and tilted alike, so that
    // they can be compared.
    Gate(sound, rest);
    for (std::uint64_t frame = 0; frame < rest.cols(); ++frame) {
        float* const spectrum = ioSpectra.column(frame);
        for (std::uint64_t bin = 0; bin < rest.rows(); ++bin) {
            float &real = spectrum[2 * bin], &imaginary = spectrum[2 * bin + 1];
            // Both parts of the number get the same gain, which keeps the phase: 3 and 4 have
            // magnitude 5, so a rest of 2.5 turns them into 1.5 and 2. A silent bin divides by 0
            // and is left as it was.
            const float gain = rest.column(frame)[bin] / std::sqrt(real * real + imaginary * imaginary);
            if (!std::isfinite(gain)) continue;
            real *= gain;
            imaginary *= gain;
        }
    }
    return true;
}

/// Also brings the rest back to plain magnitudes.
void DynamicSoundRemovalOperation::Gate(const array& inSound, array& ioRest) const {
    float* const rest = ioRest.data();
    // With a ratio of 2 and a sound of 2, a rest of 5 stays and one of 4 goes. The negated
    // comparison also turns a NaN into 0.
    if (mSettings.gateRatio != 0.0f)
        for (std::uint64_t i = 0; i < ioRest.size(); ++i)
            if (!(rest[i] > inSound.data()[i] * mSettings.gateRatio)) rest[i] = 0.0f;
    // Bins lie next to each other within a frame, so the remainder by the row count is the bin.
    if (mSettings.spectralTilt != 1.0f)
        for (std::uint64_t i = 0; i < ioRest.size(); ++i) rest[i] /= GetTilt(i % ioRest.rows());
    if (mSettings.magnitudeExponent != 1.0f)
        for (std::uint64_t i = 0; i < ioRest.size(); ++i) rest[i] = std::pow(rest[i], 1 / mSettings.magnitudeExponent);
    // Last, because it counts the cells that the gate above left over 0.
    if (mSettings.gateTileSize > 0) DropSparseTiles(ioRest);
}

void DynamicSoundRemovalOperation::DropSparseTiles(array& ioRest) const {
    const auto side = static_cast<std::uint64_t>(mSettings.gateTileSize);
    for (std::uint64_t firstFrame = 0; firstFrame < ioRest.cols(); firstFrame += side) {
        const std::uint64_t endFrame = std::min(firstFrame + side, ioRest.cols());
        for (std::uint64_t firstBin = 0; firstBin < ioRest.rows(); firstBin += side) {
            const std::uint64_t bins = std::min(side, ioRest.rows() - firstBin);
            std::uint64_t filled = 0;
            for (std::uint64_t frame = firstFrame; frame < endFrame; ++frame) {
                const float* const cells = ioRest.column(frame) + firstBin;
                filled += static_cast<std::uint64_t>(std::count_if(cells, cells + bins, [](float c) { return c > 0; }));
            }
            // A quarter of a full tile has to be filled: 16 cells for a side of 8. For a side of 1
            // the division gives 0, and nothing is dropped.
            if (filled >= side * side / 4) continue;
            for (std::uint64_t frame = firstFrame; frame < endFrame; ++frame)
                std::fill_n(ioRest.column(frame) + firstBin, bins, 0.0f);
        }
    }
}

/// Each frame completes one hop of the output. The first ones lie before the region.
void DynamicSoundRemovalOperation::Synthesize(Spectra& ioSpectra, const std::vector<array>& inSpectra) {
    const std::int64_t hop = mSettings.hopSize, size = mSettings.fftSize;
    const std::uint64_t frames = inSpectra.front().cols();
    dsp::AudioBuffer output(static_cast<std::uint32_t>(inSpectra.size()), static_cast<std::uint32_t>(size));
    float* const* const channels = output.GetBuffersAsFloats();
    const float firstPercent = GetProgress();
    for (std::uint64_t frame = 0; frame < frames && !mCancelRequested; ++frame) {
        for (std::size_t channel = 0; channel < inSpectra.size(); ++channel) {
            ioSpectra.AddFrame(inSpectra[channel].column(frame), channels[channel]);
            // The first hop is complete now, since the next frame begins one hop later. It gets
            // its gain once and is then shifted out.
            ioSpectra.Normalize(channels[channel]);
        }
        const std::int64_t position = static_cast<std::int64_t>(frame) * hop - GetLeadIn();
        // Frames of the lead-in have negative positions and only feed the overlap. For a region of
        // 10000 and a hop of 4096, the last frame stands at 8192 and writes just 1808 samples.
        if (position >= 0) GetResult().Write(position, std::min(hop, GetLength() - position), channels);
        for (std::size_t channel = 0; channel < inSpectra.size(); ++channel) {
            std::copy(channels[channel] + hop, channels[channel] + size, channels[channel]);
            // The shift leaves old samples in the last hop, and AddFrame would add to them.
            std::fill_n(channels[channel] + size - hop, hop, 0.0f);
        }
        SetProgress(firstPercent + kSynthesisShare * static_cast<float>(frame + 1) / static_cast<float>(frames));
    }
}

}  // namespace vtb
