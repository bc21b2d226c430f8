#include "support/Documents.h"
#include "support/Format.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <gmock/gmock.h>

using namespace vtb;
using namespace zodedezezuriz;
using test::Channels;
using test::MakeChannels;
using test::MakeFormat;
using test::Samples;

namespace {

AudioChannelLayout GetLabels(const AudioSourceSequence& inDocument) {
    AudioChannelLayout labels;
    for (auto channel = inDocument.ChannelBegin(); channel != inDocument.ChannelEnd(); ++channel)
        labels.emplace_back(channel->second->GetChannelLabel());
    return labels;
}

AudioSelection MakeSelectionOfType(AudioSampleType inType) {
    const auto file = afs::AudioFileSystem::AudioFileCreate(0, false);
    AudioFormat format = MakeFormat(1);
    format.SetSampleType(inType);
    file->SetFormat(format);
    Samples samples(100, 0.25f);
    file->WriteChannels(0, 100, {samples.data()}, 0, 0);
    return AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(
        AudioSourceBlock::CreateBlocksFromMultiChannelSource(0, 100, 0, file), pk::CreatePeakChannels(1, 0), format);
}

TEST(DocumentCopies, TakeASelectionFromItsStart) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    AudioSelection selection = test::MakeSelection(audio, 5000);
    selection = {{2, selection[0]}, {5, selection[1]}};
    const auto document = AudioSourceSequence::Create(u"Clip", selection, kAudioSampleType_Float32);
    EXPECT_EQ(test::ReadAll(*document), audio);
    EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(std::uint64_t{1}), audio[1]));

    const auto nothing = AudioSourceSequence::Create(u"Nothing", AudioSelection(), kAudioSampleType_Int16);
    EXPECT_EQ(nothing->GetSampleRate(), 44100);
    EXPECT_EQ(nothing->GetChannelCount(), 0u);
}

TEST(DocumentCopies, TakeChannelsOfUnequalLengths) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    AudioSelection selection = test::MakeSelection({audio[0]});
    selection.emplace(1, test::MakeSelection({Samples(audio[1].begin(), audio[1].begin() + 400)})[0]);
    const auto document = AudioSourceSequence::Create(u"Clip", selection, kAudioSampleType_Float32);
    ASSERT_EQ(document->GetDuration(), 1000);
    const Channels read = test::ReadAll(*document);
    EXPECT_EQ(read[0], audio[0]);
    EXPECT_TRUE(std::equal(audio[1].begin(), audio[1].begin() + 400, read[1].begin()));
    EXPECT_EQ(read[1].back(), 0.0f);
}

TEST(DocumentCopies, KeepTheSampleTypeThatTheirBlocksAllow) {
    test::DocumentStore store;
    const auto create = [](AudioSelection inSelection, AudioSampleType inRequested) {
        return AudioSourceSequence::Create(u"", inSelection, inRequested)->GetSampleType();
    };
    AudioSelection mixed = MakeSelectionOfType(kAudioSampleType_Int16);
    mixed[1] = MakeSelectionOfType(kAudioSampleType_Float32)[0];
    EXPECT_EQ(create(MakeSelectionOfType(kAudioSampleType_Int16), kAudioSampleType_Int24), kAudioSampleType_Float32);
    EXPECT_EQ(create(MakeSelectionOfType(kAudioSampleType_Int16), kAudioSampleType_Int16), kAudioSampleType_Int16);
    EXPECT_EQ(create(mixed, kAudioSampleType_Int16), kAudioSampleType_Int16);
}

TEST(DocumentCopies, ShareAudioAndAreEditedAlone) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto source = test::MakeDocument(audio);
    source->GetAudioFilterComponentRack()->SetSlotEffect(3, lumaudiofilters::kAmplifyID, true, nullptr);
    const auto copy = AudioSourceSequence::CreateByCopy(source, u"Copy", true, false);
    EXPECT_EQ(copy->GetName(), u"Copy");
    EXPECT_NE(copy->GetID(), source->GetID());
    const auto effect = copy->GetAudioFilterComponentRack()->GetSlotEffect(3);
    ASSERT_NE(effect, nullptr);
    EXPECT_NE(effect, source->GetAudioFilterComponentRack()->GetSlotEffect(3));
    copy->RemoveAudio(0, 900, true);
    EXPECT_EQ(test::ReadAll(*source), audio);

    std::vector<std::int64_t> change;
    copy->ConnectAudioChanged([&](auto, auto inPosition, auto inRemoved, auto inInserted) {
        change = {inPosition, inRemoved, inInserted};
    });
    copy->Copy(source, u"", false, false);
    EXPECT_THAT(change, testing::ElementsAre(0, 100, 1000));
    EXPECT_EQ(copy->GetName(), source->GetName());
    copy->Copy(copy, u"", false, false);  // of itself
    EXPECT_EQ(test::ReadAll(*copy), audio);
}

TEST(DocumentCopies, TakeARange) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto source = test::MakeDocument(audio);
    for (const auto& [start, end] : {std::pair{100, 200}, {0, 1000}, {900, 5000}, {-5, 10}}) {
        const auto copy = AudioSourceSequence::CreateByCopy(source, start, end);
        const int first = std::max(start, 0), last = std::min(end, 1000);
        EXPECT_EQ(test::ReadAll(*copy), test::Read(*source, first, last - first)) << start << " to " << end;
        EXPECT_EQ(copy->GetName(), source->GetName());
    }
}

TEST(DocumentCopies, TakeSomeChannels) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(4);
    const auto source = test::MakeDocument(audio);
    const AudioChannelLayout labels = source->GetChannelLayout();

    const auto second = AudioSourceSequence::CreateByCopy(source, std::vector<std::uint64_t>{1});
    EXPECT_EQ(test::ReadAll(*second), Channels{audio[1]});
    EXPECT_EQ(second->GetChannelLayout(), AudioChannelLayout{labels[1]});

    // One channel in two places is two channels, each with an edit of its own.
    const auto doubled = AudioSourceSequence::CreateByCopy(source, std::vector<std::uint64_t>{3, 9, 3});
    EXPECT_EQ(test::ReadAll(*doubled), (Channels{audio[3], audio[3]}));
    doubled->RemoveAudio(0, 100, true);
    EXPECT_EQ(doubled->GetDuration(), 900);
    EXPECT_EQ(doubled->GetAudioFadeComponent()->GetAudioFormat().GetChannelCount(), 2u);

    AudioSourceChannelGroup group;
    source->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{2, 3}, group);
    const auto stereo = AudioSourceSequence::CreateByCopy(source, group, false);
    EXPECT_EQ(test::ReadAll(*stereo), (Channels{audio[2], audio[3]}));
    EXPECT_EQ(stereo->GetChannelLayout(), CreateStereoChannelLayout());
    EXPECT_EQ(GetLabels(*stereo), CreateStereoChannelLayout());
    EXPECT_EQ(AudioSourceSequence::CreateByCopy(source, group, true)->GetChannelLayout(),
              (AudioChannelLayout{labels[2], labels[3]}));
}

TEST(DocumentCopies, ANewFormatTakesOnlyAudioThatFits) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto document = test::MakeDocument(audio);
    std::vector<std::uint64_t> formats;
    document->ConnectSequenceFormatChanged([&](auto, const AudioFormat& inOld, const AudioFormat& inNew) {
        formats = {inOld.GetChannelCount(), inNew.GetChannelCount()};
    });
    const auto rack = document->GetAudioFilterComponentRack();

    AudioSelection unequal = test::MakeSelection(MakeChannels(1, 500));
    unequal[1] = test::MakeSelection(MakeChannels(1, 400))[0];
    EXPECT_FALSE(document->SetNewFormat(MakeFormat(2, 44100), unequal));
    EXPECT_FALSE(document->SetNewFormat(MakeFormat(1, 44100), test::MakeSelection(MakeChannels(2, 500))));
    EXPECT_EQ(test::ReadAll(*document), audio);
    EXPECT_EQ(document->GetSampleRate(), 48000);
    EXPECT_TRUE(formats.empty());

    EXPECT_TRUE(document->SetNewFormat(MakeFormat(1, 44100), test::MakeSelection(MakeChannels(1, 500))));
    EXPECT_EQ(test::ReadAll(*document), MakeChannels(1, 500));
    EXPECT_EQ(document->GetSampleRate(), 44100);
    EXPECT_THAT(formats, testing::ElementsAre(2, 1));
    EXPECT_NE(document->GetAudioFilterComponentRack(), rack);
}

TEST(DocumentCopies, ALayoutRelabels) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeChannels(2));
    document->SetChannelLayout(CreateBroadcast51ChannelLayout());
    EXPECT_EQ(document->GetChannelLayout(), CreateStereoChannelLayout());
    document->SetChannelLayout({kAudioChannelLabel_Center});
    EXPECT_EQ(document->GetChannelLayout(), AudioChannelLayout{kAudioChannelLabel_Center});
    EXPECT_EQ(GetLabels(*document), (AudioChannelLayout{kAudioChannelLabel_Center, kAudioChannelLabel_Right}));
}

TEST(DocumentCopies, ALayoutIsForTheChannelsThatAreThere) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto document = test::MakeDocument(audio);
    const AudioSourceChannel::Ptr left = document->GetAudioSourceChannel(std::uint64_t{0});
    ASSERT_TRUE(document->RemoveAudioSourceChannel(0));
    document->SetChannelLayout(CreateMonoChannelLayout());
    EXPECT_EQ(test::ReadAll(*document), (Channels{audio[1]}));

    const auto added = AudioSourceChannel::Create(1, kAudioChannelLabel_Right, document->GetSampleRate());
    added->Copy(left);
    ASSERT_TRUE(document->AddAudioSourceChannel(added));
    document->SetChannelLayout(CreateStereoChannelLayout());
    EXPECT_EQ(test::ReadAll(*document), (Channels{audio[1], audio[0]}));
}

}  // namespace
