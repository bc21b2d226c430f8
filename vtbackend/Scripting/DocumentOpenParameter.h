/// The script class "DocumentOpenParameter": what a script says when it asks the application to open a document.
#pragma once

#include "vtbackend/layers/lumscripting/ScriptObject.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vts::dom {

/// Paths must exist or be empty: the setters refuse others with false and keep the old one.
class DocumentOpenParameter : public lumscripting::ScriptObject {
public:
    DocumentOpenParameter() : ScriptObject(GetClassname()) {}

    const vidavad::UTF16String& GetPath() const { return mPath; }
    const vidavad::UTF16String& GetAssetFolder() const { return mAssetFolder; }  // for files taken out of the document
    const vidavad::UTF16String& GetPluginGuid() const { return mPluginGuid.text; }  // goes before the file's extension
    const vidavad::UTF16String& GetPrivateSettings() const { return mPrivateSettings.text; }
    bool SetPath(const vidavad::UTF16String& inPath);
    bool SetAssetFolder(const vidavad::UTF16String& inPath);
    bool SetPluginGuid(const vidavad::UTF16String& inGuid);
    bool SetPrivateSettings(const vidavad::UTF16String& inSettings);
    bool Initialize(const vidavad::UTF16String& inPath) { return SetPath(inPath); }

    bool IsEqual(const boost::intrusive_ptr<lumscripting::ScriptObject>& inOther) const override;

    static const char* GetClassname() { return "DocumentOpenParameter"; }
    static const char* GetDescription() { return "A set of parameters used to open an existing document"; }
    static void DefineObject();

private:
    struct Text {
        vidavad::UTF16String text;
        lumscripting::ScriptMemory memory;
    };

    bool SetText(const vidavad::UTF16String& inText, Text& outText);

    vidavad::UTF16String mPath, mAssetFolder;
    Text mPluginGuid, mPrivateSettings;  // any text that a script likes
};

}  // namespace vts::dom
