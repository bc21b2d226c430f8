#include "vtbackend/MixingEngine/automation/AudioParameter.h"

#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace vtb {

namespace {

constexpr std::uint32_t kSame = ~0u;
constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::min() / 2;

/// What a control does in one state, and where it goes from there.
struct StateRules {
    enum Motion {
        kStays,
        kJumpsToEnvelope,
        kBecomesReference,     // whatever is set is right
        kFollowsUntilTouched,  // the envelope; next: when the user sets it
        kIsHeld,               // next: when the user lets go
        kGlides,               // back to the envelope; next: when the user sets it again
        kBegins                // next: at once
    };
    Motion motion = kStays;
    std::uint32_t next = kSame;
    std::uint32_t afterGlide = kSame;
    std::uint32_t afterJump = kSame;  // of playback
    bool isUserSet = false;           // the user's value counts, not the envelope's
    bool isRecorded = false;
};

using Parameter = AudioParameter;

/// By state.
constexpr StateRules kRules[] = {
    /* Read */ {.motion = StateRules::kJumpsToEnvelope},
    /* IsFree */ {},
    /* WillLatch */
    {.motion = StateRules::kFollowsUntilTouched, .next = Parameter::kAutomationStateIsLatching, .isUserSet = true},
    /* IsLatching */ {.afterJump = Parameter::kAutomationStateWillLatch, .isUserSet = true, .isRecorded = true},
    /* ReadNoKeyframes */ {.motion = StateRules::kBecomesReference},
    /* WillTouch */
    {.motion = StateRules::kFollowsUntilTouched, .next = Parameter::kAutomationStateIsTouching, .isUserSet = true},
    /* IsTouching */
    {.motion = StateRules::kIsHeld,
     .next = Parameter::kAutomationStateIsAutomatchingTouch,
     .isUserSet = true,
     .isRecorded = true},
    /* WasTouching */
    {.motion = StateRules::kFollowsUntilTouched,
     .next = Parameter::kAutomationStateIsTouching,
     .afterJump = Parameter::kAutomationStateWillTouch},
    /* WillOverrideRead */
    {.motion = StateRules::kFollowsUntilTouched, .next = Parameter::kAutomationStateIsOverridingRead},
    /* IsOverridingRead */ {.motion = StateRules::kIsHeld, .next = Parameter::kAutomationStateIsAutomatching},
    /* IsAutomatching */
    {.motion = StateRules::kGlides,
     .next = Parameter::kAutomationStateIsOverridingRead,
     .afterGlide = Parameter::kAutomationStateWillOverrideRead},
    /* IsAutomatchingTouch */
    {.motion = StateRules::kGlides,
     .next = Parameter::kAutomationStateIsTouching,
     .afterGlide = Parameter::kAutomationStateWasTouching,
     .afterJump = Parameter::kAutomationStateWillTouch,
     .isUserSet = true,
     .isRecorded = true},
    /* WillWrite */ {.motion = StateRules::kBegins, .next = Parameter::kAutomationStateIsWriting, .isUserSet = true},
    /* IsWriting */ {.afterJump = Parameter::kAutomationStateWillTouch, .isUserSet = true, .isRecorded = true},
    /* IsOverridingReadUntilNextKeyframe */ {},
};

}  // namespace

void AudioParameter::Control::Copy(const Control& inOther) {
    value = inOther.value.load();
    reference = inOther.reference.load();
    glideStart = inOther.glideStart.load();
}

void AudioParameter::Control::Follow(float inValue) {
    float current = value;  // a zero may differ from the reference in its sign
    if (current == reference && value.compare_exchange_strong(current, inValue)) reference = inValue;
}

void AudioParameter::Control::StartGlide() {
    TakeAsReference();
    glideStart = reference.load();
}

void AudioParameter::Control::Glide(float inEnvelopeValue, float inWeight) {
    Follow((1.0f - inWeight) * inEnvelopeValue + inWeight * glideStart);
}

AudioParameter::AudioParameter() : mKeyframes(new vtc::KeyframeContainer) {
    RefreshRenderData();
}

AudioParameter::AudioParameter(const AudioParameter& inOther) : AudioParameter() {
    Copy(inOther);
    RefreshRenderData();
}

AudioParameter& AudioParameter::operator=(const AudioParameter& inOther) {
    if (this != &inOther) Copy(inOther);
    return *this;
}

AudioParameter::~AudioParameter() {
    if (AutomationRecording* recording = mRecording) recording->Release();
}

void AudioParameter::Copy(const AudioParameter& inOther) {
    mAutomatable = inOther.mAutomatable.load();
    mSafeDuringWrite = inOther.mSafeDuringWrite.load();
    mFrozen = inOther.mFrozen.load();
    mEditing = inOther.mEditing.load();
    mBlockSize = inOther.mBlockSize;
    mSampleRate = inOther.mSampleRate;
    mLinearPointThinning = inOther.mLinearPointThinning;
    mMinimumTimeIntervalThinning = inOther.mMinimumTimeIntervalThinning;
    mMinimumTimeInterval = inOther.mMinimumTimeInterval;
    mRender.Copy(inOther.mRender);
    mUI.Copy(inOther.mUI);
    mState = inOther.mState.load();
    mMode = inOther.mMode.load();
    mGlideLength = inOther.mGlideLength.load();
    mGlideLeft = inOther.mGlideLeft.load();
    mLastChange = inOther.mLastChange.load();
    mReleasedChange = inOther.mReleasedChange.load();
    mKeyframes = new vtc::KeyframeContainer(*inOther.mKeyframes);
    mNormalizer = inOther.mNormalizer;
}

boost::intrusive_ptr<vtc::KeyframeRenderData> AudioParameter::RefreshRenderData() {
    mRenderData.Install(mKeyframes->CreateRenderData());
    return mRenderData.GetLatest();
}

// ---- Values and flags

float AudioParameter::GetParameterValue() const {
    const bool isDefault = !IsStateForWrite() && mKeyframes->IsEmpty();
    const float value = isDefault ? mKeyframes->GetDefaultValue() : mRender.value.load();
    return mNormalizer ? mNormalizer->GetOriginalValue(value) : value;
}

void AudioParameter::SetParameterValue(float inValue) {
    const float value = mNormalizer ? mNormalizer->GetNormalizedValue(inValue) : inValue;
    if (!std::isfinite(value)) return;  // of damaged settings; it would go through every mix behind it
    const bool isWritten = mStarted && IsWriteMode() && CanBeWritten();
    const bool isRecorded = isWritten && (IsStateForWrite() || mState == kAutomationStateWasTouching);
    if (isWritten && (value != mRender.value || value != mUI.value)) MakeRoomForRecording();
    ++mLastChange;  // before the value, which the render side may take at once
    mUI.value = value;
    mRender.value = value;
    // What is being recorded becomes keyframes, and the default is what the pass started from.
    if (!isRecorded) mKeyframes->SetDefaultValue(value);
}

void AudioParameter::SetNormalizer(boost::intrusive_ptr<AudioParameterNormalizer> inNormalizer) {
    mNormalizer = std::move(inNormalizer);
}

void AudioParameter::SetFreeze(bool inFrozen) {
    mFrozen = inFrozen;
    UpdateReadOnly();
}

void AudioParameter::SetSafeDuringWrite(bool inSafe) {
    mSafeDuringWrite = inSafe;
    UpdateReadOnly();
    mSafeDuringWriteChanged(this, inSafe);
}

void AudioParameter::UpdateReadOnly() {
    const bool readOnly = mFrozen || mSafeDuringWrite;
    if (mKeyframes->mReadOnly == readOnly) return;
    mKeyframes->mReadOnly = readOnly;
    mKeyframes->SendKeyframesChangedSignal(false);
}

boost::signals2::connection AudioParameter::ConnectSafeDuringWriteChanged(
    const SafeDuringWriteSignal::slot_type& inSlot) {
    return mSafeDuringWriteChanged.connect(inSlot);
}

void AudioParameter::SetAutomationMode(AutomationMode inMode) {
    mMode = inMode;
    if (mStarted && inMode == kAutomationMode_Write && CanBeWritten()) MakeRoomForRecording();
}

bool AudioParameter::IsStateForWrite() const {
    return kRules[mState].isUserSet;
}

bool AudioParameter::IsWriteMode() const {
    const AutomationMode mode = mMode;
    return mode == kAutomationMode_Write || mode == kAutomationMode_Latch || mode == kAutomationMode_Touch;
}

// ---- One pass

void AudioParameter::AutomationRenderInit(std::uint32_t inBlockSize, float inAutomatchTime, bool inLinearPointThinning,
                                          bool inMinimumTimeIntervalThinning, std::uint32_t inMinimumTimeInterval,
                                          std::int64_t, std::uint32_t inSampleRate) {
    VIDAVAD_INPUT_CONTRACT(inBlockSize != 0);
    MergeEndedPasses();

    mPreviousKeyframes = RefreshRenderData();
    mBlockSize = inBlockSize;
    mSampleRate = inSampleRate;
    mLinearPointThinning = inLinearPointThinning;
    mMinimumTimeIntervalThinning = inMinimumTimeIntervalThinning;
    mMinimumTimeInterval = inMinimumTimeInterval;
    mGlideLength = static_cast<float>(inSampleRate) * inAutomatchTime;
    mStep = 0;
    mLastUpdate = kNever;
    mStarted = true;

    CalculateAutomationStates(*mRenderData.GetLatest());
    if (AutomationRecording* recording = mRecording) recording->Reset();
    // In the other modes there is nothing to record until the user changes the control.
    if (mMode == kAutomationMode_Write && CanBeWritten()) MakeRoomForRecording();
}

void AudioParameter::MakeRoomForRecording() {
    if (!mRecording.load()) {
        boost::intrusive_ptr<AutomationRecording> made(new AutomationRecording);
        AutomationRecording* none = nullptr;
        if (mRecording.compare_exchange_strong(none, made.get())) made.detach();
    }
    mRecording.load()->EnsureRoom();
}

void AudioParameter::ContinueRecordingOf(const AudioParameter& inOther) {
    boost::intrusive_ptr<AutomationRecording> recording(inOther.mRecording.load());
    if (AutomationRecording* old = mRecording.exchange(recording.detach())) old->Release();
    mPreviousKeyframes = inOther.mPreviousKeyframes;
    mStarted = inOther.mStarted.load();
}

std::uint32_t AudioParameter::GetFirstAutomationState(const vtc::KeyframeRenderData& inEnvelope) const {
    const AutomationMode mode = mMode;
    if (mode == kAutomationMode_Touch) return kAutomationStateWillTouch;
    if (IsWriteMode() && !mSafeDuringWrite)
        return mode == kAutomationMode_Write ? kAutomationStateWillWrite : kAutomationStateWillLatch;
    if (!inEnvelope.HasKeyframes()) return kAutomationStateReadNoKeyframes;
    return mode == kAutomationMode_Off ? kAutomationStateIsFree : kAutomationStateWillOverrideRead;
}

void AudioParameter::CalculateAutomationStates(const vtc::KeyframeRenderData& inEnvelope) {
    if (mMode > kAutomationMode_Touch) return;
    const std::uint32_t state = GetFirstAutomationState(inEnvelope);
    if (state != kAutomationStateIsFree) {
        mUI.value = mRender.value.load();
        mUI.TakeAsReference();
        mRender.TakeAsReference();
    }
    mState = state;
}

void AudioParameter::Render_SetKeyframeRenderData(RenderDataExchange& ioExchange) {
    if (ioExchange.Run()) Render_FollowMode();  // else another run has begun since, perhaps just now
}

// What changes while the user holds the control, or while a finished touch waits to be merged, must not begin the pass
// anew. Nor need it where nothing has begun: a value that the user has just set would be overlooked.
void AudioParameter::Render_FollowMode() {
    const AutomationMode mode = mMode;
    const std::uint32_t state = mState;
    if (mode == kAutomationMode_Write && state == kAutomationStateIsWriting) return;
    if (mode == kAutomationMode_Latch && state == kAutomationStateIsLatching) return;
    if (mode == kAutomationMode_Touch && (state == kAutomationStateIsTouching || state == kAutomationStateWasTouching ||
                                          state == kAutomationStateIsAutomatchingTouch))
        return;
    const vtc::KeyframeRenderData& envelope = *mRenderData.Get();
    if (state != GetFirstAutomationState(envelope)) CalculateAutomationStates(envelope);
}

void AudioParameter::UpdateControl(const std::int64_t& inRenderPosition, const std::int64_t& inUIPosition) {
    if (mMode == kAutomationMode_Off) return;
    const float renderEnvelope = GetValueInternal(inRenderPosition);
    if (!mStarted) {
        mUI.value = renderEnvelope;
        mRender.value = renderEnvelope;
        return;
    }
    const bool hasKeyframes = mRenderData.Get()->HasKeyframes();
    if (mState == kAutomationStateReadNoKeyframes && hasKeyframes)
        mState = kAutomationStateWillOverrideRead;
    else if (mState == kAutomationStateWillOverrideRead && !hasKeyframes)
        mState = kAutomationStateReadNoKeyframes;

    MeasureStep(inUIPosition);
    const StateRules& rules = kRules[mState];
    const float uiEnvelope = GetValueInternal(inUIPosition);
    // The user sets both copies. One of them may already have had that value, so either tells.
    const bool touched = !mRender.IsUntouched() || !mUI.IsUntouched();
    switch (rules.motion) {
        case StateRules::kStays:
            break;
        case StateRules::kJumpsToEnvelope:
            mRender.value = renderEnvelope;
            mUI.value = uiEnvelope;
            break;
        case StateRules::kBecomesReference:
            mRender.TakeAsReference();
            mUI.TakeAsReference();
            break;
        case StateRules::kFollowsUntilTouched:
            if (touched) {
                mState = rules.next;
            } else {
                mRender.Follow(renderEnvelope);
                mUI.Follow(uiEnvelope);
            }
            break;
        case StateRules::kIsHeld:
            if (IsLetGo()) EndHold(renderEnvelope, uiEnvelope);
            break;
        case StateRules::kGlides:
            if (touched)
                mState = rules.next;
            else
                Glide(renderEnvelope, uiEnvelope);
            break;
        case StateRules::kBegins:
            mState = rules.next;
            break;
    }
}

// Where playback jumps, and where a block moves a control twice, the step before counts.
void AudioParameter::MeasureStep(std::int64_t inPosition) {
    const std::int64_t passed = std::abs(inPosition - mLastUpdate);
    if (passed > 0 && passed <= mBlockSize) mStep = static_cast<std::uint32_t>(passed);
    mLastUpdate = inPosition;
}

// Both values glide back to the envelope, or return at once.
void AudioParameter::EndHold(float inRenderEnvelope, float inUIEnvelope) {
    const std::uint32_t glide = kRules[mState].next;
    mRender.StartGlide();
    mUI.StartGlide();
    if (!IsLetGo()) return;  // the user has set it again just now
    mGlideLeft = mGlideLength.load();
    if (mGlideLeft > 0.0f) {
        mState = glide;
    } else {
        mRender.Follow(inRenderEnvelope);
        mUI.Follow(inUIEnvelope);
        mState = kRules[glide].afterGlide;
    }
}

void AudioParameter::Glide(float inRenderEnvelope, float inUIEnvelope) {
    mGlideLeft = std::max(mGlideLeft - static_cast<float>(mStep), 0.0f);
    const float weight = mGlideLeft / mGlideLength;
    mRender.Glide(inRenderEnvelope, weight);
    mUI.Glide(inUIEnvelope, weight);
    if (mGlideLeft == 0.0f) mState = kRules[mState].afterGlide;
}

// A touch that began while the parameter could be written is kept, whatever the mode is when the pass ends.
void AudioParameter::Record(std::int64_t inPosition) const {
    AutomationRecording* recording = mRecording;
    if (!recording) return;
    if (!kRules[mState].isRecorded || !IsWriteMode() || !CanBeWritten())
        recording->EndTouch(inPosition);
    else if (mState == kAutomationStateIsAutomatchingTouch && mGlideLeft < mGlideLength)
        recording->AddGlide(mGlideLeft / mGlideLength, inPosition);
    else
        recording->AddValue(mUI.value, inPosition);
}

bool AudioParameter::EndPass() {
    AutomationRecording* recording = mRecording;
    const bool recorded = recording && recording->EndPass(mStep);
    const std::uint32_t state = mState;
    if (kRules[state].afterJump == kSame) return recorded;
    AutomationMode write = kAutomationMode_Write;
    mMode.compare_exchange_strong(write, kAutomationMode_Touch);
    // Only a value that is still held, or was set since the last block, begins a touch in the next pass.
    if (state == kAutomationStateIsLatching || (state == kAutomationStateIsWriting && IsLetGo()))
        mRender.TakeAsReference();
    mUI.value = mRender.value.load();
    mUI.TakeAsReference();
    mState = kRules[state].afterJump;
    return recorded;
}

}  // namespace vtb
