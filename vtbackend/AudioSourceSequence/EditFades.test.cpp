/*
 * Renders fades for small documents of constant level and looks at the resulting samples. Old
 * audio is 0.5 and new audio -0.5, so the first and last sample of a piece show which side it
 * begins and ends on. GetPiece also checks that the entry and its peaks lie where the edit will
 * need them. The last test calls the two render functions directly, with adaptors that can be made
 * to fail.
 */
#include "vtbackend/AudioSourceSequence/EditFades.h"

#include "support/Documents.h"
#include "support/MemoryAudio.h"

#include <gtest/gtest.h>

using namespace vtb;
using namespace vtb::CrossfadeUtils;
using test::Channels;
using test::MemoryAudio;
using test::Samples;

namespace {

constexpr float kOld = 0.5f, kNew = -0.5f;

// Empty when the channel has no entry. The samples come from the first block alone, which
// therefore has to cover the whole piece.
Samples GetPiece(const AudioSelection& inPiece, std::uint64_t inChannel, std::int64_t inStart, std::int64_t inLength) {
    const auto entry = inPiece.find(inChannel);
    if (entry == inPiece.end()) return {};
    EXPECT_EQ(entry->second.startTime, inStart);
    EXPECT_EQ(entry->second.length, inLength);
    EXPECT_EQ(entry->second.peakData->GetStartOffset(), inStart);  // else the overview gets a hole
    EXPECT_EQ(entry->second.peakData->GetEndOffset(), inStart + inLength);
    Samples samples(static_cast<std::size_t>(inLength));
    EXPECT_TRUE(entry->second.blocks->begin()->second->GetAudioData(inStart, inLength, samples.data()));
    return samples;
}

TEST(EditFades, ARippleDeleteJoinsItsTwoSides) {
    test::DocumentStore store;
    Samples audio(3000, kOld);
    std::fill(audio.begin() + 1100, audio.end(), kNew);
    const auto document = test::MakeDocument({audio, audio});
    AudioSourceChannelGroup second;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{1}, second);

    // Cuts out [100, 1100), so 0.5 meets -0.5. Twice the position limits the fade to 200 samples,
    // from 0 to 200.
    const AudioSelection piece = CreateFadesForRippleDelete(document, second, 100, 1000, 500);
    ASSERT_EQ(piece.size(), 1u);
    const Samples fade = GetPiece(piece, 1, 0, 200);
    EXPECT_EQ(fade.front(), kOld);
    EXPECT_EQ(fade.back(), kNew);
    // The incoming side is still 0.5 in the first half, up to sample 1100 of the document. Gains
    // that add up to more than one would lift the mix above 0.5 there and break the order.
    EXPECT_TRUE(std::is_sorted(fade.rbegin(), fade.rend()));
    // Nothing stands before a cut at 0, so there is nothing to join.
    EXPECT_TRUE(CreateFadesForRippleDelete(document, second, 0, 1000, 500).empty());
}

TEST(EditFades, NewAudioFadesInAndOutWhereSomethingStandsBesideIt) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000, kOld)});
    const AudioSelection fresh = test::MakeSelection({Samples(300, kNew)});
    // The second piece begins at 400 + 300 - 100 = 600, counted with the new length.
    const auto pieces = CreateFadesForReplaceAudio(document, fresh, 400, 200, 300, 100);
    const Samples in = GetPiece(pieces.first, 0, 400, 100), out = GetPiece(pieces.second, 0, 600, 100);
    // Checked first, since front() and back() need samples.
    ASSERT_EQ(in.size() + out.size(), 200u);
    EXPECT_EQ(in.front(), kOld);
    EXPECT_EQ(in.back(), kNew);
    EXPECT_EQ(out.front(), kNew);
    EXPECT_EQ(out.back(), kOld);

    const auto whole = CreateFadesForReplaceAudio(document, fresh, 0, 1000, 300, 100);
    EXPECT_TRUE(whole.first.empty() && whole.second.empty());
    // Two new samples leave one for each fade, which is less than the two it takes.
    const auto tiny = CreateFadesForReplaceAudio(document, fresh, 400, 200, 2, 100);
    EXPECT_TRUE(tiny.first.empty() && tiny.second.empty());
}

TEST(EditFades, SilenceBeginsAndEndsSoftly) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000, kOld)});
    const AudioSourceChannelGroup all(document->ChannelBegin(), document->ChannelEnd());
    const auto pieces = CreateFadesForSilenceOperation(document, all, 400, 200, 200, 50);
    const Samples out = GetPiece(pieces.first, 0, 400, 50), in = GetPiece(pieces.second, 0, 550, 50);
    ASSERT_EQ(in.size() + out.size(), 100u);
    EXPECT_EQ(out.front(), kOld);
    EXPECT_EQ(out.back(), 0.0f);
    EXPECT_EQ(in.front(), 0.0f);
    EXPECT_EQ(in.back(), kOld);
}

TEST(EditFades, AChannelThatWasTakenOutIsLeftOut) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000, kOld), Samples(1000, kOld)});
    document->RemoveAudioSourceChannel(0);
    AudioSourceChannelGroup selected;
    document->GetAudioSourceChannelGroup(std::vector<bool>{true, true}, selected);
    // Both channels were asked for, but the piece has an entry just for the one that is still
    // there.
    EXPECT_EQ(CreateFadesForRippleDelete(document, selected, 300, 200, 100).size(), 1u);
    EXPECT_EQ(CreateFadesForSilenceOperation(document, selected, 300, 200, 200, 100).second.size(), 1u);
}

TEST(EditFades, AFadeThatIsNotWholeIsReported) {
    const boost::intrusive_ptr<MemoryAudio> stereo = new MemoryAudio(2, 1000), mono = new MemoryAudio(1, 1000);
    EXPECT_FALSE(FadeAudio(stereo, 0, mono, 0, 100, true));
    // Unequal channel counts are refused before the first write.
    EXPECT_TRUE(mono->positions.empty());
    const boost::intrusive_ptr<MemoryAudio> other = new MemoryAudio(1, 1000);
    EXPECT_TRUE(CrossfadeAudio(mono, 0, mono, 0, other, 0, 1000));
    // The failure comes late in the 1000 samples and is met once while reading and once while
    // writing.
    mono->failsFrom = 900;
    EXPECT_FALSE(CrossfadeAudio(mono, 0, other, 0, other, 0, 1000));
    EXPECT_FALSE(FadeAudio(other, 0, mono, 0, 1000, false));
}

}  // namespace
