/*
 * Tests the metronome from its beat patterns up to playback. MetronomeGrid drives the sequencer
 * alone with numbered clips, so one rendered sample tells which clip sounds and how far it has
 * got. Metronome uses the real sounds and checks their variety, their conversion to other rates,
 * the conditions for clicking and the match between picture and sound. The last test changes
 * settings while another thread renders.
 */
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"

#include "support/AudioStore.h"
#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"
#include "vtbackend/MixingEngine/metronome/MetronomeSoundClipManager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <thread>

namespace vtb {
namespace {

// At 48000 Hz and 120 beats a minute a beat lasts 24000 samples, the distance used throughout the
// tests below.
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

// In the expected lists 1 is the bar type and 3 the plain beat. A signature without a known
// pattern, such as 4/8 or 0/0, must give an empty list.
TEST(MetronomeUtils, KnowsTheBeatsOfUsualTimeSignatures) {
    const struct {
        int beatsPerBar, beatUnit;
        std::vector<int> beats;
    } cases[] = {{2, 4, {1, 2}},
                 {4, 4, {1, 3, 3, 3}},
                 {5, 4, {1, 3, 3, 2, 3}},
                 {6, 8, {1, 3, 3, 2, 3, 3}},
                 {7, 8, {1, 3, 3, 3, 2, 3, 3}},
                 {12, 8, {1, 3, 3, 2, 3, 3, 2, 3, 3, 2, 3, 3}},
                 {4, 8, {}},
                 {0, 0, {}}};
    for (const auto& test : cases) {
        // Starts with one entry, so the empty results prove that old contents are removed.
        std::vector<MetronomeBeatType> pattern{kMetronomeBeatType_Silent};
        MetronomeUtils::GetDefaultPatternForTempo(test.beatsPerBar, test.beatUnit, pattern);
        EXPECT_EQ(std::vector<int>(pattern.begin(), pattern.end()), test.beats)
            << test.beatsPerBar << "/" << test.beatUnit;
    }
    EXPECT_EQ(MetronomeUtils::GetFriendlyNameForSoundType(kMetronomeSoundType_Tabla), u"Tabla");
    // 12 lies beyond the ten sound types and still has to get a name.
    EXPECT_EQ(MetronomeUtils::GetFriendlyNameForSoundType(static_cast<MetronomeSoundType>(12)), u"African 1");
}

/// Clips whose samples tell which one it is and the place in it: beat type x 100000 + place + 1.
class MetronomeGrid : public ::testing::Test {
protected:
    // Shorter than a beat of 24000 samples, so silence follows the clip, but longer than one of
    // 12000, where the next beat has to cut it off.
    static constexpr int kClipLength = 20000;

    MetronomeGrid() {
        // The group type gets no clip here; WritesSilenceForABeatWithoutSound relies on that.
        for (const auto type : {kMetronomeBeatType_Bar, kMetronomeBeatType_Beat}) {
            std::vector<float> samples(kClipLength);
            // The highest value, 320000, is still exact in a float, so the tests can compare for
            // equality.
            std::iota(samples.begin(), samples.end(), static_cast<float>(type * 100000 + 1));
            mSequencer->SoundSet()[type] = new MetronomeSoundClip(samples.data(), kClipLength);
        }
        mSequencer->Pattern().sampleRate = 48000;
        MetronomeUtils::GetDefaultPatternForTempo(4, 4, mSequencer->Pattern().beats);
    }
    float At(std::int64_t inPosition) const {
        // No clip holds 9, so a result of 0 shows that silence was really written.
        float sample = 9.0f;
        float* channel = &sample;
        // Renders a block of a single sample, so a position inside a clip must be found without
        // having rendered its start.
        mSequencer->RenderClicks(&channel, 1, inPosition, 1, 0);
        return sample;
    }

    const MetronomeSequencer::Ptr mSequencer{new MetronomeSequencer};
};

TEST_F(MetronomeGrid, PutsEachBeatOnItsSample) {
    // At tempo 70 a beat lasts 41142.86 samples and the second one starts at 41142, rounded down.
    // A tempo of zero, below zero or NaN gives silence, and so does a beat unit of 0. At 1e-300
    // the first beat practically never ends, so position 5 plays the sixth sample of the bar clip,
    // 100006.
    const struct {
        double tempo;
        // Unit 8 halves the beat to 12000 samples. Position 11999 still plays the bar clip, 100000
        // + 11999 + 1 = 112000, and 12000 starts the next.
        std::uint32_t beatUnit;
        // In milliseconds, and a positive value brings the clicks forward: 10 ms are 480 samples,
        // so the second beat moves from 24000 to 23520.
        double offset;
        // The grid goes on below zero: -96000 is a full bar of four beats earlier and starts with
        // the bar clip, while -24000 is the last beat of that bar.
        std::int64_t position;
        float expected;
    } cases[] = {{120, 4, 0, 0, 100001},
                 {120, 4, 0, 23999, 0},
                 {120, 4, 0, 24000, 300001},
                 {120, 4, 0, 96000, 100001},
                 {120, 8, 0, 12000, 300001},
                 {120, 8, 0, 11999, 112000},
                 {120, 4, 10, 23520, 300001},
                 {120, 4, 0, -96000, 100001},
                 {120, 4, 0, -24000, 300001},
                 {120, 4, 0, -1, 0},
                 {70, 4, 0, 41142, 300001},
                 {70, 4, 0, 41141, 0},
                 {0, 4, 0, 0, 0},
                 {120, 0, 0, 0, 0},
                 {-120, 4, 0, 0, 0},
                 {NAN, 4, 0, 0, 0},
                 {1e-300, 4, 0, 5, 100006}};
    for (const auto& test : cases) {
        mSequencer->Pattern().tempo = test.tempo;
        mSequencer->Pattern().beatUnit = test.beatUnit;
        mSequencer->Pattern().offset = test.offset;
        EXPECT_EQ(At(test.position), test.expected)
            << "position " << test.position << " at " << test.tempo << ", unit " << test.beatUnit;
    }
}

TEST_F(MetronomeGrid, IsTheSameInBlocksOfEverySize) {
    // A beat lasts about 21605.4 samples, so rounding errors that add up from block to block would
    // show.
    mSequencer->Pattern().tempo = 133.3;
    // Begins before zero, so the pieces also cross the start of the timeline.
    constexpr std::int64_t kStart = -50000, kCount = 300000;
    std::vector<float> whole(kCount), pieces(kCount);
    float* channels[] = {whole.data(), pieces.data()};
    mSequencer->RenderClicks(channels, 1, kStart, kCount, 0);
    // The sizes run 1, 8, 57, 400, 2801, 3212 and so on, at most 4099, so block borders fall on
    // many different places within clips and gaps.
    for (std::int64_t done = 0, size = 1; done < kCount; done += size, size = size * 7 % 4099 + 1) {
        size = std::min(size, kCount - done);
        // The position moves along the timeline and the last argument along the output; both
        // advance by what is done.
        mSequencer->RenderClicks(channels + 1, 1, kStart + done, size, done);
    }
    EXPECT_EQ(whole, pieces);
}

TEST_F(MetronomeGrid, WritesSilenceForABeatWithoutSound) {
    // The second beat, at 24000, is now of the type that has no clip.
    mSequencer->Pattern().beats = {kMetronomeBeatType_Bar, kMetronomeBeatType_Group};
    EXPECT_EQ(At(24000), 0.0f);
    // With no beats there is nothing to count through, and the block must still be silenced.
    mSequencer->Pattern().beats.clear();
    EXPECT_EQ(At(0), 0.0f);
}

/// With the real sounds, which come from files.
class Metronome : public ::testing::Test {
protected:
    static MetronomeSoundClipManager& Sounds() { return MetronomeSoundClipManager::Get(); }

    /// By the operation that converts documents.
    static std::vector<float> Convert(const MetronomeSoundClip& inClip, std::int32_t inSampleRate) {
        std::vector<float> samples(inClip.GetSamples(), inClip.GetSamples() + inClip.GetDuration());
        const auto document = AudioSourceSequence::CreateEmpty({}, inClip.GetAudioFormat());
        document->StopGeneratePeakData();  // a scan would still read the samples when they are gone
        document->ReplaceAudio(CreateRawBufferAudioSource(samples.data(), inClip.GetDuration()), 0);
        ConvertSampleTypeParameters parameters;
        parameters.sampleRate = inSampleRate;
        parameters.bitDepth = 32;
        parameters.channelLayout = inClip.GetAudioFormat().GetChannelLayout();
        parameters.quality = 100.0;
        // Dither would add noise to the reference that the metronome's clips need not share.
        parameters.dither = false;
        const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> conversion(
            new ConvertSampleTypeRenderOperation({}, {}, {}, document, parameters, false));
        // The result is read right below, so the conversion has to be over when this call returns.
        conversion->ProcessStart(true);
        AudioSelection selection;
        conversion->GetAudioData(selection);
        // Takes the first block of the first entry alone. A result spread over more blocks would
        // come out too short and fail the length check of the caller.
        const AudioSourceBlock& block = *selection.begin()->second.blocks->begin()->second;
        // Reuses the vector that fed the document, which is possible now that the conversion has
        // read it.
        samples.resize(static_cast<std::size_t>(block.GetLength()));
        block.GetAudioData(0, block.GetLength(), samples.data());
        return samples;
    }

    // Declared before the metronome, so it is set up before the component is built and torn down
    // after it.
    const test::AudioStore mStore;
    const MetronomeComponent::Ptr mMetronome{new MetronomeComponent(kStereo)};
};
using MetronomeThreads = Metronome;

// Ten types with three audible beats each make thirty clips. Each spectrum is compared with those
// before it, 435 pairs in all.
TEST_F(Metronome, HasThirtySoundsThatDifferToTheEar) {
    constexpr std::uint32_t kWindow = 4096;
    dsp::FrequencyAnalysisWorker worker(kWindow, dsp::kFFTWindow_Rectangular, 44100);
    std::vector<std::vector<float>> spectra;
    for (int type = kMetronomeSoundType_African1; type <= kMetronomeSoundType_Tabla; ++type) {
        const auto& set = Sounds().GetNativeSoundSet(static_cast<MetronomeSoundType>(type));
        ASSERT_EQ(set.size(), 4u);
        EXPECT_EQ(set.at(kMetronomeBeatType_Silent)->GetDuration(), 0);
        for (const auto beat : {kMetronomeBeatType_Bar, kMetronomeBeatType_Group, kMetronomeBeatType_Beat}) {
            const auto& clip = *set.at(beat);
            ASSERT_GT(clip.GetDuration(), 1000) << type << ", " << beat;
            std::vector<float> samples(clip.GetSamples(), clip.GetSamples() + clip.GetDuration()),
                spectrum(kWindow / 2);
            EXPECT_GT(*std::max_element(samples.begin(), samples.end()), 0.3f) << type << ", " << beat;
            // Brings every clip to the 4096 samples of the analysis: longer ones are cut, shorter
            // ones filled up with zeros.
            samples.resize(kWindow);
            worker.Analyze(samples.data(), spectrum.data());
            // Scaled to length 1, the inner product of two spectra is the cosine between them: 1
            // for the same shape, whatever the loudness. Below 0.95 counts as different.
            const float length =
                std::sqrt(std::inner_product(spectrum.begin(), spectrum.end(), spectrum.begin(), 0.0f));
            for (float& value : spectrum) value /= length;
            for (std::size_t i = 0; i < spectra.size(); ++i)
                EXPECT_LT(std::inner_product(spectrum.begin(), spectrum.end(), spectra[i].begin(), 0.0f), 0.95f)
                    << "sounds " << i << " and " << spectra.size();
            // Added after the comparison, or the clip would be measured against itself.
            spectra.push_back(spectrum);
        }
    }
}

TEST_F(Metronome, SoundsTheSameAtEverySampleRate) {
    const auto& native = Sounds().GetNativeSoundSet(kMetronomeSoundType_Beeps);
    // At the native rate of 44100, and at 0, the native set itself comes back, with its silent
    // clip.
    EXPECT_EQ(Sounds().GetSoundSet(kMetronomeSoundType_Beeps, 44100), native);
    EXPECT_EQ(Sounds().GetSoundSet(kMetronomeSoundType_Beeps, 0), native);
    for (const std::uint32_t rate : {22050u, 48000u, 192000u}) {
        const auto converted = Sounds().GetSoundSet(kMetronomeSoundType_Beeps, rate);
        ASSERT_EQ(converted.size(), 3u) << "without the silent one";
        const auto& clip = *converted.at(kMetronomeBeatType_Group);
        // Durations are compared in seconds, to a tenth of a millisecond, since the number of
        // samples changes with the rate.
        EXPECT_NEAR(static_cast<double>(clip.GetDuration()) / rate,
                    static_cast<double>(native.at(kMetronomeBeatType_Group)->GetDuration()) / 44100, 1e-4);
        dsp::FrequencyAnalysisWorker worker(4096, dsp::kFFTWindow_Default, rate);
        // The pitch must survive the conversion. Native samples merely played at 48000 Hz would
        // sound at about 1435 Hz.
        EXPECT_NEAR(worker.FindOverallFrequency(clip.GetSamples()), 1318.5, 2.0) << rate;
    }
    // 10 is the first number past the last type, and gives an empty set rather than a substitute.
    EXPECT_TRUE(Sounds().GetSoundSet(static_cast<MetronomeSoundType>(10), 48000).empty());
}

TEST_F(Metronome, SoundsAtOtherRatesAsAConvertedDocumentDoes) {
    // Covers rates below and above the native one, as lowering and raising the rate put different
    // demands on a converter.
    for (const int rate : {8000, 22050, 48000, 192000}) {
        for (const auto type : {kMetronomeSoundType_Beeps, kMetronomeSoundType_Cymbals, kMetronomeSoundType_Tabla}) {
            const MetronomeSoundClip& native = *Sounds().GetNativeSoundSet(type).at(kMetronomeBeatType_Bar);
            const auto set = Sounds().GetSoundSet(type, rate);
            const MetronomeSoundClip& clip = *set.at(kMetronomeBeatType_Bar);
            const std::vector<float> expected = Convert(native, rate);
            // Must stop the test on a mismatch, because the loop below indexes both arrays by the
            // expected length.
            ASSERT_EQ(clip.GetDuration(), static_cast<std::int64_t>(expected.size())) << type << " at " << rate;
            for (std::size_t i = 0; i < expected.size(); ++i)
                ASSERT_NEAR(clip.GetSamples()[i], expected[i], 1e-3) << type << " at " << rate << ", " << i;
        }
    }
}

TEST_F(Metronome, ClicksOnlyInPlaybackAtNormalSpeed) {
    const auto render = [this] {
        // Filled with 9, so a block the component leaves alone can be told from one it silences.
        test::TestBlock block(kStereo, 64, 9.0f);
        test::RenderSide guard;
        // 24000 is the second beat of the default pattern, so the first sample of the block must
        // be the first of the plain beat clip.
        mMetronome->ProcessInplace(24000, &block, 64, 24000);
        return block.At(1, 0);
    };
    EXPECT_EQ(render(), 9.0f) << "switched off";
    mMetronome->SetMetronomeEnabled(true);
    // Copies the sample out within this statement, while the temporary sound set still exists.
    const float first =
        *Sounds().GetSoundSet(kMetronomeSoundType_Sticks, 48000).at(kMetronomeBeatType_Beat)->GetSamples();
    EXPECT_EQ(render(), first);
    mMetronome->SetSpeed(0.5f);
    EXPECT_EQ(render(), 9.0f);
    mMetronome->SetSpeed(1.0f);
    // The fifth argument is the scrubbing flag; the Start below clears it again.
    mMetronome->Start(0, 1000, 0, false, true, nullptr);
    EXPECT_EQ(render(), 9.0f) << "scrubbing";
    mMetronome->Start(0, 1000, 0, false, false, nullptr);
    EXPECT_EQ(render(), first);
}

// Each click must lie under the playhead when its beat is heard, also when the newest audio is already from the next
// round of a loop.
TEST_F(Metronome, IsSeenByATapWhereItIsHeard) {
    // The loop is 96000 samples long, exactly one bar, so the beats keep their place in the bar
    // across the jump.
    constexpr std::int64_t kBlock = 500, kLoopStart = 48000, kLoopEnd = 144000, kBeat = 24000;
    const PhaseScopeAnalysisComponent::Ptr tap(new PhaseScopeAnalysisComponent(kStereo));
    tap->Start(0, kLoopEnd, kLoopStart, false, false, nullptr);
    tap->StartCollectingFrequencyAnalysisData();
    mMetronome->SetMetronomeEnabled(true);
    const auto sounds = Sounds().GetSoundSet(kMetronomeSoundType_Sticks, 48000);
    constexpr std::int64_t kAhead = 30000;  // what the device has still to play
    // Stays 30000 samples behind the rendered position. When 120000 is heard, the newest audio has
    // already passed the loop end and reached 54000, so the tap has to find the older round.
    std::int64_t heard = -kAhead;
    int clicks = 0;
    for (std::int64_t position = 0, round = 0; round < 3;) {
        test::TestBlock block(kStereo, kBlock);
        {
            test::RenderSide guard;
            mMetronome->ProcessInplace(position, &block, kBlock, position);
            tap->ProcessInplace(position, &block, kBlock, position);
        }
        position += kBlock;
        heard += kBlock;
        // Wraps before the check, so the beat at the loop end is looked up as the one at 48000,
        // where its click was rendered.
        if (heard == kLoopEnd) heard = kLoopStart;
        // A beat is 48 blocks long, so the heard position meets every beat exactly. Beat 0 is left
        // out because half its window would lie before the start.
        if (heard > 0 && heard % kBeat == 0) {
            constexpr int kWindow = 1000;
            float** const window = tap->RequestAudioBuffers(heard, kWindow);
            ASSERT_TRUE(window);
            const auto beat = heard / kBeat % 4 == 0 ? kMetronomeBeatType_Bar : kMetronomeBeatType_Beat;
            const float* const click = sounds.at(beat)->GetSamples();
            // The window is centred on the heard position, so the click must begin at index 500.
            // The comparison is exact: the tap may not alter a sample.
            EXPECT_TRUE(std::equal(click, click + kWindow / 2, window[1] + kWindow / 2)) << "beat at " << heard;
            ++clicks;
        }
        if (position == kLoopEnd) {
            position = kLoopStart;
            ++round;
        }
    }
    // Rendering covers 144000 + 2 x 96000 = 336000 samples, of which 306000 are heard after zero.
    // That holds 12 full beats of 24000.
    EXPECT_EQ(clicks, 12);
}

TEST_F(MetronomeThreads, SettingsMayChangeWhileItPlays) {
    // The native rate of the sounds, so the many changes of type below need no conversion.
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100);
    const MetronomeComponent::Ptr metronome(new MetronomeComponent(format));
    metronome->SetMetronomeEnabled(true);
    std::atomic<bool> isPlaying{true};
    std::thread renderer([&] {
        test::TestBlock block(format, 480);
        test::RenderSide guard;
        for (std::int64_t position = 0; isPlaying; position += 480) {
            metronome->ProcessInplace(position, &block, 480, position);
            // A bound on the level is all that can be asked, since the settings change at unknown
            // moments. Blocks silenced during a swap pass as well.
            for (int i = 0; i < 480; ++i) ASSERT_LE(std::fabs(block.At(0, i)), 1.1f);
        }
    });
    for (int i = 0; i < 1000; ++i) {
        // Reads, changes and writes back the whole pattern. With a single thread doing so, no
        // change gets lost in between.
        auto pattern = metronome->GetMetronomePatternData();
        pattern.tempo = 100.0 + i;
        pattern.beats.push_back(kMetronomeBeatType_Group);
        metronome->SetMetronomePatternData(pattern);
        metronome->SetMetronomeSoundType(static_cast<MetronomeSoundType>(i % 10));
    }
    // Has to come before the join, as the renderer runs until it sees the flag cleared.
    isPlaying = false;
    renderer.join();
    // The last round sets type 999 % 10 = 9, and the 4 default beats have grown by one in each of
    // 1000 rounds to 1004.
    EXPECT_EQ(metronome->GetMetronomeSoundType(), kMetronomeSoundType_Tabla);
    EXPECT_EQ(metronome->GetMetronomePatternData().beats.size(), 1004u);
}

}  // namespace
}  // namespace vtb
