/// The script class "PeerLink": makes connections to server objects of the application.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vts::dom {

class PeerLinkObject : public lumscripting::ScriptObject {
public:
    PeerLinkObject() : ScriptObject(GetClassname()) {}

    /// An object of the script class of that name, which the application registers; null when there is none.
    boost::intrusive_ptr<lumscripting::ScriptObject> CreateConnection(vidavad::UTF8String inName);

    static const char* GetClassname() { return "PeerLink"; }
    static const char* GetDescription() { return "PeerLink provides access to PeerLink objects."; }
    static void DefineObject();
};

}  // namespace vts::dom
