/*
 * Writes known samples through the destinations into a file or memory and checks where they land,
 * what a failed write reports and how old audio is mixed in. Write sends a signal in blocks from
 * position 0, and Gain gives the fade curve that the crossfade test expects. Each test builds its
 * own target.
 */
#include "vtbackend/AudioSourceSequence/interfaces/AudioDestinations.h"

#include "support/Documents.h"
#include "support/MemoryAudio.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <gtest/gtest.h>

using namespace vtb;
using test::Channels;
using test::MemoryAudio;
using test::Samples;

namespace {

// Dividing by inLength - 1 puts the end of the curve on the fade's last frame: of 100 frames,
// frame 99 is taken at 1.
float Gain(std::int64_t inPosition, std::int64_t inLength) {
    return dsp::CalculateCosineFadeValue(static_cast<float>(inPosition) / static_cast<float>(inLength - 1),
                                         dsp::GetCosineVerticalModifier(0));
}

// The last block is cut to what is left: 1200 frames in blocks of 950 go out as 950 and 250.
void Write(BasicOAudioInterface& ioOutput, Channels inAudio, std::int64_t inBlock) {
    const auto length = static_cast<std::int64_t>(inAudio[0].size());
    for (std::int64_t position = 0; position < length; position += inBlock) {
        std::vector<float*> buffers;
        for (Samples& channel : inAudio) buffers.push_back(channel.data() + position);
        EXPECT_TRUE(
            ioOutput.PutAudio_Safe(buffers.data(), buffers.size(), position, std::min(inBlock, length - position)));
    }
}

TEST(AudioDestinations, StoreAudioFromTheFilesStartAndPeaksWhereTheyWillBeShown) {
    test::DocumentStore store;
    const Channels audio = {test::MakeNoise(500, 1), test::MakeNoise(500, 2)};
    const auto file = test::MakeAudioFile({Samples(1), Samples(1)});
    const auto peaks = pk::CreatePeakChannels(2, 44100);
    TypicalAudioDestination destination(file, peaks, 44100);
    Write(destination, audio, 128);

    Channels stored = {Samples(500), Samples(500)};
    ASSERT_TRUE(file->ReadChannels(0, 500, {stored[0].data(), stored[1].data()}, 0, 0));
    EXPECT_EQ(stored, audio);
    EXPECT_EQ(peaks[1]->GetStartOffset(), 44100);
    // 500 frames shown from 44100 end at 44600, though the file holds them from 0.
    EXPECT_EQ(peaks[1]->GetDuration(), 44600);
}

TEST(AudioDestinations, ReportAudioThatWasNotStored) {
    const boost::intrusive_ptr<MemoryAudio> full = new MemoryAudio(1, 100);
    full->failsFrom = 50;
    TypicalAudioDestination destination(full, new PeakDataInterface(pk::CreatePeakChannels(1, 0), 48000, 0));
    Samples samples(60);
    const float* buffer = samples.data();
    EXPECT_TRUE(destination.PutAudio_Safe(&buffer, 1, 0, 50));
    // 50 frames end right at failsFrom and pass; 60 reach beyond it.
    EXPECT_FALSE(destination.PutAudio_Safe(&buffer, 1, 0, 60));
}

TEST(AudioDestinations, StreamsGoOnPastAFailedWrite) {
    const boost::intrusive_ptr<MemoryAudio> target = new MemoryAudio(1, 1000);
    target->failsFrom = 620;
    StreamedAudioDestination stream(target, 500);
    Samples samples(100);
    float* buffer = samples.data();
    EXPECT_TRUE(stream.PutAudio_Safe(&buffer, 1, 100));
    // Covers 600 to 650 and so crosses 620. The position still moves on by 50, which puts the next
    // write at 650.
    EXPECT_FALSE(stream.PutAudio_Optimized(&buffer, 1, 50));
    stream.PutAudio_Safe(&buffer, 1, 10);
    EXPECT_EQ(target->positions, (std::vector<std::int64_t>{500, 600, 650}));
}

TEST(AudioDestinations, CrossfadeTheSameWhateverTheBlocks) {
    const Samples existing(1200, 0.25f), fresh(1200, 0.75f);
    // 64 cuts into the fade-in, 950 splits the fade-out in its middle, and 1200 cuts neither.
    for (const std::int64_t block : {1200, 64, 950}) {
        const boost::intrusive_ptr<MemoryAudio> target = new MemoryAudio(1, 1200);
        CrossfadedAudioDestination crossfaded(target, 0, new MemoryAudio(Channels{existing}), 0);
        crossfaded.SetFadeTimes(1000, 100, 100);
        Write(crossfaded, {fresh}, block);
        for (std::int64_t i = 0; i < 1200; ++i) {
            // The share of the new audio: 0 leaves 0.25, 1 gives 0.75. Past frame 1000, where the
            // faded length ends, it is 1 again.
            const float weight = i < 100 ? Gain(i, 100) : i >= 900 && i < 1000 ? 1 - Gain(i - 900, 100) : 1;
            ASSERT_NEAR(target->channels[0][static_cast<std::size_t>(i)], 0.25f + weight * 0.5f, 1e-6f)
                << i << " in blocks of " << block;
        }
    }
}

TEST(AudioDestinations, LentAudioServesOneWrite) {
    const boost::intrusive_ptr<MemoryAudio> target = new MemoryAudio(1, 100), existing = new MemoryAudio(1, 100);
    CrossfadedAudioDestination crossfaded(target, 0, existing, 0);
    crossfaded.SetFadeTimes(100, 100, 0);
    Samples lent(100, 1.0f), fresh(100, 0.0f);
    const std::vector<float*> buffers{lent.data()};
    crossfaded.SetFadeBuffers(&buffers);
    Write(crossfaded, {fresh}, 100);
    // A fade-in starts wholly on the old audio, so frame 0 shows the lent 1.
    EXPECT_EQ(target->channels[0][0], 1.0f);
    EXPECT_EQ(existing->reads, 0);
    Write(crossfaded, {fresh}, 100);
    EXPECT_EQ(target->channels[0][0], 0.0f);
    EXPECT_EQ(existing->reads, 1);
}

}  // namespace
