/// A tree of typed values under keys, which tells its owner once when a key has changed.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <map>
#include <set>

namespace vtb {

/// Separates the tokens of a nested path in the engine's own lists.
inline const vidavad::UTF8String kStdPropertyDelimiter = ".";
/// The key under which a change of the whole list is told.
inline const vidavad::utility::ImmutableString kRootPropertyKey =
    vidavad::utility::ImmutableString::CreateStatic("root");

/// Every key names a child list; a nested value lies at a path of lists below it.
///
/// Belongs to the thread that owns the model, like the suspenders below: no locks.
class PropertyList : public vidavad::utility::RefCountedObject {
public:
    using Key = vidavad::utility::ImmutableString;
    using Paths = std::set<vidavad::UTF8String>;

    PropertyList() = default;
    ~PropertyList() override = default;

    /// The key's child list, or an empty one. The reference holds until the next change.
    virtual const vidavad::proplist::PropList& GetProperty(const Key& inKey, bool& outFound) const;
    virtual void SetProperty(const Key& inKey, const vidavad::proplist::PropList& inValue);
    virtual bool HasProperty(const Key& inKey) const;
    virtual bool RemoveProperty(const Key& inKey);  // false when there was none

    /// While a key is suspended its changes are only remembered. Suspension is a mark, not a count: one resume ends it.
    virtual bool IsSignalingSuspended(const Key& inKey) const;
    virtual bool SuspendSignaling(const Key& inKey);  // false for the empty key
    /// Tells of inPaths when inSignal is set and, if the key was suspended, something changed. Returns whether it told.
    virtual bool ResumeSignaling(bool inSignal, const Key& inKey, const Paths& inPaths);

    /// T is one of: std::uint16_t, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, bool, float, double,
    /// UTF8String, UTF16String, std::vector<float>. Each character of inSeparators separates tokens of the path.
    /// False, with outValue untouched, when the value is missing or of another type.
    template <class T>
    bool GetNestedProperty(const Key& inKey, const vidavad::UTF8String& inPath, T& outValue,
                           const vidavad::UTF8String& inSeparators) const;
    /// Makes the lists on the way.
    template <class T>
    bool SetNestedProperty(const Key& inKey, const vidavad::UTF8String& inPath, const T& inValue,
                           const vidavad::UTF8String& inSeparators);
    /// Also tells of a change when the path exists but the value does not.
    bool RemoveNestedProperty(const Key& inKey, const vidavad::UTF8String& inPath,
                              const vidavad::UTF8String& inSeparators);

    bool GetSerializedProperties(vidavad::UTF16String& outJson) const;  // false when there are none
    /// False, with the list as it was, when the text is no property list. An empty one is accepted and ignored.
    bool SetPropertiesFromJson(const vidavad::UTF16String& inJson);

protected:
    virtual void NotifyPropertyChanged(const Key& inKey, const Paths& inPaths) = 0;
    virtual const vidavad::proplist::PropList& GetProperties() const;
    virtual void SetProperties(const vidavad::proplist::PropList& inProperties);

private:
    virtual void PropertyChanged(const Key& inKey, const vidavad::UTF8String& inPath);

    std::map<Key, bool> mSuspendedKeys;  // with whether something changed meanwhile
    vidavad::proplist::PropList mProperties;
};

/// Suspends one key of a list for a scope. However deep such scopes nest, the outermost tells once at its end, of the
/// paths of all, if something changed and at least one of them asked for it.
class PropertyListSignalSuspender {
public:
    PropertyListSignalSuspender(boost::intrusive_ptr<PropertyList> inList, bool inSignal,
                                const PropertyList::Key& inKey, const vidavad::UTF8String& inPath);
    virtual ~PropertyListSignalSuspender();
    PropertyListSignalSuspender(const PropertyListSignalSuspender&) = delete;
    PropertyListSignalSuspender& operator=(const PropertyListSignalSuspender&) = delete;

private:
    const boost::intrusive_ptr<PropertyList> mList;
    const PropertyList::Key mKey;
};

}  // namespace vtb
