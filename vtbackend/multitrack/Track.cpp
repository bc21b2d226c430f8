#include "vtbackend/multitrack/Track.h"

#include <algorithm>
#include <limits>

namespace vtb {

std::int32_t Track::GetMaxHeight() const {
    return std::numeric_limits<std::int32_t>::max();
}

void Track::SetName(const vidavad::UTF16String& inName) {
    if (inName == mName) return;
    mName = inName;
    const auto name = mName;  // a slot may set another one
    mNameChanged(this, name);
}

void Track::SetHeight(std::int32_t inHeight) {
    const std::int32_t height = std::min(inHeight, GetMaxHeight());
    if (height == mHeight) return;
    mHeight = height;
    mHeightChanged();
}

void Track::SetHue(double inHue) {
    if (inHue == mHue) return;
    mHue = inHue;
    mHueChanged();
}

void Track::SetVisible(bool inVisible, bool inNotify) {
    if (inVisible == mVisible) return;
    mVisible = inVisible;
    if (inNotify) mVisibleStateChanged(this);
}

void Track::SetMinimize(bool inMinimize) {
    if (inMinimize == mMinimize) return;
    mMinimize = inMinimize;
    mMinimizeStateChanged();
}

}  // namespace vtb
