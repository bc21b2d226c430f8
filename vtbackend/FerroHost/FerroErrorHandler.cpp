/*
 * Lends out warning texts from a map whose entries stay put until a warning is added or all are
 * cleared.
 */
#include "vtbackend/FerroHost/FerroErrorHandler.h"

namespace vtb {

void FerroErrorHandler::AddWarning(const char16_t* inText) {
    mReturnedWarnings.clear();
    mRecord.AddWarning(TextOrEmpty(inText), false);
}

const char16_t* FerroErrorHandler::GetWarning(std::int32_t inIndex) {
    // A negative index becomes the count, one past the last warning.
    const std::size_t index = inIndex < 0 ? mRecord.GetWarningCount() : static_cast<std::size_t>(inIndex);
    return mReturnedWarnings.try_emplace(inIndex, mRecord.GetWarningText(index)).first->second.c_str();
}

void FerroErrorHandler::ClearWarnings() {
    mReturnedWarnings.clear();
    mRecord.ClearWarnings();
}

}  // namespace vtb
