/*
 * Tests marker containers, playlists and the CSV form of markers. The container is driven by
 * random edits, and by listeners that change it while it is still telling or visiting; the
 * playlists are followed through moves, copies and their own destruction. Fill makes one item for
 * each letter and Show turns the order back into letters, so an expected order is a plain string.
 * The CSV cases go through a real file once, and then through records made by hand.
 */
#include "support/TempFolder.h"
#include "vtbackend/Markers/MarkerCsv.h"
#include "vtbackend/Markers/PlayList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

using namespace vtb;

namespace {

Marker::Ptr MakeMarker(std::int64_t inStart, std::int64_t inLength = 0, MarkerType inType = kMarkerType_Cue) {
    return new Marker(u"", inType, inStart, inLength, u"");
}

// Casts each start to a character: markers at 65 and 66 show as "AB".
std::string Show(const PlayList& inList) {
    std::string text;
    for (auto item = inList.GetItemsBegin(); item != inList.GetItemsEnd(); ++item)
        text += static_cast<char>((*item)->GetMarker()->GetStart());
    return text;
}

/// A playlist of ranges that start at the letters' codes.
PlayList::ItemVector Fill(PlayList& ioList, const std::string& inLetters) {
    PlayList::ItemVector items;
    for (const char letter : inLetters) items.push_back(new PlayListItem(MakeMarker(letter, 1), 1));
    // -1 lies outside the list, which means the end. The returned items let a test name entries by
    // index, as items[0] for A.
    ioList.AddPlayListItems(items, -1);
    return items;
}

}  // namespace

TEST(MarkerContainer, KeepsItsOrderWhateverHappensToItsMarkers) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    std::vector<Marker::Ptr> held;
    // Snaps to the grid before the container hears of the change.
    const auto snap = boost::make_shared<Marker::ChangedCallback>([](const Marker::Ptr& inMarker, std::int64_t) {
        // Integer division cuts towards zero: 7 becomes 4, and -5 becomes -4.
        inMarker->SetStartAndLength(inMarker->GetStart() / 4 * 4, inMarker->GetLength(), false);
    });
    std::mt19937 random(1);
    const auto pick = [&] { return held[random() % held.size()]; };
    for (int step = 0; step < 3000; ++step) {
        const std::int64_t start = static_cast<std::int64_t>(random() % 40) - 5;
        // With nothing held a marker must be added, as pick would take a remainder by zero.
        switch (held.empty() ? 0 : random() % 5) {
            case 0:
                held.push_back(MakeMarker(start, static_cast<std::int64_t>(random() % 10)));
                if (random() % 4 == 0) held.back()->AddMarkerChangedCallback(snap);
                container->AddMarker(held.back());
                // The second call must change nothing, or the sizes compared below would differ.
                container->AddMarker(held.back());
                break;
            case 1: {
                const Marker::Ptr marker = pick();
                container->RemoveMarker(marker);
                std::erase(held, marker);
                break;
            }
            case 2:
                // The second marker isn't in the container and mustn't get in by being shifted.
                container->ShiftMarkersLeft({pick(), MakeMarker(0)}, 3);
                break;
            default:
                pick()->SetStartAndLength(start, 1, false);
        }
        const auto all = container->GetAllMarkers();
        ASSERT_EQ(all.size(), held.size());
        ASSERT_TRUE(std::is_sorted(all.begin(), all.end(), [](const Marker::Ptr& inLeft, const Marker::Ptr& inRight) {
            return inLeft->GetStart() < inRight->GetStart();
        }));
        ASSERT_TRUE(std::all_of(held.begin(), held.end(),
                                [&](const auto& inMarker) { return container->HasMarker(inMarker); }));
    }
}

TEST(MarkerContainer, ListenersAndVisitorsMayRemoveWhatTheyAreTold) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    for (int i = 0; i < 5; ++i) container->AddMarker(MakeMarker(i));
    container->ConnectMarkerChanged([&](const Marker::Ptr&) { container->Clear(); });
    (*container->MarkerBegin()).second->SetName(u"last words");
    EXPECT_TRUE(container->Empty());
    for (int i = 0; i < 5; ++i) container->AddMarker(MakeMarker(i));
    int visits = 0;
    // The visit to 0 removes 0 and 1, the one to 2 removes 2 and 3, and 4 is left for the third.
    // The next marker may thus be gone by the time a visit ends.
    container->Traverse(
        [&](const Marker::Ptr& inMarker, bool) {
            ++visits;
            container->RemoveMarker(inMarker);
            container->RemoveMarkers(container->FindMarkers(inMarker->GetStart() + 1));
        },
        false, false);
    EXPECT_EQ(visits, 3);
}

TEST(MarkerContainer, VisitsOneMarkerOfEachStart) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    for (const std::int64_t start : {-1, -1, 5, 5, 7}) container->AddMarker(MakeMarker(start));
    std::vector<std::int64_t> starts;
    container->Traverse([&](const Marker::Ptr& inMarker, bool) { starts.push_back(inMarker->GetStart()); }, true,
                        false);
    EXPECT_EQ(starts, (std::vector<std::int64_t>{-1, 5, 7}));
}

TEST(MarkerContainer, AMarkerCanBeRemovedWhileItMoves) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    const Marker::Ptr marker = MakeMarker(10);
    // Runs during the move from 10 to 20. The container must not put the marker back at its new
    // start afterwards.
    marker->AddMarkerChangedCallback(boost::make_shared<Marker::ChangedCallback>(
        [&](const Marker::Ptr& inMarker, std::int64_t) { container->RemoveMarker(inMarker); }));
    container->AddMarker(marker);
    marker->SetStartAndLength(20, 0, false);
    EXPECT_TRUE(container->Empty());
}

TEST(MarkerContainer, FindsTheNearestBoundary) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    // One range from 100 to 150 and two points. The end 150 is a boundary only for cases with
    // ends.
    container->AddMarkers({MakeMarker(100, 50), MakeMarker(300), MakeMarker(0)});
    const struct {
        bool isNext;
        std::int64_t time;
        bool withEnds;
        std::int64_t found;
    } cases[] = {{true, 120, true, 150},  {true, 120, false, 300}, {true, 300, false, -1}, {false, 320, true, 300},
                 {false, 200, true, 150}, {false, 50, false, 0},   {false, 50, true, -1},  {false, 1, false, -1}};
    for (const auto& test : cases) {
        Marker::Ptr marker;
        EXPECT_EQ(test.isNext ? container->FindTimeOfNextMarker(test.time, 1000, test.withEnds, marker)
                              : container->FindTimeOfPreviousMarker(test.time, test.withEnds, marker),
                  test.found)
            << test.time;
        EXPECT_EQ(marker != nullptr, test.found >= 0);
    }
    // The range's end is exclusive: 149 is its last sample, so a search from 150 misses it.
    EXPECT_EQ(container->FindMarkersThatOverlapRange(149, 200).size(), 1u);
    EXPECT_EQ(container->FindMarkersThatOverlapRange(150, 200).size(), 0u);
}

TEST(Marker, OfADiscsTrackLiesOnItsFrames) {
    // A disc has 75 frames a second, which is 588 samples each at 44100. 294 is half of that and
    // goes up, 293 goes down, and -400 ends at 0 and not at -588. At 32000 a frame has 426.67
    // samples, so 640, one and a half frames, goes to two, rounded to 853. A rate of 0 changes
    // nothing.
    const struct {
        double rate;
        std::int64_t position, snapped;
    } cases[] = {{44100, 293, 0},   {44100, 294, 588}, {44100, 882, 1176}, {44100, -400, 0},
                 {32000, 427, 427}, {32000, 640, 853}, {0, 5, 5}};
    for (const auto& test : cases) {
        std::int64_t position = test.position;
        EXPECT_EQ(QuantizeToCompactDiscFrames(test.rate, position), test.position != test.snapped);
        EXPECT_EQ(position, test.snapped);
    }
}

TEST(PlayList, ItemsMoveAndFindTheirPlaces) {
    PlayList list;
    const auto items = Fill(list, "ABCD");
    EXPECT_TRUE(list.MoveItemsUp({items[1], items[2]}));
    EXPECT_EQ(Show(list), "BCAD");
    EXPECT_FALSE(list.CanMoveItemsUp({items[1], items[2]}));
    EXPECT_FALSE(list.MoveItemsUp({items[1]}));
    // D is at the end already and stays, while B passes C.
    EXPECT_TRUE(list.MoveItemsDown({items[1], items[3]}));
    EXPECT_EQ(Show(list), "CBAD");
    // The key 9 is beyond the end, so A isn't inserted again. D stands in the list twice from here
    // on.
    list.InsertIndexedPlayListItems({{0, items[3]}, {9, items[0]}});
    EXPECT_EQ(Show(list), "DCBAD");
    // Takes out the first D, C and A, which leaves B and the last D. A goes to 0; D with its
    // negative key and C with its key beyond the end are appended in the order of the keys.
    list.ReorderIndexedPlayListItems({{-1, items[3]}, {0, items[0]}, {7, items[2]}});
    EXPECT_EQ(Show(list), "ABDDC") << "only one of two entries was to move";
    list.ReorderIndexedPlayListItems({{3, items[3]}, {0, items[2]}});
    EXPECT_EQ(Show(list), "CABDD") << "one of them stood at its new place";
    list.SetContents(list);
    EXPECT_EQ(Show(list), "CABDD");
}

TEST(PlayList, FollowsItsMarkersAlsoAfterAMoveAndInACopy) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    const Marker::Ptr marker = MakeMarker(0, 1000), other = MakeMarker(5, 500);
    container->AddMarkers({marker, other, MakeMarker(7)});
    auto first = std::make_unique<PlayList>();
    // The marker at 7 has no length and gets no item, so the list has one item for marker and one
    // for other.
    first->Initialize(PlayList::CreatePlayListItemsFromMarkers(container->GetAllMarkers()), container);
    // The connections to the container were made by the first list. They must reach the new one,
    // also when the first is gone.
    PlayList list(std::move(*first));
    first.reset();
    int changes = 0;
    list.ConnectPlayListItemChanged([&](const PlayListItem::Ptr&) { ++changes; });
    marker->SetName(u"new");
    list.FindPlayListItemAtLocation(0)->SetNumLoops(3);
    // One for the marker's name, one for the item's loops. The duration below is 3 times 1000 plus
    // 500.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(list.GetTotalPlaylistDuration(), 3500);

    const PlayListItem::Ptr item = list.FindPlayListItemAtLocation(0);
    item->SetContents(PlayListItem(other, 3));  // two items for one marker, none for the other
    changes = 0;
    marker->SetName(u"newer");
    EXPECT_EQ(changes, 0);
    other->SetName(u"newer");
    EXPECT_EQ(changes, 2);
    item->SetContents(PlayListItem(marker, 3));

    const auto [containerCopy, listCopy] = CloneMarkerContainerAndPlayList(*container, list);
    // Each list follows its own container, so clearing the original leaves the copy's 3500 samples
    // alone.
    container->Clear();
    EXPECT_TRUE(list.IsEmpty());
    EXPECT_EQ(listCopy->GetTotalPlaylistDuration(), 3500);
    containerCopy->Clear();
    EXPECT_TRUE(listCopy->IsEmpty());
}

TEST(PlayList, ThatPlaysForEverIsAsLongAsCanBeTold) {
    PlayList list;
    // 8,294,400,000 samples, more than a 32-bit int holds, hence the wide factor. Times the most
    // loops this passes the range of int64, and the sum must stop at its maximum.
    constexpr std::int64_t kDay = 24 * 3600 * std::int64_t{96000};
    list.AddPlayListItem(new PlayListItem(MakeMarker(0, kDay), PlayListItem::GetMaxNumLoops()), -1);
    EXPECT_EQ(list.GetTotalPlaylistDuration(), std::numeric_limits<std::int64_t>::max());
}

TEST(PlayList, MayBeClosedByWhoHearsOfAChange) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    const Marker::Ptr marker = MakeMarker(0, 1000);
    container->AddMarker(marker);
    PlayList::Ptr list = new PlayList;
    list->Initialize({new PlayListItem(marker, 1), new PlayListItem(marker, 2)}, container);
    int changes = 0;
    list->ConnectPlayListItemChanged([&](const PlayListItem::Ptr&) {
        ++changes;
        // Drops the only reference, so the list is destroyed while it is telling of its first
        // item. The second must not be told.
        list = nullptr;
    });
    marker->SetName(u"last words");
    EXPECT_EQ(changes, 1);
}

TEST(PlayList, LetsGoOfAnItemThatIsRefusedAtOnce) {
    const PlayList::Ptr list = new PlayList;
    list->ConnectPlayListItemsAdded([&](const PlayList::ItemVector& inItems) { list->RemovePlayListItems(inItems); });
    list->ConnectPlayListItemChanged([](const PlayListItem::Ptr&) { ADD_FAILURE() << "of an item that isn't there"; });
    // The vector keeps the items alive after the list has dropped them, so SetNumLoops would still
    // reach a connection left behind.
    for (const PlayListItem::Ptr& item : Fill(*list, "AB")) item->SetNumLoops(2);
    EXPECT_TRUE(list->IsEmpty());
}

TEST(MarkerCsv, MarkersComeBackFromAFileInEveryTimeFormat) {
    using namespace vtcore::utility;
    const test::TempFolder folder;
    const vidavad::filesupport::File file(folder / "markers.csv");
    const std::int64_t positions[] = {0, 1, 47999, 48000, 123456789, -48001};
    const struct {
        TimecodeFormat format;
        std::int32_t frameRate;
    } formats[] = {{kTimecode_Decimal, 0},   {kTimecode_Samples, 0}, {kTimecode_Frames, 25},   {kTimecode_2997, 30},
                   {kTimecode_2997Drop, 30}, {kTimecode_5994, 60},   {kTimecode_5994Drop, 60}, {kTimecode_23976, 24}};
    for (const auto& format : formats) {
        std::vector<Marker::Ptr> markers;
        for (const std::int64_t position : positions)
            markers.push_back(new Marker(u"a\tb \"ü\"", kMarkerType_Track, position, 1000, u"line\r\nbreak"));
        csv::Document document;
        BuildCSVDocumentFromMarkers(document, markers, format.format, 48000, format.frameRate);
        ASSERT_TRUE(csv::WriteDocumentToFile(file, document));
        csv::Document read;
        ASSERT_TRUE(csv::ParseDocumentFromFile(file, read));
        // Record 2 is the second marker, at position 1, as record 0 is the header. The 11
        // characters are those of a time like "00:00:00:00", without a fraction.
        EXPECT_TRUE(!format.frameRate || read[2][1].size() == 11u) << "no time that others read: " << read[2][1];
        ASSERT_TRUE(BuildMarkersFromCSVDocument(markers, read, 48000)) << format.format;
        for (std::size_t i = 0; i < markers.size(); ++i) {
            EXPECT_EQ(markers[i]->GetStart(), positions[i]) << format.format;
            EXPECT_EQ(markers[i]->GetLength(), 1000) << format.format;
            EXPECT_EQ(markers[i]->GetName(), u"a\tb \"ü\"");
            EXPECT_EQ(markers[i]->GetDescription(false), u"linebreak");
            EXPECT_EQ(markers[i]->GetMarkerType(), kMarkerType_Track);
        }
    }
}

TEST(MarkerCsv, OtherFilesAreReadAsFarAsTheyMakeSense) {
    const auto read = [](std::vector<csv::Record> inRecords, std::vector<Marker::Ptr>& ioMarkers) {
        inRecords.insert(inRecords.begin(), {"whatever"});
        return BuildMarkersFromCSVDocument(ioMarkers, inRecords, 48000);
    };
    std::vector<Marker::Ptr> markers;
    // The first record has too few fields and is left out. "cue" isn't "Cue" and gives an unknown
    // type, and "?" gives -1 without refusing the record.
    EXPECT_TRUE(read(
        {{"short", "1"}, {"a", "44100", "22050", "44100 Hz", "cue", ""}, {"b", "?", "0", "1 Hz", "Cue", ""}}, markers));
    ASSERT_EQ(markers.size(), 2u);
    EXPECT_EQ(markers[0]->GetStart(), 48000);
    EXPECT_EQ(markers[0]->GetLength(), 24000);
    EXPECT_EQ(markers[0]->GetMarkerType(), kMarkerType_Unknown);
    EXPECT_EQ(markers[1]->GetStart(), -1);
    // Somebody has moved the start in a table, and not the exact one.
    EXPECT_TRUE(
        read({{"a", "00:00:02:00", "00:00:00:01", "25 fps", "Cue", "", "00:00:01:00.5", "00:00:00:01.5"}}, markers));
    // 2 seconds, from the changed plain start. The length still fits its exact time: 1.5 frames at
    // 25 fps are 0.06 seconds, or 2880 samples.
    EXPECT_EQ(markers[0]->GetStart(), 96000);
    EXPECT_EQ(markers[0]->GetLength(), 2880);
    // Each makes the document fail: wrong case, rates below 1, no number, too large, negative, and
    // the word written for an unknown format. The good first record doesn't help, and the marker
    // from the call before remains.
    for (const char* format : {"DECIMAL", "0 fps", "0.5 fps", " fps", "1e300 Hz", "-1 Hz", "unknown"}) {
        EXPECT_FALSE(read({{"a", "0", "0", "decimal", "Cue", ""}, {"b", "0", "0", format, "Cue", ""}}, markers))
            << format;
        EXPECT_EQ(markers.size(), 1u);
    }
}
