/*
 * Routes audio blocks from one render track to a destination, either straight past the delay line
 * or through it. A posted message applies a new format or destination on the control side first
 * and has a matching line built if the newest one differs. It then carries that line, and the
 * destination, to the render side. PassOn goes by the isUsed flag of the installed line, so bypass
 * and delay switch together with the line. The plain setters leave the installed line as it is.
 */
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {
constexpr std::int64_t kSmallestBufferSize = 4;
constexpr int kMostRampsInABlock = 3;  // at its start, where a punch range begins and where it ends
}  // namespace

class AudioTrackOutput::SetAudioFormatMessage : public zedevirav::RealtimeMessage {
public:
    SetAudioFormatMessage(AudioTrackOutput& ioOutput, Owner inOwner, const zodedezezuriz::AudioFormat& inFormat,
                          bool inRebuildDelayLine)
        : mOwner(std::move(inOwner)), mOutput(ioOutput), mFormat(inFormat), mRebuildDelayLine(inRebuildDelayLine) {}

    Result ExecuteOnPost() override {
        const bool changes = !(mFormat == mOutput.mFormat);
        if (changes) mOutput.mFormat = mFormat;
        // Has to follow the format assignment, since the new line is built from mOutput.mFormat.
        if (mRebuildDelayLine) mDelayLine = mOutput.RenewDelayLine(mOwner);
        return changes || mDelayLine ? kGoOn : kFinished;
    }
    Result ExecuteOnRealtimeThread() override {
        if (mDelayLine) mDelayLine->Run();
        return kFinished;
    }

private:
    Owner mOwner;
    AudioTrackOutput& mOutput;
    const zodedezezuriz::AudioFormat mFormat;
    const bool mRebuildDelayLine;
    std::unique_ptr<DelayLineExchange> mDelayLine;
};

class AudioTrackOutput::SetDestTrackMessage : public zedevirav::RealtimeMessage {
public:
    SetDestTrackMessage(AudioTrackOutput& ioOutput, Owner inOwner, AudioRenderTrack* inTrack)
        : mOwner(std::move(inOwner)), mOutput(ioOutput), mTrack(inTrack) {}

    Result ExecuteOnPost() override {
        // What another player had posted before may have come to the render side since.
        const bool isNewest = std::exchange(mOutput.mDestTrackControl, mTrack) == mTrack;
        // With A on the render side and B still queued, posting A finds B in the control copy and
        // goes on, so A arrives after B.
        if (isNewest && mOutput.mDestTrackRender == mTrack) return kFinished;
        // Whether a line is needed depends on the control copy of the destination, so this comes
        // after the exchange.
        mDelayLine = mOutput.RenewDelayLine(mOwner);
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        // Going from no destination to a track can turn a used line into a bypassed one, so line
        // and destination change in the same call.
        if (mDelayLine) mDelayLine->Run();
        mOutput.mDestTrackRender = mTrack;
        return kFinished;
    }

private:
    Owner mOwner;
    AudioTrackOutput& mOutput;
    AudioRenderTrack* const mTrack;
    std::unique_ptr<DelayLineExchange> mDelayLine;
};

AudioTrackOutput::AudioTrackOutput()
    : mFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100)), mGate(kMostRampsInABlock) {
    // Fills the slot, which PassOn and RenewDelayLine dereference without a null check.
    RebuildDelayLine();
}

AudioTrackOutput::~AudioTrackOutput() = default;

void AudioTrackOutput::SetDestTrack(AudioRenderTrack* inTrack) {
    mDestTrackControl = inTrack;
    mDestTrackRender = inTrack;
}

bool AudioTrackOutput::NeedsDelayLine() const {
    // Reads the control copy, so the answer fits the settings as last posted, which the render
    // side may not have yet.
    return !mDestTrackControl || mSideChainComponent || mDelay != 0 || mDelayCapacity != 0 || mSumDelayChannels;
}

AudioTrackOutput::DelayLinePtr AudioTrackOutput::CreateDelayLineForCurrentSettings() const {
    const bool isUsed = NeedsDelayLine();
    DelayLinePtr line(new DelayLine(isUsed ? mDelayLineBufferSize : kSmallestBufferSize, mDelay, mFormat, isUsed));
    line->SetSumChannels(mSumDelayChannels);
    line->SetDelayCapacity(mDelayCapacity);
    line->SetDelay(mDelay);
    return line;
}

std::unique_ptr<AudioTrackOutput::DelayLineExchange> AudioTrackOutput::RenewDelayLine(Owner inOwner) {
    // Compares with the newest line, not the one now rendering, so a line already on its way is
    // not built twice. Buffer size counts only for used lines: a bypassed one has 4 samples, so
    // with a block size of 64 it would otherwise be replaced on each call.
    const DelayLine& newest = *mDelayLine.GetLatest();
    if (newest.isUsed == NeedsDelayLine() && newest.GetDelay() == mDelay &&
        (!newest.isUsed || newest.GetBufferSize() == mDelayLineBufferSize) &&
        newest.GetChannelCount() == mFormat.GetChannelCount() && newest.GetSumChannels() == mSumDelayChannels)
        return nullptr;
    return std::make_unique<DelayLineExchange>(mDelayLine, std::move(inOwner), CreateDelayLineForCurrentSettings());
}

AudioTrackOutput::DelayLinePtr AudioTrackOutput::SwapDelayLine(DelayLinePtr inLine) {
    return mDelayLine.Install(std::move(inLine));
}

void AudioTrackOutput::RebuildDelayLine() {
    // Marked as used even where the settings need no line; the next RenewDelayLine sees that
    // difference and replaces it.
    const DelayLinePtr line(new DelayLine(kSmallestBufferSize, 0, mFormat, true));
    line->SetSumChannels(mSumDelayChannels);
    mDelayLine.Install(line);
    // Delay and capacity keep their values, so lines created later still get them; only the buffer
    // size falls back.
    mDelayLineBufferSize = kSmallestBufferSize;
}

void AudioTrackOutput::SetSideChainComponent(boost::intrusive_ptr<AudioComponent> inComponent) {
    mSideChainComponent = std::move(inComponent);
}

boost::intrusive_ptr<AudioComponent> AudioTrackOutput::GetSideChainComponent() const {
    return mSideChainComponent;
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> AudioTrackOutput::CreateSetAudioFormatMessage(
    const zodedezezuriz::AudioFormat& inFormat, bool inRebuildDelayLine, Owner inOwner) {
    return new SetAudioFormatMessage(*this, std::move(inOwner), inFormat, inRebuildDelayLine);
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> AudioTrackOutput::CreateSetDestTrackMessage(AudioRenderTrack* inTrack,
                                                                                             Owner inOwner) {
    return new SetDestTrackMessage(*this, std::move(inOwner), inTrack);
}

float** AudioTrackOutput::PassOn(AudioBuffer& inBlock, std::int64_t inCount, std::uint64_t& outChannelCount) {
    const DelayLine& line = *mDelayLine.Get();
    outChannelCount = line.GetChannelCount();
    if (line.isUsed) {
        // Written before reading, so a delay shorter than the block already lets part of this
        // block out: with a delay of 10, its first sample leaves at index 10.
        WriteDataToDelayLine(&inBlock);
        return GetDelayedOutput(inCount);
    }
    // The block's own buffers are handed on without a copy, so the count must not exceed its
    // channels: a 6-channel line and a stereo block give 2.
    outChannelCount = std::min(outChannelCount, inBlock.GetChannelCount());
    return inBlock.GetBufferPtr();
}

}  // namespace vtb
