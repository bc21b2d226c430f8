// A file of a format that the engine doesn't know is read through the module among the examples.
#include "support/FormatFolder.h"
#include "support/TempFolder.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <gmock/gmock.h>

#include <fstream>

using namespace vtb;

TEST(OtherFormats, AreReadThroughModulesWhateverTheNameOfTheFile) {
    test::FormatFolder folder;
    folder.AddAu();
    FerroHost host;
    host.Initialize(nullptr, {}, {});
    std::vector<FerroInfo> formats;
    host.GetPlugInInfo(formats);
    ASSERT_EQ(formats[0].name, u"AU");

    const test::TempFolder media;
    const std::filesystem::path path = media.Path() / "caf\xE9.au";
    const std::string samples("\0\1\x80\0\0\2\x7F\xFF", 8);
    const auto makeHeader = [](const std::string& inLength) {
        return std::string(".snd\0\0\0\x18", 8) + inLength + std::string("\0\0\0\3\0\0\xBB\x80\0\0\0\2", 12);
    };
    // It doesn't know its length, or something else follows, or it was cut short.
    const std::string files[] = {makeHeader("\xFF\xFF\xFF\xFF") + samples,
                                 makeHeader(std::string("\0\0\0\x08", 4)) + samples + "no samples",
                                 makeHeader(std::string("\0\0\1\0", 4)) + samples};
    for (const std::string& file : files) {
        std::ofstream(path, std::ios::binary) << file;
        FerroFileWrapper opened;
        ASSERT_TRUE(host.OpenFile(vidavad::filesupport::FromNativePath(path.native()), formats[0].id, opened))
            << vidavad::utility::UTF16to8(opened.GetErrorInfo().GetErrorText());
        MediaReader& reader = *opened.GetMediaReader();
        EXPECT_EQ(reader.GetFormat().GetSampleRate(), 48000);
        EXPECT_EQ(reader.GetSampleCount(), 2);
        std::vector<std::int16_t> left(3, 77), right(3, 77);
        std::int64_t read = 0;
        EXPECT_EQ(reader.ReadChannels(0, 3, {left.data(), right.data()}, read), MediaReader::kExtendedError_Success);
        EXPECT_EQ(read, 2);
        EXPECT_THAT(left, testing::ElementsAre(1, 2, 0));
        EXPECT_THAT(right, testing::ElementsAre(-32768, 32767, 0));
    }
    FerroFileWrapper missing;
    EXPECT_FALSE(host.OpenFile(media / "none.au", missing));
    EXPECT_THAT(vidavad::utility::UTF16to8(missing.GetErrorInfo().GetErrorText()), testing::HasSubstr("No such file"));
    host.Terminate();  // closes no file that is still open
}
