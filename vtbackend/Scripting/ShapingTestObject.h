/// The script class "Shaping": tunes the noise shaping of a dither that the application connects.
#pragma once

#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/lumscripting/ScriptObject.h"

#include <boost/shared_ptr.hpp>

#include <utility>

namespace vts::dom {

/// Without a dither that is ready, every method throws. Connecting is for the application, while no script runs.
class ShapingTestObject : public lumscripting::ScriptObject {
public:
    ShapingTestObject() : ScriptObject(GetClassname()) {}

    void Connect(boost::shared_ptr<dsp::Dither> inDither) { mDither = std::move(inDither); }
    void Disconnect() { mDither.reset(); }

    static const char* GetClassname() { return "Shaping"; }
    static const char* GetDescription() { return "CLASS DESCRIPTION HERE"; }
    static void DefineObject();

private:
    void ValidateCoreObject() const;
    bool SetAdaptLevels(double inNoiseBelowSignal, double inMaxSafeLevel);
    bool SetShapingStrength(double inStrength) { return Set(&dsp::Dither::SetStrength, inStrength); }
    double GetShapingStrength() { return Get(&dsp::Dither::GetStrength); }
    bool SetShapingCrossover(double inFrequency) { return Set(&dsp::Dither::SetCrossoverHz, inFrequency); }
    bool SetShapingMaxBoost(double inDecibels) { return Set(&dsp::Dither::SetBoostBy, inDecibels); }
    double GetShapingMaxBoost() { return Get(&dsp::Dither::GetBoostBy); }
    bool SetShapingMaxCut(double inDecibels) { return Set(&dsp::Dither::SetCutBy, inDecibels); }
    double GetShapingMaxCut() { return Get(&dsp::Dither::GetCutBy); }

    bool Set(void (dsp::Dither::*inSetter)(double), double inValue);
    double Get(double (dsp::Dither::*inGetter)() const) const;  // to the nearest thousandth

    boost::shared_ptr<dsp::Dither> mDither;
};

}  // namespace vts::dom
