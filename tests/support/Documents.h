/// Waveform documents over samples that a test makes up, with the peak queue running.
///
///     test::DocumentStore store;
///     const auto document = test::MakeDocument({left, right});
#pragma once

#include "support/AudioStore.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <cstdint>
#include <thread>
#include <vector>

namespace test {

using Samples = std::vector<float>;
using Channels = std::vector<Samples>;  // all of one length

class DocumentStore : public AudioStore {
public:
    DocumentStore();
    ~DocumentStore();

    /// Turns the main loop until the condition holds, whichever thread makes it true.
    template <class Condition>
    void PumpUntil(Condition inCondition) {
        while (!inCondition()) {
            Pump();
            std::this_thread::yield();
        }
    }
};

/// Within ±1, and the same for the same seed.
Samples MakeNoise(std::int64_t inCount, unsigned inSeed = 1);
/// Another noise in each channel.
Channels MakeChannels(std::size_t inChannels, std::int64_t inCount = 1000);
/// Floats at 48000 Hz in temporary storage.
vtb::afs::AudioFileSystem::FilePtr MakeAudioFile(const Channels& inChannels);
/// Blocks and peaks over a new file, from the position on.
vtb::AudioSelection MakeSelection(const Channels& inChannels, std::int64_t inStart = 0);
/// Its overview is there from the start.
vtb::AudioSourceSequence::Ptr MakeDocument(const Channels& inChannels);

Channels Read(const vtb::AudioSourceSequence& inDocument, std::int64_t inStart, std::int64_t inCount);
Channels ReadAll(const vtb::AudioSourceSequence& inDocument);
/// Every peak of the channel holds exactly the extremes of its samples, and they cover all of these.
bool HasPeaksOf(const vtb::AudioSourceChannel& inChannel, const Samples& inSamples);

}  // namespace test
