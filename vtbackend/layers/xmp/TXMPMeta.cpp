/*
 * Reads and changes a tree of metadata nodes through textual paths. SplitPath turns a path into
 * steps, Find walks them without changing anything, and FindOrMake walks them and adds what is
 * missing; the public methods then work on the node they get. The tree belongs to a counted
 * __XMPMeta__ that copies of a TXMPMeta share, so a change through one copy shows in the others.
 * Nodes lie by value in vectors, so a pointer to one holds only until its vector, or one above it,
 * is changed.
 */
#include "vtbackend/layers/xmp/TXMPMeta.h"

#include "vtbackend/layers/xmp/MetaRef.h"
#include "vtbackend/layers/xmp/Namespaces.h"

#include <algorithm>
#include <charconv>
#include <utility>
#include <vector>

using xmp::FindNode;
using xmp::Node;

namespace {

/// A path is a name, then "/{namespace}field" and "[index]" as often as needed.
struct Step {
    // Both stay empty for an array item, which is found by its index alone.
    std::string nameSpace, name;
    std::size_t index = 0;  // from 1; 0 for a name
};

[[noreturn]] void ThrowBadPath(const std::string& inPath) {
    throw XMP_Error(XMP_Error::kBadPath, "There can be no property " + inPath);
}

// "a/{urn:x}b[2]" in namespace N gives {N, a}, {urn:x, b} and a nameless step with index 2. The
// first step has a name and no index, which FindOrMake relies on when the property itself is
// missing.
std::vector<Step> SplitPath(const char* inNamespace, const std::string& inPath) {
    std::vector<Step> steps;
    std::size_t position = 0;
    // Returns the text up to the next of the given characters, or up to the end if there is none,
    // and leaves position on that character.
    const auto takeUntil = [&](const char* inEnds) {
        const std::size_t start =
            std::exchange(position, std::min(inPath.find_first_of(inEnds, position), inPath.size()));
        return inPath.substr(start, position - start);
    };
    steps.push_back({inNamespace, takeUntil("/[")});
    if (steps.front().name.empty()) ThrowBadPath(inPath);
    while (position < inPath.size()) {
        Step step;
        if (inPath[position] == '[') {
            ++position;
            const std::string digits = takeUntil("]");
            const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), step.index);
            // "[2x]" stops before its end, "[]" and "[-1]" have no number to read, and one too
            // large for size_t sets error. Zero is refused because in a Step it means a name.
            if (error != std::errc() || end != digits.data() + digits.size() || !step.index) ThrowBadPath(inPath);
            ++position;
        } else {
            if (inPath.compare(position, 2, "/{") != 0) ThrowBadPath(inPath);
            position += 2;
            // Only the brace ends a namespace, so the slashes of a URI in it don't split the path.
            step.nameSpace = takeUntil("}");
            ++position;
            step.name = position < inPath.size() ? takeUntil("/[") : std::string();
            if (step.name.empty()) ThrowBadPath(inPath);
        }
        steps.push_back(std::move(step));
    }
    return steps;
}

// Null also when the kind doesn't fit, such as a field asked of a text or an index asked of a
// structure.
Node* FindChild(Node& ioNode, const Step& inStep) {
    if (!inStep.index)
        return ioNode.kind == Node::kStructure ? FindNode(ioNode.children, inStep.nameSpace, inStep.name) : nullptr;
    return ioNode.IsArray() && inStep.index <= ioNode.children.size() ? &ioNode.children[inStep.index - 1] : nullptr;
}

// A malformed path throws even in a mere query; null means that nothing stands at a well-formed
// one.
Node* Find(__XMPMeta__* inMeta, const char* inNamespace, const std::string& inPath) {
    const std::vector<Step> steps = SplitPath(inNamespace, inPath);
    Node* node = FindNode(inMeta->packet.properties, steps.front().nameSpace, steps.front().name);
    for (std::size_t i = 1; node && i < steps.size(); ++i) node = FindChild(*node, steps[i]);
    return node;
}

/// What a person sets takes the place of what other programs left there, of whatever kind.
void MakeKind(Node& ioNode, Node::Kind inKind) {
    // Name and namespace stay, as the parent finds the node by them, and so do the qualifiers.
    ioNode.kind = inKind;
    ioNode.value.clear();
    ioNode.children.clear();
}

/// Makes what is missing, or nothing when the path cannot lead anywhere: what is new has no items.
Node& FindOrMake(__XMPMeta__* ioMeta, const char* inNamespace, const std::string& inPath) {
    const std::vector<Step> steps = SplitPath(inNamespace, inPath);
    std::vector<Node>& properties = ioMeta->packet.properties;
    Node* node = FindNode(properties, steps.front().nameSpace, steps.front().name);
    // Counts the steps that have a node already; node is the last of them, or null if even the
    // property is missing.
    std::size_t done = node ? 1 : 0;
    while (node && done < steps.size()) {
        Node* const child = FindChild(*node, steps[done]);
        if (!child) break;
        node = child;
        ++done;
    }
    if (done == steps.size()) return *node;
    // With two items in "a", "a[3]" can be made and "a[4]" can't.
    const bool isNextItem = node && node->IsArray() && steps[done].index == node->children.size() + 1;
    // Decided before the first change, so that a refused path leaves the tree as it was. No index
    // may follow the first missing step: "a[1]" without an "a" is refused, since a new node is no
    // array.
    const bool isPossible = (!steps[done].index || isNextItem) &&
                            std::all_of(steps.begin() + static_cast<std::ptrdiff_t>(done) + 1, steps.end(),
                                        [](const Step& inStep) { return !inStep.index; });
    if (!isPossible) ThrowBadPath(inPath);
    for (; done < steps.size(); ++done) {
        // A text or array that is in the way of a field loses its value and items here. An array
        // that only gets its next item is left alone.
        if (node && !steps[done].index && node->kind != Node::kStructure) MakeKind(*node, Node::kStructure);
        node = &(node ? node->children : properties)
                    .emplace_back(Node{.nameSpace = steps[done].nameSpace, .name = steps[done].name});
    }
    return *node;
}

void SetValue(Node& ioNode, const std::string& inValue) {
    // A simple node keeps its kind, so only its text changes.
    if (!ioNode.IsSimple()) MakeKind(ioNode, Node::kText);
    ioNode.value = inValue;
}

Node& MakeArray(__XMPMeta__* ioMeta, const char* inNamespace, const std::string& inPath, std::uint32_t inOptions) {
    Node& array = FindOrMake(ioMeta, inNamespace, inPath);
    // An array that exists keeps its kind, whatever the options say.
    if (!array.IsArray()) MakeKind(array, inOptions & kXMP_ArrayIsOrdered ? Node::kSequence : Node::kBag);
    return array;
}

// Anything but an array is its own default text. Null means an array without an entry marked
// x-default.
Node* FindDefaultText(Node& ioNode) {
    if (!ioNode.IsArray()) return &ioNode;
    for (Node& item : ioNode.children) {
        const auto isDefault = [](const Node& inQualifier) {
            return inQualifier.IsNamed(xmp::ns::kXML, "lang") && inQualifier.value == "x-default";
        };
        if (std::any_of(item.qualifiers.begin(), item.qualifiers.end(), isDefault)) return &item;
    }
    return nullptr;
}

}  // namespace

TXMPMeta::TXMPMeta() : TXMPMeta(new __XMPMeta__) {}

// The other constructors end up here, so each object counts itself once, and its destructor takes
// that back.
TXMPMeta::TXMPMeta(__XMPMeta__* inPacket) : mRef(inPacket) {
    ++mRef->count;
}

TXMPMeta::TXMPMeta(const TXMPMeta& inOther) : TXMPMeta(inOther.mRef) {}

TXMPMeta& TXMPMeta::operator=(const TXMPMeta& inOther) {
    TXMPMeta copy(inOther);
    // The copy now holds the old packet and gives up its count on return. As the new one was
    // counted before, assigning an object to itself doesn't delete the packet.
    std::swap(mRef, copy.mRef);
    return *this;
}

TXMPMeta::~TXMPMeta() {
    if (--mRef->count == 0) delete mRef;
}

void TXMPMeta::Parse(const char* inBytes, std::size_t inCount) {
    if (inCount > kLongestPacket) throw XMP_Error(XMP_Error::kBadXML, "The packet is too long");
    // Parsing is finished before the assignment, so when it throws, the old packet is still in
    // place.
    mRef->packet = xmp::Packet::Parse(inBytes, inCount);
}

std::string TXMPMeta::Serialize() const {
    // Only properties count here: a packet with nothing but an about text gives the empty string
    // too.
    return mRef->packet.properties.empty() ? std::string() : Serialize(0);
}

std::string TXMPMeta::Serialize(std::size_t inSize) const {
    const xmp::PacketText text = mRef->packet.Serialize();
    return text.FillUp(std::max(inSize, text.GetSize()));
}

void TXMPMeta::RemoveProperties(std::uint32_t) {
    // The options make no difference, and the about text goes with the properties.
    mRef->packet = {};
}

bool TXMPMeta::GetProperty(const char* inNamespace, const std::string& inPath, std::string* outValue) const {
    const Node* const node = Find(mRef, inNamespace, inPath);
    // outValue may be null, and isn't touched when there is no such property.
    if (node && outValue) *outValue = node->value;
    return node != nullptr;
}

bool TXMPMeta::GetIntegerProperty(const char* inNamespace, const std::string& inPath, std::int64_t& outValue) const {
    std::string text;
    if (!GetProperty(inNamespace, inPath, &text)) return false;
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, outValue);
    // The whole text has to be a number: "12 ", "+12" and "" throw, and so does a structure or
    // array, as its value is empty. After "12 " outValue is already 12.
    if (result.ec != std::errc() || result.ptr != end)
        throw XMP_Error(XMP_Error::kBadValue, inPath + " is no integer: " + text);
    return true;
}

bool TXMPMeta::PropertyExists(const char* inNamespace, const std::string& inPath) const {
    return Find(mRef, inNamespace, inPath) != nullptr;
}

bool TXMPMeta::IsArray(const char* inNamespace, const std::string& inPath) const {
    const Node* const node = Find(mRef, inNamespace, inPath);
    return node && node->IsArray();
}

int TXMPMeta::CountArrayItems(const char* inNamespace, const std::string& inPath) const {
    // A missing property and one that is no array both give 0.
    return IsArray(inNamespace, inPath) ? static_cast<int>(Find(mRef, inNamespace, inPath)->children.size()) : 0;
}

void TXMPMeta::SetProperty(const char* inNamespace, const std::string& inPath, const std::string& inValue) {
    SetValue(FindOrMake(mRef, inNamespace, inPath), inValue);
}

void TXMPMeta::DeleteProperty(const char* inNamespace, const std::string& inPath) {
    const Node* const node = Find(mRef, inNamespace, inPath);
    if (!node) return;
    std::vector<Node>* siblings = &mRef->packet.properties;
    if (SplitPath(inNamespace, inPath).size() > 1) {
        // The path of the parent: "a/{urn:x}b[2]" is cut to "a/{urn:x}b", and "a/{urn:x}b" to "a".
        const std::size_t lastStep = inPath.back() == ']' ? inPath.rfind('[') : inPath.rfind("/{");
        siblings = &Find(mRef, inNamespace, inPath.substr(0, lastStep))->children;
    }
    // Items behind the deleted one move up, so what was "[3]" becomes "[2]".
    siblings->erase(siblings->begin() + (node - siblings->data()));
}

void TXMPMeta::AppendArrayItem(const char* inNamespace, const std::string& inArray, std::uint32_t inArrayOptions,
                               const char* inValue, std::uint32_t inItemOptions) {
    Node& item = MakeArray(mRef, inNamespace, inArray, inArrayOptions).children.emplace_back();
    if (inItemOptions & kXMP_ItemIsStruct) item.kind = Node::kStructure;
    if (inValue) item.value = inValue;
}

void TXMPMeta::InsertArrayItem(const char* inNamespace, const std::string& inArray, std::uint32_t inArrayOptions,
                               int inPosition) {
    std::vector<Node>& items = MakeArray(mRef, inNamespace, inArray, inArrayOptions).children;
    // Of three items, 1 puts the new one at "[2]"; -4 counts as 0 and 9 as 3.
    const std::size_t position = std::min(items.size(), static_cast<std::size_t>(std::max(0, inPosition)));
    items.emplace(items.begin() + static_cast<std::ptrdiff_t>(position));
}

void TXMPMeta::SetStructField(const char* inNamespace, const std::string& inStruct, const char* inFieldNamespace,
                              const char* inField, const std::string& inValue) {
    SetProperty(inNamespace, ComposeStructFieldPath(inStruct, inFieldNamespace, inField), inValue);
}

bool TXMPMeta::GetDefaultText(const char* inNamespace, const std::string& inPath, std::string& outValue) const {
    Node* const node = Find(mRef, inNamespace, inPath);
    if (!node) return false;
    // In an array the x-default entry is preferred to the first item; an empty array gives false
    // and leaves outValue alone.
    const Node* text = FindDefaultText(*node);
    if (!text && !node->children.empty()) text = &node->children.front();  // in some language
    if (text) outValue = text->value;
    return text != nullptr;
}

void TXMPMeta::SetDefaultText(const char* inNamespace, const std::string& inPath, const std::string& inValue) {
    Node& node = FindOrMake(mRef, inNamespace, inPath);
    // A plain text is dropped here, not turned into an entry. An array of any kind stays, with its
    // entries.
    if (!node.IsArray()) MakeKind(node, Node::kAlternative);
    Node* text = FindDefaultText(node);
    if (!text) {
        const Node language{.nameSpace = xmp::ns::kXML, .name = "lang", .value = "x-default"};
        text =
            &*node.children.insert(node.children.begin(), Node{.qualifiers = {language}});  // readers look there first
    }
    SetValue(*text, inValue);
}

// The index isn't checked here; SplitPath refuses a path with 0 or less.
std::string TXMPMeta::ComposeArrayItemPath(const std::string& inArray, int inIndex) {
    return inArray + "[" + std::to_string(inIndex) + "]";
}

std::string TXMPMeta::ComposeStructFieldPath(const std::string& inStruct, const char* inFieldNamespace,
                                             const char* inField) {
    // The field's name must not contain "/" or "[", which SplitPath takes for the start of the
    // next step.
    return inStruct + "/{" + inFieldNamespace + "}" + inField;
}
