#include "vtbackend/FerroHost/FerroGetFerroInfoHandler.h"

#include "vtbackend/FerroHost/FerroInterfaceValues.h"

namespace vtb {

namespace {

/// A type without title or extensions is of no use to anybody and left out.
void AddFileType(const char16_t* inTitle, const char16_t* inFormatId, const ferro::FerroStringList* inExtensions,
                 const char16_t* inText, std::vector<FerroExtensions>& ioTypes) {
    FerroExtensions type{TextOrEmpty(inFormatId), TextOrEmpty(inTitle), WidenTexts(inExtensions), TextOrEmpty(inText)};
    if (!type.title.empty() && !type.extensions.empty()) ioTypes.push_back(std::move(type));
}

}  // namespace

void FerroGetFerroInfoHandler::GetHostVersion(std::uint32_t* outFirst, std::uint32_t* outSecond) {
    *outFirst = ferro::kFerroInterfaceVersion_First;
    *outSecond = ferro::kFerroInterfaceVersion_Second;
}

void FerroGetFerroInfoHandler::SetIdAndName(const char* inId, const char16_t* inName) {
    mInfo.id = GuidFromText(inId);
    mInfo.name = TextOrEmpty(inName);
}

void FerroGetFerroInfoHandler::AddImportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                                 const ferro::FerroStringList* inExtensions, const char16_t* inText) {
    AddFileType(inTitle, inFormatId, inExtensions, inText, mInfo.importFileTypes);
}

void FerroGetFerroInfoHandler::AddExportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                                 const ferro::FerroStringList* inExtensions, const char16_t* inText) {
    AddFileType(inTitle, inFormatId, inExtensions, inText, mInfo.exportFileTypes);
}

}  // namespace vtb
