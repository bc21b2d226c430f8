/// What a property list holds; only the list itself and its XML and JSON forms see it.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"

#include <array>
#include <list>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>

namespace vidavad::proplist {

/// A list inside a list. It stays where it is when its entry moves, for callers keep pointers to it.
struct SubList {
    std::unique_ptr<PropList> list;
    explicit SubList(PropList inList = {}) : list(std::make_unique<PropList>(std::move(inList))) {}
    SubList(SubList&&) noexcept = default;
    SubList& operator=(SubList&&) noexcept = default;
    SubList(const SubList& inOther) : list(std::make_unique<PropList>(*inOther.list)) {}
    SubList& operator=(const SubList& inOther) { return *this = SubList(inOther); }
    bool operator==(const SubList& inOther) const { return *list == *inOther.list; }
};

/// A value of JSON from elsewhere, kept as its JSON text: it answers every getter that it fits.
struct Untyped {
    UTF8String json;
    bool operator==(const Untyped&) const = default;
};

using Value = std::variant<bool, std::uint16_t, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, float, double,
                           UTF8String, UTF16String, std::vector<bool>, std::vector<std::uint32_t>,
                           std::vector<std::int64_t>, std::vector<float>, Untyped, SubList>;

/// The types' names in the stored forms, in the order of the variant.
inline constexpr std::array<std::string_view, std::variant_size_v<Value>> kTypeNames = {
    "bool", "u16",   "i32",   "u32",  "i64",  "u64",  "f32",  "f64",
    "utf8", "utf16", "bools", "u32s", "i64s", "f32s", "json", "list"};

/// Makes outValue an empty value of the named type; false for an unknown name.
bool MakeValue(std::string_view inTypeName, Value& outValue);

struct Entry {
    UTF8String key;
    Value value;
};

/// In the order in which their keys were first set. Documents hold many short lists and a few very long ones: only
/// these pay for an index.
class Entries {
public:
    Entries() = default;
    Entries(const Entries& inOther) : mEntries(inOther.mEntries) { IndexWhenLong(); }
    Entries& operator=(const Entries&) = delete;

    auto begin() const { return mEntries.begin(); }
    auto end() const { return mEntries.end(); }
    std::size_t size() const { return mEntries.size(); }

    const Value* Find(const UTF8String& inKey) const;  // null when the key is missing
    void Set(const UTF8String& inKey, Value inValue);
    bool Remove(const UTF8String& inKey);

private:
    using Position = std::list<Entry>::iterator;
    Position Locate(const UTF8String& inKey);
    void IndexWhenLong();

    std::list<Entry> mEntries;
    std::unordered_map<std::string_view, Position> mIndex;  // empty, or with every entry
};

struct PropList::Impl {
    Entries entries;

    // The entries of any list, for the stored forms.
    static const Entries& Of(const PropList& inList);
    static Entries& Of(PropList& ioList);
};

/// The outside world may nest lists no deeper: conversions follow the nesting on the stack.
inline constexpr int kDeepestNesting = 200;

/// Whether a text from outside is JSON that an Untyped may hold: valid, and not nested too deeply.
bool IsSoundJson(const UTF8String& inText);

/// Reads the JSON text as the type that ioValue holds; false, with ioValue unchanged, when it doesn't fit.
bool ReadUntyped(const Untyped&, Value& ioValue);

}  // namespace vidavad::proplist
