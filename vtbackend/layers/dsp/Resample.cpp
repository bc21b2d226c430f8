#include "vtbackend/layers/dsp/Filtering.h"

#include "vtbackend/layers/dsp/Windowing.h"

#include <soxr.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace dsp {

namespace {

struct Deleter {
    void operator()(soxr_t inResampler) const { soxr_delete(inResampler); }
};

}  // namespace

/// The library holds samples back unevenly. So its output waits in mReady, which begins with as many zeros as it ever
/// lags behind, and goes out by count.
struct Resample::Impl {
    std::int64_t source = 0, target = 0;
    std::unique_ptr<soxr, Deleter> resampler;
    std::int64_t fed = 0, delivered = 0;
    std::int32_t latency = 0;
    std::vector<float> input, ready;

    /// Output frames due after so many input frames, to the nearest, in whole numbers: no drift, whatever the length.
    std::int64_t CountOutput(std::int64_t inInput) const {
        return inInput > 0 ? (2 * inInput + 1) * target / (2 * source) + 1 : 0;
    }

    /// Appends what the library gives for the input.
    void Feed(const float* inSamples, std::size_t inFrames) {
        const std::size_t room = static_cast<std::size_t>(CountOutput(static_cast<std::int64_t>(inFrames))) + 256;
        for (std::size_t used = 0, given = room; used < inFrames || given == room;) {
            const std::size_t end = ready.size(), needed = end + room;
            if (needed > ready.capacity()) ready.reserve(2 * needed);  // now and then it gives more than went in
            ready.resize(needed);
            std::size_t taken = 0;
            given = 0;
            soxr_process(resampler.get(), inSamples + used, inFrames - used, &taken, ready.data() + end, room, &given);
            ready.resize(end + given);
            used += taken;
            if (taken == 0 && given == 0) return;
        }
    }

    void Restart() {
        soxr_clear(resampler.get());
        ready.assign(static_cast<std::size_t>(latency), 0.0f);
        fed = delivered = 0;
    }

    /// How far the library's output may fall behind what is due. Two of its steps keep blocks back, and it can take
    /// minutes until both are full at once; but together they hold no more than twice what one of them does.
    std::int32_t MeasureLag() {
        constexpr std::int64_t kStep = 16, kFrames = 16384;  // of the lower rate
        const std::vector<float> silence(kStep);
        const std::int64_t input = kFrames * std::max<std::int64_t>(1, (source + target - 1) / target);
        std::int64_t lag = 0, given = 0;
        for (std::int64_t frames = kStep; frames <= input; frames += kStep) {
            Feed(silence.data(), silence.size());
            given += static_cast<std::int64_t>(ready.size());
            ready.clear();
            lag = std::max(lag, CountOutput(frames) - given);
        }
        return static_cast<std::int32_t>(2 * lag);
    }
};

Resample::Resample() : mImpl(std::make_unique<Impl>()) {}
Resample::Resample(Resample&&) noexcept = default;
Resample& Resample::operator=(Resample&&) noexcept = default;
Resample::~Resample() = default;

void Resample::SetSampleRates(double inSource, double inTarget) {
    mImpl->source = std::llround(inSource);
    mImpl->target = std::llround(inTarget);
}

bool Resample::Initialize() {
    Impl& impl = *mImpl;
    if (impl.source < 1 || impl.target < 1) return false;
    // The only quality whose samples are the same whatever vectors the processor has.
    const soxr_quality_spec_t quality = soxr_quality_spec(SOXR_VHQ, 0);
    const soxr_io_spec_t samples = soxr_io_spec(SOXR_FLOAT32_I, SOXR_FLOAT32_I);
    const soxr_runtime_spec_t oneThread = soxr_runtime_spec(1);
    soxr_error_t error = nullptr;
    impl.resampler.reset(soxr_create(static_cast<double>(impl.source), static_cast<double>(impl.target), 1, &error,
                                     &samples, &quality, &oneThread));
    if (error || !impl.resampler) return false;
    impl.ready.clear();
    impl.latency = impl.MeasureLag();
    impl.Restart();
    return true;
}

std::uint32_t Resample::GetOutputBufferSize(std::uint32_t inInputFrames) const {
    return static_cast<std::uint32_t>(mImpl->CountOutput(inInputFrames) + 1);
}

std::int32_t Resample::GetLatency() const {
    return mImpl->latency;
}

std::int32_t Resample::Process(const float* inSamples, float* outSamples, std::int32_t inFrames) {
    Impl& impl = *mImpl;
    if (inFrames < 1 || !impl.resampler) return 0;
    impl.input.resize(static_cast<std::size_t>(inFrames));
    CopyFinite(impl.input.size(), inSamples, impl.input.data());
    impl.Feed(impl.input.data(), impl.input.size());
    impl.fed += inFrames;
    const auto due = static_cast<std::int32_t>(impl.CountOutput(impl.fed) - impl.delivered);
    impl.ready.resize(std::max(impl.ready.size(), static_cast<std::size_t>(due)));  // never hands out what is not there
    const auto end = impl.ready.begin() + due;
    std::copy(impl.ready.begin(), end, outSamples);
    impl.ready.erase(impl.ready.begin(), end);
    impl.delivered += due;
    return due;
}

}  // namespace dsp
