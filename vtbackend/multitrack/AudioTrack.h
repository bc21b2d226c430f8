#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/automation/AutomationMode.h"
#include "vtbackend/MixingEngine/outputs/FormerOutputs.h"
#include "vtbackend/multitrack/ComponentSlotHost.h"
#include "vtbackend/multitrack/EditParameters.h"
#include "vtbackend/multitrack/Track.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioEQComponent;
class AudioFaderComponent;
class AudioFilterComponentRack;
class AudioInvertComponent;
class AudioLevelMeterComponent;
class AudioMuteComponent;
class AudioSendComponent;
class DirtyState;
class PreRenderState;

/// An audio lane of a multitrack document: its chain of mixing components, and where its audio goes. The other kinds of
/// audio tracks derive from it; it can also stand alone.
///
/// It holds no audio and does no processing: renderers run its components and follow its signals. It knows nothing of
/// other tracks either. The audio track group keeps routes free of loops and derives who is muted by solo.
///
/// Belongs to the thread that edits the document, and raises its signals there, for unchanged values too; only the
/// automation mode's is raised on the main thread.
class AudioTrack : public Track, public ComponentSlotHost {
public:
    using Ptr = boost::intrusive_ptr<AudioTrack>;
    using OutputPtr = boost::intrusive_ptr<AudioOutputComponent>;
    using NumberSignal = boost::signals2::signal<void(std::int32_t)>;
    using OutputComponentSignal = boost::signals2::signal<void(OutputPtr)>;
    using FormatSignal = boost::signals2::signal<void(const zodedezezuriz::AudioFormat&)>;
    using TrackSignal = boost::signals2::signal<void(Ptr)>;
    using SoloSignal = boost::signals2::signal<void(bool, AudioTrack*)>;
    using SwitchSignal = boost::signals2::signal<void(bool)>;

    static constexpr std::int32_t kSendCount = 16;
    static constexpr std::int32_t kNoPort = -1;
    static constexpr std::int32_t kFirstPort = 1;
    static constexpr std::int32_t kNoTrack = 0;

    explicit AudioTrack(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioTrack() override;

    virtual Ptr Clone();
    /// Takes over all settings but the name, the meter, which send is selected, and whether it is visible or minimized.
    /// A send into a side chain comes without destination:
    /// whoever copies the destination too binds it again.
    virtual void Copy(Ptr inSource);

    // Where its audio comes from and goes to: a track or a port
    std::int32_t GetInputPortID() const { return mInputPortID; }
    virtual void SetInputPortID(std::int32_t inID);
    std::int32_t GetOutputPortID() const { return mOutputPortID; }
    virtual void SetOutputPortID(std::int32_t inID);
    std::int32_t GetOutputTrackID() const { return mOutputTrackID; }
    void SetOutputTrackID(const std::int32_t& inID);
    // What stands for no port on either side; kept for the application.
    std::int32_t GetNullPortID(bool inInput) const { return GetNullPort(inInput).id; }
    void SetNullPortID(std::int32_t inID, bool inInput) { GetNullPort(inInput).id = inID; }
    vidavad::UTF16String GetNullPortDescription(bool inInput) const { return GetNullPort(inInput).description; }
    void SetNullPortDescription(const vidavad::UTF16String& inText, bool inInput) {
        GetNullPort(inInput).description = inText;
    }

    // Formats
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    /// The components stay as they are; only the rack hears of the sample rate.
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    /// Of the destination.
    const zodedezezuriz::AudioFormat& GetOutputFormat() const;

    // Mute and solo. Mute is the user's switch, muting the state of a track that is silent because others are soloed.
    bool IsMute() const;
    virtual void SetMute(bool inMute);
    bool IsMuting() const;
    bool IsSilenced() const { return IsMute() || IsMuting(); }
    virtual void SetMuting(bool inMuting);
    /// Hears whether the track is silent for either reason.
    virtual void UpdateContentMuteState(bool inContentMuted);
    bool IsSolo() const { return mSolo; }         ///< is shown as soloed, for itself or along with others
    void SetSolo(bool inSolo);                    ///< changes what is shown: see AudioTrackGroup::UpdateForSoloStates
    bool HasOwnSolo() const { return mOwnSolo; }  ///< the user has soloed this very track
    void SetOwnSolo(bool inSolo) { mOwnSolo = inSolo; }
    bool IsSoloSafe() const { return mSoloSafe; }  ///< solo never silences it
    void SetSoloSafe(bool inSafe);

    // Controls
    bool GetPhaseInvert() const;
    void SetPhaseInvert(bool inInvert);
    float GetFaderGain() const;  ///< linear
    void SetFaderGain(float inGain);
    bool GetSumToMono() const;
    void SetSumToMono(bool inSum);
    bool GetPreFader() const;  ///< whether the effects come before the fader
    AutomationMode GetAutomationMode() const { return mAutomationMode; }
    void SetAutomationMode(AutomationMode inMode) { SetAutomationMode(inMode, false); }
    EditParameters& GetEditParameters() { return mEditParameters; }

    // Sends. An index outside 0 to 15 names none.
    std::int32_t GetMaxSends() const { return kSendCount; }
    boost::intrusive_ptr<AudioSendComponent> GetAudioSendComponent(std::int32_t inIndex) const;
    std::int32_t GetSendDestTrackID(std::int32_t inIndex) const;  ///< 0: not in use
    /// The audio track group calls it, which knows the destinations. inSideChain: the effect that the send feeds, if
    /// any.
    void AssignAudioSend(std::int32_t inIndex, std::int32_t inDestination, const zodedezezuriz::AudioFormat& inFormat,
                         boost::intrusive_ptr<AudioComponent> inSideChain);
    void NameSideChain(std::int32_t inSend) const;  ///< shows the send's name at the effect that it feeds
    std::int32_t GetSelectedSend() const { return mSelectedSend; }
    void SetSelectedSend(std::int32_t inIndex) { mSelectedSend = inIndex; }

    // Components
    boost::intrusive_ptr<AudioFaderComponent> GetFaderComp() const;
    boost::intrusive_ptr<AudioMuteComponent> GetMuteComp() const;
    boost::intrusive_ptr<AudioLevelMeterComponent> GetMeterComp() const;
    OutputPtr GetOutputComp() const;
    boost::intrusive_ptr<AudioEQComponent> GetEQComp() const;
    boost::intrusive_ptr<AudioInvertComponent> GetInvertComp() const;
    boost::intrusive_ptr<AudioFilterComponentRack> GetAudioFilterComponentRack() const;
    void SetFaderComp(const boost::intrusive_ptr<AudioFaderComponent>& inFader);
    void SetMuteComp(const boost::intrusive_ptr<AudioMuteComponent>& inMute);
    void SetMeterComp(const boost::intrusive_ptr<AudioLevelMeterComponent>& inMeter);
    /// The renderer gives the track the output stage that its destination needs, and says when its format changed.
    void SetOutputComp(const OutputPtr& inOutput);
    const FormerOutputs& GetFormerOutputComps() const { return mFormerOutputs; }
    void UpdateFromOutputCompFormat(const zodedezezuriz::AudioFormat& inFormat, std::uint32_t inOldChannelCount,
                                    std::uint32_t inNewChannelCount);
    boost::intrusive_ptr<AudioComponent> GetComponentForSlot(ComponentSlot inSlot) const override;
    std::vector<ComponentSlot> GetComponentSlots() const override;

    // Pre-rendering
    /// Null for tracks that cannot be pre-rendered.
    virtual boost::intrusive_ptr<PreRenderState> GetPreRenderState() const;
    /// Whether the track's pre-rendered audio is out of date. False also clears the mark of the effects.
    virtual void SetPreRenderDirty(bool inDirty);
    boost::intrusive_ptr<DirtyState> GetPreRenderDirtyState() const;
    std::uint64_t GetDirtyTimeStamp();

    // Signals
    NumberSignal& GetAudioInputAssignedSignal() { return mInputAssigned; }
    OutputComponentSignal& GetAudioOutputComponentChangedSignal() { return mOutputComponentChanged; }
    NumberSignal& GetAudioOutputAssignedSignal() { return mOutputAssigned; }
    NumberSignal& GetAudioOutputPortAssignedSignal() { return mOutputPortAssigned; }
    FormatSignal& GetAudioOutputFormatChangedSignal() { return mOutputFormatChanged; }
    PlainSignal& GetAutomationModeChangedSignal() { return mAutomationModeChanged; }
    TrackSignal& GetAudioTrackPhaseInvertChangedSignal() { return mPhaseInvertChanged; }
    SoloSignal& GetSoloStateChangedSignal() { return mSoloStateChanged; }
    SwitchSignal& GetSoloSafeStateChangedSignal() { return mSoloSafeStateChanged; }
    SwitchSignal& GetMuteStateChangedSignal() { return mMuteStateChanged; }

private:
    struct Send {
        boost::intrusive_ptr<AudioSendComponent> component;
        std::int32_t destination = kNoTrack;
    };
    struct NullPort {
        std::int32_t id = kNoPort;
        vidavad::UTF16String description;
    };

    const NullPort& GetNullPort(bool inInput) const { return inInput ? mNullInputPort : mNullOutputPort; }
    NullPort& GetNullPort(bool inInput) { return inInput ? mNullInputPort : mNullOutputPort; }
    void SetAutomationMode(AutomationMode inMode, bool inQuiet);
    void SendAutomationModeChanged() { mAutomationModeChanged(); }
    void CheckRemovePanEditParameters(std::uint64_t inOldChannelCount, std::uint64_t inNewChannelCount,
                                      ComponentSlot inSlot);
    void SetRack(const boost::intrusive_ptr<AudioFilterComponentRack>& inRack);
    static bool IsSend(std::int32_t inIndex) { return inIndex >= 0 && inIndex < kSendCount; }
    static void NameSideChain(AudioComponent* inEffect, const vidavad::UTF16String& inName);
    void CopySend(std::int32_t inIndex, const AudioTrack& inSource);
    void CopyComponents(const AudioTrack& inSource);

    const boost::intrusive_ptr<DirtyState> mPreRenderDirtyState, mFaderDirtyState;
    NumberSignal mInputAssigned;
    OutputComponentSignal mOutputComponentChanged;
    NumberSignal mOutputAssigned;
    NumberSignal mOutputPortAssigned;
    FormatSignal mOutputFormatChanged;
    PlainSignal mAutomationModeChanged;
    TrackSignal mPhaseInvertChanged;
    SoloSignal mSoloStateChanged;
    SwitchSignal mSoloSafeStateChanged;
    SwitchSignal mMuteStateChanged;

    zodedezezuriz::AudioFormat mFormat;
    std::vector<Send> mSends;
    boost::intrusive_ptr<AudioInvertComponent> mInvert;  ///< inverts while it is not bypassed
    boost::intrusive_ptr<AudioFaderComponent> mFader;
    OutputPtr mOutput;
    FormerOutputs mFormerOutputs;
    boost::intrusive_ptr<AudioLevelMeterComponent> mMeter;
    boost::intrusive_ptr<AudioMuteComponent> mMute;
    boost::intrusive_ptr<AudioEQComponent> mEQ;
    boost::intrusive_ptr<AudioFilterComponentRack> mRack;
    std::int32_t mInputPortID = kNoPort;
    std::int32_t mOutputPortID = kNoPort;
    std::int32_t mOutputTrackID = kNoTrack;
    NullPort mNullInputPort;
    NullPort mNullOutputPort;
    bool mSolo = false;
    bool mOwnSolo = false;
    bool mSoloSafe = false;
    bool mIsOutputFormatKnown = false;
    AutomationMode mAutomationMode = kAutomationMode_Read;
    EditParameters mEditParameters;
    std::int32_t mSelectedSend = 0;
    boost::signals2::scoped_connection mRackDirtyConnection, mFaderDirtyConnection;
};

}  // namespace vtb
