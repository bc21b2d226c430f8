/*
 * Checks clips mainly by what is heard: samples that come back from ReadAudioData are compared
 * with those put into the document, and signals are counted around an action. The helpers tell
 * three outcomes apart: the document's audio, near silence that was written, and filler that
 * nothing touched. Each test has a DocumentStore as its first local, so it exists before the
 * documents and is destroyed after the clips. Several tests lead one clip through a chain of
 * changes; later checks there rest on the state that earlier lines left, so steps can't be
 * reordered freely.
 */
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include "support/Documents.h"
#include "support/Format.h"
#include "vtbackend/core/PropertyList.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

using namespace vtb;
using namespace zodedezezuriz;
using test::Channels;
using test::MakeChannels;
using test::MakeFormat;
using test::Samples;
using testing::ElementsAre;

namespace {

// Has to equal the length that MakeChannels gives by default, because whole reads of a clip are
// compared with whole channels.
constexpr std::int64_t kLength = 1000;
// Far above the limit of IsNoiseFloor, so a buffer that was skipped can't pass for one that was
// filled with silence.
constexpr float kUntouched = 77.0f;

// Start and content in point are both 0, so a position in the clip is the same position in the
// document. The length is not taken from the document, which may be longer.
AudioSourceSequenceClip::Ptr MakeClip(const AudioSourceSequence::Ptr& inDocument, std::int64_t inLength = kLength) {
    return AudioSourceSequenceClip::CreateClip(0, inLength, 0, inDocument->GetAudioFormat(), inDocument);
}

/// What a reader with so many buffers gets.
Channels Read(AudioClip& inClip, std::int64_t inPosition, std::int64_t inCount, std::size_t inBuffers) {
    // Filled beforehand, so that samples which the clip doesn't write still show kUntouched in the
    // result.
    Channels read(inBuffers, Samples(static_cast<std::size_t>(inCount), kUntouched));
    std::vector<float*> buffers;
    for (Samples& samples : read) buffers.push_back(samples.data());
    inClip.ReadAudioData(inPosition, inCount, buffers.data(), inBuffers);
    return read;
}

// The end is exclusive: 350 and 450 give the 100 samples from 350 to 449.
Samples Cut(const Samples& inSamples, std::int64_t inStart, std::int64_t inEnd) {
    return {inSamples.begin() + inStart, inSamples.begin() + inEnd};
}

// Asks for less than 0.0001 in magnitude, not for exact zeros, so very faint noise counts as
// silence.
bool IsNoiseFloor(const Samples& inSamples) {
    return std::all_of(inSamples.begin(), inSamples.end(), [](float inSample) { return std::abs(inSample) < 1e-4f; });
}

// The connection lasts only as long as this call, even if the action throws, so the slot can't
// outlive the counter that it refers to. The slot takes any arguments, which lets one helper serve
// signals of different signatures.
template <class Signal>
int CountCalls(Signal& ioSignal, const std::function<void()>& inAction) {
    int calls = 0;
    const boost::signals2::scoped_connection connection = ioSignal.connect([&calls](const auto&...) { ++calls; });
    inAction();
    return calls;
}

TEST(DocumentClip, ReadsItsPartOfTheDocument) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    // The clip is 200 samples long and begins 300 samples into its document. Reads count from the
    // clip's start, not from 5000: position 50 is document sample 300 + 50 = 350.
    const auto clip = AudioSourceSequenceClip::CreateClip(5000, 5200, 300, MakeFormat(2), test::MakeDocument(audio));
    EXPECT_THAT(Read(*clip, 50, 100, 2), ElementsAre(Cut(audio[0], 350, 450), Cut(audio[1], 350, 450)));
    // A read that starts at -1 is left alone as a whole, although nine of its ten samples would
    // fall inside the clip. 200 is the first position behind the end.
    for (const std::int64_t outside : {-1, 200})
        EXPECT_EQ(Read(*clip, outside, 10, 2), Channels(2, Samples(10, kUntouched))) << outside;

    // A busy clip does write to the buffers, unlike a read outside of it: the filler has to be
    // gone.
    clip->SetBusy(true);
    for (const Samples& samples : Read(*clip, 50, 100, 2)) EXPECT_TRUE(IsNoiseFloor(samples));
    clip->SetBusy(false);
    EXPECT_EQ(Read(*clip, 50, 100, 1), Channels{Cut(audio[0], 350, 450)});  // touches no buffer that it wasn't given
    // One buffer more than the clip has channels: the third gets silence instead of keeping its
    // filler.
    const Channels more = Read(*clip, 50, 100, 3);
    EXPECT_EQ(more[1], Cut(audio[1], 350, 450));
    EXPECT_TRUE(IsNoiseFloor(more[2]));
}

TEST(DocumentClip, TakesTheChannelsOfItsMap) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(3);
    constexpr int kNone = -1;
    // The map leads from a channel of the clip to one of the document: {0, 2} plays document
    // channel 2 in buffer 0. In heard, the index is the buffer and the value the document channel
    // expected there.
    struct Case {
        AudioClip::ChannelMap map;
        std::vector<int> heard;
    } const cases[] = {
        {{}, {0, 1, 2}},
        {{{0, 2}, {1, 0}, {2, 1}}, {2, 0, 1}},
        {{{0, 1}}, {1, kNone, kNone}},
        {{{0, 1}, {1, 1}}, {1, 1, kNone}},
        {{{0, 3}}, {0, 1, 2}},  // the document has no such channel
        {{{1, 0}}, {0, 1, 2}},  // nothing for the first one
    };
    // The cases share one clip, so each map also has to replace the one before it completely.
    const auto clip = MakeClip(test::MakeDocument(audio));
    for (const Case& c : cases) {
        clip->SetChannelMap(c.map);
        EXPECT_EQ(clip->GetAudioFormat().GetChannelCount(), 3u);
        // The clip keeps three channels under any of these maps, but its volume component has only
        // those that are heard: one for {0, 1}, two when both entries take channel 1.
        const auto heard =
            std::count_if(c.heard.begin(), c.heard.end(), [](int inSource) { return inSource != kNone; });
        EXPECT_EQ(clip->GetVolumeComponent()->GetAudioFormat().GetChannelCount(), static_cast<std::size_t>(heard));
        const Channels read = Read(*clip, 0, kLength, 3);
        for (std::size_t i = 0; i < 3; ++i)
            if (c.heard[i] == kNone)
                EXPECT_TRUE(IsNoiseFloor(read[i]));
            else
                EXPECT_EQ(read[i], audio[static_cast<std::size_t>(c.heard[i])]) << i;
    }
}

TEST(DocumentClip, KeepsItsSettingsWhenItUsesOtherChannels) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto clip = MakeClip(test::MakeDocument(audio));
    clip->SetOutputAudioFormat(MakeFormat(2));
    clip->GetVolumeComponent()->SetParam(AudioFaderComponent::kVolume, 0.25f);
    clip->GetVolumeComponent()
        ->GetAudioParameterList()
        ->GetKeyframeContainer(AudioFaderComponent::kStaticGain)
        ->InsertKeyframe(100, 0.5f, false, true);
    clip->SetMuted(true);
    const FadeParameters fadeIn{.end = 200, .fadeIn = true, .curve = 0.5f};
    clip->SetFadeInParams(fadeIn);
    const auto neighbour = MakeClip(test::MakeDocument(audio));
    clip->SetStackFadeOutParams(neighbour, {.start = 500, .end = 900});
    // Noted before the channels change, to be compared after the last of the four changes.
    const vidavad::utility::Guid volume = clip->GetVolumeComponent()->GetGuid(),
                                 pan = clip->GetPanComponent()->GetGuid();

    // The lists go from two channels to one, back to two, to the same two swapped, and to one
    // again. The swap must raise the format signal too, although the channel count stays at two.
    for (const AudioClip::ChannelList& channels : {AudioClip::ChannelList{1}, {0, 1}, {1, 0}, {0}}) {
        EXPECT_EQ(CountCalls(clip->GetFormatChangedSignal(), [&] { clip->SetPartialSourceChannels(channels); }), 1);
        EXPECT_EQ(clip->GetAudioFormat().GetChannelCount(), channels.size());
        EXPECT_EQ(clip->GetOutputComponent()->GetAudioFormat(), clip->GetAudioFormat());
        EXPECT_EQ(clip->GetVolumeComponent()->GetAudioFormat().GetChannelCount(), channels.size());
        EXPECT_FLOAT_EQ(clip->GetVolumeComponent()->GetParam(AudioFaderComponent::kVolume), 0.25f);
        EXPECT_TRUE(clip->GetVolumeComponent()->HasAutomatedParameters());
        EXPECT_TRUE(clip->IsMuted(true));
        EXPECT_EQ(clip->GetFadeInParams(), fadeIn);
        std::vector<AudioClip::FadePtr> fades;
        clip->GetFadeComponents(fades, -1);
        ASSERT_EQ(fades.size(), 3u);
        for (const auto& fade : fades) EXPECT_EQ(fade->GetAudioFormat().GetChannelCount(), channels.size());
        // The samples equal the document's although the clip is muted, faded and turned down:
        // ReadAudioData delivers them before any of these settings take effect.
        EXPECT_EQ(Read(*clip, 0, kLength, channels.size())[0], audio[channels[0]]);
    }
    EXPECT_THAT(clip->GetPartialSourceChannels(), ElementsAre(0));
    EXPECT_EQ(clip->GetVolumeComponent()->GetGuid(), volume) << "stored automation finds it";
    EXPECT_EQ(clip->GetPanComponent()->GetGuid(), pan);
}

TEST(DocumentClip, FollowsItsDocument) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeChannels(2));
    const auto clip = MakeClip(document);
    clip->SetOutputAudioFormat(MakeFormat(2));
    // Cleared first, so that the check below proves that the edit set it.
    clip->SetPreRenderDirty(false);
    EXPECT_EQ(CountCalls(clip->GetClipChangedSignal(), [&] { document->RemoveAudio(0, 100, true); }), 1);
    EXPECT_EQ(clip->GetAlert(), kClipAlert_SourceLengthChanged);
    EXPECT_TRUE(clip->IsPreRenderDirty());
    EXPECT_TRUE(clip->IsActiveAudioSourceSequenceDirty());
    // The document is down to 900 samples now, but the clip keeps its 1000. The alert tells of the
    // difference instead.
    EXPECT_EQ(clip->GetDuration(), kLength);

    EXPECT_EQ(CountCalls(clip->GetFormatChangedSignal(),
                         [&] { document->SetNewFormat(MakeFormat(6), test::MakeSelection(MakeChannels(6))); }),
              1);
    EXPECT_EQ(clip->GetAudioFormat().GetChannelCount(), 6u);
    EXPECT_FALSE(clip->GetOutputComponent());  // six channels have no place between two

    clip->SetChannelMap({{0, 4}});
    EXPECT_EQ(clip->GetVolumeComponent()->GetAudioFormat().GetChannelCount(), 1u);
    // Channel 4 is gone with the change to two channels, so the map no longer applies and both
    // channels are heard.
    document->SetNewFormat(MakeFormat(2), test::MakeSelection(MakeChannels(2)));
    EXPECT_EQ(clip->GetVolumeComponent()->GetAudioFormat().GetChannelCount(), 2u);
    EXPECT_TRUE(clip->GetOutputComponent());

    // The undo of a conversion brings back the channel, for copies made meanwhile too.
    document->SetNewFormat(MakeFormat(6), test::MakeSelection(MakeChannels(6)));
    // The choice of channel 4 has to outlast the time in which the document has only two channels.
    // Meanwhile the clip plays both; the copy is made in just that state, so it must take over the
    // remembered choice as well as the current channels.
    clip->SetPartialSourceChannels({4});
    document->SetNewFormat(MakeFormat(2), test::MakeSelection(MakeChannels(2)));
    EXPECT_EQ(clip->GetAudioFormat().GetChannelCount(), 2u);
    const auto copy = boost::dynamic_pointer_cast<AudioSourceSequenceClip>(clip->CloneClip(false));
    document->SetNewFormat(MakeFormat(6), test::MakeSelection(MakeChannels(6)));
    for (const auto& returned : {clip, copy}) {
        EXPECT_EQ(returned->GetAudioFormat().GetChannelCount(), 1u);
        EXPECT_EQ(returned->GetSourceChannel(0), 4u);
    }

    // Another document is heard at once.
    clip->SetPreRenderDirty(false);
    // Setting the document that the clip already has counts as a change too. The signal may come
    // more than once.
    EXPECT_GE(CountCalls(clip->GetClipChangedSignal(), [&] { clip->SetTrueAudioSourceSequence(document); }), 1);
    EXPECT_TRUE(clip->IsPreRenderDirty());
    document->SetNewFormat(MakeFormat(2), test::MakeSelection(MakeChannels(2)));

    // Also at once, when it was made for another format.
    const auto other = AudioSourceSequenceClip::CreateClip(0, 100, 0, MakeFormat(1), document);
    EXPECT_EQ(other->GetAudioFormat().GetChannelCount(), 2u);
}

TEST(DocumentClip, GrowsWithItsRecordingUntilItIsPunchedOut) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeChannels(1, 100));
    const auto clip = MakeClip(document, 100);
    clip->ArmForRecord(true);
    // Appends 50 samples that end at inLength: record(150) fills 100 to 150. The document starts
    // with 100, so the calls have to go up in steps of 50.
    const auto record = [&](std::int64_t inLength) { document->AddSilence(inLength - 50, inLength, false); };
    EXPECT_EQ(CountCalls(clip->GetRecordingDataAddedSignal(), [&] { record(150); }), 0);
    EXPECT_EQ(clip->GetDuration(), 150);
    EXPECT_EQ(clip->GetFadeOutParams().start, 150);
    EXPECT_EQ(clip->GetAlert(), kClipAlert_None);
    // From here on the document grows to 200 while the clip stays at 150, and the signal, silent
    // until now, is raised for the new data.
    clip->SetHasPunchOut(true);
    EXPECT_EQ(CountCalls(clip->GetRecordingDataAddedSignal(), [&] { record(200); }), 1);
    clip->OnAudioSourceSequenceRecordingDataAdded(document, 150, 50);  // its owner tells it of them, too
    EXPECT_EQ(clip->GetDuration(), 150);
}

TEST(DocumentClip, GoesOfflineWithASilentPlaceholderAndComesBack) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto document = test::MakeDocument(audio);
    // A document of another rate would play at the wrong speed.
    const auto strange = AudioSourceSequenceClip::CreateClip(0, 500, 0, MakeFormat(2, 44100), document);
    EXPECT_TRUE(strange->IsOffline());
    EXPECT_EQ(strange->GetOfflineContentID(), document->GetID());
    EXPECT_EQ(strange->GetContentDuration(), 500);
    EXPECT_EQ(strange->GetTrueAudioSourceSequence()->GetDuration(), kLength);

    const auto clip = MakeClip(document);
    // Chosen before the clip goes offline, to show that the choice survives that and the exchange
    // of the document.
    clip->SetPartialSourceChannels({1});
    EXPECT_EQ(CountCalls(clip->GetClipOfflineStatusChangedSignal(), [&] { document->SetOffline(); }), 1);
    EXPECT_TRUE(clip->IsOffline());
    EXPECT_TRUE(IsNoiseFloor(Read(*clip, 0, 100, 1)[0]));

    // The order matters: the document is replaced while the clip is still offline, so coming back
    // keeps channel 1.
    clip->SetTrueAudioSourceSequence(test::MakeDocument(audio));
    clip->SetOffline(false, true);
    EXPECT_EQ(Read(*clip, 0, kLength, 1), Channels{audio[1]});

    // Online, a new document brings its own channels; one of another rate takes the clip offline as it is.
    clip->SetTrueAudioSourceSequence(AudioSourceSequence::CreateEmpty(u"", MakeFormat(2, 44100)));
    EXPECT_TRUE(clip->IsOffline());
    EXPECT_THAT(clip->GetPartialSourceChannels(), ElementsAre(1));
    EXPECT_EQ(clip->GetAudioFormat().GetSampleRate(), 48000);
    // Without a playable document this only leaves the clip due to come back. The next document of
    // the right rate then brings it online with no further call, and with both of its channels.
    clip->SetOffline(false, true);
    EXPECT_TRUE(clip->IsOffline()) << "there is nothing that it could play";
    clip->SetTrueAudioSourceSequence(test::MakeDocument(audio));
    EXPECT_FALSE(clip->IsOffline());
    EXPECT_FALSE(clip->HasPartialSourceChannels());
    EXPECT_EQ(Read(*clip, 0, kLength, 2), audio);
}

TEST(DocumentClip, PlaysTheDocumentThatStandsInForItsOwn) {
    test::DocumentStore store;
    // An odd length, to show the rounding: 1001 * 1.5 = 1501.5 becomes 1502. The clip's own length
    // of 1000 plays no part in it.
    const auto document = test::MakeDocument(MakeChannels(1, 1001));
    const auto clip = MakeClip(document);
    clip->SetStretchParameters({.ratio = 1.5, .mode = 2});
    EXPECT_TRUE(clip->IsActiveAudioSourceSequenceDirty());
    EXPECT_EQ(clip->GetContentDuration(), 1502);
    EXPECT_EQ(clip->CloneClip(false)->GetContentDuration(), 1502);
    const Samples stretched = test::MakeNoise(1600, 9);
    // Once there is a rendered result, its real length of 1600 counts instead of the calculated
    // 1502.
    clip->SetActiveAudioSourceSequence(test::MakeDocument({stretched}));
    EXPECT_FALSE(clip->IsActiveAudioSourceSequenceDirty());
    EXPECT_EQ(clip->GetContentDuration(), 1600);
    EXPECT_EQ(Read(*clip, 0, 100, 1)[0], Cut(stretched, 0, 100));
    clip->SetStretchParameters({.ratio = 1.5, .mode = 1});  // the same result serves either mode
    EXPECT_FALSE(clip->IsActiveAudioSourceSequenceDirty());
    // Null makes the true document the proxy and drops the stretched one, so both are due again.
    clip->SetProxyAudioSourceSequence(nullptr);
    EXPECT_EQ(clip->GetActiveAudioSourceSequence(), document);
    EXPECT_TRUE(clip->IsActiveAudioSourceSequenceDirty() && clip->IsProxyAudioSourceSequenceDirty());
}

TEST(DocumentClip, CopiesSoundAndShowAlike) {
    test::DocumentStore store;
    const Channels audio = MakeChannels(2);
    const auto document = test::MakeDocument(audio);
    // Takes only channel 1, from document sample 20 on, so the first 100 samples of the copy must
    // be 20 to 119 of that channel.
    const auto clip = AudioSourceSequenceClip::CreateClip(10, 410, 20, MakeFormat(2), document, {1});
    const auto tail = MakeClip(document);
    clip->SetOutputAudioFormat(MakeFormat(2));
    clip->SetName(u"Take 3");
    clip->SetZOrder(4);
    clip->SetHue(0.5);
    clip->GetVolumeComponent()->SetParam(AudioFaderComponent::kVolume, 0.25f);
    clip->GetOutputComponent()->SetPan(-30.0);
    clip->SetFadeInParams({.end = 50, .fadeIn = true});
    clip->SetFadeOutParams({.start = 300, .end = 400});
    clip->SetTailCrossfadeClip(tail);
    clip->SetStackFadeInParams(tail, {.end = 10, .fadeIn = true});
    clip->SetMuted(true);
    clip->SetBusy(true);
    clip->SetStretchParameters({.ratio = 1.25, .mode = 0});
    vidavad::proplist::PropList property;
    property.SetValue("Answer", 42);
    const auto key = vidavad::utility::ImmutableString::CreateStatic("Notes");
    clip->SetProperty(key, property);

    const Clip::Ptr copied = clip->CloneClip(false);
    // The count is kept in the object, so a second pointer made from the raw one shares ownership
    // with the first.
    const AudioSourceSequenceClip::Ptr copy(dynamic_cast<AudioSourceSequenceClip*>(copied.get()));
    ASSERT_TRUE(copy);
    bool isThere = false;
    EXPECT_EQ(copy->GetProperty(key, isThere), property);
    EXPECT_EQ(copy->GetName(), u"Take 3");
    EXPECT_EQ(copy->GetZOrder(), 4);
    EXPECT_EQ(copy->GetAudioFormat(), clip->GetAudioFormat());
    EXPECT_FLOAT_EQ(copy->GetVolumeComponent()->GetParam(AudioFaderComponent::kVolume), 0.25f);
    EXPECT_EQ(copy->GetVolumeComponent()->GetAudioFormat(), clip->GetVolumeComponent()->GetAudioFormat());
    EXPECT_NEAR(copy->GetOutputComponent()->GetPan(), -30.0, 1e-4);
    EXPECT_EQ(copy->GetFadeInParams(), clip->GetFadeInParams());
    EXPECT_FALSE(copy->HasFadeOut());  // half of a crossfade
    EXPECT_FALSE(copy->GetTailCrossfadeClip());
    EXPECT_TRUE(copy->GetStackFadeNeighbours().empty());
    EXPECT_EQ(copy->GetStretchRatio(), 1.25);
    EXPECT_FALSE(copy->IsBusy());
    EXPECT_TRUE(copy->IsMuted(false));
    // The sound also shows that the copy isn't busy. It is unstretched in spite of the ratio of
    // 1.25, as no rendered document has been set.
    EXPECT_EQ(Read(*copy, 0, 100, 1)[0], Cut(audio[1], 20, 120));
}

}  // namespace
