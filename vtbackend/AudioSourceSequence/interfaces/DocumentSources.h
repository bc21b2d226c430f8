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

/// What an adaptor reads: all channels of a document, or some, in the order of their indices. What lies outside their
/// audio reads as silence.
class DocumentChannels {
public:
    DocumentChannels();  // none
    DocumentChannels(boost::intrusive_ptr<AudioSourceSequence> inDocument);
    DocumentChannels(const AudioSourceChannelGroup& inChannels);
    DocumentChannels(const DocumentChannels&);
    ~DocumentChannels();

    std::uint64_t GetCount() const;
    std::int32_t GetSampleRate() const;  // 44100 without channels
    void TakeSnapshot();
    // One buffer a channel, and no more than there were, should the document get others meanwhile. False when some
    // audio could not be read.
    bool Read(std::int64_t inStart, std::int64_t inLength, std::uint64_t inCount, float* const* outBuffers) const;
    /// Split by their selection in time and frequency; either output may be null.
    bool ReadSpectral(std::int64_t inStart, std::int64_t inLength, std::uint64_t inCount, float* const* outSelected,
                      float* const* outRest) const;

private:
    boost::intrusive_ptr<AudioSourceSequence> mDocument;  // null: the group counts
    AudioSourceChannelGroup mGroup;
};

class DocumentInput : public BasicIAudioInterface {
public:
    DocumentInput(const DocumentChannels& inChannels, std::int64_t inStartOffset);

    std::uint64_t GetChannelCount() const override { return mChannels.GetCount(); }
    std::int32_t GetSampleRate() const override { return mChannels.GetSampleRate(); }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    void TakeSnapshot() override { mChannels.TakeSnapshot(); }

private:
    DocumentChannels mChannels;
    const std::int64_t mStartOffset;
};
using AudioSourceSequenceInterface = DocumentInput;
using AudioSourceChannelGroupInterface = DocumentInput;

/// Reads only what lies inside the spectral selection, and adds the rest again to what is written, so that whatever
/// happens between a read and the write changes the selected part alone.
class SpectralAudioInterface : public ChangingDestination<BasicIOAudioInterface> {
public:
    /// With inCacheOutside a read keeps the rest for the write at the same position.
    SpectralAudioInterface(const DocumentChannels& inChannels, std::int64_t inStartOffset, bool inCacheOutside);

    /// Before the first write. Without a destination writes fail.
    void SetFinalAudioDestination(boost::intrusive_ptr<BasicOAudioInterface> inDestination, std::int64_t inStart);

    std::uint64_t GetChannelCount() const override { return mChannels.GetCount(); }
    std::int32_t GetSampleRate() const override { return mChannels.GetSampleRate(); }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                  std::int64_t inLength) override;
    void TakeSnapshot() override { mChannels.TakeSnapshot(); }
    bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                            std::int64_t inLength) override;

private:
    /// Null when it cannot be read.
    float** GetOutsideAudio(std::uint64_t inChannelCount, std::int64_t inPosition, std::int64_t inLength);
    float** PrepareOutsideBuffer(std::uint64_t inChannelCount, std::int64_t inPosition, std::int64_t inLength);

    DocumentChannels mChannels;
    const std::int64_t mStartOffset;
    const bool mCacheOutside;
    boost::intrusive_ptr<BasicOAudioInterface> mDestination;
    std::int64_t mDestinationStart = 0;
    dsp::AudioBuffer mOutside;  // the rest of [mCachedPosition, mCachedPosition + mCachedLength)
    std::int64_t mCachedPosition = 0;
    std::int64_t mCachedLength = 0;
};
using AudioSourceSequenceSpectralInterface = SpectralAudioInterface;
using AudioSourceChannelGroupSpectralInterface = SpectralAudioInterface;

}  // namespace vtb
