#include "support/DiscImage.h"
#include "support/DocumentPlayer.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/PlayerSupport/AudioDevicePlaybackStream.h"
#include "vtbackend/PlayerSupport/AudioReaderPrefetchSource.h"

#include <atomic>
#include <limits>
#include <list>
#include <stdexcept>
#include <thread>
#include <vector>

namespace vtb {
namespace {

using test::Channels;
using test::ExpectSame;
using test::operator+;
using test::Samples;

/// An offline effect that passes on what it reads with another gain, or a generator of ones.
class OfflineGain : public vtc::AudioOfflineComponent {
public:
    explicit OfflineGain(float inGain, double inProcessed = 1.0, bool inGenerates = false)
        : mGain(inGain), mProcessed(inProcessed), mGenerates(inGenerates) {}
    ~OfflineGain() override { End(); }

    vidavad::UTF16String GetID() const override {
        return mGenerates ? vtc::components::kNoiseComponentID : u"Test.OfflineGain";
    }
    vidavad::UTF16String GetDisplayName() const override { return u"Gain"; }
    double GetProcessedDuration() const override { return mProcessed; }
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override {}

    void SetOfflineInput(boost::intrusive_ptr<vtc::OfflineIInterface> inInput) override { mInput = inInput; }
    void SetOfflineOutput(boost::intrusive_ptr<vtc::OfflineOInterface> inOutput) override { mOutput = inOutput; }
    void GetOfflineCompletionText(vidavad::UTF16String&) override {}
    void StartOfflineProcessing(std::int64_t inStart, std::int64_t inLength) override {
        End();
        mOutput->SetOpenToWrite(true);
        mEnds = mIsFinished = false;
        mThread = std::thread([=, this] { Render(inStart, inLength); });
    }
    bool OwnsProgressAndCancel() override { return false; }
    void SetProgressTarget(volatile float&) override {}
    void CancelOfflineProcessing() override { mEnds = true; }
    bool OfflineProcessFinished() override {
        if (mFails) throw std::runtime_error("It has failed.");
        return mIsFinished;
    }
    void Suspend() override {
        End();
        AudioFilter::Suspend();
    }

    bool RequestIOConfiguration(const LayoutList& inInputs, const LayoutList& inOutputs) override {
        return !mTakesStereoOnly && AudioOfflineComponent::RequestIOConfiguration(inInputs, inOutputs);
    }

    void Fail() { mFails = true; }
    void TakeStereoOnly() { mTakesStereoOnly = true; }
    /// The device of a test runs faster than any effect.
    void WaitForOutput(std::int64_t inFrames) const {
        for (std::int64_t put = mPut; put < inFrames; put = mPut) mPut.wait(put);
    }

private:
    void End() {
        mEnds = true;
        if (mOutput) mOutput->SetOpenToWrite(false);
        if (mThread.joinable()) mThread.join();
    }
    void Render(std::int64_t inStart, std::int64_t inLength) {
        constexpr int kBlock = 1000;
        const std::uint64_t count = mInput->GetChannelCount();
        Channels block(count, Samples(kBlock));
        std::vector<float*> channels;
        for (Samples& channel : block) channels.push_back(channel.data());
        for (std::int64_t done = 0; !mEnds && done < inLength; done += kBlock) {
            const int frames = static_cast<int>(std::min<std::int64_t>(kBlock, inLength - done));
            mInput->GetAudio(channels.data(), count, inStart + done, frames);
            for (Samples& channel : block)
                for (float& sample : channel) sample = mGenerates ? 1.0f : sample * mGain;
            for (int put = 0; !mEnds && put < frames;)
                put += mOutput->PutAudio(channels.data(), count, put, frames - put);
            mPut += frames;
            mPut.notify_all();
        }
        mOutput->Flush();
        mIsFinished = true;
    }

    const float mGain;
    const double mProcessed;
    const bool mGenerates;
    bool mTakesStereoOnly = false;
    boost::intrusive_ptr<vtc::OfflineIInterface> mInput;
    boost::intrusive_ptr<vtc::OfflineOInterface> mOutput;
    std::atomic<bool> mEnds{false}, mIsFinished{false}, mFails{false};
    std::atomic<std::int64_t> mPut{0};  // frames so far, in all passes
    std::thread mThread;
};

class OtherPlayersThreads : public test::DocumentPlayer {
protected:
    void Connect(const std::shared_ptr<zedevirav::Player>& inPlayer) {
        player = inPlayer;
        ActivePlayerManager::Get().SetActivePlayer(player);
    }
    /// No faster than the effect.
    Channels RunWith(const OfflineGain& inEffect, std::int64_t inCount, std::int64_t inAfter = 0) {
        Channels heard(2);
        for (std::int64_t done = 0; done < inCount; done += 500) {
            inEffect.WaitForOutput(inAfter + done + 500);
            const Channels block = Run(500);
            for (std::size_t i = 0; i < heard.size(); ++i)
                heard[i].insert(heard[i].end(), block[i].begin(), block[i].end());
        }
        return heard;
    }
};

TEST_F(OtherPlayersThreads, AnOfflineEffectIsHeardBeforeItIsApplied) {
    const struct {
        std::int64_t start, length;
        bool isSpectral, isConvertedMeanwhile;
    } cases[] = {{0, 30000, false, false},
                 {50000, 30000, true, false},
                 {1000, 3000, false, false},  // less than a sixth ring
                 {2000, 30000, false, true}};
    document->SetSpecEditRange(40000, 60000, 1000.0, 4000.0);
    for (const auto& c : cases) {
        const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
        Connect(NewPlayerFactory::Create(document, effect, c.isSpectral));
        player->SetEndTime(c.start + c.length);
        player->SetStopAtEndTime(true);
        player->SetPosition(c.start);
        player->Play();
        const Channels expected = Pick(c.length, [&](std::int64_t i) { return c.start + i; });
        Channels heard = RunWith(*effect, 500);
        if (c.isConvertedMeanwhile)
            document->SetNewFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 48000), {});
        const Channels rest = RunWith(*effect, c.length - 500, 500);
        for (std::size_t i = 0; i < heard.size(); ++i) heard[i].insert(heard[i].end(), rest[i].begin(), rest[i].end());
        ExpectSame(heard, expected, 1e-5f);
        player->StopSynchronous(true, true);
    }
}

TEST_F(OtherPlayersThreads, APreviewHasTheRateThatTheDocumentHasByNow) {
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 32000);
    ASSERT_TRUE(document->SetNewFormat(format, test::MakeSelection(test::MakeChannels(2, 20000))));
    player->Play();
    ExpectSame(RunWith(*effect, 5000), Pick(5000, [](std::int64_t i) { return i; }));
    EXPECT_EQ(player->GetMasterPlaybackStream()->GetTimeScale(), 32000);
}

/// It begins within the loop, and the rest that the effect does not change goes round too.
TEST_F(OtherPlayersThreads, APreviewIsHeardInEachPassOfALoop) {
    constexpr std::int64_t kBack = 50000, kEnd = 62000, kStart = 55000;
    document->SetSpecEditRange(40000, 60000, 1000.0, 4000.0);
    for (const bool isSpectral : {false, true}) {
        const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
        Connect(NewPlayerFactory::Create(document, effect, isSpectral));
        player->SetLoopBackTime(kBack);
        player->SetEndTime(kEnd);
        player->SetLooping(true);
        player->SetPosition(kStart);
        player->Play();
        const auto position = [](std::int64_t i) { return kBack + (kStart - kBack + i) % (kEnd - kBack); };
        ExpectSame(RunWith(*effect, 50000), Pick(50000, position), 1e-5f);
    }
}

TEST_F(OtherPlayersThreads, APreviewGoesOnToAnEndThatIsMovedWhileItPlays) {
    constexpr std::int64_t kHeard = 5000, kEnd = 20000, kLaterEnd = 60000;
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    player->SetEndTime(kEnd);
    player->Play();
    effect->WaitForOutput(kEnd);
    Run(kHeard);
    player->SetEndTime(kLaterEnd);
    ExpectSame(RunWith(*effect, kLaterEnd - kHeard, kEnd),
               Pick(kLaterEnd - kHeard, [](std::int64_t i) { return kHeard + i; }));
}

/// The effect goes forwards, from where it has begun.
TEST_F(OtherPlayersThreads, APreviewGoesOnAtThePlaceToWhichSomebodyHasScrubbedOrGoneBackwards) {
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    player->SetPosition(10000);
    player->Play();
    const auto expectDocument = [&] {
        const std::int64_t position = player->GetPosition();
        ExpectSame(Run(3000), Pick(3000, [=](std::int64_t i) { return position + i; }));
    };
    expectDocument();
    player->StartScrubbing();
    Run(1000);
    player->StopScrubbing();
    expectDocument();
    player->SetSpeed(-1.0f);
    Run(1000);
    EXPECT_EQ(Run(1000)[0], Samples(1000)) << "it can't be heard backwards";
    player->SetSpeed(1.0f);
    expectDocument();
}

TEST_F(OtherPlayersThreads, WhoeverScrubsInAPreviewHearsNothing) {
    Connect(NewPlayerFactory::Create(document, new OfflineGain(1.0f), false));
    player->StartScrubbing();
    player->SetPosition(5000);
    ExpectSame(Run(2000), Channels(2, Samples(2000)));
}

TEST_F(OtherPlayersThreads, APreviewWhoseEffectFailsStops) {
    document->SetNewFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 48000), {});
    for (const bool isRefused : {false, true}) {
        const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
        isRefused ? effect->TakeStereoOnly() : effect->Fail();
        Connect(NewPlayerFactory::Create(document, effect, false));
        bool isTold = false;
        const boost::signals2::scoped_connection stopped =
            player->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) { isTold = true; });
        player->Play();
        while (!isTold) store.Pump();
        EXPECT_TRUE(player->IsStopped());
    }
}

TEST_F(OtherPlayersThreads, APreviewTakesNoEffectFromTheOperationThatAppliesIt) {
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    bool isTold = false;
    const boost::signals2::scoped_connection stopped =
        player->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) { isTold = true; });
    const boost::intrusive_ptr<AudioOfflineProcessRenderOperation> operation(new AudioOfflineProcessRenderOperation(
        effect, u"", u"", document, {{0, document->GetAudioSourceChannel(0)}}, 0, kLength, false, {}));
    std::atomic<bool> isClosed{false};
    operation->ConnectToProgressChangedSignal([&](float, bool) { isClosed.wait(false); });
    std::thread worker([&] { operation->ProcessStart(true); });
    store.PumpUntil([&] { return operation->GetProgress() > 0.0f; });
    player->Play();
    store.PumpUntil([&] { return isTold && player->IsStopped(); });
    Connect({});  // as when the effect's window closes
    isClosed = true;
    isClosed.notify_all();
    store.PumpUntil([&] { return operation->GetOperationStatus() >= AsyncOperation::Completed; });
    worker.join();
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(operation->GetFinalLength(), kLength);
}

TEST_F(OtherPlayersThreads, APreviewEndsForTheOperationThatAppliesItsEffect) {
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    player->SetLooping(true);
    player->Play();
    RunWith(*effect, 5000);
    const boost::intrusive_ptr<AudioOfflineProcessRenderOperation> operation(new AudioOfflineProcessRenderOperation(
        effect, u"", u"", document, {{0, document->GetAudioSourceChannel(0)}}, 0, kLength, false, {}));
    std::thread worker([&] { operation->ProcessStart(true); });
    store.PumpUntil([&] { return operation->GetOperationStatus() >= AsyncOperation::Completed; });
    worker.join();
    EXPECT_EQ(operation->GetFinalLength(), kLength);
    EXPECT_TRUE(player->IsStopped());
}

TEST_F(OtherPlayersThreads, APreviewEndsWithTheEngineAlsoWhenItsPlayerIsKept) {
    const boost::intrusive_ptr<OfflineGain> effect = new OfflineGain(1.0f);
    Connect(NewPlayerFactory::Create(document, effect, false));
    player->SetLooping(true);
    player->Play();
    RunWith(*effect, 5000);
    zedevirav::AudioDeviceRenderer::Terminate();
    EXPECT_TRUE(effect->IsSuspended());
}

TEST_F(OtherPlayersThreads, ThePreviewLastsAsLongAsWhatTheEffectMakes) {
    const struct {
        double processed;
        bool generates;
        std::int64_t duration;
    } cases[] = {{2.0, false, 2 * kLength}, {0.5, false, kLength}, {44100.0, true, kLength}, {300000.0, true, 300000}};
    for (const auto& c : cases) {
        const auto preview = NewPlayerFactory::Create(document, new OfflineGain(1.0f, c.processed, c.generates), false);
        EXPECT_EQ(preview->GetMasterPlaybackStream()->GetDuration(), c.duration);
    }
}

/// Counts up; ends after a while.
class Counter : public BasicIAudioStreamInterface {
public:
    std::uint64_t GetChannelCount() const override { return 2; }
    std::int32_t GetSampleRate() const override { return 48000; }
    bool GetAudio(float** outBuffers, std::uint64_t, std::int64_t inLength) override {
        if (mNext >= kEnd) return false;
        for (std::int64_t i = 0; i < inLength; ++i) outBuffers[0][i] = outBuffers[1][i] = static_cast<float>(++mNext);
        return true;
    }
    static constexpr std::int64_t kEnd = 40000;

private:
    std::int64_t mNext = 0;
};

TEST_F(OtherPlayersThreads, WhoeverHearsThatAPlayerEndsMayChooseAnother) {
    const auto next = NewPlayerFactory::Create(test::MakeDocument({Samples(5000, 0.5f)}));
    const auto meanwhile = player;
    const auto first = NewPlayerFactory::Create(test::MakeDocument({Samples(5000, 0.25f)}));
    Connect(first);
    first->Play();
    Run(500);
    const boost::signals2::scoped_connection stopped =
        first->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) {
            ActivePlayerManager::Get().SetActivePlayer(meanwhile);
            meanwhile->Play();
        });
    Connect(next);
    EXPECT_EQ(ActivePlayerManager::Get().GetActivePlayer(), next);
    EXPECT_TRUE(meanwhile->IsStopped()) << "nobody hears it";
}

/// As a playlist does, also when somebody skips to the next song.
TEST_F(OtherPlayersThreads, WhoeverHearsThatAPlayerEndsMayStartTheNextOneHimself) {
    const auto next = NewPlayerFactory::Create(test::MakeDocument({Samples(5000, 0.5f)}));
    Connect(NewPlayerFactory::Create(document));
    player->Play();
    Run(500);
    const boost::signals2::scoped_connection stopped =
        player->GetMasterPlaybackStream()->GetStoppedSignal().connect([&](const auto&) {
            ActivePlayerManager::Get().SetActivePlayer(next);
            next->Play();
        });
    Connect(next);
    Run(500);  // in which the sound before fades out
    EXPECT_EQ(Run(500)[0], Samples(500, 0.5f));
}

/// As two decks do, of which one goes on when the other ends.
TEST_F(OtherPlayersThreads, TheLastPlayerEndsThoughEachHasAnotherFollowIt) {
    const std::shared_ptr<zedevirav::Player> decks[] = {NewPlayerFactory::Create(document),
                                                        NewPlayerFactory::Create(test::MakeDocument({Samples(5000)}))};
    std::vector<boost::signals2::scoped_connection> connections;
    for (const int deck : {0, 1})
        connections.emplace_back(
            decks[deck]->GetMasterPlaybackStream()->GetStoppedSignal().connect([next = decks[1 - deck]](const auto&) {
                ActivePlayerManager::Get().SetActivePlayer(next);
                next->Play();
            }));
    Connect(decks[0]);
    player->Play();
    Run(500);
    Connect(nullptr);
    EXPECT_EQ(ActivePlayerManager::Get().GetActivePlayer(), nullptr);
}

TEST_F(OtherPlayersThreads, AnInterfaceIsPlayedAndThenSilence) {
    Connect(NewPlayerFactory::CreateDirectRender(new Counter));
    EXPECT_EQ(player->GetMasterPlaybackStream()->GetDuration(), std::numeric_limits<std::int64_t>::max());
    player->Play();
    Samples expected(80000);
    for (std::int64_t i = 0; i < Counter::kEnd; ++i) expected[static_cast<std::size_t>(i)] = static_cast<float>(i + 1);
    ExpectSame(Run(80000), {expected, expected});
}

TEST_F(OtherPlayersThreads, WhoScrubsHearsWhatHasNoDocumentToo) {
    Connect(NewPlayerFactory::CreateDirectRender(new Counter));
    player->StartScrubbing();
    EXPECT_EQ(Run(1000)[0].back(), 1000.0f) << "before it has ever been played";
    player->StopScrubbing();
    player->Play();
    player->Pause();
    Run(1000);
    player->StartScrubbing();
    EXPECT_EQ(Run(1000)[0].back(), 2000.0f);
    player->StopScrubbing();
    Run(1000);
    EXPECT_EQ(Run(1000)[0].back(), 0.0f);
}

TEST_F(OtherPlayersThreads, WhatIsMissingBackwardsIsSilent) {
    constexpr std::int64_t kFrame = zedevirav::kPrefetchFrameLength;
    /// Has room for one frame, so that the next one comes too late.
    struct Source : zedevirav::AudioPrefetchSource {
        Source() {
            mChannelLayout = zodedezezuriz::CreateStereoChannelLayout();
            mSamplesPerFrame = mFramesPerEntry = kFrame;
            SetNumBuffers(1);
        }
        std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override {
            FramePtr frame = TakeFrame(2);
            for (std::int64_t i = 0; i < kFrame; ++i)
                frame->buffers[0][i] = frame->buffers[1][i] = static_cast<float>(mNextFrameNumber * kFrame + i);
            return HandOut(std::move(frame), outFrame);
        }
    };
    const auto late = zedevirav::Player::Create();
    late->SetMasterPlaybackStream(new AudioDevicePlaybackStream(48000, 8192, {new Source}, 2 * kFrame, 2, true));
    Connect(late);
    late->SetPosition(kFrame + 1500);
    late->SetSpeed(-1.0f);
    late->Play();
    Run(1000);
    Samples heard(1000), expected(1000);
    float* const output[] = {heard.data(), nullptr};
    lumaudiodevice::RunManualCycle(1000, nullptr, output);  // without waiting for it
    for (std::size_t i = 0; i < 500; ++i) expected[i] = static_cast<float>(kFrame + 499) - static_cast<float>(i);
    ExpectSame({heard}, {expected});
}

TEST_F(OtherPlayersThreads, AFileIsPlayedWithoutADocument) {
    constexpr std::int64_t kLength = 70000, kCount = kLength + 1000;
    test::Bytes samples;
    Channels expected(2, Samples(kCount));
    for (std::int64_t i = 0; i < 2 * kLength; ++i) {
        const auto value = static_cast<std::int16_t>(i * 7919);
        test::Append(samples, static_cast<std::uint16_t>(value), 2);
        expected[i % 2][static_cast<std::size_t>(i / 2)] = static_cast<float>(value) / 32768;
    }
    const std::u16string path = store.Folder() / "song.wav";
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 2, 48000, 16) + test::MakeChunk("data", samples)));
    test::FormatFolder formats;
    formats.AddWave();
    test::EndingHost host;
    host.Initialize(nullptr, {}, {});
    FerroFileWrapper file;
    ASSERT_TRUE(host.OpenFile(path, file));

    auto songPlayer = zedevirav::Player::Create();
    songPlayer->SetMasterPlaybackStream(new AudioDevicePlaybackStream(
        48000, 8192, {new AudioReaderPrefetchSource(file.GetMediaReader())}, kLength, 2, true));
    Connect(std::move(songPlayer));
    player->Play();
    ExpectSame(Run(kCount), expected);
    player->SetPosition(kLength);
    player->SetSpeed(-1.0f);
    for (Samples& channel : expected) {
        channel.resize(kLength);
        std::reverse(channel.begin(), channel.end());
    }
    ExpectSame(Run(kLength), expected);
    Connect({});
    store.Pump();  // lets go of the player, and of the file
}

TEST_F(OtherPlayersThreads, ADiscIsPlayedToItsEndWithGapsWhereItIsScratched) {
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice({.sampleRate = 44100, .inputLayout = stereo, .outputLayout = stereo});
    constexpr std::int64_t kSamplesPerSector = 588;
    static std::list<test::DiscImage> discs;  // the main loop lets go of the last player after the test
    constexpr std::uint32_t kNone = ~std::uint32_t(0);
    const struct {
        test::DiscImage::Tracks tracks;
        std::uint32_t unreadable, firstUnreadable;
    } cases[] = {{{{300}, {50}}, kNone, kNone},
                 {{{300}, {50}}, 7, 333},
                 {{{300, true, false, 75}, {50}}, kNone, kNone}};  // the first track starts late
    for (const auto& test : cases) {
        test::DiscImage& disc = discs.emplace_back(test.tracks);
        disc.unreadable = test.unreadable;
        disc.firstUnreadable = test.firstUnreadable;
        test::DiscDrive drive(disc);
        const auto device = drive.Open();
        const std::uint32_t sectors = device->GetTrackSectorStart(1) + device->GetTrackSectorLength(1);
        const std::int64_t count = (sectors + 10) * kSamplesPerSector;
        Channels expected(2, Samples(static_cast<std::size_t>(count)));
        for (std::uint32_t sector = 0; sector < sectors; ++sector) {
            std::int16_t samples[kSamplesPerSector * 2];
            if (!device->Read(sector, 1, reinterpret_cast<std::uint8_t*>(samples))) continue;
            for (std::int64_t i = 0; i < kSamplesPerSector * 2; ++i)
                expected[i % 2][sector * kSamplesPerSector + i / 2] = static_cast<float>(samples[i]) / 32768;
        }
        Connect(NewPlayerFactory::Create(device));
        EXPECT_EQ(player->GetMasterPlaybackStream()->GetDuration(), sectors * kSamplesPerSector);
        player->Play();
        ExpectSame(Run(count, 588), expected);
        Connect({});
    }
}

TEST_F(OtherPlayersThreads, ADocumentThatNoDeviceCanPlayGetsASilentPlayer) {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 384000);
    const auto fast = AudioSourceSequence::CreateEmpty(u"fast", format);
    ASSERT_TRUE(fast->AddSilence(0, 384000, true));
    Connect(NewPlayerFactory::Create(fast));
    EXPECT_EQ(player->GetMasterPlaybackStream()->GetDuration(), 48000);
    EXPECT_EQ(player->GetMasterPlaybackStream()->GetEndTime(), 0);
    player->Play();
    ExpectSame(Run(10000), Channels(2, Samples(10000)));
    EXPECT_FALSE(NewPlayerFactory::Create(fast, new OfflineGain(1.0f), false));
}

}  // namespace
}  // namespace vtb
