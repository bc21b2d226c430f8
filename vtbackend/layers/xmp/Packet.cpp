/*
 * Turns RDF/XML into a tree of named nodes, and such a tree back into RDF/XML. Packet::Parse lets
 * pugixml build a document; a Reader walks down to the first rdf:RDF and from there alternates
 * between node elements and property elements, which recurse into each other. The different ways
 * to write one thing end up as the same kinds of Node. Packet::Serialize has a Writer choose the
 * prefixes first and then write the nodes in one fixed form. Prefixes met while reading stay in
 * the packet, so that writing can use them again.
 */
#include "vtbackend/layers/xmp/Packet.h"

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/xmp/Namespaces.h"
#include "vtbackend/layers/xmp/XmpError.h"

#include <pugixml.hpp>

#include <cstring>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

namespace xmp {

namespace {

constexpr int kMostLevels = 100;  // packets come from outside, and reading them is recursive
// Each name repeats its namespace, and may be written with another prefix than it was read.
constexpr std::size_t kLongestNamespace = 1000, kLongestPrefix = 50;
constexpr const char* kMeta = "adobe:ns:meta/";

/// The prefixes that readers are used to; any other would do as well.
constexpr std::pair<const char*, const char*> kUsualPrefixes[] = {
    {ns::kDublinCore, "dc"},      {ns::kBasic, "xmp"},    {ns::kMediaManagement, "xmpMM"}, {ns::kRights, "xmpRights"},
    {ns::kDynamicMedia, "xmpDM"}, {ns::kEvent, "stEvt"},  {ns::kReference, "stRef"},       {ns::kBroadcastWave, "bext"},
    {ns::kIXML, "iXML"},          {ns::kCart, "AEScart"},
};

[[noreturn]] void ThrowBadRDF(const char* inMessage) {
    throw XMP_Error(XMP_Error::kBadRDF, inMessage);
}

// Reading

struct Name {
    std::string nameSpace, name;
    bool operator==(const Name&) const = default;
};

Name RDF(const char* inName) {
    return {ns::kRDF, inName};
}

// Fills one packet from one document. The scopes point into the document's own strings, so the
// document has to outlive the reader.
class Reader {
public:
    explicit Reader(Packet& outPacket) : mPacket(outPacket) {}

    void Read(const pugi::xml_document& inDocument) {
        if (!FindRDF(inDocument, 0)) ThrowBadRDF("The text holds no RDF");
    }

private:
    /// The prefixes that an element declares: they hold for itself and for all inside.
    class Scope {
    public:
        // In xmlns:dc the prefix begins after six characters; a plain xmlns sets the namespace of
        // elements without a prefix. An inner declaration covers an outer one until the destructor
        // takes it away. The pointers to the vectors stay valid, since a std::map doesn't move its
        // elements when others are added.
        Scope(Reader& ioReader, pugi::xml_node inElement) {
            for (const pugi::xml_attribute attribute : inElement.attributes()) {
                if (!IsDeclaration(attribute)) continue;
                const char* const prefix = attribute.name()[5] ? attribute.name() + 6 : "";
                std::vector<const char*>& meanings = ioReader.mScopes[prefix];
                meanings.push_back(attribute.value());
                mDeclared.push_back(&meanings);
            }
        }
        ~Scope() {
            for (std::vector<const char*>* const meanings : mDeclared) meanings->pop_back();
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        std::vector<std::vector<const char*>*> mDeclared;
    };

    void ReadDescriptions(pugi::xml_node inRDF) {
        // Spans all descriptions of the RDF element, so a property that a later description
        // repeats is dropped as well.
        std::set<std::pair<std::string, std::string>> known;
        for (const pugi::xml_node node : inRDF.children()) {
            if (node.type() != pugi::node_element) continue;
            const Scope scope(*this, node);
            Node description;
            ReadNodeElement(node, description, 0);
            for (Node& property : description.children) {
                // A second statement of one property is against the rules; the first one holds.
                if (known.emplace(property.nameSpace, property.name).second)
                    mPacket.properties.push_back(std::move(property));
            }
            // The first subject that isn't empty becomes the packet's; later descriptions don't
            // change it.
            if (mPacket.about.empty()) mPacket.about = mAbout;
        }
    }

    // Takes bytes as unsigned, because where char is signed, those from 0x80 on are negative and
    // would pass the comparison. For plain names GetName is spared the conversion to UTF-16 and
    // back.
    static bool IsPlain(std::string_view inText) {
        return std::all_of(inText.begin(), inText.end(), [](unsigned char inByte) { return inByte < 0x80; });
    }

    // Goes depth first and stops at the first rdf:RDF; later ones aren't read. Names on the way
    // there are resolved too, so an undeclared prefix throws even outside the RDF. The scopes of
    // the surrounding elements are still alive during the inner calls, which is how declarations
    // on an outer element hold inside.
    bool FindRDF(pugi::xml_node inNode, int inLevel) {
        for (const pugi::xml_node node : inNode.children()) {
            if (node.type() != pugi::node_element) continue;
            const Scope scope(*this, node);
            if (GetName(node.name()) == RDF("RDF")) {
                ReadDescriptions(node);
                return true;
            }
            if (inLevel < kMostLevels && FindRDF(node, inLevel + 1)) return true;
        }
        return false;
    }

    // Splits the name at its first colon and takes the innermost meaning of the prefix: dc:title
    // becomes the namespace that dc stands for here, and title. Without a colon the default
    // namespace counts, or none if there isn't one. The prefix xml needs no declaration.
    Name GetName(const char* inQualifiedName) {
        // Values are mended when they are written; a name that had to be would be another.
        if (!IsPlain(inQualifiedName) &&
            vidavad::utility::UTF16to8(vidavad::utility::UTF8to16(inQualifiedName)) != inQualifiedName)
            ThrowBadRDF("A name holds bytes that are no text");
        const char* const colon = std::strchr(inQualifiedName, ':');
        const std::string_view prefix(inQualifiedName, colon ? static_cast<std::size_t>(colon - inQualifiedName) : 0);
        const char* const name = colon ? colon + 1 : inQualifiedName;
        if (prefix == "xml") return {ns::kXML, name};
        const auto scope = mScopes.find(prefix);
        // A prefix whose scopes have all ended leaves an empty vector in the map, which must count
        // as undeclared too.
        if (scope == mScopes.end() || scope->second.empty()) {
            if (colon) ThrowBadRDF("A namespace prefix is not declared");
            return {{}, name};
        }
        const std::string_view nameSpace = scope->second.back();
        if (nameSpace.size() > kLongestNamespace) ThrowBadRDF("A namespace is too long");
        // emplace keeps the first prefix met for a namespace. One that is too long is just not
        // remembered, and the Writer finds another.
        if (colon && prefix.size() <= kLongestPrefix) mPacket.prefixes.emplace(nameSpace, prefix);
        return {std::string(nameSpace), name};
    }

    /// Without a prefix an attribute has no namespace.
    Name GetAttributeName(const pugi::xml_attribute& inAttribute) {
        if (!std::strchr(inAttribute.name(), ':')) return {{}, inAttribute.name()};
        return GetName(inAttribute.name());
    }

    static bool IsDeclaration(const pugi::xml_attribute& inAttribute) {
        return std::strncmp(inAttribute.name(), "xmlns", 5) == 0 &&
               (inAttribute.name()[5] == ':' || inAttribute.name()[5] == '\0');
    }

    static Node MakeText(const Name& inName, const std::string& inValue, Node::Kind inKind = Node::kText) {
        return {.nameSpace = inName.nameSpace, .name = inName.name, .kind = inKind, .value = inValue};
    }

    /// rdf:Description, or an element named after the type of what it describes.
    void ReadNodeElement(pugi::xml_node inElement, Node& outNode, int inLevel) {
        outNode.kind = Node::kStructure;
        const Name type = GetName(inElement.name());
        // An element with a type's name is short for a description with an rdf:type, whose URI is
        // namespace and name joined.
        if (type != RDF("Description"))
            outNode.children.push_back(MakeText(RDF("type"), type.nameSpace + type.name, Node::kUri));
        for (const pugi::xml_attribute attribute : inElement.attributes()) {
            if (IsDeclaration(attribute)) continue;
            const Name name = GetAttributeName(attribute);
            if (name == RDF("about") || name == Name{{}, "about"}) mAbout = attribute.value();
            // Attributes of a description are short forms of simple properties. Those of the RDF
            // namespace other than rdf:type and rdf:value, those of the xml namespace and those
            // without a namespace are no properties and are passed over.
            const bool isProperty = name.nameSpace != ns::kXML && !name.nameSpace.empty() &&
                                    (name.nameSpace != ns::kRDF || name.name == "type" || name.name == "value");
            if (isProperty) outNode.children.push_back(MakeText(name, attribute.value()));
        }
        ReadPropertyElements(inElement, outNode, inLevel);
    }

    void ReadPropertyElements(pugi::xml_node inElement, Node& ioNode, int inLevel) {
        // Properties and array items are each one level deeper than what holds them, so this
        // bounds the recursion through ReadProperty and ReadValueElement. An array or a nested
        // description at level 100 throws, while FindRDF just looks no deeper.
        if (inLevel >= kMostLevels) ThrowBadRDF("The properties are nested too deeply");
        for (const pugi::xml_node element : inElement.children()) {
            if (element.type() == pugi::node_element) ioNode.children.push_back(ReadProperty(element, inLevel + 1));
        }
    }

    // Finds out in which form the value is written and makes one node of it. The tests run in this
    // order: parseType, rdf:resource, an element inside, property attributes, and plain text when
    // nothing else fits. Changing the order changes what mixed forms mean.
    Node ReadProperty(pugi::xml_node inElement, int inLevel) {
        const Scope scope(*this, inElement);
        Node node = MakeText(GetName(inElement.name()), "");
        // Array items carry no name, whether written as rdf:li or numbered like rdf:_1. GetTag
        // turns the empty name into rdf:li again.
        if (node.nameSpace == ns::kRDF && (node.name == "li" || node.name[0] == '_')) node.nameSpace = node.name = "";

        std::optional<std::string> uri;
        std::string parseType;
        std::vector<Node> attributes, language;
        for (const pugi::xml_attribute attribute : inElement.attributes()) {
            if (IsDeclaration(attribute)) continue;
            const Name name = GetAttributeName(attribute);
            if (name == RDF("resource")) {
                uri = attribute.value();
            } else if (name == RDF("parseType")) {
                parseType = attribute.value();
            } else if (name == Name{ns::kXML, "lang"}) {
                language.push_back(MakeText(name, attribute.value()));
            } else if (!name.nameSpace.empty() && name.nameSpace != ns::kXML &&
                       (name.nameSpace != ns::kRDF || name.name == "value" || name.name == "type")) {
                attributes.push_back(MakeText(name, attribute.value()));
            }
        }

        // Blanks are kept as text nodes, so the first child may well be white space before the
        // element that holds the value.
        const pugi::xml_node inside =
            inElement.find_child([](pugi::xml_node inChild) { return inChild.type() == pugi::node_element; });
        if (parseType == "Resource") {
            node.kind = Node::kStructure;
            ReadPropertyElements(inElement, node, inLevel);
        } else if (uri) {
            node.kind = Node::kUri;
            node.value = *uri;
            node.qualifiers = std::move(attributes);
        } else if (inside) {
            ReadValueElement(inside, node, inLevel);
        } else if (!attributes.empty()) {
            // The attributes are fields of a structure. If rdf:value is among them, TakeQualifiers
            // makes a simple value of it: rdf:value 5 with a field unit of cm ends as the text 5
            // with the qualifier unit.
            node.kind = Node::kStructure;
            node.children = std::move(attributes);
        } else {
            // A comment or a CDATA section splits a text into several children, so their values
            // are joined.
            for (const pugi::xml_node text : inElement.children()) node.value += text.value();
        }
        // Has to come before the language is added: it may replace the whole node by its
        // rdf:value, and qualifiers put on the node earlier would be lost.
        TakeQualifiers(node);
        node.qualifiers.insert(node.qualifiers.begin(), language.begin(), language.end());
        return node;
    }

    // Bag, Seq and Alt make the node an array of the elements inside; anything else is read as a
    // nested description. The level stays the same here, since ReadPropertyElements raises it.
    void ReadValueElement(pugi::xml_node inElement, Node& outNode, int inLevel) {
        static const std::pair<const char*, Node::Kind> kArrays[] = {
            {"Bag", Node::kBag}, {"Seq", Node::kSequence}, {"Alt", Node::kAlternative}};
        const Scope scope(*this, inElement);
        const Name type = GetName(inElement.name());
        for (const auto& [name, kind] : kArrays) {
            if (type != RDF(name)) continue;
            outNode.kind = kind;
            ReadPropertyElements(inElement, outNode, inLevel);
            return;
        }
        ReadNodeElement(inElement, outNode, inLevel);
    }

    /// A structure with an rdf:value is that value, and its other fields say more about it.
    static void TakeQualifiers(Node& ioNode) {
        if (ioNode.kind != Node::kStructure) return;
        const auto value = std::find_if(ioNode.children.begin(), ioNode.children.end(),
                                        [](const Node& inField) { return inField.IsNamed(ns::kRDF, "value"); });
        if (value == ioNode.children.end()) return;
        // The value lies inside the node that it replaces, so it is moved out before that node is
        // overwritten. It takes the node's name instead of rdf:value, and its own qualifiers stay
        // ahead of the added ones.
        Node taken = std::move(*value);
        ioNode.children.erase(value);
        taken.nameSpace = std::move(ioNode.nameSpace);
        taken.name = std::move(ioNode.name);
        taken.qualifiers.insert(taken.qualifiers.end(), std::make_move_iterator(ioNode.children.begin()),
                                std::make_move_iterator(ioNode.children.end()));
        ioNode = std::move(taken);
    }

    Packet& mPacket;
    std::string mAbout;
    std::map<std::string, std::vector<const char*>, std::less<>>
        mScopes;  // what each prefix stands for, innermost last
};

// Writing

class Writer {
public:
    // Goes through the whole tree beforehand, because the namespaces are declared on the one
    // rdf:Description, ahead of the nodes that use them. The packet is held by reference and must
    // outlive the writer.
    explicit Writer(const Packet& inPacket) : mPacket(inPacket) {
        for (const Node& node : inPacket.properties) ChoosePrefixes(node);
    }

    std::string Write() {
        mText = std::string(kPacketBegin) + "\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?><x:xmpmeta xmlns:x=\"" +
                kMeta + "\"><rdf:RDF xmlns:rdf=\"" + ns::kRDF + "\"><rdf:Description rdf:about=\"";
        WriteText(mPacket.about);
        mText += '"';
        for (const auto& [nameSpace, prefix] : mPrefixes) {
            mText += " xmlns:" + prefix + "=\"";
            WriteText(nameSpace);
            mText += '"';
        }
        mText += '>';
        for (const Node& node : mPacket.properties) WriteNode(node, GetTag(node));
        mText += "</rdf:Description></rdf:RDF></x:xmpmeta>";
        return std::move(mText);
    }

private:
    void ChoosePrefixes(const Node& inNode) {
        if (!inNode.nameSpace.empty() && inNode.nameSpace != ns::kRDF && inNode.nameSpace != ns::kXML &&
            !mPrefixes.count(inNode.nameSpace)) {
            // Two namespaces must not share a prefix. If a second one wants dc too, the insertion
            // fails and it gets ns1, or the next number that is free. The prefixes that Write uses
            // itself are in mTaken from the start.
            std::string prefix = GetUsualPrefix(inNode.nameSpace);
            while (prefix.empty() || !mTaken.insert(prefix).second) prefix = "ns" + std::to_string(++mInvented);
            mPrefixes.emplace(inNode.nameSpace, prefix);
        }
        for (const Node& node : inNode.children) ChoosePrefixes(node);
        for (const Node& node : inNode.qualifiers) ChoosePrefixes(node);
    }

    // A prefix that was read wins over the usual one. An empty result makes ChoosePrefixes invent
    // one.
    std::string GetUsualPrefix(const std::string& inNameSpace) const {
        const auto read = mPacket.prefixes.find(inNameSpace);
        if (read != mPacket.prefixes.end()) return read->second;
        for (const auto& [nameSpace, prefix] : kUsualPrefixes) {
            if (inNameSpace == nameSpace) return prefix;
        }
        return {};
    }

    std::string GetTag(const Node& inNode) const {
        if (inNode.name.empty()) return "rdf:li";
        if (inNode.nameSpace == ns::kRDF) return "rdf:" + inNode.name;
        if (inNode.nameSpace == ns::kXML) return "xml:" + inNode.name;
        const auto prefix = mPrefixes.find(inNode.nameSpace);
        // The constructor has seen all nodes, so a namespace without a prefix here is the empty
        // one, and the name stands alone.
        return prefix == mPrefixes.end() ? inNode.name : prefix->second + ":" + inNode.name;
    }

    /// Characters that XML refuses would cost the whole packet.
    void WriteText(const std::string& inText) {
        // Refused are control characters other than tab, line feed and return, and the units
        // 0xFFFE and 0xFFFF. A blank takes their place. Surrogates lie below that range and pass,
        // so characters of two units stay whole.
        for (const char16_t unit : vidavad::utility::UTF8to16(inText)) {
            const bool isRefused = (unit < 0x20 && unit != u'\t' && unit != u'\n' && unit != u'\r') || unit >= 0xFFFE;
            mUnits += isRefused ? u' ' : unit;
        }
        for (const char letter : vidavad::utility::UTF16to8(std::exchange(mUnits, {}))) {
            switch (letter) {
                case '&':
                    mText += "&amp;";
                    break;
                case '<':
                    mText += "&lt;";
                    break;
                case '>':
                    mText += "&gt;";
                    break;
                case '"':
                    mText += "&quot;";
                    break;
                // A parser turns a plain tab or line feed in an attribute into a blank, and a
                // plain return in a text into a line feed. As character references, such as number
                // 9 for the tab, they are read back unchanged.
                case '\t':
                case '\n':
                case '\r':
                    mText += "&#" + std::to_string(static_cast<int>(letter)) + ";";
                    break;
                default:
                    mText += letter;
            }
        }
    }

    // The start tag stays open after the name, so that first the language and then WriteValue can
    // add attributes to it.
    void WriteNode(const Node& inNode, const std::string& inTag) {
        mText += "<" + inTag;
        bool hasOtherQualifiers = false;
        for (const Node& qualifier : inNode.qualifiers) {
            if (!qualifier.IsNamed(ns::kXML, "lang")) {
                hasOtherQualifiers = true;
                continue;
            }
            mText += " xml:lang=\"";
            WriteText(qualifier.value);
            mText += '"';
        }
        if (!hasOtherQualifiers) {
            WriteValue(inNode, inTag);
            return;
        }
        // A node with qualifiers besides its language is written as a structure: the value as
        // rdf:value, the qualifiers as further fields. TakeQualifiers undoes this on reading. The
        // language has already gone onto the outer element and is skipped below.
        mText += " rdf:parseType=\"Resource\"><rdf:value";
        WriteValue(inNode, "rdf:value");
        for (const Node& qualifier : inNode.qualifiers) {
            if (!qualifier.IsNamed(ns::kXML, "lang")) WriteNode(qualifier, GetTag(qualifier));
        }
        mText += "</" + inTag + ">";
    }

    /// From the end of the opened tag to its closing.
    void WriteValue(const Node& inNode, const std::string& inTag) {
        // The URI is an attribute and there is no content, so the element closes itself and must
        // not reach the closing tag below.
        if (inNode.kind == Node::kUri) {
            mText += " rdf:resource=\"";
            WriteText(inNode.value);
            mText += "\"/>";
            return;
        }
        if (inNode.kind == Node::kText) {
            mText += '>';
            WriteText(inNode.value);
        } else if (inNode.kind == Node::kStructure) {
            mText += " rdf:parseType=\"Resource\">";
            for (const Node& field : inNode.children) WriteNode(field, GetTag(field));
        } else {
            const char* const array = inNode.kind == Node::kBag        ? "rdf:Bag"
                                      : inNode.kind == Node::kSequence ? "rdf:Seq"
                                                                       : "rdf:Alt";
            mText += std::string("><") + array + ">";
            for (const Node& item : inNode.children) WriteNode(item, "rdf:li");
            mText += std::string("</") + array + ">";
        }
        mText += "</" + inTag + ">";
    }

    const Packet& mPacket;
    std::map<std::string, std::string> mPrefixes;  // by namespace
    std::set<std::string> mTaken = {"rdf", "xml", "x", "xmlns"};
    int mInvented = 0;
    std::string mText;
    std::u16string mUnits;
};

}  // namespace

Packet Packet::Parse(const char* inBytes, std::size_t inCount) {
    pugi::xml_document document;
    // Blanks are part of values.
    const pugi::xml_parse_result result =
        document.load_buffer(inBytes, inCount, pugi::parse_default | pugi::parse_ws_pcdata);
    // Text that isn't well-formed gives kBadXML; well-formed text whose RDF is missing or broken
    // gives kBadRDF from the reader.
    if (!result) throw XMP_Error(XMP_Error::kBadXML, result.description());
    Packet packet;
    Reader(packet).Read(document);
    return packet;
}

// The closing mark is kept apart from the body so that FillUp can put blanks between them; it
// needs a size of at least GetSize().
PacketText Packet::Serialize() const {
    return {Writer(*this).Write(), kWritableEnd};
}

}  // namespace xmp
