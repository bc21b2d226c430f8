/// Keyframes of automated parameters, and their snapshot for the render side.
#pragma once

#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

namespace vtc {

template <class T>
struct KeyframeBase {  // order of members fixed
    T value{};
    std::int64_t position = 0;  // samples
    bool hold = false;          // the value stays until the next keyframe
    bool selected = false;
    bool operator<(const KeyframeBase& r) const { return position < r.position; }
};
using KeyframeSet = std::set<KeyframeBase<float>>;
using KeyframeList = std::vector<KeyframeBase<float>>;  // ordered by position, one keyframe each

/// The line through keyframes: straight, a step after a held one, or smooth. Constant outside them.
class KeyframeCurve {
public:
    KeyframeCurve(KeyframeList inKeyframes, bool inSmooth);  // at least one keyframe
    const KeyframeList& GetKeyframes() const { return mKeyframes; }
    float GetValue(std::int64_t inPosition) const;  // a binary search

private:
    void ComputeSlopes();
    float Interpolate(std::size_t inLeft, std::int64_t inPosition) const;

    KeyframeList mKeyframes;
    std::vector<double> mSlopes;  // per sample, at each keyframe; empty for straight lines
};

/// A snapshot of an envelope. It never follows later changes; only the default value is written, by the render side.
class KeyframeRenderData : public vidavad::utility::RefCountedObject {
public:
    KeyframeRenderData(float inDefaultValue, std::shared_ptr<const KeyframeSet> inKeyframes,
                       std::shared_ptr<const KeyframeCurve> inCurve);
    bool HasKeyframes() const { return mCurve != nullptr; }
    float GetValue(std::int64_t inPosition) const;  // the default value without keyframes
    float GetDefaultValue() const { return mDefaultValue; }
    void SetDefaultValue(float inValue) { mDefaultValue = inValue; }  // render side
    const std::shared_ptr<const KeyframeCurve>& GetCurve() const { return mCurve; }

private:
    std::atomic<float> mDefaultValue;
    std::shared_ptr<const KeyframeCurve> mCurve;
};

/// Keeps many envelopes, and is told of their changes without a connection to each.
class KeyframeOwner : public vidavad::utility::RefCountedObject {
public:
    virtual void OnEnvelopeChanged(std::uint32_t inIndex, bool inDefaultValueOnly) = 0;
};

/// An automation envelope.
///
/// Any thread may call it; its lock is never held while a signal is raised. IsEmpty and the default value are read
/// without it, by the render side too. Operations with inNotify raise the changed signal only when asked: who passes
/// false sends it later. The others raise it when they change something.
class KeyframeContainer : public vidavad::utility::RefCountedObject {
public:
    KeyframeContainer();
    KeyframeContainer(const KeyframeContainer&);  // everything but the connections
    KeyframeContainer& operator=(const KeyframeContainer&);
    ~KeyframeContainer() override;
    virtual bool GetFirstKeyframe(std::int64_t* outPosition, float* outValue) const;
    virtual bool GetLastKeyframe(std::int64_t* outPosition, float* outValue) const;
    virtual bool GetPrevKeyframe(std::int64_t inPosition, KeyframeBase<float>& outKeyframe) const;  // strictly before
    virtual bool GetNextKeyframe(std::int64_t inPosition, KeyframeBase<float>& outKeyframe) const;  // strictly after
    virtual bool RemoveKeyframe(KeyframeBase<float> inKeyframe) { return RemoveKeyframeAt(inKeyframe.position); }
    virtual bool RemoveKeyframeAt(std::int64_t);
    virtual void RemoveKeyframes(std::int64_t inFrom, std::int64_t inTo, bool inNotify);  // both ends too
    virtual void InsertKeyframe(std::int64_t inPosition, float inValue, bool inHold, bool inNotify);
    virtual void InsertKeyframe(KeyframeBase<float>&);
    virtual void InsertKeyframeAt(std::int64_t inPosition, bool inHold, bool inNotify);  // with the value found there
    virtual bool HasKeyframeAt(std::int64_t) const;
    virtual void OffsetKeyframes(float inValue, std::int64_t inFrom, std::int64_t inTo);  // stays within 0 to 1
    /// The keyframes of a stretch, with one at either end that keeps the line as it is.
    virtual void GetTrimmedKeyframes(std::int64_t inFrom, std::int64_t inTo, KeyframeSet& outKeyframes) const;
    virtual void ShiftKeyframes(std::int64_t inFrom, std::int64_t inBy);  // those at or after inFrom
    virtual float GetValue(std::int64_t) const;
    virtual bool GetValues(std::int64_t inFrom, std::int64_t inTo, float* outValues) const;  // false without keyframes

    bool IsEmpty() const { return mEmpty; }
    vidavad::UTF16String GetName() const;
    void SetName(const vidavad::UTF16String&);
    float GetDefaultValue() const { return mDefaultValue; }
    void SetDefaultValue(float);                         // signals a different value; NaN always differs
    void GetKeyframes(KeyframeSet& outKeyframes) const;  // replaces the set's contents
    void SetKeyframes(const KeyframeSet&, bool inNotify);
    /// Exchanges everything in [from, to) for other keyframes in one go. No signal.
    void ReplaceKeyframes(std::int64_t inFrom, std::int64_t inTo, KeyframeList inKeyframes);
    boost::intrusive_ptr<KeyframeRenderData> CreateRenderData() const;
    bool CanShowSplines() const;  // enough keyframes for a smooth line to differ from a straight one
    bool AreSplinesEnabled() const;
    void EnableSplines(bool);
    void SetSampleRange(std::int64_t inLeft, std::int64_t inWidth) {
        mSampleLeft = inLeft;
        mSampleWidth = inWidth;
    }
    std::int64_t GetSampleLeft() const { return mSampleLeft; }
    std::int64_t GetSampleWidth() const { return mSampleWidth; }
    void SendKeyframesChangedSignal(bool);
    boost::signals2::connection ConnectKeyframesChanged(
        boost::function<void(boost::intrusive_ptr<KeyframeContainer>, bool)>);
    boost::signals2::connection ConnectDefaultValueChanged(
        boost::function<void(boost::intrusive_ptr<KeyframeContainer>)>);

    /// Told before the signals are raised, with the index given here, and held meanwhile. Null: none.
    void SetOwner(KeyframeOwner* inOwner, std::uint32_t inIndex);

    bool mReadOnly = false;  // a mark for owners, who set and read it directly; the container refuses nothing

private:
    KeyframeList::iterator FindFrom(std::int64_t inPosition);  // first at or after
    KeyframeList::const_iterator FindFrom(std::int64_t inPosition) const;
    void InsertLocked(const KeyframeBase<float>&);
    std::shared_ptr<const KeyframeCurve> GetCurveLocked() const;
    template <class Function>
    void Change(bool inNotify, const Function& inChange);
    void ChangedLocked();
    void TellOwner(bool inDefaultValueOnly);

    mutable std::mutex mMutex;  // guards what follows, up to the signals
    KeyframeList mKeyframes;
    mutable std::shared_ptr<const KeyframeCurve> mCurve;  // of mKeyframes; made when it is first needed
    vidavad::UTF16String mName;
    bool mSplines = false;
    KeyframeOwner* mOwner = nullptr;
    std::uint32_t mIndexAtOwner = 0;

    std::atomic<std::int64_t> mSampleLeft{0}, mSampleWidth{0};
    std::atomic<bool> mEmpty{true};
    std::atomic<float> mDefaultValue{0.0f};
    vidavad::utility::LazySignal<void(boost::intrusive_ptr<KeyframeContainer>, bool)> mKeyframesChanged;
    vidavad::utility::LazySignal<void(boost::intrusive_ptr<KeyframeContainer>)> mDefaultValueChanged;
};

}  // namespace vtc
