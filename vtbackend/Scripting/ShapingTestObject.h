/// The script class "Shaping": tunes the noise shaping of a dither that the application connects.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"

#include <boost/shared_ptr.hpp>

namespace dsp {
class Dither;
}

namespace vts::dom {

/// Without a dither that is ready, every method throws. Connecting is for the application, while no script runs.
class ShapingTestObject : public lumscripting::ScriptObject {
public:
    ShapingTestObject();

    void Connect(boost::shared_ptr<dsp::Dither> inDither);
    void Disconnect();

    static const char* GetClassname() { return "Shaping"; }
    static const char* GetDescription() { return "CLASS DESCRIPTION HERE"; }
    static void DefineObject();

private:
    void ValidateCoreObject() const;
    bool SetAdaptLevels(double inNoiseBelowSignal, double inMaxSafeLevel);
    bool SetShapingStrength(double inStrength);
    double GetShapingStrength();  // getters round to the nearest thousandth
    bool SetShapingCrossover(double inFrequency);
    bool SetShapingMaxBoost(double inDecibels);
    double GetShapingMaxBoost();
    bool SetShapingMaxCut(double inDecibels);
    double GetShapingMaxCut();

    boost::shared_ptr<dsp::Dither> mDither;
};

}  // namespace vts::dom
