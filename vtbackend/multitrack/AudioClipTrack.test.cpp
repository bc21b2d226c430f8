#include "vtbackend/multitrack/AudioClipTrack.h"

#include "support/Documents.h"
#include "support/Format.h"
#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vtb;
using namespace zodedezezuriz;
using test::Channels;
using test::MakeFormat;
using test::Samples;

namespace {

AudioSourceSequenceClip::Ptr MakeClip(const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart) {
    return AudioSourceSequenceClip::CreateClip(inStart, inStart + 100, 0, inDocument->GetAudioFormat(), inDocument);
}

TEST(ClipTrack, RecordsOnlyWithAPort) {
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"Voice");
    EXPECT_EQ(track->GetInputPortID(), 1);
    int told = 0;
    const boost::signals2::scoped_connection connection =
        track->GetRecordArmedStateChangedSignal().connect([&](const auto&) { ++told; });
    track->ArmForRecord(true);
    track->GetPreRenderState()->RequestSetMode(true);
    EXPECT_FALSE(track->GetPreRenderState()->GetMode());
    track->SetInputPortID(-1);
    EXPECT_FALSE(track->IsArmedForRecord());
    track->GetPreRenderState()->RequestSetMode(true);
    EXPECT_TRUE(track->GetPreRenderState()->GetMode());
    EXPECT_EQ(told, 2);
}

TEST(ClipTrack, KnowsThatItsRenderedAudioIsOldWhenAClipChanges) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(100)});
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"");
    const auto clip = MakeClip(document, 0);
    const auto makesOld = [&](const std::function<void()>& inChange) {
        track->SetPreRenderDirty(false);
        EXPECT_FALSE(clip->IsPreRenderDirty());
        inChange();
        return track->GetPreRenderDirtyState()->Get();
    };
    EXPECT_TRUE(makesOld([&] { track->AddClip(clip); }));
    EXPECT_TRUE(makesOld([&] { clip->SetLooped(true); }));
    EXPECT_TRUE(makesOld([&] { clip->GetVolumeComponent()->SetParam(AudioFaderComponent::kVolume, 0.5f); }));
    EXPECT_FALSE(makesOld([&] { clip->SetName(u"New"); }));
    EXPECT_TRUE(makesOld([&] { track->MoveClip(clip, 50); }));
    EXPECT_TRUE(makesOld([&] { document->RemoveAudio(0, 10, false); }));
    EXPECT_TRUE(makesOld([&] { track->RemoveClip(clip); }));
    EXPECT_FALSE(makesOld([&] {
        clip->SetLooped(false);
        clip->SetPreRenderDirty(false);
    }));
    track->SetMute(true);
    EXPECT_FALSE(clip->IsMutedByTrack());
    track->AddClip(clip);
    track->SetMute(true);
    EXPECT_TRUE(clip->IsMutedByTrack());
}

TEST(ClipTrack, PlaysItsRenderedAudioFromTheFirstClipOn) {
    test::DocumentStore store;
    const Channels audio{test::MakeNoise(1000, 1), test::MakeNoise(1000, 2)};
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"");
    const auto file = test::MakeAudioFile(audio);
    track->SetPreRenderedFile(file);
    EXPECT_FALSE(track->GetPreRenderedFile());  // pre-rendering is off
    track->GetPreRenderState()->RequestSetMode(true);
    track->SetPreRenderedFile(file);
    track->AddClip(MakeClip(test::MakeDocument(audio), 1200));

    struct Case {
        std::int64_t position, silent, fileFrame;
    } const cases[] = {{1000, 200, 0}, {1300, 0, 100}, {700, 500, 0}};
    for (const Case& c : cases) {
        Channels read(2, Samples(500, 77.0f));
        float* const buffers[] = {read[0].data(), read[1].data()};
        track->ReadAudioData(c.position, 500, buffers);
        for (std::size_t channel = 0; channel < 2; ++channel)
            for (std::int64_t i = 0; i < 500; ++i) {
                const float sample = read[channel][static_cast<std::size_t>(i)];
                const float expected =
                    i < c.silent ? 0.0f : audio[channel][static_cast<std::size_t>(c.fileFrame + i - c.silent)];
                ASSERT_NEAR(sample, expected, i < c.silent ? 1e-4f : 0.0f) << c.position << " " << i;
            }
    }
}

TEST(ClipTrack, CopiesTheFadesThatItsClipsShare) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(100)});
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"Voice");
    const AudioClip::Ptr a = MakeClip(document, 0), b = MakeClip(document, 50), elsewhere = MakeClip(document, 90);
    const FadeParameters fadeOut{.start = 50, .end = 100}, fadeIn{.end = 50, .fadeIn = true};
    a->SetTailCrossfadeClip(b);
    a->SetFadeOutParams(fadeOut);
    b->SetHeadCrossfadeClip(a);
    b->SetFadeInParams(fadeIn);
    b->SetTailCrossfadeClip(elsewhere);
    b->SetFadeOutParams(fadeOut);
    a->SetStackFadeInParams(b, fadeIn);
    a->SetStackFadeOutParams(elsewhere, fadeOut);
    track->AddClip(a);
    track->AddClip(b);

    const AudioTrack::Ptr clone = track->Clone();
    EXPECT_EQ(clone->GetName(), u"Voice");
    std::vector<AudioClip::Ptr> copies;
    dynamic_cast<AudioClipTrack&>(*clone).GetAudioClips(copies);
    ASSERT_EQ(copies.size(), 2u);
    EXPECT_EQ(copies[0]->GetTailCrossfadeClip(), copies[1]);
    EXPECT_EQ(copies[1]->GetHeadCrossfadeClip(), copies[0]);
    EXPECT_EQ(copies[0]->GetFadeOutParams(), fadeOut);
    EXPECT_EQ(copies[1]->GetFadeInParams(), fadeIn);
    EXPECT_FALSE(copies[1]->GetTailCrossfadeClip());
    EXPECT_EQ(copies[1]->GetFadeOutParams(), fadeOut);
    EXPECT_THAT(copies[0]->GetStackFadeNeighbours(), testing::ElementsAre(copies[1]));
    FadeParameters stacked;
    EXPECT_TRUE(copies[0]->GetStackFadeInParams(copies[1], stacked));
    EXPECT_EQ(stacked, fadeIn);
}

}  // namespace
