/*
 * Turns made-up samples into documents and reads them back for comparison. MakeDocument builds on
 * MakeSelection, which writes the samples to a file through MakeAudioFile and lays blocks and
 * peaks over it. Read and ReadAll fetch the samples again, and HasPeaksOf holds the peaks against
 * them. The peak queue runs from the constructor of DocumentStore to its destructor, so a store
 * has to outlive the documents of a test.
 */
#include "support/Documents.h"

#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"

#include <algorithm>

namespace test {

using vtb::pk::PeakChannel;

DocumentStore::DocumentStore() {
    vtb::pk::PeakThreadQueue::Initialize();
}

DocumentStore::~DocumentStore() {
    // The queue ends before the last pump, so that notices it posted up to its end are handled as
    // well.
    vtb::pk::PeakThreadQueue::Terminate();
    Pump();  // notices hold documents
}

Samples MakeNoise(std::int64_t inCount, unsigned inSeed) {
    Samples samples(static_cast<std::size_t>(inCount));
    for (float& sample : samples) {
        // The product wraps around at 32 bits, which is well defined for unsigned numbers and
        // makes the sequence repeatable.
        inSeed = inSeed * 1664525 + 1013904223;
        // The shift leaves a signed number of 24 bits, which a float holds exactly, and the
        // division brings it from -1 to just below 1. Seed 1 becomes 1015568748, shifted 3967065,
        // and so the first sample is about 0.473.
        sample = static_cast<float>(static_cast<std::int32_t>(inSeed) >> 8) / (1 << 23);
    }
    return samples;
}

Channels MakeChannels(std::size_t inChannels, std::int64_t inCount) {
    Channels channels;
    // Channel 0 has seed 1, so a test can make the same noise again with MakeNoise(inCount, i +
    // 1).
    for (unsigned i = 0; i < inChannels; ++i) channels.push_back(MakeNoise(inCount, i + 1));
    return channels;
}

vtb::afs::AudioFileSystem::FilePtr MakeAudioFile(const Channels& inChannels) {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels.size(), 48000);
    const auto file = vtb::afs::AudioFileSystem::AudioFileCreateNormal(48000, format.GetChannelLayout());
    std::vector<float*> buffers;
    // The cast is needed only because the buffers are passed as pointers to non-const floats.
    // There must be at least one channel, as the first one gives the length.
    for (const Samples& samples : inChannels) buffers.push_back(const_cast<float*>(samples.data()));
    file->WriteChannels(0, static_cast<std::int64_t>(inChannels.front().size()), buffers, 0, 0);
    file->EndWrite(true);
    return file;
}

vtb::AudioSelection MakeSelection(const Channels& inChannels, std::int64_t inStart) {
    const auto file = MakeAudioFile(inChannels);
    const auto count = static_cast<std::int64_t>(inChannels.front().size());
    const std::vector<PeakChannel::Ptr> peaks = vtb::pk::CreatePeakChannels(inChannels.size(), inStart);
    // Peaks are computed from the samples in memory, not from the file, and begin at the same
    // position as the blocks: 1000 samples from 500 on cover 500 to 1500 in both.
    for (std::size_t i = 0; i < peaks.size(); ++i) peaks[i]->AddAudioData(inStart, count, inChannels[i].data());
    return vtb::AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(
        vtb::AudioSourceBlock::CreateBlocksFromMultiChannelSource(inStart, inStart + count, 0, file), peaks,
        file->GetFormat());
}

vtb::AudioSourceSequence::Ptr MakeDocument(const Channels& inChannels) {
    return vtb::AudioSourceSequence::Create(u"Document", MakeSelection(inChannels),
                                            zodedezezuriz::kAudioSampleType_Float32);
}

Channels Read(const vtb::AudioSourceSequence& inDocument, std::int64_t inStart, std::int64_t inCount) {
    Channels channels(inDocument.GetChannelCount(), Samples(static_cast<std::size_t>(inCount)));
    std::vector<float*> buffers;
    for (Samples& samples : channels) buffers.push_back(samples.data());
    inDocument.GetAudioData(inStart, inCount, buffers.size(), buffers.data(), false);
    return channels;
}

Channels ReadAll(const vtb::AudioSourceSequence& inDocument) {
    return Read(inDocument, 0, inDocument.GetDuration());
}

bool HasPeaksOf(const vtb::AudioSourceChannel& inChannel, const Samples& inSamples) {
    const auto peaks = inChannel.GetPeakChannel()->GetRange(0, static_cast<std::int64_t>(inSamples.size()));
    // The extent is checked first, since the loop below would also be content with peaks that
    // cover too little.
    if (peaks->GetStartOffset() != 0 || peaks->GetEndOffset() != static_cast<std::int64_t>(inSamples.size()))
        return false;
    for (auto peak = peaks->begin(); peak != peaks->end(); ++peak) {
        const auto [minimum, maximum] =
            std::minmax_element(inSamples.begin() + peak.GetStartOffset(), inSamples.begin() + peak.GetEndOffset());
        // Compared without tolerance: a peak is one of the samples, not a result of arithmetic.
        if ((*peak).minimum != *minimum || (*peak).maximum != *maximum) return false;
    }
    return true;
}

}  // namespace test
