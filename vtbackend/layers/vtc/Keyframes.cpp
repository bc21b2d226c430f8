/*
 * Keeps an envelope as a list ordered by position, and evaluates it through a curve that is made
 * on demand. Edits happen under mMutex and end in ChangedLocked, which drops the curve; the next
 * read that needs one has GetCurveLocked build it. A curve is never altered once made, so render
 * snapshots and copies share it without a lock. Owner and signals are told after the lock is
 * released, the owner first.
 */
#include "vtbackend/layers/vtc/Keyframes.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

namespace vtc {

// A given curve wins; the set counts only without one, and is then joined by straight lines.
KeyframeRenderData::KeyframeRenderData(float inDefaultValue, std::shared_ptr<const KeyframeSet> inKeyframes,
                                       std::shared_ptr<const KeyframeCurve> inCurve)
    : mDefaultValue(inDefaultValue), mCurve(std::move(inCurve)) {
    // An empty set must not become a curve, which reads its first keyframe without asking. No
    // curve means the default value.
    if (!mCurve && inKeyframes && !inKeyframes->empty())
        mCurve = std::make_shared<KeyframeCurve>(KeyframeList(inKeyframes->begin(), inKeyframes->end()), false);
}

float KeyframeRenderData::GetValue(std::int64_t inPosition) const {
    return mCurve ? mCurve->GetValue(inPosition) : mDefaultValue.load();
}

KeyframeContainer::KeyframeContainer() = default;
KeyframeContainer::~KeyframeContainer() = default;

// The base starts afresh, so that the copy does not take over the reference count.
KeyframeContainer::KeyframeContainer(const KeyframeContainer& inOther) : RefCountedObject() {
    *this = inOther;
}

KeyframeContainer& KeyframeContainer::operator=(const KeyframeContainer& inOther) {
    // Locking the same mutex twice would be undefined.
    if (this == &inOther) return *this;
    // Takes both locks without a deadlock, even when another thread assigns the other way round.
    // The owner and its index are not copied, and no signal is sent.
    std::scoped_lock lock(mMutex, inOther.mMutex);
    mKeyframes = inOther.mKeyframes;
    mCurve = inOther.mCurve;
    mName = inOther.mName;
    mSplines = inOther.mSplines;
    mSampleLeft = inOther.mSampleLeft.load();
    mSampleWidth = inOther.mSampleWidth.load();
    mEmpty = inOther.mEmpty.load();
    mDefaultValue = inOther.mDefaultValue.load();
    mReadOnly = inOther.mReadOnly;
    return *this;
}

// Keyframes compare by position alone, so the value of the one searched for does not matter.
KeyframeList::iterator KeyframeContainer::FindFrom(std::int64_t inPosition) {
    return std::lower_bound(mKeyframes.begin(), mKeyframes.end(), KeyframeBase<float>{0.0f, inPosition});
}

KeyframeList::const_iterator KeyframeContainer::FindFrom(std::int64_t inPosition) const {
    return std::lower_bound(mKeyframes.begin(), mKeyframes.end(), KeyframeBase<float>{0.0f, inPosition});
}

// Runs an edit under the lock and signals after it. The edit must not call a method that locks,
// such as GetValue, because the mutex is not recursive.
template <class Function>
void KeyframeContainer::Change(bool inNotify, const Function& inChange) {
    {
        std::lock_guard lock(mMutex);
        inChange();
        ChangedLocked();
    }
    if (inNotify) SendKeyframesChangedSignal(false);
}

// The caller holds mMutex, and has kept the order and one keyframe for each position.
void KeyframeContainer::ChangedLocked() {
    // Of damaged settings, or a script's mistake. The line beside it would go through every mix behind it.
    std::erase_if(mKeyframes, [](const auto& inKeyframe) { return !std::isfinite(inKeyframe.value); });
    // Lets go of the curve only here; snapshots that hold it keep the old line.
    mCurve.reset();
    // Comes after the erasing, which may have taken the last keyframe.
    mEmpty = mKeyframes.empty();
}

// The caller holds mMutex. Many edits in a row cost one curve, at the next read; without keyframes
// the result is null.
std::shared_ptr<const KeyframeCurve> KeyframeContainer::GetCurveLocked() const {
    if (!mCurve && !mKeyframes.empty()) mCurve = std::make_shared<KeyframeCurve>(mKeyframes, mSplines);
    return mCurve;
}

bool KeyframeContainer::GetFirstKeyframe(std::int64_t* outPosition, float* outValue) const {
    std::lock_guard lock(mMutex);
    if (mKeyframes.empty()) return false;
    if (outPosition) *outPosition = mKeyframes.front().position;
    if (outValue) *outValue = mKeyframes.front().value;
    return true;
}

bool KeyframeContainer::GetLastKeyframe(std::int64_t* outPosition, float* outValue) const {
    std::lock_guard lock(mMutex);
    if (mKeyframes.empty()) return false;
    if (outPosition) *outPosition = mKeyframes.back().position;
    if (outValue) *outValue = mKeyframes.back().value;
    return true;
}

// With keyframes at 10, 20 and 30, position 20 gives the one at 10, and 25 the one at 20. Past the
// last keyframe it gives the last.
bool KeyframeContainer::GetPrevKeyframe(std::int64_t inPosition, KeyframeBase<float>& outKeyframe) const {
    std::lock_guard lock(mMutex);
    const auto found = FindFrom(inPosition);
    if (found == mKeyframes.begin()) return false;
    outKeyframe = *std::prev(found);
    return true;
}

bool KeyframeContainer::GetNextKeyframe(std::int64_t inPosition, KeyframeBase<float>& outKeyframe) const {
    std::lock_guard lock(mMutex);
    auto found = FindFrom(inPosition);
    // A keyframe at the position itself is not the next one: of 10, 20 and 30, position 20 gives
    // 30.
    if (found != mKeyframes.end() && found->position == inPosition) ++found;
    if (found == mKeyframes.end()) return false;
    outKeyframe = *found;
    return true;
}

bool KeyframeContainer::RemoveKeyframeAt(std::int64_t inPosition) {
    {
        std::lock_guard lock(mMutex);
        const auto found = FindFrom(inPosition);
        if (found == mKeyframes.end() || found->position != inPosition) return false;
        mKeyframes.erase(found);
        ChangedLocked();
    }
    SendKeyframesChangedSignal(false);
    return true;
}

void KeyframeContainer::RemoveKeyframes(std::int64_t inFrom, std::int64_t inTo, bool inNotify) {
    // The end is included here but not in ReplaceKeyframes, so 10 to 20 becomes [10, 21). One more
    // than the largest position would overflow.
    ReplaceKeyframes(inFrom, inTo == std::numeric_limits<std::int64_t>::max() ? inTo : inTo + 1, {});
    if (inNotify) SendKeyframesChangedSignal(false);
}

// Builds the new list around the given keyframes and swaps it in. They must be ordered and lie
// within [inFrom, inTo), since nothing here sorts them.
void KeyframeContainer::ReplaceKeyframes(std::int64_t inFrom, std::int64_t inTo, KeyframeList inKeyframes) {
    std::lock_guard lock(mMutex);
    const auto first = FindFrom(inFrom);
    // With inTo before inFrom nothing is taken out. Otherwise, for 10, 20 and 30 and a range from
    // 30 to 10, the keyframes at 10 and 20 would be put in twice.
    const auto last = std::max(first, FindFrom(inTo));
    inKeyframes.insert(inKeyframes.begin(), mKeyframes.begin(), first);
    inKeyframes.insert(inKeyframes.end(), last, mKeyframes.end());
    mKeyframes.swap(inKeyframes);
    ChangedLocked();
}

// The caller holds mMutex. Keeps the list ordered; a keyframe at the same position is replaced
// whole, its hold and selection too.
void KeyframeContainer::InsertLocked(const KeyframeBase<float>& inKeyframe) {
    if (!std::isfinite(inKeyframe.value)) return;  // the one that stands there stays
    const auto found = FindFrom(inKeyframe.position);
    if (found != mKeyframes.end() && found->position == inKeyframe.position)
        *found = inKeyframe;
    else
        mKeyframes.insert(found, inKeyframe);
}

void KeyframeContainer::InsertKeyframe(std::int64_t inPosition, float inValue, bool inHold, bool inNotify) {
    Change(inNotify, [&] { InsertLocked({inValue, inPosition, inHold}); });
}

void KeyframeContainer::InsertKeyframe(KeyframeBase<float>& inKeyframe) {
    Change(true, [&] { InsertLocked(inKeyframe); });
}

void KeyframeContainer::InsertKeyframeAt(std::int64_t inPosition, bool inHold, bool inNotify) {
    // The value is read before the edit begins, because GetValue takes the lock itself.
    InsertKeyframe(inPosition, GetValue(inPosition), inHold, inNotify);
}

bool KeyframeContainer::HasKeyframeAt(std::int64_t inPosition) const {
    std::lock_guard lock(mMutex);
    const auto found = FindFrom(inPosition);
    return found != mKeyframes.end() && found->position == inPosition;
}

void KeyframeContainer::OffsetKeyframes(float inValue, std::int64_t inFrom, std::int64_t inTo) {
    // NaN would pass through the clamp, and ChangedLocked would then erase the whole stretch.
    if (!std::isfinite(inValue)) return;
    Change(true, [&] {
        // The keyframe at inTo stays. Clamping cannot be undone by the opposite offset: 0.9 raised
        // by 0.3 becomes 1.0, and lowered again 0.7.
        for (auto keyframe = FindFrom(inFrom); keyframe != mKeyframes.end() && keyframe->position < inTo; ++keyframe)
            keyframe->value = std::clamp(keyframe->value + inValue, 0.0f, 1.0f);
    });
}

void KeyframeContainer::GetTrimmedKeyframes(std::int64_t inFrom, std::int64_t inTo, KeyframeSet& outKeyframes) const {
    std::lock_guard lock(mMutex);
    outKeyframes.clear();
    const auto curve = GetCurveLocked();
    if (!curve || inTo < inFrom) return;
    for (auto keyframe = FindFrom(inFrom); keyframe != mKeyframes.end() && keyframe->position <= inTo; ++keyframe)
        outKeyframes.insert(outKeyframes.end(), *keyframe);
    // insert keeps a keyframe that already stands at an end
    const auto before = FindFrom(inFrom);
    // Within a held stretch the new first keyframe must hold too. With 0.2 held at 10 and 0.8 at
    // 30, a cut at 20 would otherwise climb from 0.2 instead of stepping at 30.
    const bool held = before != mKeyframes.begin() && std::prev(before)->hold;
    outKeyframes.insert({curve->GetValue(inFrom), inFrom, held});
    outKeyframes.insert({curve->GetValue(inTo), inTo});
}

void KeyframeContainer::ShiftKeyframes(std::int64_t inFrom, std::int64_t inBy) {
    Change(true, [&] {
        // A copy, since erasing and inserting invalidate iterators into the list.
        const KeyframeList moved(FindFrom(inFrom), mKeyframes.end());
        mKeyframes.erase(FindFrom(inFrom), mKeyframes.end());
        for (KeyframeBase<float> keyframe : moved) {
            keyframe.position += inBy;
            // A moved keyframe replaces one it lands on: with 10, 20 and 30, shifting those from
            // 20 on by -10 leaves 10 and 20, the former with the value that stood at 20.
            InsertLocked(keyframe);
        }
    });
}

float KeyframeContainer::GetValue(std::int64_t inPosition) const {
    std::lock_guard lock(mMutex);
    const auto curve = GetCurveLocked();
    return curve ? curve->GetValue(inPosition) : mDefaultValue.load();
}

bool KeyframeContainer::GetValues(std::int64_t inFrom, std::int64_t inTo, float* outValues) const {
    // Held beyond the lock, so a long stretch does not block other threads, and an edit meanwhile
    // does not change the line halfway. Without keyframes the default value fills outValues.
    std::shared_ptr<const KeyframeCurve> curve;
    {
        std::lock_guard lock(mMutex);
        curve = GetCurveLocked();
    }
    for (std::int64_t position = inFrom; position < inTo; ++position)
        *outValues++ = curve ? curve->GetValue(position) : mDefaultValue.load();
    return curve != nullptr;
}

vidavad::UTF16String KeyframeContainer::GetName() const {
    std::lock_guard lock(mMutex);
    return mName;
}

void KeyframeContainer::SetName(const vidavad::UTF16String& inName) {
    std::lock_guard lock(mMutex);
    mName = inName;
}

void KeyframeContainer::SetDefaultValue(float inValue) {
    // Comparing and storing are one step: when two threads set the same new value, only one of
    // them signals.
    if (mDefaultValue.exchange(inValue) == inValue) return;
    TellOwner(true);
    if (!mDefaultValueChanged.empty()) mDefaultValueChanged(this);
}

void KeyframeContainer::GetKeyframes(KeyframeSet& outKeyframes) const {
    std::lock_guard lock(mMutex);
    outKeyframes = KeyframeSet(mKeyframes.begin(), mKeyframes.end());
}

void KeyframeContainer::SetKeyframes(const KeyframeSet& inKeyframes, bool inNotify) {
    // The set is ordered with one keyframe for each position, just as the list must be.
    Change(inNotify, [&] { mKeyframes.assign(inKeyframes.begin(), inKeyframes.end()); });
}

boost::intrusive_ptr<KeyframeRenderData> KeyframeContainer::CreateRenderData() const {
    std::lock_guard lock(mMutex);
    // Shares the curve instead of copying the keyframes; a later edit makes a new one for the
    // container.
    return new KeyframeRenderData(mDefaultValue, nullptr, GetCurveLocked());
}

bool KeyframeContainer::CanShowSplines() const {
    std::lock_guard lock(mMutex);
    return mKeyframes.size() > 2;
}

bool KeyframeContainer::AreSplinesEnabled() const {
    std::lock_guard lock(mMutex);
    return mSplines;
}

void KeyframeContainer::EnableSplines(bool inEnable) {
    {
        std::lock_guard lock(mMutex);
        if (mSplines == inEnable) return;
        mSplines = inEnable;
        // The curve was built for the other kind of line, so it has to go although the keyframes
        // are the same.
        ChangedLocked();
    }
    SendKeyframesChangedSignal(false);
}

// The owner is not kept alive by this pointer, so it has to be cleared with null before the
// owner's memory goes.
void KeyframeContainer::SetOwner(KeyframeOwner* inOwner, std::uint32_t inIndex) {
    std::lock_guard lock(mMutex);
    mOwner = inOwner;
    mIndexAtOwner = inIndex;
}

void KeyframeContainer::TellOwner(bool inDefaultValueOnly) {
    boost::intrusive_ptr<KeyframeOwner> owner;
    std::uint32_t index = 0;
    {
        std::lock_guard lock(mMutex);
        // The reference is taken under the lock, so that SetOwner cannot exchange the owner in
        // between; false adopts it without counting twice. The call below comes after the lock,
        // and the owner may use the container in it.
        if (mOwner && mOwner->TryAddRef()) owner.reset(mOwner, false);
        index = mIndexAtOwner;
    }
    if (owner) owner->OnEnvelopeChanged(index, inDefaultValueOnly);
}

// Must be called without mMutex, which TellOwner takes.
void KeyframeContainer::SendKeyframesChangedSignal(bool inFlag) {
    TellOwner(false);
    if (!mKeyframesChanged.empty()) mKeyframesChanged(this, inFlag);
}

boost::signals2::connection KeyframeContainer::ConnectKeyframesChanged(
    boost::function<void(boost::intrusive_ptr<KeyframeContainer>, bool)> inSlot) {
    return mKeyframesChanged.connect(std::move(inSlot));
}

boost::signals2::connection KeyframeContainer::ConnectDefaultValueChanged(
    boost::function<void(boost::intrusive_ptr<KeyframeContainer>)> inSlot) {
    return mDefaultValueChanged.connect(std::move(inSlot));
}

}  // namespace vtc
