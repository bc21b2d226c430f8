/// A WAVE file that is being written.
#pragma once

#include "SampleLayout.h"
#include "vtbackend/layers/wave/WaveWriter.h"
#include "vtbackend/plugin/ferro.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace wave_format {

inline constexpr char16_t kUnfitFormat[] = u"WAVE files cannot hold audio of this format.";

/// The functions answer commands and return their codes; the host sends one at a time.
class WriteSession {
public:
    /// Makes the settings ones that can be written. SettingsAdjusted when they were not.
    static std::int32_t AdjustSettings(ferro::FerroFormatInterface& ioFormat, bool inKeepRateAndChannels);

    static std::int32_t Start(ferro::FerroWriteStartInterface& ioFile);
    std::int32_t WriteSamples(ferro::FerroWriteSamplesInterface& inBlock);
    std::int32_t Finish(ferro::FerroWriteFinishInterface& inFinish);

private:
    struct Chunk {
        std::uint32_t id;
        std::vector<std::uint8_t> bytes;
    };

    WriteSession(std::u16string inPath, const SampleLayout& inLayout, std::uint32_t inChannels)
        : mPath(std::move(inPath)), mLayout(inLayout), mChannels(inChannels) {}
    bool TakeMetadata(ferro::FerroFormatInterface& inFormat);
    bool Discard();
    bool WriteChunks(const std::vector<Chunk>& inChunks);
    void Interleave(ferro::FerroWriteSamplesInterface& inBlock, std::int64_t inStart, std::size_t inFrames);

    const std::u16string mPath;
    const SampleLayout& mLayout;
    const std::uint32_t mChannels;
    std::unique_ptr<wave::WaveWriter> mWriter;
    std::vector<Chunk> mChunksBefore, mChunksBehind;  // the samples
    std::vector<std::uint8_t> mFrames;
};

}  // namespace wave_format
