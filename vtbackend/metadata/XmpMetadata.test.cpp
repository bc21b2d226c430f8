/*
 * Tests XmpMetadata from outside, mostly by round trips: a packet is parsed or built up, written
 * to a file in a temporary folder and read back into a new object. Wave files, songs with
 * hand-made ID3 tags and plain binary files are the targets; markers, deleted items and identity
 * are checked in memory alone. A packet with content of another program is parsed first in some
 * cases, and its words are searched for afterwards to see that nothing foreign was lost. The
 * helpers turn markers, packets and files into values that can be compared directly.
 */
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/metadata/CreatorNamespace.h"

#include "support/MainLoop.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <limits>
#include <string>
#include <tuple>

using namespace vtb;
using test::operator+;

namespace {

using Told = std::tuple<std::u16string, MarkerType, std::int64_t, std::int64_t, std::u16string>;

// Marker::Ptr would compare addresses, so the values are taken out into tuples, which gtest can
// compare as whole lists.
std::vector<Told> Tell(const std::vector<Marker::Ptr>& inMarkers) {
    std::vector<Told> told;
    for (const Marker::Ptr& marker : inMarkers)
        told.emplace_back(marker->GetName(), marker->GetMarkerType(), marker->GetStart(), marker->GetLength(),
                          marker->GetDescription(false));
    return told;
}

// GetSecondaryMarkers appends, so expected lists name cues and tracks first, then subclips and
// cart markers.
std::vector<Marker::Ptr> ReadMarkers(const XmpMetadata& inMetadata, std::int32_t inSampleRate) {
    std::vector<Marker::Ptr> markers;
    inMetadata.GetPrimaryMarkers(markers, inSampleRate);
    inMetadata.GetSecondaryMarkers(markers, inSampleRate);
    return markers;
}

std::string GetPacket(const XmpMetadata& inMetadata) {
    XmpMetadata::ByteString packet;
    inMetadata.GetPayload(packet);
    return {packet.begin(), packet.end()};
}

XmpMetadata::Ptr ReadFile(const std::u16string& inPath) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    // Starts as true, so a read that never sets it is noticed below. The checks are EXPECT and not
    // ASSERT, because ASSERT needs a function that returns void.
    bool hasFailed = true;
    EXPECT_TRUE(metadata->ReadFromFile(inPath, hasFailed, false));
    EXPECT_FALSE(hasFailed);
    return metadata;
}

class XmpMetadataTest : public testing::Test {
protected:
    // Signals are raised on the main thread, hence a loop for each test.
    test::MainLoop mLoop;
    const test::TempFolder mFolder;
};

// A packet as another program might leave it. It has an attribute in an unknown namespace, a track
// of type Comment with an unknown field, and a nameless Cue track whose markers are out of time
// order and written in different units. The words "something", "loud", "Theirs" and "kept" are
// what the tests look for after a write.
const std::string kTheirPacket =
    "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
    "xmlns:xmpDM='http://ns.adobe.com/xmp/1.0/DynamicMedia/' xmlns:c='http://ns.adobe.com/aes/cart/' "
    "xmlns:o='urn:somebody:else'><rdf:Description rdf:about='' o:said='something' c:LevelReference='loud'>"
    "<xmpDM:Tracks><rdf:Bag><rdf:li rdf:parseType='Resource'><xmpDM:trackName>Theirs</xmpDM:trackName>"
    "<xmpDM:trackType>Comment</xmpDM:trackType><xmpDM:frameRate>f25</xmpDM:frameRate><o:mark>kept</o:mark>"
    "</rdf:li><rdf:li rdf:parseType='Resource'><xmpDM:trackType>Cue</xmpDM:trackType>"
    "<xmpDM:frameRate>f30000s1001</xmpDM:frameRate><xmpDM:markers><rdf:Seq>"
    "<rdf:li rdf:parseType='Resource'><xmpDM:startTime>30</xmpDM:startTime><xmpDM:name>later</xmpDM:name></rdf:li>"
    "<rdf:li rdf:parseType='Resource'><xmpDM:startTime>48000f48000</xmpDM:startTime>"
    "<xmpDM:duration>12f24</xmpDM:duration><xmpDM:type>Index,Track</xmpDM:type></rdf:li>"
    "</rdf:Seq></xmpDM:markers></rdf:li></rdf:Bag></xmpDM:Tracks></rdf:Description></rdf:RDF>";

}  // namespace

TEST_F(XmpMetadataTest, WhatIsSetComesBackFromTheFile) {
    const std::u16string path = mFolder / "a.wav";
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 8000, 8) + test::MakeChunk("data", {1, 2, 3})));
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    // Starting from foreign content lets the last check of this test show that the setters and the
    // file leave it alone.
    ASSERT_TRUE(metadata->Initialize(kTheirPacket));
    // The ampersand must be escaped in XML and the sun takes three bytes in UTF-8, so this title
    // shows errors of either conversion.
    metadata->SetAudioTitle(u"Sun & \u2600");
    metadata->SetArtist(u"A");
    metadata->SetAlbum(u"B");
    metadata->SetGenre(u"C");
    metadata->SetCreationDate(u"2020-02-03");
    metadata->SetTrackNumber(7);
    metadata->SetPartOfCompilation(true);
    // 2^40 is 1099511627776 and fails to come back if the offset passes through 32 bits anywhere.
    metadata->SetBwfTimeOffset(std::int64_t(1) << 40);
    metadata->EmbedProjectPath(u"/a b/c.sesx");
    // Channel and interleave indices are crossed, 0 with 1 and 1 with 0, so that swapping the two
    // fields would be noticed. The empty function checks that a track doesn't need one.
    metadata->SetiXMLTrackList({{0, 1, u"left", u"M"}, {1, 0, u"right", u""}});
    ASSERT_TRUE(metadata->ApplyChangesForSave("audio/x-wav"));
    ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));

    const XmpMetadata::Ptr read = ReadFile(path);
    const struct {
        // Pointers to the getters, which share one signature, so one loop can check all five
        // texts.
        bool (XmpMetadata::*get)(vidavad::UTF16String&) const;
        const char16_t* expected;
    } texts[] = {{&XmpMetadata::GetAudioTitle, u"Sun & \u2600"},
                 {&XmpMetadata::GetArtist, u"A"},
                 {&XmpMetadata::GetAlbum, u"B"},
                 {&XmpMetadata::GetGenre, u"C"},
                 {&XmpMetadata::GetCreationDate, u"2020-02-03"}};
    for (const auto& text : texts) {
        std::u16string value;
        EXPECT_TRUE((read.get()->*text.get)(value));
        EXPECT_EQ(value, text.expected);
    }
    std::uint32_t number = 0;
    bool isPart = false;
    std::int64_t offset = 0;
    std::vector<iXMLTrack> tracks;
    // The chain stops at the first getter that fails. The values after it keep their zeros, and
    // the comparison below shows how far it came.
    EXPECT_TRUE(read->GetTrackNumber(number) && read->GetPartOfCompilation(isPart) && read->GetBwfTimeOffset(offset) &&
                read->GetiXMLTrackList(tracks));
    EXPECT_EQ(std::tuple(number, isPart, offset), std::tuple(7u, true, std::int64_t(1) << 40));
    EXPECT_EQ(read->GetEmbeddedProjectPath(), u"/a b/c.sesx");
    ASSERT_EQ(tracks.size(), 2u);
    EXPECT_EQ(std::tuple(tracks[1].channelIndex, tracks[1].interleaveIndex, tracks[1].name),
              std::tuple(1, 0, std::u16string(u"right")));
    // The attribute o:said has passed through the parse, the setters, the save and the file.
    EXPECT_NE(GetPacket(*read).find("something"), std::string::npos);
}

TEST_F(XmpMetadataTest, MarkersKeepTheirPlaceAndOtherProgramsTracks) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    ASSERT_TRUE(metadata->Initialize(kTheirPacket));
    // At 48000 samples per second, 48000f48000 is one second, so 48000, and its duration 12f24 is
    // half a second, so 24000. The other marker has no unit and takes the rate of its track: 30
    // frames of 1001/30000 seconds are 1.001 seconds, so 48048. It stands first in the packet but
    // later in time, so the order is turned round, and "Index,Track" is read as a track marker.
    EXPECT_EQ(Tell(ReadMarkers(*metadata, 48000)), (std::vector<Told>{{u"", kMarkerType_Track, 48000, 24000, u""},
                                                                      {u"later", kMarkerType_Cue, 48048, 0, u""}}));

    // One object serves all rates in turn, so the markers of the turn before must be gone each
    // time while the foreign content stays. Leftover cues would shift the list and fail the
    // comparison.
    for (const std::int32_t rate : {8000, 44100, 48000, 192000}) {
        SCOPED_TRACE(rate);
        // The second cue lies one sample past a full day; at 192000 that is 16588800001, beyond 32
        // bits, and must come back without rounding. The first has markup and a line break in its
        // texts, which XML must carry unchanged.
        const std::vector<Marker::Ptr> markers{
            new Marker(u"a & b", kMarkerType_Cue, 1, 0, u"<why>\nline"),
            new Marker(u"end", kMarkerType_Cue, std::int64_t(rate) * 86400 + 1, 3, u""),
            new Marker(u"1", kMarkerType_Track, 7, 99, u""),
            new Marker(u"part", kMarkerType_Subclip, 8, 12345, u""),
            new Marker(u"\u2600\u2600", kMarkerType_Cart, 44, 0, u""),
        };
        metadata->SetMarkers(markers, rate);
        std::vector<Told> expected = Tell(markers);
        // Two suns need six bytes in UTF-8. One takes three, and the blank fills the fourth.
        std::get<0>(expected.back()) = u"\u2600 ";  // four bytes have room for one such character
        std::vector<Told> told = Tell(ReadMarkers(*metadata, rate));
        // The list may be longer but not shorter, as resize would fill up a short one with empty
        // tuples.
        ASSERT_GE(told.size(), expected.size());
        told.resize(expected.size());  // the empty post timers have no usage
        EXPECT_EQ(told, expected);
        // Rewriting the Tracks array must pass over the foreign track, its unknown field and the
        // two attributes.
        for (const char* theirs : {"Theirs", "kept", "something", "loud"})
            EXPECT_NE(GetPacket(*metadata).find(theirs), std::string::npos) << theirs;
    }
    // The loop above ended at 192000, so reading and writing at that rate converts nothing. Five
    // rounds may then add the first lines of history, for which 1000 bytes are allowed, but not
    // another copy of the markers or a new line for each save.
    const std::size_t size = GetPacket(*metadata).size();
    for (int i = 0; i < 5; ++i) {
        metadata->SetMarkers(ReadMarkers(*metadata, 192000), 192000);
        metadata->ApplyChangesForSave("audio/x-wav");
    }
    EXPECT_LE(GetPacket(*metadata).size(), size + 1000) << "saves in a row leave one line of history each kind";
}

TEST_F(XmpMetadataTest, APacketGoesBesideAFileOnlyWhereReadersWillFindIt) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetAudioTitle(u"beside");
    const std::u16string plain = mFolder / "plain.bin", full = mFolder / "full.bin";
    // A hundred equal bytes offer no place for a packet, so it has to go to plain.xmp, and the
    // file itself must stay byte for byte the same.
    test::WriteFile(plain, test::Bytes(100, 1));
    XmpMetadata::ExtendedErrorInfo error;
    ASSERT_TRUE(metadata->WriteToFile(plain, 0, &error));
    EXPECT_TRUE(error.isSidecar);
    EXPECT_EQ(test::ReadFile(plain), test::Bytes(100, 1));
    std::u16string title;
    EXPECT_TRUE(ReadFile(plain)->GetAudioTitle(title));
    EXPECT_EQ(title, u"beside");

    // Now there is no file under the old name. A packet beside nothing would not be found again,
    // so the write must fail. The earlier sidecar is removed first, so that the check afterwards
    // can only meet a new one.
    std::filesystem::rename(plain, mFolder / "renamed.bin");
    std::filesystem::remove(mFolder / "plain.xmp");
    EXPECT_FALSE(metadata->WriteToFile(plain, 0, &error));
    EXPECT_FALSE(std::filesystem::exists(mFolder / "plain.xmp"));

    // The file cannot be changed, so it keeps a title that its user has deleted.
    const std::u16string protectedFile = mFolder / "protected.wav";
    // The title "old" comes from the INAM entry of the wave file's INFO list, not from a packet.
    test::WriteFile(protectedFile,
                    test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2}) +
                                   test::MakeChunk("LIST", test::Bytes{'I', 'N', 'F', 'O'} +
                                                               test::MakeChunk("INAM", {'o', 'l', 'd', 0}))));
    std::filesystem::permissions(protectedFile, std::filesystem::perms::owner_read);
    EXPECT_TRUE(ReadFile(protectedFile)->GetAudioTitle(title));
    EXPECT_EQ(title, u"old");
    const XmpMetadata::Ptr untitled = new XmpMetadata;
    // This packet has an artist but no title, which is how a deleted title looks.
    untitled->SetArtist(u"somebody");
    EXPECT_TRUE(untitled->WriteToFile(protectedFile, 0, nullptr));
    // Emptied because it still holds "old". The packet beside the file must now win over the INAM
    // entry that could not be removed.
    title.clear();
    ReadFile(protectedFile)->GetAudioTitle(title);
    EXPECT_EQ(title, u"");

    const std::string old = GetPacket(*metadata);
    // The whole file is one packet, with no more room than its own text takes.
    test::WriteFile(full, test::Bytes(old.begin(), old.end()));
    metadata->SetAudioTitle(u"a longer title than the packet in the file has room for");
    // The packet inside the file is the one that readers find. A longer one doesn't fit there, and
    // one beside it would go unread, so the write reports code 1, makes no sidecar and leaves the
    // old title readable.
    EXPECT_FALSE(metadata->WriteToFile(full, 0, &error));
    EXPECT_EQ(error.errorCode, 1u);
    EXPECT_FALSE(std::filesystem::exists(mFolder / "full.xmp"));
    ReadFile(full)->GetAudioTitle(title);
    EXPECT_EQ(title, u"beside");
}

TEST_F(XmpMetadataTest, ATitleThatLayBesideAFileIsGoneWhenItWasDeleted) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetAudioTitle(u"old");
    const std::string packet = GetPacket(*metadata);
    test::WriteFile(mFolder / "a.xmp", test::Bytes(packet.begin(), packet.end()));
    const test::Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2})),
                      song = test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7);
    // Both names lead to the same a.xmp. The second turn expects to read "old" again, so the first
    // must have left the sidecar alone. The title disappears because the file now has an untitled
    // packet of its own, which counts for more than the one beside it.
    for (const auto& [name, bytes] : {std::pair("a.wav", wave), std::pair("a.mp3", song)}) {
        SCOPED_TRACE(name);
        const std::u16string path = mFolder / name;
        test::WriteFile(path, bytes);
        std::u16string title;
        EXPECT_TRUE(ReadFile(path)->GetAudioTitle(title));
        // A new object has no title, and what is missing in the object is to be missing in the
        // file.
        ASSERT_TRUE(XmpMetadata::Ptr(new XmpMetadata)->WriteToFile(path, 0, nullptr));
        EXPECT_FALSE(ReadFile(path)->GetAudioTitle(title));
    }
}

TEST_F(XmpMetadataTest, AnImageIsInTheFileUntilItIsRemoved) {
    const std::u16string path = mFolder / "a.mp3";
    test::WriteFile(path, test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7));
    AlbumArt image;
    image.type = 2;
    image.description = "cover";
    // The bytes needn't be a real picture, since the test looks only at their count and the
    // description. Five leaves out the zero at the end of the literal.
    SetImageData(image, "12345", 5);
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetAudioTitle(u"t");
    metadata->SetAlbumArt(image);
    ASSERT_TRUE(metadata->SupportsAlbumArt(path));
    ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));
    XmpMetadata::Ptr read = ReadFile(path);
    ASSERT_TRUE(read->HasAlbumArt());
    EXPECT_EQ(read->GetAlbumArt()->description, "cover");
    EXPECT_EQ(read->GetAlbumArt()->imageData->GetSize(), 5u);
    ASSERT_TRUE(read->WriteToFile(path, 0, nullptr));  // untouched, it stays
    read = ReadFile(path);
    ASSERT_TRUE(read->HasAlbumArt());

    // Its edited audio is saved: the new file has none yet.
    const test::Bytes song = test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7);
    // Writing the plain song over the file takes the tag away, so the image now exists only in the
    // object that read it.
    test::WriteFile(path, song);
    // A clone is used because savers on other threads work on one. It must carry the images too,
    // which InitializeFromExisting copies separately as they aren't part of the packet.
    ASSERT_TRUE(read->Clone()->WriteToFile(path, 0, nullptr));
    EXPECT_EQ(ReadFile(path)->GetAlbumArt()->description, "cover");

    // An empty image list alone would look like an object that never had any. RemoveAlbumArt also
    // sets isAlbumArtSet, and this time the image must not return.
    read->RemoveAlbumArt();
    ASSERT_TRUE(read->WriteToFile(path, 0, nullptr));
    EXPECT_FALSE(ReadFile(path)->HasAlbumArt());
}

TEST_F(XmpMetadataTest, AnImageGoesIntoTagsOfEveryKindOrTheSaveFails) {
    const test::Bytes sound = test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7);
    // The first tag, with its TP1 frame, must take the image and keep the artist "Ann". The one
    // with a CRM frame and the one of version 9 must make the save fail.
    const struct {
        test::Bytes tag;
        bool isSaved;
    } cases[] = {{{'I', 'D', '3', 2, 0, 0, 0, 0, 0, 10, 'T', 'P', '1', 0, 0, 4, 0, 'A', 'n', 'n'}, true},
                 {{'I', 'D', '3', 2, 0, 0, 0, 0, 0, 10, 'C', 'R', 'M', 0, 0, 4, 0, 'A', 'n', 'n'}, false},
                 {{'I', 'D', '3', 9, 0, 0, 0, 0, 0, 2, 0, 0}, false}};
    for (const auto& test : cases) {
        const std::u16string path = mFolder / "a.mp3";
        test::WriteFile(path, test.tag + sound);
        const XmpMetadata::Ptr metadata = new XmpMetadata;
        bool hasFailed = false;
        // The result is not checked, as two of the tags are ones that the save will refuse.
        metadata->ReadFromFile(path, hasFailed, false);
        AlbumArt image;
        image.type = 1;
        SetImageData(image, "12345", 5);
        metadata->SetAlbumArt(image);
        metadata->SetAudioTitle(u"t");
        EXPECT_EQ(metadata->WriteToFile(path, 0, nullptr), test.isSaved);
        // A failed save must not fall back to a packet beside the song.
        EXPECT_FALSE(std::filesystem::exists(mFolder / "a.xmp"));
        if (!test.isSaved) continue;
        std::u16string artist;
        // The artist was only in the old tag, so finding it shows that the frame was carried over
        // and not dropped with the rewrite.
        EXPECT_TRUE(ReadFile(path)->HasAlbumArt() && ReadFile(path)->GetArtist(artist));
        EXPECT_EQ(artist, u"Ann");
    }
}

TEST_F(XmpMetadataTest, TheYearOfASongIsNotThatOfItsFirstSave) {
    const std::u16string path = mFolder / "a.mp3", copy = mFolder / "copy.mp3";
    const auto getDate = [&](const std::u16string& inPath) {
        std::u16string date;
        ReadFile(inPath)->GetCreationDate(date);
        return date;
    };
    // Gives the date as a program sees it that knows nothing of XMP. Overwriting the four letters
    // PRIV hides the packet from the reader, so the date has to come from the other frames. The
    // size of the file stays the same, which keeps the rest of the tag readable, and the change
    // goes to a copy so that the song can be saved again.
    const auto getDateForPlayers = [&] {
        test::Bytes file = test::ReadFile(path);
        const std::string packet = "PRIV";
        std::fill_n(std::search(file.begin(), file.end(), packet.begin(), packet.end()), 4, 'X');
        test::WriteFile(copy, file);
        return getDate(copy);
    };
    // The content is five bytes: one zero and the four digits.
    const test::Bytes year{'T', 'Y', 'E', 'R', 0, 0, 0, 5, 0, 0, 0, '1', '9', '7', '5'};
    XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetCreationDate(u"2027-01-01T10:00:00Z");
    const std::string packet = GetPacket(*metadata);
    // The four extra bytes are "XMP" and its zero, which stand before the packet and count as
    // content of the frame.
    const auto size = packet.size() + 4;
    const test::Bytes old =
        test::Bytes{'P', 'R', 'I', 'V', 0, 0, std::uint8_t(size >> 8), std::uint8_t(size), 0, 0, 'X', 'M', 'P', 0} +
        test::Bytes(packet.begin(), packet.end());
    // Once the song has only its year, once also a packet with a date in 2027. In both cases the
    // year frame must still say 1975 after the save.
    for (const test::Bytes& frames : {year, year + old}) {
        // The size of the tag is written in groups of seven bits, unlike that of the frame above:
        // 300 would be 2 and 44, as 2 * 128 + 44 is 300.
        test::WriteFile(path, test::Bytes{'I', 'D', '3', 3, 0, 0, 0, 0, std::uint8_t(frames.size() >> 7),
                                          std::uint8_t(frames.size() & 127)} +
                                  frames + test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7));
        metadata = ReadFile(path);
        metadata->SetAudioTitle(u"t");
        // The save is entered in the history here, and its date must not become the year of the
        // song.
        metadata->ApplyChangesForSave("audio/mpeg");
        ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));
        EXPECT_EQ(getDateForPlayers(), u"1975");
    }
    // A date that the user sets does replace the year. The frame holds only the year, so
    // 1980-02-03 comes back as 1980.
    metadata->SetCreationDate(u"1980-02-03");
    ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));
    EXPECT_EQ(getDateForPlayers(), u"1980");

    // The old kind of tag: 128 bytes at the end of the file, starting with TAG. The resize fills
    // all after the title with zeros, so there is no year in it.
    test::Bytes oldest{'T', 'A', 'G', 'o', 'l', 'd'};
    oldest.resize(128);
    test::WriteFile(path, test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7) + oldest);
    metadata = ReadFile(path);
    metadata->ApplyChangesForSave("audio/mpeg");
    ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));
    EXPECT_EQ(getDateForPlayers(), u"") << "a song without a year has none";
}

TEST_F(XmpMetadataTest, ASaveKeepsTextsThatNobodyCouldReadOrDelete) {
    const std::u16string path = mFolder / "a.mp3", beside = mFolder / "a.xmp";
    // Builds a frame from its name, four bytes of size, two bytes of flags and the content. Only
    // the last byte of the size is used, so the content must stay below 128 bytes.
    const auto makeFrame = [](const std::string& inID, const std::string& inContent) {
        const std::string frame =
            inID + std::string(3, '\0') + char(inContent.size()) + std::string(2, '\0') + inContent;
        return test::Bytes(frame.begin(), frame.end());
    };
    // The lengths are given because the texts contain zeros, at which a string made from the
    // literal alone would end. "A1" is the side of a record and not a number, and the last frame
    // holds a packet that breaks off.
    const test::Bytes side = makeFrame("TRCK", std::string("\0A1", 3)),
                      title = makeFrame("TIT2", std::string("\0Sun", 4)),
                      damaged = makeFrame("PRIV", std::string("XMP\0<x", 6));
    const XmpMetadata::Ptr other = new XmpMetadata;
    other->SetArtist(u"Ann");
    const std::string packet = GetPacket(*other);
    // The frames take 27 and 43 bytes, both below 128, so the last byte of the tag's size is
    // enough.
    for (const test::Bytes& frames : {side + title, side + title + damaged}) {
        test::WriteFile(path, test::Bytes{'I', 'D', '3', 3, 0, 0, 0, 0, 0, std::uint8_t(frames.size())} + frames +
                                  test::Bytes{0xFF, 0xFB, 0x90, 0} + test::Bytes(500, 7));
        // The artist is only in the packet beside the song and the title only in its tag, so the
        // save has to bring both together.
        test::WriteFile(beside, test::Bytes(packet.begin(), packet.end()));
        const XmpMetadata::Ptr metadata = new XmpMetadata;
        bool hasFailed = false;
        EXPECT_TRUE(metadata->ReadFromFile(path, hasFailed, false));
        ASSERT_TRUE(metadata->WriteToFile(path, 0, nullptr));
        std::u16string text;
        EXPECT_TRUE(ReadFile(path)->GetAudioTitle(text));
        EXPECT_EQ(text, u"Sun");
        EXPECT_TRUE(ReadFile(path)->GetArtist(text));
        EXPECT_EQ(text, u"Ann");
        const test::Bytes file = test::ReadFile(path);
        // The track text can't be turned into a track number, so nobody could show it or delete
        // it. Its frame must therefore be found again in the saved file with the very same bytes.
        EXPECT_NE(std::search(file.begin(), file.end(), side.begin(), side.end()), file.end());
    }
}

TEST_F(XmpMetadataTest, PropertiesOfTheWrongKindDontKeepASongFromBeingSaved) {
    // Six properties, each in the shape of a text, an array and a structure, give 18 packets.
    // Saving expects a certain shape of each property and meets another in many of them.
    for (const char* property :
         {"xmpMM:History", "xmpMM:DocumentID", "xmpMM:InstanceID", "xmp:CreatorTool", "c:windowsAtom", "dc:title"}) {
        for (const char* value : {"a text", "<rdf:Bag><rdf:li>item</rdf:li></rdf:Bag>",
                                  "<rdf:Description><dc:format>field</dc:format></rdf:Description>"}) {
            SCOPED_TRACE(std::string(property) + value);
            const XmpMetadata::Ptr metadata = new XmpMetadata;
            ASSERT_TRUE(metadata->Initialize(
                "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
                "xmlns:xmpMM='http://ns.adobe.com/xap/1.0/mm/' xmlns:xmp='http://ns.adobe.com/xap/1.0/' "
                "xmlns:dc='http://purl.org/dc/elements/1.1/' xmlns:c='" +
                std::string(kCreatorAtomNamespace) + "'><rdf:Description><" + property + ">" + value + "</" + property +
                "></rdf:Description></rdf:RDF>"));
            metadata->SetAudioTitle(u"t");
            // The path is a field of windowsAtom, so a text or an array found there has to give
            // way to a structure. The check of the path further down shows that it did.
            EXPECT_NO_THROW(metadata->EmbedProjectPath(u"/a.sesx"));
            EXPECT_NO_THROW(metadata->ApplyChangesForSave("audio/x-wav"));
            EXPECT_NO_THROW(metadata->ApplyChangesForSaveAs("audio/x-wav"));
            std::u16string title;
            XmpMetadata::ByteString id;
            // Not throwing isn't enough: the title must be set and the document must have an
            // identity, even where the packet had something unusable in their places.
            EXPECT_TRUE(metadata->GetAudioTitle(title) && metadata->GetDocumentID(id) && !id.empty());
            EXPECT_EQ(metadata->GetEmbeddedProjectPath(), u"/a.sesx");
        }
    }
}

TEST_F(XmpMetadataTest, MarkersBeyondAllTimeStayInTheirOrder) {
    for (const std::int32_t rate : {1, 100, 48000}) {
        const XmpMetadata::Ptr metadata = new XmpMetadata;
        // The largest int64 is both a start and a length here, so adding the two, or multiplying
        // for a change of units, would overflow and could turn negative.
        const std::int64_t last = std::numeric_limits<std::int64_t>::max();
        metadata->SetMarkers({new Marker(u"first", kMarkerType_Cue, 5, 0, u""),
                              new Marker(u"late", kMarkerType_Cue, std::int64_t(1) << 40, last, u""),
                              new Marker(u"last", kMarkerType_Cue, last, 0, u"")},
                             rate);
        std::vector<Marker::Ptr> markers;
        metadata->GetPrimaryMarkers(markers, rate);
        ASSERT_EQ(markers.size(), 3u);
        EXPECT_EQ(markers[0]->GetStart(), 5);
        EXPECT_EQ(markers[1]->GetName(), u"late");
        EXPECT_GT(markers[1]->GetStart(), 5);
        EXPECT_GT(markers[1]->GetLength(), 0);
        // Exact positions aren't asked for, and the last two markers may even fall on the same
        // sample. What must hold is the order, and that neither a start nor a length has wrapped
        // round.
        EXPECT_GE(markers[2]->GetStart(), markers[1]->GetStart());
    }
}

TEST_F(XmpMetadataTest, DeletedItemsAreThoseThatWereMeant) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetiXMLTrackList({{0, 0, u"a", u""}, {1, 1, u"b", u""}, {2, 2, u"c", u""}, {3, 3, u"d", u""}});
    // 26 is the value of kIXML, which is private to XmpMetadata.
    const auto schema = lummetadata::NamespaceDefinition(lummetadata::StandardSchemaNamespace(26));
    for (const lummetadata::PropertyDefinition& property : schema->properties) {
        // A path needs the definition of the property, which is searched by name. If it weren't
        // found, nothing would be deleted and the count below would be 4.
        if (property.name != "trackList") continue;
        const lummetadata::Path list = lummetadata::CreatePathFromSchemaProperty(*schema, property);
        // Items count from 1, so "a" and "c" are meant. They are given in rising order, which
        // DeleteItems has to turn round.
        EXPECT_TRUE(metadata->DeleteItems(
            {lummetadata::CreatePathFromArrayItem(list, 1), lummetadata::CreatePathFromArrayItem(list, 3)}));
    }
    std::vector<iXMLTrack> tracks;
    ASSERT_TRUE(metadata->GetiXMLTrackList(tracks));
    ASSERT_EQ(tracks.size(), 2u);
    EXPECT_EQ(tracks[0].name + tracks[1].name, u"bd");
}

TEST_F(XmpMetadataTest, ADocumentKeepsItsIdentityAndACopyUnderAnotherNameRemembersIt) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    // An empty packet takes the branch of Parse that marks the document as new, so it has no
    // identity until its first save.
    ASSERT_TRUE(metadata->Initialize(std::string()));
    int changes = 0;
    // Connected after the first Initialize, whose signal is therefore not counted.
    metadata->ConnectXmpMetadataChanged([&] { ++changes; });
    XmpMetadata::ByteString first, again, derived, original;
    EXPECT_FALSE(metadata->GetDocumentID(first));
    metadata->ApplyChangesForSave("audio/x-wav");
    ASSERT_TRUE(metadata->GetDocumentID(first));
    metadata->ApplyChangesForSave("audio/x-wav");
    metadata->GetDocumentID(again);
    EXPECT_EQ(first, again);

    const XmpMetadata::Ptr copy = metadata->Clone();
    // Saving under another name gives the clone an identity of its own and keeps the first one as
    // its original. The source must not notice, which shows that a clone shares no packet with it.
    copy->ApplyChangesForSaveAs("audio/x-wav");
    copy->GetDocumentID(derived);
    copy->GetOriginalDocumentID(original);
    EXPECT_NE(derived, first);
    EXPECT_EQ(original, first);
    metadata->GetDocumentID(again);
    EXPECT_EQ(again, first);
    // Saves raise no signal, and those raised while cloning belong to the clone, which has no
    // listener.
    EXPECT_EQ(changes, 0);

    // A packet that can't be read leaves the old one in place and tells nobody, so the count of 1
    // below comes from the good packet alone.
    EXPECT_FALSE(metadata->Initialize("<no packet"));
    metadata->GetDocumentID(again);
    EXPECT_EQ(again, first);
    EXPECT_TRUE(metadata->Initialize(kTheirPacket));
    EXPECT_EQ(changes, 1);
}
