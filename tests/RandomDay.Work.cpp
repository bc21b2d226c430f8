#include "RandomDay.h"

#include "support/MediaStore.h"
#include "support/PlainMixer.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>

#include <cmath>

namespace test {

using namespace vtb;

namespace {

/// What samples of 16 bits can hold of it.
Channels Clip(Channels inAudio) {
    for (Samples& samples : inAudio)
        for (float& sample : samples) sample = std::clamp(sample, -1.0f, 1.0f);
    return inAudio;
}

double GetLoudness(const Samples& inSamples) {
    double sum = 0;
    for (const float sample : inSamples) sum += sample * sample;
    return std::sqrt(sum / std::max<double>(1, static_cast<double>(inSamples.size())));
}

}  // namespace

RandomDay::Job& RandomDay::Begin(const AsyncOperation::Ptr& inOperation, const std::function<void()>& inAtStart,
                                 const std::function<void(bool)>& inAtEnd) {
    Job& job = mJobs.emplace_back(Job{.operation = inOperation, .mayFail = mIsDiskFull});
    job.started = inOperation->ConnectToProcessingStartedSignal([=](const AsyncOperation::Ptr&) { inAtStart(); }, 0);
    job.finished = inOperation->ConnectToProcessingFinishedSignal(
        [=, this, &job, deed = mDeed](const AsyncOperation::Ptr& inEnded) {
            const bool hasSucceeded = inEnded->GetOperationStatus() == AsyncOperation::Completed;
            SCOPED_TRACE(deed);
            Tell("\n    ", deed, ": ", hasSucceeded ? "done" : "not done");
            EXPECT_TRUE(hasSucceeded || job.mayFail)
                << vidavad::utility::UTF16to8(inEnded->GetOperationError().GetErrorText());
            inAtEnd(hasSucceeded);
            job.hasEnded = true;
        },
        0);
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    return job;
}

/// The result becomes a take.
template <class Operation>
RandomDay::Job& RandomDay::BeginRendering(const boost::intrusive_ptr<Operation>& inOperation, float inTolerance,
                                          const std::function<Channels()>& inGetExpected) {
    const auto expected = std::make_shared<Channels>();
    return Begin(
        inOperation, [=] { *expected = inGetExpected(); },
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded || expected->empty() || (*expected)[0].empty()) return;
            inOperation->GetAudioData(audio);
            AddResult(audio, [=](const Channels& inAudio) { return AreNear(inAudio, *expected, inTolerance); });
        });
}

/// Those of its effects may refuse, while nobody has a licence.
void RandomDay::UseEffects(Job& ioJob) {
    ioJob.usesEffects = true;
    ioJob.mayFail |= !TestFilter::sHasLicence;
}

void RandomDay::Cancel() {
    if (mJobs.empty()) return;
    Job& job = *std::next(mJobs.begin(), Pick(std::ssize(mJobs)));
    job.mayFail = true;
    AsyncQueueManager::Cancel(job.operation);
}

/// No save replaces a file while somebody reads it.
void RandomDay::KeepFromReplacing(const SavedFile& inFile) {
    for (Job& job : mJobs) job.mayFail |= job.writes == &inFile;
}

void RandomDay::Open() {
    SavedFile& file = PickFile();
    KeepFromReplacing(file);
    const auto isRight = file.GetCheck();
    FerroFileWrapper media;
    ASSERT_TRUE(FerroHost::Instance().OpenFile(file.path.u16string(), media));
    const boost::intrusive_ptr<ConformOperation> copy(new ConformOperation(u"", u"", media.GetMediaReader()));
    Job& job = Begin(
        copy, [] {},
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded) return;
            copy->GetAudioData(audio);
            AddResult(audio, isRight);
        });
    job.reads = &file;
}

void RandomDay::OpenInPlace() {
    SavedFile& file = PickFile();
    KeepFromReplacing(file);
    const auto isRight = file.GetCheck();
    const auto document = test::Open(FerroHost::Instance(), file.path.u16string(), true).document;
    const Channels audio = ReadAll(*document);
    EXPECT_TRUE(isRight(audio));
    AddTake({document, audio});
}

void RandomDay::Save() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    SavedFile& file = PickFile();
    const OpenedMedia media{take->document, new FerroAudioFileSettings};
    const bool isSmall = Pick(2) == 0;
    zodedezezuriz::AudioFormat format = take->document->GetAudioFormat();
    format.SetSampleType(isSmall ? zodedezezuriz::kAudioSampleType_Int16 : zodedezezuriz::kAudioSampleType_Float32);
    media.settings->SetAudioFormat(format);
    const ExportPtr operation = MakeSave(FerroHost::Instance(), media, file.path.u16string(), Pick(2) == 0);
    const auto save = std::make_shared<SavedFile::Save>();
    Job& job = Begin(
        operation, [=, &file] { *save = file.BeginSave(isSmall ? Clip(take->audio) : take->audio); },
        [=, &file](bool) {
            if (save->version) file.EndSave(*save, operation->DidSaveComplete());
        });
    job.writes = &file;
    job.mayFail |= std::any_of(mJobs.begin(), mJobs.end(), [&](const Job& inJob) { return inJob.reads == &file; });
}

void RandomDay::Amplify() {
    constexpr float kGain = 0.5f;
    const TakePtr take = PickTake();
    const std::int64_t length = take->GetLength(), start = Pick(length + 1), count = Pick(length - start + 1);
    if (count == 0) return;
    const TestFilter::Ptr effect(new TestFilter(70));
    effect->SetParameter(0, kGain);
    const AudioSourceChannelGroup channels{take->document->ChannelBegin(), take->document->ChannelEnd()};
    const boost::intrusive_ptr<AudioFilterRenderOperation> operation(
        new AudioFilterRenderOperation(effect, u"", u"", take->document, channels, start, count));
    UseEffects(BeginRendering(operation, kSilence, [=] {
        const std::int64_t rest = take->GetLength() - start;  // some may have been cut meanwhile
        if (rest <= 0) return Channels();
        Channels audio = Cut(take->audio, start, std::min(count, rest));
        for (Samples& samples : audio)
            for (float& sample : samples) sample *= kGain;
        return audio;
    }));
}

void RandomDay::Convert() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = take->document->GetSampleRate();
    parameters.dither = false;
    BeginRendering(boost::intrusive_ptr<ConvertSampleTypeRenderOperation>(
                       new ConvertSampleTypeRenderOperation(u"", u"", u"", take->document, parameters, false)),
                   k16BitError, [=] { return Clip(take->audio); });
}

/// Plain arrays know no filters, so only the length and the loudness are looked at.
void RandomDay::ConvertRate() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = PickRate();
    parameters.bitDepth = 32;
    parameters.dither = false;
    const double ratio = static_cast<double>(parameters.sampleRate) / take->document->GetSampleRate();
    Tell(" to ", parameters.sampleRate);
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> operation(
        new ConvertSampleTypeRenderOperation(u"", u"", u"", take->document, parameters, false));
    const auto source = std::make_shared<Channels>();
    Begin(
        operation, [=] { *source = take->audio; },
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded || (*source)[0].empty()) return;  // all of it may have been taken back meanwhile
            operation->GetAudioData(audio);
            AddResult(audio, [=](const Channels& inAudio) {
                const double loudness = GetLoudness((*source)[0]);
                EXPECT_NEAR(static_cast<double>(inAudio[0].size()), ratio * static_cast<double>((*source)[0].size()),
                            1);
                EXPECT_NEAR(GetLoudness(inAudio[0]), 0.65 * loudness, 0.45 * loudness + kSilence);
                return true;
            });
        });
}

void RandomDay::Measure() {
    const TakePtr take = PickTake();
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> levels(
        new AudioStatisticsAnalyzer(50, false, false, true, true));
    const boost::intrusive_ptr<AnalyzeAudioSourceSequenceOperation> operation(
        new AnalyzeAudioSourceSequenceOperation(u"", u"", take->document, {}, levels));
    const auto audio = std::make_shared<Channels>();
    Begin(
        operation, [=] { *audio = Cut(take->audio, 0, operation->GetLength()); },
        [=](bool inHasSucceeded) {
            if (!inHasSucceeded) return;
            for (const auto& [channel, data] : levels->GetStatisticResultData().channels) {
                float peak = 0;
                for (const float sample : (*audio)[channel]) peak = std::max(peak, std::fabs(sample));
                EXPECT_NEAR(data.peak, peak, kSilence);
            }
        });
}

void RandomDay::MixDown() {
    if (mPlayback.track) return;  // it grows
    constexpr std::int64_t kLength = RandomSession::kLength;
    const Channels mix = PlainMixer(*mSession->document, 0, kLength).Mix();
    const boost::intrusive_ptr<MultitrackMixdownOperation> operation(
        new MultitrackMixdownOperation(u"", u"", mSession->document->Clone(true), 0, kLength, false));
    UseEffects(BeginRendering(operation, GetSessionError(), [=] { return mix; }));
}

}  // namespace test
