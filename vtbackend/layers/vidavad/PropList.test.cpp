/*
 * Checks strict types, the life of inner lists, key order, both stored forms and the refusal of
 * bad input. MakeOfAllTypes supplies the list that the round trips start from and whose saved text
 * the damage tests edit, cut or flip. XML goes through files in a temporary folder, JSON through
 * the helpers FromJson and ToJson. One test changes the locale of the process and has to put it
 * back.
 */
#include "vtbackend/layers/vidavad/PropList.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <sstream>

using namespace vidavad;
using namespace vidavad::proplist;

namespace {

/// One entry of every type, with the values that forms made for people lose.
PropList MakeOfAllTypes() {
    // The damage test searches the saved file for some of these entries, such as u16 with 65535
    // and the bools 1 0 1, so a change here may need one there.
    PropList list;
    list.SetValue("yes", true);
    list.SetValue("u16", std::uint16_t{65535});
    list.SetValue("i32", std::numeric_limits<std::int32_t>::min());
    list.SetValue("u32", std::numeric_limits<std::uint32_t>::max());
    list.SetValue("i64", std::numeric_limits<std::int64_t>::min());
    list.SetValue("u64", std::numeric_limits<std::uint64_t>::max());
    list.SetValue("f32", 0.1f);
    // Written as a bare 3 it would look like an integer, so its type has to be kept apart from its
    // digits.
    list.SetValue("whole f32", 3.0f);
    list.SetValue("f64", std::numeric_limits<double>::denorm_min());
    list.SetValue("endless", -std::numeric_limits<double>::infinity());
    list.SetValue("text", "a <b> & \"c\" \\ ü 🎵");
    // The outer blanks, the line end and the control character each force the hex form in XML. It
    // begins with 0020 and is the first hex text in the file, the one that the damage test edits.
    list.SetValue("lines", u" first\r\nsecond\t\u0001 ");
    list.SetValue("empty", u"");
    list.SetValue("bools", std::vector<bool>{true, false, true});
    list.SetValue("u32s", std::vector<std::uint32_t>{1, 4294967295u});
    list.SetValue("i64s", std::vector<std::int64_t>{});
    list.SetValue("f32s", std::vector<float>{0.1f, -1e-40f, 3e38f});
    list.SetValue("", 1);
    // The JSON form keeps its type names under this key, so an entry of the same name must not be
    // mixed up with them.
    list.SetValue("$types", "not ours");
    // Dots and colons don't divide a key, and the final line end sends it to keyhex.
    list.SetValue("a.b::c \n", 2);
    PropList* inner = list.NewSubList("inner");
    inner->NewSubList("empty list");
    inner->SetValue("$$", 1.5);
    return list;
}

std::string ReadText(const UTF16String& inPath) {
    std::ostringstream text;
    text << std::ifstream(std::filesystem::path(inPath)).rdbuf();
    return text.str();
}

void WriteText(const UTF16String& inPath, const std::string& inText) {
    std::filesystem::remove(inPath);  // some file systems bring a file to disk when it is written over
    std::ofstream(std::filesystem::path(inPath)) << inText;
}

PropList FromJson(const UTF16String& inText) {
    return JSONConvert<PropList>::FromJSON(JSONParse(inText));
}

UTF16String ToJson(const PropList& inList) {
    return JSONConvert<PropList>::ToJSON(inList).GetJSONString(false);
}

}  // namespace

TEST(PropList, AValueIsFoundOnlyUnderItsOwnType) {
    PropList list;
    list.SetValue("n", std::int32_t{7});
    // The starting values differ from 7, so a failed read that still wrote would show.
    std::int64_t wide = -1;
    double real = -1;
    std::uint32_t positive = 1;
    EXPECT_FALSE(list.GetValue("n", wide) || list.GetValue("n", real) || list.GetValue("n", positive));
    EXPECT_TRUE(wide == -1 && real == -1 && positive == 1);
    list.SetValue("n", "text");  // not a bool
    UTF8String text;
    EXPECT_TRUE(list.GetValue("n", text));
    EXPECT_EQ(text, "text");
}

TEST(PropList, PointersToInnerListsOutliveOtherChanges) {
    PropList list;
    PropList* first = list.NewSubList("0");
    // Far more than 16 entries, so the index is built while first is held.
    for (int i = 1; i < 1000; ++i) list.NewSubList(std::to_string(i))->SetValue("i", i);
    first->SetValue("i", 0);
    EXPECT_EQ(list.GetSubList("0"), first);
    EXPECT_EQ(list.NewSubList("0"), first);

    PropList copy = list;
    // Changed after copying: the copy must still hold 0, which shows that inner lists are copied
    // and not shared.
    first->SetValue("i", -1);
    std::int32_t value = 5;
    EXPECT_TRUE(copy.GetSubList("0")->GetValue("i", value));
    EXPECT_EQ(value, 0);
    EXPECT_FALSE(copy == list);

    list = PropList(*first);  // a list may be replaced by a part of itself
    EXPECT_EQ(list.GetKeys(), std::vector<UTF8String>{"i"});
}

TEST(PropList, KeysKeepTheOrderInWhichTheyWereFirstSet) {
    PropList one, other;
    for (const char* key : {"c", "a", "b"}) one.SetValue(key, 1);
    for (const char* key : {"a", "b", "c"}) other.SetValue(key, 1);
    one.SetValue("c", 1);
    EXPECT_EQ(one.GetKeys(), (std::vector<UTF8String>{"c", "a", "b"}));
    EXPECT_TRUE(one == other);
    EXPECT_TRUE(one.RemoveValue("c"));
    EXPECT_FALSE(one.RemoveValue("c"));
    EXPECT_FALSE(one == other);

    PropList taken = std::move(one);
    one.SetValue("again", 1);  // a list that was moved from is an empty one
    EXPECT_EQ(one.GetKeys(), std::vector<UTF8String>{"again"});
}

TEST(PropList, BothStoredFormsGiveBackEveryBit) {
    const PropList list = MakeOfAllTypes();
    test::TempFolder folder;
    const filesupport::File file(folder / "list.xml");
    PropList loaded;
    utils::SavePropList(file, list);
    ASSERT_TRUE(utils::LoadPropList(file, loaded));
    EXPECT_TRUE(loaded == list) << ReadText(file.FullPath());
    // Equality ignores the order, so the keys are compared by themselves.
    EXPECT_EQ(loaded.GetKeys(), list.GetKeys());

    const PropList parsed = FromJson(ToJson(list));
    EXPECT_TRUE(parsed == list) << utility::UTF16to8(ToJson(list));
    EXPECT_EQ(parsed.GetKeys(), list.GetKeys());
}

/// In Pashto a decimal point takes two bytes.
TEST(PropList, JsonIsTheSameInEveryLanguage) {
    const PropList list = MakeOfAllTypes();
    const UTF16String json = ToJson(list);
    test::TempFolder folder;
    // The locale is built in the test's own folder, so it need not be installed; without a working
    // localedef the test is skipped.
    const std::string makeLocale = "localedef -f UTF-8 -i ps_AF '" + (folder.Path() / "ps_AF.UTF-8").string() + "'";
    if (std::system((makeLocale + " 2>/dev/null").c_str()) != 0) GTEST_SKIP() << "the system has no languages";
    ::setenv("LOCPATH", folder.Path().c_str(), 1);
    ASSERT_TRUE(std::setlocale(LC_ALL, "ps_AF.UTF-8"));
    // Proves that the locale took effect; with a plain point the rest would show nothing.
    EXPECT_STRNE(std::localeconv()->decimal_point, ".");
    EXPECT_EQ(ToJson(list), json);
    EXPECT_TRUE(FromJson(json) == list);
    EXPECT_STRNE(std::localeconv()->decimal_point, ".");
    // The locale belongs to the whole process, so later tests would inherit it.
    std::setlocale(LC_ALL, "C");
    ::unsetenv("LOCPATH");
}

TEST(PropList, XmlCarriesTextsThatAreNotUnicode) {
    PropList list;
    // The length 6 is given because the text has a NUL inside, where a plain literal would end. In
    // the file it is 636166E90021.
    list.SetValue("path", UTF8String("caf\xE9\0!", 6));
    list.SetValue("lone", UTF16String{0xD800, u'x', 0xDCE9});
    list.SetValue("no\xFFkey", true);
    list.SetValue("not a character", u"\uFFFF");
    test::TempFolder folder;
    const filesupport::File file(folder / "list.xml");
    utils::SavePropList(file, list);
    PropList loaded;
    ASSERT_TRUE(utils::LoadPropList(file, loaded));
    EXPECT_TRUE(loaded == list) << ReadText(file.FullPath());
}

TEST(PropList, ADamagedFileLeavesTheListAsItWas) {
    test::TempFolder folder;
    const auto path = folder / "list.xml";
    utils::SavePropList(filesupport::File(path), MakeOfAllTypes());
    const auto good = ReadText(path);
    const auto with = [&](const std::string& inFrom, const std::string& inTo) {
        auto text = good;
        EXPECT_NE(text.find(inFrom), std::string::npos) << inFrom;
        return text.replace(text.find(inFrom), inFrom.size(), inTo);
    };
    // Lists inside one another, 100000 deep and well-formed, to see that the reader stops instead
    // of running out of stack.
    std::string deep = "<proplist version=\"1\">";
    for (int i = 0; i < 100000; ++i) deep += "<list key=\"k\">";
    for (int i = 0; i < 100000; ++i) deep += "</list>";
    const auto withJson = [&](const std::string& inJson) {
        return with("<u16 key=\"u16\">65535</u16>", "<json key=\"u16\">" + inJson + "</json>");
    };
    // Among the damage: 65536 is one more than a uint16 holds, "6 5" goes on after a number, the
    // key yes stands twice, one more 0 makes the count of hex digits no multiple of four, and 2 is
    // no bool. The million brackets come once unclosed and once closed, so the second text is
    // refused for its depth alone.
    std::vector<std::string> damaged = {"",
                                        "\xFF\xFE",
                                        "<html/>",
                                        deep + "</proplist>",
                                        with("version=\"1\">", "version=\"9\">"),
                                        with("key=\"u16\"", "kez=\"u16\""),
                                        with(">65535<", ">65536<"),
                                        with(">65535<", "><"),
                                        with(">65535<", ">6 5<"),
                                        with("key=\"u16\"", "key=\"yes\""),
                                        with("<u16 key=\"u16\">65535</u16>", "<u17 key=\"u16\">65535</u17>"),
                                        with("enc=\"hex\">", "enc=\"hex\">0"),
                                        with("enc=\"hex\">0", "enc=\"hex\">G"),
                                        with("enc=\"hex\"", "enc=\"zip\""),
                                        with(">1 0 1<", ">1 2 1<"),
                                        withJson("{"),
                                        withJson(""),
                                        withJson(std::string(1000000, '[')),
                                        withJson(std::string(1000000, '[') + std::string(1000000, ']'))};
    // Cuts the file at every 97th byte. Losing just the last byte is not tried, since without the
    // final line end the file is still whole.
    for (std::size_t length = 0; length < good.size() - 1; length += 97) damaged.push_back(good.substr(0, length));

    PropList target;
    target.SetValue("kept", 1);
    const PropList before = target;
    for (const auto& text : damaged) {
        WriteText(path, text);
        EXPECT_FALSE(utils::LoadPropList(path, target)) << text.substr(0, 2000);
        EXPECT_THROW(utils::LoadPropList(path, target, true), filesupport::file_exception);
        EXPECT_TRUE(target == before);
    }
    EXPECT_FALSE(utils::LoadPropList(folder / "missing", target));
    EXPECT_FALSE(utils::LoadPropList(folder.Path().u16string(), target));
    EXPECT_TRUE(target == before);
}

TEST(PropList, FlippedBytesAreNeverACrash) {
    test::TempFolder folder;
    const auto path = folder / "list.xml";
    utils::SavePropList(filesupport::File(path), MakeOfAllTypes());
    const auto xml = ReadText(path);
    const auto json = utility::UTF16to8(ToJson(MakeOfAllTypes()));
    // Every third place is tried; the remainder lets the shorter of the two texts start over while
    // the longer one is finished.
    for (std::size_t i = 0; i < std::max(xml.size(), json.size()); i += 3) {
        for (const char byte : {'\0', '<', '"', '\xFF'}) {
            auto text = xml;
            text[i % text.size()] = byte;
            WriteText(path, text);
            PropList list;
            // The result is not looked at, as some flips still leave a readable list.
            utils::LoadPropList(path, list);
            text = json;
            text[i % text.size()] = byte;
            try {
                FromJson(utility::UTF8to16(text));
            } catch (const std::exception&) {
                // refused
            }
        }
    }
}

TEST(PropList, JsonFromElsewhereAnswersEveryTypeThatItFits) {
    // Without $types the values carry no type of their own, so a read converts them when they fit
    // the type asked for.
    PropList list = FromJson(
        uR"({"n":8,"big":3000000000,"minus":-1,"x":0.5,"huge":1e300,"t":"ü","b":true,
                                  "a":[1,2],"mixed":[1,"a",{}],"none":null,"$ref":1,"o":{"k":[]}})");
    std::uint16_t u16 = 0;
    std::int32_t i32 = 0;
    std::uint64_t u64 = 0;
    float f32 = 0;
    double f64 = 0;
    UTF16String text;
    std::vector<std::uint32_t> u32s;
    std::vector<float> f32s;
    EXPECT_TRUE(list.GetValue("n", u16) && list.GetValue("n", u64) && list.GetValue("n", f32));
    EXPECT_TRUE(u16 == 8 && u64 == 8 && f32 == 8);
    EXPECT_FALSE(list.GetValue("big", i32) || list.GetValue("minus", u64) || list.GetValue("x", i32));
    // 1e300 is beyond float, which ends near 3.4e38; null is no number, and one wrong item spoils
    // a whole list.
    EXPECT_FALSE(list.GetValue("huge", f32) || list.GetValue("none", i32) || list.GetValue("mixed", u32s));
    EXPECT_TRUE(list.GetValue("huge", f64) && list.GetValue("t", text) && list.GetValue("$ref", i32));
    EXPECT_TRUE(list.GetValue("a", u32s) && list.GetValue("a", f32s));
    EXPECT_TRUE(list.GetSubList("o")->GetValue("k", f32s));
    EXPECT_TRUE(f32s.empty() && u32s.size() == 2 && text == u"ü");
    EXPECT_TRUE(FromJson(ToJson(list)) == list);
    // Set from code, n now has a strict type, so the uint16 read that worked above fails.
    list.SetValue("n", std::int32_t{8});
    EXPECT_FALSE(list.GetValue("n", u16));
}

TEST(PropList, BadJsonIsRefused) {
    const UTF16String deep(100000, u'[');
    // Broken syntax, a top level that is no object, a number too large for a double, and a $types
    // that is no object, holds something other than a name, or names a type that is unknown or
    // doesn't fit the value.
    for (const UTF16String& text : std::vector<UTF16String>{
             u"", u"{", u"[1]", u"5", u"null", u"{\"a\":1}x", u"{\"a\":1e999}", deep, deep + UTF16String(100000, u']'),
             u"{\"a\":1,\"$types\":5}", u"{\"a\":1,\"$types\":{\"a\":5}}", u"{\"a\":1,\"$types\":{\"a\":\"u17\"}}",
             u"{\"a\":-1,\"$types\":{\"a\":\"u32\"}}", u"{\"a\":\"x\",\"$types\":{\"a\":\"f32\"}}"}) {
        EXPECT_THROW(FromJson(text), std::exception) << utility::UTF16to8(text.substr(0, 100));
    }
    EXPECT_TRUE(JSONValue().IsEmpty() && JSONParse(u"null").IsEmpty() && JSONParse(u"{}").IsEmpty());
    EXPECT_FALSE(JSONParse(u"0").IsEmpty());
    PropList broken;
    broken.SetValue("text", "caf\xE9");
    // JSON text is Unicode, so the stray byte is replaced by U+FFFD, while $types still marks the
    // value as utf8. The XML form keeps such bytes in hex.
    EXPECT_EQ(ToJson(broken), u"{\"text\":\"caf\uFFFD\",\"$types\":{\"text\":\"utf8\"}}");
}

TEST(PropList, ARatioIsReadWholeOrNotAtAll) {
    PropList list;
    boost::rational<std::int64_t> value(1, 2);
    utils::WriteRatio64(list, "Rate", {30000, 1001});
    EXPECT_TRUE(utils::ReadRatio64(list, "Rate", value));
    EXPECT_EQ(value, boost::rational<std::int64_t>(30000, 1001));
    constexpr auto kLeast = std::numeric_limits<std::int64_t>::min();
    // Neither can serve as a denominator: zero divides nothing, and the least int64 can't be
    // negated.
    for (const std::int64_t denominator : {std::int64_t{0}, kLeast}) {
        list.SetValue("Rate::denominator", denominator);
        EXPECT_FALSE(utils::ReadRatio64(list, "Rate", value));
    }
    list.RemoveValue("Rate::denominator");
    EXPECT_FALSE(utils::ReadRatio64(list, "Rate", value));
    // Still the value of the first read: the three failed ones left it alone.
    EXPECT_EQ(value, boost::rational<std::int64_t>(30000, 1001));
}
