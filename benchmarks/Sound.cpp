/// What is heard, beside the ideal result. All run with the filter "Sound".
#include "vtbackend/AsyncOperations/restoration/RepairRenderOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/Spectral/BitMask.h"

#include "AudioStore.h"
#include "Harness.h"
#include "Sounds.h"

#include <cmath>
#include <numeric>

namespace {

using benchmarks::Comparison;
using benchmarks::Figures;
using benchmarks::Samples;

double GetLevel(const Samples& inSamples) {
    return std::sqrt(std::inner_product(inSamples.begin(), inSamples.end(), inSamples.begin(), 0.0) /
                     static_cast<double>(inSamples.size()));
}

/// What a sound differs by from the ideal one, in percent of that.
Figures CompareToIdeal(const Samples& inSound, const Samples& inIdeal) {
    return {.subject = GetLevel(benchmarks::Mix(inSound, inIdeal, -1)), .baseline = GetLevel(inIdeal) / 100};
}

// ---- Filling gaps

/// Heals places all over a sound that was whole.
Figures MeasureHealing(Samples inSound, std::int64_t inGap) {
    const benchmarks::AudioStore store;
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48'000);
    const auto length = static_cast<std::int64_t>(inSound.size());
    const auto file = vtb::afs::AudioFileSystem::AudioFileCreateNormal(48'000, format.GetChannelLayout());
    file->WriteChannels(0, length, {inSound.data()}, 0, 0);
    const auto document = vtb::AudioSourceSequence::CreateEmpty(u"", format);
    document->ReplaceAudio(vtb::AudioSource::Create(file, 0), 0);
    vtb::AudioSourceChannelGroup channels;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, channels);

    Samples ideal, healed;
    for (std::int64_t start = 10'007; start + 10'007 < length; start += 10'007) {
        const boost::intrusive_ptr<vtb::RepairRenderOperation> operation(
            new vtb::RepairRenderOperation(u"", u"", document, channels, start, inGap, 0, 0, 0, nullptr));
        operation->ProcessStart(false);
        vtb::AudioSelection selection;
        operation->GetAudioData(selection);
        const auto copy = vtb::AudioSourceSequence::CreateEmpty(u"", format);
        copy->ReplaceAudio(selection);
        Samples gap(static_cast<std::size_t>(inGap));
        float* const buffer = gap.data();
        copy->GetAudioData(start, inGap, 1, &buffer, false);
        healed.insert(healed.end(), gap.begin(), gap.end());
        ideal.insert(ideal.end(), inSound.begin() + start, inSound.begin() + start + inGap);
    }
    return CompareToIdeal(healed, ideal);
}

const Comparison kHealedChord("Sound: error of 50 ms healed in a chord, in %", 4,
                              [] { return MeasureHealing(benchmarks::MakeChord(480'000), 2400); });
const Comparison kHealedBass("Sound: error of 4 ms healed in a bass, in %", 0.1,
                             [] { return MeasureHealing(benchmarks::MakeBass(480'000), 200); });
const Comparison kHealedVoice("Sound: error of 4 ms healed in a voice, in %", 50,
                              [] { return MeasureHealing(benchmarks::MakeVoice(480'000), 200); });
const Comparison kHealedMusic("Sound: error of 10 ms healed in music, in %", 60,
                              [] { return MeasureHealing(benchmarks::MakeMusic(480'000), 500); });

}  // namespace
