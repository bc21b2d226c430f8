/// Runs a script file over the engine's objects: script [file.js]. Without a file it runs tour.js from beside this
/// source.
///
/// Scripts see the engine's own classes, and what the application adds: here a console, and the volume envelope of a
/// fader.
#include "host/Host.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"
#include "vtbackend/layers/lumscripting/ScriptEngine.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/Scripting/KeyframeContainerProxy.h"

#include <fstream>
#include <iostream>
#include <sstream>

namespace {

/// A script class of the application's own.
class Console : public lumscripting::ScriptObject {
public:
    Console() : ScriptObject(GetClassname()) {}

    bool Print(vidavad::UTF8String inText) {
        std::cout << inText << "\n";
        return true;
    }

    static const char* GetClassname() { return "Console"; }
    static const char* GetDescription() { return "Where scripts write"; }
    static void DefineObject() {
        using namespace lumscripting;
        definition::ScriptObjectDefinitionBaseT<Console>::AddMethodItem(
            "print", PropertyType<bool>(), Parameters(ParameterType<UTF8String>("text")), &Console::Print, false, 0, 0,
            "Writes a line", nullptr);
    }
};

const lumscripting::factory::ScriptObjectDefinitionRegistrar kConsole(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<Console>);

void Run(const std::string& inScript) {
    const vtb::AudioFaderComponent::Ptr fader(
        new vtb::AudioFaderComponent(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000)));
    const boost::intrusive_ptr<vts::dom::KeyframeContainerProxy> volume(new vts::dom::KeyframeContainerProxy);
    volume->Initialize([fader] { return fader->GetAudioParameterList()->GetKeyframeContainer(0); });

    lumscripting::ScriptEngine engine;
    engine.SetGlobal("console", new Console);
    engine.SetGlobal("volume", volume);
    engine.Evaluate(inScript);  // throws what the script throws
}

}  // namespace

int main(int inCount, char** inArguments) {
    const std::string path = inCount > 1 ? inArguments[1] : SCRIPT_FOLDER "/tour.js";
    std::ifstream file(path);
    std::stringstream script;
    script << file.rdbuf();
    if (!file) {
        std::cerr << "cannot read " << path << "\n";
        return 1;
    }

    return host::RunWithEngine([&] { Run(script.str()); });
}
