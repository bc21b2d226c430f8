/// Collects what a plug-in reports during one command.
#pragma once

#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/plugin/ferro.h"

#include <map>

namespace vtb {

class FerroErrorHandler final : public ferro::FerroErrorInterface {
public:
    const ExtendedErrorInfo& GetRecord() const { return mRecord; }

    void SetErrorText(const char16_t* inText) override;
    const char16_t* GetErrorText() override;
    bool HasError() override;
    void AddWarning(const char16_t* inText) override;
    const char16_t* GetWarning(std::int32_t inIndex) override;
    std::uint64_t GetWarningCount() override;
    void ClearWarnings() override;

private:
    ExtendedErrorInfo mRecord;
    std::map<std::int32_t, vidavad::UTF16String> mReturnedWarnings;  // the plug-in points into them until a change
};

}  // namespace vtb
