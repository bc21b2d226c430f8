/*
 * Gives the application's script classes common errors, invalidation from any thread and optional
 * equality by class. Error types become texts here, and invalidation is handed to the scripting
 * thread when there is one.
 */
#include "vtbackend/Scripting/VtScriptObject.h"

#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptThreads.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include <atomic>

namespace vts::dom {

namespace {

std::atomic<bool> sHasTexts{false};

const char* GetText(VtScriptObject::ExceptionType inType) {
    constexpr const char* kTexts[] = {"The object is invalid", "Index is out of range", "Document doesn't exists"};
    const bool isKnown = inType >= VtScriptObject::kInvalidObject && inType <= VtScriptObject::kDocumentDoesNotExist;
    // The types start at 1 and the table at 0, so type 3 reads entry 2.
    return sHasTexts && isKnown ? kTexts[inType - VtScriptObject::kInvalidObject] : "General failure";
}

}  // namespace

VtScriptObject::VtScriptObject(const char* inClassname, bool inIsEqualByClass)
    : ScriptObject(inClassname), mIsEqualByClass(inIsEqualByClass) {
    sHasTexts = true;
}

void VtScriptObject::Throw(const char* inText) {
    throw lumscripting::ScriptException(inText);
}

void VtScriptObject::Throw(ExceptionType inType) {
    if (inType == kParameterError) throw lumscripting::ParameterErrorException();
    Throw(GetText(inType));
}

void VtScriptObject::ThrowInvalidObject(bool inInvalidateFirst) const {
    // Off the scripting thread the exception may come before the invalidation has taken effect.
    if (inInvalidateFirst) const_cast<VtScriptObject*>(this)->Invalidate();
    Throw(kInvalidObject);
}

void VtScriptObject::Invalidate() {
    if (!lumscripting::threads::IsCurrentThreadExecutorScriptingThread()) {
        // The captured pointer keeps the object alive until the call has run. There the thread
        // test succeeds, so the call is not handed on again.
        const boost::intrusive_ptr<VtScriptObject> held = this;
        if (lumscripting::threads::CallFunctionOnScriptingThread([held] { held->Invalidate(); }, 0)) return;
    }
    ScriptObject::Invalidate();  // here, too, while there is no scripting thread: a later engine may get the object
}

bool VtScriptObject::IsEqual(const boost::intrusive_ptr<lumscripting::ScriptObject>& inOther) const {
    if (!mIsEqualByClass) return ScriptObject::IsEqual(inOther);
    const auto otherDefinition = inOther ? inOther->GetDefinition() : nullptr;
    const auto definition = GetDefinition();
    // A null object or a missing definition on either side makes the two unequal.
    return definition && otherDefinition && definition->GetName() == otherDefinition->GetName();
}

}  // namespace vts::dom
