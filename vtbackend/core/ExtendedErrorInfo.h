/// What went wrong, or nearly, while a format plug-in read or wrote a file. A plain value.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

class ExtendedErrorInfo {
public:
    static constexpr std::int32_t kFlag_Error = 1;  // an error without code or text

    ExtendedErrorInfo() = default;
    ExtendedErrorInfo(std::int32_t inCode, vidavad::UTF16String inText);
    void Clear();

    /// Warnings and cancellation are no errors.
    bool HasError() const;
    std::int32_t GetErrorCode() const { return mErrorCode; }
    void SetErrorCode(std::int32_t inCode) { mErrorCode = inCode; }
    const vidavad::UTF16String& GetErrorText() const { return mErrorText; }
    void SetErrorText(const vidavad::UTF16String& inText) { mErrorText = inText; }
    std::int32_t GetFlags() const { return mFlags; }
    void SetFlags(std::int32_t inFlags) { mFlags = inFlags; }
    const vidavad::utility::Guid& GetHandlerID() const { return mHandlerID; }
    void SetHandlerID(const vidavad::utility::Guid& inID) { mHandlerID = inID; }
    void SetWasCancelled() { mWasCancelled = true; }  // only Clear takes it back
    bool WasCancelled() const { return mWasCancelled; }

    /// One warning at most is the link-media warning: a later one takes its place, and the earlier stays as an ordinary
    /// one.
    void AddWarning(const vidavad::UTF16String& inText, bool inIsLinkMediaWarning);
    void ClearWarnings();
    void ClearLinkMediaWarning();
    bool GetHasLinkMediaWarning() const { return mHasLinkMediaWarning; }
    std::size_t GetWarningCount() const { return mWarnings.size(); }
    vidavad::UTF16String GetWarningText(std::size_t inIndex) const;  // empty beyond the last

private:
    std::int32_t mErrorCode = 0;
    vidavad::UTF16String mErrorText;
    std::vector<vidavad::UTF16String> mWarnings;
    bool mHasLinkMediaWarning = false;
    std::int32_t mLinkMediaWarningIndex = -1;
    vidavad::utility::Guid mHandlerID;  // the plug-in that reported
    std::int32_t mFlags = 0;
    bool mWasCancelled = false;
};

}  // namespace vtb
