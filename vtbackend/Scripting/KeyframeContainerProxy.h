/// The script class "KeyframeContainer": the keyframes of one automated parameter.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"
#include "vtbackend/layers/vtc/Keyframes.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <vector>

namespace vts::dom {

/// It asks for the container at every use and never keeps it, so a line that is gone stays gone.
class KeyframeContainerProxy : public lumscripting::ScriptObject {
public:
    using ContainerFunction = boost::function<boost::intrusive_ptr<vtc::KeyframeContainer>()>;

    KeyframeContainerProxy() : ScriptObject(GetClassname()) {}

    /// The function gives the line's container, or null once the line is gone. It is called on the scripting thread.
    void Initialize(const ContainerFunction& inGetContainer) { mGetContainer = inGetContainer; }

    static const char* GetClassname() { return "KeyframeContainer"; }
    static const char* GetDescription() {
        return "Represents a single automation line either on a track or an audio clip node. Provides functionality to "
               "add and remove keyframes.";
    }
    static void DefineObject();

private:
    bool InsertKeyFrame(int inSample, float inValue);
    bool AreSplinesEnabled();
    bool ReadOnly();
    std::vector<boost::intrusive_ptr<lumscripting::AnonObject>> GetKeyframes();

    ContainerFunction mGetContainer;
};

}  // namespace vts::dom
