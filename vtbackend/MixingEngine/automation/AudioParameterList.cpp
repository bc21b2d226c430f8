/*
 * Holds the automation parameters of one component by index and keeps an ascending list of those
 * whose envelopes hold keyframes. Each envelope has the list as its owner, so a change comes back
 * through OnEnvelopeChanged, which brings the index list up to date before it tells the
 * ParameterOwner and the signal. On the render side FollowPass notices that a pass is over and
 * ends it in the parameters. What they recorded is then merged on the control side, taken there by
 * a message that was allocated beforehand, or on the spot if there is no queue.
 */
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

#include "vtbackend/MixingEngine/automation/AutomationPass.h"

#include <algorithm>

namespace vtb {

/// Takes the end of an automation pass from the render side to the control side.
class AudioParameterList::MergeRecordingsMessage : public zedevirav::RealtimeMessage {
public:
    /// Set when the message is sent off: one that waits in the list must not keep the list alive.
    void SetList(Ptr inList) { mList = std::move(inList); }
    // Needs SetList first, for mList is used without a check. The reference in mList keeps the
    // list alive until the merge is done, even if the component has dropped it meanwhile.
    Result ExecuteOnControlThread() override {
        mList->PrepareMergeMessage();  // first, for playback may jump again while this one merges
        mList->MergeEndedPasses();
        return kFinished;
    }

private:
    Ptr mList;
};

AudioParameterList::AudioParameterList() = default;

// A deep copy of the parameters. The owner, the message queue, the signal's connections, the merge
// message and the count of ended passes are not taken over but begin empty.
AudioParameterList::AudioParameterList(const AudioParameterList& inOther)
    : KeyframeOwner(), mMode(inOther.mMode.load()), mInitialized(true), mExposed(inOther.mExposed) {
    mParameters.reserve(inOther.mParameters.size());
    for (const AudioParameter::Ptr& parameter : inOther.mParameters)
        mParameters.emplace_back(new AudioParameter(*parameter));
    SetEnvelopeOwner(this);
    // Copied envelopes may already hold keyframes, and none of them reported that to this list, so
    // the index list is built from scratch.
    BuildAutomatedParameters();
}

AudioParameterList::~AudioParameterList() {
    SetEnvelopeOwner(nullptr);  // envelopes may live on
    // The slot is a raw pointer that owns the reference detached in PrepareMergeMessage, so that
    // reference must be given back by hand.
    if (MergeRecordingsMessage* message = mMergeMessage.exchange(nullptr)) message->Release();
}

AudioParameterList::Ptr AudioParameterList::Create(const std::vector<Description>& inParameters) {
    const Ptr list(new AudioParameterList);
    list->Init(static_cast<std::uint32_t>(inParameters.size()));
    for (std::size_t i = 0; i < inParameters.size(); ++i) {
        AudioParameter& parameter = *list->mParameters[i];
        parameter.SetName(inParameters[i].name);
        // Set before the value, which is given in the parameter's own unit and so belongs with its
        // normalizer.
        parameter.SetNormalizer(inParameters[i].normalizer);
        parameter.SetAutomatable(inParameters[i].isAutomatable);
        parameter.SetParameterValue(inParameters[i].value);
    }
    return list;
}

AudioParameterList::Ptr AudioParameterList::CloneWithCount(std::uint32_t inKept, std::uint32_t inCount) const {
    const Ptr clone(new AudioParameterList);
    clone->Init(inCount);
    for (std::uint32_t i = 0; i < inCount; ++i) {
        AudioParameter& parameter = *clone->mParameters[i];
        // Copies only what exists in both lists. With 5 parameters here, inKept 8 and inCount 6,
        // indexes 0 to 4 are copied and index 5 is new; with inKept 3 and inCount 4, only index 3
        // is new.
        if (i < std::min(inKept, GetNumParams())) {
            parameter.Copy(*mParameters[i]);
            parameter.ContinueRecordingOf(*mParameters[i]);
        } else if (mMode != kAutomationMode_Off) {
            parameter.SetAutomationMode(mMode);
        }
    }
    // Init has already done this, but it is repeated after the copying so that the container each
    // parameter now has reports to the clone under the right index.
    clone->SetEnvelopeOwner(clone.get());
    clone->mMode = mMode.load();
    // Without the count, the clone's first FollowPass would take passes that ended long ago for a
    // new end and cut off the recording that is meant to go on.
    clone->mEndedPasses = mEndedPasses.load();
    clone->BuildAutomatedParameters();
    return clone;
}

bool AudioParameterList::Init(std::uint32_t inCount) {
    mInitialized = false;
    // Containers given out by GetKeyframeContainer can outlive their parameters. They must stop
    // reporting before the parameters go, or they would send indexes that no longer mean them.
    SetEnvelopeOwner(nullptr);
    mParameters.clear();
    mParameters.reserve(inCount);  // without memory to grow, the new parameter would be nobody's
    for (std::uint32_t i = 0; i < inCount; ++i) mParameters.emplace_back(new AudioParameter);
    UpdateExposedParameters();
    SetEnvelopeOwner(this);
    mInitialized = true;
    return true;
}

// ---- Index lists and signals

void AudioParameterList::SetEnvelopeOwner(vtc::KeyframeOwner* inOwner) const {
    // The position in mParameters becomes the index that the envelope reports to
    // OnEnvelopeChanged; a null owner ends the reports.
    for (std::uint32_t i = 0; i < mParameters.size(); ++i) mParameters[i]->GetKeyframeContainer()->SetOwner(inOwner, i);
}

void AudioParameterList::OnEnvelopeChanged(std::uint32_t inIndex, bool inDefaultValueOnly) {
    // Comes first so that listeners who ask for the automated parameters see the new state. The
    // lock is free again by the time they are called, so they may call GetAutomatedParamIndex,
    // which takes it too.
    UpdateAutomatedParameter(inIndex);
    // Loads the pointer once, so that a SetOwner(nullptr) between the test and the call cannot
    // turn it into a null call.
    if (ParameterOwner* owner = mOwner) owner->OnParameterChanged(inIndex, inDefaultValueOnly);
    mKeyframesChanged(static_cast<int>(inIndex), inDefaultValueOnly);
}

// Only this parameter can have come or gone, so the others need no look: values change a thousand times a second.
void AudioParameterList::UpdateAutomatedParameter(std::uint32_t inIndex) {
    const std::lock_guard lock(mAutomatedLock);
    // Gives both the entry, if there is one, and the place to insert it. With {1, 4, 7} and index
    // 5 it points at 7, so a first keyframe makes the list {1, 4, 5, 7}.
    const auto place = std::lower_bound(mAutomated.begin(), mAutomated.end(), inIndex);
    const bool isListed = place != mAutomated.end() && *place == inIndex;
    if (mParameters[inIndex]->EnvelopeHasSetKeyframes() == isListed) return;
    if (isListed)
        mAutomated.erase(place);
    else
        mAutomated.insert(place, inIndex);
    mAutomatedCount = static_cast<std::uint32_t>(mAutomated.size());
}

// Walks the parameters by index, which gives the ascending order that the binary search in
// UpdateAutomatedParameter relies on.
void AudioParameterList::BuildAutomatedParameters() {
    const std::lock_guard lock(mAutomatedLock);
    mAutomated.clear();
    for (std::uint32_t i = 0; i < mParameters.size(); ++i)
        if (mParameters[i]->EnvelopeHasSetKeyframes()) mAutomated.push_back(i);
    mAutomatedCount = static_cast<std::uint32_t>(mAutomated.size());
}

// Here inIndex is a place in the list of automated parameters: with {1, 4, 7}, 2 gives 7. The
// count is read separately, so an entry may have gone by the time it is asked for, and then this
// throws.
std::uint32_t AudioParameterList::GetAutomatedParamIndex(std::uint32_t inIndex) const {
    const std::lock_guard lock(mAutomatedLock);
    return mAutomated.at(inIndex);
}

void AudioParameterList::UpdateExposedParameters() {
    mExposed.clear();
    for (std::uint32_t i = 0; i < mParameters.size(); ++i)
        if (mParameters[i]->IsExposed()) mExposed.push_back(i);
}

boost::signals2::connection AudioParameterList::ConnectKeyframesChanged(
    const KeyframesChangedSignal::slot_type& inSlot) {
    return mKeyframesChanged.connect(inSlot);
}

// Asks the envelopes themselves and not the index list, so it needs no lock.
bool AudioParameterList::HasAutomatedParameters() const {
    return std::any_of(mParameters.begin(), mParameters.end(),
                       [](const auto& parameter) { return parameter->EnvelopeHasSetKeyframes(); });
}

bool AudioParameterList::IsAutomated(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() && mParameters[inIndex]->EnvelopeHasSetKeyframes();
}

// ---- One parameter

AudioParameter::Ptr AudioParameterList::GetSharedAudioParameter(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() ? mParameters[inIndex] : nullptr;
}

boost::intrusive_ptr<vtc::KeyframeContainer> AudioParameterList::GetKeyframeContainer(std::uint32_t inIndex) const {
    // An empty list gives null for every index; otherwise an index past the end throws.
    return mParameters.empty() ? nullptr : mParameters.at(inIndex)->GetKeyframeContainer();
}

vidavad::UTF16String AudioParameterList::GetParameterName(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() ? mParameters[inIndex]->GetName() : vidavad::UTF16String();
}

void AudioParameterList::SetParameterName(std::uint32_t inIndex, const vidavad::UTF16String& inName) {
    if (inIndex < mParameters.size()) mParameters[inIndex]->SetName(inName);
}

float AudioParameterList::GetParameterValue(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() ? mParameters[inIndex]->GetParameterValue() : 0.0f;
}

void AudioParameterList::SetParameterValue(std::uint32_t inIndex, float inValue) {
    if (inIndex >= mParameters.size()) return;
    const vtc::KeyframeContainer& keyframes = *mParameters[inIndex]->GetKeyframeContainer();
    // Read before the value is set, since the comparison below shows whether the envelope has
    // already reported a change.
    const float defaultValue = keyframes.GetDefaultValue();
    mParameters[inIndex]->SetParameterValue(inValue);
    // A new default takes the value to the render side. With the old one it must be told too: automation that no longer
    // plays may have left it elsewhere.
    if (keyframes.GetDefaultValue() == defaultValue) OnEnvelopeChanged(inIndex, true);
}

void AudioParameterList::SetParameterNormalizer(std::uint32_t inIndex,
                                                boost::intrusive_ptr<AudioParameterNormalizer> inNormalizer) {
    mParameters.at(inIndex)->SetNormalizer(std::move(inNormalizer));
}

void AudioParameterList::SetAutomation(std::uint32_t inIndex, bool inAutomatable) {
    if (inIndex < mParameters.size()) mParameters[inIndex]->SetAutomatable(inAutomatable);
}

bool AudioParameterList::EnvelopeHasSetKeyframes(std::uint32_t inIndex) const {
    return mParameters.at(inIndex)->EnvelopeHasSetKeyframes();
}

void AudioParameterList::SetFreezeOnAllParams(bool inFrozen) {
    for (const AudioParameter::Ptr& parameter : mParameters)
        if (parameter->IsAutomatable()) parameter->SetFreeze(inFrozen);
}

bool AudioParameterList::GetSafeDuringWrite(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() && mParameters[inIndex]->GetSafeDuringWrite();
}

void AudioParameterList::SetSafeDuringWrite(bool inSafe, std::uint32_t inIndex) {
    if (inIndex < mParameters.size()) mParameters[inIndex]->SetSafeDuringWrite(inSafe);
}

void AudioParameterList::SetSafeDuringWriteOnAllParams(bool inSafe) {
    for (const AudioParameter::Ptr& parameter : mParameters)
        if (parameter->IsAutomatable()) parameter->SetSafeDuringWrite(inSafe);
}

// True as well when the list is empty or no parameter is automatable.
bool AudioParameterList::IsSafeDuringWriteOnAllParams() const {
    return std::all_of(mParameters.begin(), mParameters.end(), [](const auto& parameter) {
        return !parameter->IsAutomatable() || parameter->GetSafeDuringWrite();
    });
}

void AudioParameterList::SetAutomationMode(AutomationMode inMode, std::uint32_t inIndex) {
    // Tested before the range, because 9999 is a marker and not an index. Setting a single
    // parameter leaves mMode alone, which CloneWithCount gives to new parameters.
    if (inIndex == kAllParameters) {
        for (const AudioParameter::Ptr& parameter : mParameters) parameter->SetAutomationMode(inMode);
        mMode = inMode;
    } else if (inIndex < mParameters.size()) {
        mParameters[inIndex]->SetAutomationMode(inMode);
    }
    BuildAutomatedParameters();
    if (ParameterOwner* owner = mOwner) owner->OnAutomationModeChanged();
}

AutomationMode AudioParameterList::GetAutomationMode(std::uint32_t inIndex) const {
    return mParameters.at(inIndex)->GetAutomationMode();
}

// ---- One pass

void AudioParameterList::AutomationRenderInit(std::uint32_t inBlockSize, float inAutomatchTime,
                                              bool inLinearPointThinning, bool inMinimumTimeIntervalThinning,
                                              std::uint32_t inMinimumTimeInterval, std::int64_t inLength,
                                              std::uint32_t inSampleRate) {
    // A block size of zero leaves the parameters, the index list and the merge message as they
    // were.
    if (inBlockSize == 0) return;
    for (const AudioParameter::Ptr& parameter : mParameters)
        parameter->AutomationRenderInit(inBlockSize, inAutomatchTime, inLinearPointThinning,
                                        inMinimumTimeIntervalThinning, inMinimumTimeInterval, inLength, inSampleRate);
    BuildAutomatedParameters();
    // Allocates here so that EndPass on the render side finds a message ready and need not create
    // one.
    PrepareMergeMessage();
}

void AudioParameterList::CommitRecordedKeyframes(std::int64_t inStart, std::int64_t inEnd, std::uint32_t inSampleRate) {
    for (const AudioParameter::Ptr& parameter : mParameters)
        parameter->CommitRecordedKeyframes(inStart, inEnd, inSampleRate);
}

void AudioParameterList::ResetAutomationState() {
    for (const AudioParameter::Ptr& parameter : mParameters) parameter->ResetAutomationState();
}

void AudioParameterList::AutomationControlReleased() {
    for (const AudioParameter::Ptr& parameter : mParameters) parameter->ControlReleased();
}

void AudioParameterList::UpdateControl(std::uint32_t inIndex, std::int64_t inRenderPosition,
                                       std::int64_t inUIPosition) {
    mParameters.at(inIndex)->UpdateControl(inRenderPosition, inUIPosition);
}

bool AudioParameterList::FollowPass(const AutomationPass& inPass) {
    const std::uint32_t ended = inPass.GetEndedCount();
    // Looks for any difference, not for a higher number. If the count went from 4 to 6 since the
    // last call, the parameters end their pass once and 6 is remembered.
    if (mEndedPasses != ended) {
        mEndedPasses = ended;
        EndPass();
    }
    return inPass.IsHeard();
}

void AudioParameterList::EndPass() {
    bool recorded = false;
    // The |= has every automatable parameter end its pass; a short-circuiting || would skip the
    // rest after the first one that had recorded.
    for (const AudioParameter::Ptr& parameter : mParameters)
        if (parameter->IsAutomatable()) recorded |= parameter->EndPass();
    if (!recorded) return;
    if (!mMessageQueue) return MergeEndedPasses();
    // Without a message one is on its way already, or the stop will merge.
    if (MergeRecordingsMessage* message = mMergeMessage.exchange(nullptr)) {
        message->SetList(this);
        // The false adopts the reference that the slot owned. Adding another would leave the count
        // one too high, and the message would never be freed.
        mMessageQueue->Enqueue(boost::intrusive_ptr<zedevirav::RealtimeMessage>(message, false));
    }
}

void AudioParameterList::PrepareMergeMessage() {
    if (mMergeMessage.load()) return;
    boost::intrusive_ptr<MergeRecordingsMessage> message(new MergeRecordingsMessage);
    MergeRecordingsMessage* none = nullptr;
    // If another thread has filled the slot since the test above, the exchange fails and the new
    // message is freed by its pointer. On success detach leaves the reference to the slot.
    if (mMergeMessage.compare_exchange_strong(none, message.get())) message.detach();
}

void AudioParameterList::MergeEndedPasses() {
    // Merges every pass that has ended so far, so one message is enough for several jumps, and
    // EndPass need not send another while one travels.
    for (const AudioParameter::Ptr& parameter : mParameters) parameter->MergeEndedPasses();
}

void AudioParameterList::SetMessageQueue(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue) {
    // EndPass reads this plain pointer on the render side, so it must not be exchanged while the
    // list is playing.
    mMessageQueue = std::move(inQueue);
}

}  // namespace vtb
