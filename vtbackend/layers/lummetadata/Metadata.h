/// Which properties there are, what their values are like, and how they are reached in a packet.
#pragma once

#include "vtbackend/layers/xmp/TXMPMeta.h"

#include <compare>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace lummetadata {

enum class Kind { kText, kInteger, kBoolean, kLanguageText, kStructure, kBag, kSequence };

struct PropertyDefinition {
    std::string name;
    Kind kind = Kind::kText;
    int typeID = 0;  // of the structure, or of an array's items
};
struct StructureDefinition {
    std::string fieldNamespace;
    std::vector<PropertyDefinition> fields;
};
struct SchemaDefinition {
    std::string nameSpace;
    std::vector<PropertyDefinition> properties;
};

/// Leads to a property, and on to its fields and items. An empty path leads nowhere: nothing is read or written there.
class Path {
public:
    struct Step {
        std::string nameSpace, name;
        int index = 0;  // from 1 for an item
        auto operator<=>(const Step&) const = default;
    };
    std::vector<Step> steps;
    Kind kind = Kind::kText;
    int typeID = 0;
};
enum class GetValueResult { kFound, kMissing, kWrongType };

std::string XMPFilesPluginsDirectory();  // under the application's plug-ins folder; may be missing

/// 0 Dublin Core, 1 basic, 6 dynamic media, 17 broadcast wave, 26 iXML; empty for others.
std::string StandardSchemaNamespace(int inSchema);
extern const char* const kCartNamespace;

/// An unknown namespace has no properties, an unknown type no fields.
std::shared_ptr<const SchemaDefinition> NamespaceDefinition(const std::string& inNamespace);
std::shared_ptr<const StructureDefinition> TypeIdDefinition(int inTypeID);
Path CreatePathFromSchemaProperty(const SchemaDefinition& inSchema, const PropertyDefinition& inProperty);
Path CreatePathFromStructureField(const Path& inStructure, const PropertyDefinition& inField);
Path CreatePathFromArrayItem(const Path& inArray, int inIndex);

// False when there is no such value, or it is of another type.
bool GetValue(__XMPMeta__* inMeta, const Path& inPath, std::string& outValue, GetValueResult* outResult = nullptr);
bool GetValue(__XMPMeta__* inMeta, const Path& inPath, std::int32_t& outValue, GetValueResult* outResult = nullptr);
bool GetValue(__XMPMeta__* inMeta, const Path& inPath, bool& outValue, GetValueResult* outResult = nullptr);
// False when there can be no such value.
bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, const std::string& inValue);
bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, const char* inValue);  // else: bool
bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, std::int32_t inValue);
bool SetValue(__XMPMeta__* ioMeta, const Path& inPath, bool inValue);
bool DeleteValue(__XMPMeta__* ioMeta, const Path& inPath);

bool IsPathAnArray(__XMPMeta__* inMeta, const Path& inPath, bool);
int CountArrayItems(__XMPMeta__* inMeta, const Path& inPath);
/// A new item behind so many others. Makes the array.
bool AddArrayItem(__XMPMeta__* ioMeta, const Path& inPath, int inPosition);

}  // namespace lummetadata
