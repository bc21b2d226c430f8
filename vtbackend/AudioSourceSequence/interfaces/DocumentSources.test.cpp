/*
 * Compares what the adaptors read and write with the very samples from which the document was
 * made. One test checks channels and positions, the other sends a document block by block through
 * a spectral read and the write that follows it.
 */
#include "vtbackend/AudioSourceSequence/interfaces/DocumentSources.h"

#include "support/Documents.h"
#include "support/MemoryAudio.h"

#include <gtest/gtest.h>

using namespace vtb;
using test::Channels;
using test::MemoryAudio;
using test::Samples;

namespace {

TEST(DocumentSources, ReadTheirChannelsInOrderFromTheStartOn) {
    test::DocumentStore store;
    const Channels audio = {test::MakeNoise(500, 1), test::MakeNoise(500, 2), test::MakeNoise(500, 3)};
    const auto document = test::MakeDocument(audio);
    AudioSourceChannelGroup group;
    // The indices come as 2 and 1, yet the reads below give channel 1 first.
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{2, 1}, group);
    AudioSourceChannelGroupInterface some(group, 100);
    AudioSourceSequenceInterface all(document, 100);

    Channels read(3, Samples(50));
    std::vector<float*> buffers{read[0].data(), read[1].data(), read[2].data()};
    // Three buffers for a group of two channels: the read fails and leaves even the first two
    // untouched.
    EXPECT_FALSE(some.GetAudio(buffers.data(), 3, 0, 50));
    EXPECT_EQ(read, Channels(3, Samples(50)));
    // Position 20 counts from the start offset 100, so samples 120 to 170 are due.
    ASSERT_TRUE(some.GetAudio(buffers.data(), 2, 20, 50));
    EXPECT_EQ(read[0], Samples(audio[1].begin() + 120, audio[1].begin() + 170));
    EXPECT_EQ(read[1], Samples(audio[2].begin() + 120, audio[2].begin() + 170));
    ASSERT_TRUE(all.GetAudio(buffers.data(), 3, 0, 50));
    EXPECT_EQ(read[2], Samples(audio[2].begin() + 100, audio[2].begin() + 150));
    EXPECT_EQ(AudioSourceChannelGroupInterface({}, 0).GetSampleRate(), 44100);
}

TEST(DocumentSources, AnEditOfTheSpectralSelectionLeavesTheRest) {
    test::DocumentStore store;
    constexpr std::int64_t kLength = 20000, kBlock = 4000;
    const Samples audio = test::MakeNoise(kLength);
    const auto document = test::MakeDocument({audio});
    document->SetSpecEditRange(0, kLength, 2000.0, 6000.0);
    // With the cache a write adds the rest that the read kept; without it the write has to get the
    // rest itself.
    for (const bool caches : {true, false}) {
        const boost::intrusive_ptr<MemoryAudio> result = new MemoryAudio(1, kLength);
        AudioSourceSequenceSpectralInterface spectral(document, 0, caches);
        Samples block(kBlock);
        float* buffer = block.data();
        EXPECT_FALSE(spectral.PutAudio_Safe(&buffer, 1, 0, kBlock));  // nowhere to go yet
        spectral.SetFinalAudioDestination(result, 0);
        for (std::int64_t position = 0; position < kLength; position += kBlock) {
            ASSERT_TRUE(spectral.GetAudio(&buffer, 1, position, kBlock));
            ASSERT_TRUE(spectral.PutAudio_Optimized(&buffer, 1, position, kBlock));
        }
        // No block was changed in between, so the selected part and the rest must add up to the
        // original, but for rounding.
        for (std::size_t i = 0; i < audio.size(); ++i) ASSERT_NEAR(result->channels[0][i], audio[i], 1e-4f) << i;
    }
}

}  // namespace
