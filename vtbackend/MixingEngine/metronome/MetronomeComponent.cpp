/*
 * Renders metronome clicks into the blocks of the mixing engine. Both process calls end in Render,
 * which checks the switches and lets the sequencer write the clicks. Pattern and sound set live in
 * the sequencer; setters swap them in under both locks, getters take the settings lock, and Render
 * tries the render lock.
 */
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/metronome/MetronomeSoundClipManager.h"

#include <utility>

namespace vtb {

MetronomeComponent::MetronomeComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioInplaceComponent(inFormat), mSequencer(new MetronomeSequencer) {
    MetronomePatternData& pattern = mSequencer->Pattern();
    pattern.sampleRate = static_cast<std::uint32_t>(inFormat.GetSampleRate());
    MetronomeUtils::GetDefaultPatternForTempo(static_cast<int>(pattern.beatsPerBar), static_cast<int>(pattern.beatUnit),
                                              pattern.beats);
    // Loads the clips of the default type; until then the sequencer has not been given a sound
    // set.
    SetMetronomeSoundType(mSoundType);
}

MetronomePatternData MetronomeComponent::GetMetronomePatternData() const {
    const std::lock_guard lock(mSettingsLock);
    return mSequencer->Pattern();
}

void MetronomeComponent::SetMetronomePatternData(const MetronomePatternData& inPattern) {
    MetronomePatternData pattern = inPattern;  // takes the old one along after the locks
    // Takes both mutexes together without risk of deadlock.
    const std::scoped_lock lock(mSettingsLock, mRenderLock);
    std::swap(mSequencer->Pattern(), pattern);
}

MetronomeSoundType MetronomeComponent::GetMetronomeSoundType() const {
    const std::lock_guard lock(mSettingsLock);
    return mSoundType;
}

void MetronomeComponent::SetMetronomeSoundType(MetronomeSoundType inType) {
    // Fetched before locking, since a conversion may take long and would silence the clicks
    // meanwhile. After the swap this local holds the old set, which is released once the locks are
    // gone.
    MetronomeSoundSet sounds = MetronomeSoundClipManager::Get().GetSoundSet(
        inType, static_cast<std::uint32_t>(GetAudioFormat().GetSampleRate()));
    const std::scoped_lock lock(mSettingsLock, mRenderLock);
    mSoundType = inType;
    mSequencer->SoundSet().swap(sounds);
}

void MetronomeComponent::Start(std::int64_t, std::int64_t, std::int64_t, bool, bool inScrubbing,
                               boost::intrusive_ptr<RenderingContext>) {
    mScrubbing = inScrubbing;
}

void MetronomeComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                        std::int64_t) {
    // A block without data is left as it is.
    if (ioBuffer->GetDataSize() != 0)
        Render(inPosition, ioBuffer->GetBufferPtr(), Render_GetChannelCountIn(*ioBuffer), inCount);
}

void MetronomeComponent::Process(std::int64_t inPosition, float* const* outChannels, std::int64_t inCount) {
    Render(inPosition, outChannels, Render_GetChannelCount(), inCount);
}

void MetronomeComponent::Render(std::int64_t inPosition, float* const* outChannels, std::size_t inChannelCount,
                                std::int64_t inCount) {
    // Returns with the block untouched, not silenced.
    if (!mEnabled || mScrubbing || mSpeed != 1.0f) return;
    // The render thread must not wait. The try fails while a setter swaps its values in, and that
    // one block then becomes silent instead of keeping old contents.
    const std::unique_lock lock(mRenderLock, std::try_to_lock);
    if (lock)
        mSequencer->RenderClicks(outChannels, inChannelCount, inPosition, inCount, 0);
    else
        SilenceUtils::FillBuffersWithSilence(outChannels, inChannelCount, inCount, 0);
}

}  // namespace vtb
