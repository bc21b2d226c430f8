// What applications copy from examples/host, used as they use it.
#include "host/Host.h"
#include "support/ChildProcess.h"
#include "support/DocumentPlayer.h"
#include "support/Documents.h"
#include "support/FormatFolder.h"
#include "support/Patience.h"
#include "support/Studio.h"
#include "support/TestFilter.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/metadata/ChunkBytes.h"
#include "vtbackend/metadata/MetadataResourceBuffer.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <thread>

using namespace vtb;
using test::operator+;

namespace {

constexpr int kRate = 48000;

struct Folders {
    Folders() { formats.AddWave(); }

    test::TempFolder folder;
    test::FormatFolder formats;
};

class HostThreads : public ::testing::Test, protected Folders, protected test::Studio {
protected:
    HostThreads() : Studio(folder.Path()) {}

    /// With a marker in each second, a loop between the second and the third, and recorded at the thousandth.
    static host::Media MakeMedia(std::size_t inChannels = 2, std::int64_t inSeconds = 4) {
        const host::Media media(test::MakeDocument(test::MakeChannels(inChannels, inSeconds * kRate)));
        for (std::int64_t i = 0; i < inSeconds; ++i)
            media.markers->AddMarker(new Marker(u"", kMarkerType_Cue, i * kRate + kRate / 2, 0, u""));
        media.metadata->SetBwfTimeOffset(1000 * kRate);
        ChunkWriter loop("smpl", std::endian::little);
        loop.AddZeros(28);
        for (const std::uint32_t number : {1, 0, 0, 0, 3 * kRate / 2, 5 * kRate / 2 - 1, 0, 0}) loop.Add(number, 4);
        media.settings->SetMetadata({loop.Finish(MetadataResource::GetGenericWaveMetadataResourceID(), nullptr)});
        return media;
    }
    /// Its start and end. Empty without one.
    static std::vector<std::int64_t> GetLoop(const host::Media& inMedia) {
        FerroAudioFileSettings::MetadataList chunks;
        inMedia.settings->GetMetadata(chunks);
        const ChunkReader chunk(*chunks.front(), std::endian::little);
        if (chunk.GetNumber(36, 4) == 0u) return {};
        return {chunk.GetNumber(52, 4).value(), chunk.GetNumber(56, 4).value() + std::int64_t(1)};
    }
    static std::vector<std::int64_t> GetMarkers(const host::Media& inMedia) {
        std::vector<std::int64_t> starts;
        for (const Marker::Ptr& marker : inMedia.markers->GetAllMarkers()) starts.push_back(marker->GetStart());
        return starts;
    }
    static std::int64_t GetTimecode(const host::Media& inMedia) {
        std::int64_t time = -1;
        inMedia.metadata->GetBwfTimeOffset(time);
        return time;
    }

    const test::TestFilter::Installation effect;
};

/// The last two seconds of four take four.
class Slowing : public AsyncSequenceRenderOperation {
public:
    explicit Slowing(const host::Document& inDocument)
        : AsyncSequenceRenderOperation(u"", u"", inDocument, 2 * kRate, 2 * kRate) {}

protected:
    void DoProcess() override {
        test::Samples samples(4 * kRate);
        float* const channels[] = {samples.data(), samples.data()};
        GetResult().Write(0, 4 * kRate, channels);
    }
};

TEST_F(HostThreads, MarkersLoopsFadeAndTimecodeStayWithTheirSound) {
    constexpr std::int64_t kHalf = kRate / 2;
    struct Case {
        const char* name;
        std::function<void(const host::Media&)> edit;
        std::vector<std::int64_t> markers;  // in half seconds
        std::int64_t timecode;              // the same
        std::vector<std::int64_t> loop;
        std::array<std::int64_t, 2> fade;  // of the last second
    };
    const auto silence = [](std::int64_t inSeconds) {
        return host::Media(test::MakeDocument(test::Channels(2, test::Samples(inSeconds * kRate))));
    };
    const Case cases[] = {
        {"cut at the start", [](const auto& i) { host::Cut(i, 0, kRate); }, {1, 3, 5}, 2002, {1, 3}, {4, 6}},
        {"cut in the middle", [](const auto& i) { host::Cut(i, kRate, 3 * kRate); }, {1, 3}, 2000, {}, {2, 4}},
        {"cut beyond the end",
         [](const auto& i) { host::Cut(i, 3 * kRate, 9 * kRate); },
         {1, 3, 5},
         2000,
         {3, 5},
         {0, 0}},
        {"put before it",
         [&](const auto& i) { host::Paste(i, 0, 0, silence(2), 0); },
         {5, 7, 9, 11},
         1996,
         {7, 9},
         {10, 12}},
        {"replaced",
         [&](const auto& i) { host::Paste(i, kRate, 2 * kRate, silence(2), 0); },
         {1, 7, 9},
         2000,
         {6, 7},
         {8, 10}},
        {"its own start behind it",
         [](const auto& i) { host::Paste(i, 4 * kRate, 5 * kRate, i, 0); },
         {1, 3, 5, 7, 9, 11, 13, 15},
         2000,
         {3, 5},
         {6, 8}},
        {"joined",
         [](const auto& i) { host::Append(i, MakeMedia(1, 1), 0).Wait(); },
         {1, 3, 5, 7, 9},
         2000,
         {3, 5},
         {6, 8}},
        {"another sample rate",
         [](const auto& i) { host::Convert(i, kRate / 2, i.document->GetChannelLayout()).Wait(); },
         {0, 1, 2, 3},
         1000,
         {1, 2},
         {3, 4}},
        {"slower",
         [](const auto& i) { host::Apply(i, new Slowing(i.document)).Wait(); },
         {1, 3, 6, 10},
         2000,
         {3, 6},
         {8, 12}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const host::Media media = MakeMedia();
        media.document->SetFadeParams({.start = 3 * kRate, .end = 4 * kRate});
        const host::State before = host::Keep(media);
        const test::Channels audio = test::ReadAll(*media.document);
        c.edit(media);
        std::vector<std::int64_t> markers, loop;
        for (const std::int64_t start : GetMarkers(media)) markers.push_back(start / kHalf);
        for (const std::int64_t place : GetLoop(media)) loop.push_back(place / kHalf);
        EXPECT_EQ(markers, c.markers);
        EXPECT_EQ(loop, c.loop);
        EXPECT_EQ(GetTimecode(media), c.timecode * kHalf);
        const FadeParameters fade = media.document->GetFadeParams();
        EXPECT_EQ((std::array{fade.start / kHalf, fade.end / kHalf}), c.fade);
        EXPECT_FALSE(host::SoundTheSame(host::Keep(media), before));

        host::Restore(media, before);
        EXPECT_TRUE(host::SoundTheSame(host::Keep(media), before));
        EXPECT_TRUE(test::ReadAll(*media.document) == audio);
        EXPECT_EQ(GetMarkers(media), GetMarkers(MakeMedia()));
        EXPECT_EQ(GetLoop(media), GetLoop(MakeMedia()));
        EXPECT_EQ(GetTimecode(media), 1000 * kRate);
    }
}

TEST_F(HostThreads, WhatIsPutBehindAFadeOutIsHeardAndSaved) {
    const host::Media media = MakeMedia(1), other = MakeMedia(1, 1);
    media.document->SetFadeParams({.start = 3 * kRate, .end = 4 * kRate});
    host::Append(media, other, 100).Wait();
    host::ApplyEffects(media).Wait();
    constexpr std::int64_t kHalf = kRate / 2;
    const std::int64_t end = media.document->GetDuration();
    const test::Channels saved = test::Read(*media.document, end - kHalf, kHalf);
    EXPECT_TRUE(saved == test::Read(*other.document, kRate - kHalf, kHalf));
    EXPECT_LT(std::abs(test::Read(*media.document, 4 * kRate - 110, 1)[0][0]), 0.01f);
}

/// Somebody records over the end of a song or behind it, cuts something meanwhile, and takes that back.
TEST_F(HostThreads, AFadeStaysOffWhatIsRecordedWhateverIsTakenBack) {
    for (const std::int64_t start : {7 * kRate / 2, 4 * kRate}) {
        SCOPED_TRACE(start);
        const host::Media media = MakeMedia(1);
        AudioSourceSequence& document = *media.document;
        document.SetFadeParams({.start = 3 * kRate, .end = 4 * kRate});
        const AudioSourceSequence::TakeSources sources{
            {0, AudioSource::Create(test::MakeAudioFile({test::MakeNoise(2 * kRate)}), 0)}};
        document.BeginTake(sources, start);
        const host::State before = host::Keep(media);
        host::Cut(media, 0, kRate);
        const pk::PeakData::Ptr peaks(new pk::PeakData);
        peaks->Append(0, 2 * kRate, {{-0.5f, 0.5f}});
        EXPECT_TRUE(document.GrowTake(sources, {peaks}));
        document.EndTake(sources);
        host::Restore(media, before);
        EXPECT_EQ(document.GetDuration(), start + 2 * kRate);
        const FadeParameters fade = document.GetFadeParams();
        EXPECT_EQ(fade.start, 3 * kRate);
        EXPECT_EQ(fade.end, start);
        EXPECT_EQ(fade.silenceEnd, start);
    }
}

TEST_F(HostThreads, ARegionGrowsByWhatIsPutIntoIt) {
    struct Case {
        std::int64_t place, start, length;  // in seconds
    };
    for (const auto& [place, start, length] : {Case{1, 2, 2}, Case{2, 1, 3}, Case{3, 1, 2}}) {
        const host::Media media = MakeMedia();
        const Marker::Ptr region(new Marker(u"", kMarkerType_Cue, kRate, 2 * kRate, u""));
        media.markers->AddMarker(region);
        host::Paste(media, place * kRate, place * kRate, MakeMedia(2, 1), 0);
        EXPECT_EQ(region->GetStart(), start * kRate);
        EXPECT_EQ(region->GetLength(), length * kRate);
    }
}

TEST_F(HostThreads, OneStepOfUndoBringsBackWhatIsHeard) {
    const host::Media media = MakeMedia();
    AudioSourceSequence& document = *media.document;
    document.SetMasterGain(-6);
    document.SetFadeParams({.start = 0, .end = 100, .fadeIn = true});
    document.GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    document.GetAudioFilterComponentRack()->GetSlotVtComp(0)->SetParam(0, 0.5f);
    const host::State before = host::Keep(media);
    const auto mono = zodedezezuriz::CreateMonoChannelLayout();
    for (const auto& edit : {std::function([&] { return host::ApplyEffects(media); }),
                             std::function([&] { return host::Convert(media, kRate / 2, mono); })}) {
        edit().Wait();
        host::Restore(media, before);
        EXPECT_TRUE(host::SoundTheSame(host::Keep(media), before));
        EXPECT_NEAR(document.GetMasterGain(), -6, 1e-5);
        EXPECT_EQ(document.GetFadeParams().end, 100);
        EXPECT_EQ(document.GetAudioFilterComponentRack()->GetSlotVtComp(0)->GetParam(0), 0.5f);
        EXPECT_EQ(document.GetChannelCount(), 2u);
    }
    // A conversion changes the format, and nothing else.
    host::Convert(media, kRate / 2, mono).Wait();
    EXPECT_NEAR(document.GetMasterGain(), -6, 1e-5);
    EXPECT_EQ(document.GetFadeParams().end, 50);
    EXPECT_TRUE(document.GetAudioFilterComponentRack()->HasSlotEffects());
}

TEST_F(HostThreads, WorkRefusesWhatSomebodyHasEditedMeanwhile) {
    const auto mono = zodedezezuriz::CreateMonoChannelLayout();
    const host::Media media = MakeMedia();
    for (const auto& makeWork : {std::function([&] { return host::ApplyEffects(media); }),
                                 std::function([&] { return host::Level(media, -1); }),
                                 std::function([&] { return host::Convert(media, kRate, mono); })}) {
        std::future<void> result;
        makeWork().Start([&](std::future<void> inResult) { result = std::move(inResult); });
        host::Cut(media, 0, 1000);
        const host::State edited = host::Keep(media);
        host::RunMainLoopUntil([&] { return result.valid(); });
        EXPECT_THROW(result.get(), std::runtime_error);
        EXPECT_TRUE(host::SoundTheSame(host::Keep(media), edited));

        // An edit that is undone once the work has begun is part of what that has read.
        host::Work<> work = makeWork();
        work.operation->ConnectToProcessingStartedSignal([&](const auto&) { host::Restore(media, edited); }, 1);
        std::move(work).Start([&](std::future<void> inResult) { result = std::move(inResult); });
        host::Cut(media, 0, 1000);
        host::RunMainLoopUntil([&] { return result.valid(); });
        EXPECT_THROW(result.get(), std::runtime_error);
        EXPECT_TRUE(host::SoundTheSame(host::Keep(media), edited));
    }
}

TEST_F(HostThreads, TheRoomAheadOfATakeIsNoSound) {
    const host::Media media = MakeMedia(), other = MakeMedia();
    const auto source = CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 1, 0);
    media.document->BeginTake({{0, source}}, kRate);
    media.document->ReserveRoom({{0, source}}, 10 * kRate);
    host::Paste(other, 0, 0, media, 0);
    EXPECT_EQ(GetMarkers(other).back(), 4 * kRate + GetMarkers(media).back());
}

/// It would be one thing up to the moment in which the work on it began, and another one from there on. None of its
/// samples has been written yet.
TEST_F(HostThreads, NothingReplacesWhatIsBeingRecorded) {
    for (const auto& makeWork : {std::function([](const host::Media& i) { return host::ApplyEffects(i); }),
                                 std::function([](const host::Media& i) { return host::Level(i, -1); })}) {
        const host::Media media = MakeMedia();
        const host::State before = host::Keep(media);
        std::future<void> result;
        makeWork(media).Start([&](std::future<void> inResult) { result = std::move(inResult); });
        const auto source = CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 1, 0);
        media.document->BeginTake({{0, source}}, kRate);
        host::RunMainLoopUntil([&] { return result.valid(); });
        EXPECT_THROW(result.get(), std::runtime_error);
        EXPECT_TRUE(host::SoundTheSame(host::Keep(media), before));
        media.document->EndTake({{0, source}});
        makeWork(media).Wait();
    }
}

/// None of its samples has been written yet.
TEST_F(HostThreads, NothingThatIsRecordedIsConverted) {
    const host::Media media = MakeMedia();
    std::future<void> result;
    host::Convert(media, kRate / 2, media.document->GetChannelLayout()).Start([&](std::future<void> inResult) {
        result = std::move(inResult);
    });
    const auto hold = media.document->HoldFormat();
    host::RunMainLoopUntil([&] { return result.valid(); });
    EXPECT_THROW(result.get(), std::runtime_error);
    EXPECT_EQ(media.document->GetSampleRate(), kRate);
}

TEST_F(HostThreads, NothingMakesAnEmptyDocumentLonger) {
    const host::Media media(
        AudioSourceSequence::CreateEmpty(u"", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, kRate)));
    host::Fade(media, {.start = 0, .end = 1000, .fadeIn = true}).Wait();
    host::Level(media, -1).Wait();
    host::ApplyEffects(media).Wait();
    EXPECT_EQ(media.document->GetDuration(), 0);
    host::Append(media, MakeMedia(2, 1), 1000).Wait();
    EXPECT_EQ(media.document->GetDuration(), kRate);
}

TEST_F(HostThreads, SpeechIsAsLoudInMonoAsInStereo) {
    const test::Samples speech = test::MakeNoise(1000);
    const host::Media media(test::MakeDocument({speech, speech}));
    for (const auto& layout : {zodedezezuriz::CreateMonoChannelLayout(), zodedezezuriz::CreateStereoChannelLayout()}) {
        host::Convert(media, kRate, layout).Wait();
        const test::Channels audio = test::ReadAll(*media.document);
        ASSERT_EQ(audio.size(), layout.size());
        for (std::size_t i = 0; i < speech.size(); ++i) ASSERT_NEAR(audio.back()[i], speech[i], 1e-6);
    }
}

TEST_F(HostThreads, FindsPausesToTheSample) {
    test::Samples left(50000, 0.5f), right(50000);
    std::fill(left.begin() + 1000, left.begin() + 2000, 0.0f);
    std::fill(left.begin() + 10001, left.begin() + 33333, 0.001f);
    right[20000] = 0.5f;
    const host::Stretches pauses = host::FindPauses(test::MakeDocument({left, right}), -40, 1000).Wait();
    ASSERT_EQ(pauses.size(), 3u);
    EXPECT_TRUE(pauses[0] == (vidavad::value_range<std::int64_t>(1000, 2000)));
    EXPECT_TRUE(pauses[1] == (vidavad::value_range<std::int64_t>(10001, 20000)));
    EXPECT_TRUE(pauses[2] == (vidavad::value_range<std::int64_t>(20001, 33333)));
}

TEST_F(HostThreads, WhatIsSavedOpensAsItWas) {
    const std::filesystem::path path = folder.Path() / "take.wav";
    const host::Media media = MakeMedia();
    media.document->SetSampleType(zodedezezuriz::kAudioSampleType_Int24);
    host::Convert(media, 44100, zodedezezuriz::CreateMonoChannelLayout()).Wait();
    media.metadata->SetAudioTitle(u"Title");
    host::Save(media, path).Wait();
    const host::Media saved = host::Open(path).Wait();
    EXPECT_EQ(saved.document->GetAudioFormat().GetSampleRate(), 44100);
    EXPECT_EQ(saved.document->GetChannelCount(), 1u);
    EXPECT_EQ(saved.document->GetSampleType(), zodedezezuriz::kAudioSampleType_Int24);
    EXPECT_EQ(saved.document->GetDuration(), media.document->GetDuration());
    EXPECT_EQ(GetMarkers(saved), GetMarkers(media));
    EXPECT_EQ(GetTimecode(saved), 1000 * 44100);

    host::Cut(saved, 0, saved.document->GetDuration());
    host::Save(saved, path).Wait();
    EXPECT_EQ(host::Open(path).Wait().document->GetDuration(), 0);
    EXPECT_THROW(host::Open(folder.Path() / "none.wav").Wait(), std::runtime_error);
}

TEST_F(HostThreads, WhatNobodyWaitsForTellsWhyItFailed) {
    std::ostringstream told;
    std::streambuf* const terminal = std::cerr.rdbuf(told.rdbuf());
    host::Open(folder.Path() / "none.wav").Start();
    host::RunMainLoopUntil([&] { return !told.str().empty(); });
    std::cerr.rdbuf(terminal);
    EXPECT_NE(told.str().find("none.wav"), std::string::npos);
}

TEST_F(HostThreads, ASaveThatIsCancelledTooLateCounts) {
    const std::filesystem::path path = folder.Path() / "take.wav";
    std::future<void> result;
    const AsyncOperation::Ptr save =
        host::Save(MakeMedia(), path).Start([&](std::future<void> inResult) { result = std::move(inResult); });
    save->ConnectToProgressChangedSignal([&](float inPercent, bool) {
        if (inPercent == 100) save->Cancel();
    });
    host::RunMainLoopUntil([&] { return result.valid(); });
    EXPECT_NO_THROW(result.get());
    EXPECT_EQ(host::Open(path).Wait().document->GetDuration(), 4 * kRate);
}

TEST_F(HostThreads, MixesDownWhatIsHeard) {
    const auto session = MultitrackSequence::Create(u"Mix", zodedezezuriz::CreateStereoChannelLayout(), kRate);
    EXPECT_THROW(host::MixDown(*session), std::runtime_error);
    const auto track = host::AddTrack(*session, u"One"), muted = host::AddTrack(*session, u"Muted");
    const host::Media media = MakeMedia(2, 1);
    const host::Document document = media.document;
    host::AddClip(*session, track, document, 0, kRate);
    host::AddClip(*session, muted, document, 0, 3 * kRate)->SetLooped(true);
    muted->SetMute(true);
    track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    const std::int64_t length = host::MixDown(*session).Wait().document->GetDuration();
    EXPECT_GE(length, kRate);
    EXPECT_LT(length, 3 * kRate);

    const host::Media other = MakeMedia();
    host::Convert(other, 44100, other.document->GetChannelLayout()).Wait();
    EXPECT_THROW(host::AddClip(*session, track, other.document, 0, 1000), std::runtime_error);
    host::Convert(media, 44100, document->GetChannelLayout()).Wait();
    EXPECT_THROW(host::MixDown(*session).Wait(), std::runtime_error);
}

TEST_F(HostThreads, OnlyTheMainThreadTurnsItsLoop) {
    const host::Media media = MakeMedia();
    std::thread([&] {
        EXPECT_THROW(host::RunMainLoopUntil([] { return false; }), std::exception);
        EXPECT_THROW(host::Save(media, folder.Path() / "take.wav").Wait(), std::exception);
    }).join();
    EXPECT_FALSE(std::filesystem::exists(folder.Path() / "take.wav"));
}

// ---- The program itself

/// What examples/host does at the start of a process needs one of its own, with a home of its own.
int RunInHome(const std::function<void()>& inProgram) {
    const std::string home = test::ChildProcess::Argument();
    setenv("HOME", home.c_str(), 1);
    setenv("TMPDIR", home.c_str(), 1);
    test::FormatFolder formats;
    formats.AddWave();
    return host::RunWithEngine(inProgram);
}

/// One that is busy with other tests may take longer than a note waits for it.
void WaitForDisk() {
    while (!afs::AudioFileSystem::FlushSystemForRecover(nullptr, false)) std::this_thread::yield();
}

TEST(HostProgramThreads, HasEverythingBackThatWasOpenWhenItWasKilled) {
    const test::Channels audio = test::MakeChannels(2, 5 * kRate);
    const FadeParameters fade{
        .start = 10, .end = 1000, .fadeIn = true, .type = 3, .curve = 0.7f, .flag2 = true, .silenceEnd = 2000};
    if (test::ChildProcess::IsInside()) {
        RunInHome([&] {
            const test::TestFilter::Installation effect;
            const std::vector<host::Media> open = host::GetWhatWasOpen();
            if (open.empty()) {
                const host::Media media(test::MakeDocument(audio));
                media.metadata->SetAudioTitle(u"Title");
                media.markers->AddMarker(new Marker(u"", kMarkerType_Cue, 2 * kRate, 0, u""));
                const test::Bytes scene = test::MakeChunk("iXML", {'<', 0, 255, '\n'});
                media.settings->SetMetadata({new MetadataResourceBuffer(
                    MetadataResource::GetGenericWaveMetadataResourceID(), scene.data(), scene.size())});
                host::Cut(media, 0, kRate);
                media.document->SetMasterGain(-6);
                media.document->SetFadeParams(fade);
                media.document->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
                media.document->GetAudioFilterComponentRack()->GetSlotVtComp(0)->SetParam(0, 0.5f);
                bool hasEnded = false;  // the longer note, which is the older one
                host::NoteWhatIsOpen(std::vector(300, media)).Start([&](auto) { hasEnded = true; });
                host::NoteWhatIsOpen({media}).Wait();
                host::RunMainLoopUntil([&] { return hasEnded; });
                host::Cut(media, 0, kRate);  // what is noted outlives what was done since then
                WaitForDisk();
                for (;;) test::ChildProcess::TellStep();
            }
            ASSERT_EQ(open.size(), 1u);
            std::u16string title;
            EXPECT_TRUE(open[0].metadata->GetAudioTitle(title) && title == u"Title");
            EXPECT_EQ(open[0].markers->GetAllMarkers()[0]->GetStart(), kRate);
            FerroAudioFileSettings::MetadataList chunks;
            open[0].settings->GetMetadata(chunks);
            test::Bytes scene(12);
            EXPECT_TRUE(chunks.front()->ReadBytes(0, 12, scene.data()));
            EXPECT_EQ(scene, test::MakeChunk("iXML", {'<', 0, 255, '\n'}));
            const host::State heard = host::Keep(open[0]);
            EXPECT_NEAR(heard.gain, -6, 1e-5);
            EXPECT_TRUE(heard.fade == fade);
            EXPECT_EQ(open[0].document->GetAudioFilterComponentRack()->GetSlotVtComp(0)->GetParam(0), 0.5f);
            const test::Channels cut = test::ReadAll(*open[0].document);
            ASSERT_EQ(std::ssize(cut[1]), 4 * kRate);
            EXPECT_TRUE(std::equal(cut[1].begin() + kRate, cut[1].end(), audio[1].begin() + 2 * kRate));
        });
        return;
    }
    const test::TempFolder home;
    for (int run = 0; run < 2; ++run) {  // what came back isn't there a second time
        test::ChildProcess killed(home.Path()), besideIt(home.Path());
        ASSERT_TRUE(killed.HearStep() && besideIt.HearStep());
        killed.Kill();
        besideIt.Kill();
        for (int i = 0; i < 2; ++i) EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    }
}

/// The disk has half of what the note tells of.
TEST(HostProgramThreads, HasARecordingBackAsFarAsItCame) {
    if (test::ChildProcess::IsInside()) {
        constexpr std::int64_t kCycle = 480;
        const test::Channels input(2, test::Samples(kCycle, 0.5f));
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
        RunInHome([&] {
            const std::vector<host::Media> open = host::GetWhatWasOpen();
            if (open.empty()) {
                const host::Media take(AudioSourceSequence::CreateEmpty(
                    u"Take", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, kRate)));
                const auto channel = take.document->GetAudioSourceChannel(std::uint64_t{0});
                const auto player = host::Connect(NewPlayerFactory::Create(take.document));
                player->Record();
                for (int second = 1; second <= 2; ++second) {
                    afs::AudioFileSystem::FlushSystemForRecover(nullptr, false);
                    while (channel->GetDuration() < second * kRate) {
                        test::RunDevice(kCycle, kCycle, input);
                        ThreadUtils::GetUIThreadExecutor()->RunPending();
                    }
                }
                host::NoteWhatIsOpen({take}).Wait();
                for (;;) test::ChildProcess::TellStep();
            }
            ASSERT_EQ(open.size(), 1u);
            const std::int64_t length = open[0].document->GetDuration();
            test::Channels audio(2, test::Samples(length));
            float* const channels[] = {audio[0].data(), audio[1].data()};
            EXPECT_GT(length, 0);
            EXPECT_TRUE(open[0].document->GetAudioData(0, length, 2, channels, false));
            EXPECT_TRUE(audio == test::Channels(2, test::Samples(length, 0.5f)));
        });
        return;
    }
    const test::TempFolder home;
    test::ChildProcess killed(home.Path());
    ASSERT_TRUE(killed.HearStep());
    killed.Kill();
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
}

TEST(HostProgramThreads, HasBackWhatWasAwayForAWhile) {
    const auto getPath = [home = std::filesystem::path(test::ChildProcess::IsInside() ? test::ChildProcess::Argument()
                                                                                      : "")](const char* inName) {
        return home / inName;
    };
    if (test::ChildProcess::IsInside()) {
        RunInHome([&] {
            const test::Channels audio = test::MakeChannels(1, kRate);
            std::vector<host::Media> open = host::GetWhatWasOpen();
            if (exists(getPath("isNoted"))) {
                ASSERT_EQ(open.size(), exists(getPath("take.wav")));
                EXPECT_TRUE(open.empty() || test::ReadAll(*open[0].document) == audio);
                if (exists(getPath("ends"))) return;
            } else {
                const auto file = afs::AudioFileSystem::AudioFileOpenWave(
                    getPath("take.wav").u16string(), zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, kRate),
                    false);
                ASSERT_TRUE(file->WriteChannels(0, kRate, {const_cast<float*>(audio[0].data())}, 0, 0));
                file->EndWrite(true);
                open.emplace_back(AudioSourceSequence::Create(u"Take", file, u"Take"));
                create_directory(getPath("isNoted"));
            }
            host::NoteWhatIsOpen(open).Wait();
            for (;;) test::ChildProcess::TellStep();
        });
        return;
    }
    const test::TempFolder home;
    const auto runAndKill = [&] {
        test::ChildProcess killed(home.Path());
        ASSERT_TRUE(killed.HearStep());
        killed.Kill();
    };
    runAndKill();
    std::filesystem::rename(home.Path() / "take.wav", home.Path() / "away");
    runAndKill();
    std::filesystem::create_directory(home.Path() / "ends");
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    std::filesystem::rename(home.Path() / "away", home.Path() / "take.wav");
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
}

TEST(HostProgramThreads, HasBackWhatWasOpenWhenItEndedByAnError) {
    if (test::ChildProcess::IsInside()) {
        const test::Channels audio = test::MakeChannels(2, kRate);
        const auto expectIt = [&] {
            const std::vector<host::Media> open = host::GetWhatWasOpen();
            ASSERT_EQ(open.size(), 1u);
            EXPECT_TRUE(test::ReadAll(*open[0].document) == audio);
        };
        EXPECT_EQ(RunInHome([&] {
                      host::NoteWhatIsOpen({host::Media(test::MakeDocument(audio))}).Wait();
                      throw std::runtime_error("nobody could save it");
                  }),
                  EXIT_FAILURE);
        EXPECT_EQ(RunInHome([&] {
                      expectIt();
                      throw std::runtime_error("before anything else is noted");
                  }),
                  EXIT_FAILURE);
        EXPECT_EQ(RunInHome([&] {
                      expectIt();
                      host::Save(host::Media(test::MakeDocument(audio)), "/none/song.wav").Start();  // and ends at once
                  }),
                  EXIT_FAILURE);
        EXPECT_EQ(RunInHome(expectIt), EXIT_SUCCESS);
        EXPECT_EQ(RunInHome([] { EXPECT_TRUE(host::GetWhatWasOpen().empty()); }), EXIT_SUCCESS);
        return;
    }
    const test::TempFolder home;
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
}

TEST(HostProgramThreads, LeavesNoNoteWhenItEnds) {
    if (test::ChildProcess::IsInside()) {
        RunInHome([] {
            const host::Media media(test::MakeDocument(test::MakeChannels(2, kRate)));
            const AsyncOperation::Ptr note = host::NoteWhatIsOpen({media}).Start();
            while (note->GetOperationStatus() == AsyncOperation::NotStarted) std::this_thread::yield();
        });
        return;
    }
    const test::TempFolder home;
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    for (const auto& left : std::filesystem::recursive_directory_iterator(home.Path()))
        EXPECT_FALSE(left.is_regular_file()) << left.path();
}

/// Who presses Save twice and closes the window has what he saw last.
TEST(HostProgramThreads, FinishesWhatIsSavedBeforeItEnds) {
    if (test::ChildProcess::IsInside()) {
        std::ostringstream told;
        std::streambuf* const terminal = std::cerr.rdbuf(told.rdbuf());
        RunInHome([] {
            const std::filesystem::path home = std::getenv("HOME");
            const host::Media media(test::MakeDocument(test::MakeChannels(2, 60 * kRate)));
            host::Save(media, home / "song.wav").Start([](auto) { ADD_FAILURE() << "its program has ended"; });
            host::Cut(media, kRate, 60 * kRate);
            host::Save(media, home / "song.wav").Start();
            host::Save(media, home / "no folder" / "lost.wav").Start();
            std::raise(SIGINT);  // wants what happens anyway
        });
        std::cerr.rdbuf(terminal);
        EXPECT_NE(told.str().find("lost.wav"), std::string::npos);
        EXPECT_EQ(told.str().find("song.wav"), std::string::npos) << told.str();
        return;
    }
    const test::TempFolder home;
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    EXPECT_EQ(test::ReadFile(home / "song.wav").size() / kRate, 2 * sizeof(float));
}

TEST(HostProgramThreads, EndsWithCtrlCWhileADiskHangsThatItSavesTo) {
    if (test::ChildProcess::IsInside()) {
        const test::Patience patience(std::chrono::milliseconds(20));
        RunInHome([] {
            const host::Media media(test::MakeDocument(test::MakeChannels(2, 10 * kRate)));
            const auto save = host::Save(media, std::filesystem::path(std::getenv("HOME")) / "song.wav").Start();
            save->ConnectToProgressChangedSignal([](float, bool) {
                std::raise(SIGINT);
                for (;;) ::pause();
            });
        });
        std::_Exit(testing::Test::HasFailure());  // the thread still hangs
    }
    const test::TempFolder home;
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    EXPECT_FALSE(std::filesystem::exists(home.Path() / "song.wav"));
}

TEST(HostProgramThreads, SavesWhileItsTerminalIsClosed) {
    if (test::ChildProcess::IsInside()) {
        std::signal(SIGTERM, SIG_IGN);  // as nohup leaves SIGHUP
        EXPECT_EQ(RunInHome([] {
                      std::raise(SIGTERM);
                      EXPECT_NO_THROW(host::RunMainLoopUntil([turns = 3]() mutable { return --turns == 0; }));
                      for (int i = 0; i < 2; ++i) std::raise(SIGINT);  // of one press, by way of a starter
                      EXPECT_THROW(host::RunMainLoopUntil([] { return false; }), host::Cancelled);
                      const AsyncOperation::Ptr work(new host::Job(u"", [](host::Job& ioJob) {
                          std::raise(SIGHUP);
                          while (!ioJob.SetProgress(50)) std::this_thread::yield();
                          throw std::runtime_error("It has failed already.");
                      }));
                      EXPECT_THROW(host::Run(work), std::runtime_error);
                      EXPECT_THROW(host::RunMainLoopUntil([] { return false; }), host::Cancelled);
                      const host::Media media(test::MakeDocument(test::MakeChannels(2, kRate)));
                      auto save = host::Save(media, std::filesystem::path(std::getenv("HOME")) / "take.wav");
                      std::raise(SIGHUP);  // of the shell, and then of the system
                      std::move(save).Wait();
                  }),
                  EXIT_SUCCESS);
        return;
    }
    const test::TempFolder home;
    EXPECT_TRUE(test::ChildProcess(home.Path()).Succeeds());
    EXPECT_TRUE(std::filesystem::exists(home.Path() / "take.wav"));
}

TEST(HostProgramThreads, EndsWithTheReasonWhenTheEngineCannotStart) {
    if (test::ChildProcess::IsInside()) {
        setenv("TMPDIR", "/none", 1);
        EXPECT_EQ(host::RunWithEngine([] { FAIL(); }), EXIT_FAILURE);
        return;
    }
    EXPECT_TRUE(test::ChildProcess("").Succeeds());
}

}  // namespace
