/// Reading a waveform document, or some of its channels, from a start position on; and editing only what lies inside
/// their selection in time and frequency.
#pragma once

#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/AudioSourceSequence/interfaces/ChangingDestination.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class AudioSourceSequence;

/// All channels of a document. What lies outside its audio reads as silence.
class AudioSourceSequenceInterface : public BasicIAudioInterface {
public:
    AudioSourceSequenceInterface(boost::intrusive_ptr<AudioSourceSequence> inDocument, std::int64_t inStartOffset);
    ~AudioSourceSequenceInterface() override;

    std::uint64_t GetChannelCount() const override;
    std::int32_t GetSampleRate() const override;
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    void TakeSnapshot() override;

private:
    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    const std::int64_t mStartOffset;
};

/// Some channels of a document, in the order of their indices.
class AudioSourceChannelGroupInterface : public BasicIAudioInterface {
public:
    AudioSourceChannelGroupInterface(const AudioSourceChannelGroup& inChannels, std::int64_t inStartOffset);
    ~AudioSourceChannelGroupInterface() override;

    std::uint64_t GetChannelCount() const override { return mChannels.size(); }
    std::int32_t GetSampleRate() const override;  // 44100 without channels
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    void TakeSnapshot() override;

private:
    AudioSourceChannelGroup mChannels;
    const std::int64_t mStartOffset;
};

/// Reads only what lies inside the spectral selection, and adds the rest again to what is written, so that whatever
/// happens between a read and the write changes the selected part alone.
class SpectralAudioInterface : public ChangingDestination<BasicIOAudioInterface> {
public:
    /// Before the first write. Without a destination writes fail.
    void SetFinalAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination, std::int64_t inStart);

    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                            std::int64_t inLength) override;

protected:
    /// With inCacheOutside a read keeps the rest for the write at the same position.
    SpectralAudioInterface(std::int64_t inStartOffset, bool inCacheOutside);

private:
    /// From a position of the document, one buffer a channel; either output may be null. False when it fails.
    virtual bool ReadSpectralAudio(std::int64_t inStart, std::int64_t inLength, std::uint64_t inChannelCount,
                                   float* const* outSelected, float* const* outRest) = 0;
    /// Null when it cannot be read.
    float** GetOutsideAudio(std::uint64_t inChannelCount, std::int64_t inPosition, std::int64_t inLength);
    float** PrepareOutsideBuffer(std::uint64_t inChannelCount, std::int64_t inPosition, std::int64_t inLength);

    const std::int64_t mStartOffset;
    const bool mCacheOutside;
    boost::intrusive_ptr<BasicOAudioInterface> mDestination;
    std::int64_t mDestinationStart = 0;
    dsp::AudioBuffer mOutside;  // the rest of [mCachedPosition, mCachedPosition + mCachedLength)
    std::int64_t mCachedPosition = 0;
    std::int64_t mCachedLength = 0;
};

class AudioSourceSequenceSpectralInterface : public SpectralAudioInterface {
public:
    AudioSourceSequenceSpectralInterface(boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                         std::int64_t inStartOffset, bool inCacheOutside);
    ~AudioSourceSequenceSpectralInterface() override;

    std::uint64_t GetChannelCount() const override;
    std::int32_t GetSampleRate() const override;
    void TakeSnapshot() override;

private:
    bool ReadSpectralAudio(std::int64_t inStart, std::int64_t inLength, std::uint64_t inChannelCount,
                           float* const* outSelected, float* const* outRest) override;

    boost::intrusive_ptr<AudioSourceSequence> mDocument;
};

class AudioSourceChannelGroupSpectralInterface : public SpectralAudioInterface {
public:
    AudioSourceChannelGroupSpectralInterface(const AudioSourceChannelGroup& inChannels, std::int64_t inStartOffset,
                                             bool inCacheOutside);
    ~AudioSourceChannelGroupSpectralInterface() override;

    std::uint64_t GetChannelCount() const override { return mChannels.size(); }
    std::int32_t GetSampleRate() const override;
    void TakeSnapshot() override;

private:
    bool ReadSpectralAudio(std::int64_t inStart, std::int64_t inLength, std::uint64_t inChannelCount,
                           float* const* outSelected, float* const* outRest) override;

    AudioSourceChannelGroup mChannels;
};

}  // namespace vtb
