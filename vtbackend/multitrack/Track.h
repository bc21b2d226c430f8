#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// What every lane of a multitrack document has: its place, its identity, and what the editor's track list shows of it.
///
/// Belongs to the thread that edits the document, and raises its signals there.
class Track : public virtual vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<Track>;
    using PlainSignal = boost::signals2::signal<void()>;
    using NameChangedSignal = boost::signals2::signal<void(Track*, const vidavad::UTF16String&)>;
    using VisibleStateChangedSignal = boost::signals2::signal<void(Track*)>;

    virtual std::int32_t GetMaxHeight() const;
    virtual bool IsHideable() const { return true; }

    /// The number that routes name the track by. The document gives it; -1 before, 0 names no track.
    std::int32_t GetID() const { return mID; }
    void SetID(std::int32_t inID) { mID = inID; }
    /// The place in the track's group, which alone sets it; -1 before it was in one. A removed track keeps its last.
    std::int32_t GetIndex() const { return mIndex; }
    void SetIndex(std::int32_t inIndex) { mIndex = inIndex; }

    vidavad::UTF16String GetName() const { return mName; }
    void SetName(const vidavad::UTF16String& inName);
    static std::int32_t GetDefaultTrackHeight() { return kDefaultHeight; }
    std::int32_t GetHeight() const { return mHeight; }
    void SetHeight(std::int32_t inHeight);  ///< at most GetMaxHeight
    double GetHue() const { return mHue; }  ///< -1: none chosen
    void SetHue(double inHue);
    bool GetVisible() const { return mVisible; }
    void SetVisible(bool inVisible, bool inNotify);
    bool GetMinimize() const { return mMinimize; }
    void SetMinimize(bool inMinimize);
    bool GetAutomationVisibilityState() const { return mAutomationVisibilityState; }
    void SetAutomationVisibilityState(bool inVisible) { mAutomationVisibilityState = inVisible; }

    NameChangedSignal& GetNameChangedSignal() { return mNameChanged; }
    PlainSignal& GetHeigthChangedSignal() { return mHeightChanged; }
    PlainSignal& GetHueChangedSignal() { return mHueChanged; }
    VisibleStateChangedSignal& GetVisibleStateChangedSignal() { return mVisibleStateChanged; }
    PlainSignal& GetMinimizeStateChangedSignal() { return mMinimizeStateChanged; }

protected:
    Track() = default;

private:
    static constexpr std::int32_t kDefaultHeight = 80;

    NameChangedSignal mNameChanged;
    PlainSignal mHeightChanged;
    PlainSignal mHueChanged;
    VisibleStateChangedSignal mVisibleStateChanged;
    PlainSignal mMinimizeStateChanged;
    std::int32_t mIndex = -1;
    std::int32_t mID = -1;
    std::int32_t mHeight = kDefaultHeight;
    double mHue = -1.0;
    vidavad::UTF16String mName;
    bool mVisible = true;
    bool mAutomationVisibilityState = false;
    bool mMinimize = false;
};

}  // namespace vtb
