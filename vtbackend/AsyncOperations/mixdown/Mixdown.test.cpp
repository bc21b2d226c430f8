#include "vtbackend/AsyncOperations/mixdown/BounceToTrackOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/mixdown/TrackMixdownOperation.h"

#include "support/ExpectSame.h"
#include "support/FullDisk.h"
#include "support/PlainMixer.h"
#include "support/RandomSession.h"
#include "support/RendererOnDevice.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <thread>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;
using test::RandomSession;
using vidavad::filesupport::File;

constexpr std::int64_t kLength = RandomSession::kLength;

Channels ReadFile(afs::VirtualAudioFile& ioFile) {
    const std::int64_t count = ioFile.GetSampleCount();
    Channels channels(ioFile.GetFormat().GetChannelCount(), test::Samples(static_cast<std::size_t>(count)));
    std::vector<float*> buffers;
    for (test::Samples& channel : channels) buffers.push_back(channel.data());
    ioFile.ReadChannels(0, count, buffers, 0, 0);
    return channels;
}

class Mixdown : public ::testing::Test {
protected:
    Channels Mix(std::int64_t inStart, std::int64_t inCount) {
        return test::PlainMixer(*mSession.document, inStart, inCount).Mix();
    }
    AsyncOperation::AsyncOperationStatus Run(AsyncOperation& ioOperation) {
        ioOperation.ProcessStart(false);
        mStore.Pump();
        return ioOperation.GetOperationStatus();
    }

    test::DocumentStore mStore;
    const test::TestFilter::Installation mInstallation{70};
    RandomSession mSession{7};
};

TEST_F(Mixdown, BecomesADocument) {
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 1000, 4000, false));
    ASSERT_EQ(Run(*mixdown), AsyncOperation::Completed);
    EXPECT_EQ(mixdown->GetProgress(), 100.0f);
    AudioSelection selection;
    mixdown->GetAudioData(selection);
    const auto document = AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
    ExpectSame(test::ReadAll(*document), Mix(1000, 4000), 1e-4f);
}

// Who has just written it doesn't think of the mode.
TEST_F(Mixdown, AFileHasTheAutomationAlsoOfTracksThatAreStillWritten) {
    const auto group = mSession.document->GetAudioTrackGroup();
    const auto mixDown = [&](AutomationMode inMode) {
        for (std::int32_t i = 0; i < group->GetNumTracks(); ++i)
            group->GetAudioTrackAtIndex(i)->SetAutomationMode(inMode);
        const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
            new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 0, kLength, false));
        EXPECT_EQ(Run(*mixdown), AsyncOperation::Completed);
        EXPECT_EQ(group->GetMasterTrack()->GetAutomationMode(), inMode);
        AudioSelection selection;
        mixdown->GetAudioData(selection);
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32));
    };
    const auto volume = group->GetMasterTrack()->GetFaderComp()->GetAudioParameterList()->GetKeyframeContainer(0);
    volume->InsertKeyframe(0, 0.3f, false, true);
    volume->InsertKeyframe(kLength, 0.6f, false, true);
    const Channels read = mixDown(kAutomationMode_Read);
    for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch})
        EXPECT_EQ(mixDown(mode), read) << mode;
}

// Who mixes a long session down goes on working.
TEST_F(Mixdown, HoldsTheDocumentsAsTheyWereWhenTheSessionWasCopied) {
    const Channels before = Mix(0, kLength);
    const auto group = mSession.document->GetAudioTrackGroup();
    const auto firstTrack = std::find_if(group->AudioClipTrackBegin(), group->AudioClipTrackEnd(),
                                         [](const auto& inTrack) { return !inTrack->Empty(); });
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 0, kLength, false));
    const boost::intrusive_ptr<TrackMixdownOperation> freeze(
        new TrackMixdownOperation(u"", u"", *firstTrack, File(mStore.Folder() / "frozen.wav"), false));
    const boost::intrusive_ptr<TrackMixdownOperation> frozenBefore(
        new TrackMixdownOperation(u"", u"", *firstTrack, File(mStore.Folder() / "before.wav"), false));
    ASSERT_EQ(Run(*frozenBefore), AsyncOperation::Completed);

    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, mSession.document->GetSampleRate());
    for (auto track = group->AudioClipTrackBegin(); track != group->AudioClipTrackEnd(); ++track) {
        ClipContainer::ClipVector clips;
        (*track)->GetClips(clips);
        for (const Clip::Ptr& clip : clips)
            if (const auto* const audio = dynamic_cast<AudioSourceSequenceClip*>(clip.get()))
                audio->GetTrueAudioSourceSequence()->SetNewFormat(format, {});
    }
    ASSERT_EQ(Run(*mixdown), AsyncOperation::Completed);
    AudioSelection selection;
    mixdown->GetAudioData(selection);
    ExpectSame(test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32)),
               before, 1e-4f);
    ASSERT_EQ(Run(*freeze), AsyncOperation::Completed);
    EXPECT_EQ(ReadFile(*freeze->GetRenderedFile()), ReadFile(*frozenBefore->GetRenderedFile()));
}

class Merge : public Mixdown {
protected:
    Merge() {
        const AudioClipTrack::Ptr track = AudioClipTrack::Create(session->GetAudioFormat(), u"");
        session->AppendAudioClipTrack(track);
        session->AddAudioSourceSequenceClip(clip, track, true, true);
        clip->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
        clip->GetAudioFilterComponentRack()->GetSlotVtComp(0)->SetParam(0, 0.5f);
        const auto volume = clip->GetVolumeComponent()->GetAudioParameterList()->GetKeyframeContainer(0);
        for (int i = 0; i <= 10; ++i) volume->InsertKeyframe(i * kLength / 10, i % 2 == 0 ? 0.2f : 0.8f, false, true);
    }
    boost::intrusive_ptr<MultitrackMixdownOperation> CreateOperation() {
        return new MultitrackMixdownOperation(u"", u"", session->CloneForClipsMerge({clip}), 0, kLength, false);
    }
    Channels Run(MultitrackMixdownOperation& ioOperation) {
        EXPECT_EQ(Mixdown::Run(ioOperation), AsyncOperation::Completed);
        AudioSelection selection;
        ioOperation.GetAudioData(selection);
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32));
    }

    const MultitrackSequence::Ptr session =
        MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const AudioSourceSequenceClip::DocumentPtr document =
        test::MakeDocument({test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)});
    const AudioSourceSequenceClip::Ptr clip =
        AudioSourceSequenceClip::CreateClip(0, kLength, 0, session->GetAudioFormat(), document);
};

TEST_F(Merge, SoundsTheSameWhileItsClipsPlayAndLeavesThemAlone) {
    const Channels atRest = Run(*CreateOperation());
    test::RendererOnDevice<MultitrackSequenceRenderer> playback(
        MultitrackSequenceRenderer::Create(session, nullptr, kRenderingContext_Playback));
    playback.Start(0, 1 << 30);
    const Channels expected = playback.Play(kLength);
    playback.Start(0, 1 << 30);
    Channels played = playback.Play(1024);
    const auto operation = CreateOperation();
    ExpectSame(Run(*operation), atRest);
    const Channels rest = playback.Play(kLength - 1024);
    for (std::size_t c = 0; c < 2; ++c) played[c].insert(played[c].end(), rest[c].begin(), rest[c].end());
    ExpectSame(played, expected, 1e-4f);
}

using MergeThreads = Merge;

TEST_F(MergeThreads, GoesOnWhileItsClipIsEdited) {
    const Channels atRest = Run(*CreateOperation());
    for (int i = 0; i < 20; ++i) {
        const auto operation = CreateOperation();
        std::atomic<bool> isDone{false};
        std::thread worker([&] {
            operation->ProcessStart(false);
            isDone = true;
        });
        for (int edit = 0; !isDone; ++edit) {
            clip->SetFadeInParams({.end = edit % 1000, .fadeIn = true});
            clip->GetAudioFilterComponentRack()->SetSlotPower(0, edit % 2 == 0);
            mStore.Pump();
        }
        worker.join();
        clip->SetFadeInParams({.fadeIn = true});
        clip->GetAudioFilterComponentRack()->SetSlotPower(0, true);
        AudioSelection selection;
        operation->GetAudioData(selection);
        ExpectSame(test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32)),
                   atRest);
    }
}

/// Put in by the host, which has told nobody how to make another one.
class OnlyOne : public test::TestFilter {
public:
    vidavad::UTF16String GetID() const override { return u"Test.OnlyOne"; }
    vidavad::UTF16String GetDisplayName() const override { return u"Only One"; }
};

TEST_F(Mixdown, FailsWithTheNameOfAnEffectThatWouldBeMissing) {
    const auto group = mSession.document->GetAudioTrackGroup();
    const AudioClipTrack::Ptr track = *std::find_if(group->AudioClipTrackBegin(), group->AudioClipTrackEnd(),
                                                    [](const auto& inTrack) { return !inTrack->Empty(); });
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(track->GetAudioFormat()));
    component->SetVtComponent(new OnlyOne);
    const auto rack = track->GetAudioFilterComponentRack();
    const std::uint32_t slot = rack->GetNextFreeSlot(0);
    rack->SetSlotInfo(slot, {component, true}, false, nullptr);
    rack->SetBypass(false);
    for (const bool isOn : {true, false}) {
        rack->SetSlotPower(slot, isOn);
        const boost::intrusive_ptr<AsyncOperation> operations[] = {
            new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 0, 100, false),
            new TrackMixdownOperation(u"", u"", track, File(mStore.Folder() / (isOn ? "on.wav" : "off.wav")), false)};
        for (const auto& operation : operations) {
            EXPECT_EQ(Run(*operation), isOn ? AsyncOperation::Failed : AsyncOperation::Completed);
            const auto text = operation->GetOperationError().GetErrorText();
            EXPECT_EQ(text.find(u"Only One") != text.npos, isOn);
        }
    }
}

// What is silent in the session, though nobody has muted it, is told.
TEST_F(Merge, AMixdownNamesTheClipThatIsMissingInIt) {
    using Status = AsyncOperation::AsyncOperationStatus;
    clip->SetName(u"Chorus");
    const auto convert = [&] {
        clip->GetTrueAudioSourceSequence()->SetNewFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100),
                                                         {});
    };
    const struct {
        const char* name;
        std::function<void()> change;
        Status status;
        bool isNamed;
    } kRows[] = {
        {"all there", [] {}, AsyncOperation::Completed, false},
        {"being worked on", [&] { clip->SetBusy(true); }, AsyncOperation::Failed, true},
        {"muted meanwhile", [&] { clip->SetMuted(true); }, AsyncOperation::Completed, false},
        {"done, and heard again", [&] { clip->SetBusy(false), clip->SetMuted(false); }, AsyncOperation::Completed,
         false},
        {"offline", [&] { clip->SetOffline(true, true); }, AsyncOperation::Completed, true},
        {"back", [&] { clip->SetTrueAudioSourceSequence(document), clip->SetOffline(false, true); },
         AsyncOperation::Completed, false},
        {"converted since it came into the session", convert, AsyncOperation::Failed, true},
    };
    for (const auto& row : kRows) {
        row.change();
        const boost::intrusive_ptr<AsyncOperation> operation(
            new MultitrackMixdownOperation(u"", u"", session->Clone(false), 0, 100, false));
        EXPECT_EQ(Mixdown::Run(*operation), row.status) << row.name;
        const AsyncOperationError error = operation->GetOperationError();
        const auto text = error.GetErrorText() + error.GetWarningText(0);
        EXPECT_EQ(text.find(u"Chorus") != text.npos, row.isNamed) << row.name;
    }
}

TEST_F(Mixdown, TheTailEndsWithASecondOfSilence) {
    const auto session = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const auto format = session->GetAudioFormat();
    const auto audio = test::MakeDocument({test::MakeNoise(600), test::MakeNoise(600)});
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(format, u"");
    for (const std::int64_t start : {0, 40000, 100000})
        track->AddClip(AudioSourceSequenceClip::CreateClip(start, start + 600, 0, format, audio));
    session->AppendAudioClipTrack(track);
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"", u"", session->Clone(false), 0, 500, true));
    ASSERT_EQ(Run(*mixdown), AsyncOperation::Completed);
    AudioSelection selection;
    mixdown->GetAudioData(selection);
    EXPECT_EQ(GetSelectionLength(selection), 41000);  // with the second clip, in blocks of the range's length
    ExpectSame(test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32)),
               test::PlainMixer(*session, 0, 41000).Mix(), 1e-4f);
}

// The tracks stay together, to the sample. Only what the effect itself leaves out, as it becomes quicker, is missing.
TEST_F(Mixdown, IsInTimeWhileAutomationChangesTheLatencyOfAnEffect) {
    constexpr std::int64_t kCount = 60000, kLongest = 3000, kQuickerFrom = 40000;
    const test::LookAhead::Installation installation;
    const auto session = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const auto format = session->GetAudioFormat();
    AudioSourceSequenceClip::Ptr clip;
    AudioClipTrack::Ptr track;
    for (const unsigned seed : {1u, 2u}) {
        const auto audio = test::MakeDocument({test::MakeNoise(kCount, seed), test::MakeNoise(kCount, seed + 2)});
        track = AudioClipTrack::Create(format, u"");
        session->AppendAudioClipTrack(track);
        clip = AudioSourceSequenceClip::CreateClip(0, kCount, 0, format, audio);
        session->AddAudioSourceSequenceClip(clip, track, true, true);
    }
    const auto mixDown = [&](std::int64_t inStart) {
        const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
            new MultitrackMixdownOperation(u"", u"", session->Clone(false), inStart, kCount - inStart, false));
        EXPECT_EQ(Run(*mixdown), AsyncOperation::Completed);
        AudioSelection selection;
        mixdown->GetAudioData(selection);
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32));
    };
    const auto master = session->GetAudioTrackGroup()->GetMasterTrack();
    for (const auto& rack : {track->GetAudioFilterComponentRack(), clip->GetAudioFilterComponentRack(),
                             master->GetAudioFilterComponentRack()}) {
        rack->SetSlotEffect(0, test::LookAhead::kID, true, nullptr);
        const auto lookAhead = rack->GetSlotVtComp(0)->GetAudioParameterList()->GetKeyframeContainer(1);
        lookAhead->InsertKeyframe(0, 0.0f, true, true);
        lookAhead->InsertKeyframe(10000, test::LookAhead::GetValueOf(1000), false, true);
        lookAhead->InsertKeyframe(20000, test::LookAhead::GetValueOf(kLongest), true, true);
        lookAhead->InsertKeyframe(kQuickerFrom, test::LookAhead::GetValueOf(700), true, true);
        for (const std::int64_t start : {0, 9000, 15000}) {
            Channels mix = mixDown(start), expected = test::PlainMixer(*session, start, kCount - start).Mix();
            for (Channels* channels : {&mix, &expected})
                for (test::Samples& samples : *channels)
                    std::fill_n(samples.begin() + kQuickerFrom - kLongest - start, kLongest, 0.0f);
            ExpectSame(mix, expected, 1e-4f);
        }
        rack->RemoveSlotEffect(0, nullptr, true);
    }
}

TEST_F(Mixdown, AnEmptyRangeAndACancelledOneAreNoErrors) {
    const boost::intrusive_ptr<MultitrackMixdownOperation> empty(
        new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 0, 0, true));
    EXPECT_EQ(Run(*empty), AsyncOperation::Completed);
    AudioSelection selection;
    empty->GetAudioData(selection);
    EXPECT_TRUE(selection.empty());

    const boost::intrusive_ptr<MultitrackMixdownOperation> cancelled(
        new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), 0, 20000, false));
    cancelled->ConnectToProgressChangedSignal([&](float, bool) { cancelled->Cancel(); });
    EXPECT_EQ(Run(*cancelled), AsyncOperation::Canceled);
    cancelled->GetAudioData(selection);
    EXPECT_EQ(GetSelectionLength(selection), 8192);
}

TEST_F(Mixdown, WhoKeepsOneThatIsOverKeepsNoAudioInUse) {
    for (const bool isCancelled : {false, true}) {
        std::vector<std::weak_ptr<int>> copies;
        const auto copy = [&] {
            const auto session = mSession.document->Clone(false);
            const auto life = std::make_shared<int>();
            session->ConnectAudioClipTrackAdded([life](auto&&...) {});
            copies.push_back(life);
            return session;
        };
        const boost::intrusive_ptr<AsyncOperation> operations[] = {
            new MultitrackMixdownOperation(u"", u"", copy(), 0, 100, false),
            new BounceToTrackOperation(u"", u"", copy(), 0, 100, zodedezezuriz::kAudioSampleType_Float32,
                                       File(std::u16string()), true, mSession.document->GetAudioFormat())};
        for (const auto& operation : operations) {
            if (isCancelled) operation->Cancel();
            EXPECT_EQ(Run(*operation), isCancelled ? AsyncOperation::Canceled : AsyncOperation::Completed);
        }
        for (const auto& life : copies) EXPECT_TRUE(life.expired());
    }
}

TEST_F(Mixdown, AFullDiskFailsTheOperationAndLetsGoOfTheEffects) {
    const auto copy = mSession.document->Clone(false);
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"", u"", copy, 0, 40'000'000, false));
    mStore.SetFree(0);
    EXPECT_EQ(Run(*mixdown), AsyncOperation::Failed);
    EXPECT_FALSE(copy->GetAudioTrackGroup()->GetMasterTrack()->GetFaderComp()->IsBusy());
}

TEST_F(Mixdown, ABounceFailsWhenTheDiskRefusesItsEnd) {
    for (const std::u16string& path : {std::u16string(), mStore.Folder() / "bounce.wav"}) {
        const boost::intrusive_ptr<BounceToTrackOperation> bounce(new BounceToTrackOperation(
            u"", u"", mSession.document->Clone(false), 500, 4500, zodedezezuriz::kAudioSampleType_Float32, File(path),
            true, mSession.document->GetAudioFormat()));
        const test::FullDisk disk(0);
        EXPECT_EQ(Run(*bounce), AsyncOperation::Failed);
    }
}

TEST_F(Mixdown, AClipThatCannotBeReadFailsTheOperation) {
    const auto audio = test::MakeDocument({test::MakeNoise(1000), test::MakeNoise(1000)});
    const auto lostSource = AudioSource::Create(test::MakeAudioFile({test::Samples(10)}), 0);
    audio->GetAudioSourceChannel(std::uint64_t{1})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(500, 900, 0, lostSource), true);
    const auto format = mSession.document->GetAudioFormat();
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(format, u"");
    track->AddClip(AudioSourceSequenceClip::CreateClip(5000, 6000, 0, format, audio));
    mSession.document->AppendAudioClipTrack(track);

    const auto mix = [&](std::int64_t inStart, std::int64_t inCount) {
        const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
            new MultitrackMixdownOperation(u"", u"", mSession.document->Clone(false), inStart, inCount, false));
        return Run(*mixdown);
    };
    EXPECT_EQ(mix(0, 5400), AsyncOperation::Completed);
    EXPECT_EQ(mix(0, kLength), AsyncOperation::Failed);
    const boost::intrusive_ptr<BounceToTrackOperation> bounce(
        new BounceToTrackOperation(u"", u"", mSession.document->Clone(false), 5000, 6000,
                                   zodedezezuriz::kAudioSampleType_Float32, File(std::u16string()), true, format));
    EXPECT_EQ(Run(*bounce), AsyncOperation::Failed);
    const boost::intrusive_ptr<TrackMixdownOperation> freeze(
        new TrackMixdownOperation(u"", u"", track, File(mStore.Folder() / "lost.wav"), false));
    EXPECT_EQ(Run(*freeze), AsyncOperation::Failed);
}

TEST_F(Mixdown, BouncesIntoANewFileOnly) {
    const auto format = mSession.document->GetAudioFormat();
    const auto bounce = [&](const std::u16string& inPath) {
        return boost::intrusive_ptr<BounceToTrackOperation>(
            new BounceToTrackOperation(u"", u"", mSession.document->Clone(false), 500, 4500,
                                       zodedezezuriz::kAudioSampleType_Float32, File(inPath), true, format));
    };
    const std::u16string path = mStore.Folder() / "bounce.wav";
    const auto first = bounce(path);
    ASSERT_EQ(Run(*first), AsyncOperation::Completed);
    ExpectSame(ReadFile(*first->GetRenderedFile()), Mix(500, 4000), 1e-4f);
    const std::int64_t size = File(path).Size();
    EXPECT_GT(size, 4000 * 8);

    const auto second = bounce(path);  // leaves what is there alone
    ASSERT_EQ(Run(*second), AsyncOperation::Completed);
    EXPECT_EQ(second->GetRenderedFile()->GetSampleCount(), 4000);
    EXPECT_EQ(File(path).Size(), size);

    EXPECT_EQ(Run(*bounce(mStore.Folder() / "missing" + u"/bounce.wav")), AsyncOperation::Failed);

    // At another rate it would be too slow, or too fast.
    const std::u16string otherPath = mStore.Folder() / "other rate.wav";
    const boost::intrusive_ptr<BounceToTrackOperation> other(new BounceToTrackOperation(
        u"", u"", mSession.document->Clone(false), 500, 4500, zodedezezuriz::kAudioSampleType_Float32, File(otherPath),
        false, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, format.GetSampleRate() / 2)));
    EXPECT_EQ(Run(*other), AsyncOperation::Failed);
    EXPECT_FALSE(File(otherPath).Exists());
}

// Every track in turn is frozen and thawed, and nothing changes in what is heard or in a mixdown. What a side chain
// brings is not in a frozen track, so there are none here.
TEST_F(Mixdown, AFrozenTrackSoundsAsBefore) {
    int number = 0;
    for (unsigned seed = 1; seed <= 8 && !HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        const auto renderer = MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline);
        const Channels expected = test::PlainMixer(*session.document, 0, kLength).Mix();
        const auto expectUnchanged = [&](const std::string& inWhen) {
            SCOPED_TRACE(inWhen + ", seed " + std::to_string(seed));
            Channels heard(2);
            renderer->Start(0, kLength, 0, 1000, true, false);
            for (std::int64_t start = 0; start < kLength; start += 1000) {
                float** channels = nullptr;
                EXPECT_TRUE(renderer->GetAudioData(start, 1000, &channels, 1, false, false, false));
                for (std::size_t c = 0; c < 2; ++c) heard[c].insert(heard[c].end(), channels[c], channels[c] + 1000);
            }
            renderer->Stop();
            ExpectSame(heard, expected, 1e-4f);
            const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
                new MultitrackMixdownOperation(u"", u"", session.document->Clone(false), 0, kLength, false));
            ASSERT_EQ(Run(*mixdown), AsyncOperation::Completed);
            AudioSelection selection;
            mixdown->GetAudioData(selection);
            ExpectSame(
                test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32)),
                expected, 1e-4f);
        };
        const auto group = session.document->GetAudioTrackGroup();
        for (auto entry = group->AudioClipTrackBegin(); entry != group->AudioClipTrackEnd(); ++entry) {
            const AudioClipTrack::Ptr track = *entry;
            if (track->Empty()) continue;
            const boost::intrusive_ptr<TrackMixdownOperation> freeze(new TrackMixdownOperation(
                u"", u"", track, File(mStore.Folder() / ("frozen" + std::to_string(number++) + ".wav")), false));
            ASSERT_EQ(Run(*freeze), AsyncOperation::Completed);
            track->GetPreRenderState()->RequestSetMode(true);
            session.document->SetPreRenderedFile(track, freeze->GetRenderedFile());
            ASSERT_TRUE(track->GetPreRenderedFile());
            ASSERT_NO_FATAL_FAILURE(expectUnchanged("frozen"));
            session.document->SetPreRenderedFile(track, nullptr);
            ASSERT_NO_FATAL_FAILURE(expectUnchanged("thawed"));
        }
    }
    EXPECT_GT(number, 8);
}

TEST_F(Mixdown, AFrozenTrackIsAsLongAsItsLongestClip) {
    const auto format = mSession.document->GetAudioFormat();
    const auto audio = test::MakeDocument({test::MakeNoise(600), test::MakeNoise(600)});
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(format, u"");
    track->AddClip(AudioSourceSequenceClip::CreateClip(100, 700, 0, format, audio));
    track->AddClip(AudioSourceSequenceClip::CreateClip(200, 300, 0, format, audio));
    const boost::intrusive_ptr<TrackMixdownOperation> freeze(
        new TrackMixdownOperation(u"", u"", track, File(mStore.Folder() / "track.wav"), false));
    EXPECT_EQ(freeze->GetExpectedResultSize(), 600 * 8);
    ASSERT_EQ(Run(*freeze), AsyncOperation::Completed);
    EXPECT_EQ(freeze->GetRenderedFile()->GetSampleCount(), 600);
    freeze->DeleteFileW();
    EXPECT_FALSE(File(mStore.Folder() / "track.wav").Exists());
}

}  // namespace
}  // namespace vtb
