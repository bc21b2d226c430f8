/// Values on their way between scripts and the members of script classes.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/any.hpp>
#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include <exception>
#include <map>
#include <utility>
#include <vector>

namespace lumscripting {

using vidavad::UTF16String;
using vidavad::UTF8String;

/// A script hands over bool, double, UTF16String and pointers to ScriptObject; what it left out or gave as undefined is
/// an empty pointer.
using Value = boost::shared_ptr<boost::any>;
using ArgumentList = std::vector<Value>;
using Variant = std::map<UTF8String, Value>;  // a single value lies under kSingleValue
inline constexpr const char* kSingleValue = "value";

enum ScriptExceptionType : int { kNotConnected = 3, kNumberTooLarge = 9 };

/// What a member throws becomes an error in the script.
class ScriptException : public std::exception {
public:
    explicit ScriptException(const char* inText) : mText(inText) {}
    explicit ScriptException(ScriptExceptionType inType);
    const char* what() const noexcept override { return mText.c_str(); }

private:
    UTF8String mText;
};

/// An argument that is missing, of another type, or out of range. The engine names the item and its parameters.
class ParameterErrorException : public ScriptException {
public:
    ParameterErrorException() : ScriptException("") {}
};

/// A record of named values, copied for the script, which sees a plain object.
class AnonObject : public vidavad::utility::RefCountedObject, public vidavad::proplist::PropList {};

template <class T>
struct PropertyType {
    void Validate(const T& inValue, Variant& outVariant) const {
        outVariant[kSingleValue] = boost::make_shared<boost::any>(inValue);
    }
};

/// For objects that only the script holds.
template <class T>
struct PropertyType_TransferOwnership : PropertyType<T> {};

/// To bool, int (a fraction is cut off), float, double, UTF8String or UTF16String. Throws ParameterErrorException for
/// an empty pointer too.
template <class T>
T ConvertArgument(const Value& inValue);

template <class T>
class ParameterType {
public:
    explicit ParameterType(const char* inName) : mName(inName) {}
    ParameterType(T inDefault, const char* inName)
        : mName(inName), mDefault(boost::make_shared<T>(std::move(inDefault))) {}

    const UTF8String& GetName() const { return mName; }

    T Validate(std::size_t inIndex, const ArgumentList& inArguments) const {
        const Value value = inIndex < inArguments.size() ? inArguments[inIndex] : Value();
        return !value && mDefault ? *mDefault : ConvertArgument<T>(value);
    }

private:
    UTF8String mName;
    boost::shared_ptr<const T> mDefault;
};

}  // namespace lumscripting
