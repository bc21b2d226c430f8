/*
 * Keeps the parameters of the built-in effects, leads the caller's channels to them, and registers
 * the effects with the factory. Buses and parameter infos change while an effect is suspended;
 * Resume then prepares the buffers and calls Reset. After that, ProcessWithMapping hands
 * ProcessChannels as many inputs as outputs, directly or through the channel maps. The parameter
 * values are atomic, so they can be set while a block is being processed, but the vectors that
 * hold them must not be replaced then.
 */
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/Amplify.h"
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"
#include "vtbackend/layers/lumaudiofilters/HardLimiter.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"

#include <algorithm>

namespace lumaudiofilters {

using lumaudiofilterhost::AudioFilterParameterInfo;

MultiChannelAudioFilterBase::MultiChannelAudioFilterBase(vidavad::UTF16String inID, vidavad::UTF16String inName)
    : mID(std::move(inID)), mName(std::move(inName)) {}

MultiChannelAudioFilterBase::~MultiChannelAudioFilterBase() = default;

void MultiChannelAudioFilterBase::ReleaseAudioParamInterface(AudioParamInterface* inInterface) {
    // Clears the pointer just when it still is the given one, in a single step, so that an
    // interface set in the meantime stays.
    mParamInterface.compare_exchange_strong(inInterface, nullptr);
}

float MultiChannelAudioFilterBase::GetShownParameter(std::uint32_t inIndex) const {
    // Read once, so that the check for null and the call use the same pointer.
    AudioParamInterface* keyframes = mParamInterface;
    float value = 0.0f;
    return keyframes && keyframes->GetKeyFrameParameter(inIndex, value) ? value : GetParameter(inIndex);
}

void MultiChannelAudioFilterBase::SetBlockSize(std::int32_t inBlockSize) {
    AudioFilter::SetBlockSize(inBlockSize);
    // Both buffers hold one block, so a mapped block must not be longer than the block size.
    mSilence.assign(static_cast<std::size_t>(std::max(inBlockSize, 0)), 0.0f);
    mDiscard = mSilence;
}

void MultiChannelAudioFilterBase::Resume() {
    // Gives the two buffers their size even if no block size has been set since construction.
    // Reset follows before the base resumes, so the effect is ready by then.
    SetBlockSize(GetBlockSize());
    Reset();
    AudioFilter::Resume();
}

bool MultiChannelAudioFilterBase::SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) {
    if (!IsSuspended() || !AudioFilter::SetBusConfiguration(inInputs, inOutputs)) return false;
    // Stereo in and six channels out give 2: the effect works on the channels that both sides
    // have.
    mChannels = std::min(GetNumberOfInputChannels(), GetNumberOfOutputChannels());
    return true;
}

void MultiChannelAudioFilterBase::ProcessWithMapping(const float* const* inChannels, float* const* outChannels,
                                                     std::int32_t inCount, SilentChannels& ioSilent) {
    if (!GetUseChannelMap()) {
        // With 2 channels this sets bit 2 and those above it: no output behind the second is
        // written.
        ioSilent |= ~SilentChannels() << mChannels;
        return ProcessChannels(inChannels, outChannels, inCount);
    }

    const float* inputs[zodedezezuriz::kMostChannels];
    float* outputs[zodedezezuriz::kMostChannels];
    SilentChannels reached;
    for (std::uint32_t c = 0; c < mChannels; ++c) {
        // A negative entry means that this bus channel has no counterpart: it reads silence, or
        // its output is thrown away.
        const int source = GetMappedChannel(kInput, c);
        const int target = GetMappedChannel(kOutput, c);
        inputs[c] = source < 0 ? mSilence.data() : inChannels[source];
        outputs[c] = target < 0 ? mDiscard.data() : outChannels[target];
        if (target >= 0) reached.set(static_cast<std::size_t>(target));
    }
    ProcessChannels(inputs, outputs, inCount);
    for (std::uint32_t c = 0; c < GetMappedChannelCount(); ++c)
        if (!reached[c]) ioSilent.set(c);
}

void MultiChannelAudioFilterBase::SetParameterInfos(const std::vector<boost::intrusive_ptr<EffectParameter>>& inInfos) {
    // Atomics can be neither copied nor moved, so a new vector is filled and swapped in. Values
    // are kept by index: when Amplify goes from 2 to 6 channels, its first 4 parameters keep
    // theirs and 4 new ones get defaults.
    std::vector<std::atomic<float>> values(inInfos.size());
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = i < mValues.size() ? mValues[i].load() : inInfos[i]->GetDefault();
    mValues.swap(values);
    mInfos = inInfos;
}

float MultiChannelAudioFilterBase::GetDisplayValue(std::uint32_t inIndex) const {
    // The index must be in range here, unlike in GetParameter, which answers 0 beyond the end.
    return mInfos[inIndex]->GetDisplayValue(mValues[inIndex]);
}

float MultiChannelAudioFilterBase::GetParameter(std::uint32_t inIndex) const {
    return inIndex < mValues.size() ? mValues[inIndex].load() : 0.0f;
}

void MultiChannelAudioFilterBase::SetParameter(std::uint32_t inIndex, float inValue) {
    if (inIndex < mValues.size()) mValues[inIndex] = inValue > 0.0f ? std::min(inValue, 1.0f) : 0.0f;  // NaN gives 0
}

boost::intrusive_ptr<AudioFilterParameterInfo> MultiChannelAudioFilterBase::GetParameterInfo(
    std::uint32_t inIndex) const {
    return inIndex < mInfos.size() ? mInfos[inIndex] : nullptr;
}

}  // namespace lumaudiofilters

namespace lumaudiofilterhost {

void RegisterBuiltInEffects(AudioFilterFactory& ioFactory) {
    const auto add = [&ioFactory](auto inMake) {
        // Makes an effect just to ask for its id and another for its name; the factory gets the
        // function that makes further ones.
        ioFactory.Register(inMake()->GetID(), inMake()->GetDisplayName(), inMake);
    };
    add([] { return boost::intrusive_ptr<AudioFilter>(new lumaudiofilters::Amplify); });
    add([] { return boost::intrusive_ptr<AudioFilter>(new lumaudiofilters::ParametricEQ); });
    add([] { return boost::intrusive_ptr<AudioFilter>(new lumaudiofilters::HardLimiter); });
}

}  // namespace lumaudiofilterhost
