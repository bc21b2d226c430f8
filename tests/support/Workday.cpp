/*
 * Does an hour of random work with the audio engine and compares the outcome with plain models:
 * the samples kept beside each take's document, and PlainMixer for the session. Whatever changes a
 * document makes the same change to its samples, so CheckTakes() can compare both at the end.
 * Operations go through Run(), which queues them and keeps the UI thread's work going until they
 * finish. The seed sets the choices, so the same one makes the same ones again.
 */
#include "support/Workday.h"

#include "support/AudioStore.h"
#include "support/DocumentPlayer.h"
#include "support/FullDisk.h"
#include "support/MediaStore.h"
#include "support/PlainMixer.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/mixdown/TrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/layers/lumscripting/ScriptEngine.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/queues/AsyncQueueManager.h"
#include "vtbackend/Scripting/KeyframeContainerProxy.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <string>
#include <thread>

namespace test {

using namespace vtb;
using afs::AudioFileSystem;
using vidavad::filesupport::File;

namespace {

constexpr std::size_t kMostTakes = 6;
constexpr float kNoiseFloor = 1e-8f;  // rendered silence is noise far below any sample

template <class Condition>
void PumpUntil(Condition inCondition) {
    // The waiting thread has to run the UI calls itself, or what it waits for might never come.
    // There is no time limit: a condition that stays false hangs the test.
    while (!inCondition()) {
        ThreadUtils::FlushUIThreadExecutor();
        std::this_thread::yield();
    }
}

}  // namespace

Workday::Workday(const std::filesystem::path& inFolder, unsigned inSeed)
    : Studio(inFolder), mRandom(inSeed), mSession(std::make_unique<RandomSession>(inSeed)) {
    for (Take& take : mNotebook.Read()) mTakes.push_back({std::move(take)});
}

Workday::~Workday() = default;

void Workday::WorkAnHour() {
    // Comes first, so that there is a take to pick even if the notebook was empty.
    Record();
    for (int i = 0; i < 10; ++i) Edit(PickTake());
    for (int i = 0; i < 3; ++i) PickTake().Undo();
    ApplyEffect(PickTake(), Disk::kHasRoom);
    Save(PickTake(), Disk::kHasRoom);
    OpenSaved(PickTake());
    Measure(PickTake());
    ChangeSession();
    Freeze();
    RunScript();
    FillDisk();
    // Last, so that it also sees the damage that a full disk may have done.
    CheckTakes();
}

AsyncOperation::AsyncOperationStatus Workday::Run(const AsyncOperation::Ptr& inOperation) const {
    bool hasEnded = false;
    // Connected before the operation is queued, or a quick one could end unnoticed. The flag is a
    // local, which is why Run() mustn't return before the signal has come.
    inOperation->ConnectToProcessingFinishedSignal([&](const AsyncOperation::Ptr&) { hasEnded = true; }, 0);
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    PumpUntil([&] { return hasEnded; });
    return inOperation->GetOperationStatus();
}

bool Workday::Succeeds(const AsyncOperation::Ptr& inOperation, Disk inDisk) const {
    const bool hasSucceeded = Run(inOperation) == AsyncOperation::Completed;
    // A failure is forgiven only where the disk may be full. The caller still has to look at the
    // result, to leave its samples as they were.
    EXPECT_TRUE(hasSucceeded || inDisk == Disk::kMayBeFull)
        << vidavad::utility::UTF16to8(inOperation->GetOperationError().GetErrorText());
    return hasSucceeded;
}

// ---- Takes

void Workday::Record() {
    constexpr std::int64_t kCycle = 1000;
    // A random take makes room, so that recording doesn't add a seventh.
    if (mTakes.size() == kMostTakes) mTakes.erase(mTakes.begin() + Pick(kMostTakes));
    // Whole cycles, so the device needn't run a part of one: if Pick() gives 10, the take has
    // 30000 samples.
    const std::int64_t length = kCycle * (20 + Pick(60));
    OpenTake take;
    take.audio = {MakeNoise(length, mRandom()), MakeNoise(length, mRandom())};
    take.document =
        AudioSourceSequence::CreateEmpty(u"Take", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
    const auto player = NewPlayerFactory::Create(take.document);
    ActivePlayerManager::Get().SetActivePlayer(player);
    player->Record();
    // The noise goes in as the device's input, and stays in the take as what the document must
    // contain.
    RunDevice(length, kCycle, take.audio);
    player->StopSynchronous(true, true);
    ActivePlayerManager::Get().SetActivePlayer({});
    mTakes.push_back(std::move(take));
}

void Workday::Edit(OpenTake& ioTake) {
    // Kept before the edit, as it is the state that Undo() goes back to.
    ioTake.KeepStep();
    mScissors.Edit(ioTake);
}

void Workday::ApplyEffect(OpenTake& ioTake, Disk inDisk) {
    constexpr float kGain = 0.5f;
    const std::int64_t length = ioTake.GetLength();
    if (length == 0) return;
    // About the middle half: of 20000 samples, 5000 up to 15001. The extra one keeps the range
    // from being empty, and even a take of one sample isn't overrun.
    const std::int64_t start = length / 4, end = start + length / 2 + 1;
    const auto rack = ioTake.document->GetAudioFilterComponentRack();
    // The rack finds the effect by its id, so a TestFilter::Installation must be alive.
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    rack->GetSlotVtComp(0)->SetParam(0, kGain);
    const AudioSourceChannelGroup channels{ioTake.document->ChannelBegin(), ioTake.document->ChannelEnd()};
    const boost::intrusive_ptr<AudioEffectsRackRenderOperation> operation(
        new AudioEffectsRackRenderOperation(u"", u"", ioTake.document, channels, start, end - start));
    const bool hasSucceeded = Succeeds(operation, inDisk);
    // Cleared before the outcome is looked at, so that a failed render leaves no effect on the
    // take either.
    rack->ClearRack();
    if (!hasSucceeded) return;
    AudioSelection result;
    operation->GetAudioData(result);
    // The samples are scaled over exactly the range that is replaced, and the length stays. After
    // a failure neither is touched, so they still agree.
    EXPECT_TRUE(ioTake.document->ReplaceAudio(start, end, result));
    for (Samples& samples : ioTake.audio)
        std::for_each(samples.begin() + start, samples.begin() + end, [](float& ioSample) { ioSample *= kGain; });
}

void Workday::Save(const OpenTake& inTake, Disk inDisk) {
    if (inTake.GetLength() == 0) return;
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(inTake.document->GetAudioFormat());
    const ExportPtr save =
        MakeOperation(FerroHost::Instance(),
                      {.document = inTake.document, .settings = settings, .target = mFile, .savePeakFile = true});
    // After a failed save the former samples stay, so the next OpenSaved() expects the former file
    // to be intact.
    if (Succeeds(save, inDisk)) mSaved = inTake.audio;
}

void Workday::OpenSaved(OpenTake& outTake) const {
    if (mSaved.empty()) return;
    // The take becomes what the file holds, with no steps to undo. The saved samples are copied,
    // so the same file can be opened again later.
    outTake = {{Open(FerroHost::Instance(), mFile).document, mSaved}, {}};
}

void Workday::Measure(const OpenTake& inTake) const {
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> levels(
        new AudioStatisticsAnalyzer(50, false, false, true, true));
    Succeeds(new AnalyzeAudioSourceSequenceOperation(u"", u"", inTake.document, {}, levels), Disk::kHasRoom);
    for (const auto& [channel, data] : levels->GetStatisticResultData().channels) {
        // Starts at 0, which is also the peak expected of a take without samples.
        float peak = 0;
        for (const float sample : inTake.audio[channel]) peak = std::max(peak, std::fabs(sample));
        EXPECT_NEAR(data.peak, peak, kNoiseFloor);
    }
}

void Workday::CheckTakes() {
    for (const OpenTake& take : mTakes) {
        // Peaks are made in the background, and comparing them half done would fail.
        PumpUntil([&] { return !take.document->IsGeneratingPeaks(); });
        const Channels audio = ReadAll(*take.document);
        EXPECT_TRUE(AreNear(audio, take.audio, kNoiseFloor));
        for (std::uint64_t i = 0; i < 2; ++i)
            EXPECT_TRUE(HasPeaksOf(*take.document->GetAudioSourceChannel(i), audio[i]));
    }
}

// ---- The session

void Workday::ChangeSession() {
    for (int i = 0; i < 5; ++i) mSession->Edit();
    CheckMixdown();
}

void Workday::CheckMixdown() const {
    constexpr std::int64_t kLength = RandomSession::kLength;
    const boost::intrusive_ptr<MultitrackMixdownOperation> mixdown(
        new MultitrackMixdownOperation(u"", u"", mSession->document->Clone(true), 0, kLength, false));
    if (!Succeeds(mixdown, Disk::kHasRoom)) return;
    AudioSelection audio;
    mixdown->GetAudioData(audio);
    const auto document = AudioSourceSequence::Create(u"Mixdown", audio, zodedezezuriz::kAudioSampleType_Float32);
    // Less strict than for takes, as rounding adds up when tracks are scaled and summed.
    EXPECT_TRUE(AreNear(ReadAll(*document), PlainMixer(*mSession->document, 0, kLength).Mix(), 1e-4f));
}

/// Nothing that is heard changes.
void Workday::Freeze() {
    const auto tracks = mSession->document->GetAudioTrackGroup();
    const AudioClipTrack::Ptr track = *tracks->AudioClipTrackBegin();
    if (track->Empty()) return;
    const boost::intrusive_ptr<TrackMixdownOperation> freeze(
        new TrackMixdownOperation(u"", u"", track, File((mFolder / "files" / "frozen.wav").u16string()), false));
    if (!Succeeds(freeze, Disk::kHasRoom)) return;
    // With the mode on and the file set, the mixdown must still match PlainMixer, which gets the
    // same session as before.
    track->GetPreRenderState()->RequestSetMode(true);
    mSession->document->SetPreRenderedFile(track, freeze->GetRenderedFile());
    CheckMixdown();
    mSession->document->SetPreRenderedFile(track, nullptr);
    track->GetPreRenderState()->RequestSetMode(false);
    // Deleted only when the session no longer refers to it.
    freeze->DeleteFileW();
}

void Workday::RunScript() const {
    const boost::intrusive_ptr<vtc::KeyframeContainer> envelope(new vtc::KeyframeContainer);
    const boost::intrusive_ptr<vts::dom::KeyframeContainerProxy> volume(new vts::dom::KeyframeContainerProxy);
    // The proxy hands the script the same envelope that is read below, so keyframes set by the
    // script show up here.
    volume->Initialize([=] { return envelope; });
    lumscripting::ScriptEngine engine;
    engine.SetGlobal("volume", volume);
    engine.Evaluate("for (var i = 0; i <= 10; ++i) volume.insertKeyframe(i * 100, i / 10);");
    // The script sets 0.2 at 200 and 0.3 at 300, so halfway between them a straight line gives
    // 0.25.
    EXPECT_FLOAT_EQ(envelope->GetValue(250), 0.25f);
}

// ---- Trouble

/// Both ways in which disks are full: the volume says so, or it doesn't and writes fail.
void Workday::FillDisk() {
    const auto work = [&] {
        ApplyEffect(PickTake(), Disk::kMayBeFull);
        Save(PickTake(), Disk::kMayBeFull);
        // Has no Disk argument: editing isn't excused by a full disk.
        Edit(PickTake());
    };
    mVolume.SetFree(0);
    // Called for its effect, as the result isn't used: without it the engine could go on with the
    // free space it measured before.
    AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // measures the drives
    work();
    mVolume.SetFree(AudioStore::kPlenty);
    AudioFileSystem::GetAudioFileSystemFreeSpaceInK();
    {
        // The volume reports plenty again by now, so only the writes themselves can fail. The
        // block ends the shortage before the saved file is opened.
        const FullDisk full(1000);
        work();
    }
    // Whatever failed above, the last save that succeeded must still open, and CheckTakes()
    // compares its samples.
    OpenSaved(PickTake());
}

}  // namespace test
