// Sessions that are copied, and that a host has stored and loads again.
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "support/Documents.h"
#include "support/TestFilter.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"

#include <gmock/gmock.h>

#include <limits>
#include <memory>
#include <set>
#include <sstream>
#include <thread>

using namespace vtb;
using namespace zodedezezuriz;
using testing::ElementsAre;
using vidavad::utility::UTF16to8;

namespace {

constexpr int kRate = 48000;

/// What a user sees and hears of a track, in one line.
std::string Describe(const AudioTrackGroup& inGroup, const AudioTrack& inTrack) {
    std::ostringstream text;
    text << inTrack.GetID() << ' ' << UTF16to8(inTrack.GetName()) << " at " << inTrack.GetIndex() << " -> "
         << inTrack.GetOutputTrackID() << " port " << inTrack.GetOutputPortID() << " gain " << inTrack.GetFaderGain();
    if (inTrack.IsSolo()) text << " solo";
    if (inTrack.IsMuting()) text << " muting";
    if (inTrack.IsMute()) text << " mute";
    for (std::int32_t i = 0; i < inTrack.GetMaxSends(); ++i) {
        if (inTrack.GetSendDestTrackID(i) == 0) continue;
        const auto send = inTrack.GetAudioSendComponent(i);
        text << ", send " << i << " -> " << inTrack.GetSendDestTrackID(i) << " gain "
             << send->GetParam(AudioSendComponent::kLevel) << " as " << send->GetOutputFormat().GetChannelCount();
        const auto effect = boost::dynamic_pointer_cast<AudioFilterComponent>(send->GetSideChainComponent());
        if (!effect) continue;
        std::uint32_t slot = 0;
        const auto holder = inGroup.GetAudioTrackForRackComponent(effect, &slot);
        text << (holder ? " side chain " + std::to_string(slot) + " of " + std::to_string(holder->GetID())
                        : " into another session");
    }
    if (const auto* const clips = dynamic_cast<const AudioClipTrack*>(&inTrack)) {
        for (auto entry = clips->ClipBegin(); entry != clips->ClipEnd(); ++entry) {
            const auto& clip = dynamic_cast<const AudioClip&>(*entry->second);
            text << ", [" << clip.GetStartTime() << ' ' << clip.GetEndTime() << ") from " << clip.GetContentInPoint()
                 << " z " << clip.GetZOrder() << " fade " << clip.GetFadeInParams().end;
            if (clip.IsMutedByTrack()) text << " silent";
        }
    }
    return text.str();
}

std::vector<std::string> Describe(const MultitrackSequence& inDocument) {
    std::vector<std::string> lines{std::to_string(inDocument.GetDuration()) + ' ' +
                                   std::to_string(inDocument.GetContentDuration())};
    const auto group = inDocument.GetAudioTrackGroup();
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i) {
        lines.push_back(Describe(*group, *group->GetAudioTrackAtIndex(i)));
    }
    return lines;
}

/// What effects take in there is the application's choice, and stands in no preset.
void OpenSideChains(const AudioTrack& inTrack) {
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot) {
        const auto effect = inTrack.GetAudioFilterComponentRack()->GetSlotEffect(slot);
        if (!effect) continue;
        effect->SetSideChainTargetBus({CreateMonoChannelLayout(), lumaudiofilterhost::AudioFilter::kBusType_SideChain});
    }
}

/// Voice feeds the bus Plate and sends into the side chain of its second effect; so does Drums, which feeds the master.
class SessionCopies : public testing::Test {
protected:
    SessionCopies() {
        voice = AddClipTrack(u"Voice");
        drums = AddClipTrack(u"Drums");
        empty = AddClipTrack(u"Empty");
        plate = new BusTrack(document->GetAudioFormat(), u"Plate");
        document->InsertBusTrack(plate, 1, true);
        for (const std::uint32_t slot : {0u, 2u}) {
            plate->GetAudioFilterComponentRack()->SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
        }
        OpenSideChains(*plate);
        document->AssignAudioOutput(voice, plate->GetID(), true, true);
        document->AssignAudioOutput(empty, plate->GetID(), true, true);
        document->AssignAudioSend(voice, 3, plate->GetID(), 2);
        document->AssignAudioSend(drums, 0, plate->GetID(), 2);
        document->AssignAudioSend(drums, 1, plate->GetID(), -1);
        voice->GetAudioSendComponent(3)->SetParam(AudioSendComponent::kLevel, 0.25f);
        drums->SetFaderGain(0.5f);
        firstVoice = AddClip(voice, 0, 1);
        secondVoice = AddClip(voice, 2 * kRate, 2);
        beat = AddClip(drums, 50 * kRate, 0);
        FadeParameters fade = secondVoice->GetFadeInParams();
        fade.end = 100;
        secondVoice->SetFadeInParams(fade);
    }

    AudioClipTrack::Ptr AddClipTrack(const vidavad::UTF16String& inName) {
        const auto track = AudioClipTrack::Create(document->GetAudioFormat(), inName);
        document->AppendAudioClipTrack(track);
        return track;
    }
    AudioSourceSequenceClip::Ptr AddClip(const AudioClipTrack::Ptr& inTrack, std::int64_t inStart, int inZOrder) {
        const auto clip =
            AudioSourceSequenceClip::CreateClip(inStart, inStart + kRate, 5, audio->GetAudioFormat(), audio);
        clip->SetZOrder(inZOrder);
        document->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }

    test::DocumentStore store;
    const test::TestFilter::Installation effect;
    const AudioSourceSequence::Ptr audio = test::MakeDocument({test::MakeNoise(2 * kRate)});
    const MultitrackSequence::Ptr document = MultitrackSequence::Create(u"Song", CreateStereoChannelLayout(), kRate);
    AudioClipTrack::Ptr voice, drums, empty;
    BusTrack::Ptr plate;
    AudioSourceSequenceClip::Ptr firstVoice, secondVoice, beat;
};

TEST_F(SessionCopies, AreTheSameSessionWithoutSharingAnything) {
    document->MoveAudioTrack(document->GetAudioTrackGroup()->GetMasterTrack(), 0);
    const auto group = document->GetAudioTrackGroup();
    for (const bool solo : {false, true}) {
        group->SetTrackSolo(drums, solo, false, false);
        const auto copy = document->Clone(false);
        EXPECT_EQ(Describe(*copy), Describe(*document));
        EXPECT_EQ(Describe(*copy->Clone(false)), Describe(*document));
        EXPECT_NE(copy->GetID(), document->GetID());
        EXPECT_EQ(copy->GetNextAudioTrackID(), 10001);
        EXPECT_NE(copy->GetTrackFromID(voice->GetID()), voice);
    }
}

/// What a host writes down of a track.
struct StoredTrack {
    enum Kind { kClips, kBus, kMaster, kMetronome } kind;
    vidavad::UTF16String name;
    std::int32_t id, output, port;
    float gain;
    bool isSolo, isMute;
    std::shared_ptr<vidavad::proplist::PropList> effects = std::make_shared<vidavad::proplist::PropList>();
    struct Send {
        std::int32_t index, destination, sideChainSlot;
        float level;
    };
    std::vector<Send> sends{};
    struct Clip {
        std::int64_t start, end, inPoint;
        int zOrder;
        FadeParameters fadeIn;
    };
    std::vector<Clip> clips{};
};

std::vector<StoredTrack> Store(const MultitrackSequence& inDocument) {
    const auto group = inDocument.GetAudioTrackGroup();
    std::vector<StoredTrack> stored;
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i) {
        const auto track = group->GetAudioTrackAtIndex(i);
        const auto* const clips = dynamic_cast<const AudioClipTrack*>(track.get());
        const auto kind = clips                                 ? StoredTrack::kClips
                          : track == group->GetMasterTrack()    ? StoredTrack::kMaster
                          : track == group->GetMetronomeTrack() ? StoredTrack::kMetronome
                                                                : StoredTrack::kBus;
        StoredTrack& entry = stored.emplace_back(StoredTrack{kind, track->GetName(), track->GetID(),
                                                             track->GetOutputTrackID(), track->GetOutputPortID(),
                                                             track->GetFaderGain(), track->IsSolo(), track->IsMute()});
        lumaudiofilterhost::PresetData effects(*entry.effects);
        track->GetAudioFilterComponentRack()->SaveSettings(effects);
        for (std::int32_t send = 0; send < track->GetMaxSends(); ++send) {
            if (track->GetSendDestTrackID(send) == 0) continue;
            const auto component = track->GetAudioSendComponent(send);
            std::uint32_t slot = 0;
            group->GetAudioTrackForRackComponent(
                boost::dynamic_pointer_cast<AudioFilterComponent>(component->GetSideChainComponent()), &slot);
            entry.sends.push_back({send, track->GetSendDestTrackID(send), static_cast<std::int32_t>(slot),
                                   component->GetParam(AudioSendComponent::kLevel)});
        }
        if (!clips) continue;
        for (auto clip = clips->ClipBegin(); clip != clips->ClipEnd(); ++clip) {
            const auto& audio = dynamic_cast<const AudioClip&>(*clip->second);
            entry.clips.push_back({audio.GetStartTime(), audio.GetEndTime(), audio.GetContentInPoint(),
                                   audio.GetZOrder(), audio.GetFadeInParams()});
        }
    }
    return stored;
}

MultitrackSequence::Ptr Load(const std::vector<StoredTrack>& inTracks, const AudioSourceSequence::Ptr& inAudio) {
    const auto document = MultitrackSequence::Create(u"Song", CreateStereoChannelLayout(), kRate);
    const auto group = document->GetAudioTrackGroup();
    for (std::size_t i = 0; i < inTracks.size(); ++i) {
        const StoredTrack& stored = inTracks[i];
        AudioTrack::Ptr track = stored.kind == StoredTrack::kMaster ? AudioTrack::Ptr(group->GetMasterTrack())
                                                                    : AudioTrack::Ptr(group->GetMetronomeTrack());
        if (stored.kind == StoredTrack::kClips) {
            const auto clipTrack = AudioClipTrack::Create(document->GetAudioFormat(), stored.name);
            track = clipTrack;
            track->SetID(stored.id);
            document->InsertAudioClipTrack(clipTrack, static_cast<std::int32_t>(i), false);
            for (const auto& c : stored.clips) {
                const auto clip =
                    AudioSourceSequenceClip::CreateClip(c.start, c.end, c.inPoint, inAudio->GetAudioFormat(), inAudio);
                clip->SetZOrder(c.zOrder);
                clip->SetFadeInParams(c.fadeIn);
                document->AddAudioSourceSequenceClip(clip, clipTrack, true, true);
            }
        } else if (stored.kind == StoredTrack::kBus) {
            const BusTrack::Ptr bus(new BusTrack(document->GetAudioFormat(), stored.name));
            track = bus;
            track->SetID(stored.id);
            document->InsertBusTrack(bus, static_cast<std::int32_t>(i), false);
        }
        track->SetFaderGain(stored.gain);
        track->SetMute(stored.isMute);
        track->GetAudioFilterComponentRack()->LoadSettings(lumaudiofilterhost::PresetData(*stored.effects));
        OpenSideChains(*track);
    }
    // Now that every track is there, their routes lead somewhere.
    for (const StoredTrack& stored : inTracks) {
        const auto track = group->GetAudioTrackFromID(stored.id);
        document->AssignAudioOutputPort(track, stored.port, false);
        document->AssignAudioOutput(track, stored.output, false, false);
        for (const auto& send : stored.sends) {
            document->AssignAudioSend(track, send.index, send.destination, send.sideChainSlot);
            track->GetAudioSendComponent(send.index)->SetParam(AudioSendComponent::kLevel, send.level);
        }
    }
    for (const StoredTrack& stored : inTracks) group->GetAudioTrackFromID(stored.id)->SetSolo(stored.isSolo);
    group->UpdateForSoloStates();
    return document;
}

TEST_F(SessionCopies, GiveTheSameSessionAfterStoringAndLoading) {
    document->GetAudioTrackGroup()->SetTrackSolo(voice, true, false, false);
    const auto loaded = Load(Store(*document), audio);
    loaded->SetDuration(document->GetDuration(), false);
    EXPECT_EQ(Describe(*loaded), Describe(*document));
    loaded->SetNextAudioTrackID(10001);
    loaded->AppendAudioClipTrack(AudioClipTrack::Create(document->GetAudioFormat(), u"New"));
    loaded->FixDuplicateTrackIDs();
    EXPECT_EQ(loaded->GetTrackFromID(voice->GetID())->GetName(), u"Voice") << "no other track got its id";
}

/// Ids with port and output of all tracks.
std::vector<std::string> DescribeRoutes(const MultitrackSequence& inDocument) {
    std::vector<std::string> lines;
    const auto group = inDocument.GetAudioTrackGroup();
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i) {
        const auto track = group->GetAudioTrackAtIndex(i);
        EXPECT_EQ(track->GetIndex(), i);
        std::ostringstream text;
        text << UTF16to8(track->GetName()) << ' ' << track->GetOutputPortID();
        if (const auto output = group->GetAudioTrackFromID(track->GetOutputTrackID())) {
            text << ' ' << UTF16to8(output->GetName());
        }
        lines.push_back(text.str());
    }
    return lines;
}

// The user chooses a wider one, or the effect was missing when the session was opened.
TEST_F(SessionCopies, SendWhatTheSideChainTakesByNow) {
    const auto filter = plate->GetAudioFilterComponentRack()->GetSlotEffect(2);
    int assigned = 0;
    document->ConnectAudioSendAssigned([&](const auto&, std::int32_t, const auto&) { ++assigned; });
    for (const std::uint64_t channels : {2, 6, 0, 2, 1, 0, 6, 1}) {
        const AudioChannelLayout layout =
            channels == 0 ? AudioChannelLayout()
                          : AudioFormat::CreateDefaultAudioFormat(channels, kRate).GetChannelLayout();
        assigned = 0;
        filter->SetSideChainTargetBus({layout, lumaudiofilterhost::AudioFilter::kBusType_SideChain});
        EXPECT_EQ(assigned, 2) << "players hear of both";
        const auto copy = document->Clone(false)->GetAudioTrackGroup()->GetAudioTrackFromID(voice->GetID());
        for (const auto& track : {AudioTrack::Ptr(voice), copy}) {
            const auto send = track->GetAudioSendComponent(3);
            EXPECT_EQ(send->GetOutputFormat().GetChannelCount(), channels);
            EXPECT_TRUE(send->GetSideChainComponent());
            const AudioOutputComponent &output = *send->GetOutputComponent(),
                                       &original = *voice->GetAudioSendComponent(3)->GetOutputComponent();
            EXPECT_EQ(typeid(output), typeid(original)) << channels;
        }
    }
}

TEST_F(SessionCopies, PlayOnlyWhatIsMixedDown) {
    document->AssignAudioOutputPort(document->GetAudioTrackGroup()->GetMasterTrack(), 2, false);
    const auto bus = document->CloneForBusMixdown(plate);
    EXPECT_THAT(DescribeRoutes(*bus),
                ElementsAre("Metronome -1 Master", "Master -1", "Plate 1", "Voice -1 Plate", "Drums -1 Master"));
    const auto voiceInCopy = bus->GetAudioTrackGroup()->GetAudioTrackFromID(voice->GetID());
    EXPECT_EQ(Describe(*bus->GetAudioTrackGroup(), *voiceInCopy).find("another session"), std::string::npos);
    EXPECT_TRUE(voiceInCopy->GetAudioSendComponent(3)->GetSideChainComponent());

    EXPECT_THAT(DescribeRoutes(*document->CloneForClipTrackMixdown(voice)),
                ElementsAre("Metronome -1 Master", "Master -1", "Voice 1"));

    const auto surround =
        AudioClipTrack::Create(AudioFormat::CreateAudioFormat(CreateBroadcast51ChannelLayout(), kRate), u"Room");
    document->AppendAudioClipTrack(surround);
    const auto room = document->CloneForClipTrackMixdown(surround);
    EXPECT_EQ(room->GetChannelCount(), 6u);
    EXPECT_EQ(room->GetAudioTrackGroup()->GetMasterTrack()->GetAudioFormat().GetChannelCount(), 6u);
    const BusTrack::Ptr wide(new BusTrack(surround->GetAudioFormat(), u"Wide"));
    document->InsertBusTrack(wide, 0, true);
    EXPECT_EQ(document->CloneForBusMixdown(wide)->GetChannelCount(), 6u);
}

/// What silences a track of a reduced copy is in that copy, and is no metronome.
TEST_F(SessionCopies, AreNotSilencedByWhatIsSoloedElsewhere) {
    const auto group = document->GetAudioTrackGroup();
    for (const AudioTrack::Ptr& soloed :
         {AudioTrack::Ptr(group->GetMasterTrack()), AudioTrack::Ptr(group->GetMetronomeTrack())}) {
        SCOPED_TRACE(UTF16to8(soloed->GetName()));
        group->SetTrackSolo(soloed, true, true, false);
        for (const auto& copy : {document->CloneForClipsMerge({firstVoice}), document->CloneForClipTrackMixdown(voice),
                                 document->CloneForBusMixdown(plate), document->CloneForClipsMixdown({firstVoice})})
            for (const auto& track : copy->GetTracks(true, true, false, false, false))
                EXPECT_FALSE(dynamic_cast<const AudioTrack&>(*track).IsMuting());
        group->SetTrackSolo(soloed, false, false, false);
    }
}

TEST_F(SessionCopies, HaveNoCrossfadeWithAClipThatHasJustEnded) {
    firstVoice->SetFadeOutParams({.start = kRate - 100, .end = kRate});
    firstVoice->SetTailCrossfadeClip(secondVoice);
    firstVoice->SetStackFadeOutParams(secondVoice, {.start = kRate - 100, .end = kRate});
    ASSERT_TRUE(document->RemoveAudioSourceSequenceClip(secondVoice, voice));
    secondVoice.reset();
    const auto copy = document->Clone(false);  // before the main loop turns
    const auto track = copy->GetAudioTrackGroup()->GetAudioTrackFromID(voice->GetID());
    const auto& clip = dynamic_cast<const AudioClip&>(*dynamic_cast<const AudioClipTrack&>(*track).ClipBegin()->second);
    EXPECT_EQ(clip.GetTailCrossfadeStart(), std::numeric_limits<std::int64_t>::max());
    std::vector<AudioClip::FadePtr> fades;
    clip.GetFadeComponents(fades, -1);
    EXPECT_EQ(fades.size(), 2u) << "its own";
}

TEST_F(SessionCopies, HoldOnlyTheClipsThatAreMixedDown) {
    document->GetAudioTrackGroup()->SetTrackSolo(drums, true, false, false);
    const auto copy = document->CloneForClipsMixdown({secondVoice});
    EXPECT_THAT(DescribeRoutes(*copy), ElementsAre("Metronome -1 Master", "Master 1", "Voice -1 Master"));
    const auto track = copy->GetAudioTrackGroup()->GetAudioTrackFromID(voice->GetID());
    EXPECT_TRUE(track->IsMuting()) << "silent, as it was beside the soloed track";
    const auto& container = dynamic_cast<const AudioClipTrack&>(*track);
    ASSERT_EQ(container.Count(), 1u);
    EXPECT_EQ(container.ClipBegin()->second->GetStartTime(), secondVoice->GetStartTime());
    EXPECT_NE(container.ClipBegin()->second, secondVoice);
    EXPECT_FALSE(secondVoice->IsSelected());
    EXPECT_EQ(voice->Count(), 2u);

    document->AssignAudioOutputPort(drums, 3, true);
    EXPECT_THAT(DescribeRoutes(*document->CloneForClipsMixdown({beat})),
                ElementsAre("Metronome -1 Master", "Master 1", "Drums 1"))
        << "heard where the mixdown listens";
}

TEST_F(SessionCopies, MergeTheClipsThemselvesOnTracksOfTheirOwn) {
    const auto third = AddClip(empty, 0, 0);
    const auto copy = document->CloneForClipsMerge({firstVoice, beat, third});
    EXPECT_THAT(DescribeRoutes(*copy),
                ElementsAre("Metronome -1 Master", "Master -1", "Voice 1", "Drums 1", "Empty 1"));
    EXPECT_EQ(copy->GetChannelCount(), 1u) << "the clips' format";
    std::set<std::int32_t> ids;
    for (const auto& track : copy->GetTracks(true, false, false, false, false)) {
        EXPECT_TRUE(ids.insert(track->GetID()).second);
        EXPECT_FALSE(document->GetTrackFromID(track->GetID()));
    }
    EXPECT_EQ(copy->GetNextAudioTrackID(), 10001);
    EXPECT_TRUE(copy->TrackForClip(firstVoice));
    EXPECT_FALSE(copy->TrackForClip(secondVoice));
    EXPECT_FALSE(beat->IsSelected());
    EXPECT_TRUE(beat->GetOutputComponent()) << "it still plays on its own track";
}

using SessionCopiesThreads = SessionCopies;

TEST_F(SessionCopiesThreads, EndOnAWorkerWhileTheirAudioIsEdited) {
    for (int i = 0; i < 20; ++i) {
        std::thread worker([copy = document->Clone(false)]() mutable { copy.reset(); });
        audio->RemoveAudio(0, 10, true);  // every clip hears of it, also those of the copy
        worker.join();
        store.Pump();
    }
    EXPECT_EQ(firstVoice->GetTrueAudioSourceSequence(), audio);
}

TEST_F(SessionCopies, HaveTheirOwnVideoTracks) {
    VideoFormat format;
    format.SetFrameRate(25, 1);
    const auto track = VideoClipTrack::Create(format, 90000, u"Film");
    document->InsertVideoClipTrack(track, 0);
    document->AddVideoClip(VideoClip::CreateClip(90000, 180000, 10, format, 90000, nullptr), track);
    const auto copy = document->Clone(false)->GetVideoTrackGroup()->GetVideoClipTrack(0);
    ASSERT_TRUE(copy);
    EXPECT_NE(copy, track);
    EXPECT_EQ(copy->GetPositionTimeScale(), 90000);
    ASSERT_EQ(copy->Count(), 1u);
    const auto clip = copy->ClipBegin()->second;
    EXPECT_EQ(clip->GetEndTime(), 180000);
    EXPECT_EQ(clip->GetContentInPoint(), 10);
    EXPECT_TRUE(clip->IsOffline());
}

}  // namespace
