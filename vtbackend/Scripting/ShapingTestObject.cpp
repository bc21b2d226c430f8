/*
 * Gives scripts checked access to a dither that is owned jointly with the application. Script
 * calls arrive at the small methods of the class, which pass a pointer to the matching dither
 * member to Set or Get. Both check the connection before they touch the dither, so a missing one
 * ends in a script exception and not in a null access. DefineObject ties the script names to these
 * methods.
 */
#include "vtbackend/Scripting/ShapingTestObject.h"

#include "vtbackend/layers/lumscripting/ScriptClass.h"

#include <cmath>

namespace vts::dom {

namespace {

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<ShapingTestObject>);

}  // namespace

// Connected but not yet initialized counts as not connected. The test is made on each call, since
// the dither may be exchanged or dropped between calls.
void ShapingTestObject::ValidateCoreObject() const {
    if (!mDither || !mDither->IsInitialized())
        throw lumscripting::ScriptException(lumscripting::ScriptExceptionType::kNotConnected);
}

bool ShapingTestObject::SetAdaptLevels(double inNoiseBelowSignal, double inMaxSafeLevel) {
    ValidateCoreObject();
    mDither->SetAdaptiveParams(inNoiseBelowSignal, inMaxSafeLevel);
    return true;
}

bool ShapingTestObject::Set(void (dsp::Dither::*inSetter)(double), double inValue) {
    ValidateCoreObject();
    (*mDither.*inSetter)(inValue);
    // The result is true whenever the call returns at all; failure is told by the exception.
    return true;
}

double ShapingTestObject::Get(double (dsp::Dither::*inGetter)() const) const {
    ValidateCoreObject();
    // Adding a half before floor rounds to the nearest step, with halves going up: 0.1234 becomes
    // 123.4, then 123.9, then 123, and gives 0.123.
    return std::floor((*mDither.*inGetter)() * 1000.0 + 0.5) / 1000.0;
}

void ShapingTestObject::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<ShapingTestObject>;
    const auto addMethod = [](const char* inName, auto inResult, auto inParameters, auto inMember) {
        Definition::AddMethodItem(inName, inResult, inParameters, inMember, false, 0x100000, 0x10000,
                                  "SHORT DESCRIPTION HERE", "");
    };
    const PropertyType<bool> done;
    const PropertyType<double> number;
    const auto parameter = [](const char* inName) { return Parameters(ParameterType<double>(inName)); };
    Definition::AddObjectFlag(0x10000);
    addMethod("setAdaptLevels", done,
              Parameters(ParameterType<double>("noiseBelowSignal"), ParameterType<double>("maxSafeLevel")),
              &ShapingTestObject::SetAdaptLevels);
    addMethod("setStrength", done, parameter("strength"), &ShapingTestObject::SetShapingStrength);
    addMethod("getStrength", number, Parameters(), &ShapingTestObject::GetShapingStrength);
    addMethod("setCrossover", done, parameter("crossover"), &ShapingTestObject::SetShapingCrossover);
    addMethod("setMaxBoost", done, parameter("maxBoost"), &ShapingTestObject::SetShapingMaxBoost);
    addMethod("getMaxBoost", number, Parameters(), &ShapingTestObject::GetShapingMaxBoost);
    addMethod("setMaxCut", done, parameter("maxCut"), &ShapingTestObject::SetShapingMaxCut);
    addMethod("getMaxCut", number, Parameters(), &ShapingTestObject::GetShapingMaxCut);
}

}  // namespace vts::dom
