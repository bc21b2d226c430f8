#include "vtbackend/layers/lumscripting/ScriptEngine.h"

#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptResult.h"
#include "vtbackend/layers/lumscripting/ScriptThreads.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>
#include <string>

#include <duktape.h>

// The interpreter raises its errors by a long jump, which passes over destructors, and no C++ exception may pass
// through it. So whatever may raise an error stands in a step given to Protect, in which nothing needs a destructor;
// and what a script calls (CallItem, Construct) does its work in Perform, which lets nothing out, and raises the error
// afterwards.

namespace lumscripting {

namespace {

using definition::ScriptItemDefinitionBase;
using definition::ScriptObjectDefinitionBase;

constexpr std::size_t kObjectMemory = 1 << 10;  // what an object takes beside its adapter, roughly
constexpr const char* kScriptName = "script";   // in the interpreter's own error texts
constexpr const char* kInvalidObject = "The object is invalid";

// Properties that scripts cannot see.
constexpr const char* kObjectKey = DUK_HIDDEN_SYMBOL("object");  // of an adapter: the ScriptObject that it holds
constexpr const char* kItemKey = DUK_HIDDEN_SYMBOL("item");      // of a function: the item that it calls
constexpr const char* kOwnerKey = DUK_HIDDEN_SYMBOL("owner");    // of a class-level function: whom it is called on
constexpr const char* kClassKey = DUK_HIDDEN_SYMBOL("class");    // of a constructor: its definition

enum Access : duk_int_t { kGet, kSet };  // how a function uses its item

/// Runs a step in which the interpreter may raise errors. It leaves one value on the stack: what the step pushed last,
/// or the error, and then gives false.
template <class Step>
bool Protect(duk_context* ioInterpreter, const Step& inStep) {
    const auto run = [](duk_context*, void* inStepAddress) -> duk_ret_t {
        (*static_cast<const Step*>(inStepAddress))();
        return 1;
    };
    return duk_safe_call(ioInterpreter, run, const_cast<Step*>(&inStep), 0, 1) == DUK_EXEC_SUCCESS;
}

/// Also called for what a script lets inherit from an adapter, which has no hold on the object.
duk_ret_t Finalize(duk_context* ioInterpreter) {
    duk_get_prop_string(ioInterpreter, 0, kObjectKey);
    auto* const object = static_cast<ScriptObject*>(duk_get_pointer(ioInterpreter, -1));
    if (!object || object->GetAdapter() != duk_get_heapptr(ioInterpreter, 0)) return 0;
    // By force, because the script may have frozen the adapter; what inherits from it would still find the object.
    duk_push_string(ioInterpreter, kObjectKey);
    duk_push_undefined(ioInterpreter);
    duk_def_prop(ioInterpreter, 0, DUK_DEFPROP_HAVE_VALUE | DUK_DEFPROP_FORCE);
    object->ClearAdapter();
    object->GetContext()->GiveMemoryBack(kObjectMemory);
    object->Release();
    return 0;
}

/// The one adapter of an object, made when it is first needed. It holds the object.
void PushAdapter(duk_context* ioInterpreter, ScriptObject* inObject) {
    if (inObject->HasAdapter()) {
        duk_push_heapptr(ioInterpreter, inObject->GetAdapter());
        return;
    }
    const duk_idx_t adapter = duk_push_object(ioInterpreter);
    duk_push_global_stash(ioInterpreter);
    duk_get_prop_string(ioInterpreter, -1, inObject->GetScriptClassname().c_str());
    if (duk_is_object(ioInterpreter, -1)) {
        duk_set_prototype(ioInterpreter, adapter);
    } else {
        duk_pop(ioInterpreter);
    }
    duk_pop(ioInterpreter);
    duk_push_c_function(ioInterpreter, &Finalize, 1);
    duk_set_finalizer(ioInterpreter, adapter);
    duk_push_pointer(ioInterpreter, nullptr);
    duk_put_prop_string(ioInterpreter, adapter, kObjectKey);
    if (!inObject->GetContext()->TakeMemoryForCall(kObjectMemory)) {
        duk_error(ioInterpreter, DUK_ERR_ERROR, "alloc failed");
        return;
    }
    duk_push_pointer(ioInterpreter, inObject);  // from here on nothing fails
    duk_put_prop_string(ioInterpreter, adapter, kObjectKey);
    inObject->AddRef();
    inObject->SetAdapter(duk_get_heapptr(ioInterpreter, adapter));
}

void Push(duk_context* ioInterpreter, const ScriptResult& inResult) {
    switch (inResult.kind) {
        case ScriptResult::kNothing:
            duk_push_undefined(ioInterpreter);
            break;
        case ScriptResult::kBool:
            duk_push_boolean(ioInterpreter, inResult.number != 0);
            break;
        case ScriptResult::kNumber:
            duk_push_number(ioInterpreter, inResult.number);
            break;
        case ScriptResult::kText:
            duk_push_lstring(ioInterpreter, inResult.text.data(), inResult.text.size());
            break;
        case ScriptResult::kObject:
            PushAdapter(ioInterpreter, inResult.object.get());
            break;
        case ScriptResult::kArray:
        case ScriptResult::kRecord:
            duk_require_stack(ioInterpreter, 3);
            const bool isArray = inResult.kind == ScriptResult::kArray;
            const duk_idx_t target = isArray ? duk_push_array(ioInterpreter) : duk_push_object(ioInterpreter);
            for (std::size_t i = 0; i < inResult.items.size(); ++i) {
                Push(ioInterpreter, inResult.items[i]);
                if (isArray) {
                    duk_put_prop_index(ioInterpreter, target, static_cast<duk_uarridx_t>(i));
                } else {
                    duk_put_prop_lstring(ioInterpreter, target, inResult.names[i].data(), inResult.names[i].size());
                }
            }
    }
}

/// Pushes a value as ReadValue takes it: objects as a pointer to the ScriptObject behind them, or null. The value
/// itself must stay on the stack, since its adapter holds the object.
void PushUnwrapped(duk_context* ioInterpreter, duk_idx_t inIndex) {
    if (!duk_is_object(ioInterpreter, inIndex)) {
        duk_dup(ioInterpreter, inIndex);
        return;
    }
    duk_get_prop_string(ioInterpreter, inIndex, kObjectKey);
    if (duk_is_pointer(ioInterpreter, -1)) return;
    duk_pop(ioInterpreter);
    duk_push_pointer(ioInterpreter, nullptr);
}

/// An unwrapped value. Nothing here makes the interpreter raise errors.
Value ReadValue(duk_context* ioInterpreter, duk_idx_t inIndex) {
    switch (duk_get_type(ioInterpreter, inIndex)) {
        case DUK_TYPE_BOOLEAN:
            return boost::make_shared<boost::any>(duk_get_boolean(ioInterpreter, inIndex) != 0);
        case DUK_TYPE_NUMBER:
            return boost::make_shared<boost::any>(static_cast<double>(duk_get_number(ioInterpreter, inIndex)));
        case DUK_TYPE_STRING: {
            duk_size_t length = 0;
            const char* text = duk_get_lstring(ioInterpreter, inIndex, &length);
            return boost::make_shared<boost::any>(FromInterpreterText({text, length}));
        }
        case DUK_TYPE_POINTER:
            return boost::make_shared<boost::any>(boost::intrusive_ptr<ScriptObject>(
                static_cast<ScriptObject*>(duk_get_pointer(ioInterpreter, inIndex))));
        case DUK_TYPE_NULL:
            return boost::make_shared<boost::any>();
        default:
            return {};
    }
}

/// What a script gave to the C function that it calls: first the values, then as many unwrapped ones.
class Arguments {
public:
    explicit Arguments(duk_context* ioInterpreter) : mCount(duk_get_top(ioInterpreter)) {
        duk_require_stack(ioInterpreter, mCount + kRoomForOthers);
        for (duk_idx_t i = 0; i < mCount; ++i) PushUnwrapped(ioInterpreter, i);
    }
    ArgumentList Read(duk_context* ioInterpreter) const {
        ArgumentList arguments;
        for (duk_idx_t i = 0; i < mCount; ++i) arguments.push_back(ReadValue(ioInterpreter, mCount + i));
        return arguments;
    }

private:
    static constexpr duk_idx_t kRoomForOthers = 32;
    duk_idx_t mCount;
};

/// The text of an error that cannot be made of the exception's own: it may be empty, or memory short.
struct ErrorText {
    char text[400] = "";

    void Set(const ScriptItemDefinitionBase& inItem, const std::exception& inError) {
        if (!*inError.what()) {
            SetWrongArguments(inItem);
        } else {
            std::snprintf(text, sizeof text, "%s", inError.what());
        }
    }

private:
    void SetWrongArguments(const ScriptItemDefinitionBase& inItem) {
        int length = std::snprintf(text, sizeof text, "Wrong arguments, expected %s(", inItem.GetName().c_str());
        const char* separator = "";
        for (const UTF8String& parameter : inItem.GetParameters()) {
            if (length >= static_cast<int>(sizeof text)) return;
            length += std::snprintf(text + length, sizeof text - length, "%s%s", separator, parameter.c_str());
            separator = ", ";
        }
        if (length < static_cast<int>(sizeof text)) std::snprintf(text + length, sizeof text - length, ")");
    }
};

/// Does inWork, which gives a ScriptResult, and pushes the result or an error; false for an error, which the caller
/// must throw on once nothing of its own needs a destructor.
template <class Work>
bool Perform(duk_context* ioInterpreter, const ScriptItemDefinitionBase& inItem, const Work& inWork) noexcept {
    ErrorText error;
    ScriptResult result;
    try {
        threads::RunScriptingThreadCalls();
        result = inWork();
    } catch (const std::exception& exception) {
        error.Set(inItem, exception);
    } catch (...) {
        error.Set(inItem, ScriptException("General failure"));
    }
    const bool isPushed = Protect(ioInterpreter, [&] {
        if (*error.text) {
            duk_push_error_object(ioInterpreter, DUK_ERR_ERROR, "%s", error.text);
        } else {
            Push(ioInterpreter, result);
        }
    });
    return isPushed && !*error.text;
}

/// Adds the line of the script that the interpreter names in an error's stack, the innermost first.
void AppendLine(const std::string& inStack, std::string& ioText) {
    const std::string mark = std::string("(") + kScriptName + ":";
    const std::size_t start = inStack.find(mark);
    if (start == std::string::npos || ioText.find("(line ") != std::string::npos) return;
    const std::size_t number = start + mark.size();
    ioText += " (line " + inStack.substr(number, inStack.find(')', number) - number) + ")";
}

/// Leaves the interpreter's stack as it was.
class StackScope {
public:
    explicit StackScope(duk_context* ioInterpreter) : mInterpreter(ioInterpreter), mTop(duk_get_top(ioInterpreter)) {}
    ~StackScope() { duk_set_top(mInterpreter, mTop); }
    StackScope(const StackScope&) = delete;

private:
    duk_context* const mInterpreter;
    const duk_idx_t mTop;
};

}  // namespace

struct ScriptEngine::Impl {
    explicit Impl(std::size_t inMostMemory) : context(new ScriptContext(inMostMemory, [this] { Collect(); })) {
        threads::EnterScriptingThread();
        factory::InitiateDefinitions();
        interpreter = duk_create_heap(&Allocate, &Reallocate, &Free, this, &EndProcess);
        if (!interpreter) {
            threads::LeaveScriptingThread();
            throw std::bad_alloc();
        }
    }

    ~Impl() {
        threads::RunScriptingThreadCalls();
        context->EndEngine();
        duk_destroy_heap(interpreter);  // lets go of all objects
        threads::LeaveScriptingThread();
    }

    static Impl& Get(duk_context* ioInterpreter) {
        duk_memory_functions functions;
        duk_get_memory_functions(ioInterpreter, &functions);
        return *static_cast<Impl*>(functions.udata);
    }

    void DefineClasses();
    void DefineClass(ScriptObjectDefinitionBase& inDefinition);
    void DefineItem(duk_idx_t inConstructor, const ScriptItemDefinitionBase& inItem, const ScriptResult& inConstant);
    void Adopt(ScriptObject& ioObject) const;

    /// Takes the answer of Protect: throws the error that it left on the stack.
    void Check(bool inSucceeded);

    /// Twice, because objects with a finalizer go with the second round.
    void Collect() {
        duk_gc(interpreter, 0);
        duk_gc(interpreter, 0);
    }

    // What scripts call
    static duk_ret_t CallItem(duk_context* ioInterpreter);
    static duk_ret_t Construct(duk_context* ioInterpreter);

    // Memory for the interpreter. Each block begins with its size.
    static constexpr std::size_t kHeader = alignof(std::max_align_t);
    static void* Allocate(void* ioEngine, duk_size_t inSize) { return Reallocate(ioEngine, nullptr, inSize); }
    static void* Reallocate(void* ioEngine, void* ioBlock, duk_size_t inSize);
    static void Free(void* ioEngine, void* ioBlock) { Reallocate(ioEngine, ioBlock, 0); }
    [[noreturn]] static void EndProcess(void*, const char* inMessage) {
        std::fprintf(stderr, "script interpreter: %s\n", inMessage);
        std::abort();
    }

    const boost::intrusive_ptr<ScriptContext> context;
    duk_context* interpreter = nullptr;
};

void* ScriptEngine::Impl::Reallocate(void* ioEngine, void* ioBlock, duk_size_t inSize) {
    ScriptContext& context = *static_cast<Impl*>(ioEngine)->context;
    char* const block = ioBlock ? static_cast<char*>(ioBlock) - kHeader : nullptr;
    const std::size_t before = block ? *reinterpret_cast<std::size_t*>(block) : 0;
    if (!inSize) {
        std::free(block);
        context.GiveMemoryBack(before);
        return nullptr;
    }
    if (inSize > before && !context.TakeMemory(inSize - before)) return nullptr;
    char* const resized = static_cast<char*>(std::realloc(block, inSize + kHeader));
    if (!resized) {
        if (inSize > before) context.GiveMemoryBack(inSize - before);
        return nullptr;
    }
    if (inSize < before) context.GiveMemoryBack(before - inSize);
    *reinterpret_cast<std::size_t*>(resized) = inSize;
    return resized + kHeader;
}

duk_ret_t ScriptEngine::Impl::CallItem(duk_context* ioInterpreter) {
    const Arguments arguments(ioInterpreter);
    duk_push_current_function(ioInterpreter);
    duk_get_prop_string(ioInterpreter, -1, kItemKey);
    const auto& item = *static_cast<ScriptItemDefinitionBase*>(duk_get_pointer(ioInterpreter, -1));
    if (!duk_get_prop_string(ioInterpreter, -2, kOwnerKey)) duk_push_this(ioInterpreter);
    PushUnwrapped(ioInterpreter, -1);
    auto* const object = static_cast<ScriptObject*>(duk_get_pointer(ioInterpreter, -1));
    const duk_int_t access = duk_get_current_magic(ioInterpreter);

    const bool succeeded = Perform(ioInterpreter, item, [&] {
        if (!object || !object->IsValid()) throw ScriptException(kInvalidObject);
        const ArgumentList values = arguments.Read(ioInterpreter);
        Variant variant;
        if (access == kSet) {
            item.Set(&values, &variant, object);
        } else {
            item.Get(&values, &variant, object);
        }
        ScriptResult result(variant);
        if (result.object) Get(ioInterpreter).Adopt(*result.object);
        return result;
    });
    return succeeded ? 1 : duk_throw(ioInterpreter);
}

duk_ret_t ScriptEngine::Impl::Construct(duk_context* ioInterpreter) {
    const Arguments arguments(ioInterpreter);
    duk_push_current_function(ioInterpreter);
    duk_get_prop_string(ioInterpreter, -1, kClassKey);
    const auto& definition = *static_cast<ScriptObjectDefinitionBase*>(duk_get_pointer(ioInterpreter, -1));
    const ScriptItemDefinitionBase* const constructor = definition.FindConstructor();
    if (!constructor || !duk_is_constructor_call(ioInterpreter))
        return duk_error(ioInterpreter, DUK_ERR_TYPE_ERROR, "%s can't be %s", definition.GetName().c_str(),
                         constructor ? "called without new" : "constructed");

    const bool succeeded = Perform(ioInterpreter, *constructor, [&] {
        ScriptResult result;
        result.object = definition.CreateInstance(Get(ioInterpreter).context);
        result.kind = ScriptResult::kObject;
        const ArgumentList values = arguments.Read(ioInterpreter);
        Variant isFilled;  // when the constructor refuses its arguments, the object stays empty
        constructor->Get(&values, &isFilled, result.object.get());
        return result;
    });
    return succeeded ? 1 : duk_throw(ioInterpreter);
}

void ScriptEngine::Impl::DefineClasses() {
    Check(Protect(interpreter, [&] {
        duk_push_global_object(interpreter);
        duk_del_prop_string(interpreter, -1, "Duktape");  // its functions reach into the objects' innards
    }));
    for (const auto& [name, definition] : definition::ScriptDefinitions::GetInstance().GetAll())
        DefineClass(*definition);
    duk_set_top(interpreter, 0);
}

void ScriptEngine::Impl::DefineClass(ScriptObjectDefinitionBase& inDefinition) {
    const char* const name = inDefinition.GetName().c_str();
    Check(Protect(interpreter, [&] {
        duk_push_global_object(interpreter);
        duk_push_global_stash(interpreter);
        const duk_idx_t constructor = duk_push_c_function(interpreter, &Construct, DUK_VARARGS);
        duk_push_pointer(interpreter, &inDefinition);
        duk_put_prop_string(interpreter, constructor, kClassKey);
        const duk_idx_t prototype = duk_push_object(interpreter);
        duk_push_string(interpreter, "prototype");
        duk_dup(interpreter, prototype);
        duk_def_prop(interpreter, constructor, DUK_DEFPROP_HAVE_VALUE | DUK_DEFPROP_CLEAR_ENUMERABLE);
        duk_put_prop_string(interpreter, constructor - 1, name);  // where PushAdapter finds it
        duk_dup(interpreter, constructor);
        duk_put_prop_string(interpreter, constructor - 2, name);
    }));
    const duk_idx_t constructor = duk_get_top_index(interpreter);
    const boost::intrusive_ptr<ScriptObject> factoryObject = inDefinition.CreateFactoryInstance(context);
    Check(Protect(interpreter, [&] { PushAdapter(interpreter, factoryObject.get()); }));
    for (const definition::ItemPtr& item : inDefinition.GetItems()) {
        const ScriptResult constant = item->GetConstant() ? ScriptResult(*item->GetConstant()) : ScriptResult();
        Check(Protect(interpreter, [&] { DefineItem(constructor, *item, constant); }));
        duk_pop(interpreter);
    }
    duk_set_top(interpreter, constructor);
}

/// A step. The object that serves class-level items stands above the constructor.
void ScriptEngine::Impl::DefineItem(duk_idx_t inConstructor, const ScriptItemDefinitionBase& inItem,
                                    const ScriptResult& inConstant) {
    const std::uint32_t flags = inItem.GetFlags();
    const bool isClassLevel = flags & definition::kItem_ClassLevel;
    const auto pushFunction = [&](Access inAccess) {
        const duk_idx_t function = duk_push_c_function(interpreter, &CallItem, DUK_VARARGS);
        duk_set_magic(interpreter, function, inAccess);
        duk_push_pointer(interpreter, const_cast<ScriptItemDefinitionBase*>(&inItem));
        duk_put_prop_string(interpreter, function, kItemKey);
        if (!isClassLevel) return;
        duk_dup(interpreter, inConstructor + 1);
        duk_put_prop_string(interpreter, function, kOwnerKey);
    };

    if (isClassLevel) {
        duk_dup(interpreter, inConstructor);
    } else {
        duk_get_prop_string(interpreter, inConstructor, "prototype");
    }
    const duk_idx_t target = duk_get_top_index(interpreter);
    duk_push_string(interpreter, inItem.GetName().c_str());
    duk_uint_t kind = DUK_DEFPROP_SET_ENUMERABLE | DUK_DEFPROP_FORCE;
    if (inItem.GetConstant()) {
        Push(interpreter, inConstant);
        duk_def_prop(interpreter, target, kind | DUK_DEFPROP_HAVE_VALUE);
    } else if (flags & definition::kItem_Method) {
        pushFunction(kGet);
        duk_def_prop(interpreter, target, kind | DUK_DEFPROP_HAVE_VALUE);
    } else if (flags & definition::kItem_ReadWriteProperty) {
        pushFunction(kGet);
        pushFunction(kSet);
        duk_def_prop(interpreter, target, kind | DUK_DEFPROP_HAVE_GETTER | DUK_DEFPROP_HAVE_SETTER);
    } else if (flags & definition::kItem_ReadOnlyProperty) {
        pushFunction(kGet);
        duk_def_prop(interpreter, target, kind | DUK_DEFPROP_HAVE_GETTER);
    }
}

/// An object that no engine has seen yet becomes this one's.
void ScriptEngine::Impl::Adopt(ScriptObject& ioObject) const {
    if (!ioObject.GetContext()) ioObject.SetContext(context);
    if (!ioObject.GetDefinition())
        ioObject.SetDefinition(definition::ScriptDefinitions::GetInstance().Find(ioObject.GetScriptClassname()));
    if (ioObject.GetContext() != context) throw ScriptException(kInvalidObject);
}

void ScriptEngine::Impl::Check(bool inSucceeded) {
    if (inSucceeded) return;
    const duk_idx_t error = duk_get_top_index(interpreter);
    const bool hasStack = Protect(interpreter, [&] {
        duk_get_prop_string(interpreter, error, "stack");
        duk_to_string(interpreter, -1);
    });
    const std::string stack = hasStack ? duk_get_string(interpreter, -1) : "";
    std::string text = duk_safe_to_string(interpreter, error);
    AppendLine(stack, text);
    throw ScriptException(vidavad::utility::UTF16to8(FromInterpreterText(text)).c_str());
}

ScriptEngine::ScriptEngine(std::size_t inMostMemory) : mImpl(std::make_unique<Impl>(inMostMemory)) {
    mImpl->DefineClasses();
}

ScriptEngine::~ScriptEngine() = default;

void ScriptEngine::SetGlobal(const char* inName, const boost::intrusive_ptr<ScriptObject>& inObject) {
    mImpl->Adopt(*inObject);
    duk_context* const interpreter = mImpl->interpreter;
    const StackScope scope(interpreter);
    mImpl->Check(Protect(interpreter, [&] {
        PushAdapter(interpreter, inObject.get());
        duk_put_global_string(interpreter, inName);
        duk_push_undefined(interpreter);
    }));
}

Value ScriptEngine::Evaluate(const UTF8String& inScript) {
    duk_context* const interpreter = mImpl->interpreter;
    const StackScope scope(interpreter);
    threads::RunScriptingThreadCalls();
    mImpl->context->BeginScript();
    mImpl->Check(Protect(interpreter, [&] {
        duk_push_lstring(interpreter, inScript.data(), inScript.size());
        duk_push_string(interpreter, kScriptName);
        duk_compile(interpreter, DUK_COMPILE_EVAL);
        duk_call(interpreter, 0);
    }));
    mImpl->Check(Protect(interpreter, [&] { PushUnwrapped(interpreter, -1); }));
    threads::RunScriptingThreadCalls();
    const Value value = ReadValue(interpreter, -1);
    return value && !value->empty() ? value : Value();
}

}  // namespace lumscripting
