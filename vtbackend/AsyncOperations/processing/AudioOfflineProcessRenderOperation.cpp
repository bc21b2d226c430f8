/*
 * Runs an offline effect over a region and collects what it gives back. The effect pulls its input
 * from an OfflineReader and puts its output into a writer, which the loop in DoProcess empties
 * into the result until the effect has finished or the operation is cancelled. An effect serves
 * one operation at a time: Process waits for the run, and mHasEffect tells Cancel whether the
 * effect is this operation's to stop. Guards give back the run, and suspend and detach the effect,
 * on the ways out by exception too.
 */
#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"

#include "vtbackend/AsyncOperations/processing/OfflineReader.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vtc/Offline.h"
#include "vtbackend/queues/EndOfRun.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace vtb {

namespace {

constexpr int kEffectBlock = 2048;
constexpr int kPullBlock = 8192;

// Where the effect's progress goes once its operation is done with it, so that it holds no
// reference into an operation that may be gone.
volatile float sNobodysProgress = 0.0f;

}  // namespace

AudioOfflineProcessRenderOperation::AudioOfflineProcessRenderOperation(
    const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    AudioSourceSequence::Ptr inDocument, const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
    std::int64_t inLength, bool inIsSpectral, boost::function<bool()> inCheck)
    : AsyncSequenceRenderOperation(inProgressDescription, inGeneralDescription, std::move(inDocument), inChannels,
                                   inStart, inLength, inIsSpectral),
      mAudioFilter(boost::dynamic_pointer_cast<vtc::AudioOfflineComponent>(inEffect)),
      mCheck(std::move(inCheck)) {
    // The cast gives null for an effect that is no offline component, and the lines below need
    // one.
    VIDAVAD_INPUT_CONTRACT(mAudioFilter);
    // While another operation has the effect, rate and channels are those of its document.
    const bool isFree = mAudioFilter->JoinRun(this) != lumaudiofilterhost::AudioFilter::Run::kIsElsewhere;
    // The run is joined just for the constructor; Process joins it again. One that was not joined
    // must not be left, as it belongs to another operation.
    const EndOfRun leave([&] {
        if (isFree) mAudioFilter->LeaveRun();
    });
    if (isFree && GetDocument()) mAudioFilter->SetSampleRate(static_cast<float>(GetDocument()->GetSampleRate()));
    // The duration is cut to whole frames: 44100.9 gives 44100.
    if (inLength == 0) SetRegion(inStart, static_cast<std::int64_t>(mAudioFilter->GetCurrentDuration()));
    if (!isFree) return;
    VIDAVAD_INPUT_CONTRACT(mAudioFilter->GetNumberOfInputChannels() == mAudioFilter->GetNumberOfOutputChannels());
}

AudioOfflineProcessRenderOperation::~AudioOfflineProcessRenderOperation() = default;

boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> AudioOfflineProcessRenderOperation::GetAudioFilter() const {
    return mAudioFilter;
}

void AudioOfflineProcessRenderOperation::GetCompletionText(vidavad::UTF16String& outText) const {
    mAudioFilter->GetOfflineCompletionText(outText);
}

// Keeps TakeSnapshot from shortening the region of a generator to what is left of the document.
bool AudioOfflineProcessRenderOperation::BringsNewAudio() const {
    return mAudioFilter->IsGenerator();
}

void AudioOfflineProcessRenderOperation::Cancel() {
    // Without the flag, cancelling an operation that still waits would stop the effect in the run
    // of another one.
    if (mHasEffect && mAudioFilter->OwnsProgressAndCancel()) mAudioFilter->CancelOfflineProcessing();
    AsyncSequenceRenderOperation::Cancel();
}

void AudioOfflineProcessRenderOperation::Process() {
    // When the wait ends without the run, the effect must not be touched, not even to leave it.
    if (!mAudioFilter->WaitForRun(this, mCancelRequested)) return;
    const EndOfRun leave([this] {
        // Cleared before the run is given up, since the effect may be another operation's right
        // after.
        mHasEffect = false;
        mAudioFilter->LeaveRun();
    });
    mHasEffect = true;
    AsyncSequenceRenderOperation::Process();
}

void AudioOfflineProcessRenderOperation::PrepareEffect() {
    const zodedezezuriz::AudioChannelLayout layout = GetChannelLayoutFromChannelGroup(GetChannels());
    mAudioFilter->FitTo(zodedezezuriz::AudioFormat::CreateAudioFormat(layout, GetDocument()->GetSampleRate()),
                        kEffectBlock);
    mAudioFilter->SetPreviewMode(false);
    mAudioFilter->Resume();
}

void AudioOfflineProcessRenderOperation::EndEffect() {
    // Goes off after Suspend, also when that throws: until the effect has stopped it may still
    // read its input and report progress.
    const EndOfRun detach([&] {
        mAudioFilter->SetOfflineInput(nullptr);
        mAudioFilter->SetProgressTarget(sNobodysProgress);
    });
    mAudioFilter->Suspend();
}

void AudioOfflineProcessRenderOperation::CheckEffectChannels() const {
    const std::size_t numFilterChannels = mAudioFilter->GetNumberOfInputChannels();
    const std::size_t numChannels = GetChannels().size();
    VIDAVAD_INPUT_CONTRACT(numFilterChannels >= numChannels);
}

std::int64_t AudioOfflineProcessRenderOperation::GetProcessLength() const {
    // With a region of 10000 frames, a generator of 44100.9 gives 44100, any other effect 10000.
    const double duration = mAudioFilter->IsGenerator() ? mAudioFilter->GetCurrentDuration() : 0.0;
    return std::max(GetLength(), static_cast<std::int64_t>(duration));
}

int AudioOfflineProcessRenderOperation::GetPullBlockSize() const {
    // A region of 300 frames is pulled in blocks of 300, one of 20000 in blocks of 8192; an
    // unknown length takes the full block too.
    return GetLength() > 0 ? static_cast<int>(std::min<std::int64_t>(GetLength(), kPullBlock)) : kPullBlock;
}

boost::intrusive_ptr<vtc::DefaultOfflineWriter> AudioOfflineProcessRenderOperation::CreateWriter() const {
    constexpr int kReadWait = 20;  // milliseconds, so that waiting for the effect takes no processor
    const boost::intrusive_ptr<vtc::DefaultOfflineWriter> writer(new vtc::DefaultOfflineWriter);
    // The same block size as DoProcess pulls with, so the two must change together.
    writer->Initialize(GetChannels().size(), GetPullBlockSize());
    writer->SetReadWait(kReadWait);
    return writer;
}

void AudioOfflineProcessRenderOperation::DoProcess() {
    if (mCheck && !mCheck()) FailOperation();

    const boost::intrusive_ptr<vtc::DefaultOfflineWriter> writer = CreateWriter();
    // Set up before PrepareEffect, so that the effect is suspended even when preparing it throws.
    // The writer is closed to writing first, then the effect is stopped.
    const EndOfRun end([&] {
        writer->SetOpenToWrite(false);
        EndEffect();
    });
    PrepareEffect();
    const int block = GetPullBlockSize();
    const std::size_t channelCount = GetChannels().size();
    std::function<void(float)> report;
    // Progress has one source: the effect where it reports its own, else the reader.
    if (!mAudioFilter->OwnsProgressAndCancel()) report = [this](float inPercent) { SetProgressInternal(inPercent); };
    const boost::intrusive_ptr<OfflineReader> reader(
        new OfflineReader(GetChannels(), GetStart(), GetProcessLength(), IsSpectral(), report));
    mAudioFilter->SetOfflineInput(reader);
    mAudioFilter->SetOfflineOutput(writer);
    mAudioFilter->SetProgressTarget(GetProgressRef());

    dsp::AudioBuffer buffer(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(block));
    float* const* const channels = buffer.GetBuffersAsFloats();
    dsp::AudioBuffer restBuffer(buffer);
    CheckEffectChannels();
    mAudioFilter->StartOfflineProcessing(GetStart(), GetLength());
    for (std::int64_t done = 0; !mCancelRequested;) {
        const int count = writer->GetAudio(channels, channelCount, block);
        // Looked at before the block is written, so that output made from failed input does not
        // get into the result.
        if (reader->HasFailed()) throw AsyncOperationException(CreateAudioReadError());
        if (count > 0) {
            // Behind the region the document goes on by itself.
            const std::int64_t inside = IsSpectral() ? std::min<std::int64_t>(GetLength() - done, count) : 0;
            // In a region of 10000 with 8192 frames done, a block of 2048 has 1808 inside, and its
            // last 240 get no rest. Behind the region the number is 0 or negative.
            if (inside > 0) {
                float* const* const rest = restBuffer.GetBuffersAsFloats();
                if (!reader->GetRest(rest, GetStart() + done, inside))
                    throw AsyncOperationException(CreateAudioReadError());
                AddChannels(rest, channels, channelCount, inside);
            }
            GetResult().Write(done, count, channels);
            done += count;
        } else if (mAudioFilter->OfflineProcessFinished()) {
            // Asked only when the writer had nothing to give, so a finished effect's last blocks
            // are still fetched.
            break;
        }
    }
    // Read after the loop, as the effect may set it at any time while it runs.
    SetStartAdjust(writer->GetStartAdjust());
    if (!mCancelRequested) SetProgress(100.0f);
}

}  // namespace vtb
