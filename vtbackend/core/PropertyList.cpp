#include "vtbackend/core/PropertyList.h"

#include <exception>
#include <utility>

namespace vtb {

using vidavad::UTF16String;
using vidavad::UTF8String;
using vidavad::proplist::JSONConvert;
using vidavad::proplist::PropList;

namespace {

/// "a.b.c" gives a, b, c. Behind a single separator character its repetitions are skipped: "a..b" gives a, b.
std::vector<UTF8String> TokenizePropertyPath(const UTF8String& inPath, const UTF8String& inSeparators) {
    std::vector<UTF8String> tokens;
    std::size_t at = 0;
    while (at < inPath.size()) {
        const std::size_t end = std::min(inPath.find_first_of(inSeparators, at), inPath.size());
        tokens.push_back(inPath.substr(at, end - at));
        at = end + 1;
        while (inSeparators.size() == 1 && at < inPath.size() && inPath[at] == inSeparators[0]) ++at;
    }
    return tokens;
}

/// The deepest list on the way to a value, and the name of the value in it.
template <class List>
struct PlaceOfValue {
    List* list = nullptr;
    UTF8String name;
};

/// Descend leads from a list to its child of a name, or to null.
template <class List, class Descend>
PlaceOfValue<List> WalkNestedPropertyPath(List& inRoot, const PropertyList::Key& inKey, const UTF8String& inPath,
                                          const UTF8String& inSeparators, Descend inDescend) {
    std::vector<UTF8String> tokens = TokenizePropertyPath(inPath, inSeparators);
    UTF8String name;
    if (!tokens.empty()) {
        name = std::move(tokens.back());
        tokens.pop_back();
    }
    List* list = inDescend(inRoot, inKey.AsUTF8());
    for (const UTF8String& token : tokens) {
        if (!list) break;
        list = inDescend(*list, token);
    }
    return {list, std::move(name)};
}

constexpr auto kFindList = [](auto& inList, const UTF8String& inName) { return inList.GetSubList(inName); };
constexpr auto kMakeList = [](auto& inList, const UTF8String& inName) { return inList.NewSubList(inName); };

}  // namespace

const PropList& PropertyList::GetProperty(const Key& inKey, bool& outFound) const {
    static const PropList& sEmpty = *new PropList;
    const PropList* const child = mProperties.GetSubList(inKey.AsUTF8());
    outFound = child != nullptr;
    return child ? *child : sEmpty;
}

void PropertyList::SetProperty(const Key& inKey, const PropList& inValue) {
    PropList value = inValue;  // before the child is made: the value may be a part of this list
    *mProperties.NewSubList(inKey.AsUTF8()) = std::move(value);
    PropertyChanged(inKey, {});
}

bool PropertyList::HasProperty(const Key& inKey) const {
    return mProperties.GetSubList(inKey.AsUTF8()) != nullptr;
}

bool PropertyList::RemoveProperty(const Key& inKey) {
    if (!HasProperty(inKey)) return false;
    mProperties.RemoveValue(inKey.AsUTF8());
    PropertyChanged(inKey, {});
    return true;
}

template <class T>
bool PropertyList::GetNestedProperty(const Key& inKey, const UTF8String& inPath, T& outValue,
                                     const UTF8String& inSeparators) const {
    const auto place = WalkNestedPropertyPath(mProperties, inKey, inPath, inSeparators, kFindList);
    return place.list && place.list->GetValue(place.name, outValue);
}

template <class T>
bool PropertyList::SetNestedProperty(const Key& inKey, const UTF8String& inPath, const T& inValue,
                                     const UTF8String& inSeparators) {
    const auto place = WalkNestedPropertyPath(mProperties, inKey, inPath, inSeparators, kMakeList);
    if (!place.list) return false;
    place.list->SetValue(place.name, inValue);
    PropertyChanged(inKey, inPath);
    return true;
}

#define VTB_NESTED_PROPERTY_TYPE(T)                                                                            \
    template bool PropertyList::GetNestedProperty(const Key&, const UTF8String&, T&, const UTF8String&) const; \
    template bool PropertyList::SetNestedProperty(const Key&, const UTF8String&, const T&, const UTF8String&);
VTB_NESTED_PROPERTY_TYPE(std::uint16_t)
VTB_NESTED_PROPERTY_TYPE(std::int32_t)
VTB_NESTED_PROPERTY_TYPE(std::uint32_t)
VTB_NESTED_PROPERTY_TYPE(std::int64_t)
VTB_NESTED_PROPERTY_TYPE(std::uint64_t)
VTB_NESTED_PROPERTY_TYPE(bool)
VTB_NESTED_PROPERTY_TYPE(float)
VTB_NESTED_PROPERTY_TYPE(double)
VTB_NESTED_PROPERTY_TYPE(UTF8String)
VTB_NESTED_PROPERTY_TYPE(UTF16String)
VTB_NESTED_PROPERTY_TYPE(std::vector<float>)
#undef VTB_NESTED_PROPERTY_TYPE

bool PropertyList::RemoveNestedProperty(const Key& inKey, const UTF8String& inPath, const UTF8String& inSeparators) {
    const auto place = WalkNestedPropertyPath(mProperties, inKey, inPath, inSeparators, kFindList);
    if (!place.list) return false;
    const bool removed = place.list->RemoveValue(place.name);
    PropertyChanged(inKey, inPath);
    return removed;
}

bool PropertyList::GetSerializedProperties(UTF16String& outJson) const {
    const PropList& properties = GetProperties();
    if (properties.IsEmpty()) return false;
    outJson = JSONConvert<PropList>::ToJSON(properties).GetJSONString(false);
    return true;
}

bool PropertyList::SetPropertiesFromJson(const UTF16String& inJson) {
    try {
        const vidavad::proplist::JSONValue json = vidavad::proplist::JSONParse(inJson);
        if (!json.IsEmpty()) SetProperties(JSONConvert<PropList>::FromJSON(json));
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

const PropList& PropertyList::GetProperties() const {
    return mProperties;
}

void PropertyList::SetProperties(const PropList& inProperties) {
    mProperties = inProperties;
    PropertyChanged(kRootPropertyKey, {});
}

bool PropertyList::IsSignalingSuspended(const Key& inKey) const {
    return mSuspendedKeys.contains(inKey);
}

bool PropertyList::SuspendSignaling(const Key& inKey) {
    if (inKey.IsEmpty()) return false;
    mSuspendedKeys.try_emplace(inKey, false);
    return true;
}

bool PropertyList::ResumeSignaling(bool inSignal, const Key& inKey, const Paths& inPaths) {
    if (inKey.IsEmpty()) return inSignal;
    const auto suspended = mSuspendedKeys.extract(inKey);
    const bool signal = inSignal && (!suspended || suspended.mapped());
    if (signal) NotifyPropertyChanged(inKey, inPaths);
    return signal;
}

void PropertyList::PropertyChanged(const Key& inKey, const UTF8String& inPath) {
    const auto suspended = mSuspendedKeys.find(inKey);
    if (suspended != mSuspendedKeys.end()) {
        suspended->second = true;
    } else {
        NotifyPropertyChanged(inKey, {inPath});
    }
}

namespace {

/// What the live suspenders of one key want together.
struct Suspension {
    int suspenders = 0;
    bool signal = false;
    PropertyList::Paths paths;
};

using Suspensions = std::map<std::pair<PropertyList*, PropertyList::Key>, Suspension>;
Suspensions& GetSuspensions() {
    static Suspensions& sSuspensions = *new Suspensions;
    return sSuspensions;
}

}  // namespace

PropertyListSignalSuspender::PropertyListSignalSuspender(boost::intrusive_ptr<PropertyList> inList, bool inSignal,
                                                         const PropertyList::Key& inKey, const UTF8String& inPath)
    : mList(std::move(inList)), mKey(inKey) {
    Suspension& suspension = GetSuspensions()[{mList.get(), mKey}];
    ++suspension.suspenders;
    suspension.signal |= inSignal;
    suspension.paths.insert(inPath);
    mList->SuspendSignaling(mKey);
}

PropertyListSignalSuspender::~PropertyListSignalSuspender() {
    const auto found = GetSuspensions().find({mList.get(), mKey});
    if (--found->second.suspenders > 0) return;
    // A listener may suspend the same key again, and then needs a record of its own.
    const Suspension suspension = std::move(found->second);
    GetSuspensions().erase(found);
    mList->ResumeSignaling(suspension.signal, mKey, suspension.paths);
}

}  // namespace vtb
