#include "RandomDay.h"

#include "host/Host.h"
#include "support/MediaStore.h"
#include "support/PlainMixer.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/mixdown/TrackMixdownOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioFilterRenderOperation.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

namespace test {

using namespace vtb;

namespace {

/// What samples of 16 bits can hold of it.
Channels Clip(Channels inAudio) {
    for (Samples& samples : inAudio)
        for (float& sample : samples) sample = std::clamp(sample, -1.0f, 1.0f);
    return inAudio;
}

/// One channel becomes two at half its level, and two become their mean.
Channels MixChannels(Channels inAudio, std::size_t inCount) {
    if (inAudio.size() == inCount) return inAudio;
    Samples& mix = inAudio[0];
    for (std::size_t i = 0; i < mix.size(); ++i) mix[i] = (mix[i] + (inCount == 1 ? inAudio[1][i] : 0)) / 2;
    return Channels(inCount, mix);
}

double GetLoudness(const Samples& inSamples) {
    double sum = 0;
    for (const float sample : inSamples) sum += sample * sample;
    return std::sqrt(sum / std::max<double>(1, static_cast<double>(inSamples.size())));
}

bool HasClipOfOtherRate(const MultitrackSequence& inSession) {
    const auto tracks = inSession.GetAudioTrackGroup();
    return std::any_of(tracks->AudioClipTrackBegin(), tracks->AudioClipTrackEnd(), [&](const auto& inTrack) {
        std::vector<AudioClip::Ptr> clips;
        inTrack->GetAudioClips(clips);
        return std::ranges::any_of(clips, [&](const AudioClip::Ptr& inClip) {
            return inClip->GetAudioFormat().GetSampleRate() != inSession.GetSampleRate();
        });
    });
}

}  // namespace

RandomDay::Job& RandomDay::Begin(const AsyncOperation::Ptr& inOperation, const std::function<void(Job&)>& inAtStart,
                                 const std::function<void(bool)>& inAtEnd) {
    Job& job = mJobs.emplace_back(Job{.operation = inOperation, .mayFail = mIsDiskFull});
    job.started =
        inOperation->ConnectToProcessingStartedSignal([=, &job](const AsyncOperation::Ptr&) { inAtStart(job); }, 0);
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

/// What its audio must be; nothing, when there is no file, or when it is just being saved.
std::function<bool(const Channels&)> RandomDay::Read(const SavedFile& inFile, FerroFileWrapper& outMedia) {
    if (!std::filesystem::exists(inFile.path)) {
        EXPECT_TRUE(inFile.GetCheck({})({}));
        return {};
    }
    if (!FerroHost::Instance().OpenFile(inFile.path.u16string(), outMedia)) {
        EXPECT_TRUE(std::ranges::any_of(mJobs, [&](const Job& inJob) { return inJob.writes == &inFile; }));
        return {};
    }
    return inFile.GetCheck(ReadLabels(outMedia, inFile.path).Describe());
}

void RandomDay::Open() {
    SavedFile& file = PickFile();
    FerroFileWrapper media;
    const auto isRight = Read(file, media);
    if (!isRight) return;
    const boost::intrusive_ptr<ConformOperation> copy(new ConformOperation(u"", u"", media.GetMediaReader()));
    Job& job = Begin(
        copy, [](Job&) {},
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
    FerroFileWrapper media;
    const auto isRight = Read(file, media);
    if (!isRight) return;
    const auto document = test::Open(FerroHost::Instance(), file.path.u16string(), true).document;
    const Channels audio = ReadAll(*document);
    EXPECT_TRUE(isRight(audio));
    AddTake({document, audio});
}

/// The take as it is now, or as it is when the save begins.
void RandomDay::Save() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    const bool isNow = Pick(2) == 0;
    const Take now{isNow ? AudioSourceSequence::CreateSnapshot(take->document) : take->document, take->audio};
    SavedFile& file = PickFile();
    const Labels labels{take->labels.metadata, take->labels.settings->Clone()};
    const bool isSmall = Pick(2) == 0;
    zodedezezuriz::AudioFormat format = take->document->GetAudioFormat();
    format.SetSampleType(isSmall ? zodedezezuriz::kAudioSampleType_Int16 : zodedezezuriz::kAudioSampleType_Float32);
    labels.settings->SetAudioFormat(format);
    const std::u16string path = file.path.u16string();
    const ExportPtr operation = MakeOperation(FerroHost::Instance(), {.document = now.document,
                                                                      .settings = labels.settings,
                                                                      .openedFrom = path,
                                                                      .target = path,
                                                                      .metadata = labels.metadata,
                                                                      .savePeakFile = Pick(2) == 0,
                                                                      .type = ExportConstants::kExportType_Save});
    const auto save = std::make_shared<SavedFile::Save>();
    Job& job = Begin(
        operation,
        [=, &file](Job&) {
            const Channels& audio = isNow ? now.audio : take->audio;
            *save = file.BeginSave(isSmall ? Clip(audio) : audio,
                                   labels.Describe(format.GetSampleRate(), now.document->GetSampleRate()));
        },
        [=, &file](bool) {
            if (save->version) file.EndSave(*save, operation->DidSaveComplete());
        });
    job.writes = &file;
    job.mayFail |= file.wasTakenAway;  // it might have been saved over the work of others
    job.mayFail |= std::any_of(mJobs.begin(), mJobs.end(), [&](const Job& inJob) { return inJob.reads == &file; });
}

/// The result goes to where its audio came from. When somebody has changed that meanwhile, it becomes a take. One who
/// has converted it before may hear that the work can't be done any more.
void RandomDay::Amplify() {
    constexpr float kGain = 0.5f;
    const TakePtr take = PickTake();
    const std::int64_t length = take->GetLength(), start = Pick(length + 1), count = Pick(length - start + 1);
    if (count == 0) return;
    const TestFilter::Ptr effect(new TestFilter(70));
    effect->SetParameter(0, kGain);
    const AudioSourceChannelGroup channels{take->document->ChannelBegin(), take->document->ChannelEnd()};
    const int rate = take->document->GetSampleRate();
    const boost::intrusive_ptr<AudioFilterRenderOperation> operation(
        new AudioFilterRenderOperation(effect, u"", u"", take->document, channels, start, count));
    const auto source = std::make_shared<Channels>();
    const auto getResult = [=] {
        const std::int64_t rest = std::ssize((*source)[0]) - start;  // some may have been cut before it began
        Channels audio = Cut(*source, start, std::clamp<std::int64_t>(rest, 0, count));
        audio.resize(channels.size());
        for (Samples& samples : audio)
            for (float& sample : samples) sample *= kGain;
        return audio;
    };
    Job& job = Begin(
        operation,
        [=](Job& ioJob) {
            *source = take->audio;
            ioJob.mayFail |= source->size() < channels.size() || take->document->GetSampleRate() != rate;
        },
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded) return;
            operation->GetAudioData(audio);
            const Channels result = getResult();
            if (result[0].empty()) return;
            if (take->audio != *source)
                return AddResult(audio, [=](const Channels& inAudio) { return AreNear(inAudio, result, kSilence); });
            Disturb(take);
            take->KeepStep();
            EXPECT_TRUE(take->document->ReplaceAudio(audio));
            take->Replace(start, start + std::ssize(result[0]), result);
        });
    UseEffects(job);
}

/// As applications do it: what somebody has changed since he asked for it, or taken back, stays as it is then. When it
/// was converted, the work can't be done.
void RandomDay::Level() {
    constexpr float kPeak = 0.5f;
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    const host::Work<> work = host::Level(host::Media(take->document), dsp::GainToDecibels(kPeak));
    const auto source = std::make_shared<Channels>();
    Begin(
        work.operation,
        [=, format = take->document->GetAudioFormat()](Job& ioJob) {
            *source = take->audio;
            ioJob.mayFail |= take->document->GetAudioFormat() != format;
        },
        [=, this, asked = take->audio](bool inHasSucceeded) {
            if (!inHasSucceeded) return;
            if (asked != *source || take->audio != *source) {
                EXPECT_THROW(work.finish(), std::runtime_error);
                return;
            }
            Disturb(take);
            take->KeepStep();
            try {
                work.finish();
            } catch (const std::runtime_error&) {
                take->steps.pop_back();  // other audio that is the same
                return;
            }
            float peak = 1e-6f;  // what is softer is no sound
            for (const Samples& samples : *source)
                for (const float sample : samples) peak = std::max(peak, std::fabs(sample));
            Channels expected = *source;
            for (Samples& samples : expected)
                for (float& sample : samples) sample *= kPeak / peak;
            take->audio = ReadAll(*take->document);
            EXPECT_TRUE(AreNear(take->audio, expected, k16BitError));
        });
}

/// To any rate, sample type and count of channels: as a take of its own, or as the document that it stays. Plain arrays
/// know no filters, so at another rate only the length and the loudness are looked at.
void RandomDay::Convert() {
    const TakePtr take = PickTake();
    if (take->GetLength() == 0) return;
    const bool staysDocument = Pick(2) == 0;
    ConvertSampleTypeParameters parameters{.sampleRate = PickRate(), .bitDepth = Pick(2) == 0 ? 16 : 32};
    if (Pick(2) == 0) parameters.channelLayout = zodedezezuriz::CreateMonoChannelLayout();
    parameters.firstMixLevel = parameters.secondMixLevel = 50;
    parameters.dither = false;
    Tell(staysDocument ? " itself to " : " to ", parameters.sampleRate, ", ", parameters.channelLayout.size(),
         " channels");
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> operation(
        new ConvertSampleTypeRenderOperation(u"", u"", u"", take->document, parameters, false));
    const auto source = std::make_shared<Channels>();
    const auto isRight = [=](const Channels& inAudio) {
        const Channels expected = MixChannels(*source, inAudio.size());
        if (operation->GetOriginalFormat().GetSampleRate() == parameters.sampleRate)
            return AreNear(inAudio, parameters.bitDepth == 16 ? Clip(expected) : expected, k16BitError);
        const double ratio =
            static_cast<double>(parameters.sampleRate) / operation->GetOriginalFormat().GetSampleRate();
        const double loudness = GetLoudness(expected[0]);
        EXPECT_NEAR(static_cast<double>(inAudio[0].size()), ratio * static_cast<double>(expected[0].size()), 1);
        EXPECT_NEAR(GetLoudness(inAudio[0]), 0.65 * loudness, 0.45 * loudness + k16BitError);
        return true;
    };
    Begin(
        operation, [=](Job&) { *source = take->audio; },
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded || (*source)[0].empty()) return;  // all of it may have been taken back meanwhile
            operation->GetAudioData(audio);
            if (!staysDocument || take->audio != *source || take->document->IsFormatHeld())
                return AddResult(audio, isRight);
            Disturb(take);
            take->KeepStep();
            EXPECT_TRUE(take->document->SetNewFormat(operation->GetFormat(), audio));
            take->audio = ReadAll(*take->document);
            EXPECT_TRUE(isRight(take->audio));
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
        operation, [=](Job&) { *audio = Cut(take->audio, 0, operation->GetLength()); },
        [=](bool inHasSucceeded) {
            if (!inHasSucceeded) return;
            for (const auto& [channel, data] : levels->GetStatisticResultData().channels) {
                float peak = 0;
                for (const float sample : (*audio)[channel]) peak = std::max(peak, std::fabs(sample));
                EXPECT_NEAR(data.peak, peak, kSilence);
            }
        });
}

/// It refuses to leave out a clip whose take was converted to another rate.
void RandomDay::MixDown() {
    const SessionPtr session = PickSession();
    if (IsRecordedIn(session)) return;  // it grows
    constexpr std::int64_t kLength = RandomSession::kLength;
    const Channels mix = PlainMixer(*session->document, 0, kLength).Mix();
    const boost::intrusive_ptr<MultitrackMixdownOperation> operation(
        new MultitrackMixdownOperation(u"", u"", session->document->Clone(true), 0, kLength, false));
    const float error = session->GetError();
    Job& job = Begin(
        operation, [](Job&) {},
        [=, this](bool inHasSucceeded) {
            AudioSelection audio;
            if (!inHasSucceeded) return;
            operation->GetAudioData(audio);
            AddResult(audio, [=](const Channels& inAudio) { return AreNear(inAudio, mix, error); });
        });
    UseEffects(job);
    job.mayFail |= HasClipOfOtherRate(*session->document);
}

/// The track is heard from a file, until something changes that the file holds.
void RandomDay::Freeze() {
    const SessionPtr session = PickSession();
    const AudioClipTrack::Ptr track = session->PickClipTrack();
    const auto rendersTrack = [&](const Job& inJob) {
        const auto other = boost::dynamic_pointer_cast<TrackMixdownOperation>(inJob.operation);
        return other && other->GetAudioClipTrack() == track;
    };
    if (track == mPlayback.track || !session->CanBeFrozen(*track) || track->IsSilenced()) return;
    if (std::ranges::any_of(mJobs, rendersTrack)) return;  // which may hold what has changed since
    const std::string name = vidavad::utility::UTF16to8(vidavad::utility::Guid::CreateUnique().AsString());
    const boost::intrusive_ptr<TrackMixdownOperation> operation(new TrackMixdownOperation(
        u"", u"", track, vidavad::filesupport::File((mFolder / "files" / name).u16string()), false));
    track->SetPreRenderDirty(false);
    Job& job = Begin(
        operation, [](Job&) {},
        [=, this](bool inHasSucceeded) {
            if (!inHasSucceeded) return;
            Disturb(session);
            session->Freeze(track, operation->GetRenderedFile());
        });
    UseEffects(job);
    job.mayFail |= HasClipOfOtherRate(*session->document);
}

}  // namespace test
