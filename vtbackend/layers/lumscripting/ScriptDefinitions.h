/// What script classes offer, and how the engine finds and makes them.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace lumscripting::definition {

enum ItemFlags : std::uint32_t {
    kItem_ReadOnlyProperty = 0x01,
    kItem_ReadWriteProperty = 0x02,
    kItem_Method = 0x04,
    kItem_ClassLevel = 0x40,
    kItem_Constructor = 0x80,
    kItem_Constant = 0x101,
    kItem_OnUIThread = 0x200000  // calls run there, while the script waits
};

enum ObjectFlags : std::uint32_t { kObject_Event = 0x200, kObject_EventTarget = 0x400 };

boost::shared_ptr<Variant> CreateVariant();

/// A property, method, constructor or constant.
class ScriptItemDefinitionBase : public vidavad::utility::RefCountedObject {
public:
    /// Texts are for people; the second is longer, and may be null.
    ScriptItemDefinitionBase(std::uint32_t inFlags, UTF8String inName, std::vector<UTF8String> inParameters,
                             const char* inHelp, const char* inSecondText);
    ScriptItemDefinitionBase(std::uint32_t inFlags, UTF8String inName, boost::shared_ptr<const Variant> inConstant,
                             const char* inHelp, const char* inSecondText);

    std::uint32_t GetFlags() const { return mFlags; }
    const UTF8String& GetName() const { return mName; }
    const std::vector<UTF8String>& GetParameters() const { return mParameters; }  // their names
    const boost::shared_ptr<const Variant>& GetConstant() const { return mConstant; }
    const UTF8String& GetHelp() const { return mHelp; }
    const UTF8String& GetSecondText() const { return mSecondText; }
    int GetSynchronousTimeout() const { return 10000; }  // milliseconds, for calls on the user-interface thread

    /// Reads a property or calls a method. Null arguments and objects of another class have no effect.
    virtual void Get(const ArgumentList* inArguments, Variant* outResult, ScriptObject* inObject) const = 0;
    virtual void Set(const ArgumentList* inArguments, Variant* outResult, ScriptObject* inObject) const = 0;

private:
    std::uint32_t mFlags;
    UTF8String mName;
    std::vector<UTF8String> mParameters;
    boost::shared_ptr<const Variant> mConstant;
    UTF8String mHelp, mSecondText;
};
using ItemPtr = boost::intrusive_ptr<ScriptItemDefinitionBase>;

/// One script class. It is filled once, when the first engine starts, and never changes after that.
class ScriptObjectDefinitionBase : public vidavad::utility::RefCountedObject {
public:
    ScriptObjectDefinitionBase(UTF8String inName, UTF8String inDescription)
        : mName(std::move(inName)), mDescription(std::move(inDescription)) {}
    ScriptObjectDefinitionBase(const ScriptObjectDefinitionBase&) = delete;

    const UTF8String& GetName() const { return mName; }
    const UTF8String& GetDescription() const { return mDescription; }
    std::uint32_t GetObjectFlags() const { return mFlags; }
    void AddObjectFlag(std::uint32_t inFlag) { mFlags |= inFlag; }
    /// An item of any kind. Of two with one name the first stays.
    void AddProperty(const ItemPtr& inItem) {
        if (!FindItem(inItem->GetName())) mItems.push_back(inItem);
    }
    const std::vector<ItemPtr>& GetItems() const { return mItems; }
    ItemPtr FindItem(const UTF8String& inName) const;
    const ScriptItemDefinitionBase* FindConstructor() const;  // null when scripts can't construct the class

    void AddComponentGroup(const UTF8String& inName) { mComponentGroups.push_back(inName); }
    auto ComponentGroupsBegin() const { return mComponentGroups.begin(); }
    auto ComponentGroupsEnd() const { return mComponentGroups.end(); }
    void AddComponent(const DefinitionPtr& inDefinition) { mComponents.push_back(inDefinition); }
    auto ComponentsBegin() const { return mComponents.begin(); }
    auto ComponentsEnd() const { return mComponents.end(); }

    virtual void DefineItems() = 0;
    /// Null without a context.
    virtual boost::intrusive_ptr<ScriptObject> CreateInstance(
        const boost::intrusive_ptr<ScriptContext>& inContext) const = 0;
    virtual boost::intrusive_ptr<ScriptObject> CreateFactoryInstance(
        const boost::intrusive_ptr<ScriptContext>& inContext) const = 0;

    /// The definition that is being filled on this thread, or null.
    static thread_local ScriptObjectDefinitionBase* sCurrent;

private:
    UTF8String mName, mDescription;
    std::uint32_t mFlags = 0;
    std::vector<ItemPtr> mItems;
    std::vector<UTF8String> mComponentGroups;
    std::vector<DefinitionPtr> mComponents;
};

/// Makes a definition the current one while it lives.
class ScriptDefinitionContext {
public:
    explicit ScriptDefinitionContext(ScriptObjectDefinitionBase& inDefinition)
        : mBefore(std::exchange(ScriptObjectDefinitionBase::sCurrent, &inDefinition)) {}
    ~ScriptDefinitionContext() { ScriptObjectDefinitionBase::sCurrent = mBefore; }
    ScriptDefinitionContext(const ScriptDefinitionContext&) = delete;

private:
    ScriptObjectDefinitionBase* const mBefore;
};

/// All script classes of the process. Engines read it; it is written while the first one starts.
class ScriptDefinitions {
public:
    static ScriptDefinitions& GetInstance();
    void AddObjectDefinition(const UTF8String& inName, const DefinitionPtr& inDefinition) {
        mDefinitions.emplace(inName, inDefinition);
    }
    DefinitionPtr Find(const UTF8String& inName) const;  // null for an unknown class
    const std::map<UTF8String, DefinitionPtr>& GetAll() const { return mDefinitions; }

private:
    std::map<UTF8String, DefinitionPtr> mDefinitions;
};

}  // namespace lumscripting::definition

namespace lumscripting::factory {

class ScriptDefinitionInitiatorBase : public vidavad::utility::RefCountedObject {
public:
    virtual void Initiate() = 0;
};
class ScriptObjectDefinitionInitiatorBase : public ScriptDefinitionInitiatorBase {};

/// A static object of this kind registers a script class while its library loads. The definition itself is built when
/// an engine starts.
class ScriptObjectDefinitionRegistrar {
public:
    explicit ScriptObjectDefinitionRegistrar(ScriptObjectDefinitionInitiatorBase* inInitiator);
};

/// Builds the definitions of all classes that were registered since the last call.
void InitiateDefinitions();

class ScriptObjectFactory {
public:
    static ScriptObjectFactory& GetInstance();
    /// Null for an unknown class.
    boost::intrusive_ptr<ScriptObject> CreateObject(const boost::intrusive_ptr<ScriptContext>& inContext,
                                                    const char* inClassname, bool inIsFactoryObject) const;
};

}  // namespace lumscripting::factory
