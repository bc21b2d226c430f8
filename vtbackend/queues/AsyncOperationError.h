#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <exception>
#include <utility>
#include <vector>

namespace vtb {

/// Why an operation failed, in words for the user, and what it warns of. Warnings alone are no error.
class AsyncOperationError {
public:
    static constexpr int kGenericFailure = -1;  // operations define positive codes of their own

    AsyncOperationError() = default;
    AsyncOperationError(int inCode, vidavad::UTF16String inText) : mCode(inCode), mText(std::move(inText)) {}

    int GetErrorCode() const { return mCode; }
    void SetErrorCode(int inCode) { mCode = inCode; }
    const vidavad::UTF16String& GetErrorText() const { return mText; }  // empty: the host asked for what can't be
    void SetErrorText(vidavad::UTF16String inText) { mText = std::move(inText); }

    void AddWarning(vidavad::UTF16String inWarning) { mWarnings.push_back(std::move(inWarning)); }
    void ClearWarnings() { mWarnings.clear(); }
    unsigned GetWarningCount() const { return unsigned(mWarnings.size()); }
    vidavad::UTF16String GetWarningText(unsigned inIndex) const;  // empty past the last one

    bool HasError() const { return mCode != 0 || !mText.empty(); }

private:
    int mCode = 0;
    vidavad::UTF16String mText;
    std::vector<vidavad::UTF16String> mWarnings;
};

/// Thrown by the body of an operation to end it with this record.
class AsyncOperationException : public std::exception {
public:
    explicit AsyncOperationException(const AsyncOperationError& inError) : mError(inError) {}
    const AsyncOperationError& GetError() const { return mError; }

private:
    AsyncOperationError mError;
};

/// Ends the body of an operation that can't do its work; without a text, because the host asked for what can't be.
[[noreturn]] void FailOperation(vidavad::UTF16String inText = {});

/// Rendered audio could not be written to the temporary files.
AsyncOperationError CreateTempFileWriteError();
/// A document holds audio that cannot be read, for example because its file was cut short.
AsyncOperationError CreateAudioReadError();
/// An effect does not take the document's channels, or is in use and cannot be copied.
AsyncOperationError CreateEffectRefusedError(const vidavad::UTF16String& inEffect);
AsyncOperationError CreateEffectMissingError(const vidavad::UTF16String& inEffect);
/// Of two sample rates in Hz.
AsyncOperationError CreateSampleRateError(int inSource, int inTarget);

// Both replace the whole record, earlier warnings included.
void CreateMachineExceptionError(AsyncOperationError& outError, std::uint32_t inExceptionCode);
void CreateUnknownExceptionError(AsyncOperationError& outError, std::uint32_t inExceptionCode);

}  // namespace vtb
