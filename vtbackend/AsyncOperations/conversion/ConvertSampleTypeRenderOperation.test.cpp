/*
 * Runs whole conversions on small documents and checks status, length, layout, samples and peaks
 * of the result. Convert starts an operation and returns it, and the tests read its status
 * straight away, so they rely on ProcessStart(true) coming back only when the work is over. Sines
 * are compared with the same sine computed at the target rate, which shows lost latency as well as
 * a wrong level. The failure tests cover impossible rates, a file that can't be written and a
 * document that can't be read.
 */
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"

#include "support/Documents.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vtb;
using namespace zodedezezuriz;
using test::Channels;
using test::Samples;

namespace {

constexpr int kSourceRate = 48000;  // of test::MakeDocument

// Sample i is the cosine at the time i / inRate, so sines made at two rates describe the same
// sound and can be compared after a conversion. At 44100 a period is 100 frames; the peak is 0.5,
// which leaves room below full scale.
Samples MakeSine(int inRate, std::int64_t inFrames) {
    Samples sine;
    for (std::int64_t i = 0; i < inFrames; ++i)
        sine.push_back(0.5f * static_cast<float>(std::cos(2 * M_PI * 441.0 * static_cast<double>(i) / inRate)));
    return sine;
}

// Fails if an operation reports more than 100 percent, as it would if the frames read for the
// latency were left out of the total.
void ExpectPercentage(float inPercent, bool) {
    EXPECT_LE(inPercent, 100.0f);
}

// Without inFile the operation makes its own file. The spectral flag is fixed at false here.
boost::intrusive_ptr<ConvertSampleTypeRenderOperation> Convert(const AudioSourceSequence::Ptr& inDocument,
                                                               const ConvertSampleTypeParameters& inParameters,
                                                               const afs::AudioFileSystem::FilePtr& inFile = {}) {
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> operation =
        new ConvertSampleTypeRenderOperation(u"", u"", u"", inDocument, inParameters, false, inFile);
    operation->ConnectToProgressChangedSignal(&ExpectPercentage);
    operation->ProcessStart(true);
    return operation;
}

TEST(ConvertSampleType, EveryFormatComesOutWholeAndInPlace) {
    test::DocumentStore store;
    // Between them the cases raise, lower and keep the rate, and mix up, mix down and keep the
    // channels.
    const struct {
        int rate, bits;
        std::size_t sources, targets;
        std::int64_t frames;
    } kCases[] = {
        {44100, 16, 2, 2, 100000}, {96000, 24, 2, 1, 100000}, {44100, 32, 1, 2, 100000}, {8000, 8, 1, 1, 100000},
        {48000, 16, 6, 2, 10000},  {44100, 16, 1, 1, 400},  // shorter than a block, and than the latency
        {96000, 32, 2, 6, 400},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(testing::Message() << test.rate << " Hz, " << test.bits << " bits, " << test.sources << " to "
                                        << test.targets << " channels, " << test.frames << " frames");
        const auto document = test::MakeDocument(Channels(test.sources, MakeSine(kSourceRate, test.frames)));
        ConvertSampleTypeParameters parameters;
        parameters.sampleRate = test.rate;
        parameters.bitDepth = test.bits;
        parameters.channelLayout = CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(test.targets));
        // The source channels hold the same sine, so two of them at 50 percent add up to the level
        // of one: 0.5 + 0.5 = 1. Otherwise 100 percent leaves the level alone.
        parameters.firstMixLevel = test.targets < test.sources ? 50.0 : 100.0;
        parameters.secondMixLevel = parameters.firstMixLevel;
        const auto operation = Convert(document, parameters);
        ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);

        AudioSelection selection;
        operation->GetAudioData(selection);
        ASSERT_EQ(selection.size(), test.targets);
        const auto converted = AudioSourceSequence::Create(u"", selection, parameters.GetSampleType());
        // Rounded to the nearest frame as in the operation: 100000 frames give 91875 at 44100 and
        // 16667 at 8000.
        const auto length = static_cast<std::int64_t>(static_cast<double>(test.frames) * test.rate / kSourceRate + 0.5);
        ASSERT_EQ(converted->GetDuration(), length);
        EXPECT_EQ(converted->GetChannelLayout(), parameters.channelLayout);
        // The peaks are built apart from the samples, block by block, so their length is checked
        // on its own.
        EXPECT_EQ(converted->GetAudioSourceChannel(std::uint64_t{0})->GetPeakChannel()->GetDuration(), length);

        // 5.1 folds down with levels of its own; all else keeps its level. The edges ring, since the sine is cut there.
        const float level = test.sources == 6 ? 0.39129114f + 0.26884377f + 0.17741894f + 0.17218685f : 1.0f;
        // A result that came out even a few frames late would miss this sine, since it starts at
        // frame 0 of the target.
        const Samples samples = test::ReadAll(*converted)[0], sine = MakeSine(test.rate, length);
        // A step of 8 bits is 1 / 128, about 0.008, so 0.03 is just under four steps. From 16 bits
        // on the steps are far smaller than 0.002, and the tolerance is there for filtering and
        // resampling.
        const float tolerance = test.bits == 8 ? 0.03f : 2e-3f;
        // Only the middle half is compared. The 400 frames that go to 96000 become 800, of which
        // 200 to 599 are checked.
        for (auto i = static_cast<std::size_t>(length / 4); i < static_cast<std::size_t>(length * 3 / 4); ++i)
            ASSERT_NEAR(samples[i], sine[i] * level, tolerance) << i;
    }
}

TEST(ConvertSampleType, OnlyAnEqualFormatWithoutDitherNeedsNothing) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(10)});
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = kSourceRate;
    parameters.bitDepth = 32;
    parameters.channelLayout = document->GetChannelLayout();
    parameters.dither = false;
    EXPECT_FALSE(parameters.DoesSequenceNeedConversion(*document));
    // Everything else still matches the document, so the dither alone calls for a conversion.
    parameters.dither = true;
    EXPECT_TRUE(parameters.DoesSequenceNeedConversion(*document));
    // Switched off again so that the depth is the only difference.
    parameters.dither = false;
    parameters.bitDepth = 24;
    EXPECT_TRUE(parameters.DoesSequenceNeedConversion(*document));
}

TEST(ConvertSampleType, WritesTheTypeOfTheFileThatItIsGiven) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000, 0.25f)});
    ConvertSampleTypeParameters parameters;  // to 16 bits
    parameters.channelLayout = CreateMonoChannelLayout();
    parameters.sampleRate = kSourceRate;
    // The parameters ask for 16 bits each time, but the type of the file decides. Float32 is
    // written as floats, without the conversion to native samples.
    for (const AudioSampleType type : {kAudioSampleType_UInt8, kAudioSampleType_Int24, kAudioSampleType_Float32}) {
        AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, kSourceRate);
        format.SetSampleType(type);
        const auto file = afs::AudioFileSystem::AudioFileCreate(0, false);
        file->SetFormat(format);
        ASSERT_EQ(Convert(document, parameters, file)->GetOperationStatus(), AsyncOperation::Completed);
        Samples samples(1000);
        ASSERT_TRUE(file->ReadChannels(0, 1000, {samples.data()}, 0, 0));
        // The tolerance is a little more than one step of 8 bits, the coarsest of the three types.
        for (const float sample : samples) ASSERT_NEAR(sample, 0.25f, 0.01f) << type;
    }
}

TEST(ConvertSampleType, ItsOverviewShowsWhatIsStored) {
    test::DocumentStore store;
    ConvertSampleTypeParameters parameters;
    parameters.channelLayout = CreateMonoChannelLayout();
    parameters.sampleRate = kSourceRate;
    parameters.bitDepth = 16;
    AudioSelection selection;
    // 1.5 is beyond full scale and can't be held in 16 bits. Peaks taken from the floats before
    // storing would show 1.5 and differ from the samples read back.
    Convert(test::MakeDocument({Samples(1000, 1.5f)}), parameters)->GetAudioData(selection);
    const auto converted = AudioSourceSequence::Create(u"", selection, parameters.GetSampleType());
    EXPECT_TRUE(test::HasPeaksOf(*converted->GetAudioSourceChannel(std::uint64_t{0}), test::ReadAll(*converted)[0]));
}

TEST(ConvertSampleType, FailsBetweenRatesThatAreNone) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000)});
    ConvertSampleTypeParameters parameters;
    // A target below 1 is refused before the rates are compared, which also catches 0 to 0. A
    // source of 0 with a usable target gets as far as the resampler, which refuses it.
    for (const auto& [source, target] : {std::pair{48000, 0}, {48000, -1}, {0, 48000}, {0, 0}}) {
        document->SetSampleRate(source);
        parameters.sampleRate = target;
        const auto operation = Convert(document, parameters);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed) << source << " to " << target;
    }
}

TEST(ConvertSampleType, FailsWhenTheResultCannotBeStored) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(1000)});
    const auto file = test::MakeAudioFile({Samples(1)});
    file->Quiet();
    ConvertSampleTypeParameters parameters;
    parameters.channelLayout = CreateMonoChannelLayout();
    const auto operation = Convert(document, parameters, file);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
    AudioSelection selection;
    // The length is set only after the last write and the flush, so a failed operation still has 0
    // and the selection stays empty.
    operation->GetAudioData(selection);
    EXPECT_TRUE(selection.empty());
}

TEST(ConvertSampleType, FailsWhenTheDocumentCannotBeRead) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({Samples(100000)});
    // The block is to cover frames 50000 to 60000, but its file holds 10 samples. The document is
    // sound at its start, so the read fails in the middle of the run.
    const auto source = AudioSource::Create(test::MakeAudioFile({Samples(10)}), 0);
    document->GetAudioSourceChannel(std::uint64_t{0})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(50000, 60000, 0, source), true);
    // The operation reads through a different call for spectral audio, and both must report the
    // failure. Convert can't be used, as it doesn't pass this flag on.
    for (const bool isSpectral : {false, true}) {
        const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> operation = new ConvertSampleTypeRenderOperation(
            u"", u"", u"", document, ConvertSampleTypeParameters(), isSpectral, {});
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
    }
}

}  // namespace
