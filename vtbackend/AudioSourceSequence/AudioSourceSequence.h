#pragma once

#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/AudioSourceSequence/peaks/OverviewScan.h"
#include "vtbackend/AudioSourceSequence/ScanProgress.h"
#include "vtbackend/core/FairSharedMutex.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Keyframes.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/Spectral/FFTWindowType.h"

#include <boost/shared_array.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/thread/lock_types.hpp>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

namespace lumaudiofilterhost {
class AudioFilter;
}

namespace vtb {

namespace spectral {
class BitMask;
class SpectralDataCache;
}  // namespace spectral
class AudioComponent;
class AudioFadeComponent;
class AudioFilterComponent;
class AudioFilterComponentRack;
class AudioSpectralMuteComponent;

/// The waveform document: the audio of one file, recording, clipboard or result as an ordered set of channels. It never
/// rewrites samples, it exchanges the blocks of its channels.
///
/// The main thread owns it and hears its signals. Operations edit and read it from workers; the peak, pitch and
/// spectral workers and playback read it. mChannelMapLock (shared to read, exclusive to edit) is taken before the
/// channels' own locks. Every signal is raised after the locks are released; one that is due on the main thread runs
/// there at once, or is posted to it.
///
/// Sources: construction and channels in AudioSourceSequence.cpp, and one file a topic: .Copies (factories, copies and
/// formats), .Edits, .Reading, .Recording, .Components, .Peaks, .PeakFile, .Pitch, .Spectral.
class AudioSourceSequence : public AudioSequence {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceSequence>;
    using ChannelMap = std::map<std::uint64_t, AudioSourceChannel::Ptr>;
    using ChannelIterator = ChannelMap::const_iterator;
    using KeyframeSet = std::set<vtc::KeyframeBase<float>>;
    using ComponentChangedSignal = boost::signals2::signal<void(boost::intrusive_ptr<AudioComponent> inNew,
                                                                boost::intrusive_ptr<AudioComponent> inOld)>;
    using OfflineStatusSignal = boost::signals2::signal<void(AudioSequence::Ptr, bool)>;
    using RecordingSignal =
        boost::signals2::signal<void(AudioSequence::Ptr, std::int64_t inPosition, std::int64_t inCount),
                                vidavad::utility::CallEach>;

    // Factories.
    /// Over a file. Without a fitting peak file its overview is scanned in the background.
    static Ptr Create(const vidavad::UTF16String& inName, const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile,
                      const vidavad::UTF16String& inDisplayName);
    /// Holds a selection, moved to start at 0. The sample type is the asked one where all blocks allow it, else float.
    static Ptr Create(const vidavad::UTF16String& inName, const AudioSelection& inSelection,
                      zodedezezuriz::AudioSampleType inRequestedType);
    static Ptr CreateEmpty(const vidavad::UTF16String& inName, const zodedezezuriz::AudioFormat& inFormat);
    /// A placeholder without audio or components.
    static Ptr CreateForOffline(const vidavad::UTF16String& inName, const zodedezezuriz::AudioFormat& inFormat);
    static Ptr CreateByCopy(const Ptr& inSource, const vidavad::UTF16String& inName, bool inCopyEffectsRack,
                            bool inCopyMainComponent);
    static Ptr CreateByCopy(const Ptr& inSource, std::int64_t inStart, std::int64_t inEnd);
    static Ptr CreateByCopy(const Ptr& inSource, const std::vector<std::uint64_t>& inChannels);
    /// Without inKeepLabels one channel becomes mono and two become stereo.
    static Ptr CreateByCopy(const Ptr& inSource, const AudioSourceChannelGroup& inChannels, bool inKeepLabels);
    /// Null when the audio is gone, and for what a later version stored; outReason, when given, then says why. The
    /// audio of a later version is left to the next run.
    static Ptr CreateFromSerialized(const vidavad::proplist::PropList& inList,
                                    vidavad::UTF16String* outReason = nullptr);
    /// The audio and the selections as they are now, for work that takes time: no edit reaches it, and nobody scans it.
    /// It costs a few words for each block. A channel that was taken out of the source is silent, so all others stand
    /// in their places. On any thread. Null stays null.
    static Ptr CreateSnapshot(const Ptr& inSource);
    /// For a snapshot that is rendered: takes what is heard of the source beyond its samples. The main component and
    /// the rack are the source's own, which a renderer copies when it is made.
    void TakeComponentsOf(const AudioSourceSequence& inSource);
    void TakeFade(const FadeParameters& inFade);  ///< the same for this fade alone
    ~AudioSourceSequence() override;

    // Whoever holds the format keeps it: then these three and SetSampleRate give false, with the document as it was.
    bool Copy(const Ptr& inSource, const vidavad::UTF16String& inName, bool inCopyEffectsRack,
              bool inCopyMainComponent);
    /// Also false when the audio does not fit the format. The samples count at the new rate.
    bool SetNewFormat(const zodedezezuriz::AudioFormat& inFormat, const AudioSelection& inAudio);
    /// Relabels the channels that are there, in their order, as 0, 1, 2 and so on. Their audio stays.
    bool SetChannelLayout(const zodedezezuriz::AudioChannelLayout& inLayout);
    /// For CreateFromSerialized after a crash: an end in order deletes the audio. Gain, fades, effects and selections
    /// are not in it.
    void SerializeOut(vidavad::proplist::PropList& outList) const;

    // Structure.
    bool AddAudioSourceChannel(const AudioSourceChannel::Ptr& inChannel);
    bool RemoveAudioSourceChannel(int inIndex);
    AudioSourceChannel::Ptr GetAudioSourceChannel(std::uint64_t inIndex) const;
    AudioSourceChannel::Ptr GetAudioSourceChannel(zodedezezuriz::AudioChannelLabel inLabel) const;
    void GetAudioSourceChannelGroup(const std::vector<std::uint64_t>& inIndices,
                                    AudioSourceChannelGroup& outGroup) const;
    void GetAudioSourceChannelGroup(const std::vector<bool>& inMask, AudioSourceChannelGroup& outGroup) const;
    ChannelIterator ChannelBegin() const { return mChannels.begin(); }  // on the main thread, or under the lock
    ChannelIterator ChannelEnd() const { return mChannels.end(); }
    /// For who shows and plays it: with the room ahead of a take, which is silent, and no part of any copy.
    std::int64_t GetDuration() const override { return std::max(mDuration.load(), mRoomEnd.load()); }
    void UpdateDuration();
    void SetName(const vidavad::UTF16String& inName);
    bool SetSampleRate(int inRate);
    void SetOffline();
    bool IsOffline() const { return mOffline; }
    boost::signals2::connection ConnectOfflineStatusChanged(const OfflineStatusSignal::slot_type& inSlot) {
        return mOfflineStatusChanged.connect(inSlot);
    }

    // Edits. False, and nothing changed, when the audio has another sample rate, or what is to go doesn't begin in the
    // document. What is put in behind the end is joined to it by silence, however far that is.
    /// Inserts only into all channels at once.
    [[nodiscard]] bool AddAudio(const AudioSelection& inSelection, bool inReplaceRange);
    [[nodiscard]] bool ReplaceAudio(const AudioSelection& inSelection);  // overwrites in place
    /// Takes the range out, and inserts the selection where its own blocks say, which need not be at inStart. Where a
    /// take begins that is being recorded, only what was in a document already goes into its place, as undo puts it.
    [[nodiscard]] bool ReplaceAudio(std::int64_t inStart, std::int64_t inEnd, const AudioSelection& inSelection);
    [[nodiscard]] bool ReplaceAudio(const AudioSource::Ptr& inSource, std::int64_t inStart);
    [[nodiscard]] bool RemoveAudio(const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inEnd,
                                   bool inRipple);
    [[nodiscard]] bool RemoveAudio(std::int64_t inStart, std::int64_t inEnd, bool inRipple);  // without ripple: silence
    [[nodiscard]] bool AddSilence(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite);
    bool Trim(std::int64_t inAmount);  // off the end
    /// For the clipboard, and for undo: of the whole document, ReplaceAudio(0, GetDuration(), …) takes it back. To put
    /// it elsewhere, also into another document, call SetStartOffsetOfSelection before.
    bool CopyAllBlocksInTimeRange(AudioSelection& outSelection, std::int64_t inStart, std::int64_t inEnd) const;
    static AudioSelection CreateAudioSelectionFromBlocksAndPeaks(
        const boost::shared_ptr<MultiChannelBlockMap>& inBlocks, const std::vector<pk::PeakChannel::Ptr>& inPeaks,
        const zodedezezuriz::AudioFormat& inFormat);

    // Reading: one buffer a channel, in the order of the channels. Only the given buffers are filled, and null ones are
    // left out. False when some audio could not be read; the buffers then hold silence in its place. Gain, fades and
    // effects are heard, but are not in these samples.
    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount, float* const* outBuffers,
                      bool inLoop) const;
    /// Always true, for the read is done at once.
    bool GetAudioDataAsync(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                           float* const* outBuffers, bool inLoop) const;
    bool GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                             void* const* outBuffers, zodedezezuriz::AudioSampleType inType, bool inLoop) const;

    // Recording and selection edges.
    /// The blocks at inBlockStart grow in every channel whose mask entry is not -1; the others are padded to inNewEnd.
    [[nodiscard]] bool ExtendBlocks(const boost::shared_array<int>& inChannelMask, std::int64_t inBlockStart,
                                    std::int64_t inPosition, std::int64_t inCount, std::int64_t inNewEnd,
                                    const float* const* inSamples);
    /// What a take is recorded to, by the channel that it goes into.
    using TakeSources = std::map<std::uint64_t, AudioSource::Ptr>;
    /// Whoever records into the document has this from the beginning on: what comes in has the format of then.
    std::shared_ptr<const void> HoldFormat() const { return mFormatHold; }
    bool IsFormatHeld() const { return mFormatHold.use_count() > 1; }
    /// Until its end the document knows where the take goes on, whatever is edited meanwhile. Who takes an edit back
    /// gets all that has been recorded since, too.
    /// In a loop each pass is a take of its own: it begins behind so many recorded samples, and ends the one before.
    void BeginTake(const TakeSources& inSources, std::int64_t inStart,
                   const vidavad::value_range<std::int64_t>& inLoop = {}, std::int64_t inRecorded = 0);
    /// Puts in what has come to the sources, over what is there. The peaks of that are by channel too.
    bool GrowTake(const TakeSources& inSources, const std::vector<pk::PeakData::Ptr>& inPeaks);
    void SetLoopOfTake(const TakeSources& inSources, const vidavad::value_range<std::int64_t>& inLoop);
    /// From its first to its last sample, with the passes before; empty when it has ended.
    vidavad::value_range<std::int64_t> GetPlaceOfTake(const TakeSources& inSources) const;
    void EndTake(const TakeSources& inSources);
    /// The document seems to be so long until the take ends, so that it need not grow with every piece of that.
    void ReserveRoom(const TakeSources& inSources, std::int64_t inEnd);
    boost::signals2::connection ConnectRecordingDataAdded(const RecordingSignal::slot_type& inSlot) {
        return mRecordingDataAdded.connect(inSlot);
    }
    /// Mode 1 moves the start, 2 the end, 3 the start with the selection collapsed onto it. The end is inclusive.
    bool FindZeroCrossingAdjust(bool inForward, int inMode, std::int64_t& ioStart, std::int64_t& ioEnd,
                                const AudioSourceChannelGroup& inChannels) const;

    // Components, on the main thread. They change what is heard, not the samples. Operations render fades and effects,
    // but not the gain: hand them GetAmplifyRenderingComponent.
    boost::intrusive_ptr<AudioComponent> GetAmplifyComponent();
    /// A new amplify effect with the present gain, for an offline rendering.
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> GetAmplifyRenderingComponent();
    double GetMasterGain();  // decibels
    void SetMasterGain(double inDecibels);
    boost::intrusive_ptr<AudioFadeComponent> GetAudioFadeComponent() const;
    /// The fade belongs to its sound: it moves with what is put in or taken out before it, and goes with the last of
    /// its samples. A fade-out silences what follows it, but nothing that comes there later.
    FadeParameters GetFadeParams() const;
    void SetFadeParams(const FadeParameters& inParams);
    void ClearFadeParams();
    boost::intrusive_ptr<AudioFilterComponentRack> GetAudioFilterComponentRack();
    boost::intrusive_ptr<AudioSpectralMuteComponent> GetSpectralMuteComponent() const;
    boost::intrusive_ptr<AudioComponent> GetAudioComponent() const;
    void SetAudioComponent(const boost::intrusive_ptr<AudioComponent>& inComponent);
    boost::signals2::connection ConnectAudioComponentChanged(const ComponentChangedSignal::slot_type& inSlot) {
        return mAudioComponentChanged.connect(inSlot);
    }
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> GetVtPreviewComponent() const;
    void SetVtPreviewComponent(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect);
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> GetVtPreviewProcessComponent() const;
    void SetVtPreviewProcessComponent(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect);

    // The overview and its file. Edits keep it in step, and a scan in the background measures what has no peaks yet.
    static vidavad::UTF16String GetPeakFilename(const vidavad::UTF16String& inAudioPath);
    /// True also when there was nothing worth saving.
    bool SavePeakFile(const vidavad::UTF16String& inAudioPath);
    bool PeakFileExists(const vidavad::UTF16String& inAudioPath) const;
    /// Scans on the calling thread: the range anew, and whatever else has no peaks or outdated ones.
    static void GeneratePeakData(const Ptr& inDocument, std::int64_t inStart, std::int64_t inLength, bool inNotify);
    void TryRescanPeak(bool inNotify);  // the whole overview is made anew
    void RescanPeakForCrashRecovery();  // the same, and IsGeneratingPeaks at once
    void StopGeneratePeakData();        // until the next request
    void StopReGeneratePeakData() { mOverviewScan.LetOthersGo(); }
    void ForgetPeakRequests();  // for the peak queue: there will be no scan
    void SetHighPriority();
    static void NotifyPeakGenerationStarted(const Ptr& inDocument);
    static void NotifyPeakGenerationFinished(const Ptr& inDocument);
    bool IsGeneratingPeaks() const override { return mOverviewScan.IsAnnounced(); }
    unsigned GetPeakProgress() const override { return mOverviewScan.GetProgress().GetPercent(); }
    vidavad::UTF16String GetPeakProgressText() const { return mPeakProgressText; }
    /// -1 when unknown.
    double GetTimeLeftForPeakGenerationInSeconds() const { return mOverviewScan.GetProgress().GetSecondsLeft(); }

    // The pitch curve and its correction.
    /// The pitch queue's job. With the count of stops at an earlier time, it heeds those that came since then.
    static void ScanPitchProfile(const Ptr& inDocument) {
        ScanPitchProfile(inDocument, inDocument->CountPitchScanStops());
    }
    static void ScanPitchProfile(const Ptr& inDocument, unsigned inStopCount);
    void StopScanPitchProfile() { ++mPitchScanStops; }
    unsigned CountPitchScanStops() const { return mPitchScanStops; }
    bool IsScanningPitchProfile() const { return mScanningPitch; }
    bool IsPitchCorrectActive() const { return mScanningPitch; }
    /// Leaves outKeyframes alone while a scan runs.
    void GetPitchProfile(KeyframeSet& outKeyframes, bool inScanIfMissing);
    void GetPitchCorrection(KeyframeSet& outKeyframes) const;
    void SetPitchCorrection(const KeyframeSet& inKeyframes);
    void SetPitchCorrectFFTSize(unsigned inSize, bool inRescan);
    void SetPitchCorrectRefChannel(unsigned inChannel, bool inRescan);
    static void NotifyPitchProfileScanStarted(const Ptr& inDocument);
    static void NotifyPitchProfileScanFinished(const Ptr& inDocument);
    unsigned GetPitchProfileProgress() const { return mPitchProgress.GetPercent(); }
    vidavad::UTF16String GetPitchProfileProgressText() const { return mPitchProgressText; }
    double GetTimeLeftForScanningPitchProfileInSeconds() const { return mPitchProgress.GetSecondsLeft(); }

    // The spectral view and the selection in time and frequency.
    void GetSpectralAttributes(unsigned* outFFTSize, spectral::FFTWindowType* outWindow, double* outValue) const;
    void SetSpectralAttributes(unsigned inFFTSize, spectral::FFTWindowType inWindow, double inValue);
    /// Writes the columns one after another, each of as many values as the FFT size, into one buffer a channel: from
    /// 0 to 16383, 36 for a decibel. False while some are missing; they are computed in the background and announced.
    bool GetSpectralData(double inStart, double inLength, unsigned inColumns, double inUnused1, double inUnused2,
                         const std::vector<std::uint16_t*>& outColumns);
    void PurgeSpectralCache();
    static void NotifySpectralDataUpdate(const Ptr& inDocument, double inStart, double inLength);
    /// Like GetAudioData. Either array may be null; both hold as many buffers.
    bool GetSpectralAudioData(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                              float* const* outSelected, float* const* outRest);
    bool GetSpectralAudioData_Native(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                     void* const* outSelected, zodedezezuriz::AudioSampleType inType) const;
    void SetSpecEditRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);
    void ClearSpecEditRange();
    void SetSpecEditBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask);
    bool HasValidSpectralSelection() const;
    void SetInverseFrequencies(bool inInverse);
    void SetPlayOnlySelectedFrequencies(bool inOnly);
    bool GetPlayOnlySelectedFrequencies() const { return mPlayOnlySelectedFrequencies; }
    boost::signals2::connection ConnectSpecEditRangeChanged(const boost::signals2::signal<void()>::slot_type& inSlot) {
        return mSpecEditRangeChanged.connect(inSlot);
    }

private:
    /// What an edit did, as the audio-changed signal tells it.
    using Change = AudioChanges::Change;
    using Range = vidavad::value_range<std::int64_t>;
    using ReadLock = boost::shared_lock<FairSharedMutex>;  // never twice on one thread: an edit may wait between
    using EditLock = std::lock_guard<FairSharedMutex>;     // keeps everybody else out

    AudioSourceSequence();
    /// One empty channel for each position of the layout.
    AudioSourceSequence(const vidavad::UTF16String& inName, const zodedezezuriz::AudioFormat& inFormat,
                        bool inCreateComponents);

    template <class GetPeriod>
    std::vector<AudioExcerpt> GetExcerpts(std::int64_t inStart, std::int64_t inCount, std::uint64_t inBufferCount,
                                          const GetPeriod& inGetPeriod) const;
    AudioSourceChannel::Ptr FindChannel(std::uint64_t inIndex) const;  // with mChannelMapLock held
    void ChangeTake(const TakeSources& inSources, const std::function<void(RunningTake&)>& inChange);  // the same
    std::vector<AudioSourceChannel::Ptr> GetChannels(std::uint64_t inBufferCount) const;

    void SetFormat(const zodedezezuriz::AudioFormat& inFormat);
    static ChannelMap CreateEmptyChannels(const zodedezezuriz::AudioFormat& inFormat);
    /// Keeps the listed channels, as 0, 1, 2 and so on; an absent one leaves a gap when asked to.
    void KeepChannels(const std::vector<std::uint64_t>& inChannels, bool inLeaveGaps);

    /// Runs an edit with the locks held, and announces it when it has succeeded.
    bool Edit(const std::function<bool(Change& outChange)>& inEdit);
    bool ChangeFormat(const std::function<void()>& inChange);
    void NotifyRecordingDataAdded(std::int64_t inPosition, std::int64_t inCount);
    void PostNotice(void (*inNotify)(const Ptr& inDocument));
    void TellAudioChanges();
    void NotifyFormatChanged(const zodedezezuriz::AudioFormat& inOld, const zodedezezuriz::AudioFormat& inNew);

    // Steps of the edits, called with the locks held.
    bool WouldSplitTake(const Range& inReplaced, const AudioSelection& inSelection) const;
    static bool IsInsertable(const AudioSelection& inSelection, const ChannelMap& inChannels);
    bool ReplaceAudioPrivate(const AudioSelection& inSelection, Change& outChange);
    bool ReplaceAudioPrivate(std::int64_t inStart, std::int64_t inEnd, const AudioSelection& inSelection,
                             Change& outChange);
    bool RemoveAudioPrivate(const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inEnd,
                            bool inRipple, Change& outChange);
    bool AddSilencePrivate(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite);
    Change DescribeChange(std::int64_t inPosition, std::int64_t inRemoved, std::int64_t inDuration,
                          bool inMovesTogether) const;
    std::int64_t GetLongestChannel() const;
    void ExtendSilence(std::int64_t inEnd);
    void PadSilence();
    void RefreshSpectralCache(std::int64_t inStart, std::int64_t inEnd);
    void MeasureEditedAudio();
    void MeasureNewChannels();

    void CreateComponents(const zodedezezuriz::AudioFormat& inFormat);
    void UpdateFadeComponent();
    void SetComponentFormat(const zodedezezuriz::AudioFormat& inFormat);
    void CopyMainComponent(const AudioSourceSequence& inSource);
    void EnsureAmplifyComponentIsCreated();
    void EnsureAudioFilterComponentRackIsCreated();
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> CreateAmplifyEffect() const;

    bool LoadPeakFile(const vidavad::UTF16String& inAudioPath);
    bool ReadPeaks(const vidavad::filesupport::File& inFile);
    // With mChannelMapLock held.
    std::int64_t CountOutdatedPeaks() const;  // samples, of all channels together
    bool HasWholeOverview() const { return CountOutdatedPeaks() == 0; }
    void ScanEditedPeaks();

    void OutdatePeaks(std::int64_t inStart, std::int64_t inLength);
    void QueuePeakScan(bool inNotify);
    void RequestAnnouncedScan();
    void GeneratePeakDataImpl(bool inNotify);
    void CalcPeakData(bool inNotify);
    using PeakScans = std::map<AudioSourceChannel::Ptr, AudioSourceChannel::PeakScan>;
    std::int64_t ScanNextPeaks(PeakScans& ioScans, float* ioBuffer);
    void NotifyPeakGenerationStartedImpl();
    void NotifyPeakGenerationFinishedImpl();
    void ScanPitchProfileImpl(unsigned inStopCount);
    void ReadPitchProfile(unsigned inStopCount);
    void ForgetPitchProfile();
    void SetPitchSetting(unsigned& ioSetting, unsigned inValue, bool inRescan);
    void NotifyPitchProfileScanStartedImpl() { mPitchProfileScanStarted(this); }
    void NotifyPitchProfileScanFinishedImpl() { mPitchProfileScanFinished(this); }
    bool GetFullResolutionColumns(double inStart, double inEnd, unsigned inColumns,
                                  const std::vector<std::uint16_t*>& outColumns);
    bool GetDisplayColumns(double inStart, double inEnd, unsigned inColumns,
                           const std::vector<std::uint16_t*>& outColumns);
    void NotifySpectralDataUpdateImpl(double inStart, double inLength) { mSpectralDataUpdate(this, inStart, inLength); }
    void SetMutedRange(std::int64_t inStart, std::int64_t inEnd);

    ChannelMap mChannels;                     // a key is the channel's position in the document
    mutable FairSharedMutex mChannelMapLock;  // guards the map and the block maps of the channels
    std::atomic<std::int64_t> mRoomEnd{0};    // ahead of takes, or 0; follows from the channels, as the duration does
    const std::shared_ptr<const void> mFormatHold = std::make_shared<char>();
    std::atomic<bool> mOffline{false};
    OfflineStatusSignal mOfflineStatusChanged;
    RecordingSignal mRecordingDataAdded;

    // The overview.
    vidavad::UTF16String mRecordingPath;  // beside which the peak file lies; guarded by mChannelMapLock
    pk::OverviewScan mOverviewScan;
    vidavad::UTF16String mPeakProgressText;

    // Components.
    boost::intrusive_ptr<AudioFilterComponent> mAmplifyComponent;
    boost::intrusive_ptr<AudioFadeComponent> mFadeComponent;
    DocumentFade mFade;  // guarded by mChannelMapLock; the component follows it on the main thread
    boost::intrusive_ptr<AudioSpectralMuteComponent> mSpectralMuteComponent;
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> mPreviewComponent;
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> mPreviewProcessComponent;
    boost::intrusive_ptr<AudioFilterComponentRack> mEffectsRack;
    boost::intrusive_ptr<AudioComponent> mAudioComponent;
    ComponentChangedSignal mAudioComponentChanged;

    // The pitch curve. mPitchMutex guards the profile, the settings and the correction, and is held for a moment only.
    mutable std::mutex mPitchMutex;
    std::vector<float> mPitchProfile;  // one period in samples for each engine block
    KeyframeSet mPitchCorrection;
    unsigned mPitchBlockSize = 0;
    unsigned mPitchFFTSize = 1024;
    unsigned mPitchReferenceChannel = 0;
    std::atomic<unsigned> mPitchScanStops{0};  // so far; a scan ends when there is another
    std::atomic<bool> mScanningPitch{false};
    ScanProgress mPitchProgress;
    vidavad::UTF16String mPitchProgressText;

    // The spectral view, on the main thread; edits on other threads use the cache too.
    const boost::intrusive_ptr<spectral::SpectralDataCache> mSpectralCache;
    double mSpectralValue = 1.0;
    std::array<vidavad::utility::Guid, 8> mDisplayRequests;  // the last ones
    std::size_t mNextDisplayRequest = 0;
    bool mPlayOnlySelectedFrequencies = false;
    boost::signals2::signal<void()> mSpecEditRangeChanged;
};

}  // namespace vtb
