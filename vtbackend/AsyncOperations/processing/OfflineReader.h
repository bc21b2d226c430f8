#pragma once

#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

namespace vtb {

/// The last frames that were read of some channels, for another thread that needs them a little later.
class ReadHistory {
public:
    explicit ReadHistory(std::size_t inChannelCount) : mRings(inChannelCount) {}

    void Append(const float* const* inChannels, std::int64_t inPosition, std::int64_t inCount);
    /// False when not all of them are there.
    bool Read(float* const* outChannels, std::int64_t inPosition, std::int64_t inCount) const;

private:
    mutable std::mutex mMutex;
    std::vector<std::vector<float>> mRings;  // a frame lies at its position, modulo their length
    std::int64_t mStart = 0, mEnd = 0;       // of the unbroken run that they hold
};

/// What an offline effect reads of a document: some of its channels, or what their spectral selections hold. Called by
/// the effect, on whatever thread it likes.
class OfflineReader : public vtc::OfflineIInterface {
public:
    /// The function gets the percentage of the region that lies before each read; it may be empty.
    OfflineReader(const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                  bool inIsSpectral, std::function<void(float inPercent)> inReportProgress);
    ~OfflineReader() override;

    std::uint64_t GetChannelCount() override { return mChannels.size(); }
    bool GetAudio(float* const* outChannels, std::uint64_t inChannels, std::int64_t inPosition, int inCount) override;
    /// The part of some frames that the effect does not get; only when there are spectral selections. Both parts come
    /// out of one read of the channels where that is possible, for two places read in turns take several times as long.
    bool GetRest(float* const* outChannels, std::int64_t inPosition, std::int64_t inCount) const;
    /// Some of the document's audio could not be read; the effect got silence for it.
    bool HasFailed() const { return mHasFailed; }

private:
    const AudioSourceChannelGroup mChannels;
    const std::int64_t mStart, mLength;
    const bool mIsSpectral;
    const std::function<void(float)> mReportProgress;
    std::atomic<bool> mHasFailed{false};
    ReadHistory mRest;
    dsp::AudioBuffer mRestBuffer;  // of the effect's thread
};

}  // namespace vtb
