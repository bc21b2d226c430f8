/// Takes down how a plug-in describes itself.
#pragma once

#include "vtbackend/FerroHost/FerroInfo.h"
#include "vtbackend/plugin/ferro.h"

namespace vtb {

class FerroGetFerroInfoHandler final : public ferro::FerroGetFerroInfoInterface {
public:
    explicit FerroGetFerroInfoHandler(FerroInfo& outInfo) : mInfo(outInfo) {}
    std::uint32_t GetFirstVersionNumber() const { return mFirstVersionNumber; }

    void SetVersion(std::uint32_t inFirst, std::uint32_t) override { mFirstVersionNumber = inFirst; }
    void GetHostVersion(std::uint32_t* outFirst, std::uint32_t* outSecond) override;
    void SetIdAndName(const char* inId, const char16_t* inName) override;
    void AddImportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                           const ferro::FerroStringList* inExtensions, const char16_t* inText) override;
    void AddExportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                           const ferro::FerroStringList* inExtensions, const char16_t* inText) override;

private:
    FerroInfo& mInfo;
    std::uint32_t mFirstVersionNumber = 0;
};

}  // namespace vtb
