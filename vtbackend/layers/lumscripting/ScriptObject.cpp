#include "vtbackend/layers/lumscripting/ScriptObject.h"

#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptThreads.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace lumscripting {

ScriptContext::ScriptContext(std::size_t inMostMemory, Collect inCollect)
    : mMostMemory(inMostMemory), mCollect(std::move(inCollect)) {}

void ScriptContext::BeginScript() {
    constexpr std::size_t kReserve = 1 << 20;
    if (mUsedMemory + kReserve > mMostMemory) mCollect();
    mMemoryLimit = std::max(mMostMemory, mUsedMemory + kReserve);
}

bool ScriptContext::TakeMemory(std::size_t inBytes) {
    const std::size_t used = mUsedMemory;
    if (inBytes > mMemoryLimit || used > mMemoryLimit - inBytes) return false;
    mUsedMemory += inBytes;
    return true;
}

bool ScriptContext::TakeMemoryForCall(std::size_t inBytes) {
    if (TakeMemory(inBytes)) return true;
    if (!mCollect || !threads::IsCurrentThreadExecutorScriptingThread()) return false;
    mCollect();
    return TakeMemory(inBytes);
}

ScriptMemory::ScriptMemory(boost::intrusive_ptr<ScriptContext> inContext, std::size_t inBytes) {
    if (inContext && !inContext->TakeMemoryForCall(inBytes)) throw ScriptException("alloc failed");
    mContext = std::move(inContext);
    mBytes = inBytes;
}

ScriptMemory::~ScriptMemory() {
    if (mContext) mContext->GiveMemoryBack(mBytes);
}

ScriptMemory& ScriptMemory::operator=(ScriptMemory&& ioOther) noexcept {
    std::swap(mContext, ioOther.mContext);
    std::swap(mBytes, ioOther.mBytes);
    return *this;
}

struct ScriptObject::State {
    vidavad::UTF8String classname;
    DefinitionPtr definition;
    std::vector<DefinitionPtr> components;
    std::vector<vidavad::UTF8String> componentGroups;
    void* adapter = nullptr;
    bool isFactoryObject = false, isEventTarget = false, isOwner = false;
    std::atomic<bool> isValid = true;  // a host may invalidate what it is about to hand to its first engine
};

ScriptObject::ScriptObject(const char* inClassname) : mState(std::make_unique<State>()) {
    mState->classname = inClassname;
}

ScriptObject::~ScriptObject() = default;

void ScriptObject::SetDefinition(const DefinitionPtr& inDefinition) {
    mState->definition = inDefinition;
}

DefinitionPtr ScriptObject::GetDefinition() const {
    return mState->definition;
}

void ScriptObject::AddComponent(const DefinitionPtr& inDefinition) {
    mState->components.push_back(inDefinition);
}

void ScriptObject::AddComponentGroup(const vidavad::UTF8String& inName) {
    mState->componentGroups.push_back(inName);
}

void ScriptObject::SetFactoryObject() {
    mState->isFactoryObject = true;
}

bool ScriptObject::IsFactoryObject() const {
    return mState->isFactoryObject;
}

void ScriptObject::SetEventTarget() {
    mState->isEventTarget = true;
}

bool ScriptObject::IsEventTarget() const {
    return mState->isEventTarget;
}

void ScriptObject::SetObjectOwner(bool inIsOwner) {
    mState->isOwner = inIsOwner;
}

bool ScriptObject::IsObjectOwner() const {
    return mState->isOwner;
}

void ScriptObject::SetAdapter(void* inAdapter) {
    mState->adapter = inAdapter;
}

void* ScriptObject::GetAdapter() const {
    return mState->adapter;
}

void ScriptObject::ClearAdapter() {
    mState->adapter = nullptr;
}

bool ScriptObject::HasAdapter() const {
    return mState->adapter != nullptr;
}

void ScriptObject::Invalidate() {
    mState->isValid = false;
}

bool ScriptObject::IsEqual(const boost::intrusive_ptr<ScriptObject>& inOther) const {
    return inOther.get() == this;
}

void ScriptObject::DoCreatePendingAdapter() {}

void ScriptObject::InitializePendingAdapter() {}

const vidavad::UTF8String& ScriptObject::GetScriptClassname() const {
    return mState->classname;
}

bool ScriptObject::IsValid() const {
    return mState->isValid;
}

}  // namespace lumscripting
