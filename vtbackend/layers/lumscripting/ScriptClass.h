/// Makes a script class of a C++ class.
///
///     class Door : public lumscripting::ScriptObject {
///     public:
///         Door() : ScriptObject("Door") {}
///         bool Open(double inAngle);
///         static const char* GetClassname() { return "Door"; }
///         static const char* GetDescription() { return "A door"; }
///         static void DefineObject() {
///             using Definition = lumscripting::definition::ScriptObjectDefinitionBaseT<Door>;
///             Definition::AddMethodItem("open", PropertyType<bool>(), Parameters(ParameterType<double>("angle")),
///                                       &Door::Open, false, 0, 0, "Opens it", nullptr);
///         }
///     };
///     const lumscripting::factory::ScriptObjectDefinitionRegistrar kDoor(
///         new lumscripting::factory::ScriptObjectDefinitionInitiator<Door>);
///
/// Scripts then construct Door if it has a constructor item, and call its members on the scripting thread.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptThreads.h"

#include <boost/function.hpp>

#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

namespace lumscripting {

// Turns C++ members into items that a script engine can call with variants. An initiator creates
// the definition of T, lets T::DefineObject fill it and then publishes it under its class name.
// During that filling the static Add functions find the definition through a thread-local pointer
// and wrap each member in a function that converts arguments, calls the member and converts its
// result. Later an item's Get or Set runs that function on an object, directly or on the
// user-interface thread. Create makes the objects and gives them their context, definition and
// components.
template <class... P>
std::tuple<ParameterType<P>...> Parameters(ParameterType<P>... inParameters) {
    return {std::move(inParameters)...};
}

namespace definition {

// An item for objects of class T. The functions it holds have one signature whatever the member's
// own types are, since MakeCall has hidden these inside them.
template <class T>
class ScriptItemDefinition : public ScriptItemDefinitionBase {
public:
    using Function = boost::function<void(const ArgumentList&, Variant&, T&)>;

    /// Either function may be empty.
    ScriptItemDefinition(std::uint32_t inFlags, UTF8String inName, std::vector<UTF8String> inParameters,
                         const char* inHelp, const char* inSecondText, Function inGet, Function inSet)
        : ScriptItemDefinitionBase(inFlags, std::move(inName), std::move(inParameters), inHelp, inSecondText),
          mGet(std::move(inGet)),
          mSet(std::move(inSet)) {}
    // Leaves both functions empty, so Get and Set have no effect on a constant. Its value is read
    // with GetConstant.
    ScriptItemDefinition(std::uint32_t inFlags, UTF8String inName, boost::shared_ptr<const Variant> inConstant,
                         const char* inHelp, const char* inSecondText)
        : ScriptItemDefinitionBase(inFlags, std::move(inName), std::move(inConstant), inHelp, inSecondText) {}

    void Get(const ArgumentList* inArguments, Variant* outResult, ScriptObject* inObject) const override {
        Call(mGet, inArguments, outResult, inObject);
    }
    void Set(const ArgumentList* inArguments, Variant* outResult, ScriptObject* inObject) const override {
        Call(mSet, inArguments, outResult, inObject);
    }

private:
    void Call(const Function& inFunction, const ArgumentList* inArguments, Variant* outResult,
              ScriptObject* inObject) const {
        // This return and the one below leave outResult as the caller passed it, so a caller can't
        // tell from here that nothing was called.
        if (!inArguments || !outResult) return;
        // The cast gives null for a null object as well as for one of another class. The counted
        // pointer keeps the object alive during the call, even if the member drops other
        // references to it.
        const boost::intrusive_ptr<T> object = dynamic_cast<T*>(inObject);
        if (!object || !inFunction) return;
        if (GetFlags() & kItem_OnUIThread) {
            CallOnUIThread(inFunction, *inArguments, *outResult, object);
        } else {
            inFunction(*inArguments, *outResult, *object);
        }
    }

    /// A call that outlasts the time limit leaves no trace: the caller has given up by then.
    void CallOnUIThread(const Function& inFunction, const ArgumentList& inArguments, Variant& outResult,
                        const boost::intrusive_ptr<T>& inObject) const {
        // Lives on the heap and is owned by both sides, because the call may still be running
        // after the caller has left this function.
        struct Shared {
            std::mutex lock;
            bool isGivenUp = false;
            Variant result;
        };
        const auto shared = std::make_shared<Shared>();
        // The capture is by value, which copies the function, the arguments and the object pointer
        // although they are references here. A late call therefore never touches the caller's
        // stack, and its object still exists.
        threads::DirectVoidCallOnUIThread(
            [=] {
                // The member runs without the lock and writes to a local result. If it held the
                // lock, the caller would have to wait for it below, however long it took, and the
                // time limit would mean nothing.
                Variant result;
                inFunction(inArguments, result, *inObject);
                const std::lock_guard lock(shared->lock);
                // Test and store happen under one lock, so a result is either complete before the
                // caller takes it or dropped.
                if (!shared->isGivenUp) shared->result = std::move(result);
            },
            GetSynchronousTimeout());
        const std::lock_guard lock(shared->lock);
        shared->isGivenUp = true;
        // After a timeout this assigns a default-made Variant, so an earlier value of outResult
        // doesn't survive.
        outResult = std::move(shared->result);
    }

    const Function mGet, mSet;
};

/// The declaration functions for DefineObject of T, where its definition is the current one; elsewhere they do nothing.
/// Getters may return references; setters tell whether they took the value.
template <class T>
class ScriptObjectDefinitionBaseT : public ScriptObjectDefinitionBase {
public:
    using ScriptObjectDefinitionBase::ScriptObjectDefinitionBase;

    static void AddObjectFlag(std::uint32_t inFlag) {
        // The call goes through a base pointer and so reaches the base's member function, not this
        // static one again.
        if (ScriptObjectDefinitionBase* definition = GetCurrent()) definition->AddObjectFlag(inFlag);
    }

    template <class... P, class Member>
    static void AddConstructorItem(std::tuple<ParameterType<P>...> inParameters, Member inMember, std::uint32_t inFlags,
                                   const char* inHelp, const char* inSecondText) {
        // Checked here as well as in Add, because the item takes the name of the definition.
        // FindConstructor looks for the constructor under that same class name.
        if (const auto* definition = GetCurrent())
            Add(kItem_Constructor | inFlags, definition->GetName(), GetNames(inParameters), inHelp, inSecondText,
                MakeCall(PropertyType<bool>(), inParameters, inMember));
    }

    template <class Type, class Getter>
    static void AddReadOnlyPropertyItem(const char* inName, Type inType, Getter inGetter, bool inClassLevel,
                                        std::uint32_t inFlags, std::uint32_t inMoreFlags, const char* inHelp,
                                        const char* inSecondText) {
        Add(kItem_ReadOnlyProperty | GetLevel(inClassLevel) | inFlags | inMoreFlags, inName, {}, inHelp, inSecondText,
            MakeCall(inType, std::tuple<>(), inGetter));
    }

    template <class Type, class P, class Getter, class Setter>
    static void AddReadWritePropertyItem(const char* inName, Type inType, ParameterType<P> inParameter, Getter inGetter,
                                         Setter inSetter, bool inClassLevel, std::uint32_t inFlags,
                                         std::uint32_t inMoreFlags, const char* inHelp, const char* inSecondText) {
        // The getter takes no arguments. The setter takes its one value from argument 0, and the
        // bool it returns becomes the result of Set. The item itself lists no parameter names.
        Add(kItem_ReadWriteProperty | GetLevel(inClassLevel) | inFlags | inMoreFlags, inName, {}, inHelp, inSecondText,
            MakeCall(inType, std::tuple<>(), inGetter),
            MakeCall(PropertyType<bool>(), Parameters(std::move(inParameter)), inSetter));
    }

    template <class Type, class... P, class Member>
    static void AddMethodItem(const char* inName, Type inResult, std::tuple<ParameterType<P>...> inParameters,
                              Member inMember, bool inClassLevel, std::uint32_t inFlags, std::uint32_t inMoreFlags,
                              const char* inHelp, const char* inSecondText) {
        Add(kItem_Method | GetLevel(inClassLevel) | inFlags | inMoreFlags, inName, GetNames(inParameters), inHelp,
            inSecondText, MakeCall(inResult, inParameters, inMember));
    }

    template <class Value>
    static void AddConstantItem(const char* inName, const Value& inValue, bool inClassLevel, std::uint32_t inFlags,
                                const char* inHelp, const char* inSecondText) {
        ScriptObjectDefinitionBase* definition = GetCurrent();
        if (!definition) return;
        const auto constant = CreateVariant();
        // The value is converted once, at declaration, and each reader shares that variant.
        PropertyType<Value>().Validate(inValue, *constant);
        // AddProperty receives a temporary counted pointer, so an item refused because its name is
        // taken is released at the end of the statement.
        definition->AddProperty(new ScriptItemDefinition<T>(kItem_Constant | GetLevel(inClassLevel) | inFlags, inName,
                                                            constant, inHelp, inSecondText));
    }

private:
    using Function = typename ScriptItemDefinition<T>::Function;

    // Gives null when nothing is being filled on this thread, and also when the current definition
    // belongs to another class. If Door's functions are called while a Window class is being
    // filled, they don't add Door's items to Window.
    static ScriptObjectDefinitionBase* GetCurrent() {
        return dynamic_cast<ScriptObjectDefinitionBaseT*>(ScriptObjectDefinitionBase::sCurrent);
    }

    static std::uint32_t GetLevel(bool inClassLevel) { return inClassLevel ? std::uint32_t(kItem_ClassLevel) : 0; }

    template <class... P>
    static std::vector<UTF8String> GetNames(const std::tuple<ParameterType<P>...>& inParameters) {
        return std::apply([](const auto&... inParameter) { return std::vector<UTF8String>{inParameter.GetName()...}; },
                          inParameters);
    }

    /// Reads the arguments in order, calls the member with them, and writes its result.
    template <class Type, class... P, class Member>
    static Function MakeCall(Type inResult, std::tuple<ParameterType<P>...> inParameters, Member inMember) {
        // Copies the type, the parameters and the member, since the function is called long after
        // DefineObject has returned.
        return [=](const ArgumentList& inArguments, Variant& outResult, T& ioObject) {
            // All arguments are converted into values of their own before the member is called, so
            // a conversion that throws leaves the object untouched.
            const std::tuple<P...> arguments = Read(inParameters, inArguments, std::index_sequence_for<P...>());
            std::apply(
                [&](const P&... inValues) {
                    // std::invoke accepts a member function pointer as well as a callable that
                    // takes the object first. The result is passed straight on, so the member must
                    // return something; a void one doesn't compile.
                    inResult.Validate(std::invoke(inMember, ioObject, inValues...), outResult);
                },
                arguments);
        };
    }

    template <class... P, std::size_t... Index>
    static std::tuple<P...> Read(const std::tuple<ParameterType<P>...>& inParameters, const ArgumentList& inArguments,
                                 std::index_sequence<Index...>) {
        // The braces matter: they guarantee evaluation from left to right, so argument 0 is
        // validated before argument 1. With parentheses the order would be unspecified.
        return std::tuple<P...>{std::get<Index>(inParameters).Validate(Index, inArguments)...};
    }

    // Without a setter mSet stays empty, and Set on such an item does nothing.
    static void Add(std::uint32_t inFlags, const UTF8String& inName, std::vector<UTF8String> inParameters,
                    const char* inHelp, const char* inSecondText, Function inGet, Function inSet = {}) {
        if (ScriptObjectDefinitionBase* definition = GetCurrent())
            definition->AddProperty(new ScriptItemDefinition<T>(inFlags, inName, std::move(inParameters), inHelp,
                                                                inSecondText, std::move(inGet), std::move(inSet)));
    }
};

template <class T>
class ScriptObjectDefinition : public ScriptObjectDefinitionBaseT<T> {
public:
    ScriptObjectDefinition() : ScriptObjectDefinitionBaseT<T>(T::GetClassname(), T::GetDescription()) {
        // Flags are combined with OR, so those that DefineObject adds later don't remove this one.
        if constexpr (std::is_base_of_v<ScriptEventObject, T>) ScriptObjectDefinitionBase::AddObjectFlag(kObject_Event);
    }

    /// What a class declared before it threw stays.
    void DefineItems() override {
        // Makes this definition the one that GetCurrent returns. The former one comes back when
        // the scope ends, also after an exception, so nested filling works.
        const ScriptDefinitionContext context(*this);
        try {
            T::DefineObject();
        } catch (const std::exception&) {
        }
    }

    boost::intrusive_ptr<ScriptObject> CreateInstance(
        const boost::intrusive_ptr<ScriptContext>& inContext) const override {
        return Create(inContext, false);
    }
    boost::intrusive_ptr<ScriptObject> CreateFactoryInstance(
        const boost::intrusive_ptr<ScriptContext>& inContext) const override {
        return Create(inContext, true);
    }

private:
    // T needs a constructor without arguments. Script arguments play no part here; they reach the
    // object later through the constructor item.
    boost::intrusive_ptr<ScriptObject> Create(const boost::intrusive_ptr<ScriptContext>& inContext,
                                              bool inIsFactoryObject) const {
        if (!inContext) return nullptr;
        // Held by a counted pointer from the start, so an exception in a later step releases the
        // object.
        const boost::intrusive_ptr<ScriptObject> object = new T;
        object->SetContext(inContext);
        // This method is const but the object takes a non-const definition, hence the cast.
        object->SetDefinition(const_cast<ScriptObjectDefinition*>(this));
        if (inIsFactoryObject) object->SetFactoryObject();
        // Flags and components are read from the definition at this moment, so it must be filled
        // before objects are made from it.
        if (this->GetObjectFlags() & kObject_EventTarget) object->SetEventTarget();
        for (auto group = this->ComponentGroupsBegin(); group != this->ComponentGroupsEnd(); ++group)
            object->AddComponentGroup(*group);
        for (auto component = this->ComponentsBegin(); component != this->ComponentsEnd(); ++component)
            object->AddComponent(*component);
        return object;
    }
};

}  // namespace definition

namespace factory {

template <class T>
class ScriptObjectDefinitionInitiator : public ScriptObjectDefinitionInitiatorBase {
public:
    void Initiate() override {
        const DefinitionPtr definition = new definition::ScriptObjectDefinition<T>;
        // Filling comes before publishing, so that a lookup by name doesn't find a half-filled
        // class. If the name is already known, the earlier definition stays and this one is
        // released.
        definition->DefineItems();
        definition::ScriptDefinitions::GetInstance().AddObjectDefinition(definition->GetName(), definition);
    }
};

}  // namespace factory

}  // namespace lumscripting
