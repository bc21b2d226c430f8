#include "vtbackend/Scripting/PeerLinkObject.h"

#include "vtbackend/layers/lumscripting/ScriptClass.h"

namespace vts::dom {

namespace {

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<PeerLinkObject>);

}  // namespace

boost::intrusive_ptr<lumscripting::ScriptObject> PeerLinkObject::CreateConnection(vidavad::UTF8String inName) {
    return lumscripting::factory::ScriptObjectFactory::GetInstance().CreateObject(GetContext(), inName.c_str(), false);
}

void PeerLinkObject::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<PeerLinkObject>;
    Definition::AddMethodItem("createConnection", PropertyType_TransferOwnership<boost::intrusive_ptr<ScriptObject>>(),
                              Parameters(ParameterType<UTF8String>("name")), &PeerLinkObject::CreateConnection, true,
                              0x100000, 0, "Create Connection.", "Create connection to the named PeerLnk object");
    Definition::AddConstantItem("TolvoServer", UTF8String("TolvoServer"), true, 0, "TolvoServer object identifier",
                                nullptr);
}

}  // namespace vts::dom
