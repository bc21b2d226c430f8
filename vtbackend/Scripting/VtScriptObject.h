/// The base of the application's own script classes.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vts::dom {

/// Throws the errors that scripts know, and may be invalidated on any thread.
class VtScriptObject : public lumscripting::ScriptObject {
public:
    enum ExceptionType : int {
        kInvalidObject = 1,
        kIndexOutOfRange = 2,
        kDocumentDoesNotExist = 3,
        kParameterError = 4
    };

    [[noreturn]] static void Throw(const char* inText);
    /// The texts come with the first object of any derived class; before that, and for unknown types, it is a general
    /// failure.
    [[noreturn]] static void Throw(ExceptionType inType);
    [[noreturn]] virtual void ThrowInvalidObject(bool inInvalidateFirst) const;

    /// Off the scripting thread it returns at once, and takes effect there later.
    void Invalidate() override;
    bool IsEqual(const boost::intrusive_ptr<lumscripting::ScriptObject>& inOther) const override;

protected:
    /// inIsEqualByClass: all objects of one script class are equal.
    VtScriptObject(const char* inClassname, bool inIsEqualByClass);

private:
    const bool mIsEqualByClass;
};

}  // namespace vts::dom
