#include "vtbackend/PlayerSupport/AudioSourceSequenceOfflinePlaybackStream.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/PlayerSupport/OfflineWriterImpl.h"
#include "vtbackend/rendering/AudioIOPortInfo.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

class OfflineReaderImpl : public vtc::OfflineIInterface {
public:
    OfflineReaderImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument, bool inSpectral)
        : mDocument(std::move(inDocument)), mIsSpectral(inSpectral) {}

    std::uint64_t GetChannelCount() override { return mDocument->GetChannelCount(); }
    bool GetAudio(float* const* outChannels, std::uint64_t inChannels, std::int64_t inPosition, int inCount) override {
        if (mIsSpectral)
            mDocument->GetSpectralAudioData(inPosition, inCount, inChannels, outChannels, nullptr);
        else
            mDocument->GetAudioData(inPosition, inCount, inChannels, outChannels, false);
        return true;
    }

private:
    const boost::intrusive_ptr<AudioSourceSequence> mDocument;
    const bool mIsSpectral;
};

constexpr int kBlocksInRing = 6;

bool IsGenerator(const vidavad::UTF16String& inID) {
    return inID == vtc::components::kNoiseComponentID || inID == vtc::components::kSpeechComponentID ||
           inID == vtc::components::kTonesComponentID;
}

}  // namespace

/// Asks the effect how far it is, and whether somebody waits for it: it says so only when asked.
class AudioSourceSequenceOfflinePlaybackStream::Watch final : public zedevirav::ServiceThread::Client {
public:
    explicit Watch(AudioSourceSequenceOfflinePlaybackStream& ioStream)
        : mStream(ioStream), mLoopBack(ioStream.mLoopBack), mLoopEnd(ioStream.mLoopEnd) {
        zedevirav::ServiceThread::ForPlayback().Add(*this);
        zedevirav::ServiceThread::ForPlayback().Wake();
    }
    ~Watch() { zedevirav::ServiceThread::ForPlayback().Remove(*this); }
    Watch(const Watch&) = delete;
    Watch& operator=(const Watch&) = delete;

    bool HasWork() const override { return !mHasEnded; }
    Result Serve() override {
        try {
            if (GoesOn()) return kLater;
        } catch (...) {
            vidavad::debug::TraceFailure("The effect of a preview has failed");
        }
        mHasEnded = true;
        mStream.StopPlayer();  // without a main loop this object may be gone then
        return kDone;
    }

private:
    bool GoesOn() {
        vtc::AudioOfflineComponent& effect = *mStream.mEffect;
        if (!mStream.mHasEffect || effect.GetNumberOfInputChannels() < mStream.mChannels || effect.IsAwaited())
            return false;
        if (mHasLastPass || !effect.OfflineProcessFinished()) return true;
        if (mLoopEnd > mLoopBack)
            effect.StartOfflineProcessing(mLoopBack, mLoopEnd - mLoopBack);
        else
            mHasLastPass = true;
        return true;
    }

    AudioSourceSequenceOfflinePlaybackStream& mStream;
    const std::int64_t mLoopBack, mLoopEnd;
    bool mHasLastPass = false;  // all of it is made; it may still be heard
    std::atomic<bool> mHasEnded{false};
};

AudioSourceSequenceOfflinePlaybackStream::AudioSourceSequenceOfflinePlaybackStream(
    DocumentPtr inDocument, bool inSpectral, boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect,
    std::int64_t inSampleRate, std::int64_t inBlockSize, int)
    : MeteredPlaybackStream(nullptr),
      mDocument(std::move(inDocument)),
      mEffect(boost::dynamic_pointer_cast<vtc::AudioOfflineComponent>(inEffect)),
      mBlockSize(inBlockSize),
      mIsSpectral(inSpectral),
      mChannels(mDocument->GetChannelCount()),
      mContext(new RenderingContext(kRenderingContext_Offline)),
      mLevelMeter(new AudioLevelMeterComponent(mDocument->GetAudioFormat())),
      mPhaseMeter(new AudioPhaseMeterComponent(mDocument->GetAudioFormat())),
      mFrequencyAnalysis(new FrequencyAnalysisComponent(mDocument->GetAudioFormat())),
      mPhaseScope(new PhaseScopeAnalysisComponent(mDocument->GetAudioFormat())),
      mOutput(std::make_unique<AudioBuffer>(
          std::max(inSampleRate, inBlockSize),
          AudioFormat::CreateDefaultAudioFormat(std::max<std::uint64_t>(mChannels, 2),
                                                static_cast<std::int32_t>(inSampleRate)))) {
    mPlayed = AudioSourceSequence::CreateSnapshot(mDocument);
    SetAudioFormat(mPlayed->GetAudioFormat());
    Init(inSampleRate, inBlockSize, {}, GetProcessDuration());
}

AudioSourceSequenceOfflinePlaybackStream::~AudioSourceSequenceOfflinePlaybackStream() {
    ReleaseEffect();
}

void AudioSourceSequenceOfflinePlaybackStream::ReleaseEffect() {
    mWatch.reset();
    if (!std::exchange(mHasEffect, false)) return;
    if (mWriter) mWriter->SetOpenToWrite(false);  // the effect may be waiting for room
    if (!mEffect->IsSuspended()) mEffect->Suspend();
    mEffect->SetPreviewMode(false);
    mEffect->SetOfflineInput(nullptr);
    mEffect->SetOfflineOutput(nullptr);
    mEffect->LeaveRun();
}

// ---- Length

std::int64_t AudioSourceSequenceOfflinePlaybackStream::GetProcessDuration() const {
    const double processed = mEffect->GetProcessedDuration();
    const std::int64_t duration = mDocument->GetDuration();
    if (IsGenerator(mEffect->GetID()))
        return static_cast<double>(duration) > processed ? duration : static_cast<std::int64_t>(processed);
    if (processed < 1.0) return duration;
    return static_cast<std::int64_t>(static_cast<double>(static_cast<float>(duration)) * processed);
}

void AudioSourceSequenceOfflinePlaybackStream::AdjustPlayRange() {
    SetDuration(GetProcessDuration());
}

// ---- Transport

/// The effect goes by the range that it was started with.
void AudioSourceSequenceOfflinePlaybackStream::FollowOrder(const zedevirav::PlayOrder& inOrder) {
    MeteredPlaybackStream::FollowOrder(inOrder);
    const std::int64_t back = inOrder.Loops() ? inOrder.loopBack : 0, end = inOrder.Loops() ? inOrder.loopEnd : 0;
    const bool isOther = std::exchange(mLoopBack, back) != back || mLoopEnd != end || GetEndTime() > mEffectEnd;
    mLoopEnd = end;
    if (isOther) StartAnew();
}

void AudioSourceSequenceOfflinePlaybackStream::StartAnew() {
    if (IsUnderWay() && !IsStopPending()) GetMediaChangedSignal()(this);
}

/// The position has moved on without it, as it does backwards.
void AudioSourceSequenceOfflinePlaybackStream::StopScrubbing() {
    MeteredPlaybackStream::StopScrubbing();
    StartAnew();
}

void AudioSourceSequenceOfflinePlaybackStream::SetSpeed(float inSpeed) {
    const bool turns = (inSpeed < 0.0f) != (GetSpeed() < 0.0f);
    MeteredPlaybackStream::SetSpeed(inSpeed);
    if (turns) StartAnew();
}

/// The buffers are for as many channels as there were.
void AudioSourceSequenceOfflinePlaybackStream::FollowMedia() {
    if (mDocument->GetChannelCount() != mChannels) return;
    SetAudioFormat(mDocument->GetAudioFormat());
    SetTimeScale(mDocument->GetSampleRate());
}

/// Playback begins there, and so does the effect.
void AudioSourceSequenceOfflinePlaybackStream::SetPosition(std::int64_t inPosition) {
    MeteredPlaybackStream::SetPosition(inPosition);
    SetStartTime(inPosition);
}

void AudioSourceSequenceOfflinePlaybackStream::PreRollMedia() {
    mWatch.reset();
    AdjustPlayRange();
    mEffectEnd = GetEndTime();
    if (!mHasEffect) mHasEffect = mEffect->JoinRun(this) != lumaudiofilterhost::AudioFilter::Run::kIsElsewhere;
    if (mHasEffect) StartEffect();
    mWatch = std::make_unique<Watch>(*this);
    MeteredPlaybackStream::PreRollMedia();
}

void AudioSourceSequenceOfflinePlaybackStream::StartEffect() {
    mEffect->FitTo(GetAudioFormat(), mBlockSize);
    mEffect->SetPreviewMode(true);
    const std::int64_t start = GetStartTime(), end = mEffectEnd;
    if (mDocument->GetChannelCount() == mChannels) mPlayed = AudioSourceSequence::CreateSnapshot(mDocument);
    const bool loops = mLoopEnd > mLoopBack;
    boost::intrusive_ptr<OfflineWriterImpl> writer(
        new OfflineWriterImpl(mPlayed, mIsSpectral, start, loops ? mLoopBack : start, end));
    writer->Initialize(mChannels, kBlocksInRing * static_cast<int>(mBlockSize));
    lumaudiodevice::SwapBetweenCycles(mWriter, writer);
    mMediaReady = mWriter->GetMediaReadySignal().connect([this] { OnMediaReady(); });
    mEffect->SetOfflineInput(new OfflineReaderImpl(mPlayed, mIsSpectral));
    mEffect->SetOfflineOutput(mWriter);
    mEffect->Resume();
    mEffect->SetCurrentOffset(start);
    mEffect->StartOfflineProcessing(start, end - start);
}

/// On the effect's thread.
void AudioSourceSequenceOfflinePlaybackStream::OnMediaReady() {
    BroadcastStreamReadySignal();
    mStreamReady = 1;
}

/// On the playback thread.
void AudioSourceSequenceOfflinePlaybackStream::StopPlayer() {
    zedevirav::MainThread::CallFunction(
        [stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->GetAbortedSignal()(stream); });
}

/// Whoever only scrubs hears nothing, and so waits for nothing.
void AudioSourceSequenceOfflinePlaybackStream::Process() {
    if (!IsUnderWay()) mStreamReady = 1;
}

void AudioSourceSequenceOfflinePlaybackStream::Start() {
    AdjustPlayRange();
    const std::int64_t start = GetStartTime();
    mLevelMeter->Start(start, GetEndTime(), start, false, false, mContext);
    mLevelMeter->Reset();
    mPhaseMeter->Start(start, GetEndTime(), start, false, false, mContext);
    mPhaseMeter->Reset();
    decltype(mMutes) mutes;
    for (std::uint64_t c = 0; c < mChannels; ++c) mutes.push_back(mDocument->GetAudioSourceChannel(c));
    lumaudiodevice::SwapBetweenCycles(mMutes, mutes);
    const AudioFormat format =
        mChannels == 1 ? AudioFormat::CreateDefaultAudioFormat(2, mDocument->GetSampleRate()) : GetAudioFormat();
    AudioIOPortInfo::Ptr port(new AudioIOPortInfo(lumaudiodevice::kDefaultPort, std::max<std::uint64_t>(mChannels, 2),
                                                  mBlockSize, AudioIOPortInfo::kPortType_Output, false, format));
    lumaudiodevice::SwapBetweenCycles(mOutputPort, port);
    MeteredPlaybackStream::Start();
}

void AudioSourceSequenceOfflinePlaybackStream::Stop(bool inNotify) {
    ReleaseEffect();
    mLevelMeter->Reset();
    mLevelMeter->Stop();
    mPhaseMeter->Reset();
    mPhaseMeter->Stop();
    mContext->GetMessageQueue()->PumpFromControlThread();
    MeteredPlaybackStream::Stop(inNotify);
}

// ---- The device thread

bool AudioSourceSequenceOfflinePlaybackStream::GetAudioDataImpl(int, std::int64_t inPosition, std::int64_t inCount,
                                                                float***) {
    if (IsScrubbing() || GetSpeed() < 0.0f || !mWriter || !mOutputPort) return false;
    mOutputPort->SetDirty(false);
    float** const channels = mOutput->GetBufferPtr();
    if (!channels) return true;
    const bool isComplete = mWriter->GetAudio(channels, mChannels, static_cast<int>(inCount)) >= inCount;
    SilenceMutedChannels(channels, inCount);
    if (mChannels == 1) channels[1] = channels[0];
    mLevelMeter->Process(inPosition, channels, inCount);
    mPhaseMeter->Process(inPosition, channels, inCount);
    mFrequencyAnalysis->Process(inPosition, channels, inCount);
    mPhaseScope->Process(inPosition, channels, inCount);
    mOutputPort->AddDataRaw(channels, std::max<std::uint64_t>(mChannels, 2), inCount);
    AudioIOPortInfo::AdvanceAllOutputs(inCount);
    return isComplete;
}

void AudioSourceSequenceOfflinePlaybackStream::SilenceMutedChannels(float* const* ioChannels,
                                                                    std::int64_t inCount) const {
    for (std::size_t c = 0; c < mMutes.size(); ++c)
        if (mMutes[c] && mMutes[c]->IsMuted()) std::fill_n(ioChannels[c], inCount, 0.0f);
}

}  // namespace vtb
