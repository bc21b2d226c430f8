#include "vtbackend/MixingEngine/metronome/MetronomeUtils.h"

#include "vtbackend/layers/vidavad/Config.h"

#include <array>
#include <cstddef>

namespace vtb::MetronomeUtils {

void GetDefaultPatternForTempo(int inBeatsPerBar, int inBeatUnit, std::vector<MetronomeBeatType>& outPattern) {
    static const struct {
        int beatsPerBar, beatUnit;
        const char* beats;
    } kPatterns[] = {{1, 2, "12"},      {2, 2, "12"},      {2, 4, "12"},        {3, 4, "133"},
                     {3, 8, "133"},     {4, 4, "1333"},    {5, 4, "13323"},     {6, 8, "133233"},
                     {7, 4, "1333233"}, {7, 8, "1333233"}, {9, 8, "133233233"}, {12, 8, "133233233233"}};
    outPattern.clear();
    for (const auto& pattern : kPatterns) {
        if (pattern.beatsPerBar != inBeatsPerBar || pattern.beatUnit != inBeatUnit) continue;
        for (const char* beat = pattern.beats; *beat; ++beat)
            outPattern.push_back(static_cast<MetronomeBeatType>(*beat - '0'));
    }
}

const vidavad::UTF16String& GetFriendlyNameForSoundType(MetronomeSoundType inType) {
    using vidavad::ZString;
    static const std::array<vidavad::UTF16String, 10> kNames = {
        ZString("$$$/VtBackEnd/Metronome/SoundType_African1=African 1"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_African2=African 2"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Beeps=Beeps"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Cymbals=Cymbals"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Kit=Kit"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Latin1=Latin 1"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Latin2=Latin 2"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Latin3=Latin 3"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Sticks=Sticks"),
        ZString("$$$/VtBackEnd/Metronome/SoundType_Tabla=Tabla")};
    const auto index = static_cast<std::size_t>(inType);  // a negative one becomes too large
    return kNames[index < kNames.size() ? index : 0];
}

}  // namespace vtb::MetronomeUtils
