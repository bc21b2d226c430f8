/// Collects what a plug-in reports during one command.
#pragma once

#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroInterfaceValues.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/plugin/ferro.h"

#include <map>

namespace vtb {

class FerroErrorHandler final : public ferro::FerroErrorInterface {
public:
    const ExtendedErrorInfo& GetRecord() const { return mRecord; }

    void SetErrorText(const char16_t* inText) override { mRecord.SetErrorText(TextOrEmpty(inText)); }
    const char16_t* GetErrorText() override { return mRecord.GetErrorText().c_str(); }
    bool HasError() override { return !mRecord.GetErrorText().empty(); }
    void AddWarning(const char16_t* inText) override;
    const char16_t* GetWarning(std::int32_t inIndex) override;
    std::uint64_t GetWarningCount() override { return mRecord.GetWarningCount(); }
    void ClearWarnings() override;

private:
    ExtendedErrorInfo mRecord;
    std::map<std::int32_t, vidavad::UTF16String> mReturnedWarnings;  // the plug-in points into them until a change
};

/// The host's side of one command.
template <class Interface>
class FerroHandler : public Interface {
public:
    ferro::FerroErrorInterface* GetErrorInterface() override { return &mErrors; }
    const ExtendedErrorInfo& GetErrors() const { return mErrors.GetRecord(); }

private:
    FerroErrorHandler mErrors;
};

/// The same for a command about a file. Plug-ins may ask for two forms of its path; only the system's own names every
/// file.
template <class Interface>
class FerroFileHandler : public FerroHandler<Interface> {
public:
    explicit FerroFileHandler(const vidavad::UTF16String& inPath)
        : mPath(inPath), mNativePath(vidavad::filesupport::ToNativePath(inPath)) {}

    const char16_t* GetFilePath() override { return mPath.c_str(); }
    const char* GetFilePathUTF8() override { return mNativePath.c_str(); }

private:
    const vidavad::UTF16String mPath;
    const vidavad::UTF8String mNativePath;
};

}  // namespace vtb
