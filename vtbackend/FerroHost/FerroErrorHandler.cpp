#include "vtbackend/FerroHost/FerroErrorHandler.h"

#include "vtbackend/FerroHost/FerroInterfaceValues.h"

namespace vtb {

void FerroErrorHandler::SetErrorText(const char16_t* inText) {
    mRecord.SetErrorText(TextOrEmpty(inText));
}

const char16_t* FerroErrorHandler::GetErrorText() {
    return mRecord.GetErrorText().c_str();
}

bool FerroErrorHandler::HasError() {
    return !mRecord.GetErrorText().empty();
}

void FerroErrorHandler::AddWarning(const char16_t* inText) {
    mReturnedWarnings.clear();
    mRecord.AddWarning(TextOrEmpty(inText), false);
}

const char16_t* FerroErrorHandler::GetWarning(std::int32_t inIndex) {
    const std::size_t index = inIndex < 0 ? mRecord.GetWarningCount() : static_cast<std::size_t>(inIndex);
    return mReturnedWarnings.try_emplace(inIndex, mRecord.GetWarningText(index)).first->second.c_str();
}

std::uint64_t FerroErrorHandler::GetWarningCount() {
    return mRecord.GetWarningCount();
}

void FerroErrorHandler::ClearWarnings() {
    mReturnedWarnings.clear();
    mRecord.ClearWarnings();
}

}  // namespace vtb
