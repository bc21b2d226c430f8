#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/thread/mutex.hpp>

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

namespace spectral {
class BitMask;
class SpecEdit;
}  // namespace spectral
class AudioSourceChannel;

/// Splits the audio of one channel into what a selection in time and frequency holds, and the rest. Both always add up
/// to the channel's audio. Without a range everything is selected; outside the range everything is rest.
///
/// Any thread may call it. mLock guards everything below it, except for the range's length; the channel's own lock is
/// taken under it, so nobody calls the reader with that lock held.
class SpecReader {
public:
    SpecReader();
    ~SpecReader();

    void SetSampleRate(std::uint32_t inRate);
    void SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);
    void SetBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask);  // null: the whole band
    bool ClearRange();                                                       // true when there was one; never waits
    bool HasRange() const { return mRangeLength != 0; }

    /// Either buffer may be null.
    void ReadAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected, float* outRest,
                       const boost::intrusive_ptr<AudioSourceChannel>& inChannel);

private:
    std::atomic<std::int64_t> mRangeLength{0};  // 0: no range

    boost::mutex mLock;
    std::int64_t mRangeStart = 0;
    std::int64_t mLastPosition = -1;  // up to here the editor has given output; -1: prime it anew
    boost::intrusive_ptr<spectral::SpecEdit> mEditor;
    std::vector<float> mPriming;
    std::vector<float> mWork;
};

}  // namespace vtb
