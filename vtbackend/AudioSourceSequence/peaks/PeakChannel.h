#pragma once

#include "vtbackend/AudioSourceSequence/peaks/PeakData.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb::pk {

/// The overview of one channel: the peaks of its audio, kept in step with the edits, and the pixels drawn from them.
///
/// Any thread may call it. Its lock is the last of the document's: nothing else is called while it is held.
class PeakChannel : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<PeakChannel>;
    /// Stretches of samples whose peaks are only roughly right after an edit, because peaks were cut there: redraw, or
    /// recalculate from the audio. Cut silence stays exact and is left out, for it can be hours long.
    using Range = vidavad::value_range<std::int64_t>;
    using Ranges = std::vector<Range>;

    PeakChannel();
    explicit PeakChannel(PeakData::Ptr inData);  // shared, not copied
    PeakChannel(const PeakChannel& inOther);
    PeakChannel& operator=(const PeakChannel& inOther);
    ~PeakChannel() override;

    static constexpr std::int64_t GetPeakBlockSize() { return 128; }

    void Clear();
    std::int64_t GetDuration() const;  // end offset
    std::int64_t GetStartOffset() const;
    void SetStartOffset(std::int64_t inOffset);
    void WriteToStream(vidavad::filesupport::OPlatformByteStream& ioStream) const;
    void LoadFromStream(vidavad::filesupport::IPlatformByteStream& ioStream);

    // At the present end the peaks are appended; before it they replace what is there; past it nothing happens.
    Ranges AddAudioData(std::int64_t inStart, std::int64_t inCount, const float* inSamples);
    Ranges AddSilentAudioData(std::int64_t inStart, std::int64_t inCount);
    Ranges AddPeaks(const PeakData::Ptr& inPeaks);  // that somebody has measured

    Ranges DeletePeak(std::int64_t inStart, std::int64_t inLength);
    Ranges InsertPeak(const PeakData::Ptr& inOther);
    Ranges ZeroPeak(std::int64_t inStart, std::int64_t inLength);

    /// For a scan to measure anew, with what is left of peaks that stick out. Until then they are drawn as they are.
    void Outdate(std::int64_t inStart, std::int64_t inEnd);
    std::int64_t CountOutdated() const;                                            // samples
    PeakSpan FindOutdated(std::int64_t inPosition, std::int64_t inMaximum) const;  // see PeakData

    PeakData::Ptr GetRange(std::int64_t inStart, std::int64_t inLength) const;
    /// Writes a pair (maximum, minimum) for each pixel.
    bool GetPeakData(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs, float inScale,
                     bool inLoop, std::int64_t inLoopLength) const;

private:
    PeakData::Ptr CopyData() const;
    Range GetInvalidationRange(std::int64_t inPosition) const VT_REQUIRES(mMutex);
    Ranges GetInvalidationRanges(std::int64_t inStart, std::int64_t inEnd) const VT_REQUIRES(mMutex);

    mutable vidavad::threads::RecursiveMutex mMutex;
    PeakData::Ptr mData VT_GUARDED_BY(mMutex);  // with all that it holds
};

std::vector<PeakChannel::Ptr> CreatePeakChannels(std::uint64_t inCount, std::int64_t inStartOffset);

}  // namespace vtb::pk
