// The JSON form: one object a list, readable, and with the types that plain JSON loses.
//
//   {"MinimumLoopBeats":8,"ChromaWeight":1.0,"$types":{"MinimumLoopBeats":"u32","ChromaWeight":"f32"}}
//
// "$types" stands last in its object; bools and lists need no entry there. Keys of ours that begin with "$" are written
// with one more. Floats that are not finite are the texts "NaN", "Infinity" and "-Infinity".

#include "vtbackend/layers/vidavad/PropListEntries.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <locale.h>
#include <cmath>
#include <list>
#include <nlohmann/json.hpp>
#include <unordered_map>

namespace vidavad::proplist {

namespace {

constexpr const char* kTypes = "$types";

class BadJson : public config::lum_exception {
    using lum_exception::lum_exception;
};

/// An object with its keys in order. The one that comes with the library looks through all of them at each insertion,
/// which takes minutes for a large document. Here a key that stands twice is found when the object becomes a list.
template <class Key, class T, class Less, class Allocator>
struct JsonObject : std::list<std::pair<const Key, T>, Allocator> {
    using Base = std::list<std::pair<const Key, T>, Allocator>;
    using key_type = Key;
    using mapped_type = T;
    using key_compare = std::equal_to<>;
    using Base::Base;

    template <class V>
    std::pair<typename Base::iterator, bool> emplace(const Key& inKey, V&& inValue) {
        this->emplace_back(inKey, std::forward<V>(inValue));
        return {std::prev(this->end()), true};
    }
    T& operator[](const Key& inKey) { return emplace(inKey, T()).first->second; }
};

using Json = nlohmann::basic_json<JsonObject>;

/// Numbers have a point on this thread as long as this lives, whatever language the program speaks. What reads and
/// writes them asks for it.
class PlainNumbers {
public:
    PlainNumbers() : mBefore(::uselocale(GetPlain())) {}
    ~PlainNumbers() { ::uselocale(mBefore); }
    PlainNumbers(const PlainNumbers&) = delete;
    PlainNumbers& operator=(const PlainNumbers&) = delete;

private:
    static locale_t GetPlain() {
        static const locale_t plain = ::newlocale(LC_ALL_MASK, "C", nullptr);
        return plain;
    }
    const locale_t mBefore;
};

Json Parse(const UTF8String& inText) {
    const PlainNumbers numbers;
    return Json::parse(inText);
}

UTF8String Dump(const Json& inJson, int inIndent) {
    const PlainNumbers numbers;
    return inJson.dump(inIndent, ' ', false, Json::error_handler_t::replace);
}

// Values to JSON

Json ToJson(const PropList& inList);

Json ToJson(const SubList& inList) {
    return ToJson(*inList.list);
}

Json ToJson(const Untyped& inValue) {
    return Parse(inValue.json);
}

template <class T>
Json ToJson(const T& inValue) {
    return inValue;
}

template <std::floating_point T>
Json ToJson(const T& inValue) {
    if (std::isnan(inValue)) return "NaN";
    if (std::isinf(inValue)) return inValue > 0 ? "Infinity" : "-Infinity";
    return inValue;
}

Json ToJson(const UTF16String& inText) {
    return utility::UTF16to8(inText);
}

template <class T>
Json ToJson(const std::vector<T>& inValues) {
    Json array = Json::array();
    for (const T value : inValues) array.push_back(ToJson(value));
    return array;
}

Json ToJson(const PropList& inList) {
    Json object = Json::object(), types = Json::object();
    for (const auto& [key, value] : PropList::Impl::Of(inList)) {
        const auto name = key.starts_with('$') ? '$' + key : key;
        object[name] = std::visit([](const auto& typed) { return ToJson(typed); }, value);
        const bool isPlain = std::holds_alternative<bool>(value) || std::holds_alternative<SubList>(value) ||
                             std::holds_alternative<Untyped>(value);
        if (!isPlain) types[name] = kTypeNames[value.index()];
    }
    if (!types.empty()) object[kTypes] = std::move(types);
    return object;
}

// JSON to values: true when the JSON fits the type

bool FromJson(const Json& inJson, bool& outValue) {
    if (!inJson.is_boolean()) return false;
    outValue = inJson.get<bool>();
    return true;
}

template <std::integral T>
bool FromJson(const Json& inJson, T& outValue) {
    if (!inJson.is_number_integer()) return false;
    const bool fits = inJson.is_number_unsigned() ? std::in_range<T>(inJson.get<std::uint64_t>())
                                                  : std::in_range<T>(inJson.get<std::int64_t>());
    if (fits) outValue = inJson.get<T>();
    return fits;
}

template <std::floating_point T>
bool FromJson(const Json& inJson, T& outValue) {
    using Limits = std::numeric_limits<T>;
    if (inJson.is_number()) {
        const auto value = inJson.get<double>();
        if (std::abs(value) > Limits::max()) return false;
        outValue = static_cast<T>(value);
        return true;
    }
    if (inJson == "NaN") {
        outValue = Limits::quiet_NaN();
    } else if (inJson == "Infinity") {
        outValue = Limits::infinity();
    } else if (inJson == "-Infinity") {
        outValue = -Limits::infinity();
    } else {
        return false;
    }
    return true;
}

bool FromJson(const Json& inJson, UTF8String& outValue) {
    if (!inJson.is_string()) return false;
    outValue = inJson.get<UTF8String>();
    return true;
}

bool FromJson(const Json& inJson, UTF16String& outValue) {
    if (!inJson.is_string()) return false;
    outValue = utility::UTF8to16(inJson.get_ref<const UTF8String&>());
    return true;
}

template <class T>
bool FromJson(const Json& inJson, std::vector<T>& outValues) {
    if (!inJson.is_array()) return false;
    std::vector<T> values;
    for (const auto& item : inJson) {
        T value{};
        if (!FromJson(item, value)) return false;
        values.push_back(value);
    }
    outValues = std::move(values);
    return true;
}

bool FromJson(const Json&, Untyped&) {
    return false;
}
bool FromJson(const Json&, SubList&) {
    return false;
}

bool ReadAs(const Json& inJson, Value& ioValue) {
    return std::visit([&](auto& typed) { return FromJson(inJson, typed); }, ioValue);
}

// Objects to lists

using Types = std::unordered_map<std::string_view, std::string_view>;

Types ReadTypes(const Json& inObject) {
    Types types;
    for (const auto& [key, value] : inObject.get_ref<const Json::object_t&>()) {
        if (key != kTypes) continue;
        if (!value.is_object()) throw BadJson("\"$types\" is not an object");
        for (const auto& [name, type] : value.template get_ref<const Json::object_t&>()) {
            if (!type.is_string()) throw BadJson("the type of \"" + name + "\" is not a text");
            types[name] = type.template get_ref<const UTF8String&>();
        }
    }
    return types;
}

PropList ToList(const Json& inObject);

Value ToValue(const Json& inJson) {
    if (inJson.is_boolean()) return inJson.get<bool>();
    if (inJson.is_object()) return SubList(ToList(inJson));
    return Untyped{Dump(inJson, -1)};
}

PropList ToList(const Json& inObject) {
    const Types types = ReadTypes(inObject);
    PropList list;
    for (const auto& [name, json] : inObject.get_ref<const Json::object_t&>()) {
        if (name == kTypes) continue;
        const auto type = types.find(name);
        Value value;
        if (type == types.end()) {
            value = ToValue(json);
        } else if (!MakeValue(type->second, value) || !ReadAs(json, value)) {
            throw BadJson("\"" + name + "\" is not of its type");
        }
        PropList::Impl::Of(list).Set(name.starts_with("$$") ? name.substr(1) : name, std::move(value));
    }
    return list;
}

void RefuseDeepNesting(const Json& inJson, int inDepth) {
    if (inDepth > kDeepestNesting) throw BadJson("JSON nested too deeply");
    for (const auto& inner : inJson) {
        if (inner.is_structured()) RefuseDeepNesting(inner, inDepth + 1);
    }
}

/// JSON from outside; throws when it isn't sound.
Json ParseForeign(const UTF8String& inText) {
    Json json = Parse(inText);
    RefuseDeepNesting(json, 0);
    return json;
}

}  // namespace

bool IsSoundJson(const UTF8String& inText) {
    try {
        ParseForeign(inText);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

bool ReadUntyped(const Untyped& inValue, Value& ioValue) {
    return ReadAs(Parse(inValue.json), ioValue);
}

JSONValue::JSONValue() = default;

bool JSONValue::IsEmpty() const {
    return !mImpl || static_cast<const Json*>(mImpl.get())->empty();
}

UTF16String JSONValue::GetJSONString(bool inPretty) const {
    if (!mImpl) return u"null";
    return utility::UTF8to16(Dump(*static_cast<const Json*>(mImpl.get()), inPretty ? 4 : -1));
}

JSONValue JSONParse(const UTF16String& inText) {
    JSONValue value;
    value.mImpl = std::make_shared<const Json>(ParseForeign(utility::UTF16to8(inText)));
    return value;
}

JSONValue JSONConvert<PropList>::ToJSON(const PropList& inList) {
    JSONValue value;
    value.mImpl = std::make_shared<const Json>(ToJson(inList));
    return value;
}

PropList JSONConvert<PropList>::FromJSON(const JSONValue& inValue) {
    const auto* json = static_cast<const Json*>(inValue.mImpl.get());
    if (!json || !json->is_object()) throw BadJson("not a JSON object");
    return ToList(*json);
}

}  // namespace vidavad::proplist
