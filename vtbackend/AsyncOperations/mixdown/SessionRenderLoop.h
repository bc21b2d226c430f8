#pragma once

#include "vtbackend/MixingEngine/rendering/MultitrackSequenceRenderer.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

/// Pulls a range of a session out of an offline renderer, block by block, on the worker of an operation.
///
/// The renderer runs from Run's start to its end, whatever way that ends.
class SessionRenderLoop {
public:
    /// One buffer for each channel asked for; those that the renderer lacks are silent.
    using Channels = std::vector<float*>;
    /// Takes a block; the position counts from the start of the range.
    using Write = std::function<void(std::int64_t inPosition, std::int64_t inCount, const Channels& inChannels)>;
    /// Hears how much is done, in percent. False ends the loop.
    using Progress = std::function<bool(float inPercent)>;

    struct Range {
        std::int64_t start = 0, length = 0;
        std::int64_t tail = 0;  ///< goes on behind the end for at most as long, until a block is silent
    };

    /// inPort: the device port that is heard.
    SessionRenderLoop(MultitrackSequenceRenderer::Ptr inRenderer, std::int32_t inPort, std::uint64_t inChannelCount);

    void Run(const Range& inRange, const Write& inWrite, const Progress& inProgress);
    /// From the file's start on. The writing ends too whatever happens: a WAVE file gets its length and is closed.
    void RunIntoFile(const Range& inRange, afs::VirtualAudioFile& ioFile, std::uint32_t inWriteFlags, bool inCommit,
                     const Progress& inProgress);
    /// Fails the operation when the block is not accepted.
    static void WriteToFile(afs::VirtualAudioFile& ioFile, std::int64_t inPosition, std::int64_t inCount,
                            const Channels& inChannels, std::uint32_t inWriteFlags);

private:
    const Channels& Render(std::int64_t inPosition, std::int64_t inCount);

    const MultitrackSequenceRenderer::Ptr mRenderer;
    const std::int32_t mPort;
    Channels mChannels;
    std::vector<float> mSilence;
};

}  // namespace vtb
