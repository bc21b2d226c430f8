/*
 * Checks the text conversions, interned keys, ids and number texts of Text.h, and the debug pages'
 * stream, against literal results. Several tests walk a table of cases and print the failing value
 * beside the mismatch. The cases sit at the borders: broken encodings, missing arguments, values
 * that round to zero or do not fit. No test relies on another having run.
 */
#include "vtbackend/layers/vidavad/Text.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

using namespace vidavad;
using namespace vidavad::utility;

TEST(Text, ConversionsKeepEveryCharacterAndReplaceWhatIsBroken) {
    struct {
        UTF8String utf8;
        UTF16String utf16;
        // False for broken input, which has no way back: once a byte has become U+FFFD, its value
        // is lost.
        bool lossless;
    } const cases[] = {
        {"", u"", true},
        {"plain text, longer than a group", u"plain text, longer than a group", true},
        {"Stra\u00DFe, \u20AC, \U0001D11E end", u"Stra\u00DFe, \u20AC, \U0001D11E end", true},
        {UTF8String("a\0b", 3), UTF16String(u"a\0b", 3), true},
        {"\xC3"
         "A",
         u"\uFFFD"
         u"A",
         false},                                         // the byte after a broken sequence survives
        {"\xE2\x82", u"\uFFFD", false},                  // cut short
        {"\xC0\xAF", u"\uFFFD\uFFFD", false},            // overlong
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", false},  // a surrogate is no character
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", false},
        {"\xFF"
         "12345678",
         u"\uFFFD"
         u"12345678",
         false},
    };
    // The number of U+FFFD depends on how far a sequence was valid. E2 82 is a proper beginning
    // that lacks its last byte and gives one; in C0 AF neither byte can begin a character, so it
    // gives two.
    for (const auto& c : cases) {
        EXPECT_EQ(UTF8to16(c.utf8), c.utf16) << c.utf8;
        if (c.lossless) {
            EXPECT_EQ(UTF16to8(c.utf16), c.utf8) << c.utf8;
        }
    }
    // A high half before a letter, a low half with nothing before it to pair with, and a high half
    // at the end. The last two stand in the wrong order and so form no pair.
    const UTF16String loneHalves{0xD834, u'a', 0xDD1E, 0xD834};
    EXPECT_EQ(UTF16to8(loneHalves),
              "\uFFFD"
              "a"
              "\uFFFD\uFFFD");
    // The same byte would be a cut-off sequence in UTF-8; here its value is taken as the unit.
    EXPECT_EQ(AsciiToUTF16("\xE9"), u"\u00E9");
}

TEST(Text, PlaceholdersAreReplacedOnce) {
    // The first argument itself contains @1, which must stay as it is: inserted text is not
    // searched again. @2 has no argument and vanishes.
    EXPECT_EQ(ReplaceInString(u"Copy @1 to @0, @2.", u"/a/@1", u"b@"), u"Copy b@ to /a/@1, .");
    // An @ without a digit after it is ordinary text, also at the very end.
    EXPECT_EQ(ReplaceInString(u"me@example @", u"x"), u"me@example @");
}

TEST(Text, LineEndingsAndTitles) {
    // CR LF counts as one ending, so it is not doubled, while two LF in a row remain two endings.
    EXPECT_EQ(ConvertLineEndings(u"a\r\nb\rc\n\nd", kLineEnding_CRLF), u"a\r\nb\r\nc\r\n\r\nd");
    EXPECT_EQ(ConvertLineEndings(u"a\r\nb\rc\n", kLineEnding_CR), u"a\rb\rc\r");
    // An apostrophe does not begin a new word, a leading digit leaves the letters after it small,
    // and letters beyond ASCII change case too.
    EXPECT_EQ(ToTitleCase(u"DON'T stop \u00E9T\u00C9 2nd"), u"Don't Stop \u00C9t\u00E9 2nd");
}

TEST(Text, KeysAreEqualWhenTheirTextsAre) {
    // Equality compares pointers, so this holds only if both ways of making a key lead to the same
    // stored text.
    const ImmutableString a = ImmutableString::CreateStatic("Volume"), b(UTF8String("Volume")), c(UTF8String("pan"));
    EXPECT_TRUE(a == b);
    EXPECT_FALSE(a == c);
    // The order is by bytes, not by alphabet: 'V' is 0x56 and 'p' is 0x70.
    EXPECT_TRUE(a < c);
    EXPECT_TRUE(ImmutableString().IsEmpty());
}

TEST(Text, AnIdSurvivesItsTextAndItsFileBytes) {
    const Guid id(0x00000001, 0x0000, 0x0010, 0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71);
    EXPECT_EQ(id.AsUTF8String(), "00000001-0000-0010-8000-00AA00389B71");
    EXPECT_EQ(Guid::StringToGUID(UTF8String("00000001-0000-0010-8000-00aa00389b71")), id);
    EXPECT_EQ(Guid::StringToGUID(id.AsString()), id);
    std::uint8_t bytes[16];
    id.AsFileBytes(bytes);
    // The first field is 1 and little-endian, so its low byte leads. The third field starts at
    // byte 6, after four and two bytes, and 0x0010 puts 0x10 there.
    EXPECT_EQ(bytes[0], 1);
    EXPECT_EQ(bytes[6], 0x10);
    EXPECT_EQ(Guid::FromFileBytes(bytes), id);
    // Empty, one digit short, a trailing blank, a digit in place of the first hyphen, and a letter
    // that is no hexadecimal digit.
    for (const char* bad : {"", "00000001-0000-0010-8000-00AA00389B7", "00000001-0000-0010-8000-00AA00389B71 ",
                            "0000000100000-0010-8000-00AA00389B71", "0000000g-0000-0010-8000-00AA00389B71"})
        EXPECT_TRUE(Guid::StringToGUID(UTF8String(bad)).IsNull()) << bad;
}

TEST(TextThreads, IdsMadeOnSeveralThreadsDiffer) {
    std::vector<Guid> ids[4];
    std::vector<std::thread> threads;
    // Each thread fills a vector of its own, so the lists need no lock; they are read only after
    // the joins.
    for (auto& list : ids)
        threads.emplace_back([&list] {
            list.resize(500);
            for (auto& id : list) id = Guid::CreateUnique();
        });
    for (auto& thread : threads) thread.join();
    std::set<Guid> all;
    for (const auto& list : ids) all.insert(list.begin(), list.end());
    // A set drops duplicates, so a single repeated id would make it smaller than 4 * 500.
    EXPECT_EQ(all.size(), 2000u);
}

TEST(Text, NumbersAsPeopleReadThem) {
    struct {
        double value;
        std::uint32_t digits, decimals, flags;
        const char16_t* text;
    } const cases[] = {{100, 1, 1, 0, u"100"},
                       {100.0 / 3, 1, 1, 0, u"33.3"},
                       {-6, 1, 1, kNumberToString_KeepDecimals, u"-6.0"},
                       {5, 3, 0, kNumberToString_PadWithBlanks, u"  5"},
                       {-5, 3, 0, 0, u"-005"},
                       {12.7, 1, 0, 0, u"13"},
                       {4.2, 1, 2, kNumberToString_KeepDecimals, u"4.20"},
                       {-0.04, 1, 1, 0, u"0"},
                       {-0.04, 1, 1, kNumberToString_KeepDecimals, u"0.0"},
                       {1e300, 1, 2, 0, u"1000000000000000052504760255204"}};
    // Trailing zeros go unless KeepDecimals is set, a minus sign does not count among the minimum
    // digits, and -0.04 loses its sign once it rounds to zero. 1e300 is cut to the default 31
    // characters.
    for (const auto& c : cases) EXPECT_EQ(NumberToString(c.value, c.digits, c.decimals, c.flags), c.text) << c.value;
    // 61440 / 1024 = 60 in binary units, whereas the next line divides by 1000 twice. Plain bytes
    // are shown without decimals even when two are asked for.
    EXPECT_EQ(NumberToMemoryString(61440, 2, false), u"60.00 KB");
    EXPECT_EQ(NumberToMemoryString(1500000, 1, true), u"1.5 MB");
    EXPECT_EQ(NumberToMemoryString(512, 2, false), u"512 bytes");
}

TEST(Text, OnlyWholeNumbersThatFitAreRead) {
    // Stands for a refused text as well as for the value that must then remain, so no valid case
    // may expect -77.
    constexpr std::int64_t kUntouched = -77;
    constexpr std::uint32_t kSuffix = kStringToNumber_AnyNumber | kStringToNumber_AllowSuffix;
    struct {
        const char16_t* text;
        std::uint32_t flags;
        std::int64_t expected;
    } const cases[] = {
        {u" 9007199254740993 ", kStringToNumber_IntegerOnly, 9007199254740993},
        {u"+12", 0, 12},
        {u"-3", 0, -3},
        {u"+-3", 0, kUntouched},
        {u"12 fps", 0, kUntouched},
        {u"48000 Hz", kSuffix, 48000},
        {u"", kSuffix, kUntouched},
        {u"Hz", kSuffix, kUntouched},
        {u"9223372036854775808", 0, kUntouched},
        {u"1.5", kStringToNumber_IntegerOnly, kUntouched},
        {u"1\u0662", 0, kUntouched},
    };
    // 9007199254740993 is 2^53 + 1, which a double cannot hold, so a detour through double would
    // show. 9223372036854775808 is 2^63, one more than the type can hold.
    for (const auto& c : cases) {
        std::int64_t value = kUntouched;
        EXPECT_EQ(StringToNumber(c.text, value, c.flags), c.expected != kUntouched) << UTF16to8(c.text);
        EXPECT_EQ(value, c.expected) << UTF16to8(c.text);
    }
    double real = 0;
    EXPECT_TRUE(StringToNumber(u"29.97 fps", real, kSuffix));
    EXPECT_EQ(real, 29.97);
    for (const char16_t* bad : {u"nan", u"-inf", u"1e999", u"."})
        EXPECT_FALSE(StringToNumber(bad, real)) << UTF16to8(bad);
    std::uint32_t count = 5;
    // A negative number is refused for an unsigned result rather than wrapped to 4294967295.
    EXPECT_FALSE(StringToNumber(u"-1", count));
    EXPECT_EQ(count, 5u);
}

TEST(Text, StreamOfADebugPage) {
    UTF16StringStream page;
    // The micro sign is passed as UTF8String so that its two bytes are decoded together; as a
    // plain literal they would become two units.
    page << "Blocks: " << std::uint32_t(7) << u" of " << std::int64_t(-1) << " " << 0.25 << UTF8String(" \u00B5s")
         << true;
    EXPECT_EQ(page.flush().str(), u"Blocks: 7 of -1 0.25 \u00B5s1");
}
