/*
 * Checks and converts the arguments that scripts hand over. ConvertArgument reads the stored type
 * through Get and turns it into what the member wants, and every mismatch ends in a
 * ParameterErrorException.
 */
#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <limits>
#include <type_traits>

namespace lumscripting {

namespace {

const char* GetText(ScriptExceptionType inType) {
    if (inType == kNotConnected) return "The object is not connected";
    return inType == kNumberTooLarge ? "The number is too large for a script" : "General failure";
}

template <class T>
const T& Get(const Value& inValue) {
    // An empty pointer and a wrong type take the same path. The reference returned lives only as
    // long as the value.
    const T* value = inValue ? boost::any_cast<T>(inValue.get()) : nullptr;
    if (!value) throw ParameterErrorException();
    return *value;
}

}  // namespace

ScriptException::ScriptException(ScriptExceptionType inType) : mText(GetText(inType)) {}

template <class T>
T ConvertArgument(const Value& inValue) {
    if constexpr (std::is_same_v<T, UTF8String>) {
        return vidavad::utility::UTF16to8(Get<UTF16String>(inValue));
    } else if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, UTF16String>) {
        return Get<T>(inValue);
    } else {
        using Limits = std::numeric_limits<T>;
        const double number = Get<double>(inValue);
        // Tested before the cast, which is undefined out of range. For int, 2147483647.5 is
        // refused and -0.5 becomes 0; infinities fail too.
        const bool isInRange = number >= double{Limits::lowest()} && number <= double{Limits::max()};
        if (!isInRange) throw ParameterErrorException();  // nor is NaN a number
        return static_cast<T>(number);
    }
}

// The template's body is visible only here, so a type without a line in this list would not link.
template bool ConvertArgument(const Value&);
template int ConvertArgument(const Value&);
template float ConvertArgument(const Value&);
template double ConvertArgument(const Value&);
template UTF8String ConvertArgument(const Value&);
template UTF16String ConvertArgument(const Value&);

}  // namespace lumscripting
