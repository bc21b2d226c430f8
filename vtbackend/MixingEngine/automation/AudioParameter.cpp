#include "vtbackend/MixingEngine/automation/AudioParameter.h"

#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>

namespace vtb {

void AudioParameter::Control::Copy(const Control& inOther) {
    value = inOther.value.load();
    reference = inOther.reference.load();
    state = inOther.state.load();
    blockCount = inOther.blockCount.load();
    remaining = inOther.remaining.load();
    step = inOther.step.load();
    weight = inOther.weight.load();
    start = inOther.start.load();
}

void AudioParameter::Control::Follow(float inValue) {
    float current = value;  // a zero may differ from the reference in its sign
    if (current == reference && value.compare_exchange_strong(current, inValue)) reference = inValue;
}

void AudioParameter::Control::StartGlide() {
    TakeAsReference();
    start = reference.load();
    weight = 1.0f;
    step = 1.0f / blockCount;
    remaining = blockCount.load();
}

bool AudioParameter::Control::Glide(float inEnvelopeValue) {
    weight = std::max(weight - step, 0.0f);  // the last step is rarely a whole one
    Follow((1.0f - weight) * inEnvelopeValue + weight * start);
    remaining -= 1.0f;
    return remaining > 0.0f;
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

AudioParameter::~AudioParameter() = default;

void AudioParameter::Copy(const AudioParameter& inOther) {
    mAutomatable = inOther.mAutomatable.load();
    mStarted = inOther.mStarted.load();
    mSafeDuringWrite = inOther.mSafeDuringWrite.load();
    mFrozen = inOther.mFrozen.load();
    mEditing = inOther.mEditing.load();
    mJumped = inOther.mJumped.load();
    mBlockSize = inOther.mBlockSize;
    mSampleRate = inOther.mSampleRate;
    mAutomatchTime = inOther.mAutomatchTime;
    mLinearPointThinning = inOther.mLinearPointThinning;
    mMinimumTimeIntervalThinning = inOther.mMinimumTimeIntervalThinning;
    mMinimumTimeInterval = inOther.mMinimumTimeInterval;
    mRender.Copy(inOther.mRender);
    mUI.Copy(inOther.mUI);
    mReleased = inOther.mReleased.load();
    mMode = inOther.mMode.load();
    mUIOverride = inOther.mUIOverride.load();
    mKeyframes = new vtc::KeyframeContainer(*inOther.mKeyframes);
    mNormalizer = inOther.mNormalizer ? inOther.mNormalizer->Clone() : nullptr;
}

boost::intrusive_ptr<vtc::KeyframeRenderData> AudioParameter::RefreshRenderData() {
    mRenderData.Install(mKeyframes->CreateRenderData());
    return mRenderData.GetLatest();
}

// ---- Values and flags

float AudioParameter::GetParameterValue() const {
    const bool isDefault = !mUIOverride && mKeyframes->IsEmpty();
    const float value = isDefault ? mKeyframes->GetDefaultValue() : mRender.value.load();
    return mNormalizer ? mNormalizer->GetOriginalValue(value) : value;
}

void AudioParameter::SetParameterValue(float inValue) {
    const float value = mNormalizer ? mNormalizer->GetNormalizedValue(inValue) : inValue;
    if (std::isnan(value)) return;  // of damaged settings; it would go through every mix behind it
    const bool isRecorded = mRecording.IsStarted() && IsWriteMode() && CanBeWritten() &&
                            (mUIOverride || mUI.state == kAutomationStateWasTouching);
    mRecording.EnsureRoom();
    mUI.value = value;
    mRender.value = value;  // last: it is the one that the render side looks at first
    // What is being recorded becomes keyframes, and the default is what the pass started from.
    if (!isRecorded) mKeyframes->SetDefaultValue(value);
}

void AudioParameter::ControlReleased() {
    mRecording.EnsureRoom();
    mReleased = 1;
}

vidavad::UTF16String AudioParameter::GetName() const {
    return mKeyframes->GetName();
}
void AudioParameter::SetName(const vidavad::UTF16String& inName) {
    mKeyframes->SetName(inName);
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

bool AudioParameter::EnvelopeHasSetKeyframes() const {
    return !mKeyframes->IsEmpty();
}

void AudioParameter::SetAutomationMode(AutomationMode inMode) {
    mMode = inMode;
    // A mode chosen while playing takes effect there, so there must be room to record.
    if (mStarted && IsWriteMode() && CanBeWritten() && !mRecording.IsStarted()) mRecording.Start(GetGlideBlocks());
}

bool AudioParameter::IsWriteMode() const {
    const AutomationMode mode = mMode;
    return mode == kAutomationMode_Write || mode == kAutomationMode_Latch || mode == kAutomationMode_Touch;
}

bool AudioParameter::CanBeWritten() const {
    return mAutomatable && !mFrozen && !mSafeDuringWrite;
}

// ---- One pass

void AudioParameter::AutomationRenderInit(std::uint32_t inBlockSize, float inAutomatchTime, bool inLinearPointThinning,
                                          bool inMinimumTimeIntervalThinning, std::uint32_t inMinimumTimeInterval,
                                          std::int64_t, std::uint32_t inSampleRate) {
    VIDAVAD_INPUT_CONTRACT(inBlockSize != 0);
    MergeEndedPasses();

    mPreviousKeyframes = RefreshRenderData();
    mJumped = false;
    mReleased = 0;
    mBlockSize = inBlockSize;
    mSampleRate = inSampleRate;
    mAutomatchTime = inAutomatchTime;
    mLinearPointThinning = inLinearPointThinning;
    mMinimumTimeIntervalThinning = inMinimumTimeIntervalThinning;
    mMinimumTimeInterval = inMinimumTimeInterval;
    mRender.blockCount = mUI.blockCount =
        static_cast<float>(inSampleRate) * inAutomatchTime / static_cast<float>(inBlockSize);
    mStarted = true;

    CalculateAutomationStates(*mRenderData.GetLatest());
    if (mAutomatable && IsWriteMode() && !mSafeDuringWrite)
        mRecording.Start(GetGlideBlocks());
    else
        mRecording.Release();
}

std::size_t AudioParameter::GetGlideBlocks() const {
    return static_cast<std::size_t>(std::clamp(std::ceil(mUI.blockCount.load()), 0.0f, 1e6f));
}

void AudioParameter::ResetAutomationState() {
    SetAutomationStates(kAutomationStateIsFree);
}

void AudioParameter::SetAutomationStates(std::uint32_t inState) {
    mRender.state = inState;
    SetAutomationStateForUI(inState);
}

// In these states the user's value counts, not the envelope's.
void AudioParameter::SetAutomationStateForUI(std::uint32_t inState) {
    constexpr std::uint32_t kUserSetStates = 1u << kAutomationStateWillLatch | 1u << kAutomationStateIsLatching |
                                             1u << kAutomationStateWillTouch | 1u << kAutomationStateIsTouching |
                                             1u << kAutomationStateIsAutomatchingTouch |
                                             1u << kAutomationStateWillWrite | 1u << kAutomationStateIsWriting;
    mUI.state = inState;
    mUIOverride = (kUserSetStates >> inState & 1) != 0;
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
    SetAutomationStates(state);
}

// A snapshot that arrives while the user holds the control, or while a finished touch waits to be merged, must not
// begin the pass anew. Nor need it where nothing has begun: a value that the user has just set would be overlooked.
void AudioParameter::Render_SetKeyframeRenderData(RenderDataExchange& ioExchange) {
    if (!ioExchange.Run()) return;  // another run has begun since, perhaps just now
    const AutomationMode mode = mMode;
    const std::uint32_t state = mRender.state;
    if (mode == kAutomationMode_Write) return;
    if (mode == kAutomationMode_Latch && state == kAutomationStateIsLatching) return;
    if (mode == kAutomationMode_Touch && (state == kAutomationStateIsTouching || state == kAutomationStateWasTouching ||
                                          state == kAutomationStateIsAutomatchingTouch))
        return;
    const vtc::KeyframeRenderData& envelope = *ioExchange.GetNew();
    const std::uint32_t first = GetFirstAutomationState(envelope);
    if (state != first || mUI.state != first) CalculateAutomationStates(envelope);
}

void AudioParameter::UpdateControl(const std::int64_t& inRenderPosition, const std::int64_t& inUIPosition) {
    if (mMode == kAutomationMode_Off) return;
    const std::int64_t uiPosition = std::max<std::int64_t>(inUIPosition, 0);
    const float envelopeValue = GetValueInternal(inRenderPosition);
    if (!mStarted) {
        mUI.value = envelopeValue;
        mRender.value = envelopeValue;
        return;
    }
    const bool hasKeyframes = mRenderData.Get()->HasKeyframes();
    if (mRender.state == kAutomationStateReadNoKeyframes && hasKeyframes)
        SetAutomationStates(kAutomationStateWillOverrideRead);
    else if (mRender.state == kAutomationStateWillOverrideRead && !hasKeyframes)
        mRender.state = kAutomationStateReadNoKeyframes;

    // The user sets both copies. One of them may already have had that value, so either tells.
    const bool touched = !mRender.IsUntouched() || !mUI.IsUntouched();
    UpdateControlForUI(uiPosition, touched);
    UpdateControlForRender(envelopeValue, uiPosition, touched);
    const std::uint32_t uiState = mUI.state;
    if (uiState == kAutomationStateIsLatching || uiState == kAutomationStateIsTouching ||
        uiState == kAutomationStateIsWriting)
        mRecording.AddToWriteCache(mUI.value, uiPosition);
    mJumped = false;
}

// A change of state at which a touch begins or ends.
void AudioParameter::SetTouchStateForUI(std::uint32_t inState, std::int64_t inPosition) {
    SetAutomationStateForUI(inState);
    mRecording.AddToTouchPattern(inPosition);
}

void AudioParameter::GlideTouchForUI(float inEnvelopeValue, std::int64_t inPosition) {
    const bool goesOn = mUI.Glide(inEnvelopeValue);
    mRecording.AddToWriteCache(mUI.value, inPosition);
    if (!goesOn) SetTouchStateForUI(kAutomationStateWasTouching, inPosition);
}

// States that the user's release ends are left to the render side.
void AudioParameter::UpdateControlForUI(std::int64_t inPosition, bool inTouched) {
    const float envelopeValue = GetValueInternal(inPosition);
    switch (mUI.state) {
        case kAutomationStateRead:
            mUI.value = envelopeValue;
            break;
        case kAutomationStateReadNoKeyframes:
            mUI.TakeAsReference();
            break;
        case kAutomationStateWillLatch:
            if (inTouched)
                SetTouchStateForUI(kAutomationStateIsLatching, inPosition);
            else
                mUI.Follow(envelopeValue);
            break;
        case kAutomationStateWillTouch:
        case kAutomationStateWasTouching:
            if (inTouched)
                SetTouchStateForUI(kAutomationStateIsTouching, inPosition);
            else
                mUI.Follow(envelopeValue);
            break;
        case kAutomationStateWillOverrideRead:
            if (inTouched)
                SetAutomationStateForUI(kAutomationStateIsOverridingRead);
            else
                mUI.Follow(envelopeValue);
            break;
        case kAutomationStateIsAutomatching:
            if (inTouched)
                SetAutomationStateForUI(kAutomationStateIsOverridingRead);
            else if (!mUI.Glide(envelopeValue))
                SetAutomationStateForUI(kAutomationStateWillOverrideRead);
            break;
        case kAutomationStateIsAutomatchingTouch:
            if (inTouched)
                SetAutomationStateForUI(kAutomationStateIsTouching);
            else
                GlideTouchForUI(envelopeValue, inPosition);
            break;
        case kAutomationStateWillWrite:
            SetTouchStateForUI(kAutomationStateIsWriting, inPosition);
            break;
        default:
            break;
    }
}

void AudioParameter::UpdateControlForRender(float inEnvelopeValue, std::int64_t inUIPosition, bool inTouched) {
    const auto followUnlessTouched = [&](std::uint32_t inTouchedState) {
        if (inTouched)
            mRender.state = inTouchedState;
        else
            mRender.Follow(inEnvelopeValue);
    };
    // A release belongs to the value set before it, and is dropped only when there is none.
    const auto dropRelease = [&] {
        if (mReleased.exchange(0) != 0 && (inTouched || !mRender.IsUntouched())) mReleased = 1;
    };
    switch (mRender.state) {
        case kAutomationStateRead:
            mRender.value = inEnvelopeValue;
            break;
        case kAutomationStateWillLatch:
            followUnlessTouched(kAutomationStateIsLatching);
            break;
        case kAutomationStateReadNoKeyframes:
            mRender.TakeAsReference();
            break;
        case kAutomationStateWillTouch:
        case kAutomationStateWasTouching:
            dropRelease();
            followUnlessTouched(kAutomationStateIsTouching);
            break;
        case kAutomationStateWillOverrideRead:
            dropRelease();
            followUnlessTouched(kAutomationStateIsOverridingRead);
            break;
        case kAutomationStateIsTouching:
            if (mJumped) mRecording.AddToTouchPattern(inUIPosition);  // held into a new pass
            [[fallthrough]];
        case kAutomationStateIsOverridingRead:
            if (mReleased.exchange(0) != 0) EndHold(inEnvelopeValue, inUIPosition);
            break;
        case kAutomationStateIsAutomatching:
            if (inTouched)
                mRender.state = kAutomationStateIsOverridingRead;
            else if (!mRender.Glide(inEnvelopeValue))
                mRender.state = kAutomationStateWillOverrideRead;
            break;
        case kAutomationStateIsAutomatchingTouch:
            if (inTouched)
                mRender.state = kAutomationStateIsTouching;
            else if (!mRender.Glide(inEnvelopeValue))
                mRender.state = kAutomationStateWasTouching;
            break;
        case kAutomationStateWillWrite:
            mRender.state = kAutomationStateIsWriting;
            break;
        default:
            break;
    }
}

// The user has let go: both values glide back to the envelope, or return at once.
void AudioParameter::EndHold(float inEnvelopeValue, std::int64_t inUIPosition) {
    const bool wasTouching = mRender.state == kAutomationStateIsTouching;
    if (mRender.blockCount > 0.0f) {
        const std::uint32_t glide = wasTouching ? kAutomationStateIsAutomatchingTouch : kAutomationStateIsAutomatching;
        mRender.StartGlide();
        mUI.StartGlide();
        SetAutomationStates(glide);
        if (wasTouching) mRecording.AddToWriteCache(mUI.value, inUIPosition);
        return;
    }
    mRender.TakeAsReference();
    mRender.Follow(inEnvelopeValue);
    if (wasTouching) mRecording.AddToTouchPattern(inUIPosition);
    mUI.TakeAsReference();
    mUI.Follow(GetValueInternal(inUIPosition));
    SetAutomationStates(wasTouching ? kAutomationStateWasTouching : kAutomationStateWillOverrideRead);
}

bool AudioParameter::IsRecordedState() const {
    const std::uint32_t state = mRender.state;
    return state == kAutomationStateIsLatching || state == kAutomationStateIsTouching ||
           state == kAutomationStateWasTouching || state == kAutomationStateIsAutomatchingTouch ||
           state == kAutomationStateIsWriting;
}

bool AudioParameter::PositionJumped(const std::int64_t&, const std::int64_t&, std::uint32_t) {
    bool recorded = false;
    if (mStarted && IsWriteMode() && CanBeWritten() && IsRecordedState())
        recorded = mRecording.EndPass(mRender.value);
    else
        mRecording.DropPass();

    mStarted = true;
    mJumped = true;
    AutomationMode write = kAutomationMode_Write;
    mMode.compare_exchange_strong(write, kAutomationMode_Touch);

    switch (mRender.state) {
        case kAutomationStateIsLatching:
            mRender.state = kAutomationStateWillLatch;
            mRender.TakeAsReference();
            break;
        case kAutomationStateWasTouching:
        case kAutomationStateIsAutomatchingTouch:
            mRender.state = kAutomationStateWillTouch;  // a value set since the last block still begins a touch
            break;
        case kAutomationStateIsWriting:
            mRender.state = kAutomationStateWillTouch;
            // A control moved in the write pass and not released since is still held.
            if (mReleased.exchange(0) != 0) mRender.TakeAsReference();
            break;
        default:
            return recorded;
    }
    mUI.value = mRender.value.load();
    mUI.TakeAsReference();
    SetAutomationStateForUI(mRender.state);
    return recorded;
}

}  // namespace vtb
