#include "MixingEngine/AudioTrackOutput.h"

#include "core/AudioBufferCache.h"
#include "MixingEngine/AudioComponent.h"

#include <utility>

namespace vtb {

namespace {
constexpr std::int64_t kSmallestBufferSize = 4;
}

class AudioTrackOutput::SetAudioFormatMessage : public zedevirav::RealtimeMessage {
public:
    using Owner = boost::intrusive_ptr<const vidavad::utility::RefCountedInterface>;

    SetAudioFormatMessage(AudioTrackOutput& ioOutput, Owner inOwner, const zodedezezuriz::AudioFormat& inFormat,
                          bool inRebuildDelayLine)
        : mOwner(std::move(inOwner)), mOutput(ioOutput), mFormat(inFormat), mRebuildDelayLine(inRebuildDelayLine) {}

    Result ExecuteOnPost() override {
        const bool changes = !(mFormat == mOutput.mFormat);
        if (changes) mOutput.mFormat = mFormat;
        if (mRebuildDelayLine) mDelayLine = mOutput.CreateDelayLineForCurrentSettings();
        return changes || mRebuildDelayLine ? kGoOn : kFinished;
    }
    Result ExecuteOnRealtimeThread() override {
        if (mDelayLine) mDelayLine = mOutput.SwapDelayLine(std::move(mDelayLine));  // freed with the message
        return kFinished;
    }

private:
    Owner mOwner;
    AudioTrackOutput& mOutput;
    const zodedezezuriz::AudioFormat mFormat;
    const bool mRebuildDelayLine;
    std::unique_ptr<AudioBufferCache> mDelayLine;
};

class AudioTrackOutput::SetDestTrackMessage : public zedevirav::RealtimeMessage {
public:
    using Owner = boost::intrusive_ptr<const vidavad::utility::RefCountedInterface>;

    SetDestTrackMessage(AudioTrackOutput& ioOutput, Owner inOwner, AudioRenderTrack* inTrack)
        : mOwner(std::move(inOwner)), mOutput(ioOutput), mTrack(inTrack) {}

    Result ExecuteOnPost() override {
        return std::exchange(mOutput.mDestTrackControl, mTrack) == mTrack ? kFinished : kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        mOutput.mDestTrackRender = mTrack;
        return kFinished;
    }

private:
    Owner mOwner;
    AudioTrackOutput& mOutput;
    AudioRenderTrack* const mTrack;
};

AudioTrackOutput::AudioTrackOutput()
    : mFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100)),
      mDelayLine(std::make_unique<AudioBufferCache>(kSmallestBufferSize, 0, mFormat)) {}

AudioTrackOutput::~AudioTrackOutput() = default;

void AudioTrackOutput::SetDestTrack(AudioRenderTrack* inTrack) {
    mDestTrackControl = inTrack;
    mDestTrackRender = inTrack;
}

std::unique_ptr<AudioBufferCache> AudioTrackOutput::CreateDelayLineForCurrentSettings() const {
    auto line = std::make_unique<AudioBufferCache>(mDelayLineBufferSize, mDelay, mFormat);
    line->SetSumChannels(mSumDelayChannels);
    line->SetDelayCapacity(mDelayCapacity);
    line->SetDelay(mDelay);
    line->Reset(true);
    return line;
}

void AudioTrackOutput::RebuildDelayLine() {
    mDelayLine = std::make_unique<AudioBufferCache>(kSmallestBufferSize, 0, mFormat);
    mDelayLine->SetSumChannels(mSumDelayChannels);
    mDelayLineBufferSize = kSmallestBufferSize;
}

void AudioTrackOutput::SetSideChainComponent(boost::intrusive_ptr<AudioComponent> inComponent) {
    if (inComponent == mSideChainComponent) return;
    mSideChainComponent.swap(inComponent);
    if (inComponent) inComponent->ClearSideChainDelay();
}

boost::intrusive_ptr<AudioComponent> AudioTrackOutput::GetSideChainComponent() const {
    return mSideChainComponent;
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> AudioTrackOutput::CreateSetAudioFormatMessage(
    const zodedezezuriz::AudioFormat& inFormat, bool inRebuildDelayLine,
    boost::intrusive_ptr<const vidavad::utility::RefCountedInterface> inOwner) {
    return new SetAudioFormatMessage(*this, std::move(inOwner), inFormat, inRebuildDelayLine);
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> AudioTrackOutput::CreateSetDestTrackMessage(
    AudioRenderTrack* inTrack, boost::intrusive_ptr<const vidavad::utility::RefCountedInterface> inOwner) {
    return new SetDestTrackMessage(*this, std::move(inOwner), inTrack);
}

void AudioTrackOutput::WriteDataToDelayLine(AudioBuffer* inBuffer) {
    mDelayLine->WriteData(inBuffer);
}
float** AudioTrackOutput::GetDelayedOutput(std::int64_t inCount) {
    return mDelayLine->GetDelayedOutput(inCount);
}
void AudioTrackOutput::SetDelay_Render(std::int64_t inSamples) {
    mDelayLine->SetDelay(inSamples);
}
void AudioTrackOutput::ResetDelayLine(bool inClear) {
    mDelayLine->Reset(inClear);
}

std::unique_ptr<AudioBufferCache> AudioTrackOutput::SwapDelayLine(std::unique_ptr<AudioBufferCache> inLine) {
    mDelayLine.swap(inLine);
    return inLine;
}

}  // namespace vtb
