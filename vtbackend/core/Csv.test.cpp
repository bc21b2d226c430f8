/*
 * Writes tables, reads them back and feeds the reader hand-made text, to pin down the format and
 * what survives a failure. Each test works on one file in its own temporary folder; raw text goes
 * past the writer and reader where exact bytes matter.
 */
#include "vtbackend/core/Csv.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>
#include <filesystem>
#include <fstream>
#include <iterator>

using namespace vtb::csv;
using vidavad::filesupport::File;

namespace {

class Csv : public testing::Test {
protected:
    // Binary mode keeps CR and LF as given. The stream is a temporary, so the file is closed
    // before the next statement reads it.
    void Write(const std::string& inText) { std::ofstream(mPath, std::ios::binary) << inText; }
    std::string Text() const {
        std::ifstream file(mPath, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    test::TempFolder mFolder;
    // Must stay between its neighbours: members are initialized in the order of declaration, and
    // each of these is built from the one before.
    const std::filesystem::path mPath = mFolder.Path() / "markers.csv";
    const File mFile{mPath.u16string()};
};

}  // namespace

TEST_F(Csv, EveryMarkerNameComesBack) {
    // All texts of up to six of the characters that mean something, between two other columns.
    const std::string characters = "\"\\\tn";
    Document written;
    std::vector<std::string> names = {""};
    // The list grows while it is walked: each name shorter than six adds four longer ones behind
    // it. The first name of six ends the loop, which leaves 1 + 4 + 16 + ... + 4096 = 5461 names.
    for (std::size_t i = 0; names[i].size() < 6; ++i)
        for (const char character : characters) names.push_back(names[i] + character);
    for (const auto& name : names) {
        written.emplace_back();
        // The first column keeps the line from being empty, as the reader skips empty lines. The
        // last would run into the name if a quote stayed open there.
        for (const auto& field : {std::string("first"), name, std::string("12\" mix in C:\\take")})
            AddFieldToRecord(written.back(), field);
    }
    ASSERT_TRUE(WriteDocumentToFile(mFile, written));
    Document read;
    ASSERT_TRUE(ParseDocumentFromFile(mFile, read));
    ASSERT_EQ(read.size(), names.size());
    for (std::size_t i = 0; i < names.size(); ++i)
        ASSERT_EQ(read[i], (Record{"first", names[i], "12\" mix in C:\\take"}));
}

TEST_F(Csv, FilesHaveAByteOrderMarkTabsAndCarriageReturns) {
    // The record in the middle stays without fields and becomes a bare line end.
    Document document(3);
    for (const char* field : {"Name", "a\tb\"c", "two\r\nlines"}) AddFieldToRecord(document[0], field);
    AddFieldToRecord(document[2], "last");
    ASSERT_TRUE(WriteDocumentToFile(mFile, document));
    EXPECT_EQ(Text(), "\xEF\xBB\xBFName\t\"a\tb\"\"c\"\ttwolines\r\n\r\nlast\r\n");
}

TEST_F(Csv, FilesOfOtherProgramsAreReadByTheSameRules) {
    struct Case {
        std::string text;
        bool isWhole;
        Document records;
    };
    // Empty lines vanish, but a separator at the end still opens an empty field. Only one CR goes
    // with the LF. In C:\take the escape \t is unknown, so reading stops there and the line after
    // it is never reached.
    for (const auto& [text, isWhole, records] : std::vector<Case>{
             {"a\tb\n\n\r\nc\t", true, {{"a", "b"}, {"c", ""}}},
             {"\xEF\xBB\xBFx\\ny\r\r\n", true, {{"x\ny\r"}}},
             {"6\" nails\tnext\n", true, {{"6 nails\tnext"}}},  // an open quote swallows the separator
             {"\\\"\"\n", true, {{"\\"}}},                      // the pair counts before the escape
             {"good\tone\nC:\\take\nnever\n", false, {{"good", "one"}}},
             {"good\nends\\", false, {{"good"}}},
             {"", true, {}},
         }) {
        Write(text);
        Document read = {{"old"}};
        EXPECT_EQ(ParseDocumentFromFile(mFile, read), isWhole) << text;
        EXPECT_EQ(read, records) << text;
    }
}

TEST_F(Csv, AFileOfSeparatorsTakesNoMoreMemoryThanATable) {
    // Five million tabs make 5,000,001 fields, above the limit of 4,000,000, though the file is
    // well below 64 MiB. The later size of 64 GiB must be refused by length, before a buffer is
    // made.
    Write(std::string(5'000'000, '\t'));
    Document document;
    EXPECT_FALSE(ParseDocumentFromFile(mFile, document));
    std::filesystem::resize_file(mPath, std::uintmax_t(1) << 36);  // nearly all hole
    EXPECT_FALSE(ParseDocumentFromFile(mFile, document));
}

TEST_F(Csv, AMissingFileAndAProtectedOneChangeNothing) {
    Document document = {{"kept"}};
    EXPECT_FALSE(ParseDocumentFromFile(mFile, document));
    EXPECT_EQ(document, (Document{{"kept"}}));
    Write("precious");
    // Replacing a file by renaming needs rights to the folder only, so the file's own protection
    // has to be respected separately.
    std::filesystem::permissions(mPath, std::filesystem::perms(0444));
    EXPECT_FALSE(WriteDocumentToFile(mFile, document));
    EXPECT_EQ(Text(), "precious");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder.Path()), {}), 1) << "a side file is left";
    EXPECT_FALSE(WriteDocumentToFile(File(mFolder / "no/such"), document));
}
