#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

enum MarkerType : std::int32_t {
    kMarkerType_Unknown = 0,
    kMarkerType_Cue = 1,
    kMarkerType_Track = 2,  // of an audio disc: lies on its frames
    kMarkerType_Cart = 4,
    kMarkerType_Subclip = 8  // never part of a playlist
};

/// A named point or range of a document, in samples. Whoever holds it may change it, on the main thread; the others
/// hear of it through the callbacks that they registered.
class Marker : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<Marker>;
    /// The start before the change, or -1 when it stayed. A start can be -1 itself.
    using ChangedCallback = boost::function<void(Ptr, std::int64_t inOldStart)>;
    using ChangedCallbackPtr = boost::shared_ptr<ChangedCallback>;

    Marker(const vidavad::UTF16String& inName, MarkerType inType, std::int64_t inStart, std::int64_t inLength,
           const vidavad::UTF16String& inDescription);

    vidavad::UTF16String GetName() const { return mName; }
    vidavad::UTF16String GetDescription(bool inWithoutLineBreaks) const;
    std::int64_t GetStart() const { return mStart; }
    std::int64_t GetLength() const { return mLength; }
    MarkerType GetMarkerType() const { return mType; }
    bool IsPoint() const { return mLength < 1; }
    bool IsRange() const { return mLength > 0; }
    bool GetIsTimeChangeContinuing() const { return mIsTimeChangeContinuing; }  // somebody drags it

    // Equal values change nothing and tell nobody.
    void SetName(const vidavad::UTF16String& inName);
    void SetDescription(const vidavad::UTF16String& inDescription);
    void SetMarkerType(MarkerType inType);
    void SetStartAndLength(std::int64_t inStart, std::int64_t inLength, bool inIsContinuing);
    void SetContents(const Ptr& inOther);  // always tells
    Ptr Clone() const;                     // without the callbacks

    /// Brings a marker of a disc's track to the nearest frames; true when it moved.
    bool EnforceMarkerTypeRulesIfNeeded(std::int32_t inSampleRate);

    // Who registers one removes it when it lets the marker go. They run in the order of registration.
    void AddMarkerChangedCallback(const ChangedCallbackPtr& inCallback);
    void RemoveMarkerChangedCallback(const ChangedCallbackPtr& inCallback);

protected:
    void NotifyOfChange(std::int64_t inOldStart);

private:
    static constexpr std::int64_t kStartStayed = -1;

    template <class T>
    void SetIfNew(const T& inValue, T& outField);
    bool IsRegistered(const ChangedCallbackPtr& inCallback) const;

    std::int64_t mStart, mLength;
    MarkerType mType;
    vidavad::UTF16String mName, mDescription;
    bool mIsTimeChangeContinuing = false;
    std::vector<ChangedCallbackPtr> mCallbacks;
};

/// To the nearest of the 75 frames of each second of an audio disc, and never below 0; true when the position changed.
bool QuantizeToCompactDiscFrames(double inSampleRate, std::int64_t& ioPosition);

}  // namespace vtb
