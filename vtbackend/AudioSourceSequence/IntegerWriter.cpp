/*
 * Dithers blocks of float samples in place and converts them to integers. The header's Write lets
 * a reader fill a block and hands it to WriteBlock; one mDither, set up in the constructor, serves
 * all the blocks in their order.
 */
#include "vtbackend/AudioSourceSequence/IntegerWriter.h"

#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"

namespace vtb {

IntegerWriter::IntegerWriter(zodedezezuriz::AudioSampleType inType, int inSampleRate, bool inDither)
    : mType(inType), mWidth(zodedezezuriz::GetBytesPerSample(inType)), mIsDithering(inDither) {
    if (!inDither) return;
    // Bytes to bits: a width of 2 gives 16.
    mDither.SetDitherToBits(static_cast<int>(8 * mWidth));
    mDither.SetNumChannels(1);
    mDither.SetSymmetric(true);
    mDither.SetSampleRate(static_cast<float>(inSampleRate));
    mDither.SetDitheringType(dsp::DitherPDF(1), dsp::DitherShaping(0), dsp::DitherAdaptive(0));
    mDither.Initialize();
}

std::int64_t IntegerWriter::GetBlockSize() {
    // At least 1, for Write steps on by this size and would never end with 0.
    return std::max<std::int64_t>(perf::GetProcessingBlockSize(), 1);
}

void IntegerWriter::WriteBlock(float* ioSamples, std::int64_t inCount, bool inIsLast, void* outSamples) {
    if (mIsDithering) {
        if (inIsLast) mDither.SetLastFrame();
        mDither.Process(&ioSamples, &ioSamples, static_cast<std::int32_t>(inCount));
    }
    ConvertBufferFromFloats(ioSamples, outSamples, inCount, mType);
}

}  // namespace vtb
