#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/layers/dsp/History.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>

namespace vtb {

/// What an offline effect reads of a document: some of its channels, or what their spectral selections hold. Called by
/// the effect, on whatever thread it likes.
class OfflineReader : public vtc::OfflineIInterface {
public:
    /// The function gets the percentage of the region that lies before each read; it may be empty.
    OfflineReader(const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                  bool inIsSpectral, std::function<void(float inPercent)> inReportProgress);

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
    mutable std::mutex mRestMutex;
    dsp::History mRest;            // guarded by it: written by the effect's thread, read by the operation's
    dsp::AudioBuffer mRestBuffer;  // of the effect's thread
};

}  // namespace vtb
