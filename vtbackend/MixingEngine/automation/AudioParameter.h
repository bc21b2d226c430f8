#pragma once

#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/vtc/Keyframes.h"
#include "vtbackend/MixingEngine/automation/AudioParameterNormalizer.h"
#include "vtbackend/MixingEngine/automation/AutomationMode.h"
#include "vtbackend/MixingEngine/automation/AutomationRecording.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>

namespace vtb {

/// One control of a component: its value, its automation envelope, and what happens when both disagree.
///
/// The value exists twice. The render value is what the component processes with; the UI value follows the same rules
/// at the position that the user hears, and is the one that gets recorded. Each has a reference, the last value that
/// came from the envelope: a value that differs from its reference was set by hand.
///
/// The control side sets values and releases the control; the render side moves both values once a block and never
/// waits or allocates. Recorded touches are merged into the envelope on the control side.
///
/// Both values share one state. What leads from state to state stands in one table, in AudioParameter.cpp. A session
/// holds hundreds of thousands of parameters, so what only a written one needs is made when the user writes, and the
/// order of the members leaves no gaps.
class AudioParameter : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioParameter>;
    using SafeDuringWriteSignal = vidavad::utility::LazySignal<void(AudioParameter*, bool)>;

    static constexpr std::uint32_t kAutomationStateRead = 0;              // follows the envelope
    static constexpr std::uint32_t kAutomationStateIsFree = 1;            // left alone
    static constexpr std::uint32_t kAutomationStateWillLatch = 2;         // latch: waits for the user
    static constexpr std::uint32_t kAutomationStateIsLatching = 3;        // latch: the user's for the rest of the pass
    static constexpr std::uint32_t kAutomationStateReadNoKeyframes = 4;   // whatever was set
    static constexpr std::uint32_t kAutomationStateWillTouch = 5;         // touch: waits for the user
    static constexpr std::uint32_t kAutomationStateIsTouching = 6;        // touch: held
    static constexpr std::uint32_t kAutomationStateWasTouching = 7;       // touch: released, back on the envelope
    static constexpr std::uint32_t kAutomationStateWillOverrideRead = 8;  // read: follows the envelope
    static constexpr std::uint32_t kAutomationStateIsOverridingRead = 9;  // read: held against the envelope
    static constexpr std::uint32_t kAutomationStateIsAutomatching = 10;   // read: glides back
    static constexpr std::uint32_t kAutomationStateIsAutomatchingTouch = 11;  // touch: glides back
    static constexpr std::uint32_t kAutomationStateWillWrite = 12;
    static constexpr std::uint32_t kAutomationStateIsWriting = 13;
    static constexpr std::uint32_t kAutomationStateIsOverridingReadUntilNextKeyframe = 14;  // never entered

    AudioParameter();
    AudioParameter(const AudioParameter& inOther);
    AudioParameter& operator=(const AudioParameter& inOther);
    ~AudioParameter() override;
    /// Takes over value, envelope, flags and states; not what is being recorded, nor whether it is exposed.
    void Copy(const AudioParameter& inOther);
    /// The copy takes the other one's place on the render side in the middle of a pass.
    void ContinueRecordingOf(const AudioParameter& inOther);

    // Values in the parameter's own unit
    float GetParameterValue() const;
    void SetParameterValue(float inValue);
    /// The user lets go of the control.
    void ControlReleased() { mReleasedChange = mLastChange.load(); }

    vidavad::UTF16String GetName() const { return mKeyframes->GetName(); }
    void SetName(const vidavad::UTF16String& inName) { mKeyframes->SetName(inName); }
    /// Values already set are not converted.
    void SetNormalizer(boost::intrusive_ptr<AudioParameterNormalizer> inNormalizer);
    AudioParameterNormalizer* GetNormalizer() { return mNormalizer.get(); }
    const AudioParameterNormalizer* GetNormalizer() const { return mNormalizer.get(); }
    bool IsAutomatable() const { return mAutomatable; }
    void SetAutomatable(bool inAutomatable) { mAutomatable = inAutomatable; }
    bool IsExposed() const { return mExposed; }
    void SetExposed(bool inExposed) { mExposed = inExposed; }
    bool IsEditing() const { return mEditing; }
    void SetEditing(bool inEditing) { mEditing = inEditing; }
    bool IsFrozen() const { return mFrozen; }
    void SetFreeze(bool inFrozen);
    bool GetSafeDuringWrite() const { return mSafeDuringWrite; }
    void SetSafeDuringWrite(bool inSafe);
    boost::signals2::connection ConnectSafeDuringWriteChanged(const SafeDuringWriteSignal::slot_type& inSlot);

    // Envelope
    boost::intrusive_ptr<vtc::KeyframeContainer> GetKeyframeContainer() const { return mKeyframes; }
    bool EnvelopeHasSetKeyframes() const { return !mKeyframes->IsEmpty(); }
    AutomationMode GetAutomationMode() const { return mMode; }
    /// Takes effect with the next pass, or when the render side is told.
    void SetAutomationMode(AutomationMode inMode);

    // One run: init, then an update for every block and the end of a pass where playback jumps, then commit and reset.
    void AutomationRenderInit(std::uint32_t inBlockSize, float inAutomatchTime, bool inLinearPointThinning,
                              bool inMinimumTimeIntervalThinning, std::uint32_t inMinimumTimeInterval,
                              std::int64_t inLength, std::uint32_t inSampleRate);
    /// Merges everything recorded into the envelope. Control side, after the last block.
    void CommitRecordedKeyframes(const std::int64_t& inStart, const std::int64_t& inEnd, std::uint32_t inSampleRate);
    void ResetAutomationState() { mState = kAutomationStateIsFree; }
    /// Merges the passes that ended with a jump. Control side, any time.
    void MergeEndedPasses();
    /// The envelope as it was when the pass began, for undo; null when that was asked before.
    std::unique_ptr<vtc::KeyframeSet> DetachPreviousKeyframes();

    // Render side
    void UpdateControl(const std::int64_t& inRenderPosition, const std::int64_t& inUIPosition);
    /// Writes the value that is heard, if the user has a hand in it.
    void Record(std::int64_t inPosition) const;
    /// Begins the next pass, too. What was recorded waits for MergeEndedPasses: true when there is any.
    bool EndPass();
    float Render_GetParameterValue() const { return mRender.value; }  ///< normalized
    /// Held against the envelope that it reads, or on its way back there.
    bool Render_IsOverridingRead() const {
        const std::uint32_t state = mState;
        return state == kAutomationStateIsOverridingRead || state == kAutomationStateIsAutomatching;
    }

private:
    friend class RenderParameters;

    /// One of the two copies of the value. Atomic, like the glide: the parameter may be copied while it plays.
    struct Control {
        std::atomic<float> value{0.0f};
        std::atomic<float> reference{0.0f};
        std::atomic<float> glideStart{0.0f};

        void Copy(const Control& inOther);
        bool IsUntouched() const { return value == reference; }
        /// Takes a value from the envelope, unless the user has set one since.
        void Follow(float inValue);
        void TakeAsReference() { reference = value.load(); }
        void StartGlide();
        void Glide(float inEnvelopeValue, float inWeight);
    };

    using RenderDataExchange = RenderSlot<vtc::KeyframeRenderData>::Exchange;

    /// Takes a new snapshot of the envelope for both sides. Only while the render side does not use the parameter.
    boost::intrusive_ptr<vtc::KeyframeRenderData> RefreshRenderData();
    /// Installs a snapshot that came by a message.
    void Render_SetKeyframeRenderData(RenderDataExchange& ioExchange);
    /// Begins anew in the state that mode and envelope ask for, unless the user's hand is in between.
    void Render_FollowMode();
    float GetValueInternal(std::int64_t inPosition) const { return mRenderData.Get()->GetValue(inPosition); }
    bool IsStateForWrite() const;
    bool IsWriteMode() const;
    bool CanBeWritten() const { return mAutomatable && !mFrozen && !mSafeDuringWrite; }
    bool IsLetGo() const { return mReleasedChange == mLastChange; }

    /// The state in which a pass begins, given the mode and the envelope.
    std::uint32_t GetFirstAutomationState(const vtc::KeyframeRenderData& inEnvelope) const;
    void CalculateAutomationStates(const vtc::KeyframeRenderData& inEnvelope);
    void EndHold(float inRenderEnvelope, float inUIEnvelope);
    void Glide(float inRenderEnvelope, float inUIEnvelope);
    void MeasureStep(std::int64_t inPosition);

    void MakeRoomForRecording();
    void UpdateReadOnly();
    // False when they change nothing
    bool MergeIntoEnvelope();
    bool ChangesAnything(const AutomationRecording::Pass& inPass) const;
    bool MergeTouch(const AutomationRecording::Touch& inTouch, std::int64_t inStep);

    std::atomic<bool> mAutomatable{false};
    std::atomic<bool> mExposed{true};
    std::atomic<bool> mStarted{false};  ///< a pass is running
    std::atomic<bool> mSafeDuringWrite{false};
    std::atomic<bool> mFrozen{false};
    std::atomic<bool> mEditing{false};

    // How a pass is recorded; set when it begins
    bool mLinearPointThinning = true;
    bool mMinimumTimeIntervalThinning = true;
    std::uint32_t mBlockSize = 0;
    std::uint32_t mSampleRate = 0;
    std::uint32_t mMinimumTimeInterval = 30;  ///< milliseconds

    // Render side. The device may ask for less than the longest block.
    std::uint32_t mStep = 0;  ///< samples between two updates
    std::int64_t mLastUpdate = 0;

    Control mRender;
    Control mUI;
    std::atomic<std::uint32_t> mState{kAutomationStateRead};
    std::atomic<AutomationMode> mMode{kAutomationMode_Read};
    std::atomic<float> mGlideLength{0.0f};  ///< samples of a glide back to the envelope
    std::atomic<float> mGlideLeft{0.0f};    ///< of the running one
    /// The changes by the user are counted, and the last one that he has let go of is noted. So a release can never end
    /// a touch that begins after it.
    std::atomic<std::uint32_t> mLastChange{0}, mReleasedChange{0};

    SafeDuringWriteSignal mSafeDuringWriteChanged;
    boost::intrusive_ptr<vtc::KeyframeContainer> mKeyframes;  ///< also keeps name, default value and read-only mark
    RenderSlot<vtc::KeyframeRenderData> mRenderData;
    boost::intrusive_ptr<vtc::KeyframeRenderData> mPreviousKeyframes;
    boost::intrusive_ptr<AudioParameterNormalizer> mNormalizer;
    std::atomic<AutomationRecording*> mRecording{nullptr};  ///< counted; null until something may be recorded
};

}  // namespace vtb
