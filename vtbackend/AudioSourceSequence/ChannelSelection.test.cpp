/*
 * Checks how audio taken from channels moves in time, is copied and gets other channel indices or
 * labels. MakeEntry builds silent entries whose start times serve as their names, and Starts lists
 * them by index for comparison. The tables of cases begin with a fresh copy of the same original,
 * so no case sees the result of another.
 */
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"

#include "support/Documents.h"
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include <gmock/gmock.h>

using namespace vtb;
using namespace zodedezezuriz;
using testing::ElementsAre;
using testing::Pair;

namespace {

AudioSourceChannelSelectionInfo MakeEntry(std::int64_t inStart, std::int64_t inLength, AudioChannelLabel inLabel) {
    AudioSourceChannelSelectionInfo entry;
    entry.startTime = inStart;
    entry.length = inLength;
    entry.channelLabel = inLabel;
    entry.blocks.reset(new AudioSourceBlockMap);
    (*entry.blocks)[inStart] = AudioSourceBlock::Create(inStart, inStart + inLength, 0,
                                                        CreateSilentAudioSource(kAudioSampleType_Float32, 1, 0));
    return entry;
}

/// Key and start time of every entry: tests tell entries apart by their starts.
std::vector<std::pair<std::uint64_t, std::int64_t>> Starts(const AudioSelection& inSelection) {
    std::vector<std::pair<std::uint64_t, std::int64_t>> starts;
    for (const auto& [index, entry] : inSelection) starts.emplace_back(index, entry.startTime);
    return starts;
}

AudioSourceChannelGroup MakeGroup(const std::vector<std::pair<std::uint64_t, AudioChannelLabel>>& inChannels) {
    AudioSourceChannelGroup group;
    for (const auto& [index, label] : inChannels) group[index] = AudioSourceChannel::Create(index, label, 48000);
    return group;
}

constexpr auto kLeft = kAudioChannelLabel_Left, kRight = kAudioChannelLabel_Right, kCenter = kAudioChannelLabel_Center;

}  // namespace

TEST(ChannelSelection, MovesAsAWhole) {
    EXPECT_EQ(GetSelectionLength({}), 0);
    AudioSelection selection{{0, MakeEntry(200, 500, kLeft)}, {1, MakeEntry(250, 500, kRight)}}, copy;
    // From the earliest start to the latest end: 750 - 200.
    EXPECT_EQ(GetSelectionLength(selection), 550);

    CopySelection(selection, copy);
    const AudioSelection sharing = selection;  // a clipboard that is pasted again and again
    // Both entries shift by 1000 - 200 = 800, so the block at 250 goes to 1050 and the channels
    // stay 50 apart. The keys of the block maps keep the old positions: where a block is now has
    // to be read from the block.
    SetStartOffsetOfSelection(selection, 1000);
    EXPECT_EQ(sharing.at(0).blocks->at(200)->GetStartTime(), 200);
    EXPECT_THAT(Starts(selection), ElementsAre(Pair(0, 1000), Pair(1, 1000)));
    EXPECT_EQ(selection[1].blocks->begin()->first, 250);
    EXPECT_EQ(selection[1].blocks->begin()->second->GetStartTime(), 1050);
    EXPECT_EQ(copy[1].blocks->begin()->second->GetStartTime(), 250);
    // MakeEntry sets no peaks, yet the copy has an empty set of them. ASSERT, since the next line
    // dereferences the pointer.
    ASSERT_TRUE(copy[1].peakData);
    EXPECT_TRUE(copy[1].peakData->empty());

    test::DocumentStore store;  // what a document gives moves like all others
    ASSERT_TRUE(test::MakeDocument({test::Samples(1000)})->CopyAllBlocksInTimeRange(selection, 200, 700));
    // The second move has to count from where the first one ended: by 800, then by -100.
    for (const std::int64_t start : {1000, 900}) SetStartOffsetOfSelection(selection, start);
    EXPECT_EQ(selection[0].blocks->at(200)->GetStartTime(), 900);
}

TEST(ChannelSelection, FollowsALayout) {
    const AudioSelection original{
        {0, MakeEntry(1, 9, kLeft)}, {1, MakeEntry(2, 9, kRight)}, {4, MakeEntry(3, 9, kRight)}};
    struct Case {
        AudioChannelLayout layout;
        std::vector<std::pair<std::uint64_t, std::int64_t>> result;
    };
    // The results are those of filling the places from the front. In the first case Right takes
    // entry 3, Left takes 1, and Center gets the remaining 2. In the second, the two Centers use
    // up 1 and 2, so Left gets 3. Two labels for three entries change nothing.
    for (const Case& c :
         {Case{{kRight, kLeft, kCenter}, {{0, 3}, {1, 1}, {2, 2}}},
          Case{{kCenter, kCenter, kLeft}, {{0, 1}, {1, 2}, {2, 3}}}, Case{{kRight, kLeft}, {{0, 1}, {1, 2}, {4, 3}}}}) {
        AudioSelection selection = original;
        ReorderSelectionToNewLayout(selection, c.layout);
        EXPECT_EQ(Starts(selection), c.result);
    }
    AudioSelection selection = original;
    AudioChannelLayout layout;
    // Labels go by the order of the indices 0, 1 and 4; the third entry gets none and stays Right.
    ApplyChannelLayoutToSelection(selection, {kCenter, kLeft});
    GetSelectionChannelLayout(selection, layout);
    EXPECT_EQ(layout, (AudioChannelLayout{kCenter, kLeft, kRight}));
}

TEST(ChannelSelection, GoesToTheChannelsOfAGroup) {
    const AudioSelection original{{0, MakeEntry(1, 9, kLeft)}, {1, MakeEntry(2, 9, kRight)}};
    struct Case {
        std::vector<std::pair<std::uint64_t, AudioChannelLabel>> group;
        bool byLabel;
        std::vector<std::pair<std::uint64_t, std::int64_t>> result;
    };
    // Old and new indices may overlap, as in the third case, where the two entries swap. When the
    // group lacks a label, as Left in the fourth, or has too few channels, both stay where they
    // were.
    for (const Case& c :
         {Case{{{4, kCenter}, {5, kLeft}}, false, {{4, 1}, {5, 2}}},
          Case{{{4, kRight}, {5, kLeft}}, true, {{4, 2}, {5, 1}}},
          Case{{{0, kRight}, {1, kLeft}}, true, {{0, 2}, {1, 1}}},
          Case{{{0, kRight}, {1, kCenter}}, true, {{0, 1}, {1, 2}}}, Case{{{1, kLeft}}, true, {{0, 1}, {1, 2}}},
          Case{{{1, kLeft}}, false, {{0, 1}, {1, 2}}}, Case{{}, false, {{0, 1}, {1, 2}}}}) {
        AudioSelection selection = original;
        const AudioSourceChannelGroup group = MakeGroup(c.group);
        MapSelectionToChannelGroup(group, selection, c.byLabel);
        EXPECT_EQ(Starts(selection), c.result);
    }
    const auto group = MakeGroup({{3, kRight}, {7, kLeft}});
    AudioSelection selection{{0, MakeEntry(1, 9, kLeft)}, {1, MakeEntry(2, 9, kLeft)}};
    // Both entries are Left, but the one that lands on channel 3 takes that channel's label.
    MapSelectionToChannelGroup(group, selection, false);
    EXPECT_EQ(selection[3].channelLabel, kRight);
    EXPECT_THAT(AudioSourceChannelGroupToChannelIndexVector(group), ElementsAre(3, 7));
    EXPECT_EQ(GetChannelLayoutFromChannelGroup(group), (AudioChannelLayout{kRight, kLeft}));
}
