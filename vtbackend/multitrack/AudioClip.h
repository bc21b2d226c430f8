#pragma once

#include "vtbackend/core/PublishedValue.h"
#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/automation/AutomationMode.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/MixingEngine/effects/RackOwner.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/multitrack/ComponentSlotHost.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}
class AudioFadeComponent;
class AudioFaderComponent;
class AudioFilterComponentRack;
class AudioMuteComponent;
class AudioOutputComponent;
class EditParameters;

/// A clip with sound: its volume, mute, fades, effects and panner, the channels that it takes from its source, and how
/// it is stretched, looped and recorded. Where the samples come from is the matter of the derived clip; this one plays
/// the noise floor.
///
/// Three formats: the source's, the clip's own, which has fewer channels when the clip uses only part of the source's,
/// and that of the track which it delivers to.
///
/// Belongs to the main thread like every clip. Playback threads read the audio, the format, the stretch parameters and
/// the delays. The components change on the main thread and tell the render side themselves. A copy that is rendered in
/// the background belongs to the worker that does so, which makes what the copy lacks of components. Its effects are
/// there from the start: plug-ins are made on the main thread.
///
/// Sources: AudioClip.cpp, and .Fades and .Channels.
class AudioClip : public Clip, public ComponentSlotHost, private RackOwner {
public:
    using Ptr = boost::intrusive_ptr<AudioClip>;
    using FadePtr = boost::intrusive_ptr<AudioFadeComponent>;
    using ChannelMap = std::map<std::size_t, int>;  ///< from the clip's channel to the source's
    using ChannelList = std::vector<std::size_t>;
    using AudioClipSignal = ClipSignal<void(Ptr)>;
    /// The flag is false when an operation muted the clip for its time, and not the user.
    using MuteChangedSignal = ClipSignal<void(Ptr, bool inByUser)>;
    using RecordingDataAddedSignal = ClipSignal<void(Ptr, std::int64_t inPosition, std::int64_t inCount)>;
    using RackMadeSignal = vidavad::utility::LazySignal<void()>;
    using OutputFormatChangedSignal = vidavad::utility::LazySignal<void(Ptr, const zodedezezuriz::AudioFormat&)>;

    AudioClip();
    ~AudioClip() override;

    Clip::Ptr CloneClip(bool inProxies) override;
    bool CanSplit() const override { return GetDuration() > 1; }
    bool HasEffects() const override;
    bool HasAudio() const override { return true; }
    bool CanEdit() const override { return !IsArmedForRecord(); }

    // Components. Each is made when somebody first asks for it: a session has tens of thousands of clips whose controls
    // nobody ever touches. All but the panner's prototype are null before the first format.
    boost::intrusive_ptr<AudioFaderComponent> GetVolumeComponent() const;
    boost::intrusive_ptr<AudioMuteComponent> GetMuteComponent(bool inCopy) const;
    /// The panner that each new output component is a copy of.
    boost::intrusive_ptr<AudioOutputComponent> GetPanComponent() const;
    /// Null unless the track is stereo and the clip mono or stereo.
    boost::intrusive_ptr<AudioOutputComponent> GetOutputComponent() const;
    boost::intrusive_ptr<AudioFilterComponentRack> GetAudioFilterComponentRack() const;
    bool HasRack() const { return mRack != nullptr; }  ///< it has been made
    boost::signals2::connection ConnectRackMade(const RackMadeSignal::slot_type& inSlot) {
        return mRackMade.connect(inSlot);
    }
    boost::intrusive_ptr<AudioComponent> GetComponentForSlot(ComponentSlot inSlot) const override;
    std::vector<ComponentSlot> GetComponentSlots() const override;
    EditParameters& GetEditParameters();
    void SetAutomationMode(AutomationMode inMode);
    bool GetAutomationMode() const { return mAutomationMode != kAutomationMode_Off; }  ///< whether there is any
    /// Samples by which the clip's effects are late.
    virtual std::int64_t GetInitialDelay() const { return mInitialDelay; }

    // Formats and channels
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat.Get(); }
    const zodedezezuriz::AudioFormat& GetSourceAudioFormat() const { return mSourceFormat.Get(); }
    const zodedezezuriz::AudioFormat& GetOutputAudioFormat() const { return mOutputFormat; }
    /// Of the source. What the clip has of channel map, settings and fades stays.
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    /// Of the track. Also brings the panner that it needs.
    void SetOutputAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    virtual std::size_t GetChannelCount() const;
    /// The keys count up from 0. A map that does not fit the source is dropped, but an offline clip keeps it. One that
    /// fits no more, because the source has lost channels, counts again when they are back.
    virtual void SetChannelMap(const ChannelMap& inMap);
    virtual std::size_t GetSourceChannel(std::size_t inChannel) const;
    void GetSourceChannels(ChannelList& outChannels) const;
    /// Uses only these channels of the source, in this order; the clip then has no others.
    void SetPartialSourceChannels(const ChannelList& inChannels);
    ChannelList GetPartialSourceChannels() const;
    bool HasPartialSourceChannels() const { return mChannelChoice.isPartial; }
    void ClearPartialSourceChannels();  ///< the format follows with the next map or format

    // Mute
    /// With inHonourBusy, the user's switch also while an operation keeps the clip silent.
    bool IsMuted(bool inHonourBusy) const;
    void SetMuted(bool inMuted);
    void SetBusy(bool inBusy) override;  ///< a busy clip is silent

    // Stretch and loop. 2.0 is twice as long.
    virtual void SetStretchParameters(dsp::stretch::StretchParameters inParameters);
    virtual dsp::stretch::StretchParameters GetStretchParameters() const { return {mStretchRatio, mStretchMode}; }
    bool IsStretchEnabled() const override { return IsRealtimeStretchEnabled() || IsRenderedStretchEnabled(); }
    bool IsRealtimeStretchEnabled() const { return GetStretchParameters().mode == kStretchMode_Realtime; }
    bool IsRenderedStretchEnabled() const { return GetStretchParameters().mode == kStretchMode_Rendered; }
    double GetStretchRatio() const override { return GetStretchParameters().ratio; }
    /// While the user drags.
    double GetInteractiveStretchRatio() const override { return mInteractiveStretchRatio; }
    void SetInteractiveStretchRatio(double inRatio);
    double GetScaledAudioDataStretchRatio() const { return mScaledAudioDataStretchRatio; }
    void SetScaledAudioDataStretchRatio(double inRatio);
    bool IsLooped() const override { return mLooped; }
    void SetLooped(bool inLooped);

    // Fades. Positions are relative to the clip's start; a fade whose start is its end is none.
    FadeParameters GetFadeInParams() const { return mFadeIn.parameters; }
    FadeParameters GetFadeOutParams() const { return mFadeOut.parameters; }
    void SetFadeInParams(const FadeParameters& inParameters) { SetOwnFade(mFadeIn, inParameters, mFadeInChanged); }
    void SetFadeOutParams(const FadeParameters& inParameters) { SetOwnFade(mFadeOut, inParameters, mFadeOutChanged); }
    bool HasFadeIn() const;
    bool HasFadeOut() const;
    // Stacked fades: what an overlapping neighbour imposes on this clip. They end with the neighbour.
    void SetStackFadeInParams(const Ptr& inNeighbour, const FadeParameters& inParameters);
    void SetStackFadeOutParams(const Ptr& inNeighbour, const FadeParameters& inParameters);
    bool GetStackFadeInParams(const Ptr& inNeighbour, FadeParameters& outParameters) const;
    bool GetStackFadeOutParams(const Ptr& inNeighbour, FadeParameters& outParameters) const;
    void GetStackFadeInParams(std::vector<FadeParameters>& outParameters) const;   ///< appends; latest end first
    void GetStackFadeOutParams(std::vector<FadeParameters>& outParameters) const;  ///< appends; earliest start first
    // Null: of all neighbours.
    void RemoveStackFadeInParams(const Ptr& inNeighbour) { RemoveStackFade(mStackFadeIns, inNeighbour); }
    void RemoveStackFadeOutParams(const Ptr& inNeighbour) { RemoveStackFade(mStackFadeOuts, inNeighbour); }
    std::vector<Ptr> GetStackFadeNeighbours() const;
    /// Takes over all fades, crossfades and those of neighbours included, with the copies of the other clips in their
    /// places. A clip that was not copied (null) stays for this one as it is now: its fades are heard all the same.
    void CopyFadesFrom(const AudioClip& inSource, const boost::function<Ptr(const Ptr&)>& inGetCopy);
    /// The own fade-in, the stacked fades that lie on the clip, and the own fade-out. Neighbours count whose z-order is
    /// above the limit; all do below 0.
    void GetFadeComponents(std::vector<FadePtr>& outFades, std::int32_t inZOrderLimit) const;
    // Who it crossfades with. Whoever makes a crossfade tells both clips.
    Ptr GetHeadCrossfadeClip() const { return mHeadCrossfade.GetClip(); }
    Ptr GetTailCrossfadeClip() const { return mTailCrossfade.GetClip(); }
    void SetHeadCrossfadeClip(const Ptr& inClip) { SetCrossfade(mHeadCrossfade, inClip); }
    void SetTailCrossfadeClip(const Ptr& inClip) { SetCrossfade(mTailCrossfade, inClip); }
    /// Where the crossfades end and begin, from the clip's start on: between them the clip hides those below it. On any
    /// thread.
    std::int64_t GetHeadCrossfadeEnd() const { return mHeadCrossfadeEnd; }
    std::int64_t GetTailCrossfadeStart() const { return mTailCrossfadeStart; }
    bool IsAutoCrossfadeAllowed() const { return mAutoCrossfadeAllowed; }
    void SetAutoCrossfadeAllowed(bool inAllowed) { mAutoCrossfadeAllowed = inAllowed; }

    /// Stacked fades keep their place on the timeline, which ClipContainer::MoveClip does not see to.
    virtual void MoveTo(std::int64_t inStart);
    /// Own fades follow the edge that is trimmed when inAdjustFades is set.
    void TrimStart(std::int64_t inAmount, bool inAdjustFades);
    void TrimEnd(std::int64_t inAmount, bool inAdjustFades);
    void TrimStart(std::int64_t inAmount) override { TrimStart(inAmount, true); }
    void TrimEnd(std::int64_t inAmount) override { TrimEnd(inAmount, true); }
    /// Own fades go with the edge that they stand at, and keep their length. A clip that is too short for both has a
    /// part of each, until it is trimmed to more. Any other fade, such as one that was cut, stays with its sound.
    void TrimTo(std::int64_t inStart, std::int64_t inEnd) override;

    // Reading, on any thread. The position is relative to the clip's start; there is a buffer for each channel of
    // GetAudioFormat, which can change meanwhile: whoever reads while others edit says how many there are. False when
    // some audio could not be read; it is silent.
    virtual bool ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                               std::size_t inBufferCount);
    bool ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers);
    /// The same from a position in the content, as it is before it is stretched, wherever the clip lies in it.
    virtual bool ReadContent(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                             std::size_t inBufferCount);

    // Recording into the clip
    bool IsArmedForRecord() const { return mArmedForRecord; }
    void ArmForRecord(bool inArmed) { mArmedForRecord = inArmed; }
    bool HasPunchIn() const { return mHasPunchIn; }
    void SetHasPunchIn(bool inPunchIn) { mHasPunchIn = inPunchIn; }
    bool HasPunchOut() const { return mHasPunchOut; }
    void SetHasPunchOut(bool inPunchOut) { mHasPunchOut = inPunchOut; }
    bool GetPunchedOutManually() const { return mPunchedOutManually; }
    void SetPunchedOutManually(bool inPunchedOut) { mPunchedOutManually = inPunchedOut; }
    vidavad::UTF16String GetRecordedFilePath() const { return mRecordedFilePath; }
    void SetRecordedFilePath(const vidavad::UTF16String& inPath) { mRecordedFilePath = inPath; }
    boost::intrusive_ptr<afs::VirtualAudioFile> GetRecordedVirtualAudioFile() const;
    void SetRecordedVirtualAudioFile(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile);
    zodedezezuriz::AudioSampleType GetRecordingSampleType() const { return mRecordingSampleType; }
    void SetRecordingSampleType(zodedezezuriz::AudioSampleType inType) { mRecordingSampleType = inType; }

    // Kept for playback
    void UpdateInitialDelay();  ///< the effects may take another time than before; the clip has some
    std::int32_t GetPrefetchSourceID() const { return mPrefetchSourceID; }  ///< -1: none
    void SetPrefetchSourceID(std::int32_t inID) { mPrefetchSourceID = inID; }
    std::int64_t GetTrackInitialDelay() const { return mTrackInitialDelay; }
    void SetTrackInitialDelay(std::int64_t inSamples) { mTrackInitialDelay = inSamples; }

    // Signals. The two of recordings and the output format's are raised on the calling thread.
    AudioClipSignal& GetFadeInChangedSignal() { return mFadeInChanged; }
    AudioClipSignal& GetFadeOutChangedSignal() { return mFadeOutChanged; }
    AudioClipSignal& GetFadesChangedSignal() { return mFadesChanged; }  ///< stacked fades came or went
    /// Any fade, own or stacked, came, went or was set; for whoever renders the clip.
    AudioClipSignal& GetFadeParametersChangedSignal() { return mFadeParametersChanged; }
    AudioClipSignal& GetFormatChangedSignal() { return mFormatChanged; }
    AudioClipSignal& GetChannelMapChangedSignal() { return mChannelMapChanged; }
    MuteChangedSignal& GetMuteChangedSignal() { return mMuteChanged; }
    RecordingDataAddedSignal& GetRecordingDataAddedSignal() { return mRecordingDataAdded; }
    AudioClipSignal& GetRecordedVirtualAudioFileChangedSignal() { return mRecordedVirtualAudioFileChanged; }
    boost::signals2::connection ConnectOutputFormatChanged(const OutputFormatChangedSignal::slot_type& inSlot) {
        return mOutputFormatChanged.connect(inSlot);
    }

protected:
    using Link = std::shared_ptr<WeakLink<AudioClip>>;

    static constexpr std::uint32_t kStretchMode_Realtime = 1;
    static constexpr std::uint32_t kStretchMode_Rendered = 2;

    // Parts of a copy. The components bring the format that goes with the channels, and come after them.
    void CopyRackFrom(const AudioClip& inSource, bool inProxies);
    void CopyEditParametersFrom(const AudioClip& inSource);
    void CopyChannelsFrom(const AudioClip& inSource);
    void CopyComponentsFrom(const AudioClip& inSource);  ///< and the own fades, but for those of crossfades
    /// Brings the components into a format.
    void UpdateForAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    /// Makes the panner anew, for another format of the clip.
    void ResetOutput();
    void OnPlaceChanged() override;
    void SendFormatChangedSignal() { Raise(*this, mFormatChanged); }
    void SendRecordingDataAddedSignal(std::int64_t inPosition, std::int64_t inCount);
    const ChannelMap& GetChannelMap() const { return mChannelMap.Get(); }
    bool DoesChannelMapFit() const { return DoesSourceHave(GetChannelMap()); }

    const Link mLink;  ///< for other clips and for slots. Derived clips cut it first, too

private:
    // Other clips, which are not owned: one that ends is taken out, on the main thread. A link to nobody stands for a
    // clip that was not copied; what this one needs to know of it is kept beside the link.
    struct StackFade {
        FadePtr component;
        std::int32_t zOrder = 0;
    };
    using StackFades = std::map<Link, StackFade>;  ///< by neighbour
    struct Crossfade {
        Ptr GetClip() const { return other ? other->Get() : nullptr; }
        Link other;             ///< null: none
        std::int64_t edge = 0;  ///< on the timeline, where the other clip ends or begins
    };
    struct OwnFade {
        FadeParameters parameters;
        std::int64_t missing = 0;  ///< what it is shorter by since the clip was trimmed to less
        FadePtr component;         ///< null until the clip is rendered
    };
    enum class MapResult { kApplied, kNone, kKeptForLater };
    /// What the clip takes from its source, as somebody chose it. Map and format follow from it and the source's
    /// format.
    struct ChannelChoice {
        ChannelMap map;          ///< empty: all
        bool isPartial = false;  ///< the clip has no other channels
    };

    void OnRackComponentsChanged() override;
    void OnDirtyChanged(bool inDirty) override;  ///< of the rack
    void SetRack(const boost::intrusive_ptr<AudioFilterComponentRack>& inRack);
    void FitPanner() const;
    const FadePtr& GetFadeComponent(OwnFade& ioFade) const;
    void SetMuteParameter(bool inMuted, bool inByUser);
    /// Without a map that fits it leaves the components alone.
    MapResult ApplyChannelChoice();
    MapResult UpdateChannels();
    bool HasSourceChannel(int inChannel) const;
    bool DoesSourceHave(const ChannelMap& inMap) const;
    void SetOwnFade(OwnFade& ioFade, const FadeParameters& inParameters, AudioClipSignal& ioChanged,
                    std::int64_t inMissing = 0);
    void SetStackFade(StackFades& ioFades, const Ptr& inNeighbour, const FadeParameters& inParameters);
    static bool GetStackFade(const StackFades& inFades, const Ptr& inNeighbour, FadeParameters& outParameters);
    void RemoveStackFade(StackFades& ioFades, const Ptr& inNeighbour);
    void SetCrossfade(Crossfade& ioCrossfade, const Ptr& inClip);
    bool RefersTo(const Link& inClip) const;
    /// After each change of what this clip has of another one, which may be null.
    void UpdateLinkTo(const Ptr& inClip);
    void LeaveLinkedClips();
    void ForgetClip(const Link& inClip);
    void UpdateCrossfades();

    PublishedValue<zodedezezuriz::AudioFormat> mFormat;
    PublishedValue<zodedezezuriz::AudioFormat> mSourceFormat;
    zodedezezuriz::AudioFormat mOutputFormat;
    ChannelChoice mChannelChoice;
    PublishedValue<ChannelMap> mChannelMap;  ///< the chosen one while the source has its channels, else empty

    std::optional<zodedezezuriz::AudioFormat> mComponentFormat;  ///< that of those to come, too
    bool mHasOutput = false;                                     ///< the clip has a place between the track's speakers
    // Null until somebody asks for them
    mutable boost::intrusive_ptr<AudioOutputComponent> mPanComponent;
    mutable boost::intrusive_ptr<AudioFaderComponent> mVolumeComponent;
    mutable boost::intrusive_ptr<AudioMuteComponent> mMuteComponent;
    mutable OwnFade mFadeIn, mFadeOut;
    StackFades mStackFadeIns;
    StackFades mStackFadeOuts;
    Crossfade mHeadCrossfade, mTailCrossfade;
    std::atomic<std::int64_t> mHeadCrossfadeEnd{0};
    std::atomic<std::int64_t> mTailCrossfadeStart{std::numeric_limits<std::int64_t>::max()};
    std::set<Link> mReferrers;  ///< the clips that crossfade with this one or have a stacked fade because of it
    boost::intrusive_ptr<AudioFilterComponentRack> mRack;  ///< null until somebody asks for it
    RackMadeSignal mRackMade;
    std::atomic<std::int64_t> mInitialDelay{0};
    AutomationMode mAutomationMode = kAutomationMode_Off;
    std::unique_ptr<EditParameters> mEditParameters;  ///< made when somebody asks for them

    // Who reads them while they change may get one of each; he looks again when he hears of the change.
    std::atomic<double> mStretchRatio{1.0};
    std::atomic<std::uint32_t> mStretchMode{0};
    double mScaledAudioDataStretchRatio = 1.0;
    double mInteractiveStretchRatio = 1.0;
    std::atomic<bool> mLooped{false};
    bool mAutoCrossfadeAllowed = true;
    std::atomic<bool> mIsMuteHeld{false};  ///< by an operation; the user's switch then stands in the next
    std::atomic<bool> mIsMutedByUser{false};

    std::atomic<bool> mArmedForRecord{false};
    std::atomic<bool> mHasPunchIn{false};
    std::atomic<bool> mHasPunchOut{false};
    std::atomic<bool> mPunchedOutManually{false};
    std::atomic<std::int32_t> mPrefetchSourceID{-1};
    std::atomic<std::int64_t> mTrackInitialDelay{0};
    vidavad::UTF16String mRecordedFilePath;
    boost::intrusive_ptr<afs::VirtualAudioFile> mRecordedFile;
    zodedezezuriz::AudioSampleType mRecordingSampleType = zodedezezuriz::kAudioSampleType_Float32;

    AudioClipSignal mFadeInChanged;
    AudioClipSignal mFadeOutChanged;
    AudioClipSignal mFadesChanged;
    AudioClipSignal mFadeParametersChanged;
    AudioClipSignal mFormatChanged;
    AudioClipSignal mChannelMapChanged;
    AudioClipSignal mRecordedVirtualAudioFileChanged;
    MuteChangedSignal mMuteChanged;
    RecordingDataAddedSignal mRecordingDataAdded;
    OutputFormatChangedSignal mOutputFormatChanged;
};

}  // namespace vtb
