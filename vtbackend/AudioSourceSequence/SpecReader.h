#pragma once

#include "vtbackend/Spectral/BitMask.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace vtb {

namespace spectral {
class SpecEdit;
}  // namespace spectral
class AudioSourceChannel;

/// Splits the audio of one channel into what a selection in time and frequency holds, and the rest. Both always add up
/// to the channel's audio. Without a range everything is selected; outside the range everything is rest.
///
/// Any thread may call it. Who changes a setting never waits for a read: the next one takes it over. Reads come one at
/// a time. The channel's own lock is taken under mLock, so nobody may call the reader with that one held.
class SpecReader {
public:
    SpecReader();
    ~SpecReader();

    void SetSampleRate(std::uint32_t inRate);
    void SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);
    void SetBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask);  // null: the whole band
    bool ClearRange() { return mRangeLength.exchange(0) != 0; }              // true when there was one; never waits
    void Restart() { mMustRestart = true; }  // the channel's audio has changed; never waits
    bool HasRange() const { return mRangeLength != 0; }

    /// Either buffer may be null. False when some of the channel's audio could not be read, which then counts as
    /// silence.
    bool ReadAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected, float* outRest,
                       const boost::intrusive_ptr<AudioSourceChannel>& inChannel);

private:
    /// Where the next samples of a read go. A null buffer is left out.
    struct Target {
        float* selected;
        float* rest;
    };

    static bool ReadOutside(std::int64_t inStart, std::int64_t inCount, Target& ioTarget,
                            const AudioSourceChannel& inChannel);

    // Called with mLock held.
    void TakeOverSettings();
    bool ReadRange(std::int64_t inStart, std::int64_t inCount, Target& ioTarget, const AudioSourceChannel& inChannel);
    bool ReadBlock(std::int64_t inStart, std::size_t inCount, Target& ioTarget, const AudioSourceChannel& inChannel);
    bool Prime(std::int64_t inPosition, const AudioSourceChannel& inChannel);

    std::atomic<std::int64_t> mRangeLength{0};  // 0: no range
    std::atomic<bool> mMustRestart{false};      // what the editor holds is no longer the channel's audio

    std::mutex mSettingsLock;  // guards the next three
    std::uint32_t mSampleRate = 0;
    struct Range {
        std::int64_t start = 0, length = 0;
        double lowFrequency = 0, highFrequency = 0;
        boost::intrusive_ptr<spectral::BitMask> mask = {};
    } mNextRange;
    bool mHasNewSettings = false;

    std::mutex mLock;  // guards everything below it
    Range mRange;
    std::int64_t mLastPosition = -1;  // up to here the editor has given output; -1: it must be primed
    boost::intrusive_ptr<spectral::SpecEdit> mEditor;
    std::vector<float> mInput;  // the unedited samples from mLastPosition on, as many as the editor lags behind
    std::vector<float> mEdited;
};

}  // namespace vtb
