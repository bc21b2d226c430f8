/// A value made ready for the interpreter, which reports its own errors by long jumps: while it takes this over, no
/// object with a destructor may come into being.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <string>
#include <string_view>
#include <vector>

namespace lumscripting {

struct ScriptResult {
    enum Kind { kNothing, kBool, kNumber, kText, kArray, kRecord, kObject };

    ScriptResult() = default;
    explicit ScriptResult(const Variant& inVariant);  // its single value

    Kind kind = kNothing;
    double number = 0;
    std::string text;
    std::vector<ScriptResult> items;
    std::vector<std::string> names;  // of a record's items
    boost::intrusive_ptr<ScriptObject> object;

private:
    void Take(const boost::any& inValue);
    void Take(const vidavad::proplist::PropList& inRecord);
    template <class T>
    bool TakeIf(const boost::any& inValue);
    void Set(bool inValue);
    void Set(double inValue);
    void Set(const UTF8String& inValue);
    void Set(const UTF16String& inValue);
    void Set(const boost::intrusive_ptr<ScriptObject>& inValue);
    void Set(const boost::intrusive_ptr<AnonObject>& inValue);
    template <class T>
    void Set(const std::vector<T>& inValues);
};

// The interpreter's strings hold each UTF-16 unit by itself in one to three bytes. Only the texts of our own errors may
// hold two units in four bytes, as UTF-8 has them.
std::string ToInterpreterText(const UTF16String& inText);
UTF16String FromInterpreterText(std::string_view inText);

}  // namespace lumscripting
