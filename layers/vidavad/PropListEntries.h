/// What a property list holds; only the list itself and its XML and JSON forms see it.
#pragma once

#include "vidavad/PropList.h"

#include <boost/multi_index/hashed_index.hpp>
#include <boost/multi_index/member.hpp>
#include <boost/multi_index/sequenced_index.hpp>
#include <boost/multi_index_container.hpp>

#include <array>
#include <string_view>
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

struct PropList::Impl {
    using Entries = boost::multi_index_container<
        Entry, boost::multi_index::indexed_by<
                   boost::multi_index::sequenced<>,
                   boost::multi_index::hashed_unique<boost::multi_index::member<Entry, UTF8String, &Entry::key>>>>;
    Entries entries;

    /// The entries of a list, in the order in which their keys were first set.
    static const Entries& Of(const PropList& inList);
    /// Null when the key is missing.
    static const Value* Find(const PropList& inList, const UTF8String& inKey);
    static void Set(PropList& ioList, const UTF8String& inKey, Value inValue);
};

/// The outside world may nest lists no deeper: conversions follow the nesting on the stack.
inline constexpr int kDeepestNesting = 200;

/// Reads the JSON text as the type that ioValue holds; false, with ioValue unchanged, when it doesn't fit.
bool ReadUntyped(const Untyped&, Value& ioValue);

}  // namespace vidavad::proplist
