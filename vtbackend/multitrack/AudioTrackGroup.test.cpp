#include "vtbackend/multitrack/AudioTrackGroup.h"

#include "support/TestFilter.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <gmock/gmock.h>

#include <string>

using namespace vtb;
using namespace zodedezezuriz;
using testing::ElementsAre;

namespace {

class AudioTrackGroups : public testing::Test {
protected:
    template <class Insert>
    AudioTrack::Ptr Finish(const AudioTrack::Ptr& inTrack, Insert inInsert) {
        inTrack->SetID(mNextID++);
        inInsert(group->GetNumTracks());
        return inTrack;
    }
    AudioTrack::Ptr AddBus() {
        const BusTrack::Ptr bus(new BusTrack(format, u"Bus"));
        return Finish(bus, [&](int inIndex) { group->InsertBusTrack(bus, inIndex); });
    }
    AudioTrack::Ptr AddClipTrack() {
        const auto track = AudioClipTrack::Create(format, u"Clips");
        return Finish(track, [&](int inIndex) { group->InsertAudioClipTrack(track, inIndex); });
    }

    const AudioFormat format = AudioFormat::CreateDefaultAudioFormat(2, 48000);
    const AudioTrackGroup::Ptr group{new AudioTrackGroup(format)};

private:
    int mNextID = 100;
};

TEST_F(AudioTrackGroups, CountWhatIsShown) {
    // The metronome is hidden, and cannot be hidden by the user.
    const auto hidden = AddClipTrack(), shown = AddClipTrack();
    hidden->SetVisible(false, false);
    EXPECT_EQ(group->GetNumVisibleTracks(false), 2);
    EXPECT_EQ(group->GetNumVisibleTracks(true), 3);
    struct Case {
        int index;
        bool countHidden;
        int position;
    } const cases[] = {{1, false, 0}, {3, false, 1}, {3, true, 2}, {2, true, 1}};
    for (const Case& c : cases) {
        EXPECT_EQ(group->RealIndexToVisibleIndex(c.index, c.countHidden), c.position);
        EXPECT_EQ(group->VisibleIndexToRealIndex(c.position, c.countHidden), c.index);
    }
    EXPECT_EQ(group->RealIndexToVisibleIndex(2, false), 2) << "is not shown";
    EXPECT_EQ(group->VisibleIndexToRealIndex(7, false), 7) << "no track";
    EXPECT_EQ(group->GetAudioTrackAtVisibleIndex(1, false), shown);
}

TEST_F(AudioTrackGroups, TellWhetherARouteEndsInASideChain) {
    const test::TestFilter::Installation effect;
    const auto voice = AddClipTrack(), inner = AddBus(), plate = AddBus();
    plate->GetAudioFilterComponentRack()->SetSlotEffect(4, test::TestFilter::kID, true, nullptr);
    ASSERT_TRUE(group->AssignAudioSend(inner, 0, plate->GetID(), false, 4));
    ASSERT_TRUE(group->AssignAudioSend(voice, 2, inner->GetID(), false, 4)) << "an empty slot is no side chain";
    bool sideChain = false;
    EXPECT_TRUE(group->IsUpStream(inner, plate, &sideChain));
    EXPECT_TRUE(sideChain);
    EXPECT_TRUE(group->IsUpStream(voice, plate, &sideChain)) << "along sends";
    EXPECT_TRUE(sideChain);
    EXPECT_TRUE(group->IsUpStream(voice, inner, &sideChain));
    EXPECT_FALSE(sideChain);
    group->AssignAudioSend(voice, 2, 0, false, -1);
    group->AssignAudioOutput(voice, inner->GetID());
    EXPECT_TRUE(group->IsUpStream(voice, plate, &sideChain)) << "through an output";
    EXPECT_FALSE(sideChain);
    EXPECT_FALSE(group->IsUpStream(plate, voice, nullptr));
    EXPECT_FALSE(group->AssignAudioSend(voice, voice->GetMaxSends(), inner->GetID(), false, -1));
    EXPECT_FALSE(group->AssignAudioSend(group->GetMasterTrack(), 0, inner->GetID(), false, -1));

    // Another send that still feeds it gives it its name.
    const auto getName = [&] {
        return plate->GetAudioFilterComponentRack()->GetSlotEffect(4)->GetSideChainTargetBus().GetName();
    };
    voice->SetName(u"Voice");
    group->AssignAudioSend(voice, 1, plate->GetID(), false, 4);
    EXPECT_EQ(getName(), u"Voice - Slot 2");
    group->AssignAudioSend(voice, 1, 0, false, -1);
    EXPECT_EQ(getName(), u"Bus - Slot 1");

    // The sound of a side chain is no reason to hear its source.
    group->AssignAudioOutput(voice, 0);
    group->SetTrackSolo(plate, true, false, false);
    EXPECT_FALSE(inner->IsSolo());
}

/// A session is tidied up while somebody listens to a part of it.
TEST_F(AudioTrackGroups, AreHeardAloneAsTheUserHasChosen) {
    const auto drums = AddClipTrack(), guitar = AddClipTrack(), voice = AddClipTrack(), band = AddBus(),
               reverb = AddBus();
    constexpr int master = 1;
    group->GetMasterTrack()->SetID(master);
    group->AssignAudioOutput(group->GetMetronomeTrack(), master);
    const auto routeTo = [&](int inOutput, const std::vector<AudioTrack::Ptr>& inTracks) {
        for (const auto& track : inTracks) group->AssignAudioOutput(track, inOutput);
    };
    const auto solo = [&](const AudioTrack::Ptr& inTrack, bool inSolo) {
        group->SetTrackSolo(inTrack, inSolo, false, false);
    };
    const auto getHeard = [&] {
        std::string heard;
        if (!drums->IsMuting()) heard += 'd';
        if (!guitar->IsMuting()) heard += 'g';
        if (!voice->IsMuting()) heard += 'v';
        return heard;
    };
    routeTo(master, {drums, voice, band, reverb});
    routeTo(band->GetID(), {guitar});
    group->AssignAudioSend(voice, 0, reverb->GetID(), false, -1);

    solo(drums, true);
    routeTo(master, {guitar});
    EXPECT_EQ(getHeard(), "d") << "the master is soloed for the drums' sake only";
    solo(drums, false);
    EXPECT_EQ(getHeard(), "dgv");

    solo(band, true);
    EXPECT_EQ(getHeard(), "");
    routeTo(band->GetID(), {drums, guitar});
    EXPECT_EQ(getHeard(), "dg") << "who joins the band is heard with it";
    routeTo(master, {drums});
    EXPECT_EQ(getHeard(), "g") << "and that can be taken back";
    routeTo(band->GetID(), {drums});
    solo(guitar, false);
    EXPECT_EQ(getHeard(), "d") << "the rest of the band";
    solo(drums, false);
    EXPECT_EQ(getHeard(), "dgv");

    solo(voice, true);
    EXPECT_TRUE(reverb->IsSolo());
    group->RemoveTrack(voice->GetIndex());
    EXPECT_EQ(getHeard(), "dgv") << "its reverb silences nobody";
    EXPECT_EQ(group->GetNumSoloTracks(), 0);

    group->InsertAudioClipTrack(boost::dynamic_pointer_cast<AudioClipTrack>(voice), 0);
    EXPECT_EQ(getHeard(), "v") << "it comes back as it went";
    solo(voice, false);
    const auto loaded = AudioClipTrack::Create(format, u"Loaded");
    loaded->SetSolo(true);
    group->InsertAudioClipTrack(loaded, 0);
    EXPECT_EQ(getHeard(), "") << "a host has soloed it before it came";
    solo(loaded, false);

    solo(group->GetMasterTrack(), true);
    EXPECT_TRUE(band->IsSolo());
    solo(drums, false);
    EXPECT_EQ(getHeard(), "gv");
    solo(guitar, false);
    solo(voice, false);
    EXPECT_EQ(getHeard(), "dgv") << "no hidden metronome is left alone";

    // A host has linked two tracks.
    drums->GetSoloStateChangedSignal().connect([&](bool inSolo, AudioTrack*) { solo(guitar, inSolo); });
    solo(drums, true);
    EXPECT_EQ(getHeard(), "dg");
    solo(drums, false);
    EXPECT_EQ(getHeard(), "dgv");
}

/// Between the first bus and the last there are more ways than anybody could walk.
TEST_F(AudioTrackGroups, FindRoutesAmongBusesFullOfSends) {
    std::vector<AudioTrack::Ptr> buses;
    for (int i = 0; i < 30; ++i) buses.push_back(AddBus());
    for (std::size_t i = 0; i < buses.size(); ++i) {
        for (std::size_t send = 0; send < 16 && i + send + 1 < buses.size(); ++send) {
            group->AssignAudioSend(buses[i], static_cast<int>(send), buses[i + send + 1]->GetID(), false, -1);
        }
    }
    const auto apart = AddClipTrack();
    EXPECT_FALSE(group->IsUpStream(buses.front(), apart, nullptr));
    group->SetTrackSolo(buses[12], true, false, false);
    EXPECT_EQ(group->GetNumSoloTracks(), 30);
    EXPECT_TRUE(apart->IsMuting());
    group->SetTrackSolo(buses[12], false, false, false);
    EXPECT_EQ(group->GetNumSoloTracks(), 0) << "each bus releases the next";
    EXPECT_FALSE(apart->IsMuting());

    group->AssignAudioOutput(buses.back(), buses.front()->GetID());  // a loop that nobody asked about
    EXPECT_FALSE(group->IsUpStream(buses.front(), apart, nullptr));
    EXPECT_TRUE(group->IsUpStream(buses.back(), buses[20], nullptr));
}

}  // namespace
