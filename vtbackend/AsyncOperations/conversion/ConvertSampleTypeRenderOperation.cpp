/*
 * Renders a document into an audio file of another rate, sample type and channel layout, block by
 * block, and collects the peaks on the way. Process sets up the formats, the file and the peak
 * channels, then leaves the work to a Conversion that lives only for that call and writes into the
 * operation through a reference. A block is read and mixed down, filtered and resampled with one
 * task for each channel, mixed up, dithered and stored. Counters of latency to drop and of frames
 * to read and write steer the loop. A run that throws leaves the length at 0, so GetAudioData
 * hands out nothing.
 */
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"

#include "vtbackend/AsyncOperations/conversion/ChannelConversion.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::AudioSampleType;

namespace {

constexpr double kMaximumNoiseFloor = 150.0;  // decibels
constexpr double kDecibelsPerBit = 6.0;

[[noreturn]] void RefuseSampleRates(int inSource, int inTarget) {
    throw AsyncOperationException(CreateSampleRateError(inSource, inTarget));
}

// Initialize refuses a pair of rates that can't be converted, such as a source rate of 0. It must
// have succeeded before the resampler is asked for its latency or output size.
dsp::Resample MakeResampler(const ConvertSampleTypeParameters& inParameters, int inSourceRate) {
    dsp::Resample resampler;
    resampler.SetSampleRates(inSourceRate, inParameters.sampleRate);
    if (!resampler.Initialize()) RefuseSampleRates(inSourceRate, inParameters.sampleRate);
    return resampler;
}

/// Null where the filter would change nothing that is louder than -120 dB: the resampler has one of its own, and only
/// a gentle one reaches further down.
std::optional<dsp::FFTFilt> MakeAntiAliasFilter(const ConvertSampleTypeParameters& inParameters, int inSourceRate,
                                                double inNoiseFloor) {
    constexpr double kSteep = 370;  // taps for each sample of the lower rate
    const auto [lower, higher] = std::minmax(inParameters.sampleRate, inSourceRate);
    // The filter runs at the higher rate whichever way the rate changes, so the cutoff is half the
    // lower rate as a fraction of the higher one: 48000 to 8000 gives 0.5 * 8000 / 48000, about
    // 0.083.
    const double cutoff = 0.5 * lower / higher;
    // The two minus signs cancel, so the order grows with quality: 1024 at 0, 3072 at 50 and 5120
    // at 100.
    const int order = 1024 - static_cast<int>(inParameters.quality * -4096.0 / 100.0);
    // The product is the order times the ratio of the rates. At quality 0, 48000 to 44100 gives
    // about 940 and gets no filter, while 48000 to 8000 gives about 170 and gets one. At quality
    // 100 the latter gives 853 and goes without.
    if (!inParameters.antiAlias || 2 * cutoff * order > kSteep) return {};
    std::optional<dsp::FFTFilt> filter(std::in_place);
    filter->SetNoiseFloor(inNoiseFloor);
    filter->SetFilterOrder(static_cast<std::uint32_t>(order));
    filter->SetLowPassCutoff(cutoff);
    filter->Initialize();
    return filter;
}

// Dithering follows the upmix and the resampling, so it is set up for the channels and the rate of
// the target, not of the source.
std::optional<dsp::Dither> MakeDither(const ConvertSampleTypeParameters& inParameters) {
    std::optional<dsp::Dither> dither(std::in_place);
    dither->SetDitherToBits(inParameters.bitDepth);
    dither->SetNumChannels(static_cast<int>(inParameters.channelLayout.size()));
    dither->SetSymmetric(true);
    dither->SetSampleRate(static_cast<float>(inParameters.sampleRate));
    dither->SetDitheringType(dsp::DitherPDF(inParameters.ditherPDF), dsp::DitherShaping(inParameters.noiseShaping),
                             dsp::DitherAdaptive(inParameters.adaptiveMode));
    // Without noise shaping the crossover and boost parameters are ignored and the dither keeps
    // its own values.
    if (inParameters.noiseShaping != 0) {
        dither->SetCrossoverHz(inParameters.crossover);
        dither->SetBoostBy(inParameters.boost);
    }
    constexpr std::pair<double, double> kPresets[] = {{14.0, 27.0}, {10.0, 20.0}, {6.0, 16.0}};
    const bool isAdaptive = inParameters.adaptiveMode == 1 || inParameters.adaptiveMode == 2;
    // A preset from 0 to 2 picks a row, so 1 gives 10.0 and 20.0. With another number the dither
    // keeps its own adaptive values, and the table isn't read out of range.
    if (isAdaptive && inParameters.adaptivePreset >= 0 && inParameters.adaptivePreset < 3) {
        const auto [noiseBelowSignal, maximumSafeLevel] = kPresets[inParameters.adaptivePreset];
        dither->SetAdaptiveParams(noiseBelowSignal, maximumSafeLevel);
    }
    dither->Initialize();
    return dither;
}

// Copies the channel pointers, not the samples: writing through the result changes ioBuffer, while
// resizing the result only changes which channels are looked at. inChannels must not exceed the
// number of channels the buffer was made with.
ChannelBuffers GetBuffers(dsp::AudioBuffer& ioBuffer, std::size_t inChannels, std::int64_t inOffset = 0) {
    float** const buffers = ioBuffer.GetBuffersAsFloats(inOffset);
    return {buffers, buffers + inChannels};
}

}  // namespace

/// One run over the document. Channels are mixed down before the rate changes and up after it, so that only the smaller
/// number is resampled.
class ConvertSampleTypeRenderOperation::Conversion {
public:
    explicit Conversion(ConvertSampleTypeRenderOperation& ioOperation)
        : mOperation(ioOperation),
          mParameters(ioOperation.mParameters),
          mSourceLayout(ioOperation.mSourceFormat.GetChannelLayout()),
          mTargetLayout(ioOperation.mFormat.GetChannelLayout()),
          mSourceRate(ioOperation.mSourceFormat.GetSampleRate()),
          mFewerChannels(std::min(mSourceLayout.size(), mTargetLayout.size())) {
        // The order counts. PrepareBuffers asks the resampler for its output size, and
        // PrepareCounts asks resampler and filter for their latencies, so PrepareChannels must
        // have built both.
        PrepareChannels();
        PrepareBuffers();
        PrepareCounts();
    }

    // Ends when the input is used up or the target length is reached. mFramesToRead leaves out the
    // frames lost to the input latency; adding them here keeps mReadPosition from passing
    // framesInAll, and so the progress from passing 100. Cancelling takes effect between blocks.
    // One frame from 48000 to 8000 rounds to 0 frames to write, so the loop is never entered.
    void Run() {
        const std::int64_t framesInAll = mFramesToRead + mInputLatency;
        while (mFramesToRead > 0 && mFramesToWrite > 0 && !mOperation.mCancelRequested) {
            ConvertBlock();
            mOperation.SetProgress(static_cast<float>(mReadPosition) * 100.0f / static_cast<float>(framesInAll));
        }
    }

    std::int64_t GetLength() const { return mWritePosition; }

private:
    // Resampler and filter carry their state from block to block, so a channel needs its own pair
    // and must get its blocks in order. At equal rates both are empty; a resampler may also stand
    // without a filter.
    struct Channel {
        std::optional<dsp::Resample> resampler;
        std::optional<dsp::FFTFilt> filter;
    };

    bool IsDownsampling() const { return mParameters.sampleRate < mSourceRate; }

    void PrepareChannels() {
        mChannels.resize(mFewerChannels);
        // Must come before the comparison of the rates: 0 to 0 would pass as equal and give
        // PrepareCounts a ratio of 0 / 0.
        if (mParameters.sampleRate < 1) RefuseSampleRates(mSourceRate, mParameters.sampleRate);
        if (mParameters.sampleRate == mSourceRate) return;
        // Two bits more than the target holds, at 6 dB each: 16 bits give 108 dB, while 24 bits
        // would give 156 and are held at 150.
        const double noiseFloor = std::min(kMaximumNoiseFloor, (mParameters.bitDepth + 2) * kDecibelsPerBit);
        for (Channel& channel : mChannels) {
            channel.resampler = MakeResampler(mParameters, mSourceRate);
            channel.filter = MakeAntiAliasFilter(mParameters, mSourceRate, noiseFloor);
        }
    }

    void PrepareBuffers() {
        // Both buffers get the larger number of channels. mInput takes the source before it is
        // mixed down, and mOutput lends its further channels to MixUp even when nothing is
        // resampled.
        const auto channels = static_cast<std::uint32_t>(std::max(mSourceLayout.size(), mTargetLayout.size()));
        // Process has made sure of at least one source frame, and a block size of 0 is raised to
        // 1. An empty block would leave the counters as they are, and Run would not end.
        mInputBlock = std::min<std::int64_t>(std::max(perf::GetProcessingBlockSize(), 1u), mOperation.mSourceLength);
        const auto input = static_cast<std::uint32_t>(mInputBlock);
        const std::uint32_t output = IsResampling() ? mChannels.front().resampler->GetOutputBufferSize(input) : input;
        mInput.Init(channels, input);
        mOutput.Init(channels, output);

        const AudioSampleType sourceType = mOperation.mSourceFormat.GetSampleType();
        const std::int32_t sourceBits = GetBitsOfSampleType(sourceType);
        const bool keepsFloats =
            zodedezezuriz::IsFloat(mParameters.GetSampleType()) && zodedezezuriz::IsFloat(sourceType);
        // Going from 24 to 16 bits is dithered; 16 to 24 at the same rate is not, as the samples
        // fit as they are. Float to float and a changed rate are dithered whatever the depths are.
        if (!mParameters.dither || !(mParameters.bitDepth < sourceBits || keepsFloats || IsResampling())) return;
        mDither = MakeDither(mParameters);
        mDithered.Init(static_cast<std::uint32_t>(mTargetLayout.size()), output);
    }

    void PrepareCounts() {
        const std::int64_t length = mOperation.mSourceLength;
        const double ratio = static_cast<double>(mParameters.sampleRate) / mSourceRate;
        // The filter delays the input when it runs before the resampler and the output when it
        // runs after it, so its latency is counted in the frames of that side.
        const std::int32_t filterLatency = HasFilter() ? mChannels.front().filter->GetLatency() : 0;
        mOutputLatency = IsResampling() ? mChannels.front().resampler->GetLatency() : 0;
        (IsDownsampling() ? mInputLatency : mOutputLatency) += filterLatency;
        // The last frames come out of the resampler only when more input pushes them through. An
        // output latency of 100 frames at a ratio of 2 takes 50 more input frames, which are read
        // from behind the end of the document.
        mFramesToRead = length + static_cast<std::int64_t>(mOutputLatency / ratio + 0.5);
        // Rounded to the nearest frame: 100000 frames from 48000 to 8000 become 16667.
        mFramesToWrite = static_cast<std::int64_t>(static_cast<double>(length) * ratio + 0.5);
    }

    // The channels are prepared alike, so the first one answers for the others. With an empty
    // layout there is none to ask.
    bool IsResampling() const { return !mChannels.empty() && mChannels.front().resampler; }
    bool HasFilter() const { return !mChannels.empty() && mChannels.front().filter; }

    void ConvertBlock() {
        const std::int64_t count = std::min(mFramesToRead, mInputBlock);
        // The latency may be longer than a block. With 1500 frames to drop and blocks of 1000, the
        // first block gives the resampler nothing and the second gives it 500; mFramesToRead falls
        // by 0 and then by 500.
        const std::int64_t inputSkip = std::min<std::int64_t>(mInputLatency, count);
        ChannelBuffers current = ReadBlock(count);
        std::int64_t produced = count;
        std::int64_t outputSkip = 0;
        if (IsResampling()) {
            produced = ResampleChannels(count, inputSkip);
            outputSkip = std::min<std::int64_t>(mOutputLatency, produced);
            current = GetBuffers(mOutput, mFewerChannels, outputSkip);
        }
        // The latency goes before the limit: it takes nothing of what the document shall hold.
        produced = std::min(produced - outputSkip, mFramesToWrite);
        // The counters move before the early return, since a block that was swallowed whole by the
        // latency has still been read. They also move before Store, which takes mFramesToRead == 0
        // as the sign of the last block.
        mInputLatency -= static_cast<std::int32_t>(inputSkip);
        mOutputLatency -= static_cast<std::int32_t>(outputSkip);
        mFramesToRead -= count - inputSkip;
        mReadPosition += count;
        if (produced < 1) return;

        if (mTargetLayout.size() > mSourceLayout.size()) current = MixUp(std::move(current), produced);
        Store(current, produced);
        mWritePosition += produced;
        mFramesToWrite -= produced;
    }

    // Reads with the channels of the larger layout, then mixes and reorders in place. What is
    // returned are the first mFewerChannels pointers into mInput, valid until the next block is
    // read. A failed read throws and so ends the whole operation.
    ChannelBuffers ReadBlock(std::int64_t inCount) {
        ChannelBuffers input = GetBuffers(mInput, mInput.GetChannelCount());
        AudioSourceSequence& document = *mOperation.mDocument;
        const bool isRead =
            mOperation.mReadSpectralAudio
                ? document.GetSpectralAudioData(mReadPosition, inCount, input.size(), input.data(), nullptr)
                : document.GetAudioData(mReadPosition, inCount, input.size(), input.data(), false);
        if (!isRead) throw AsyncOperationException(CreateAudioReadError());
        DownmixChannels(input, mSourceLayout, input, mTargetLayout, inCount, GetFirstLevel(), GetSecondLevel(),
                        mScratch);
        ReorderChannels(input, mSourceLayout, mTargetLayout, inCount, mScratch);
        input.resize(mFewerChannels);
        return input;
    }

    ChannelBuffers MixUp(ChannelBuffers inCurrent, std::int64_t inCount) {
        const ChannelBuffers output = GetBuffers(mOutput, mTargetLayout.size());
        // The upmix needs room for the target's channels, but inCurrent has only those of the
        // source. From 2 to 6 channels, channels 2 to 5 of mOutput are appended; the first two
        // stay where they are, in mInput or, after resampling, in mOutput.
        inCurrent.insert(inCurrent.end(), output.begin() + static_cast<std::ptrdiff_t>(inCurrent.size()), output.end());
        UpmixChannels(inCurrent, mSourceLayout, inCurrent, mTargetLayout, inCount, GetFirstLevel(), GetSecondLevel(),
                      mScratch);
        return inCurrent;
    }

    /// Every channel gives the same count.
    std::int64_t ResampleChannels(std::int64_t inCount, std::int64_t inSkip) {
        const ChannelBuffers input = GetBuffers(mInput, mFewerChannels), output = GetBuffers(mOutput, mFewerChannels);
        std::atomic<std::size_t> next{0};
        std::atomic<std::int64_t> produced{0};
        vidavad::threads::ExecuteCPUBoundTaskOnAllProcessors(
            [&] {
                // The counter gives each run of the task a channel of its own, so the threads
                // share no filter or resampler. The index isn't checked: the task must run no more
                // than mFewerChannels times, and has to be finished on return because it refers to
                // locals.
                const std::size_t channel = next++;
                produced = ProcessFilterAndResampleForChannel(mChannels[channel], input[channel], output[channel],
                                                              static_cast<std::int32_t>(inCount),
                                                              static_cast<std::int32_t>(inSkip));
            },
            static_cast<std::uint32_t>(mFewerChannels));
        return produced;
    }

    std::int32_t ProcessFilterAndResampleForChannel(Channel& ioChannel, float* ioInput, float* outSamples,
                                                    std::int32_t inCount, std::int32_t inSkip) const {
        // When the rate falls, the filter must take out what the lower rate can't hold before the
        // resampler sees it. It gets the whole block, including the frames that are skipped after
        // it, because its delay is what these frames consist of.
        if (ioChannel.filter && IsDownsampling()) ioChannel.filter->Process(ioInput, ioInput, inCount);
        const std::int32_t produced = ioChannel.resampler->Process(ioInput + inSkip, outSamples, inCount - inSkip);
        if (ioChannel.filter && !IsDownsampling()) ioChannel.filter->Process(outSamples, outSamples, produced);
        return produced;
    }

    void Store(ChannelBuffers inChannels, std::int64_t inCount) {
        if (mDither) {
            ChannelBuffers dithered = GetBuffers(mDithered, inChannels.size());
            // Has to be said before the block is processed, not after it.
            if (mFramesToRead == 0) mDither->SetLastFrame();
            mDither->Process(inChannels.data(), dithered.data(), static_cast<std::int32_t>(inCount));
            inChannels = std::move(dithered);
        }
        if (!Write(inChannels, inCount)) throw AsyncOperationException(CreateTempFileWriteError());
        // The overview shows what was stored, which an integer type has cut off at full scale.
        afs::VirtualAudioFile& file = *mOperation.mOutputFile;
        const bool isStoredAsItIs = file.GetFormat().GetSampleType() == zodedezezuriz::kAudioSampleType_Float32;
        // Reading back overwrites the block in place. That does no harm, since it is written
        // already and the next block fills the buffers anew.
        if (!isStoredAsItIs && !file.ReadChannels(mWritePosition, inCount, inChannels, 0, 0))
            throw AsyncOperationException(CreateAudioReadError());
        // By now there is one buffer for each target channel, whether the block was mixed down, up
        // or not at all, and mPeaks was made with as many. ConvertBlock moves mWritePosition only
        // after this, so file and peaks get the same position.
        for (std::size_t i = 0; i < inChannels.size(); ++i)
            mOperation.mPeaks[i]->AddAudioData(mWritePosition, inCount, inChannels[i]);
    }

    bool Write(const ChannelBuffers& inChannels, std::int64_t inCount) {
        afs::VirtualAudioFile& file = *mOperation.mOutputFile;
        const AudioSampleType type = file.GetFormat().GetSampleType();  // of a given file, its own
        const bool staysAsItIs = !mDither && mOperation.mSourceFormat.GetSampleType() == type;
        // Undithered audio whose type doesn't change, and anything going to a Float32 file, is
        // handed over as floats. The rest is converted here first, to the type of the file.
        if (staysAsItIs || type == zodedezezuriz::kAudioSampleType_Float32)
            return file.WriteChannels(mWritePosition, inCount, inChannels, 0, 0);

        mNative.resize(inChannels.size());
        std::vector<void*> native;
        for (std::size_t i = 0; i < inChannels.size(); ++i) {
            // The size is in bytes, so 1000 frames of 16 bits take 2000. The pointer is taken
            // after the resize, which may move the memory.
            mNative[i].resize(static_cast<std::size_t>(inCount) * zodedezezuriz::GetBytesPerSample(type));
            ConvertBufferFromFloats(inChannels[i], mNative[i].data(), inCount, type);
            native.push_back(mNative[i].data());
        }
        return file.WriteChannelsNative(mWritePosition, inCount, native, 0, 0);
    }

    // The levels are percentages: 50 becomes a factor of 0.5.
    float GetFirstLevel() const { return static_cast<float>(mParameters.firstMixLevel / 100.0); }
    float GetSecondLevel() const { return static_cast<float>(mParameters.secondMixLevel / 100.0); }

    ConvertSampleTypeRenderOperation& mOperation;
    const ConvertSampleTypeParameters& mParameters;
    // The layouts must stay declared ahead of mFewerChannels, which is initialized from their
    // sizes.
    const AudioChannelLayout mSourceLayout, mTargetLayout;
    const int mSourceRate;
    const std::size_t mFewerChannels;
    std::vector<Channel> mChannels;  // the fewer ones
    std::optional<dsp::Dither> mDither;
    dsp::AudioBuffer mInput, mOutput, mDithered;
    // One byte buffer for each channel, kept between blocks so that its memory is used again.
    std::vector<std::vector<unsigned char>> mNative;
    ChannelScratch mScratch;
    std::int64_t mInputBlock = 0;
    std::int32_t mInputLatency = 0, mOutputLatency = 0;  // frames still to drop
    // In source frames and in target frames. The first doesn't count the input that is dropped for
    // latency.
    std::int64_t mFramesToRead = 0, mFramesToWrite = 0;
    // The read position may run past the end of the document while the latency is pushed out.
    std::int64_t mReadPosition = 0, mWritePosition = 0;
};

// inOutputFile may be null; Initialize then creates a file in the target format.
ConvertSampleTypeRenderOperation::ConvertSampleTypeRenderOperation(
    const vidavad::UTF16String& inHistoryDescription, const vidavad::UTF16String& inProgressDescription,
    const vidavad::UTF16String& inGeneralDescription, AudioSourceSequence::Ptr inDocument,
    const ConvertSampleTypeParameters& inParameters, bool inReadSpectralAudio,
    boost::intrusive_ptr<afs::VirtualAudioFile> inOutputFile)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mParameters(inParameters),
      mDocument(std::move(inDocument)),
      mHistoryDescription(inHistoryDescription),
      mReadSpectralAudio(inReadSpectralAudio),
      mOutputFile(std::move(inOutputFile)) {}

ConvertSampleTypeRenderOperation::ConvertSampleTypeRenderOperation(const vidavad::UTF16String& inHistoryDescription,
                                                                   const vidavad::UTF16String& inProgressDescription,
                                                                   const vidavad::UTF16String& inGeneralDescription,
                                                                   AudioSourceSequence::Ptr inDocument,
                                                                   const ConvertSampleTypeParameters& inParameters,
                                                                   bool inReadSpectralAudio)
    : ConvertSampleTypeRenderOperation(inHistoryDescription, inProgressDescription, inGeneralDescription,
                                       std::move(inDocument), inParameters, inReadSpectralAudio, nullptr) {}

void ConvertSampleTypeRenderOperation::SetAudioSourceSequence(AudioSourceSequence::Ptr inDocument) {
    mDocument = std::move(inDocument);
}

// From here on the operation reads the snapshot instead of the document it was given.
void ConvertSampleTypeRenderOperation::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
}

// The result needs no document: GetAudioData works from the file, the peaks and the lengths.
void ConvertSampleTypeRenderOperation::ReleaseSnapshot() {
    mDocument.reset();
}

// Sets what Conversion reads in its constructor, so it must run first. A file that was passed in
// keeps its own sample type, which Write follows, even where mFormat says another.
void ConvertSampleTypeRenderOperation::Initialize() {
    mSourceLength = mLength = mDocument->GetDuration();
    mFormat.SetSampleRate(mParameters.sampleRate);
    mFormat.SetSampleType(mParameters.GetSampleType());
    mFormat.SetChannelLayout(mParameters.channelLayout);
    if (!mOutputFile) mOutputFile = afs::AudioFileSystem::AudioFileCreate(mFormat);
    if (!mOutputFile) throw AsyncOperationException(CreateTempFileWriteError());
    mSourceFormat = mDocument->GetAudioFormat();
    // One for each target channel, starting at length 0; Store adds to them block by block.
    mPeaks = pk::CreatePeakChannels(mFormat.GetChannelCount(), 0);
}

void ConvertSampleTypeRenderOperation::Process() {
    if (!mDocument) return;
    Initialize();
    if (mSourceLength < 1) return;
    mLength = 0;  // until all of it is written
    Conversion conversion(*this);
    conversion.Run();
    if (!mOutputFile->FlushWrittenDataToDisk()) throw AsyncOperationException(CreateTempFileWriteError());
    if (!mCancelRequested) SetProgress(100.0f);
    // Reached only if nothing has thrown and the file is flushed. After a cancel it is the length
    // of the part that was written.
    mLength = conversion.GetLength();
}

void ConvertSampleTypeRenderOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection.clear();
    // Covers an operation that has not run, one that failed, an empty document and one so short
    // that its length rounds to 0.
    if (mLength < 1 || mSourceLength < 1) return;
    const auto blocks = AudioSourceBlock::CreateBlocksFromMultiChannelSource(0, mLength, 0, mOutputFile);
    outSelection =
        AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, mPeaks, mOutputFile->GetFormat());
    ApplyChannelLayoutToSelection(outSelection, mFormat.GetChannelLayout());
}

}  // namespace vtb
