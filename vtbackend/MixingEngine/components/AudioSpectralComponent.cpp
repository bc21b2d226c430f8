/*
 * Filters each channel through an editor of its own that passes a frequency band. Changes of
 * format or range build a new set of editors and report their latency; a start also builds a new
 * set, so no run inherits samples from the one before. Process uses whichever set is in the slot.
 */
#include "vtbackend/MixingEngine/components/AudioSpectralComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/Spectral/SpecEdit.h"

#include <algorithm>
#include <vector>

namespace vtb {

/// One a channel. Exchanged as a whole, for a run begins anew with them.
struct AudioSpectralComponent::Editors : vidavad::utility::RefCountedObject {
    explicit Editors(std::size_t inChannelCount) : channels(inChannelCount) {}
    std::vector<spectral::SpecEdit> channels;
};

AudioSpectralComponent::AudioSpectralComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioComponent(inFormat) {
    SetAudioParameterList(AudioParameterList::Create({}));
    // Fills the slot at once, so that Process finds editors even if no range has been set.
    ReplaceEditors();
}

// Defined here because Editors is complete only in this file, and releasing the slot needs the
// full type.
AudioSpectralComponent::~AudioSpectralComponent() = default;

boost::intrusive_ptr<AudioSpectralComponent::Editors> AudioSpectralComponent::CreateEditors() const {
    boost::intrusive_ptr<Editors> editors(new Editors(GetAudioFormat().GetChannelCount()));
    for (spectral::SpecEdit& editor : editors->channels) {
        editor.SetSampleRate(GetAudioFormat().GetSampleRate());
        editor.SetFreqRange(mLowFrequency, mHighFrequency);
        // A length of 0 means that no range is set, and the editor keeps its own default.
        if (mLength != 0) editor.SetNumSamples(mLength);
        editor.Initialize(0);
    }
    return editors;
}

void AudioSpectralComponent::ReplaceEditors() {
    const boost::intrusive_ptr<Editors> editors = CreateEditors();
    // All editors are set up alike, so the first one's latency holds for every channel; without
    // channels it is 0.
    SetInitialDelay(editors->channels.empty() ? 0 : editors->channels.front().GetLatency());
    ReplaceForRenderSide(mEditors, editors);
}

void AudioSpectralComponent::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    // An unchanged format keeps the present editors.
    if (inFormat == GetAudioFormat()) return;
    // The base class comes first, since CreateEditors reads channel count and sample rate from it.
    AudioComponent::SetAudioFormat(inFormat);
    ReplaceEditors();
}

// The start of the range is not used: the editors depend on its length and band only.
void AudioSpectralComponent::SetRange(std::int64_t, std::int64_t inLength, double inLowFrequency,
                                      double inHighFrequency) {
    mLength = inLength;
    mLowFrequency = inLowFrequency;
    mHighFrequency = inHighFrequency;
    ReplaceEditors();
}

void AudioSpectralComponent::OnStarted(std::int64_t) {
    mEditors.Install(CreateEditors());
}

void AudioSpectralComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                     std::int64_t inCount, std::int64_t) {
    // The position moves on even when the block is then skipped for bypass or lack of data.
    SetCurrentPosition(inPosition);
    if (IsBypassedOrFrozen() || inBuffer->GetDataSize() == 0) return;
    Editors& editors = *mEditors.Get();
    // The smallest of the three counts keeps the loop within both buffers and the editors; output
    // channels beyond it are not written.
    const std::size_t channels =
        std::min({Render_GetChannelCountIn(*inBuffer), Render_GetChannelCountIn(*outBuffer), editors.channels.size()});
    for (std::size_t c = 0; c < channels; ++c)
        editors.channels[c].Process(inBuffer->GetBufferPtr()[c], outBuffer->GetBufferPtr()[c],
                                    static_cast<std::int32_t>(inCount));
}

}  // namespace vtb
