/// Keyframes of automated parameters, and their snapshot for the render side.
#pragma once

#include "vidavad/RefCounting.h"
#include "vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
#include <memory>
#include <set>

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

class KeyframeRenderData : public vidavad::utility::RefCountedObject {
public:
    KeyframeRenderData(float inDefaultValue, std::shared_ptr<const KeyframeSet> inKeyframes,
                       std::shared_ptr<const void> inCurve);
    bool HasKeyframes() const;                      // keyframe set or curve present
    float GetValue(std::int64_t inPosition) const;  // the default value without keyframes
    float GetDefaultValue() const;
    void SetDefaultValue(float);  // render side
};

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
    virtual bool RemoveKeyframe(KeyframeBase<float>);
    virtual bool RemoveKeyframeAt(std::int64_t);
    virtual void RemoveKeyframes(std::int64_t inFrom, std::int64_t inTo, bool inNotify);  // [from, to)
    virtual void InsertKeyframe(std::int64_t inPosition, float inValue, bool inHold, bool inNotify);
    virtual void InsertKeyframe(KeyframeBase<float>&);
    virtual void InsertKeyframeAt(std::int64_t inPosition, bool inHold, bool inNotify);  // with the value found there
    virtual bool HasKeyframeAt(std::int64_t) const;
    virtual void OffsetKeyframes(float inValue, std::int64_t inFrom, std::int64_t inTo);
    virtual void GetTrimmedKeyframes(std::int64_t inFrom, std::int64_t inTo, KeyframeSet& outKeyframes) const;
    virtual void ShiftKeyframes(std::int64_t inFrom, std::int64_t inBy);  // those at or after inFrom
    virtual float GetValue(std::int64_t) const;
    virtual bool GetValues(std::int64_t inFrom, std::int64_t inTo, float* outValues) const;

    bool IsEmpty() const;
    vidavad::UTF16String GetName() const;
    void SetName(const vidavad::UTF16String&);
    float GetDefaultValue() const;
    void SetDefaultValue(float);
    void GetKeyframes(KeyframeSet& outKeyframes) const;  // replaces the set's contents
    void SetKeyframes(const KeyframeSet&, bool inNotify);
    boost::intrusive_ptr<KeyframeRenderData> CreateRenderData() const;
    bool CanShowSplines() const;
    bool AreSplinesEnabled() const;
    void EnableSplines(bool);
    void SetSampleRange(std::int64_t inLeft, std::int64_t inWidth);
    std::int64_t GetSampleLeft() const;
    std::int64_t GetSampleWidth() const;
    void SendKeyframesChangedSignal(bool);
    boost::signals2::connection ConnectKeyframesChanged(
        boost::function<void(boost::intrusive_ptr<KeyframeContainer>, bool)>);
    boost::signals2::connection ConnectDefaultValueChanged(
        boost::function<void(boost::intrusive_ptr<KeyframeContainer>)>);

    bool mReadOnly = false;  // set and read directly (, , )
};

}  // namespace vtc
