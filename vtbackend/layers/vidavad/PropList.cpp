/*
 * Stores values under string keys, in the order the keys were first set, and hands them out by
 * strict type. Reads and writes reach the entries through Impl::Of: the const overload lends a
 * shared empty Entries to a list that has none, the other makes one. Entries scans a short list
 * and keeps an index once it has grown past 16 entries. GetValue ends in Read, which bends the
 * strict types for untyped JSON values alone. The ratio helpers store one fraction as two ordinary
 * entries.
 */
#include "vtbackend/layers/vidavad/PropList.h"

#include "vtbackend/layers/vidavad/PropListEntries.h"

#include <algorithm>

namespace vidavad::proplist {

bool MakeValue(std::string_view inTypeName, Value& outValue) {
    static const auto kEmptyValues = []<std::size_t... I>(std::index_sequence<I...>) {
        return std::array<Value, sizeof...(I)>{Value(std::in_place_index<I>)...};
    }
    (std::make_index_sequence<kTypeNames.size()>());
    const auto name = std::find(kTypeNames.begin(), kTypeNames.end(), inTypeName);
    if (name == kTypeNames.end()) return false;
    outValue = kEmptyValues[static_cast<std::size_t>(name - kTypeNames.begin())];
    return true;
}

Entries::Position Entries::Locate(const UTF8String& inKey) {
    // An empty index means a scan. That is right as long as mIndex is either empty or has every
    // entry, which Set, Remove and IndexWhenLong take care of.
    if (mIndex.empty()) {
        return std::find_if(mEntries.begin(), mEntries.end(),
                            [&](const Entry& inEntry) { return inEntry.key == inKey; });
    }
    const auto indexed = mIndex.find(inKey);
    return indexed == mIndex.end() ? mEntries.end() : indexed->second;
}

const Value* Entries::Find(const UTF8String& inKey) const {
    const auto position = const_cast<Entries*>(this)->Locate(inKey);
    return position == mEntries.end() ? nullptr : &position->value;
}

void Entries::Set(const UTF8String& inKey, Value inValue) {
    const auto position = Locate(inKey);
    if (position != mEntries.end()) {
        // Writing into the old entry keeps its place, so setting c again in c, a, b leaves the
        // order unchanged.
        position->value = std::move(inValue);
        return;
    }
    mEntries.push_back({inKey, std::move(inValue)});
    if (mIndex.empty()) {
        IndexWhenLong();
    } else {
        mIndex.emplace(mEntries.back().key, std::prev(mEntries.end()));
    }
}

bool Entries::Remove(const UTF8String& inKey) {
    const auto position = Locate(inKey);
    if (position == mEntries.end()) return false;
    // The index goes first: position->key is gone once the entry is erased.
    mIndex.erase(position->key);
    mEntries.erase(position);
    return true;
}

void Entries::IndexWhenLong() {
    constexpr std::size_t kLongestWithoutIndex = 16;
    // The 17th entry brings the index for the whole list; it then stays, even if removals make the
    // list short again. It stores positions, so mEntries must keep them valid while other entries
    // come and go.
    if (mEntries.size() <= kLongestWithoutIndex) return;
    for (auto position = mEntries.begin(); position != mEntries.end(); ++position)
        mIndex.emplace(position->key, position);
}

const Entries& PropList::Impl::Of(const PropList& inList) {
    // Never deleted, so lists can still be read from destructors that run as the program ends.
    static const Entries* const kNone = new Entries;
    return inList.mImpl ? inList.mImpl->entries : *kNone;
}

Entries& PropList::Impl::Of(PropList& ioList) {
    if (!ioList.mImpl) ioList.mImpl = std::make_unique<Impl>();
    return ioList.mImpl->entries;
}

PropList::PropList() = default;
PropList::PropList(const PropList& inOther) : mImpl(inOther.mImpl ? std::make_unique<Impl>(*inOther.mImpl) : nullptr) {}
PropList::PropList(PropList&&) noexcept = default;
PropList::~PropList() = default;

// Taking the argument by value makes the copy before anything of this list is given up, so a list
// can be assigned a part of itself, and a copy that throws changes nothing.
PropList& PropList::operator=(PropList inOther) {
    mImpl.swap(inOther.mImpl);
    return *this;
}

bool PropList::IsEmpty() const {
    return Impl::Of(*this).size() == 0;
}

void PropList::Clear() {
    mImpl.reset();
}

std::vector<UTF8String> PropList::GetKeys() const {
    std::vector<UTF8String> keys;
    for (const auto& entry : Impl::Of(*this)) keys.push_back(entry.key);
    return keys;
}

bool PropList::HasValue(const UTF8String& inKey) const {
    return Impl::Of(*this).Find(inKey) != nullptr;
}

bool PropList::RemoveValue(const UTF8String& inKey) {
    return mImpl && mImpl->entries.Remove(inKey);
}

const PropList* PropList::GetSubList(const UTF8String& inKey) const {
    const auto* value = Impl::Of(*this).Find(inKey);
    const auto* subList = value ? std::get_if<SubList>(value) : nullptr;
    return subList ? subList->list.get() : nullptr;
}

PropList* PropList::GetSubList(const UTF8String& inKey) {
    // as_const picks the const overload; without it this method would call itself without end.
    return const_cast<PropList*>(std::as_const(*this).GetSubList(inKey));
}

PropList* PropList::NewSubList(const UTF8String& inKey) {
    if (auto* existing = GetSubList(inKey)) return existing;
    Impl::Of(*this).Set(inKey, SubList());
    return GetSubList(inKey);
}

bool PropList::operator==(const PropList& inOther) const {
    const auto& entries = Impl::Of(*this);
    // Keys are unique, so equal sizes and a match for each entry here leave none over on the other
    // side. A NaN makes a list unequal even to its own copy.
    return entries.size() == Impl::Of(inOther).size() && std::all_of(entries.begin(), entries.end(), [&](auto& entry) {
               const auto* other = Impl::Of(inOther).Find(entry.key);
               return other && *other == entry.value;
           });
}

namespace {

template <class T>
bool Read(const Value* inValue, T& outValue) {
    if (!inValue) return false;
    if (const auto* typed = std::get_if<T>(inValue)) {
        outValue = *typed;
        return true;
    }
    const auto* untyped = std::get_if<Untyped>(inValue);
    // converted starts as a T to tell ReadUntyped which type is wanted, and std::get relies on it
    // still being one.
    Value converted = T();
    if (!untyped || !ReadUntyped(*untyped, converted)) return false;
    outValue = std::get<T>(std::move(converted));
    return true;
}

}  // namespace

#define VIDAVAD_PROPLIST_TYPE(Type, Argument)                                \
    bool PropList::GetValue(const UTF8String& inKey, Type& outValue) const { \
        return Read(Impl::Of(*this).Find(inKey), outValue);                  \
    }                                                                        \
    void PropList::SetValue(const UTF8String& inKey, Argument inValue) {     \
        Impl::Of(*this).Set(inKey, inValue);                                 \
    }

VIDAVAD_PROPLIST_TYPE(bool, bool)
VIDAVAD_PROPLIST_TYPE(std::uint16_t, std::uint16_t)
VIDAVAD_PROPLIST_TYPE(std::int32_t, std::int32_t)
VIDAVAD_PROPLIST_TYPE(std::uint32_t, std::uint32_t)
VIDAVAD_PROPLIST_TYPE(std::int64_t, std::int64_t)
VIDAVAD_PROPLIST_TYPE(std::uint64_t, std::uint64_t)
VIDAVAD_PROPLIST_TYPE(float, float)
VIDAVAD_PROPLIST_TYPE(double, double)
VIDAVAD_PROPLIST_TYPE(UTF8String, const UTF8String&)
VIDAVAD_PROPLIST_TYPE(UTF16String, const UTF16String&)
VIDAVAD_PROPLIST_TYPE(std::vector<bool>, const std::vector<bool>&)
VIDAVAD_PROPLIST_TYPE(std::vector<std::uint32_t>, const std::vector<std::uint32_t>&)
VIDAVAD_PROPLIST_TYPE(std::vector<std::int64_t>, const std::vector<std::int64_t>&)
VIDAVAD_PROPLIST_TYPE(std::vector<float>, const std::vector<float>&)

#undef VIDAVAD_PROPLIST_TYPE

namespace utils {

namespace {
constexpr const char* kNumerator = "::numerator";
constexpr const char* kDenominator = "::denominator";
}  // namespace

void WriteRatio64(PropList& ioList, const UTF8String& inKey, const boost::rational<std::int64_t>& inValue) {
    ioList.SetValue(inKey + kDenominator, inValue.denominator());
    ioList.SetValue(inKey + kNumerator, inValue.numerator());
}

bool ReadRatio64(const PropList& inList, const UTF8String& inKey, boost::rational<std::int64_t>& outValue) {
    std::int64_t numerator = 0, denominator = 0;
    if (!inList.GetValue(inKey + kNumerator, numerator) || !inList.GetValue(inKey + kDenominator, denominator))
        return false;
    // The least int64 has no positive counterpart, so it can't take part when boost moves the sign
    // to the numerator, as in 3/-6 to -1/2. A zero denominator would make assign throw. Such pairs
    // are refused and outValue stays.
    constexpr auto kNotNegatable = std::numeric_limits<std::int64_t>::min();
    if (denominator == 0 || denominator == kNotNegatable || numerator == kNotNegatable) return false;
    outValue.assign(numerator, denominator);
    return true;
}

}  // namespace utils

}  // namespace vidavad::proplist
