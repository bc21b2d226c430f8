/// Where long jobs put new audio: a temporary file with the peaks that will show it, behind a crossfade with the audio
/// that was there before, or behind a stream that only goes forward.
#pragma once

#include "vtbackend/AudioSourceSequence/interfaces/ChangingDestination.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <limits>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

class TempFileInterface : public BasicIOAudioInterface {
public:
    explicit TempFileInterface(boost::intrusive_ptr<afs::VirtualAudioFile> inFile);
    ~TempFileInterface() override;

    std::uint64_t GetChannelCount() const override;
    std::int32_t GetSampleRate() const override;
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) override;

private:
    const boost::intrusive_ptr<afs::VirtualAudioFile> mFile;
};

class PeakDataInterface : public BasicOAudioInterface {
public:
    PeakDataInterface(const std::vector<pk::PeakChannel::Ptr>& inPeaks, std::int32_t inSampleRate,
                      std::int64_t inStartOffset);

    std::uint64_t GetChannelCount() const override { return mPeaks.size(); }
    std::int32_t GetSampleRate() const override { return mSampleRate; }
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) override;

private:
    const std::vector<pk::PeakChannel::Ptr> mPeaks;
    const std::int32_t mSampleRate;
    const std::int64_t mStartOffset;
};

/// Audio and peaks in one write. Only a failure of the audio side counts: peaks can be made again.
class TypicalAudioDestination : public BasicOAudioInterface {
public:
    TypicalAudioDestination(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile,
                            const std::vector<pk::PeakChannel::Ptr>& inPeaks, std::int64_t inPeakStart);
    TypicalAudioDestination(boost::intrusive_ptr<BasicIOAudioInterface> inAudio,
                            boost::intrusive_ptr<BasicOAudioInterface> inPeaks);

    std::uint64_t GetChannelCount() const override { return mAudio->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mAudio->GetSampleRate(); }
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) override;

private:
    const boost::intrusive_ptr<BasicIOAudioInterface> mAudio;
    const boost::intrusive_ptr<BasicOAudioInterface> mPeaks;
};

/// Writes one run after the other, also past a failed one.
class StreamedAudioDestination : public BasicOAudioStreamInterface {
public:
    StreamedAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination, std::int64_t inStart);

    std::uint64_t GetChannelCount() const override { return mDestination->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mDestination->GetSampleRate(); }
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inLength) override;
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inLength) override;

private:
    std::int64_t Advance(std::int64_t inLength);

    const boost::intrusive_ptr<BasicOAudioInterface> mDestination;
    std::int64_t mPosition;
};

/// Crossfades new audio with the audio that its region held: in at the start, back out at the end.
class CrossfadedAudioDestination : public ChangingDestination<BasicOAudioInterface> {
public:
    /// inExisting may be null; then only lent buffers are faded with.
    CrossfadedAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination, std::int64_t inStart,
                               boost::intrusive_ptr<BasicIAudioInterface> inExisting, std::int64_t inExistingStart);

    /// Until then nothing is faded.
    void SetFadeTimes(std::int64_t inTotalLength, std::int64_t inFadeIn, std::int64_t inFadeOut);
    /// Lends the existing audio of the next write, for that write only.
    void SetFadeBuffers(const std::vector<float*>* inBuffers) { mLentBuffers = inBuffers; }

    std::uint64_t GetChannelCount() const override { return mDestination->GetChannelCount(); }
    std::int32_t GetSampleRate() const override { return mDestination->GetSampleRate(); }
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                            std::int64_t inLength) override;

private:
    const std::vector<float*>* GetAudioBuffersForFading(std::uint64_t inChannelCount, std::int64_t inPosition,
                                                        std::int64_t inLength);

    const boost::intrusive_ptr<BasicOAudioInterface> mDestination;
    const std::int64_t mStart;
    const boost::intrusive_ptr<BasicIAudioInterface> mExisting;
    const std::int64_t mExistingStart;
    std::int64_t mFadeInLength = 0;
    std::int64_t mFadeOutLength = 0;
    std::int64_t mFadeOutStart = std::numeric_limits<std::int64_t>::max();
    const std::vector<float*>* mLentBuffers = nullptr;
    dsp::AudioBuffer mExistingAudio;
    std::vector<float*> mExistingPointers;
};

}  // namespace vtb
