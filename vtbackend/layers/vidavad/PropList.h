/// Strictly typed property lists with their XML and JSON forms. Each list belongs to its owner: no locks.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/rational.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace vidavad::proplist {

/// One entry a key: a value or a list. Keys are whole strings, no character in them has a meaning. Types are strict: an
/// int32 read as a double is missing. A pointer to a list inside stays good until its entry is removed or replaced, or
/// the whole list cleared or assigned.
class PropList {
public:
    PropList();
    PropList(const PropList&);  // deep copy
    PropList(PropList&&) noexcept;
    PropList& operator=(PropList);
    virtual ~PropList();  // script objects derive from it

    bool IsEmpty() const;
    void Clear();
    std::vector<UTF8String> GetKeys() const;       // in the order they were first set
    bool HasValue(const UTF8String& inKey) const;  // any kind
    bool RemoveValue(const UTF8String& inKey);     // value or sub-list; false when absent

    // false, outValue untouched, when missing or of another type
    bool GetValue(const UTF8String& inKey, bool& outValue) const;
    bool GetValue(const UTF8String& inKey, std::uint16_t& outValue) const;
    bool GetValue(const UTF8String& inKey, std::int32_t& outValue) const;
    bool GetValue(const UTF8String& inKey, std::uint32_t& outValue) const;
    bool GetValue(const UTF8String& inKey, std::int64_t& outValue) const;
    bool GetValue(const UTF8String& inKey, std::uint64_t& outValue) const;
    bool GetValue(const UTF8String& inKey, float& outValue) const;
    bool GetValue(const UTF8String& inKey, double& outValue) const;
    bool GetValue(const UTF8String& inKey, UTF8String& outValue) const;
    bool GetValue(const UTF8String& inKey, UTF16String& outValue) const;
    bool GetValue(const UTF8String& inKey, std::vector<bool>& outValue) const;
    bool GetValue(const UTF8String& inKey, std::vector<std::uint32_t>& outValue) const;
    bool GetValue(const UTF8String& inKey, std::vector<std::int64_t>& outValue) const;
    bool GetValue(const UTF8String& inKey, std::vector<float>& outValue) const;

    void SetValue(const UTF8String& inKey, bool);  // replaces whatever the key held
    void SetValue(const UTF8String& inKey, std::uint16_t);
    void SetValue(const UTF8String& inKey, std::int32_t);
    void SetValue(const UTF8String& inKey, std::uint32_t);
    void SetValue(const UTF8String& inKey, std::int64_t);
    void SetValue(const UTF8String& inKey, std::uint64_t);
    void SetValue(const UTF8String& inKey, float);
    void SetValue(const UTF8String& inKey, double);
    void SetValue(const UTF8String& inKey, const UTF8String&);
    void SetValue(const UTF8String& inKey, const UTF16String&);
    void SetValue(const UTF8String& inKey, const char* t) { SetValue(inKey, UTF8String(t)); }  // else: bool
    void SetValue(const UTF8String& inKey, const char16_t* t) { SetValue(inKey, UTF16String(t)); }
    void SetValue(const UTF8String& inKey, const std::vector<bool>&);
    void SetValue(const UTF8String& inKey, const std::vector<std::uint32_t>&);
    void SetValue(const UTF8String& inKey, const std::vector<std::int64_t>&);
    void SetValue(const UTF8String& inKey, const std::vector<float>&);

    const PropList* GetSubList(const UTF8String& inKey) const;  // null when there is none
    PropList* GetSubList(const UTF8String& inKey);
    PropList* NewSubList(const UTF8String& inKey);  // the existing one, else a new one; never null

    bool operator==(const PropList&) const;  // same keys and values, order does not count

    struct Impl;  // for the stored forms
private:
    std::unique_ptr<Impl> mImpl;  // none while the list is empty
};

namespace utils {
void WriteRatio64(PropList&, const UTF8String& inKey, const boost::rational<std::int64_t>&);
bool ReadRatio64(const PropList&, const UTF8String& inKey, boost::rational<std::int64_t>& outValue);
/// The XML form. A file that can't be read whole leaves outList as it was, and gives false or a file_exception.
bool LoadPropList(const UTF16String& inPath, PropList& outList, bool inThrowOnError = false);
bool LoadPropList(const filesupport::File&, PropList& outList, bool inThrowOnError = false);
/// Writes the file itself, not a copy beside it; throws file_exception.
void SavePropList(const filesupport::File&, const PropList&);
}  // namespace utils

// The JSON form.
class JSONValue {
public:
    JSONValue();           // empty
    bool IsEmpty() const;  // null, {} or []
    UTF16String GetJSONString(bool inPretty) const;

private:
    std::shared_ptr<const void> mImpl;
    template <class T>
    friend struct JSONConvert;
    friend JSONValue JSONParse(const UTF16String&);
};
JSONValue JSONParse(const UTF16String&);  // std::exception on bad text
template <class T>
struct JSONConvert;
template <>
struct JSONConvert<PropList> {
    static JSONValue ToJSON(const PropList&);
    static PropList FromJSON(const JSONValue&);  // std::exception unless an object
};

}  // namespace vidavad::proplist
