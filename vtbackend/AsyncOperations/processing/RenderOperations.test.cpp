#include "vtbackend/AsyncOperations/analysis/speech/MarliskAnalyzeOperation.h"
#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include "support/ExpectSame.h"
#include "support/FullDisk.h"
#include "support/MemoryAudio.h"
#include "support/OddBlocks.h"
#include "support/TestFilter.h"
#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFadeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/ChannelMappingRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/CopyRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/InsertSilenceRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/InvertRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/NormalizeRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/RenderProcessorOperation.h"
#include "vtbackend/AsyncOperations/processing/ReverseRenderOperation.h"
#include "vtbackend/AsyncOperations/processing/SpecEditRenderOperation.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/vtc/LinearPhaseFilter.h"
#include "vtbackend/layers/vtc/OfflineBlockEffect.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/queues/AsyncQueueManager.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <thread>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;
using test::Samples;
using test::TestFilter;

constexpr std::int64_t kLength = 9000, kStart = 1234, kCount = 5000;

using Operation = boost::intrusive_ptr<AsyncSequenceRenderOperation>;
using Document = AudioSourceSequence::Ptr;

/// Its rack halves everything.
Document MakeDocumentWithRack() {
    const Document document = test::MakeDocument({test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)});
    const auto rack = document->GetAudioFilterComponentRack();
    rack->SetSlotEffect(2, TestFilter::kID, true, nullptr);
    rack->GetSlotVtComp(2)->SetParam(0, 0.5f);
    return document;
}

AudioSourceChannelGroup GetChannels(const Document& inDocument, const std::vector<std::uint64_t>& inIndices) {
    AudioSourceChannelGroup channels;
    inDocument->GetAudioSourceChannelGroup(inIndices, channels);
    return channels;
}

TestFilter::Ptr MakeFilter(float inGain, std::int64_t inLatency = 100) {
    const TestFilter::Ptr filter(new TestFilter(inLatency));
    filter->SetParameter(0, inGain);
    return filter;
}

struct Case {
    const char* name;
    std::function<Operation(const Document&, const AudioSourceChannelGroup&)> create;
    std::function<void(Samples&)> change;  // what becomes of the region of one channel
};

void Scale(Samples& ioSamples, float inGain) {
    for (float& sample : ioSamples) sample *= inGain;
}

const Case kCases[] = {
    {"rack",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new AudioEffectsRackRenderOperation(u"", u"", d, c, kStart, kCount);
     },
     [](Samples& s) { Scale(s, 0.5f); }},
    {"one effect, ahead of the rack",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new AudioFilterRenderOperation(MakeFilter(0.25f), u"", u"", d, c, kStart, kCount);
     },
     [](Samples& s) { Scale(s, 0.125f); }},
    {"fade",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         d->SetFadeParams({.start = kStart, .end = kStart + kCount, .fadeIn = true, .logarithmic = true});
         return new AudioFadeRenderOperation(u"", u"", d, c);
     },
     [](Samples& s) {
         for (std::size_t i = 0; i < s.size(); ++i) s[i] *= static_cast<float>(i) / static_cast<float>(s.size());
     }},
    {"copy",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new CopyRenderOperation(u"", u"", d, c, kStart, kCount, false);
     },
     [](Samples&) {}},
    {"invert",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new InvertRenderOperation(u"", u"", d, c, kStart, kCount, false);
     },
     [](Samples& s) { Scale(s, -1.0f); }},
    {"silence",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new InsertSilenceRenderOperation(u"", u"", d, c, kStart, kCount, 0);
     },
     [](Samples& s) { Scale(s, 0.0f); }},
    {"what no selection leaves out",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new SpecEditRenderOperation(u"", u"", d, c, kStart, kCount);
     },
     [](Samples&) {}},
    {"normalize to 50 percent",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new NormalizeRenderOperation(u"", u"", d, c, kStart, kCount, true, 50.0, false, 10.0, false, false);
     },
     [](Samples& s) {
         float peak = 0.0f;
         for (const float sample : s) peak = std::max(peak, std::fabs(sample));
         Scale(s, 0.5f / peak);
     }},
    {"remove and set the DC offset",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new NormalizeRenderOperation(u"", u"", d, c, kStart, kCount, false, 0.0, true, 10.0, false, false);
     },
     [](Samples& s) {
         double sum = 0.0, state = 0.0;
         for (const float sample : s) sum += sample;
         const double dc = std::round(sum / static_cast<double>(s.size()) * 10000.0) / 10000.0;
         const auto filter = [&](float inSample) {
             const double previous = state;
             state = inSample - dc + 0.99989739504964 * previous;
             return static_cast<float>(0.99994869752482 * (state - previous) + 0.1);
         };
         for (std::size_t i = 0; i < test::OddBlocks::kProcessing; ++i) filter(s[i]);
         for (float& sample : s) sample = filter(sample);
     }},
    {"an effect that reads and writes as it likes",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new AudioOfflineProcessRenderOperation(new vtc::OfflineBlockEffect(MakeFilter(0.25f)), u"", u"", d, c,
                                                       kStart, kCount, false, {});
     },
     [](Samples& s) { Scale(s, 0.25f); }},
    {"a processor with latency",
     [](const Document& d, const AudioSourceChannelGroup& c) {
         return new RenderProcessorOperation(vtc::LinearPhaseFilter::kID, u"", u"", d, c, kStart, kCount, 0, 0, false,
                                             false);
     },
     [](Samples&) {}},
};

class RenderOperations : public ::testing::Test {
protected:
    const test::OddBlocks mBlocks;
    test::DocumentStore mStore;
    const TestFilter::Installation mInstallation{50};
};

/// What a host hears of a document, without the fade that it still has.
Channels Render(const Document& inDocument) {
    inDocument->ClearFadeParams();
    const auto renderer =
        AudioSourceSequenceRenderer::Create(inDocument, inDocument->GetAudioFormat(), kRenderingContext_Offline);
    Channels result(inDocument->GetChannelCount());
    renderer->Start(0, kLength, 0, 1000, true, false);
    for (std::int64_t done = 0; done < kLength; done += 1000) {
        float** channels = nullptr;
        renderer->GetAudioData(done, 1000, &channels, -1, false, false, false);
        for (std::size_t c = 0; c < result.size(); ++c)
            result[c].insert(result[c].end(), channels[c], channels[c] + 1000);
    }
    renderer->Stop();
    return result;
}

TEST_F(RenderOperations, GiveWhatPlainArraysGive) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        for (const std::vector<std::uint64_t>& indices : {std::vector<std::uint64_t>{0, 1}, {1}}) {
            const Document document = MakeDocumentWithRack();
            Channels expected = test::ReadAll(*document);
            const Operation operation = c.create(document, GetChannels(document, indices));
            operation->ProcessStart(true);
            ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
            EXPECT_EQ(operation->GetProgress(), 100.0f);
            EXPECT_FALSE(document->GetAudioComponent());

            AudioSelection selection;
            operation->GetAudioData(selection);
            ASSERT_EQ(selection.size(), indices.size());
            ASSERT_TRUE(document->ReplaceAudio(selection));
            for (const std::uint64_t index : indices) {
                Samples region(expected[index].begin() + kStart, expected[index].begin() + kStart + kCount);
                c.change(region);
                std::copy(region.begin(), region.end(), expected[index].begin() + kStart);
            }
            const Channels result = test::ReadAll(*document);
            for (std::size_t i = 0; i < expected.size(); ++i) {
                ExpectSame(result[i], expected[i], 1e-5f);
                EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(i), result[i]));
            }
        }
    }
}

// Whoever hears that the work has begun may do anything with the document.
TEST_F(RenderOperations, SeeTheDocumentAsItWasWhenTheyBegan) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        const Document document = MakeDocumentWithRack();
        Samples expected = test::Read(*document, kStart, kCount)[1];
        c.change(expected);
        const Operation operation = c.create(document, GetChannels(document, {1}));
        operation->ConnectToProcessingStartedSignal(
            [&](AsyncOperation::Ptr) {
                document->GetAudioFilterComponentRack()->GetSlotVtComp(2)->SetParam(0, 0.0f);
                document->GetAudioFilterComponentRack()->ClearRack();
                document->ClearFadeParams();
                document->SetAudioComponent(nullptr);
                document->SetNewFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 44100), {});
            },
            0);
        operation->ProcessStart(true);
        ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        AudioSelection selection;
        operation->GetAudioData(selection);
        const auto result = AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
        ExpectSame(test::ReadAll(*result)[0], expected, 1e-5f);
    }
}

TEST_F(RenderOperations, ADocumentThatWasCutMeanwhileBecomesNoLongerAgain) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        for (const std::int64_t end : {kStart + 100, kStart - 100}) {
            const Document document = MakeDocumentWithRack();
            const Operation operation = c.create(document, GetChannels(document, {0, 1}));
            if (dynamic_cast<const InsertSilenceRenderOperation*>(operation.get())) continue;
            ASSERT_TRUE(document->RemoveAudio(end, kLength, true));
            operation->ProcessStart(true);
            EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
            AudioSelection selection;
            operation->GetAudioData(selection);
            EXPECT_TRUE(document->ReplaceAudio(selection));
            EXPECT_EQ(document->GetDuration(), end);
        }
    }
}

TEST_F(RenderOperations, ADocumentThatWasConvertedMeanwhileGetsNoAudioOfItsOldRate) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        const Document document = MakeDocumentWithRack();
        const Operation operation = c.create(document, GetChannels(document, {0}));
        ASSERT_TRUE(document->SetSampleRate(2 * document->GetSampleRate()));
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
    }
}

TEST_F(RenderOperations, WhatIsOnlyMutedForListeningIsThere) {
    const Document document = MakeDocumentWithRack();
    Samples expected = test::Read(*document, kStart, kCount)[0];
    Scale(expected, 0.5f);
    const auto mute = document->GetAudioSourceChannel(0)->GetMuteComp();
    ASSERT_TRUE(mute);
    mute->SetParam(AudioMuteComponent::kMute, 1.0f);
    document->SetPlayOnlySelectedFrequencies(true);
    const Operation operation(
        new AudioEffectsRackRenderOperation(u"", u"", document, GetChannels(document, {0}), kStart, kCount));
    operation->ProcessStart(true);
    AudioSelection selection;
    operation->GetAudioData(selection);
    ASSERT_TRUE(document->ReplaceAudio(selection));
    ExpectSame(test::Read(*document, kStart, kCount)[0], expected, 1e-5f);
}

// The user cancels at each moment that there is.
TEST_F(RenderOperations, ACancelLeavesTheDocumentAndAShorterResult) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        const Document document = MakeDocumentWithRack();
        const Channels before = Render(document);
        bool isCancelled = true;
        for (int moment = 0; isCancelled; ++moment) {
            const Operation operation = c.create(document, GetChannels(document, {0, 1}));
            int reports = 0;
            operation->ConnectToProgressChangedSignal([&](float inPercent, bool) {
                if (reports++ == moment && inPercent < 100.0f) operation->Cancel();
            });
            operation->ProcessStart(true);
            isCancelled = operation->GetOperationStatus() == AsyncOperation::Canceled;
            AudioSelection selection;
            operation->GetAudioData(selection);
            for (const auto& [index, channel] : selection) EXPECT_LE(channel.length, kCount);
            EXPECT_NE(isCancelled, operation->GetProgress() == 100.0f);
        }
        EXPECT_FALSE(document->GetAudioComponent());
        EXPECT_EQ(Render(document), before);
    }
}

TEST_F(RenderOperations, AFullDiskFailsThemAndLeavesTheDocument) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        const Document document = MakeDocumentWithRack();
        const Channels before = Render(document);
        const Operation operation = c.create(document, GetChannels(document, {0, 1}));
        {
            const test::FullDisk disk(0);
            operation->ProcessStart(true);
        }
        const bool writesNothing = dynamic_cast<SilenceRenderOperation*>(operation.get());
        EXPECT_EQ(operation->GetOperationStatus(), writesNothing ? AsyncOperation::Completed : AsyncOperation::Failed);
        EXPECT_FALSE(document->GetAudioComponent());
        EXPECT_EQ(Render(document), before);
    }
}

/// Throws in its second block, or as soon as it shall begin.
class Throwing : public TestFilter {
public:
    explicit Throwing(bool inAtOnce) : mAtOnce(inAtOnce) {}
    vidavad::UTF16String GetID() const override { return u"Test.Throwing"; }  // nobody can make another one
    void Resume() override {
        if (mAtOnce) throw std::runtime_error("no resources");
        TestFilter::Resume();
    }
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels& ioSilent) override {
        if (GetProcessedBlocks() > 0) throw std::runtime_error("crashed");
        TestFilter::ProcessWithMapping(inChannels, outChannels, inCount, ioSilent);
    }

private:
    const bool mAtOnce;
};

TEST_F(RenderOperations, AnEffectThatThrowsFailsThemAndLeavesTheDocument) {
    for (const bool atOnce : {false, true}) {
        for (const bool isOffline : {false, true}) {
            SCOPED_TRACE(testing::Message() << "at once " << atOnce << ", offline " << isOffline);
            const Document document = MakeDocumentWithRack();
            const Channels before = Render(document);
            const auto channels = GetChannels(document, {0, 1});
            const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> effect(new Throwing(atOnce));
            Operation operation;
            if (isOffline)
                operation = new AudioOfflineProcessRenderOperation(new vtc::OfflineBlockEffect(effect), u"", u"",
                                                                   document, channels, kStart, kCount, false, {});
            else
                operation = new AudioFilterRenderOperation(effect, u"", u"", document, channels, kStart, kCount);
            operation->ProcessStart(true);
            EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
            EXPECT_FALSE(document->GetAudioComponent());
            EXPECT_EQ(Render(document), before);
        }
    }
}

// It was made for stereo.
TEST_F(RenderOperations, OneEffectTakesTheChannelsOfTheDocument) {
    for (const std::size_t channelCount : {1, 6}) {
        for (const char16_t* id : {lumaudiofilters::kParametricEQID, lumaudiofilters::kHardLimiterID}) {
            const Channels audio(channelCount, test::MakeNoise(kLength, 1));
            const Document document = test::MakeDocument(audio);
            std::vector<std::uint64_t> indices(channelCount);
            std::iota(indices.begin(), indices.end(), 0);
            const Operation operation(new AudioFilterRenderOperation(lumaudiofilterhost::utility::CreateAudioFilter(id),
                                                                     u"", u"", document, GetChannels(document, indices),
                                                                     0, kLength));
            operation->ProcessStart(true);
            ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
            AudioSelection selection;
            operation->GetAudioData(selection);
            document->ReplaceAudio(selection);
            for (const Samples& channel : test::ReadAll(*document)) ExpectSame(channel, audio[0], 0.15f);
        }
    }
}

TEST_F(RenderOperations, OneEffectIsHeardByNobodyElse) {
    const Document document = MakeDocumentWithRack();
    const Channels before = Render(document);
    Channels meanwhile;
    const Operation operation(new AudioFilterRenderOperation(MakeFilter(0.25f), u"", u"", document,
                                                             GetChannels(document, {0, 1}), kStart, kCount));
    operation->ConnectToProgressChangedSignal([&](float, bool) {
        if (meanwhile.empty()) meanwhile = Render(document);
    });
    operation->ProcessStart(true);
    EXPECT_EQ(meanwhile, before);
}

TEST_F(RenderOperations, AnEffectThatCannotServeTheDocumentFailsWithAReason) {
    constexpr std::size_t kMost = zodedezezuriz::kMostChannels;
    const Document document = test::MakeDocument(Channels(kMost + 1, test::MakeNoise(100, 1)));
    const auto channels = GetChannels(document, {0, kMost});
    const auto rack = document->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    const auto run = [](const Operation& inOperation) {
        inOperation->ProcessStart(true);
        return std::pair(inOperation->GetOperationStatus(), inOperation->GetOperationError().GetErrorText().empty());
    };
    const auto applyRack = [&] {
        return run(new AudioEffectsRackRenderOperation(u"", u"", document, channels, 0, 100));
    };
    EXPECT_EQ(run(new AudioFilterRenderOperation(MakeFilter(0.25f), u"", u"", document, channels, 0, 100)),
              std::pair(AsyncOperation::Failed, false));
    EXPECT_EQ(applyRack(), std::pair(AsyncOperation::Failed, false));
    rack->SetSlotPower(0, false);
    EXPECT_EQ(applyRack(), std::pair(AsyncOperation::Completed, true));
}

TEST_F(RenderOperations, ARackWithAnEffectThatIsNotInstalledFailsWithItsName) {
    const Document document = MakeDocumentWithRack();
    const auto rack = document->GetAudioFilterComponentRack();
    const std::uint32_t slot = rack->GetNextFreeSlot(0);
    const AudioFilterComponent::Ptr missing(new AudioFilterComponent(document->GetAudioFormat()));
    missing->SetVtComponent(new lumaudiofilterhost::AudioFilterProxy(u"Test.Missing", u"Old Reverb", 0, false));
    rack->SetSlotInfo(slot, {missing, true}, false, nullptr);
    for (const bool isOn : {true, false}) {
        rack->SetSlotPower(slot, isOn);
        const Operation operation(
            new AudioEffectsRackRenderOperation(u"", u"", document, GetChannels(document, {0, 1}), kStart, kCount));
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), isOn ? AsyncOperation::Failed : AsyncOperation::Completed);
        const auto text = operation->GetOperationError().GetErrorText();
        EXPECT_EQ(text.find(u"Old Reverb") != text.npos, isOn);
    }
}

TEST_F(RenderOperations, OnlyTheSelectedFrequenciesChange) {
    const Document document = MakeDocumentWithRack();
    document->SetSpecEditRange(kStart, kCount, 2000.0, 6000.0);
    const Samples whole = test::Read(*document, kStart, kCount)[0];
    const auto render = [&](AsyncSequenceRenderOperation* inOperation) {
        const Operation operation(inOperation);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        AudioSelection selection;
        operation->GetAudioData(selection);
        const auto result = AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
        return test::Read(*result, 0, kCount)[0];
    };
    const auto channels = GetChannels(document, {0});
    const Samples selected = render(new CopyRenderOperation(u"", u"", document, channels, kStart, kCount, true));
    const boost::intrusive_ptr<SpecEditRenderOperation> edit(
        new SpecEditRenderOperation(u"", u"", document, channels, kStart, kCount));
    edit->Initialize(true, false);
    const Samples rest = render(edit.get());
    ASSERT_GT(*std::max_element(selected.begin(), selected.end()), 0.1f);

    const auto combine = [&](float inGain) {
        Samples result;
        for (std::size_t i = 0; i < rest.size(); ++i) result.push_back(rest[i] + inGain * selected[i]);
        return result;
    };
    ExpectSame(combine(1.0f), whole, 1e-5f);
    ExpectSame(render(new InvertRenderOperation(u"", u"", document, channels, kStart, kCount, true)), combine(-1.0f),
               1e-5f);
    ExpectSame(render(new AudioOfflineProcessRenderOperation(new vtc::OfflineBlockEffect(MakeFilter(0.25f)), u"", u"",
                                                             document, channels, kStart, kCount, true, {})),
               combine(0.25f), 1e-5f);
    ExpectSame(render(new RenderProcessorOperation(vtc::LinearPhaseFilter::kID, u"", u"", document, channels, kStart,
                                                   kCount, 0, 0, false, true)),
               whole, 1e-5f);
    float peak = 0.0f;
    for (const float sample : selected) peak = std::max(peak, std::fabs(sample));
    ExpectSame(render(new NormalizeRenderOperation(u"", u"", document, channels, kStart, kCount, true, 50.0, false, 0.0,
                                                   false, true)),
               combine(0.5f / peak), 1e-5f);
}

TEST_F(RenderOperations, ANormalizedChannelOutlivesSamplesThatAreNoNumbers) {
    constexpr float kInfinite = std::numeric_limits<float>::infinity();
    Samples samples = test::MakeNoise(kLength);
    Scale(samples, 0.25f);
    samples[2000] = kInfinite;
    samples[3000] = std::nanf("");
    const Document document = test::MakeDocument({samples});
    for (const bool removesDC : {false, true}) {
        const Operation operation(new NormalizeRenderOperation(u"", u"", document, GetChannels(document, {0}), 0,
                                                               kLength, true, 100.0, removesDC, 0.0, false, false));
        operation->ProcessStart(true);
        AudioSelection selection;
        operation->GetAudioData(selection);
        const auto result = AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
        const Samples normalized = test::ReadAll(*result)[0];
        for (const std::size_t i : {std::size_t{100}, std::size_t{2500}, std::size_t{8000}})
            EXPECT_NEAR(normalized[i], samples[i] * 4.0f, 0.05f) << removesDC << i;
        EXPECT_EQ(std::isfinite(normalized[2000]), removesDC);
    }
}

TEST_F(RenderOperations, AnEmptyRegionGivesNothing) {
    const Document document = MakeDocumentWithRack();
    const auto channels = GetChannels(document, {0, 1});
    const std::pair<AsyncSequenceRenderOperation*, float> operations[] = {
        {new AudioEffectsRackRenderOperation(u"", u"", document, channels, kStart, 0), 0.0f},
        {new AudioFadeRenderOperation(u"", u"", document, channels), 100.0f},
        {new AudioFilterRenderOperation(MakeFilter(1.0f), u"", u"", document, channels, kStart, 0), 100.0f},
        {new CopyRenderOperation(u"", u"", document, channels, kStart, 0, false), 100.0f},
        {new NormalizeRenderOperation(u"", u"", document, channels, kStart, 0, true, 100.0, true, 0.0, true, false),
         100.0f},
    };
    for (const auto& [pointer, progress] : operations) {
        const Operation operation(pointer);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(operation->GetProgress(), progress);
        AudioSelection selection;
        operation->GetAudioData(selection);
        EXPECT_TRUE(selection.empty());
    }
}

// A channel that was taken out leaves a gap in the indices, but none in what is rendered.
TEST_F(RenderOperations, KnowTheChannelsOfADocumentThatLacksOne) {
    const Document document = test::MakeDocument(
        Channels{Samples(kLength, 0.1f), Samples(kLength, 0.2f), Samples(kLength, 0.3f), Samples(kLength, 0.4f)});
    ASSERT_TRUE(document->RemoveAudioSourceChannel(1));
    const auto channels = GetChannels(document, {1, 3});
    const Operation operation(new AudioEffectsRackRenderOperation(u"", u"", document, channels, kStart, kCount));
    operation->ProcessStart(true);
    ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    AudioSelection selection;
    operation->GetAudioData(selection);
    ASSERT_EQ(selection.size(), 1u);
    EXPECT_EQ(selection.begin()->first, 3u);
    Samples samples(10);
    selection.begin()->second.blocks->begin()->second->GetAudioData(kStart, 10, samples.data());
    EXPECT_EQ(samples, Samples(10, 0.4f));
}

/// Writes twice the region, later by an adjustment.
class Doubling : public AsyncSequenceRenderOperation {
public:
    Doubling(const Document& inDocument, std::int64_t inStart, std::int64_t inAdjust)
        : AsyncSequenceRenderOperation(u"", u"", inDocument, inStart, 100), mAdjust(inAdjust) {}

protected:
    void DoProcess() override {
        Samples samples(200, 0.5f);
        float* const channels[] = {samples.data(), samples.data()};
        GetResult().Write(0, 200, channels);
        SetStartAdjust(mAdjust);
    }

private:
    const std::int64_t mAdjust;
};

TEST_F(RenderOperations, TheResultLiesWhereItWasMovedTo) {
    const Document document = MakeDocumentWithRack();
    const struct {
        std::int64_t start, adjust, resultStart;
    } kRows[] = {{1000, 0, 1000}, {1000, -30, 970}, {1000, 30, 1030}, {10, -30, 0}};
    for (const auto& row : kRows) {
        const Operation operation(new Doubling(document, row.start, row.adjust));
        AudioSelection selection;
        operation->GetAudioData(selection);
        EXPECT_TRUE(selection.empty());  // before it has run
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetFinalLength(), 200);
        operation->GetAudioData(selection);
        EXPECT_EQ(selection.at(1).startTime, row.resultStart);
        EXPECT_EQ(selection.at(1).length, 200);
        EXPECT_EQ(operation->GetStart() + operation->GetStartAdjust(), row.resultStart);
        EXPECT_EQ(selection.at(1).peakData->GetStartOffset(), row.resultStart);
        EXPECT_EQ(selection.at(1).peakData->GetEndOffset(), row.resultStart + 200);
    }
}

TEST_F(RenderOperations, ADocumentGoesIntoAnotherLayout) {
    const Document document = test::MakeDocument({Samples(kLength, 0.25f), Samples(kLength, 0.5f)});
    const Document target = test::MakeDocument(Channels(6, Samples(10)));
    const boost::intrusive_ptr<ChannelMappingRenderOperation> operation(
        new ChannelMappingRenderOperation(u"", u"", GetChannels(target, {0, 1, 2, 3, 4, 5})));
    operation->SetAudioSourceSequence(document);
    operation->ProcessStart(true);
    ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    AudioSelection selection;
    operation->GetAudioData(selection);
    ASSERT_EQ(selection.size(), 6u);
    const auto result = AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
    EXPECT_EQ(result->GetDuration(), kLength);
    EXPECT_EQ(result->GetChannelLayout(), target->GetChannelLayout());
    const Channels samples = test::ReadAll(*result);
    ExpectSame(samples[0], Samples(kLength, 0.25f), 1e-5f);
    ExpectSame(samples[1], Samples(kLength, 0.5f), 1e-5f);

    const boost::intrusive_ptr<AsyncOperation> without(new ChannelMappingRenderOperation(u"", u"", {}));
    without->ProcessStart(true);
    EXPECT_EQ(without->GetOperationStatus(), AsyncOperation::Failed);
}

TEST_F(RenderOperations, AudioIsTurnedBackToFront) {
    const Samples noise = test::MakeNoise(2 * test::OddBlocks::kProcessing + 10);
    const boost::intrusive_ptr<test::MemoryAudio> input(new test::MemoryAudio({noise, Samples(noise.size(), 1.0f)}));
    const boost::intrusive_ptr<test::MemoryAudio> output(new test::MemoryAudio(2, noise.size()));
    const auto run = [&] {
        const boost::intrusive_ptr<AsyncOperation> operation(
            new ReverseRenderOperation(input, output, static_cast<std::int64_t>(noise.size())));
        operation->ProcessStart(true);
        return operation->GetOperationStatus();
    };
    EXPECT_EQ(run(), AsyncOperation::Completed);
    EXPECT_EQ(output->channels[0], Samples(noise.rbegin(), noise.rend()));
    output->failsFrom = 1000;
    EXPECT_EQ(run(), AsyncOperation::Failed);
}

TEST_F(RenderOperations, WhoKeepsAnOperationThatIsOverKeepsNoAudioInUse) {
    struct Source : test::MemoryAudio {
        explicit Source(bool& outIsLetGo) : MemoryAudio(1, 100), isLetGo(outIsLetGo) {}
        ~Source() override { isLetGo = true; }
        bool& isLetGo;
    };
    bool isLetGo[3] = {};
    const boost::intrusive_ptr<test::MemoryAudio> output(new test::MemoryAudio(1, 100));
    const boost::intrusive_ptr<AsyncOperation> operations[] = {
        new ReverseRenderOperation(new Source(isLetGo[0]), output, 100),
        new MarliskAnalyzeOperation(new Source(isLetGo[1]), new Source(isLetGo[2]), output, 100, 100, 0, 0, 0, false)};
    for (const auto& operation : operations) operation->ProcessStart(true);
    EXPECT_THAT(isLetGo, testing::Each(true));
}

TEST_F(RenderOperations, AProcessorGetsTheAudioAroundTheRegion) {
    const Document document = MakeDocumentWithRack();
    const struct {
        std::int64_t leadIn, leadOut, start, length;
    } kRows[] = {{100, 200, kStart - 100, kCount + 300}, {5000, 5000, 0, kLength}};
    for (const auto& row : kRows) {
        const boost::intrusive_ptr<RenderProcessorOperation> operation(
            new RenderProcessorOperation(vtc::LinearPhaseFilter::kID, u"", u"", document, GetChannels(document, {1}),
                                         kStart, kCount, row.leadIn, row.leadOut, true, false));
        EXPECT_EQ(operation->GetRenderStart(), row.start);
        EXPECT_EQ(operation->GetRenderLength(), row.length);
        operation->ProcessStart(true);
        AudioSelection selection;
        operation->GetAudioData(selection);
        EXPECT_EQ(selection.at(1).startTime, row.start);
        EXPECT_EQ(selection.at(1).length, row.length);
        std::vector<int> mask;
        operation->GetChannelMask(mask);
        EXPECT_EQ(mask, (std::vector<int>{0, 1}));
    }
    const Document right = AudioSourceSequence::CreateByCopy(document, std::vector<std::uint64_t>{1});
    std::vector<int> mask;
    RenderProcessorOperation(vtc::LinearPhaseFilter::kID, u"", u"", right, GetChannels(right, {0}), 0, 100, 0, 0, true,
                             false)
        .GetChannelMask(mask);
    EXPECT_EQ(mask, std::vector<int>{1});
    const Operation unknown(new RenderProcessorOperation("Nobody's", u"", u"", document, GetChannels(document, {1}),
                                                         kStart, kCount, 0, 0, true, false));
    unknown->ProcessStart(true);
    EXPECT_EQ(unknown->GetOperationStatus(), AsyncOperation::Failed);
    EXPECT_FALSE(unknown->GetOperationError().GetErrorText().empty());
}

/// Runs on a worker, as in an application, while the main loop turns.
void RunOnWorker(test::DocumentStore& ioStore, AsyncOperation& ioOperation, const std::function<void()>& inMeanwhile) {
    std::atomic<bool> isDone{false};
    std::thread worker([&] {
        ioOperation.ProcessStart(true);
        isDone = true;
    });
    ioStore.PumpUntil([&] {
        inMeanwhile();
        return isDone.load();
    });
    worker.join();
}

TEST(RenderOperationsThreads, RunBesideTheMainThreadAndEndWhenItSaysSo) {
    const test::OddBlocks blocks;
    test::DocumentStore store;
    const TestFilter::Installation installation(50);
    const Document document = MakeDocumentWithRack();
    const Channels before = Render(document);
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        for (int patience = 0; patience < 5; ++patience) {
            const Operation operation = c.create(document, GetChannels(document, {0, 1}));
            int turns = 0;
            const bool isAborted = patience == 2;
            RunOnWorker(store, *operation, [&] {
                if (++turns != 3 * patience) return;
                isAborted ? operation->EmergencyAbort() : operation->Cancel();
            });
            EXPECT_GE(operation->GetOperationStatus(), AsyncOperation::Completed);
            EXPECT_NE(operation->GetOperationStatus(), AsyncOperation::Failed);
            EXPECT_FALSE(document->GetAudioComponent());
        }
    }
    EXPECT_EQ(Render(document), before);
}

/// Of any kind, also one that can't be copied.
TEST(RenderOperationsThreads, OneEffectServesSeveralOperationsAtOnce) {
    test::DocumentStore store;
    const Samples noise = test::MakeNoise(50000, 1);
    const auto make = [&](const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect) -> Operation {
        const Document document = test::MakeDocument({noise});
        const auto channels = GetChannels(document, {0});
        if (boost::dynamic_pointer_cast<vtc::OfflineBlockEffect>(inEffect))
            return new AudioOfflineProcessRenderOperation(inEffect, u"", u"", document, channels, 0, 50000, false, {});
        return new AudioFilterRenderOperation(inEffect, u"", u"", document, channels, 0, 50000);
    };
    AsyncQueueManager::Initialize(4);
    for (const bool isOffline : {false, true}) {
        for (const bool canBeCopied : {false, true}) {
            SCOPED_TRACE(testing::Message() << "offline " << isOffline << ", copied " << canBeCopied);
            std::optional<TestFilter::Installation> installation;
            if (canBeCopied) installation.emplace(50);
            boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> effect = MakeFilter(0.25f);
            if (isOffline) effect = new vtc::OfflineBlockEffect(effect);
            std::vector<Operation> operations;
            for (int i = 0; i < 4; ++i) {  // the first may run while the others are made
                operations.push_back(make(effect));
                AsyncQueueManager::Queue(operations.back(), AsyncQueueManager::General);
                store.Pump();
            }
            for (const Operation& operation : operations) {
                store.PumpUntil([&] { return operation->GetOperationStatus() >= AsyncOperation::Completed; });
                if (!isOffline && !canBeCopied && operation->GetOperationStatus() == AsyncOperation::Failed) continue;
                EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
                AudioSelection selection;
                operation->GetAudioData(selection);
                Samples expected = noise;
                Scale(expected, 0.25f);
                ExpectSame(test::ReadAll(*AudioSourceSequence::Create(u"", selection,
                                                                      zodedezezuriz::kAudioSampleType_Float32))[0],
                           expected, 1e-6f);
            }
        }
    }
    AsyncQueueManager::Terminate();
}

TEST(RenderOperationsThreads, AFadeIsTheOneThatTheOperationWasMadeFor) {
    test::DocumentStore store;
    const Document document = test::MakeDocument({Samples(kLength, 1.0f)});
    document->SetFadeParams({.start = 0, .end = 1000, .fadeIn = true, .logarithmic = true});
    const Operation operation(new AudioFadeRenderOperation(u"", u"", document, GetChannels(document, {0})));
    document->ClearFadeParams();
    RunOnWorker(store, *operation, [] {});
    AudioSelection selection;
    operation->GetAudioData(selection);
    ASSERT_TRUE(document->ReplaceAudio(selection));
    const Samples faded = test::ReadAll(*document)[0];
    ASSERT_EQ(faded.size(), static_cast<std::size_t>(kLength));
    EXPECT_NEAR(faded[400], 0.4f, 1e-5f);
    EXPECT_EQ(faded[1000], 1.0f);
}

}  // namespace
}  // namespace vtb
