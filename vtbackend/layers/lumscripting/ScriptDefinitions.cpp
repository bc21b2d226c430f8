/*
 * Keeps the process-wide list of script classes and builds it in two stages. Registrars put
 * initiators into a waiting list, and InitiateDefinitions later takes that list and runs it, which
 * fills ScriptDefinitions. The factory then looks up a class by name and lets its definition make
 * the object, so a class is unknown to it until its initiator has run.
 */
#include "vtbackend/layers/lumscripting/ScriptDefinitions.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace lumscripting::definition {

boost::shared_ptr<Variant> CreateVariant() {
    return boost::make_shared<Variant>();
}

ScriptItemDefinitionBase::ScriptItemDefinitionBase(std::uint32_t inFlags, UTF8String inName,
                                                   std::vector<UTF8String> inParameters, const char* inHelp,
                                                   const char* inSecondText)
    : mFlags(inFlags),
      mName(std::move(inName)),
      mParameters(std::move(inParameters)),
      mHelp(inHelp),
      mSecondText(inSecondText ? inSecondText : "") {}

ScriptItemDefinitionBase::ScriptItemDefinitionBase(std::uint32_t inFlags, UTF8String inName,
                                                   boost::shared_ptr<const Variant> inConstant, const char* inHelp,
                                                   const char* inSecondText)
    : ScriptItemDefinitionBase(inFlags, std::move(inName), std::vector<UTF8String>(), inHelp, inSecondText) {
    // Assigned in the body because a delegating constructor can't initialize members itself.
    mConstant = std::move(inConstant);
}

// One pointer for each thread, so threads that fill definitions at the same time don't disturb
// each other.
thread_local ScriptObjectDefinitionBase* ScriptObjectDefinitionBase::sCurrent = nullptr;

// Searches in order of declaration. AddProperty calls it before adding, which keeps names unique.
ItemPtr ScriptObjectDefinitionBase::FindItem(const UTF8String& inName) const {
    const auto found =
        std::find_if(mItems.begin(), mItems.end(), [&](const ItemPtr& inItem) { return inItem->GetName() == inName; });
    return found == mItems.end() ? ItemPtr() : *found;
}

const ScriptItemDefinitionBase* ScriptObjectDefinitionBase::FindConstructor() const {
    const ItemPtr item = FindItem(mName);
    // The flag is tested because another item may have taken the class name first. The bare
    // pointer stays valid after the local one is gone, since mItems holds the item too.
    return item && item->GetFlags() & kItem_Constructor ? item.get() : nullptr;
}

ScriptDefinitions& ScriptDefinitions::GetInstance() {
    static ScriptDefinitions sInstance;
    return sInstance;
}

DefinitionPtr ScriptDefinitions::Find(const UTF8String& inName) const {
    const auto found = mDefinitions.find(inName);
    return found == mDefinitions.end() ? DefinitionPtr() : found->second;
}

}  // namespace lumscripting::definition

namespace lumscripting::factory {

namespace {

struct Waiting {
    std::mutex lock;  // libraries may load on any thread
    std::vector<boost::intrusive_ptr<ScriptObjectDefinitionInitiatorBase>> initiators;
};

// A local static is made on first use, so registrars in other source files can run in any order
// during static initialization.
Waiting& GetWaiting() {
    static Waiting sWaiting;
    return sWaiting;
}

}  // namespace

ScriptObjectDefinitionRegistrar::ScriptObjectDefinitionRegistrar(ScriptObjectDefinitionInitiatorBase* inInitiator) {
    Waiting& waiting = GetWaiting();
    const std::lock_guard lock(waiting.lock);
    waiting.initiators.emplace_back(inInitiator);
}

void InitiateDefinitions() {
    std::vector<boost::intrusive_ptr<ScriptObjectDefinitionInitiatorBase>> initiators;
    {
        Waiting& waiting = GetWaiting();
        const std::lock_guard lock(waiting.lock);
        // The list is emptied under the lock but run without it. An initiator may thus register
        // another class without a deadlock; that one waits for the next call.
        initiators.swap(waiting.initiators);
    }
    for (const auto& initiator : initiators) initiator->Initiate();
}

ScriptObjectFactory& ScriptObjectFactory::GetInstance() {
    static ScriptObjectFactory sInstance;
    return sInstance;
}

boost::intrusive_ptr<ScriptObject> ScriptObjectFactory::CreateObject(
    const boost::intrusive_ptr<ScriptContext>& inContext, const char* inClassname, bool inIsFactoryObject) const {
    // A known class still gives null when the context is null.
    const DefinitionPtr definition = definition::ScriptDefinitions::GetInstance().Find(inClassname);
    if (!definition) return nullptr;
    return inIsFactoryObject ? definition->CreateFactoryInstance(inContext) : definition->CreateInstance(inContext);
}

}  // namespace lumscripting::factory
