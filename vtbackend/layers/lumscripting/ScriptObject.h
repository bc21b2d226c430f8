/// The objects that scripts hold, and the engine that they belong to.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <utility>
#include <vector>

namespace lumscripting {

namespace definition {
class ScriptObjectDefinitionBase;
}
using DefinitionPtr = boost::intrusive_ptr<definition::ScriptObjectDefinitionBase>;

/// Stands for one engine, and outlives it with the last of its objects. Counts the memory that its scripts use: the
/// interpreter's, and what objects take for them.
class ScriptContext : public vidavad::utility::RefCountedObject {
public:
    using Collect = boost::function<void()>;

    /// inCollect lets go of what no script can reach any more, until the engine ends.
    ScriptContext(std::size_t inMostMemory, Collect inCollect)
        : mMostMemory(inMostMemory), mCollect(std::move(inCollect)) {}
    void EndEngine() { mCollect.clear(); }

    /// Called before a script runs. It gets some memory also when others have used it up.
    void BeginScript();
    bool TakeMemory(std::size_t inBytes);  // false: beyond the limit
    void GiveMemoryBack(std::size_t inBytes) { mUsedMemory -= inBytes; }
    /// As TakeMemory, for the calls of scripts; it collects first when there is too little.
    bool TakeMemoryForCall(std::size_t inBytes);

private:
    const std::size_t mMostMemory;
    Collect mCollect;
    std::size_t mMemoryLimit = mMostMemory;
    std::atomic<std::size_t> mUsedMemory = 0;  // objects may go on any thread
};

/// Memory that an object takes for a script outside the interpreter, counted while this lives.
class ScriptMemory {
public:
    ScriptMemory() = default;
    /// Throws a ScriptException when it is more than scripts may use. Without a context nobody counts.
    ScriptMemory(boost::intrusive_ptr<ScriptContext> inContext, std::size_t inBytes);
    ~ScriptMemory() {
        if (mContext) mContext->GiveMemoryBack(mBytes);
    }
    ScriptMemory(ScriptMemory&& ioOther) noexcept { *this = std::move(ioOther); }
    ScriptMemory& operator=(ScriptMemory&& ioOther) noexcept;

private:
    boost::intrusive_ptr<ScriptContext> mContext;
    std::size_t mBytes = 0;
};

class ScriptObjectBase : public vidavad::utility::RefCountedObject {
public:
    void SetContext(boost::intrusive_ptr<ScriptContext> inContext) { mContext = std::move(inContext); }
    const boost::intrusive_ptr<ScriptContext>& GetContext() const { return mContext; }

private:
    boost::intrusive_ptr<ScriptContext> mContext;
};

/// The base of all script classes. Scripts reach its members only through the items of its definition.
/// Everything here belongs to the scripting thread, except reference counting.
class ScriptObject : public ScriptObjectBase {
public:
    explicit ScriptObject(const char* inClassname);
    ~ScriptObject() override;
    virtual void SetDefinition(const DefinitionPtr& inDefinition);
    virtual DefinitionPtr GetDefinition() const;
    virtual void AddComponent(const DefinitionPtr& inDefinition);
    virtual void AddComponentGroup(const vidavad::UTF8String& inName) { mComponentGroups.push_back(inName); }
    virtual void SetFactoryObject() { mIsFactoryObject = true; }
    virtual bool IsFactoryObject() const { return mIsFactoryObject; }  // it serves the class-level items
    virtual void SetEventTarget() { mIsEventTarget = true; }
    virtual bool IsEventTarget() const { return mIsEventTarget; }
    virtual void SetObjectOwner(bool inIsOwner) { mIsOwner = inIsOwner; }
    virtual bool IsObjectOwner() const { return mIsOwner; }
    // The engine's own object for this one: same object, same identity.
    virtual void SetAdapter(void* inAdapter) { mAdapter = inAdapter; }
    virtual void* GetAdapter() const { return mAdapter; }
    virtual void ClearAdapter() { mAdapter = nullptr; }
    virtual bool HasAdapter() const { return mAdapter != nullptr; }
    virtual void Invalidate() { mIsValid = false; }  // item calls from scripts throw from now on
    virtual bool IsEqual(const boost::intrusive_ptr<ScriptObject>& inOther) const { return inOther.get() == this; }
    virtual void DoCreatePendingAdapter() {}
    virtual void InitializePendingAdapter() {}

    const vidavad::UTF8String& GetScriptClassname() const { return mClassname; }
    bool IsValid() const { return mIsValid; }

private:
    const vidavad::UTF8String mClassname;
    DefinitionPtr mDefinition;
    std::vector<DefinitionPtr> mComponents;
    std::vector<vidavad::UTF8String> mComponentGroups;
    void* mAdapter = nullptr;
    bool mIsFactoryObject = false, mIsEventTarget = false, mIsOwner = false;
    std::atomic<bool> mIsValid = true;  // a host may invalidate what it is about to hand to its first engine
};

class ScriptEventObject : public ScriptObject {
public:
    using ScriptObject::ScriptObject;
    virtual void SetEventType(const vidavad::UTF8String& inType) { mType = inType; }
    const vidavad::UTF8String& GetEventType() const { return mType; }

private:
    vidavad::UTF8String mType;
};

}  // namespace lumscripting
