/*
 * Describes known metadata properties and reads or writes them in an XMP packet. A caller gets a
 * schema definition, turns one of its properties into a path, and may extend that path by array
 * items and structure fields. The access functions then hand the path to Try, which turns it into
 * the toolkit's text form and makes toolkit errors a plain false. Numbers and booleans travel as
 * text, so their overloads go through the text ones. The definition tables are built on first use
 * and stay unchanged.
 */
#include "vtbackend/layers/lummetadata/Metadata.h"

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/xmp/Namespaces.h"

#include <map>
#include <utility>

namespace lummetadata {

using namespace xmp::ns;

const char* const kCartNamespace = xmp::ns::kCart;

namespace {

// Numbering starts at 1 because a typeID of 0 means that no structure is declared.
// CreatePathFromArrayItem relies on this to tell structures from plain text.
enum TypeID { kType_IXMLTrack = 1, kType_PostTimer };

const std::map<std::string, std::shared_ptr<const SchemaDefinition>>& GetSchemas() {
    // Built once, on the first call; the language makes other threads wait for that. The shared
    // definitions can then be handed out without copying.
    static const auto kSchemas = [] {
        const SchemaDefinition definitions[] = {
            {kDublinCore, {{"title", Kind::kLanguageText}}},
            {kBasic, {{"CreateDate"}}},
            {kDynamicMedia,
             {{"artist"},
              {"album"},
              {"genre"},
              {"trackNumber", Kind::kInteger},
              {"partOfCompilation", Kind::kBoolean}}},
            {kBroadcastWave, {{"timeReference"}, {"originationDate"}, {"originationTime"}}},
            {kIXML, {{"trackList", Kind::kSequence, kType_IXMLTrack}}},
            {kCartNamespace, {{"PostTimer", Kind::kSequence, kType_PostTimer}}},
        };
        std::map<std::string, std::shared_ptr<const SchemaDefinition>> schemas;
        for (const SchemaDefinition& schema : definitions)
            schemas[schema.nameSpace] = std::make_shared<const SchemaDefinition>(schema);
        return schemas;
    }();
    return kSchemas;
}

std::string GetText(const Path& inPath) {
    // The first step gives its bare name, since Try passes its namespace separately. Later steps
    // are appended: trackList followed by item 2 becomes "trackList[2]", and a field after that is
    // composed with its own namespace. There must be at least one step.
    std::string text = inPath.steps.front().name;
    for (std::size_t i = 1; i < inPath.steps.size(); ++i) {
        const Path::Step& step = inPath.steps[i];
        text = step.index ? TXMPMeta::ComposeArrayItemPath(text, step.index)
                          : TXMPMeta::ComposeStructFieldPath(text, step.nameSpace.c_str(), step.name.c_str());
    }
    return text;
}

/// The toolkit throws where there can be no such property.
template <class Function>
bool Try(__XMPMeta__* inMeta, const Path& inPath, const Function& inFunction) {
    // GetText and the call below both use the first step, which an empty path lacks.
    if (inPath.steps.empty()) return false;
    // Composing the path text is inside the block too, so an error there also gives false.
    // Exceptions of other types pass through to the caller.
    try {
        TXMPMeta meta(inMeta);
        return inFunction(meta, inPath.steps.front().nameSpace.c_str(), GetText(inPath));
    } catch (const XMP_Error&) {
        return false;
    }
}

bool Tell(bool inIsFound, GetValueResult inFailure, GetValueResult* outResult) {
    if (outResult) *outResult = inIsFound ? GetValueResult::kFound : inFailure;
    return inIsFound;
}

}  // namespace

std::string XMPFilesPluginsDirectory() {
    using namespace vidavad::filesupport;
    return ToNativePath(Dir(commondirs::PluginsDir(), u"XMP").FullPath());
}

std::string StandardSchemaNamespace(int inSchema) {
    static const std::map<int, std::string> kNamespaces = {
        {0, kDublinCore}, {1, kBasic}, {6, kDynamicMedia}, {17, kBroadcastWave}, {26, kIXML}};
    const auto found = kNamespaces.find(inSchema);
    return found == kNamespaces.end() ? std::string() : found->second;
}

std::shared_ptr<const SchemaDefinition> NamespaceDefinition(const std::string& inNamespace) {
    const auto schema = GetSchemas().find(inNamespace);
    if (schema != GetSchemas().end()) return schema->second;
    // An unknown namespace gets a new object on each call, so compare such definitions by content
    // and not by pointer. It keeps the requested name, so paths can still be made from it.
    return std::make_shared<const SchemaDefinition>(SchemaDefinition{inNamespace, {}});
}

std::shared_ptr<const StructureDefinition> TypeIdDefinition(int inTypeID) {
    static const auto kTrack = std::make_shared<const StructureDefinition>(StructureDefinition{
        kIXML, {{"channelIndex", Kind::kInteger}, {"interleaveIndex", Kind::kInteger}, {"name"}, {"function"}}});
    static const auto kPostTimer =
        std::make_shared<const StructureDefinition>(StructureDefinition{kCartNamespace, {{"Usage"}, {"Value"}}});
    static const auto kNone = std::make_shared<const StructureDefinition>();
    return inTypeID == kType_IXMLTrack ? kTrack : inTypeID == kType_PostTimer ? kPostTimer : kNone;
}

Path CreatePathFromSchemaProperty(const SchemaDefinition& inSchema, const PropertyDefinition& inProperty) {
    if (inProperty.name.empty()) return {};
    return {{{inSchema.nameSpace, inProperty.name}}, inProperty.kind, inProperty.typeID};
}

Path CreatePathFromStructureField(const Path& inStructure, const PropertyDefinition& inField) {
    if (inStructure.steps.empty() || inField.name.empty()) return {};
    Path path = inStructure;
    // The namespace comes from the structure's type and not from the schema of the first step. For
    // a type without a definition it is empty.
    path.steps.push_back({TypeIdDefinition(inStructure.typeID)->fieldNamespace, inField.name});
    path.kind = inField.kind;
    path.typeID = inField.typeID;
    return path;
}

Path CreatePathFromArrayItem(const Path& inArray, int inIndex) {
    // An index of 0 would make GetText treat the step as a field, so it gives an empty path.
    if (inArray.steps.empty() || inIndex < 1) return {};
    Path path = inArray;
    path.steps.push_back({{}, {}, inIndex});
    // The copied typeID stays, so a field can be added next. Items of trackList have type 1 and
    // are structures, and their field "name" gets the iXML namespace. Items of an array with
    // typeID 0 are text.
    path.kind = inArray.typeID ? Kind::kStructure : Kind::kText;
    return path;
}

bool GetValue(__XMPMeta__* inMeta, const Path& inPath, std::string& outValue, GetValueResult* outResult) {
    const bool isFound =
        Try(inMeta, inPath, [&](TXMPMeta& inPacket, const char* inNamespace, const std::string& inText) {
            // A title may be written in one language or in many, whatever the rules say.
            return inPath.kind == Kind::kLanguageText || inPacket.IsArray(inNamespace, inText)
                       ? inPacket.GetDefaultText(inNamespace, inText, outValue)
                       : inPacket.GetProperty(inNamespace, inText, &outValue);
        });
    // This overload reports a failure as kMissing; kWrongType comes from the number and boolean
    // overloads.
    return Tell(isFound, GetValueResult::kMissing, outResult);
}

bool GetValue(__XMPMeta__* inMeta, const Path& inPath, std::int32_t& outValue, GetValueResult* outResult) {
    std::string text;
    // A missing value has already been reported by the text overload. After this line a failure
    // means that text was found but can't be converted.
    if (!GetValue(inMeta, inPath, text, outResult)) return false;
    char* end = nullptr;
    const long long value = std::strtoll(text.c_str(), &end, 10);
    // The whole text must be a number that fits 32 bits: "12" passes, while "12/20" stops at the
    // slash and fails. Empty text needs its own test because the end pointer then already stands
    // on the terminator. 2147483648 changes when it is narrowed, and so does the limit that
    // strtoll returns for still larger input, so both fail. On failure outValue keeps its old
    // content.
    const bool isNumber = !text.empty() && !*end && value == static_cast<std::int32_t>(value);
    if (isNumber) outValue = static_cast<std::int32_t>(value);
    return Tell(isNumber, GetValueResult::kWrongType, outResult);
}

bool GetValue(__XMPMeta__* inMeta, const Path& inPath, bool& outValue, GetValueResult* outResult) {
    std::string text;
    if (!GetValue(inMeta, inPath, text, outResult)) return false;
    // Lower case makes the comparison accept the "True" and "False" that SetValue writes.
    text = vidavad::utility::ToLowerCase(std::move(text));
    const bool isTrue = text == "true" || text == "1", isFalse = text == "false" || text == "0";
    if (isTrue || isFalse) outValue = isTrue;
    return Tell(isTrue || isFalse, GetValueResult::kWrongType, outResult);
}

bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, const std::string& inValue) {
    return Try(ioMeta, inPath, [&](TXMPMeta& ioPacket, const char* inNamespace, const std::string& inText) {
        if (inPath.kind == Kind::kLanguageText) {
            ioPacket.SetDefaultText(inNamespace, inText, inValue);
        } else {
            ioPacket.SetProperty(inNamespace, inText, inValue);
        }
        // Reaching this line means that the toolkit didn't throw, which is all that true stands
        // for here.
        return true;
    });
}

// Without this overload a string literal would choose bool, because a pointer converts to bool by
// a standard conversion, which wins over building a std::string.
bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, const char* inValue) {
    return SetValue(ioMeta, inPath, std::string(inValue));
}

bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, std::int32_t inValue) {
    return SetValue(ioMeta, inPath, std::to_string(inValue));
}

bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, bool inValue) {
    return SetValue(ioMeta, inPath, inValue ? "True" : "False");
}

bool DeleteValue(__XMPMeta__* ioMeta, const Path& inPath) {
    return Try(ioMeta, inPath, [](TXMPMeta& ioPacket, const char* inNamespace, const std::string& inText) {
        ioPacket.DeleteProperty(inNamespace, inText);
        return true;
    });
}

bool IsPathAnArray(__XMPMeta__* inMeta, const Path& inPath, bool) {
    return Try(inMeta, inPath, [](TXMPMeta& inPacket, const char* inNamespace, const std::string& inText) {
        return inPacket.IsArray(inNamespace, inText);
    });
}

int CountArrayItems(__XMPMeta__* inMeta, const Path& inPath) {
    // Stays 0 for an empty path or a toolkit error, so a caller can't tell these from an array
    // without items.
    int count = 0;
    Try(inMeta, inPath, [&](TXMPMeta& inPacket, const char* inNamespace, const std::string& inText) {
        count = inPacket.CountArrayItems(inNamespace, inText);
        return true;
    });
    return count;
}

bool AddArrayItem(__XMPMeta__* ioMeta, const Path& inPath, int inPosition) {
    return Try(ioMeta, inPath, [&](TXMPMeta& ioPacket, const char* inNamespace, const std::string& inText) {
        // The path must lead to the array and not to an item. A sequence is requested as an
        // ordered array, any other kind with no options.
        ioPacket.InsertArrayItem(inNamespace, inText,
                                 inPath.kind == Kind::kSequence ? kXMP_ArrayIsOrdered : kXMP_NoOptions, inPosition);
        return true;
    });
}

}  // namespace lummetadata
