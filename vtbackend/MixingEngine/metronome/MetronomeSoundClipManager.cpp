#include "vtbackend/MixingEngine/metronome/MetronomeSoundClipManager.h"

#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"

#include <cmath>
#include <vector>

namespace vtb {

namespace {

/// Null when there is nothing to convert, or no such rate.
MetronomeSoundClip::Ptr ConvertClip(const MetronomeSoundClip& inClip, std::int32_t inSampleRate) {
    dsp::Resample resampler;
    resampler.SetSampleRates(MetronomeSoundClip::kSampleRate, inSampleRate);
    if (inClip.GetDuration() == 0 || !resampler.Initialize()) return {};
    const double ratio = static_cast<double>(inSampleRate) / MetronomeSoundClip::kSampleRate;
    // Silence follows the clip until its end has come out.
    std::vector<float> samples(inClip.GetSamples(), inClip.GetSamples() + inClip.GetDuration());
    samples.resize(samples.size() + static_cast<std::size_t>(resampler.GetLatency() / ratio) + 2);
    std::vector<float> converted(resampler.GetOutputBufferSize(static_cast<std::uint32_t>(samples.size())));
    resampler.Process(samples.data(), converted.data(), static_cast<std::int32_t>(samples.size()));
    return new MetronomeSoundClip(converted.data() + resampler.GetLatency(),
                                  std::llround(static_cast<double>(inClip.GetDuration()) * ratio));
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
    if (native.empty() || inSampleRate == MetronomeSoundClip::kSampleRate || inSampleRate == 0) return native;
    const std::pair key(inType, inSampleRate);
    const std::lock_guard lock(mConvertedSetsLock);
    if (const auto set = mConvertedSets.find(key); set != mConvertedSets.end()) return set->second;
    MetronomeSoundSet converted;
    for (const auto& [beat, clip] : native)
        if (auto other = ConvertClip(*clip, static_cast<std::int32_t>(inSampleRate)))
            converted[beat] = std::move(other);
    return mConvertedSets[key] = std::move(converted);
}

}  // namespace vtb
