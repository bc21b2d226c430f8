#include "vtbackend/multitrack/MultitrackSequence.h"

#include "support/Documents.h"
#include "support/TestFilter.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoPrefetchController.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include <gmock/gmock.h>

#include <limits>
#include <stdexcept>

using namespace vtb;
using namespace zodedezezuriz;
using testing::ElementsAre;

namespace {

MultitrackSequence::Ptr MakeDocument(std::uint32_t inSampleRate = 48000) {
    return MultitrackSequence::Create(u"Song", CreateStereoChannelLayout(), inSampleRate);
}

AudioClipTrack::Ptr AddClipTrack(MultitrackSequence& ioDocument) {
    const auto track = AudioClipTrack::Create(ioDocument.GetAudioFormat(), u"Clips");
    ioDocument.AppendAudioClipTrack(track);
    return track;
}

AudioClip::Ptr MakeClip(std::int64_t inStart, std::int64_t inEnd) {
    const AudioClip::Ptr clip(new AudioClip);
    clip->SetStartTime(inStart);
    clip->SetEndTime(inEnd);
    return clip;
}

VideoClip::Ptr MakeVideoClip(std::int64_t inStart, std::int64_t inEnd) {
    return VideoClip::CreateClip(inStart, inEnd, 0, VideoFormat(), 25, nullptr);
}

TEST(MultitrackDocument, LosesNoClipWhateverItsListenersThrow) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document), other = AddClipTrack(*document);
    const auto fail = [](const auto&...) { throw std::runtime_error("a listener of the host"); };
    int batches = 0;
    document->ConnectClipsMoved(fail);
    document->ConnectClipsMoved([&](const auto&) { ++batches; });
    std::vector<AudioClip::Ptr> clips;
    MultitrackSequence::ClipMoves moves, trims;
    for (const std::int64_t start : {0, 1000}) {
        const AudioClip::Ptr clip = clips.emplace_back(MakeClip(start, start + 1000));
        clip->GetClipPositionChangedSignal().connect(fail);
        clip->GetClipStartTimeChangedSignal().connect(fail);
        clip->GetClipTrimmedSignal().connect(fail);
        document->AddAudioClip(clip, track);
        moves.emplace_back(new ClipMove(clip, track));
        moves.back()->destTrack = other;
        moves.back()->destStart += 500;
    }
    document->MoveClips(moves);
    for (const AudioClip::Ptr& clip : clips) {
        trims.emplace_back(new ClipMove(clip, other));
        trims.back()->destStart += 100;
        trims.back()->destInPoint += 100;
        trims.back()->destEnd -= 200;
    }
    document->TrimClips(trims);
    EXPECT_EQ(batches, 2);
    for (const AudioClip::Ptr& clip : clips) {
        EXPECT_EQ(document->TrackForClip(clip), other);
        EXPECT_EQ(clip->GetDuration(), 700);
        EXPECT_EQ(clip->GetContentInPoint(), 100);
    }
}

TEST(MultitrackDocument, StaysAheadOfItsContent) {
    struct Case {
        std::uint32_t rate;
        std::int64_t content, duration;
    } const cases[] = {{48000, 1440000, 1440000},
                       {44100, 1323001, 1455301},
                       {48000, 10000000, 10569121},
                       {44100, 1500000, 1650000},
                       {48000, std::numeric_limits<std::int64_t>::max() - 9, std::numeric_limits<std::int64_t>::max()}};
    for (const Case& c : cases) {
        const auto document = MakeDocument(c.rate);
        const auto track = AddClipTrack(*document);
        const auto clip = MakeClip(0, c.content);
        document->AddAudioClip(clip, track);
        EXPECT_EQ(document->GetDuration(), c.duration);
        clip->TrimEnd(-100);  // in its own editor
        EXPECT_EQ(document->GetContentDuration(), c.content - 100);
        EXPECT_EQ(document->GetDuration(), c.duration) << "never shrinks by itself";
        track->SetMute(true);
        EXPECT_EQ(document->GetValidContentDuration(), 0);
    }
}

TEST(MultitrackDocument, HasEachClipOnOneTrackOnly) {
    const auto document = MakeDocument(48000);
    const auto first = AddClipTrack(*document), second = AddClipTrack(*document), third = AddClipTrack(*document);
    const auto clip = MakeClip(0, 100);
    document->AddAudioClip(clip, first);
    const auto makeMove = [&](const AudioClipTrack::Ptr& inDestination) {
        const ClipMove::Ptr move(new ClipMove(clip, first));
        move->destTrack = inDestination;
        return move;
    };
    document->MoveClips({makeMove(second), makeMove(third)});  // it has left the first track by the second move
    EXPECT_EQ(document->TrackForClip(clip), second);
    EXPECT_TRUE(first->Empty() && third->Empty());
    document->TrimClips({makeMove(first)});
    EXPECT_TRUE(first->Empty());
}

/// Whatever becomes of a clip, its fades are there again with its length.
TEST(MultitrackDocument, TrimsAClipToWhereItIsToEndAndKeepsItsFadesAtTheEdges) {
    using Places = std::array<std::int64_t, 6>;  // of the clip, its fade-in and its fade-out
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    const AudioClip::Ptr clip = MakeClip(1000, 2000);
    clip->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(2, 48000));
    document->AddAudioClip(clip, track);
    clip->SetFadeInParams({.end = 100, .fadeIn = true});
    clip->SetFadeOutParams({.start = 700, .end = 1000});
    const auto trim = [&](std::int64_t inStart, std::int64_t inEnd) {
        const ClipMove::Ptr move(new ClipMove(clip, track));
        move->destStart = inStart;
        move->destEnd = inEnd;
        return move;
    };
    const auto getPlaces = [&] {
        const FadeParameters in = clip->GetFadeInParams(), out = clip->GetFadeOutParams();
        return Places{clip->GetStartTime(), clip->GetEndTime(), in.start, in.end, out.start, out.end};
    };
    const Places whole = getPlaces();
    const std::pair<ClipMove::Ptr, Places> trims[] = {
        {trim(1000, 1900), {1000, 1900, 0, 100, 600, 900}},   {trim(1200, 2000), {1200, 2000, 0, 100, 500, 800}},
        {trim(500, 2500), {500, 2500, 0, 100, 1700, 2000}},   {trim(1000, 1200), {1000, 1200, 0, 50, 50, 200}},
        {trim(3000, 2000), {3000, 3000, 0, 0, 0, 0}},         {trim(1000, 500), {1000, 1000, 0, 0, 0, 0}},
        {trim(3000, 5000), {3000, 5000, 0, 100, 1700, 2000}},
    };
    for (const auto& [move, expected] : trims) {
        document->TrimClips({move});
        EXPECT_EQ(getPlaces(), expected);
        document->TrimClips({trim(1000, 2000)});
        EXPECT_EQ(getPlaces(), whole);
    }

    // Other fades than before.
    const ClipMove::Ptr move = trim(1000, 1500);
    move->destFadeIn.end = 200;
    move->destFadeOut = {};
    document->TrimClips({move});
    EXPECT_EQ(getPlaces(), (Places{1000, 1500, 0, 200, 500, 500}));
}

TEST(MultitrackDocument, SlipsAClipWhicheverTrackItIsOn) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    const auto clip = MakeClip(0, 100);
    document->AddAudioClip(clip, track);
    const ClipMove::Ptr move(new ClipMove(clip));
    move->destInPoint = 7;
    Track::Ptr told;
    document->ConnectClipsMoved([&](const auto& inMoves) { told = inMoves.front()->sourceTrack; });
    document->SlipClips({move});
    EXPECT_EQ(clip->GetContentInPoint(), 7);
    EXPECT_EQ(told, track);
}

TEST(MultitrackDocument, CountsVideoInItsOwnUnits) {
    struct Case {
        std::int64_t timeScale, end, content;
    } const cases[] = {{48000, 777, 777}, {90000, 90001, 48000}, {0, 500, 0}, {-5, 500, 0}};
    for (const Case& c : cases) {
        const auto document = MakeDocument();
        const auto track = VideoClipTrack::Create(VideoFormat(), c.timeScale, u"Film");
        document->InsertVideoClipTrack(track, 0);
        document->AddVideoClip(MakeVideoClip(0, c.end), track);
        EXPECT_EQ(document->GetContentDuration(), c.content) << c.timeScale;
        EXPECT_EQ(document->GetValidContentDuration(), c.content);
    }
}

TEST(MultitrackDocument, UpdatesItsLengthOnceAfterManyEdits) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    int updates = 0;
    document->ConnectContentDurationChanged([&](std::int64_t, std::int64_t) { ++updates; });
    document->SuspendUpdateDurationCalls(true);
    for (int i = 0; i < 3; ++i) document->AddAudioClip(MakeClip(0, 100 * i), track);
    EXPECT_EQ(updates, 0);
    document->SuspendUpdateDurationCalls(false);
    EXPECT_EQ(updates, 1);
    EXPECT_EQ(document->GetContentDuration(), 200);
}

/// Players follow its length, and would end too early.
TEST(MultitrackDocument, TellsWhatHasGrownSilentlyWithTheNextEdit) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    using Change = std::pair<std::int64_t, std::int64_t>;
    std::vector<Change> content, whole;
    document->ConnectContentDurationChanged([&](auto inOld, auto inNew) { content.emplace_back(inOld, inNew); });
    document->ConnectDurationChanged([&](auto inOld, auto inNew) { whole.emplace_back(inOld, inNew); });
    const std::int64_t before = document->GetDuration();
    document->AddAudioSourceSequenceClip(
        AudioSourceSequenceClip::CreateOffline(0, 2 * before, 0, document->GetAudioFormat()), track, false, true);
    EXPECT_TRUE(content.empty() && whole.empty());
    document->AddAudioClip(MakeClip(0, 10), track);
    EXPECT_EQ(content, std::vector{Change(0, 2 * before)});
    EXPECT_EQ(whole, std::vector{Change(before, document->GetDuration())});
}

TEST(MultitrackDocument, GivesEachTrackAnIdOfItsOwn) {
    const auto document = MakeDocument();
    const std::int32_t stored[] = {10005, 10005, 10001, 10000};
    for (const std::int32_t id : stored) {
        const BusTrack::Ptr bus(new BusTrack(document->GetAudioFormat(), u"Bus"));
        bus->SetID(id);
        document->InsertBusTrack(bus, document->GetAudioTrackGroup()->GetNumTracks(), true);
    }
    document->FixDuplicateTrackIDs();
    std::vector<std::int32_t> ids;
    for (const auto& track : document->GetTracks(false, true, false, false, false)) ids.push_back(track->GetID());
    EXPECT_THAT(ids, ElementsAre(10005, 10002, 10001, 10003));
    document->SetNextAudioTrackID(39999);
    EXPECT_EQ(document->GetNextAudioTrackIDAndIncrement(), 39999);
    EXPECT_EQ(document->GetNextAudioTrackID(), 40001) << "the metronome has the one between";
}

TEST(MultitrackDocument, SendsATrackToOnePlaceOnly) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    document->AssignAudioOutputPort(track, 3, true);
    EXPECT_EQ(track->GetOutputTrackID(), 0);
    const auto duplicate = boost::dynamic_pointer_cast<AudioClipTrack>(track->Clone());
    duplicate->SetID(-1);
    document->InsertAudioClipTrack(duplicate, 0, true);
    EXPECT_EQ(duplicate->GetOutputPortID(), -1);
    EXPECT_EQ(duplicate->GetOutputTrackID(), 10000);
    document->AssignAudioOutput(track, 0, true, false);
    EXPECT_EQ(track->GetOutputPortID(), 3);
}

/// It plays meanwhile.
TEST(MultitrackDocument, SilencesNobodyWhileASoloedBusIsDeleted) {
    const auto document = MakeDocument();
    const auto group = document->GetAudioTrackGroup();
    const auto drums = AddClipTrack(*document), guitar = AddClipTrack(*document);
    const BusTrack::Ptr band(new BusTrack(document->GetAudioFormat(), u"Band"));
    document->InsertBusTrack(band, 0, true);
    for (const auto& track : {drums, guitar}) document->AssignAudioOutput(track, band->GetID(), true, true);
    group->SetTrackSolo(band, true, false, false);
    const boost::signals2::scoped_connection connection = document->ConnectAudioOutputAssigned(
        [&](const auto&, std::int32_t) { EXPECT_FALSE(drums->IsMuting() || guitar->IsMuting()); });
    document->RemoveAudioTrack(band->GetIndex());
    EXPECT_EQ(group->GetNumSoloTracks(), 0);
    document->InsertBusTrack(band, 0, true);
    EXPECT_TRUE(band->IsSolo()) << "it comes back as it went";
}

TEST(MultitrackDocument, EndsSendsIntoEffectsThatAreGone) {
    const test::TestFilter::Installation effect;
    const auto document = MakeDocument();
    const auto voice = AddClipTrack(*document), target = AddClipTrack(*document);
    const auto rack = target->GetAudioFilterComponentRack();
    for (const std::uint32_t slot : {0u, 1u}) rack->SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
    for (const int slot : {0, 1}) document->AssignAudioSend(voice, slot, target->GetID(), slot);
    const auto kept = rack->GetSlotVtComp(1);
    EXPECT_EQ(document->GetSendForSideChainComponent(kept), voice->GetAudioSendComponent(1));
    rack->RemoveSlotEffect(0, nullptr, false);
    document->RemoveNonExistingSideChainComponentsFromSends();
    EXPECT_EQ(voice->GetSendDestTrackID(0), 0);
    EXPECT_EQ(voice->GetSendDestTrackID(1), target->GetID());
    document->RemoveSideChainComponentFromSend(kept);
    EXPECT_EQ(voice->GetSendDestTrackID(1), 0);
}

TEST(MultitrackDocument, TellsWhichClipIsRecorded) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    const auto clip = MakeClip(0, 100);
    document->AddAudioClip(clip, track);
    std::vector<Clip::Ptr> extended;
    document->ConnectRecordedClipExtended([&](const Clip::Ptr& inClip) { extended.push_back(inClip); });
    clip->TrimEnd(10);
    EXPECT_TRUE(extended.empty());
    clip->ArmForRecord(true);
    clip->TrimEnd(10);
    EXPECT_THAT(extended, ElementsAre(clip));
}

TEST(MultitrackDocument, FollowsClipsThatComeWithTheirTrack) {
    const auto document = MakeDocument();
    const auto track = AudioClipTrack::Create(document->GetAudioFormat(), u"Copy");
    const auto clip = MakeClip(0, 100);
    track->AddClip(clip);
    document->AppendAudioClipTrack(track);
    int extensions = 0;
    document->ConnectRecordedClipExtended([&](const Clip::Ptr&) { ++extensions; });
    const auto expectEnd = [&](std::int64_t inEnd) {
        const std::uint64_t revision = document->GetClipPlacesRevision();
        clip->SetEndTime(inEnd);
        EXPECT_EQ(document->GetContentDuration(), inEnd);
        EXPECT_NE(document->GetClipPlacesRevision(), revision);
    };
    expectEnd(200);
    clip->ArmForRecord(true);
    clip->TrimEnd(10);
    EXPECT_EQ(extensions, 1);

    // An undo brings the track back.
    document->RemoveAudioClipTrack(track->GetIndex());
    document->AppendAudioClipTrack(track);
    expectEnd(300);
    document->RemoveAudioClip(clip, track);
    EXPECT_EQ(document->GetContentDuration(), 0);
}

TEST(MultitrackDocument, AnnouncesAVideoTrackWithItsClips) {
    const auto document = MakeDocument();
    const auto track = VideoClipTrack::Create(VideoFormat(), 25, u"Film");
    EXPECT_EQ(track->GetHeight(), 70);
    const auto late = MakeVideoClip(500, 600), early = MakeVideoClip(100, 200);
    for (const auto& clip : {late, early}) track->AddClip(clip);
    EXPECT_EQ(track->GetPrefetchController()->GetStartTime(), 100);
    std::vector<std::string> heard;
    document->ConnectVideoClipTrackAdded([&](auto) { heard.push_back("track"); });
    document->ConnectClipAdded([&](auto) { heard.push_back("clip"); });
    document->ConnectCreateVideoPlaybackStream([&](auto, auto) { heard.push_back("stream"); });
    document->ConnectVideoClipAdded(
        [&](auto inClip, auto) { heard.push_back(std::to_string(inClip->GetStartTime())); });
    ASSERT_TRUE(document->InsertVideoClipTrack(track, 0));
    EXPECT_THAT(heard, ElementsAre("track", "clip", "stream", "100", "clip", "stream", "500"));
    document->RemoveVideoClip(early, track);
    EXPECT_EQ(track->GetPrefetchController()->GetStartTime(), 500);
    EXPECT_TRUE(document->RemoveVideoClipTrack(0));
    EXPECT_EQ(document->GetVideoTrackGroup()->GetNumTracks(), 0);
}

class MonitoringPlayer : public zedevirav::Player {
public:
    bool IsInputMonitoring() const override { return true; }
    bool IsPlaying() const override { return isPlaying; }
    bool isPlaying = false;
};

TEST(MultitrackDocument, ShowsNoInputWhileATrackMonitorsOnlyWhenRecording) {
    const auto document = MakeDocument();
    const auto track = AddClipTrack(*document);
    const auto player = std::make_shared<MonitoringPlayer>();
    zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(player);
    float values[2] = {7, 7};
    EXPECT_FALSE(document->GetTrackMeterValues(track->GetID(), 0, values, 2));
    EXPECT_THAT(values, ElementsAre(0, 0));
    values[0] = 7;
    track->SetInputMonitoringMode(kInputMonitoringMode_Meters);
    document->GetTrackMeterValues(track->GetID(), 0, values, 2);
    EXPECT_EQ(values[0], 7) << "the meter's business, and it is not running";
    zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
}

}  // namespace
