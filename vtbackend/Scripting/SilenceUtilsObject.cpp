/*
 * Passes two process-wide switches for silence on to the engine. The registrar announces the
 * class, DefineObject names its two items, and each call goes straight to the engine's function
 * and returns its result. The objects hold no state of their own.
 */
#include "vtbackend/Scripting/SilenceUtilsObject.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"

namespace vts::dom {

namespace {

// Being at namespace scope, this registers the class during static initialization, without a call
// from elsewhere.
const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<SilenceUtilsObject>);

}  // namespace

bool SilenceUtilsObject::UseDeterministicNoiseBuffer() {
    return vtb::SilenceUtils::UseDeterministicNoiseBuffer();
}

bool SilenceUtilsObject::UseTrueSilenceInsteadOfNoise() {
    return vtb::SilenceUtils::UseTrueSilenceInsteadOfNoise();
}

void SilenceUtilsObject::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<SilenceUtilsObject>;
    Definition::AddObjectFlag(0x10000);
    // Both items are registered with true, and scripts find them on the class and not on its
    // prototype, so they call them without constructing an object.
    Definition::AddMethodItem("useDeterministicNoiseBuffer", PropertyType<bool>(), Parameters(),
                              &SilenceUtilsObject::UseDeterministicNoiseBuffer, true, 0x400000, 0x10000,
                              "From now on use a deterministic noise buffer. This needs to be called only once. Velto "
                              "needs to be restarted to get back to the default behaviour.",
                              nullptr);
    Definition::AddMethodItem("useTrueSilenceInsteadOfNoise", PropertyType<bool>(), Parameters(),
                              &SilenceUtilsObject::UseTrueSilenceInsteadOfNoise, true, 0x400000, 0x10000,
                              "From now on use silence instead of noise buffer. This needs to be called only once. "
                              "Velto needs to be restarted to get back to the default behaviour.",
                              nullptr);
}

}  // namespace vts::dom
