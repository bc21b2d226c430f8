/// The objects that scripts hold, and the engine that they belong to.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <memory>

namespace lumscripting {

namespace definition {
class ScriptObjectDefinitionBase;
}
using DefinitionPtr = boost::intrusive_ptr<definition::ScriptObjectDefinitionBase>;

/// Stands for one engine, and outlives it with the last of its objects.
class ScriptContext : public vidavad::utility::RefCountedObject {};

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
    virtual void AddComponentGroup(const vidavad::UTF8String& inName);
    virtual void SetFactoryObject();
    virtual bool IsFactoryObject() const;  // it serves the class-level items
    virtual void SetEventTarget();
    virtual bool IsEventTarget() const;
    virtual void SetObjectOwner(bool inIsOwner);
    virtual bool IsObjectOwner() const;
    virtual void SetAdapter(void* inAdapter);  // the engine's own object for this one: same object, same identity
    virtual void* GetAdapter() const;
    virtual void ClearAdapter();
    virtual bool HasAdapter() const;
    virtual void Invalidate();  // item calls from scripts throw from now on
    virtual bool IsEqual(const boost::intrusive_ptr<ScriptObject>& inOther) const;  // identity
    virtual void DoCreatePendingAdapter();
    virtual void InitializePendingAdapter();

    const vidavad::UTF8String& GetScriptClassname() const;
    bool IsValid() const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

class ScriptEventObject : public ScriptObject {
public:
    using ScriptObject::ScriptObject;
    virtual void SetEventType(const vidavad::UTF8String& inType);
    const vidavad::UTF8String& GetEventType() const { return mType; }

private:
    vidavad::UTF8String mType;
};

}  // namespace lumscripting
