/// The script class "PeerLinkConnectionEvent".
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/vidavad/Types.h"

namespace vts::dom {

/// Tells scripts that the connection to a server object came or went. The application makes, fills and sends it.
class PeerLinkConnectionEvent : public lumscripting::ScriptEventObject {
public:
    static const vidavad::UTF8String kEventType_ServerConnectionStateChanged;

    PeerLinkConnectionEvent() : ScriptEventObject(GetClassname()) {}

    bool IsConnected() const { return mIsConnected; }
    const vidavad::UTF16String& GetName() const { return mName; }  // of the server
    void SetConnected(bool inIsConnected) { mIsConnected = inIsConnected; }
    void SetName(const vidavad::UTF16String& inName) { mName = inName; }

    static const char* GetClassname() { return "PeerLinkConnectionEvent"; }
    static const char* GetDescription() { return "An event to inform about connection status changes"; }
    static void DefineObject();

private:
    bool mIsConnected = false;
    vidavad::UTF16String mName;
};

}  // namespace vts::dom
