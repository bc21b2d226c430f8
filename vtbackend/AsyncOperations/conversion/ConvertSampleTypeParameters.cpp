/*
 * Translates between bit depths and sample types and decides whether a document differs from the
 * wanted format.
 */
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeParameters.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

namespace vtb {

using zodedezezuriz::AudioSampleType;

std::int32_t GetBitsOfSampleType(AudioSampleType inType) {
    return static_cast<std::int32_t>(zodedezezuriz::GetBytesPerSample(inType) * 8);
}

AudioSampleType ConvertSampleTypeParameters::GetSampleType() const {
    // Depths in between round up to the next type: 12 becomes Int16, and anything above 24
    // Float32.
    if (bitDepth <= 8) return zodedezezuriz::kAudioSampleType_UInt8;
    if (bitDepth <= 16) return zodedezezuriz::kAudioSampleType_Int16;
    if (bitDepth <= 24) return zodedezezuriz::kAudioSampleType_Int24;
    return zodedezezuriz::kAudioSampleType_Float32;
}

bool ConvertSampleTypeParameters::DoesSequenceNeedConversion(const AudioSourceSequence& inDocument) const {
    const zodedezezuriz::AudioFormat format = inDocument.GetAudioFormat();
    // Layouts are compared as a whole, so the same number of channels with other labels also needs
    // converting.
    return dither || format.GetSampleRate() != sampleRate || GetBitsOfSampleType(format.GetSampleType()) != bitDepth ||
           format.GetChannelLayout() != channelLayout;
}

}  // namespace vtb
