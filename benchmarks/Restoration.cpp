/*
 * Compares an operation that removes a sound with the bare arithmetic behind it. The subject gets
 * a short example of the sound and runs on one channel of the document. The baseline repeats
 * matrix products of matching sizes for the same number of iterations, then does a forward
 * transform for each frame and an inverse one for each frame that is put back. Its numbers mean
 * nothing; only the amount of work counts.
 */
#include "vtbackend/AsyncOperations/restoration/DynamicSoundRemovalOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"

#include "Harness.h"
#include "HourOfStereo.h"

#include <cblas.h>

#include <memory>
#include <vector>

namespace {

// A real transform of 2048 samples has 1025 distinct bins, hence kHop + 1. Frames overlap by half.
constexpr int kFrames = 1000, kExampleFrames = 100, kHop = 1024, kSize = 2 * kHop, kBins = kHop + 1;
constexpr int kSoundComponents = 20, kComponents = 40, kIterations = 50;

/// The products of one step of a factorisation.
void Multiply(int inComponents, int inFrames, std::vector<float>& ioW, std::vector<float>& ioH,
              std::vector<float>& ioV) {
    // V = W * H. Storage is by columns, so each leading dimension is the number of rows: bins for
    // V and W, components for H.
    cblas_sgemm(CblasColMajor, CblasNoTrans, CblasNoTrans, kBins, inFrames, inComponents, 1, ioW.data(), kBins,
                ioH.data(), inComponents, 0, ioV.data(), kBins);
    // W = V * H^T. Beta is 0, so the old W is overwritten without being read.
    cblas_sgemm(CblasColMajor, CblasNoTrans, CblasTrans, kBins, inComponents, inFrames, 1, ioV.data(), kBins,
                ioH.data(), inComponents, 0, ioW.data(), kBins);
    // H = W^T * V, with the W just computed. The order matters, since each product takes the
    // result of the one before.
    cblas_sgemm(CblasColMajor, CblasTrans, CblasNoTrans, inComponents, inFrames, kBins, 1, ioW.data(), kBins,
                ioV.data(), kBins, 0, ioH.data(), inComponents);
}

const benchmarks::Comparison kRemoval("Removing a sound to its matrix products and transforms", 1.5, [] {
    const auto hour = std::make_shared<benchmarks::HourOfStereo>();
    return benchmarks::Pair{
        .subject =
            [=] {
                // 100 frames of 1024 samples, or 102,400 in one channel; the range to be processed
                // is ten times as long.
                const std::vector<float> example(kExampleFrames * kHop, 0.1f);
                const float* const channels[] = {example.data()};
                vtb::AudioSourceChannelGroup group;
                hour->sequence->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, group);
                const vtb::DynamicSoundRemovalSettings settings{.learnIterations = kIterations,
                                                                .separationIterations = kIterations,
                                                                .soundComponents = kSoundComponents,
                                                                .otherComponents = kComponents - kSoundComponents,
                                                                .fftSize = kSize,
                                                                .hopSize = kHop};
                const vtb::AsyncOperation::Ptr operation(new vtb::DynamicSoundRemovalOperation(
                    u"", u"", hour->sequence, group, 0, kFrames * kHop, channels, kExampleFrames * kHop, settings));
                operation->ProcessStart(false);
            },
        .baseline =
            [] {
                openblas_set_num_threads(1);  // as the subject does
                // Sized for the larger of the two calls below. The smaller one uses only the front
                // of each buffer.
                std::vector<float> v(std::size_t(kBins) * kFrames), w(std::size_t(kBins) * kComponents, 0.01f),
                    h(std::size_t(kComponents) * kFrames, 0.01f);
                for (int i = 0; i < kIterations; ++i) {
                    // Learning: the components of the sound alone, on the short example.
                    Multiply(kSoundComponents, kExampleFrames, w, h, v);
                    std::fill(w.begin(), w.end(), 0.01f);  // else they grow beyond all numbers
                    std::fill(h.begin(), h.end(), 0.01f);
                    // Separation: all 40 components, on the whole range.
                    Multiply(kComponents, kFrames, w, h, v);
                    // One step already takes w from 0.01 to 0.04 and h to about 0.16: v becomes 40
                    // * 0.01 * 0.01 = 0.004, w is 1000 * 0.004 * 0.01, and h is 1025 * 0.04 *
                    // 0.004.
                    std::fill(w.begin(), w.end(), 0.01f);
                    std::fill(h.begin(), h.end(), 0.01f);
                }
                vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> transform;
                transform.SetSize(kSize);
                // Two floats for each bin, real and imaginary: 2 * 1025 = 2050.
                std::vector<float> samples(kSize, 0.1f), pairs(kSize + 2);
                // 1100 forward transforms, but only 1000 inverse ones, as the example is analysed
                // and never put back together.
                for (int frame = 0; frame < kFrames + kExampleFrames; ++frame)
                    transform.ProcessFwd(samples.data(), pairs.data());
                for (int frame = 0; frame < kFrames; ++frame) transform.ProcessInv(pairs.data(), samples.data());
                benchmarks::Keep(samples);
            }};
});

}  // namespace
