#include "vtbackend/Scripting/IOFormatObject.h"

#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

namespace vts::dom {

namespace {

using vidavad::UTF16String;
using vidavad::UTF8String;
using vidavad::utility::Guid;
using vtb::FerroExtensions;

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<IOFormatObject>);

/// By identifier. Written while the class is defined, read afterwards.
std::unordered_map<UTF16String, vtb::FerroHandlerID>& GetFormatTable() {
    static std::unordered_map<UTF16String, vtb::FerroHandlerID> sFormatTable;
    return sFormatTable;
}

UTF16String MakeFormatUID(const Guid& inPluginID, const FerroExtensions& inFileType) {
    return inPluginID.AsString() + u":" + inFileType.formatID;
}

/// Letters and digits of a word, in capitals.
UTF8String MakeConstantWord(const UTF8String& inWord) {
    UTF8String word;
    for (const char letter : inWord) {
        if (letter >= 'a' && letter <= 'z') {
            word += static_cast<char>(letter - 'a' + 'A');
        } else if ((letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9')) {
            word += letter;
        }
    }
    return word;
}

/// "MP3 Audio" gives FORMAT_MP3_AUDIO. Several blanks count as one, but a leading one begins an empty word.
UTF8String MakeFormatConstantName(const UTF8String& inTitle) {
    UTF8String name = "FORMAT";
    for (std::size_t start = 0; start < inTitle.size();) {
        const std::size_t end = std::min(inTitle.find(' ', start), inTitle.size());
        name += "_" + MakeConstantWord(inTitle.substr(start, end - start));
        start = std::min(inTitle.find_first_not_of(' ', end), inTitle.size());
    }
    return name;
}

std::optional<vtb::FerroInfo> FindPlugInInfo(const Guid& inPluginID) {
    std::vector<vtb::FerroInfo> plugIns;
    vtb::FerroHost::Instance().GetPlugInInfo(plugIns);
    const auto found = std::find_if(plugIns.begin(), plugIns.end(),
                                    [&](const vtb::FerroInfo& inInfo) { return inInfo.id == inPluginID; });
    if (found == plugIns.end()) return {};
    return *found;
}

}  // namespace

bool IOFormatObject::Construct(const UTF16String& inIdentifier) {
    const auto format = GetFormatTable().find(inIdentifier);
    if (inIdentifier.empty() || format == GetFormatTable().end()) return false;
    const auto plugIn = FindPlugInInfo(format->second.handler);
    if (!plugIn) return false;
    const auto fileType =
        std::find_if(plugIn->exportFileTypes.begin(), plugIn->exportFileTypes.end(),
                     [&](const FerroExtensions& inFileType) { return inFileType.formatID == format->second.formatID; });
    if (fileType == plugIn->exportFileTypes.end()) return false;
    Initialize(plugIn->id, *fileType);
    return true;
}

void IOFormatObject::Initialize(const Guid& inPluginID) {
    const auto plugIn = FindPlugInInfo(inPluginID);
    if (plugIn && !plugIn->exportFileTypes.empty()) Initialize(inPluginID, plugIn->exportFileTypes.front());
}

void IOFormatObject::Initialize(const Guid& inPluginID, const FerroExtensions& inFileType) {
    mPluginID = inPluginID;
    mFileType = inFileType;
    mHandlerID = {inPluginID, inFileType.formatID};
    mIdentifier = MakeFormatUID(inPluginID, inFileType);
    mExtensions = inFileType.extensions;
}

bool IOFormatObject::IsEqual(const boost::intrusive_ptr<ScriptObject>& inOther) const {
    const auto* other = dynamic_cast<const IOFormatObject*>(inOther.get());
    return other && mPluginID == other->mPluginID && mExtensions == other->mExtensions &&
           mHandlerID == other->mHandlerID && mIdentifier == other->mIdentifier;
}

void IOFormatObject::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<IOFormatObject>;
    Definition::AddObjectFlag(0);
    Definition::AddConstructorItem(
        Parameters(ParameterType<UTF16String>("")), &IOFormatObject::Construct, 0,
        "Construct a new AudioFileFormat object. Use one of the constants FORMAT_ as parameter to define the format.",
        nullptr);
    Definition::AddReadOnlyPropertyItem("id", PropertyType<UTF16String>(), &IOFormatObject::GetUID, false, 0x100000, 0,
                                        "Unique identifier of the format", "");
    Definition::AddReadOnlyPropertyItem("title", PropertyType<UTF16String>(), &IOFormatObject::GetTitle, false,
                                        0x100000, 0, "Title of the format", "");
    Definition::AddReadOnlyPropertyItem("extensions", PropertyType<std::vector<UTF16String>>(),
                                        &IOFormatObject::GetExtensions, false, 0x100000, 0,
                                        "Possible filename extensions", "");

    std::vector<vtb::FerroInfo> plugIns;
    vtb::FerroHost::Instance().GetPlugInInfo(plugIns);
    for (const vtb::FerroInfo& plugIn : plugIns) {
        for (const FerroExtensions& fileType : plugIn.exportFileTypes) {
            const UTF8String title = vidavad::utility::UTF16to8(fileType.title);
            const UTF16String identifier = MakeFormatUID(plugIn.id, fileType);
            GetFormatTable().emplace(identifier, vtb::FerroHandlerID{plugIn.id, fileType.formatID});
            Definition::AddConstantItem(MakeFormatConstantName(title).c_str(), identifier, true, 0, title.c_str(),
                                        nullptr);
        }
    }
}

}  // namespace vts::dom
