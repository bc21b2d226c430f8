#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <cmath>
#include <limits>

namespace lumscripting {

namespace {

const char* GetText(ScriptExceptionType inType) {
    switch (inType) {
        case kNotConnected:
            return "The object is not connected";
        case kNumberTooLarge:
            return "The number is too large for a script";
    }
    return "General failure";
}

template <class T>
const T& Get(const Value& inValue) {
    const T* value = inValue ? boost::any_cast<T>(inValue.get()) : nullptr;
    if (!value) throw ParameterErrorException();
    return *value;
}

double GetNumber(const Value& inValue, double inLowest, double inHighest) {
    const double number = Get<double>(inValue);
    if (!(number >= inLowest && number <= inHighest)) throw ParameterErrorException();  // nor is NaN a number
    return number;
}

template <class T>
double GetNumberFor(const Value& inValue) {
    return GetNumber(inValue, static_cast<double>(std::numeric_limits<T>::lowest()),
                     static_cast<double>(std::numeric_limits<T>::max()));
}

}  // namespace

ScriptException::ScriptException(ScriptExceptionType inType) : mText(GetText(inType)) {}

template <>
bool ConvertArgument(const Value& inValue) {
    return Get<bool>(inValue);
}

template <>
int ConvertArgument(const Value& inValue) {
    return static_cast<int>(std::trunc(GetNumberFor<int>(inValue)));
}

template <>
float ConvertArgument(const Value& inValue) {
    return static_cast<float>(GetNumberFor<float>(inValue));
}

template <>
double ConvertArgument(const Value& inValue) {
    return GetNumberFor<double>(inValue);
}

template <>
UTF8String ConvertArgument(const Value& inValue) {
    return vidavad::utility::UTF16to8(Get<UTF16String>(inValue));
}

template <>
UTF16String ConvertArgument(const Value& inValue) {
    return Get<UTF16String>(inValue);
}

}  // namespace lumscripting
