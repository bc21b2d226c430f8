#pragma once

#include "vtbackend/AudioSourceSequence/AudioExcerpt.h"
#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/shared_ptr.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace lumaudiofilterhost {
class AudioFilter;
}

namespace vtb {

namespace spectral {
class BitMask;
}
class AudioComponent;
class AudioFilterComponent;
class AudioMuteComponent;
class SpecReader;

/// One channel of a waveform document: its audio as a piece table of blocks over shared sources, with its overview.
/// An edit replaces blocks and never touches samples.
///
/// The blocks do not overlap, hold at least one sample each, and are never merged.
///
/// Any thread may call it. Its lock is taken after the document's and before the peak channel's. Audio is read without
/// it, from an excerpt: only an edit that measures a few samples anew waits for the disk while it holds the lock, and
/// not for one that sleeps.
class AudioSourceChannel : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceChannel>;

    static Ptr Create(std::uint64_t inIndex, zodedezezuriz::AudioChannelLabel inLabel, int inSampleRate);
    static Ptr CreateByCopy(const Ptr& inOther);
    /// With the selection in time and frequency too.
    static Ptr CreateSnapshot(const Ptr& inOther);
    /// Null when any of its blocks cannot be restored.
    static Ptr CreateFromSerialized(const vidavad::proplist::PropList& inList);
    /// Only what it is beside its blocks.
    static Ptr CreateWithoutAudio(const vidavad::proplist::PropList& inSerialized);
    ~AudioSourceChannel() override;

    /// Takes the other's audio, peaks and mute state; index, label and effect stay.
    void Copy(const Ptr& inSource);
    void SerializeOut(vidavad::proplist::PropList& outList) const;

    std::uint64_t GetChannelIndex() const { return mIndex; }
    zodedezezuriz::AudioChannelLabel GetChannelLabel() const { return mLabel; }
    void SetChannelLabel(zodedezezuriz::AudioChannelLabel inLabel) { mLabel = inLabel; }
    int GetSampleRate() const { return mSampleRate; }
    std::int64_t GetDuration() const;  // end of the last block
    int GetNumBlocks() const;

    // Edits. Inserting moves what follows; overwriting replaces the range in place.
    bool AddAudioSourceBlock(const AudioSourceBlock::Ptr& inBlock, bool inOverwrite);
    bool AddAudioSourceBlocks(AudioSourceChannelSelectionInfo inInfo, bool inOverwrite);
    bool AddSilence(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite);
    /// Pads up to inEnd. Silence at the end grows, so a channel beside a recording needs no block for each buffer.
    void ExtendSilence(std::int64_t inEnd);
    bool RemoveAudio(std::int64_t inStart, std::int64_t inEnd, bool inRipple);  // without ripple: silence
    /// Takes the range out, and inserts the audio where its blocks say. A take that went on in the range goes on behind
    /// the audio. When that is a copy of the channel from the time of the take, all that has come since follows there,
    /// which is told.
    TakeGrowth ReplaceAudio(const vidavad::value_range<std::int64_t>& inRange,
                            const AudioSourceChannelSelectionInfo& inInfo);
    bool Trim(std::int64_t inAmount);  // off the end
    /// Recording: the block that starts at inBlockStart grows by inCount samples. False when there is none.
    bool ExtendBlock(std::int64_t inBlockStart, std::int64_t inCount, const float* inSamples);
    void BeginTake(RunningTake inTake);
    /// Puts in what has come to it, with the peaks of that, over what is there. Empty without the take.
    TakeGrowth GrowTake(const AudioSource::Ptr& inSource, const pk::PeakData::Ptr& inPeaks);
    void ChangeTake(const AudioSource::Ptr& inSource, const std::function<void(RunningTake&)>& inChange);
    void EndTake(const AudioSource::Ptr& inSource);
    std::vector<RunningTake> GetTakes() const;

    /// As they are now. A copy costs a few words.
    PieceTable GetPieces() const;
    /// Whole blocks that touch the range.
    boost::shared_ptr<AudioSourceBlockMap> CopyAllBlocksInTimeRange(std::int64_t inStart, std::int64_t inEnd) const;
    /// Blocks cut to the range, with its peaks.
    AudioSourceChannelSelectionInfo CopyAllBlocksInTimeRangeExact(std::int64_t inStart, std::int64_t inEnd) const;

    /// The audio of a range as it is now. With a period above 0 it starts again from 0 there.
    AudioExcerpt GetExcerpt(std::int64_t inStart, std::int64_t inCount, std::int64_t inPeriod) const;

    // Reading. What no block covers is the silence of SilenceUtils.h. So is what cannot be read, and then they give
    // false.
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples, bool inLoop) const;
    bool GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                             zodedezezuriz::AudioSampleType inType) const;
    /// The nearest crossing within 3000 samples; the position itself when there is none.
    std::int64_t FindZeroCrossing(std::int64_t inPosition, bool inForward) const;
    void GetMinMaxInRange(std::int64_t inFirst, std::int64_t inLast, float& outMinimum, float& outMaximum) const;
    /// Writes a pair (maximum, minimum) for each pixel, from the peaks or, zoomed in, from the samples. What isn't
    /// scanned yet is 0.
    bool GetPeakData(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs, float inScale,
                     bool inLoop) const;

    pk::PeakChannel::Ptr GetPeakChannel() const;
    /// Taken only when it is as long as the audio, or nothing is known yet; what it leaves out is then to be scanned.
    void SetPeakChannel(const pk::PeakChannel::Ptr& inPeaks);
    /// Writes the peaks of a range into inTarget, or into the channel's own. The buffer holds the range; null takes one
    /// of the thread's. What cannot be read is left for a scan.
    void RecalcPeakData(const pk::PeakChannel::Ptr& inTarget, std::int64_t inStart, std::int64_t inCount,
                        float* ioBuffer);
    /// Somebody knows that the peaks are no longer those of the audio.
    void OutdatePeakData(std::int64_t inStart, std::int64_t inEnd);
    std::int64_t CountOutdatedPeakData() const;  // samples; 0 when the overview is that of the audio
    /// How far a scan has come, which goes round what is outdated.
    struct PeakScan {
        std::int64_t position = 0;
        std::int64_t unread = 0;  // samples tried in a row and in vain, for example while a drive is away
    };
    /// Measures up to so many of the next samples whose peaks are outdated. Returns how many, 0 when all that is left
    /// has just been tried. The buffer has room for inCount. Nobody waits while it reads; what is edited meanwhile, or
    /// cannot be read, is still outdated afterwards.
    std::int64_t ScanPeakData(std::int64_t inCount, PeakScan& ioScan, float* ioBuffer);
    bool IsThereMoreToScan(const PeakScan& inScan) const { return CountOutdatedPeakData() > inScan.unread; }

    // The selection in time and frequency. Its frequencies count at the rate at which the document plays the channel.
    void SetSpecEditSampleRate(int inRate);
    void SetSpecEditRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);
    bool ClearSpecEditRange();  // true when there was one
    void SetSpecEditBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask);
    bool HasValidSpectralSelection() const;
    bool IsInverseFrequency() const { return mInverseFrequency; }
    void SetInverseFrequency(bool inInverse) { mInverseFrequency = inInverse; }
    /// Splits the audio into the selected part and the rest; either may be null. False when some could not be read.
    bool GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected, float* outRest);
    bool GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSelected,
                                     zodedezezuriz::AudioSampleType inType);

    // Components.
    boost::intrusive_ptr<AudioComponent> GetVtComp() const;
    void SetVtComponent(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect);
    boost::intrusive_ptr<AudioComponent> GetMuteComp() const;
    void SetMute(bool inMute);
    bool IsMuted() const;

private:
    AudioSourceChannel(std::uint64_t inIndex, zodedezezuriz::AudioChannelLabel inLabel, int inSampleRate);

    bool PutPieces(std::int64_t inStart, const PieceTable& inPieces, bool inOverwrite) VT_REQUIRES(mMutex);
    void KeepLaterPasses(const RunningTake& inCopy, const vidavad::value_range<std::int64_t>& inRange,
                         const PieceTable& inPieces, const std::vector<RunningTake>& inTakes, TakeGrowth& ioSince)
        VT_REQUIRES(mMutex);
    std::int64_t GrowBlock(std::int64_t inStart, Piece inBlock, std::int64_t inCount) VT_REQUIRES(mMutex);
    bool PutAudio(std::int64_t inStart, const PieceTable& inPieces, const pk::PeakData::Ptr& inPeaks, bool inOverwrite)
        VT_REQUIRES(mMutex);
    void MoveTakes(std::int64_t inStart, std::int64_t inEnd, std::int64_t inCount) VT_REQUIRES(mMutex);
    void FitPeaks() VT_REQUIRES(mMutex);
    void UpdatePeakDataRanges(const pk::PeakChannel::Ranges& inRanges) VT_REQUIRES(mMutex);
    bool MeasurePixels(double inStart, double inSamplesPerPixel, unsigned inCount, float* outPairs, float inScale,
                       bool inLoop) const;

    const std::uint64_t mIndex;
    boost::intrusive_ptr<AudioFilterComponent> mEffectComponent;  // both stay the same
    boost::intrusive_ptr<AudioMuteComponent> mMuteComponent;
    /// Has the selection in time and frequency. It reads this channel: what makes it do so is called without the lock.
    const std::unique_ptr<SpecReader> mSpecReader;
    std::atomic<zodedezezuriz::AudioChannelLabel> mLabel;
    std::atomic<int> mSampleRate;
    std::atomic<bool> mInverseFrequency{false};

    mutable vidavad::threads::RecursiveMutex mMutex;
    PieceTable mPieces VT_GUARDED_BY(mMutex);
    std::vector<RunningTake> mTakes VT_GUARDED_BY(mMutex);
    pk::PeakChannel::Ptr mPeaks VT_GUARDED_BY(mMutex);      // never null; an edit leaves them as long as the audio
    std::uint64_t mPeakRequests VT_GUARDED_BY(mMutex) = 0;  // how often somebody has said that they are outdated
};

}  // namespace vtb
