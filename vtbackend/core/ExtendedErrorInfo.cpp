/*
 * Keeps the error, the cancellation and the warnings of one operation. The link-media warning lies
 * in the common list and is marked by its index, so whatever changes the list must keep that index
 * right.
 */
#include "vtbackend/core/ExtendedErrorInfo.h"

#include <utility>

namespace vtb {

ExtendedErrorInfo::ExtendedErrorInfo(std::int32_t inCode, vidavad::UTF16String inText)
    : mErrorCode(inCode), mErrorText(std::move(inText)) {}

void ExtendedErrorInfo::Clear() {
    *this = ExtendedErrorInfo();
}

bool ExtendedErrorInfo::HasError() const {
    return mErrorCode != 0 || !mErrorText.empty() || (mFlags & kFlag_Error) != 0;
}

void ExtendedErrorInfo::AddWarning(const vidavad::UTF16String& inText, bool inIsLinkMediaWarning) {
    mWarnings.push_back(inText);
    if (!inIsLinkMediaWarning) return;
    mHasLinkMediaWarning = true;
    // Taken after the append, so it points at the new entry.
    mLinkMediaWarningIndex = static_cast<std::int32_t>(mWarnings.size()) - 1;
}

void ExtendedErrorInfo::ClearWarnings() {
    mWarnings.clear();
    mHasLinkMediaWarning = false;
    mLinkMediaWarningIndex = -1;
}

void ExtendedErrorInfo::ClearLinkMediaWarning() {
    if (!mHasLinkMediaWarning) return;
    // The index is still valid: warnings are only appended until one of the clearing methods
    // resets it.
    mWarnings.erase(mWarnings.begin() + mLinkMediaWarningIndex);
    mHasLinkMediaWarning = false;
    mLinkMediaWarningIndex = -1;
}

vidavad::UTF16String ExtendedErrorInfo::GetWarningText(std::size_t inIndex) const {
    return inIndex < mWarnings.size() ? mWarnings[inIndex] : vidavad::UTF16String();
}

}  // namespace vtb
