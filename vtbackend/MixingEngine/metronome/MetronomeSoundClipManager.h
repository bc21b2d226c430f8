#pragma once

#include "vtbackend/MixingEngine/metronome/MetronomeUtils.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

namespace vtb {

/// The metronome's sounds, read once from "Support Files/Metronome". Any thread may ask for them; not the render side.
class MetronomeSoundClipManager {
public:
    /// Reads the sounds when first called, so the audio file system must be running then.
    static MetronomeSoundClipManager& Get();

    const MetronomeSoundSet& GetNativeSoundSet(
        MetronomeSoundType inType) const;  // empty for a type that does not exist
    /// At another sample rate (0: the native one) the clips are converted when first asked for. Those without a sample
    /// are missing.
    MetronomeSoundSet GetSoundSet(MetronomeSoundType inType, std::uint32_t inSampleRate);

private:
    MetronomeSoundClipManager();
    void LoadSoundSet(MetronomeSoundType inType, const vidavad::UTF16String& inBaseName);

    std::map<MetronomeSoundType, MetronomeSoundSet> mNativeSets;
    std::mutex mConvertedSetsLock;
    std::map<std::pair<MetronomeSoundType, std::uint32_t>, MetronomeSoundSet> mConvertedSets;  ///< by sample rate
};

}  // namespace vtb
