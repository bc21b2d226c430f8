/*
 * Renders sessions through MultitrackSequenceRenderer and holds the samples against what
 * test::PlainMixer makes of the same document. Pull reads blocks from a renderer that is already
 * started, Render puts a start and a stop around it, and ExpectSame compares the result channel by
 * channel. Some tests keep the renderer running while the document changes; they work out the
 * expected mix only after the change, because PlainMixer mixes the document as it then stands.
 * Playback runs the renderer in the playback context instead, so that its output can be held
 * against an offline mixdown or played on one thread while another edits.
 */
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include "support/PlainMixer.h"
#include "support/RandomSession.h"
#include "support/RendererOnDevice.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cmath>
#include <limits>
#include <thread>

namespace vtb {
namespace {

using test::Channels;
using test::RandomSession;

// Relative for loud samples and absolute near silence, as ExpectSame multiplies it by 1 +
// |expected|: an expected 3.0 may be off by 4e-5.
constexpr float kTolerance = 1e-5f;

// Needs a started renderer and leaves it running, so calls can follow on from each other or jump.
// The block size must be above zero, or the loop would not advance. The last block is cut to fit:
// 2500 samples in blocks of 1000 are read as 1000, 1000 and 500.
Channels Pull(MultitrackSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
              std::int64_t inBlock) {
    Channels result(2);
    for (std::int64_t done = 0; done < inCount; done += inBlock) {
        const std::int64_t count = std::min(inBlock, inCount - done);
        float** channels = nullptr;
        ioRenderer.GetAudioData(inStart + done, count, &channels, 1, false, false, false);
        // The renderer hands out pointers and fills no buffer of the caller's, so the block is
        // copied before the next one is asked for.
        for (std::size_t c = 0; c < 2; ++c) result[c].insert(result[c].end(), channels[c], channels[c] + count);
    }
    return result;
}

// Start is told the block size, and Pull asks for no more than that at a time. The stop at the end
// lets one renderer be rendered again from another position or in other blocks.
Channels Render(MultitrackSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
                std::int64_t inBlock) {
    ioRenderer.Start(inStart, inStart + inCount, 0, static_cast<std::int32_t>(inBlock), true, false);
    const Channels result = Pull(ioRenderer, inStart, inCount, inBlock);
    ioRenderer.Stop();
    return result;
}

// The expected channels set the extent, so the rendered ones must be at least as long. A failed
// ASSERT_NEAR leaves only this function, which is why the loops over seeds ask HasFatalFailure
// before they go on.
void ExpectSame(const Channels& inRendered, const Channels& inExpected, const std::string& inWhere,
                float inTolerance = kTolerance) {
    for (std::size_t c = 0; c < inExpected.size(); ++c)
        for (std::size_t i = 0; i < inExpected[c].size(); ++i)
            ASSERT_NEAR(inRendered[c][i], inExpected[c][i], inTolerance * (1.0f + std::fabs(inExpected[c][i])))
                << inWhere << ", channel " << c << ", sample " << i;
}

class SessionRendering : public ::testing::Test {
protected:
    test::DocumentStore mStore;
    // Declared after the store, so it is destroyed before it. The fixture is built anew for each
    // test, and both with it.
    const test::TestFilter::Installation mInstallation{70, 1, zodedezezuriz::CreateStereoChannelLayout()};
};

TEST_F(SessionRendering, SoundsLikeAPlainMixer) {
    for (unsigned seed = 1; seed <= 100 && !HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        const auto renderer = MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline);
        // Seeds divisible by 3 begin inside the session, and the count shrinks by as much, so that
        // the range still ends at kLength.
        const std::int64_t start = seed % 3 == 0 ? session.Pick(2000) : 0, count = RandomSession::kLength - start;
        // Even seeds try small blocks, odd ones larger. The 1 keeps the block above zero when Pick
        // gives 0, as Pull needs.
        const std::int64_t block = 1 + session.Pick(seed % 2 == 0 ? 100 : 3000);
        ExpectSame(Render(*renderer, start, count, block), test::PlainMixer(*session.document, start, count).Mix(),
                   "seed " + std::to_string(seed) + ", block " + std::to_string(block));
    }
}

/// Broken programs write such samples into files.
TEST_F(SessionRendering, ASampleThatIsNoNumberTakesNothingElseOutOfTheMix) {
    // Mixes two tracks of noise, with samples 1000 to 1002 of the second one replaced by the three
    // given values.
    const auto render = [](const std::array<float, 3>& inDamage) {
        test::Samples samples = test::MakeNoise(3000, 2);
        std::copy(inDamage.begin(), inDamage.end(), samples.begin() + 1000);
        const auto document = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
        for (const test::Samples& audio : {test::MakeNoise(3000, 1), samples}) {
            const AudioClipTrack::Ptr track = AudioClipTrack::Create(document->GetAudioFormat(), u"");
            track->AddClip(AudioSourceSequenceClip::CreateClip(0, 3000, 0, document->GetAudioFormat(),
                                                               test::MakeDocument({audio, audio})));
            document->AppendAudioClipTrack(track);
        }
        return Render(*MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline), 0, 3000, 500);
    };
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Both renders use the same noise and differ only in the three samples, so they can be
    // compared exactly. The damaged samples have to count as zeros while the first track goes on
    // sounding there. A NaN that got through would fail the test, since it is not equal even to
    // itself.
    EXPECT_EQ(render({std::numeric_limits<float>::quiet_NaN(), kInfinity, -kInfinity}), render({0, 0, 0}));
}

/// Within a slice a value is a straight line or a step, so it may be off by as much as it moves there.
TEST_F(SessionRendering, FollowsEachEnvelopeInBlocksOfAnySize) {
    // Takes the place of kTolerance: where 0.5 is expected, 0.03 either way will do.
    constexpr float kMostInASlice = 0.02f;
    for (unsigned seed = 1; seed <= 40 && !HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        session.Automate();
        // One renderer serves all four block sizes, so it is also started again after a stop, and
        // nothing of the pass before may be left in the next.
        const auto renderer = MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline);
        const Channels expected = test::PlainMixer(*session.document, 0, RandomSession::kLength).Mix();
        for (const std::int64_t block : {1, 64, 1000, 8192})
            ExpectSame(Render(*renderer, 0, RandomSession::kLength, block), expected,
                       "seed " + std::to_string(seed) + ", block " + std::to_string(block), kMostInASlice);
    }
}

/// Random edits of a session while its renderer runs. What is still in the delay lines when one comes is heard for a
/// while. Another renderer hears of each edit first, and starts and stops, but has only what the first leaves it.
void ExpectEachEditIsHeard(test::DocumentStore& ioStore, bool inHasOtherRenderer) {
    for (unsigned seed = 1; seed <= 40 && !testing::Test::HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        const auto other = inHasOtherRenderer
                               ? MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline)
                               : nullptr;
        const auto renderer = MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline);
        // Started once for all 25 edits, so that each of them meets a renderer in the middle of
        // its work.
        renderer->Start(0, 1 << 30, 0, 512, true, false);
        for (int edit = 1; edit <= 25 && !testing::Test::HasFatalFailure(); ++edit) {
            session.Edit();
            renderer->PumpMessages();
            // The three pulls of a round follow on from each other: -3000 to -2000 here, then up
            // to 0, then the session itself. This first one lets the renderer run with the edit
            // before the other renderer and the store get their turn.
            Pull(*renderer, -3000, 1000, 512);
            if (other) {
                // The other renderer gets a region of its own and a whole start, render and stop
                // between two blocks of the first. Its sound is thrown away; what counts is that
                // the first one still matches the mixer afterwards.
                other->SetComponentsProcessingRegion(0, 10);
                Render(*other, 0, 1000, 512);
            }
            ioStore.Pump();  // a clip that was removed has come to its end
            // Plays out what the delay lines still hold from before the edit. It ends exactly at
            // 0, where the compared range begins, so there is no jump in between.
            Pull(*renderer, -2000, 2000, 512);
            ExpectSame(Pull(*renderer, 0, RandomSession::kLength, 512),
                       test::PlainMixer(*session.document, 0, RandomSession::kLength).Mix(),
                       "seed " + std::to_string(seed) + ", edit " + std::to_string(edit));
        }
        renderer->Stop();
    }
}

TEST_F(SessionRendering, SoundsAfterEachEditLikeTheSessionAsItIsThen) {
    ExpectEachEditIsHeard(mStore, false);
}

TEST_F(SessionRendering, AnotherRendererChangesNothingOfWhatIsHeard) {
    ExpectEachEditIsHeard(mStore, true);
}

TEST_F(SessionRendering, AFadeEndsWithTheClipThatImposedIt) {
    const auto document = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const auto audio = test::MakeDocument({test::MakeNoise(3000), test::MakeNoise(3000)});
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(document->GetAudioFormat(), u"");
    // Each clip is 2000 long, so the two made below cover 0 to 2000 and 1500 to 3500. The 4000
    // samples that are compared hold both and some silence behind them.
    const auto add = [&](std::int64_t inStart, std::int32_t inZOrder) {
        const auto clip =
            AudioSourceSequenceClip::CreateClip(inStart, inStart + 2000, 0, document->GetAudioFormat(), audio);
        clip->SetZOrder(inZOrder);
        track->AddClip(clip);
        return clip;
    };
    const auto below = add(0, 1);
    auto above = add(1500, 2);
    // The fade ends at 1500, where the upper clip begins. As the lower clip starts at 0, the
    // numbers are the same whether counted from the clip or from the session.
    below->SetStackFadeOutParams(above, {.start = 1000, .end = 1500});
    document->AppendAudioClipTrack(track);
    const auto renderer = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    renderer->Start(0, 1 << 30, 0, 500, true, false);
    const auto expectSession = [&](const std::string& inWhen) {
        // The mixer runs afresh on each call, so after the removal it expects the lower clip
        // without its fade.
        ExpectSame(Pull(*renderer, 0, 4000, 500), test::PlainMixer(*document, 0, 4000).Mix(), inWhen);
    };
    expectSession("before");
    document->RemoveAudioSourceSequenceClip(above, track);
    // Gives up the test's own reference. If it were kept, the clip would outlive its removal, and
    // the test could not show what happens when the clip comes to its end.
    above.reset();
    // As in the loop of edits above, a block is rendered between the edit and the pump of the
    // store.
    Pull(*renderer, 0, 500, 500);
    renderer->PumpMessages();
    mStore.Pump();
    expectSession("afterwards");
    renderer->Stop();
}

void AppendTrackOfNoise(MultitrackSequence& ioDocument) {
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(ioDocument.GetAudioFormat(), u"");
    track->AddClip(AudioSourceSequenceClip::CreateClip(
        0, 2000, 0, ioDocument.GetAudioFormat(), test::MakeDocument({test::MakeNoise(2000), test::MakeNoise(2000)})));
    ioDocument.AppendAudioClipTrack(track);
}

/// The other one has been told of the track too, and comes to it only when the track's output is no longer its own.
TEST_F(SessionRendering, ATrackIsHeardWhateverAnotherRendererHasInItsQueue) {
    const auto document = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const auto other = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    const auto renderer = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    // Both renderers exist by now, so both are told of the track, but only one of them renders it
    // before the other looks into its queue.
    AppendTrackOfNoise(*document);
    const Channels expected = test::PlainMixer(*document, 0, 2000).Mix();
    ExpectSame(Render(*renderer, 0, 2000, 500), expected, "at first");
    other->PumpMessages();
    ExpectSame(Render(*renderer, 0, 2000, 500), expected, "again");
}

TEST_F(SessionRendering, ATrackThatJoinsIsHeardAtOnceWhateverAnotherRendererHasInItsQueue) {
    const auto document = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    const auto other = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    const auto renderer = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    renderer->Start(0, 1 << 30, 0, 500, true, false);
    // Here the renderer is already running when the track joins, and its own messages are not
    // pumped by the test, so the very first block must hold the track.
    AppendTrackOfNoise(*document);
    const Channels expected = test::PlainMixer(*document, 0, 2000).Mix();
    ExpectSame(Pull(*renderer, 0, 2000, 500), expected, "at first");
    other->PumpMessages();
    ExpectSame(Pull(*renderer, 0, 2000, 500), expected, "again");
    renderer->Stop();
}

/// Plays a session on the device that is driven by hand.
class Playback : public test::RendererOnDevice<MultitrackSequenceRenderer> {
public:
    // The end lies 1 << 30 samples away, which is over six hours at 48000 Hz, so a test does not
    // run into it. The object is ready for Play once it is built.
    explicit Playback(const MultitrackSequence::Ptr& inDocument)
        : RendererOnDevice(MultitrackSequenceRenderer::Create(inDocument, nullptr, kRenderingContext_Playback)) {
        Start(0, 1 << 30);
    }
};

TEST_F(SessionRendering, PlaysWhatAMixdownHolds) {
    for (unsigned seed = 1; seed <= 20 && !HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        // The mixdown comes from a clone, so the offline renderer and the playback do not share a
        // document.
        const auto offline =
            MultitrackSequenceRenderer::Create(session.document->Clone(false), kRenderingContext_Offline);
        const Channels mixdown = Render(*offline, 0, RandomSession::kLength, 4096);
        Playback playback(session.document);
        // Play takes no position and goes on from where it stopped, so the mixdown is cut into
        // pieces in the same order. kLength has to be a multiple of 500, or the last piece would
        // reach beyond the mixdown.
        for (std::int64_t start = 0; start < RandomSession::kLength; start += 500) {
            Channels expected;
            for (const test::Samples& channel : mixdown)
                expected.emplace_back(channel.begin() + start, channel.begin() + start + 500);
            ExpectSame(playback.Play(500), expected, "seed " + std::to_string(seed) + " from " + std::to_string(start));
        }
    }
}

// A click at 3000 is heard at 6000, wherever the mixdown begins, and the same in blocks of any size.
TEST_F(SessionRendering, AClipIsStretchedAsItIsMixed) {
    const auto document = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48000);
    test::Samples samples = test::MakeNoise(24000);
    // The noise is turned down to a hundredth, so that the click of 1.0 set below stands out as
    // the maximum that findClick looks for.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] *= i == 3000 ? 0.0f : 0.01f;
    samples[3000] = 1.0f;
    // The clip is 48000 long, which is just what 24000 samples fill at a ratio of 2.
    const auto clip = AudioSourceSequenceClip::CreateClip(500, 48500, 0, document->GetAudioFormat(),
                                                          test::MakeDocument({samples, samples}));
    clip->SetStretchParameters({.ratio = 2.0, .mode = 1});
    clip->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    const AudioClipTrack::Ptr track = AudioClipTrack::Create(document->GetAudioFormat(), u"");
    document->AppendAudioClipTrack(track);
    document->AddAudioSourceSequenceClip(clip, track, true, true);
    const auto renderer = MultitrackSequenceRenderer::Create(document, kRenderingContext_Offline);
    const Channels whole = Render(*renderer, 0, 50000, 50000);
    constexpr std::int64_t kNear = 480;  // sound is stretched in pieces that are longer
    const auto findClick = [](const test::Samples& inSamples) {
        return std::max_element(inSamples.begin(), inSamples.end()) - inSamples.begin();
    };
    // The clip starts at 500 and the click lies 3000 into its audio, so it is due at 500 + 2 *
    // 3000 = 6500. A render that begins at 4000 has it at 2500. 480 samples are 10 ms at 48000 Hz.
    EXPECT_NEAR(findClick(whole[0]), 500 + 6000, kNear);
    EXPECT_NEAR(findClick(Render(*renderer, 4000, 8000, 1000)[0]), 500 + 6000 - 4000, kNear);
    // The clip ends at 48500 of 50000. The stretched sound must still be there from 47000 up to
    // that point, and must be gone after it.
    EXPECT_GT(*std::max_element(whole[0].end() - 3000, whole[0].end() - 1500), 0.001f);
    EXPECT_LT(*std::max_element(whole[0].end() - 1500, whole[0].end()), 0.0001f);
    for (const std::int64_t block : {64, 1000}) ExpectSame(Render(*renderer, 0, 50000, block), whole, "stretched");
}

TEST_F(SessionRendering, AnotherFormatHoldsTheWholeSession) {
    RandomSession session(5);
    const auto mono = MultitrackSequenceRenderer::Create(
        session.document, kRenderingContext_Offline, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000));
    const Channels expected = test::PlainMixer(*session.document, 0, 4000).Mix();
    mono->Start(0, 4000, 0, 4000, true, false);
    // Pull reads two channels, so the single one is fetched by hand, all 4000 samples in one
    // block.
    float** channels = nullptr;
    mono->GetAudioData(0, 4000, &channels, 1, false, false, false);
    EXPECT_EQ(mono->GetOutputChannelCount(), 1);
    // The sides are added and divided by the square root of 2: 0.5 on both gives about 0.707 and
    // not 0.5.
    for (std::size_t i = 0; i < 4000; ++i)
        ASSERT_NEAR(channels[0][i], (expected[0][i] + expected[1][i]) / std::sqrt(2.0f), 1e-4f) << i;
    mono->Stop();
}

// Compares no samples. One thread plays blocks of 256 without a pause while this one makes 150
// edits and pumps the store after each.
TEST(SessionRenderingThreads, TheSessionMayBeEditedWhileItPlays) {
    test::DocumentStore store;
    const test::TestFilter::Installation installation{70};
    for (unsigned seed = 1; seed <= 5; ++seed) {
        RandomSession session(seed);
        Playback playback(session.document);
        std::atomic<bool> isPlaying{true};
        std::thread device([&] {
            while (isPlaying) playback.Play(256);
        });
        for (int edit = 0; edit < 150; ++edit) {
            session.Edit();
            store.Pump();
        }
        // The flag has to fall before the join, or the thread would play on for good. The join has
        // to come before the end of the loop body, because the thread uses the playback and the
        // flag by reference.
        isPlaying = false;
        device.join();
    }
}

}  // namespace
}  // namespace vtb
