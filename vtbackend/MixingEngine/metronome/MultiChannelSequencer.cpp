#include "vtbackend/MixingEngine/metronome/MultiChannelSequencer.h"

#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/core/CrossfadeUtils.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

class SequencerAudioStream : public BasicIAudioStreamInterface {
public:
    explicit SequencerAudioStream(MultiChannelSequencer::Ptr inSequencer) : mSequencer(std::move(inSequencer)) {}

    std::uint64_t GetChannelCount() const override { return 2; }
    std::int32_t GetSampleRate() const override { return MetronomeSoundClip::kSampleRate; }
    bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inLength) override {
        if (!mSequencer) return false;
        mSequencer->GetNextAudio(outBuffers, static_cast<std::uint32_t>(inChannelCount), inLength);
        return true;
    }

private:
    const MultiChannelSequencer::Ptr mSequencer;
};

}  // namespace

MultiChannelSequencer::MultiChannelSequencer(std::uint32_t inChannelCount, bool inLoop)
    : mLoop(inLoop), mPending(inChannelCount), mVoices(inChannelCount) {}

MultiChannelSequencer::~MultiChannelSequencer() = default;

void MultiChannelSequencer::SetSoundClipForChannel(std::uint32_t inChannel, MetronomeSoundClip::Ptr inClip) {
    if (inChannel >= mPending.size()) return;
    const std::lock_guard lock(mLock);
    Pending& pending = mPending[inChannel];
    pending.clip.swap(inClip);  // the old one goes after the lock
    pending.hasNewClip = mHasChanges = true;
}

void MultiChannelSequencer::TriggerSound(std::uint32_t inChannel, double inGain, double inSecondValue) {
    if (inChannel >= mPending.size()) return;
    const std::lock_guard lock(mLock);
    mPending[inChannel].trigger = {true, inGain, inSecondValue};
    mHasChanges = true;
}

void MultiChannelSequencer::GetNextAudio(float** outChannels, std::uint32_t inChannelCount, std::int64_t inCount) {
    if (inCount <= 0) return;
    const Block block{outChannels, inChannelCount, inCount};
    SilenceUtils::FillBuffersWithSilence(outChannels, inChannelCount, inCount, 0);

    // First the sounds that end here, which are faded together; then those that go on or begin.
    TakeOverChanges();
    const bool isClipStopped = StopReplacedClips(block);
    const bool isVoiceStopped = StartTriggeredVoices(block);
    if (isClipStopped || isVoiceStopped)
        CrossfadeUtils::FadeMultipleChannels(outChannels, outChannels, static_cast<std::int32_t>(inChannelCount),
                                             inCount, 0, inCount, true);
    for (Voice& voice : mVoices)
        if (voice.sound.playing) voice.sound.playing = ApplySoundClipToBuffer(voice.clip.get(), voice.sound, block);
    mPosition += inCount;
}

/// Clips only change places, so that none is freed here: the one before the replaced one goes back to the control side.
void MultiChannelSequencer::TakeOverChanges() {
    const std::unique_lock lock(mLock, std::try_to_lock);
    if (!lock || !std::exchange(mHasChanges, false)) return;
    for (std::size_t i = 0; i < mVoices.size(); ++i) {
        Pending& pending = mPending[i];
        Voice& voice = mVoices[i];
        if (std::exchange(pending.hasNewClip, false)) {
            voice.isClipNew = true;
            voice.clip.swap(pending.clip);
            voice.replaced.swap(pending.clip);
        }
        voice.trigger = std::exchange(pending.trigger, {});
    }
}

bool MultiChannelSequencer::StopReplacedClips(const Block& inBlock) {
    bool isStopped = false;
    for (Voice& voice : mVoices)
        if (std::exchange(voice.isClipNew, false) && voice.clip != voice.replaced)
            isStopped |= StopSound(voice.replaced.get(), voice.sound, inBlock);
    return isStopped;
}

/// A looping sequencer plays one sound: a trigger ends all others, and the first triggered voice begins.
bool MultiChannelSequencer::StartTriggeredVoices(const Block& inBlock) {
    if (std::none_of(mVoices.begin(), mVoices.end(), [](const Voice& v) { return v.trigger.triggered; })) return false;
    bool isStopped = false, mayStart = true;
    for (Voice& voice : mVoices) {
        const PendingTrigger trigger = std::exchange(voice.trigger, {});
        if (!trigger.triggered && !mLoop) continue;
        isStopped |= StopSound(voice.clip.get(), voice.sound, inBlock);
        if (!trigger.triggered || !mayStart) continue;
        voice.sound = {true, mPosition, trigger.gain, trigger.secondValue};
        mayStart = !mLoop;
    }
    return isStopped;
}

bool MultiChannelSequencer::StopSound(const MetronomeSoundClip* inClip, TriggeredSoundData& ioSound,
                                      const Block& inBlock) const {
    if (!std::exchange(ioSound.playing, false)) return false;
    ApplySoundClipToBuffer(inClip, ioSound, inBlock);
    return true;
}

bool MultiChannelSequencer::ApplySoundClipToBuffer(const MetronomeSoundClip* inClip, const TriggeredSoundData& inSound,
                                                   const Block& inBlock) const {
    const std::int64_t duration = inClip ? inClip->GetDuration() : 0, elapsed = mPosition - inSound.position;
    if (duration == 0 || elapsed < 0 || (!mLoop && elapsed >= duration)) return false;
    std::int64_t offset = elapsed % duration, done = 0;
    do {
        const std::int64_t count = std::min(duration - offset, inBlock.count - done);
        for (std::uint32_t channel = 0; channel < inBlock.channelCount; ++channel)
            vuridevideraz::utility::AddConstantProduct(static_cast<std::size_t>(count), inClip->GetSamples() + offset,
                                                       static_cast<float>(inSound.gain),
                                                       inBlock.channels[channel] + done);
        offset = (offset + count) % duration;
        done += count;
    } while (mLoop && done < inBlock.count);
    return mLoop || offset != 0;
}

boost::intrusive_ptr<BasicIAudioStreamInterface> MultiChannelSequencer::GetSequencerAsIAudioStream(Ptr inSequencer) {
    return new SequencerAudioStream(std::move(inSequencer));
}

}  // namespace vtb
