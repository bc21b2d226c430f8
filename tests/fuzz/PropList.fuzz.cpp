/// Property lists, the form of presets, sessions and recovery data: as XML and as JSON.
#include "vtbackend/layers/vidavad/PropList.h"
#include "fuzz/Fuzzer.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <fstream>
#include <iterator>

using namespace vidavad;
using namespace vidavad::proplist;

namespace {

// Holds values of several types and lists within lists. The name has characters that XML must
// escape, and one, U+0001, that XML 1.0 does not allow at all.
PropList MakeList() {
    PropList list;
    list.SetValue("name", u"a <b> \u0001");
    list.SetValue("gain", 0.5f);
    list.SetValue("times", std::vector<std::int64_t>{1, -2});
    list.SetValue("count", std::uint32_t{7});
    list.NewSubList("inner")->NewSubList("$types")->SetValue("yes", true);
    return list;
}

void Use(const PropList& inList) {
    for (const UTF8String& key : inList.GetKeys()) {
        // The argument only chooses the type. Each key is asked for as each type, so most requests
        // do not fit the stored value, and what they give is dropped.
        const auto get = [&](auto inValue) { inList.GetValue(key, inValue); };
        get(false), get(std::int32_t()), get(std::uint64_t()), get(0.0f), get(0.0), get(UTF8String()),
            get(UTF16String());
        get(std::vector<bool>()), get(std::vector<std::int64_t>()), get(std::vector<float>());
        if (const PropList* inner = inList.GetSubList(key)) Use(*inner);
    }
}

void UseAll(const PropList& inList) {
    Use(inList);
    const PropList copy = inList;
    // Goes to JSON text and back. Nothing here catches an exception, and both callers stand
    // outside the try block: a list that was loaded has to survive this.
    JSONConvert<PropList>::FromJSON(JSONParse(JSONConvert<PropList>::ToJSON(copy).GetJSONString(true)));
}

std::string MakeXml(const std::string& inEntries) {
    return "<proplist version=\"1\">" + inEntries + "</proplist>";
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    const filesupport::File file(u"sample.xml");
    utils::SavePropList(file, MakeList());
    std::ifstream stream("sample.xml");
    const std::string xml(std::istreambuf_iterator<char>(stream), {});
    // A million nested arrays. Samples with this text are longer than kLongestInput, so they are
    // read once and never damaged.
    const std::string deep(1'000'000, '[');
    return {xml,
            MakeXml("<json key=\"k\">[1,{\"a\":null}]</json>"),
            utility::UTF16to8(JSONConvert<PropList>::ToJSON(MakeList()).GetJSONString(false)),
            MakeXml("<json key=\"k\">{</json>"),
            MakeXml("<json key=\"k\">" + deep + "</json>"),
            MakeXml("<json key=\"k\">" + deep + std::string(deep.size(), ']') + "</json>"),
            deep};
}

void fuzz::Read(const std::string& inInput, const std::u16string& inPath) {
    PropList list;
    // The XML reader gets the file, and the JSON parser then gets the same bytes, whatever the
    // first one made of them.
    if (utils::LoadPropList(inPath, list)) UseAll(list);
    try {
        // The conversion from UTF-8 stands inside the try block as well, so broken characters may
        // be refused like broken JSON.
        list = JSONConvert<PropList>::FromJSON(JSONParse(utility::UTF8to16(inInput)));
    } catch (const std::exception&) {
        return;
    }
    UseAll(list);
}
