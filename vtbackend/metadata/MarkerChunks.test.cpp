// Markers on their way into the chunks of media files and back.

#include "vtbackend/metadata/AiffMarkers.h"
#include "vtbackend/metadata/RiffMarkers.h"
#include "vtbackend/metadata/RiffPlaces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace vtb;

namespace {

// An empty resource gives an empty string: ReadBytes refuses a count of zero, and there is nothing
// to fill.
std::string GetBytes(const MetadataResource& inResource) {
    std::string bytes(inResource.GetSize(), '\0');
    inResource.ReadBytes(0, static_cast<std::int64_t>(bytes.size()), bytes.data());
    return bytes;
}

MetadataResourcePtr MakeResource(const vidavad::utility::Guid& inType, const std::string& inBytes) {
    return new MetadataResourceBuffer(inType, inBytes.data(), inBytes.size());
}

// The mix holds markers that a format can't keep. Neither RIFF nor AIFF brings back the cart
// marker, the start beyond 32 bits or the negative start; AIFF also loses the track marker and the
// length of 48000.
std::vector<Marker::Ptr> MakeMarkers() {
    return {new Marker(u"five5", kMarkerType_Cue, 1000, 0, u""),
            new Marker(u"", kMarkerType_Cue, 2000, 0, u""),
            new Marker(u"cart", kMarkerType_Cart, 2500, 0, u""),
            new Marker(u"", kMarkerType_Track, 3000, 0, u""),
            new Marker(u"ü", kMarkerType_Cue, 4000, 48000, u"two\r\nlines"),
            new Marker(u"far", kMarkerType_Cue, 5'000'000'000, 0, u""),
            new Marker(u"before", kMarkerType_Cue, -400, 0, u"")};
}

// One line of text per list lets a single comparison check name, type, start, length and order. Of
// the description only the size is shown: "two\r\nlines" counts 3 + 2 + 5 = 10.
std::string Show(const std::vector<Marker::Ptr>& inMarkers) {
    std::string text;
    for (const Marker::Ptr& marker : inMarkers)
        text += vidavad::utility::UTF16to8(marker->GetName()) + " " + std::to_string(marker->GetMarkerType()) + " " +
                std::to_string(marker->GetStart()) + " " + std::to_string(marker->GetLength()) + " " +
                std::to_string(marker->GetDescription(false).size()) + "; ";
    return text;
}

/// Cuts and changes every byte; what is read must stay within reason, and the sanitizers watch.
template <class Extract>
void Damage(const MetadataResourceList& inResources, const vidavad::utility::Guid& inType, const Extract& inExtract) {
    // The fixed seed makes each run damage the same bytes in the same way, so a failure can be
    // repeated.
    std::mt19937 random(1);
    for (const MetadataResourcePtr& resource : inResources) {
        const std::string whole = GetBytes(*resource);
        for (std::size_t i = 0; i < whole.size(); ++i) {
            std::string changed = whole;
            // About half of the changes write 0xFF, which turns size and count fields into huge
            // numbers far more often than chance would.
            changed[i] = static_cast<char>(random() % 2 ? random() : 0xFF);
            // Each position gives two trials: the chunk cut off after i bytes, and the whole chunk
            // with byte i changed.
            for (const std::string& bytes : {whole.substr(0, i), changed}) {
                MetadataResourceList damaged;
                // Only one chunk is damaged at a time. The others stay intact and in place, so the
                // reader has to cope with chunks that no longer agree with each other.
                for (const MetadataResourcePtr& other : inResources)
                    damaged.push_back(other == resource ? MakeResource(inType, bytes) : other);
                inExtract(damaged);
            }
        }
    }
}

}  // namespace

TEST(RiffMarkers, ComeBackWithTheirPlayListAndLeaveOtherChunksAlone) {
    const auto type = MetadataResource::GetGenericWaveMetadataResourceID();
    const MetadataResourcePtr other = MakeResource(type, "LIST\x08\0\0\0INFOICMT");
    MetadataResourceList resources = {other};
    std::vector<Marker::Ptr> markers = MakeMarkers();
    // The second item plays the marker at 5,000,000,000, which can't be stored, so the item has to
    // vanish along with it.
    std::vector<PlayListItem::Ptr> items = {new PlayListItem(markers[4], 3), new PlayListItem(markers[5], 1)};
    std::size_t size = 0;
    // What one round reads is what the next one writes, so anything lost, doubled or added by a
    // save would show up in a later round.
    for (int save = 0; save < 5; ++save) {
        InsertMarkersIntoRiffData(resources, markers, items);
        // One foreign chunk and three written ones. A save replaces its earlier chunks, or the
        // count would grow.
        ASSERT_EQ(resources.size(), 4u);
        EXPECT_EQ(resources.front(), other);
        std::size_t bytes = 0;
        for (const MetadataResourcePtr& resource : resources) bytes += resource->GetSize();
        // The first round has no size to compare with; from then on the total must stay the same.
        EXPECT_TRUE(!size || bytes == size) << save;
        size = bytes;
        ExtractMarkersFromRiffData(resources, markers, items);
        EXPECT_EQ(Show(markers), "five5 1 1000 0 0;  1 2000 0 0;  2 3000 0 0; ü 1 4000 48000 10; ");
        ASSERT_EQ(items.size(), 1u);
        // The item has to point to the very marker in the extracted list, not to an equal copy.
        // After the three losses the marker with a length is the fourth, at index 3.
        EXPECT_EQ(items[0]->GetMarker(), markers[3]);
        EXPECT_EQ(items[0]->GetNumLoops(), 3u);
    }
    Damage(resources, type, [&](const MetadataResourceList& inDamaged) {
        ExtractMarkersFromRiffData(inDamaged, markers, items);
        // Damage may cost markers but must not invent any beyond the four that were written.
        EXPECT_LE(markers.size(), 4u);
    });
    // Saving nothing removes the written chunks and leaves the foreign one.
    InsertMarkersIntoRiffData(resources, {}, {});
    EXPECT_EQ(resources.size(), 1u);
}

TEST(RiffMarkers, WhatCarelessProgramsWroteIsReadAsFarAsItCanBe) {
    const auto type = MetadataResource::GetGenericWaveMetadataResourceID();
    MetadataResourceList resources;
    std::vector<Marker::Ptr> markers;
    // The start is taken from the size before the marker is added, which gives 0, 1000 and 2000.
    for (const char16_t* name : {u"even", u"odd", u"last"})
        markers.push_back(new Marker(name, kMarkerType_Cue, 1000 * std::ssize(markers), 0, u""));
    InsertMarkersIntoRiffData(resources, markers, {});
    const std::string cues = GetBytes(*resources.front()), labels = GetBytes(*resources.back());
    std::string sameNumbers = cues, sameNumbersOfLabels = labels, unpadded = labels;
    // The points follow 8 bytes of chunk header and a count of 4 bytes, and take 24 bytes each.
    // Their numbers therefore start at 12, 36 and 60, and setting the lowest byte makes them all
    // 1.
    for (std::size_t point = 0; point < 3; ++point) sameNumbers[12 + 24 * point] = 1;
    // Walks the entries of the list, which start after its header and list type, 8 + 4 = 12. In
    // each entry the size is at 4 and the point's number at 8; an odd size is followed by a
    // padding byte. The sizes here fit in one byte.
    for (std::size_t id = 12; id < labels.size();) {
        sameNumbersOfLabels[id + 8] = 1;
        const auto size = static_cast<unsigned char>(labels[id + 4]);
        id += 8 + size + size % 2;
    }
    // The number, "even" and its closing zero make 4 + 4 + 1 = 9 bytes, so a padding byte follows
    // at 5 from the name. "odd" makes 8 and has none, which is why it isn't in the list.
    for (const char* name : {"even", "last"}) unpadded.erase(unpadded.find(name) + 5, 1);
    std::vector<PlayListItem::Ptr> items;
    // With equal numbers, labels must go to points in their order; with missing padding, the
    // reader must still find the next entry. Both must give the same markers.
    for (const auto& [cue, label] : {std::pair(sameNumbers, sameNumbersOfLabels), std::pair(cues, unpadded)}) {
        ExtractMarkersFromRiffData({MakeResource(type, cue), MakeResource(type, label)}, markers, items);
        EXPECT_EQ(Show(markers), "even 1 0 0 0; odd 1 1000 0 0; last 1 2000 0 0; ");
    }
}

TEST(RiffMarkers, NobodyWaitsForHundredsOfThousandsOfPointsWithOneNumber) {
    // Comparing every point with every other would take 300,000 × 300,000 = 90 billion steps. No
    // time is measured; a search of that kind would show by the test hardly ending.
    constexpr std::int64_t kCount = 300'000;
    std::vector<Marker::Ptr> markers;
    for (std::int64_t i = 0; i < kCount; ++i) markers.push_back(new Marker(u"", kMarkerType_Cue, i, 0, u""));
    MetadataResourceList resources;
    InsertMarkersIntoRiffData(resources, markers, {});
    std::string cues = GetBytes(*resources.front());
    // Overwrites each point's four-byte number with zero.
    for (std::size_t id = 12; id < cues.size(); id += 24) cues.replace(id, 4, 4, '\0');
    std::vector<PlayListItem::Ptr> items;
    ExtractMarkersFromRiffData({MakeResource(MetadataResource::GetGenericWaveMetadataResourceID(), cues)}, markers,
                               items);
    EXPECT_EQ(std::ssize(markers), kCount);
}

TEST(RiffMarkers, UnnamedPointsSavedAgainAndAgainLeaveOneEmptyList) {
    MetadataResourceList resources;
    for (int save = 0; save < 3; ++save) {
        InsertMarkersIntoRiffData(resources, {new Marker(u"", kMarkerType_Cue, 5, 0, u"")}, {});
        // The points and their list of labels, empty as it is. If a save didn't recognise the
        // empty list as its own, the count would rise with each round.
        EXPECT_EQ(resources.size(), 2u);
    }
}

TEST(RiffPlaces, FollowTheAudioThroughDamagedChunksToo) {
    const auto type = MetadataResource::GetGenericWaveMetadataResourceID();
    const auto add = [](ChunkWriter& ioChunk, const std::vector<std::uint32_t>& inNumbers) {
        for (const std::uint32_t number : inNumbers) ioChunk.Add(number, 4);
    };
    ChunkWriter loops("smpl", std::endian::little), timers("cart", std::endian::little),
        recording("bext", std::endian::little), time("iXML", std::endian::little), other("axml", std::endian::little);
    // Nine numbers come before the loops, the last two being the count of loops, 3, and the size
    // of the extra data, 2. Each loop then has six, with start and end third and fourth.
    add(loops, {0, 0, 1, 60, 0, 0, 0, 3, 2});
    add(loops, {1, 0, 100, 199, 0, 7});
    add(loops, {2, 0, 10, 19, 0, 8});
    add(loops, {3, 0, 1000, 1999, 0, 9});
    loops.Add("ab");
    timers.AddZeros(684);
    // Eight pairs of a name and a position follow the 684 bytes of fixed fields. The second
    // position, 15, lies in the part that is cut.
    add(timers, {1, 100, 2, 15, 3, 0xFFFFFFFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    recording.AddZeros(346);
    recording.Add(2, 2);
    recording.AddZeros(64);
    recording.Add(std::string(12, '!'));
    time.Add("<a/><BWF_TIME_REFERENCE_LOW>480000</BWF_TIME_REFERENCE_LOW><b/>");
    other.Add("theirs");
    MetadataResourceList resources;
    for (ChunkWriter* chunk : {&loops, &timers, &recording, &time, &other})
        resources.push_back(chunk->Finish(type, nullptr));
    // Keeps the chunks as they were, for the comparison and the damage at the end.
    const MetadataResourceList before = resources;
    // Fifty samples have been cut from the start.
    const auto cut = [](const Stretch& inPlace) {
        // A stretch that ends within the first fifty samples is gone; one from 100 to 200 moves to
        // 50 to 150.
        return inPlace.end <= 50 ? std::nullopt : std::optional(Stretch(inPlace.start - 50, inPlace.end - 50));
    };
    FollowEditInRiffData(resources, 48000, cut);

    const auto getNumbers = [&](std::size_t inChunk, std::int64_t inStart, std::int64_t inEnd) {
        // Offsets count from the chunk's header, so its size is at 4. A number outside the chunk
        // makes value() throw, which fails the test.
        const ChunkReader chunk(**std::next(resources.begin(), std::ptrdiff_t(inChunk)), std::endian::little);
        std::vector<std::uint32_t> numbers;
        for (std::int64_t i = inStart; i < inEnd; i += 4) numbers.push_back(chunk.GetNumber(i, 4).value());
        return numbers;
    };
    // The loop from 10 to 19 is gone and the others start 50 earlier. The size is now 36 + 2 × 24
    // + 2 = 86, the count of loops 2, and the sample period 1,000,000,000 / 48,000 = 20,833
    // nanoseconds.
    EXPECT_EQ(getNumbers(0, 4, 92), (std::vector<std::uint32_t>{86, 0,  0,   20833, 60, 0, 0, 0,   2,    2, 1,
                                                                0,  50, 149, 0,     7,  3, 0, 950, 1949, 0, 9}));
    EXPECT_EQ(GetBytes(*resources.front()).substr(92), "ab");
    // The pairs start at 8 + 684 = 692. The timer that was cut loses its name and gets 0xFFFFFFFF
    // as its position, while the pairs after it keep their places.
    EXPECT_EQ(getNumbers(1, 692, 724), (std::vector<std::uint32_t>{1, 50, 0, 0xFFFFFFFF, 3, 0xFFFFFFFF, 0, 0}));
    // The ten bytes from 8 + 346 + 2 + 64 = 420 on are overwritten, and their neighbours on both
    // sides are not.
    EXPECT_EQ(GetBytes(**std::next(resources.begin(), 2)).substr(418),
              std::string("\0\0\xFF\x7F\xFF\x7F\xFF\x7F\xFF\x7F\xFF\x7F!!", 14));
    EXPECT_EQ(GetBytes(**std::next(resources.begin(), 3)).substr(8), "<a/><b/>");
    // The same object, not just equal bytes: a chunk without places isn't rebuilt.
    EXPECT_EQ(resources.back(), before.back());
    // The list is taken by value because the call changes it. Nothing is expected of the result
    // except that the call returns.
    Damage(before, type, [&](MetadataResourceList inDamaged) { FollowEditInRiffData(inDamaged, 48000, cut); });
}

TEST(AiffMarkers, ComeBackAsPointsAndLeaveOtherChunksAlone) {
    const auto type = MetadataResource::GetGenericAiffMetadataResourceID();
    // The explicit length keeps the zero bytes, at which a plain literal would end.
    const MetadataResourcePtr other = MakeResource(type, std::string("NAME\0\0\0\0", 8));
    MetadataResourceList resources = {other};
    std::vector<Marker::Ptr> markers = MakeMarkers();
    // Each letter takes two bytes in UTF-8, and one byte holds the length of a name, so at most
    // 255 fit. That makes 127 letters in 254 bytes; a cut at 255 would split a letter.
    markers.push_back(new Marker(std::u16string(200, u'ü'), kMarkerType_Cue, 7, 0, u"odd"));
    InsertMarkersIntoAiffData(resources, markers);
    for (int save = 0; save < 3; ++save) {
        ASSERT_EQ(resources.size(), 3u);
        EXPECT_EQ(resources.front(), other);
        ExtractMarkersFromAiffData(resources, markers);
        ASSERT_EQ(markers.size(), 4u);
        EXPECT_EQ(markers[3]->GetName(), std::u16string(127, u'ü'));  // as much as the format holds
        EXPECT_EQ(markers[3]->GetDescription(false), u"odd");
        // The long name has been checked by itself and would only clutter the text compared next.
        // It goes back in before the save.
        markers.pop_back();
        EXPECT_EQ(Show(markers), "five5 1 1000 0 0;  1 2000 0 0; ü 1 4000 0 10; ");
        markers.push_back(new Marker(std::u16string(127, u'ü'), kMarkerType_Cue, 7, 0, u"odd"));
        InsertMarkersIntoAiffData(resources, markers);
    }
    Damage(resources, type, [&](const MetadataResourceList& inDamaged) {
        ExtractMarkersFromAiffData(inDamaged, markers);
        EXPECT_LE(markers.size(), 4u);
    });
    // Without descriptions the comments are empty, and the next save must find them again.
    const std::vector<Marker::Ptr> plain = {new Marker(u"abc", kMarkerType_Cue, 44100, 0, u"")};
    for (int save = 0; save < 3; ++save) InsertMarkersIntoAiffData(resources, plain);
    EXPECT_EQ(resources.size(), 3u);
}

TEST(AiffMarkers, AnEmptyChunkHidesNoOther) {
    const auto type = MetadataResource::GetGenericAiffMetadataResourceID();
    MetadataResourceList resources;
    std::vector<Marker::Ptr> markers = {new Marker(u"abc", kMarkerType_Cue, 44100, 0, u"said")};
    InsertMarkersIntoAiffData(resources, markers);
    // A chunk with a size of 2, high byte first, and a count of zero. It comes after the filled
    // one of its kind, so a reader that let the last one win would find nothing.
    for (const char* code : {"MARK", "COMT"})
        resources.push_back(MakeResource(type, code + std::string("\0\0\0\x02\0\0", 6)));
    ExtractMarkersFromAiffData(resources, markers);
    EXPECT_EQ(Show(markers), "abc 1 44100 0 4; ");
    InsertMarkersIntoAiffData(resources, markers);
    // The save replaces all chunks of both kinds, the empty ones included, with one of each.
    EXPECT_EQ(resources.size(), 2u);
}

TEST(MarkerChunks, TextsInAnOldCodePageKeepTheirLetters) {
    const auto riff = MetadataResource::GetGenericWaveMetadataResourceID();
    const auto aiff = MetadataResource::GetGenericAiffMetadataResourceID();
    // The number sign holds the place of one byte that is swapped in below. One byte for one
    // leaves the chunk sizes right.
    std::vector<Marker::Ptr> markers = {new Marker(u"Caf#", kMarkerType_Cue, 1, 0, u"na#ve")};
    std::vector<PlayListItem::Ptr> items;
    MetadataResourceList riffChunks, aiffChunks;
    InsertMarkersIntoRiffData(riffChunks, markers, items);
    InsertMarkersIntoAiffData(aiffChunks, markers);
    const auto makeOld = [](MetadataResourceList& ioChunks, const vidavad::utility::Guid& inType) {
        for (MetadataResourcePtr& chunk : ioChunks) {
            std::string bytes = GetBytes(*chunk);
            // 0xE9 is é in Windows-1252 and Latin-1, but without continuation bytes after it it
            // isn't valid UTF-8, so the reader has to fall back.
            std::replace(bytes.begin(), bytes.end(), '#', '\xE9');
            chunk = MakeResource(inType, bytes);
        }
    };
    makeOld(riffChunks, riff);
    makeOld(aiffChunks, aiff);
    for (const bool isRiff : {true, false}) {
        markers.clear();
        isRiff ? ExtractMarkersFromRiffData(riffChunks, markers, items)
               : ExtractMarkersFromAiffData(aiffChunks, markers);
        ASSERT_EQ(markers.size(), 1u);
        EXPECT_EQ(markers[0]->GetName(), u"Café");
        EXPECT_EQ(markers[0]->GetDescription(false), u"naéve");
    }
}
