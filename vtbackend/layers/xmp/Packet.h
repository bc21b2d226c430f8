/// The properties of a metadata packet, read from and written to RDF by the rules of ISO 16684-1.
#pragma once

#include <algorithm>
#include <cstddef>
#include <map>
#include <string>
#include <vector>

namespace xmp {

/// A value with its name. Names of array items are empty.
struct Node {
    enum Kind { kText, kUri, kStructure, kBag, kSequence, kAlternative };

    bool IsNamed(const std::string& inNameSpace, const std::string& inName) const {
        return name == inName && nameSpace == inNameSpace;
    }
    bool IsArray() const { return kind >= kBag; }
    bool IsSimple() const { return kind <= kUri; }

    std::string nameSpace{}, name{};
    Kind kind = kText;
    std::string value{};             // of texts and URIs
    std::vector<Node> children{};    // fields or items
    std::vector<Node> qualifiers{};  // such as the language of a text
};

/// The one of that name in a vector, constant or not; null when there is none.
template <class Nodes>
auto FindNode(Nodes& inNodes, const std::string& inNameSpace, const std::string& inName) {
    const auto found = std::find_if(inNodes.begin(), inNodes.end(),
                                    [&](const Node& inNode) { return inNode.IsNamed(inNameSpace, inName); });
    return found == inNodes.end() ? nullptr : &*found;
}

/// A packet as text, which files fill up with blanks so that a longer one finds room later.
struct PacketText {
    std::string body, end;
    std::size_t GetSize() const { return body.size() + end.size(); }
    std::string FillUp(std::size_t inSize) const { return body + std::string(inSize - GetSize(), ' ') + end; }
};

class Packet {
public:
    /// Any form of RDF that the standard allows, in UTF-8 or UTF-16. Throws XMP_Error.
    static Packet Parse(const char* inBytes, std::size_t inCount);
    /// One form, in one line.
    PacketText Serialize() const;

    std::vector<Node> properties;
    std::string about;                            // what the packet describes; mostly empty
    std::map<std::string, std::string> prefixes;  // by namespace, as they were read
};

/// Reads one of the standard's two ways to say where a packet ends; "r" forbids others to change it.
inline constexpr const char* kPacketMark = "<?xpacket ";
inline constexpr const char* kPacketBegin = "<?xpacket begin=";
inline constexpr const char* kPacketEnd = "<?xpacket end=";
inline constexpr const char* kWritableEnd = "<?xpacket end=\"w\"?>";

}  // namespace xmp
