/*
 * Holds the data of a marker and tells its listeners about changes. Setters store the new values
 * first and call NotifyOfChange last, so a listener reads the new state from the marker and gets
 * the old start as an argument. Markers of disc tracks also have their start and length rounded by
 * QuantizeToCompactDiscFrames, which keeps no state and can be used without a marker.
 */
#include "vtbackend/Markers/Marker.h"

#include <algorithm>
#include <cmath>

namespace vtb {

Marker::Marker(const vidavad::UTF16String& inName, MarkerType inType, std::int64_t inStart, std::int64_t inLength,
               const vidavad::UTF16String& inDescription)
    : mStart(inStart), mLength(inLength), mType(inType), mName(inName), mDescription(inDescription) {}

vidavad::UTF16String Marker::GetDescription(bool inWithoutLineBreaks) const {
    vidavad::UTF16String text = mDescription;
    if (inWithoutLineBreaks) std::erase_if(text, [](char16_t inUnit) { return inUnit == u'\n' || inUnit == u'\r'; });
    return text;
}

// Name, description and type go this way. The start is reported as unchanged, and
// mIsTimeChangeContinuing keeps what the last time change left there.
template <class T>
void Marker::SetIfNew(const T& inValue, T& outField) {
    if (outField == inValue) return;
    outField = inValue;
    NotifyOfChange(kStartStayed);
}

void Marker::SetName(const vidavad::UTF16String& inName) {
    SetIfNew(inName, mName);
}

void Marker::SetDescription(const vidavad::UTF16String& inDescription) {
    SetIfNew(inDescription, mDescription);
}

void Marker::SetMarkerType(MarkerType inType) {
    SetIfNew(inType, mType);
}

void Marker::SetStartAndLength(std::int64_t inStart, std::int64_t inLength, bool inIsContinuing) {
    if (mStart == inStart && mLength == inLength) return;
    // Moving from 100 to 250 reports 100; changing only the length reports -1.
    const std::int64_t oldStart = mStart == inStart ? kStartStayed : mStart;
    mStart = inStart;
    mLength = inLength;
    mIsTimeChangeContinuing = inIsContinuing;
    NotifyOfChange(oldStart);
}

void Marker::SetContents(const Ptr& inOther) {
    const std::int64_t oldStart = mStart == inOther->mStart ? kStartStayed : mStart;
    mStart = inOther->mStart;
    mLength = inOther->mLength;
    mType = inOther->mType;
    mName = inOther->mName;
    mDescription = inOther->mDescription;
    mIsTimeChangeContinuing = false;
    // One call after all fields are stored, so no listener sees a mixture of old and new contents.
    NotifyOfChange(oldStart);
}

Marker::Ptr Marker::Clone() const {
    return new Marker(mName, mType, mStart, mLength, mDescription);
}

bool Marker::EnforceMarkerTypeRulesIfNeeded(std::int32_t inSampleRate) {
    if (mType != kMarkerType_Track) return false;
    const std::int64_t oldStart = mStart;
    // Both roundings are done before anybody is told, and the length is rounded even if the start
    // has already moved.
    const bool hasMoved = QuantizeToCompactDiscFrames(inSampleRate, mStart);
    const bool hasGrown = QuantizeToCompactDiscFrames(inSampleRate, mLength);
    if (hasMoved || hasGrown) NotifyOfChange(hasMoved ? oldStart : kStartStayed);
    return hasMoved || hasGrown;
}

void Marker::AddMarkerChangedCallback(const ChangedCallbackPtr& inCallback) {
    // An owner can also end a callback by emptying its function; such entries are swept out here.
    // The pointers themselves must not be null.
    std::erase_if(mCallbacks, [](const ChangedCallbackPtr& inOld) { return inOld->empty(); });
    mCallbacks.push_back(inCallback);
}

// Removes one entry, so a callback that was added twice must be removed twice. An unknown one is
// ignored.
void Marker::RemoveMarkerChangedCallback(const ChangedCallbackPtr& inCallback) {
    const auto found = std::find(mCallbacks.begin(), mCallbacks.end(), inCallback);
    if (found != mCallbacks.end()) mCallbacks.erase(found);
}

bool Marker::IsRegistered(const ChangedCallbackPtr& inCallback) const {
    return std::find(mCallbacks.begin(), mCallbacks.end(), inCallback) != mCallbacks.end();
}

/// A listener may delete the marker, or let go of it, in answer to its change.
void Marker::NotifyOfChange(std::int64_t inOldStart) {
    if (mCallbacks.empty()) return;  // perhaps nobody holds it yet
    // Keeps the marker alive until the loop is over, even if a listener drops the last other
    // reference.
    const Ptr held = this;
    // Listeners may add or remove callbacks meanwhile, which would invalidate iterators into
    // mCallbacks. One removed during the loop is no longer called, because the live list is asked
    // each time; one added hears only of the next change.
    const std::vector<ChangedCallbackPtr> callbacks = mCallbacks;
    for (const ChangedCallbackPtr& callback : callbacks) {
        if (!callback->empty() && IsRegistered(callback)) (*callback)(held, inOldStart);
    }
}

bool QuantizeToCompactDiscFrames(double inSampleRate, std::int64_t& ioPosition) {
    const double frame = inSampleRate / 75.0;
    // Written this way round, the test also catches a rate that is not a number. The position then
    // stays as it is.
    if (!(frame > 0)) return false;
    const double position = static_cast<double>(ioPosition);
    // At 44100 a frame has 588 samples: 1000 gives floor(1294.5 / 588) = 2 and so 1176. The last
    // 0.5 makes the cast below round instead of cutting off, which matters when frames are not
    // whole: at 32000, frame 1 begins at 426.67 and becomes 427.
    const double nearest = std::floor((position + 0.5 + frame * 0.5) / frame) * frame + 0.5;
    const std::int64_t old = ioPosition;
    ioPosition = std::max<std::int64_t>(0, static_cast<std::int64_t>(nearest));
    return ioPosition != old;
}

}  // namespace vtb
