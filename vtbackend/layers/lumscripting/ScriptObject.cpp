/*
 * Counts the memory that scripts use against a limit and holds the plain state of script objects.
 * BeginScript sets the limit, and a ScriptMemory takes its bytes from the context when built and
 * gives them back when destroyed.
 */
#include "vtbackend/layers/lumscripting/ScriptObject.h"

#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"
#include "vtbackend/layers/lumscripting/ScriptThreads.h"

#include <algorithm>

namespace lumscripting {

void ScriptContext::BeginScript() {
    constexpr std::size_t kReserve = 1 << 20;
    if (mUsedMemory + kReserve > mMostMemory) mCollect();
    // The limit may rise above mMostMemory: with 64 MiB allowed and 64 MiB still used, it becomes
    // 65 MiB.
    mMemoryLimit = std::max(mMostMemory, mUsedMemory + kReserve);
}

bool ScriptContext::TakeMemory(std::size_t inBytes) {
    const std::size_t used = mUsedMemory;
    // Subtracting avoids a sum that could overflow, and the first test keeps the subtraction from
    // wrapping.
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
    // A throw here means that the destructor never runs, so bytes that were not taken are not
    // given back.
    if (inContext && !inContext->TakeMemoryForCall(inBytes)) throw ScriptException("alloc failed");
    mContext = std::move(inContext);
    mBytes = inBytes;
}

ScriptMemory& ScriptMemory::operator=(ScriptMemory&& ioOther) noexcept {
    // The bytes held so far pass to ioOther, whose destructor gives them back.
    std::swap(mContext, ioOther.mContext);
    std::swap(mBytes, ioOther.mBytes);
    return *this;
}

ScriptObject::ScriptObject(const char* inClassname) : mClassname(inClassname) {}
ScriptObject::~ScriptObject() = default;

void ScriptObject::SetDefinition(const DefinitionPtr& inDefinition) {
    mDefinition = inDefinition;
}

DefinitionPtr ScriptObject::GetDefinition() const {
    return mDefinition;
}

void ScriptObject::AddComponent(const DefinitionPtr& inDefinition) {
    mComponents.push_back(inDefinition);
}

}  // namespace lumscripting
