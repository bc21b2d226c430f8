/*
 * Bundles what a script can say about a document to be opened: its path, an asset folder, the
 * plugin and that plugin's private data. The class registers itself at program start, and
 * DefineObject maps script names to the getters and setters. The two paths must exist or be empty
 * to be accepted, while the two texts are taken as they are, together with script memory of their
 * size.
 */
#include "vtbackend/Scripting/DocumentOpenParameter.h"

#include "vtbackend/layers/lumscripting/ScriptClass.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

namespace vts::dom {

namespace {

using vidavad::UTF16String;

// Nothing else names this object; its constructor does the registering during static
// initialization.
const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<DocumentOpenParameter>);

/// Entry: a File or a Dir.
template <class Entry>
bool SetExisting(const UTF16String& inPath, UTF16String& outPath) {
    // Checked before the assignment, so a refused path leaves the former one in place. An empty
    // path skips the check and clears the value.
    if (!inPath.empty() && !Entry(inPath).Exists()) return false;
    outPath = inPath;
    return true;
}

}  // namespace

bool DocumentOpenParameter::SetPath(const UTF16String& inPath) {
    return SetExisting<vidavad::filesupport::File>(inPath, mPath);
}

bool DocumentOpenParameter::SetAssetFolder(const UTF16String& inPath) {
    return SetExisting<vidavad::filesupport::Dir>(inPath, mAssetFolder);
}

bool DocumentOpenParameter::SetText(const UTF16String& inText, Text& outText) {
    // Sized in bytes without a terminator: a text of 36 UTF-16 units takes 72.
    outText.memory = lumscripting::ScriptMemory(GetContext(), inText.size() * sizeof(char16_t));
    outText.text = inText;
    return true;
}

bool DocumentOpenParameter::SetPluginGuid(const UTF16String& inGuid) {
    return SetText(inGuid, mPluginGuid);
}

bool DocumentOpenParameter::SetPrivateSettings(const UTF16String& inSettings) {
    return SetText(inSettings, mPrivateSettings);
}

bool DocumentOpenParameter::IsEqual(const boost::intrusive_ptr<ScriptObject>& inOther) const {
    // Null and objects of another class give a null pointer here and so compare unequal. The texts
    // are compared through their getters, without their memory.
    const auto* other = dynamic_cast<const DocumentOpenParameter*>(inOther.get());
    return other && mPath == other->mPath && mAssetFolder == other->mAssetFolder &&
           GetPluginGuid() == other->GetPluginGuid() && GetPrivateSettings() == other->GetPrivateSettings();
}

void DocumentOpenParameter::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<DocumentOpenParameter>;
    // The four properties are all UTF-16 text and differ only in name, accessors, flags and help.
    const auto addText = [](const char* inName, auto inGetter, auto inSetter, std::uint32_t inFlags,
                            const char* inHelp) {
        Definition::AddReadWritePropertyItem(inName, PropertyType<UTF16String>(), ParameterType<UTF16String>(""),
                                             inGetter, inSetter, false, inFlags, 0x100000, inHelp, "");
    };
    Definition::AddConstructorItem(Parameters(ParameterType<UTF16String>(u"", "documentPath")),
                                   &DocumentOpenParameter::Initialize, 0,
                                   "Construct a new DocumentOpenParameter object", "");
    addText("path", &DocumentOpenParameter::GetPath, &DocumentOpenParameter::SetPath, 0, "Full path of document");
    addText("assetFolder", &DocumentOpenParameter::GetAssetFolder, &DocumentOpenParameter::SetAssetFolder, 0x10000,
            "Full path to the asset folder. The asset folder is used to extract asset files when opening the actual "
            "document. This is the case e.g. for OMF files.");
    addText("pluginGuid", &DocumentOpenParameter::GetPluginGuid, &DocumentOpenParameter::SetPluginGuid, 0x10000,
            "The plugin GUID to be used to open the document (preferred over the extension).");
    addText("privateSettings", &DocumentOpenParameter::GetPrivateSettings, &DocumentOpenParameter::SetPrivateSettings,
            0x10000, "Plugin specific private data (e.g. Cinex Sequence GUID).");
}

}  // namespace vts::dom
