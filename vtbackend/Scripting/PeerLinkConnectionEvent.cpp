#include "vtbackend/Scripting/PeerLinkConnectionEvent.h"

#include "vtbackend/layers/lumscripting/ScriptClass.h"

namespace vts::dom {

namespace {

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<PeerLinkConnectionEvent>);

}  // namespace

const vidavad::UTF8String PeerLinkConnectionEvent::kEventType_ServerConnectionStateChanged =
    "PeerLinkConnection.ConnectionEvent";

void PeerLinkConnectionEvent::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<PeerLinkConnectionEvent>;
    Definition::AddReadOnlyPropertyItem("isConnected", PropertyType<bool>(), &PeerLinkConnectionEvent::IsConnected,
                                        false, 0x100000, 0, "Return connection status.", "");
    Definition::AddReadOnlyPropertyItem("serverName", PropertyType<UTF16String>(), &PeerLinkConnectionEvent::GetName,
                                        false, 0x100000, 0, "Return server name.", "");
    Definition::AddConstantItem(
        "EVENT_CONNECTION", kEventType_ServerConnectionStateChanged, true, 0,
        "Connection state to PeerLynk server object changed event type",
        "An event with this type is propagated if the connection state to a PeerLynk server object has changed");
}

}  // namespace vts::dom
