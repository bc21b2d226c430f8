#include "vtbackend/MixingEngine/metronome/MetronomeSoundClipManager.h"

#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"

namespace vtb {

namespace {

/// Null when there is nothing to convert, or no room for the result.
MetronomeSoundClip::Ptr ConvertClip(const MetronomeSoundClip& inClip, std::int32_t inSampleRate) {
    std::vector<float> samples(inClip.GetSamples(), inClip.GetSamples() + inClip.GetDuration());
    if (samples.empty()) return {};
    const auto document = AudioSourceSequence::CreateEmpty({}, inClip.GetAudioFormat());
    document->StopGeneratePeakData();  // a scan would still read the samples when they are gone
    if (!document->ReplaceAudio(CreateRawBufferAudioSource(samples.data(), inClip.GetDuration()), 0)) return {};
    ConvertSampleTypeParameters parameters;
    parameters.sampleRate = inSampleRate;
    parameters.bitDepth = 32;
    parameters.channelLayout = inClip.GetAudioFormat().GetChannelLayout();
    parameters.quality = 100.0;
    parameters.dither = false;
    const boost::intrusive_ptr<ConvertSampleTypeRenderOperation> conversion(
        new ConvertSampleTypeRenderOperation({}, {}, {}, document, parameters, false));
    conversion->ProcessStart(true);
    if (conversion->GetOperationStatus() != AsyncOperation::Completed) return {};

    AudioSelection selection;
    conversion->GetAudioData(selection);
    if (selection.empty() || selection.begin()->second.blocks->empty()) return {};
    const AudioSourceBlock& block = *selection.begin()->second.blocks->begin()->second;
    samples.resize(static_cast<std::size_t>(block.GetLength()));
    if (block.GetStartTime() != 0 || !block.GetAudioData(0, block.GetLength(), samples.data())) return {};
    return new MetronomeSoundClip(samples.data(), block.GetLength());
}

}  // namespace

MetronomeSoundClipManager& MetronomeSoundClipManager::Get() {
    static MetronomeSoundClipManager manager;
    return manager;
}

MetronomeSoundClipManager::MetronomeSoundClipManager() {
    LoadSoundSet(kMetronomeSoundType_African1, u"TickAfricanA");
    LoadSoundSet(kMetronomeSoundType_African2, u"TickAfricanB");
    LoadSoundSet(kMetronomeSoundType_Beeps, u"TickBeeps");
    LoadSoundSet(kMetronomeSoundType_Cymbals, u"TickCymbals");
    LoadSoundSet(kMetronomeSoundType_Kit, u"TickKit");
    LoadSoundSet(kMetronomeSoundType_Latin1, u"TickLatinA");
    LoadSoundSet(kMetronomeSoundType_Latin2, u"TickLatinB");
    LoadSoundSet(kMetronomeSoundType_Latin3, u"TickLatinC");
    LoadSoundSet(kMetronomeSoundType_Sticks, u"TickSticks");
    LoadSoundSet(kMetronomeSoundType_Tabla, u"TickTabla");
}

void MetronomeSoundClipManager::LoadSoundSet(MetronomeSoundType inType, const vidavad::UTF16String& inBaseName) {
    using namespace vidavad::filesupport;
    const Dir folder = commondirs::BesideProgramOrLibrary(u"Support Files/Metronome");
    const auto load = [&](const char16_t* inEnding) {
        return MetronomeSoundClip::Ptr(new MetronomeSoundClip(File(folder, inBaseName + inEnding)));
    };
    mNativeSets[inType] = {{kMetronomeBeatType_Silent, new MetronomeSoundClip(File())},
                           {kMetronomeBeatType_Bar, load(u"1.wav")},
                           {kMetronomeBeatType_Group, load(u"2.wav")},
                           {kMetronomeBeatType_Beat, load(u"3.wav")}};
}

const MetronomeSoundSet& MetronomeSoundClipManager::GetNativeSoundSet(MetronomeSoundType inType) const {
    static const MetronomeSoundSet kNone;
    const auto set = mNativeSets.find(inType);
    return set == mNativeSets.end() ? kNone : set->second;
}

MetronomeSoundSet MetronomeSoundClipManager::GetSoundSet(MetronomeSoundType inType, std::uint32_t inSampleRate) {
    const MetronomeSoundSet& native = GetNativeSoundSet(inType);
    if (inSampleRate == MetronomeSoundClip::kSampleRate || inSampleRate == 0) return native;
    const std::pair key(inType, inSampleRate);
    {
        const std::lock_guard lock(mConvertedSetsLock);
        if (const auto set = mConvertedSets.find(key); set != mConvertedSets.end()) return set->second;
    }
    MetronomeSoundSet converted;
    bool isComplete = !native.empty();
    for (const auto& [beat, clip] : native) {
        if (clip->GetDuration() == 0) continue;
        if (auto other = ConvertClip(*clip, static_cast<std::int32_t>(inSampleRate)))
            converted[beat] = std::move(other);
        else
            isComplete = false;  // there may be room for it the next time
    }
    const std::lock_guard lock(mConvertedSetsLock);
    return isComplete ? mConvertedSets.try_emplace(key, converted).first->second : converted;
}

}  // namespace vtb
