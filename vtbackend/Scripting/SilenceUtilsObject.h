/// The script class "SilenceUtils": makes what stands for silence the same in every run.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"

namespace vts::dom {

class SilenceUtilsObject : public lumscripting::ScriptObject {
public:
    SilenceUtilsObject() : ScriptObject(GetClassname()) {}

    // Both hold for the rest of the process, and give true.
    bool UseDeterministicNoiseBuffer();
    bool UseTrueSilenceInsteadOfNoise();

    static const char* GetClassname() { return "SilenceUtils"; }
    static const char* GetDescription() {
        return "Supports deterministic initialization of the noise buffer. This makes automated tests return the same "
               "output in every test run.";
    }
    static void DefineObject();
};

}  // namespace vts::dom
