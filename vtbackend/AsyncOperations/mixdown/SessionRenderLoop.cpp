#include "vtbackend/AsyncOperations/mixdown/SessionRenderLoop.h"

#include "vtbackend/AsyncOperations/AsyncOperationError.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vtb {

namespace {

constexpr float kSilence = 0.0000005f;

bool IsSilent(const SessionRenderLoop::Channels& inChannels, std::int64_t inCount) {
    return std::all_of(inChannels.begin(), inChannels.end(), [=](const float* inSamples) {
        return std::all_of(inSamples, inSamples + inCount,
                           [](float inSample) { return std::fabs(inSample) <= kSilence; });
    });
}

struct RunningRenderer {
    RunningRenderer(MultitrackSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inEnd,
                    std::int64_t inBlockSize)
        : renderer(ioRenderer) {
        renderer.Start(inStart, inEnd, 0, static_cast<std::int32_t>(inBlockSize), true, false);
    }
    ~RunningRenderer() { renderer.Stop(); }

    MultitrackSequenceRenderer& renderer;
};

}  // namespace

SessionRenderLoop::SessionRenderLoop(MultitrackSequenceRenderer::Ptr inRenderer, std::int32_t inPort,
                                     std::uint64_t inChannelCount)
    : mRenderer(std::move(inRenderer)), mPort(inPort), mChannels(inChannelCount) {}

void SessionRenderLoop::Run(const Range& inRange, const Write& inWrite, const Progress& inProgress) {
    const std::int64_t total = inRange.length + inRange.tail;
    const std::int64_t blockSize = std::min<std::int64_t>(inRange.length, perf::GetSequenceRendererBlockSize());
    mSilence.assign(static_cast<std::size_t>(blockSize), 0.0f);
    const RunningRenderer run(*mRenderer, inRange.start, inRange.start + total, blockSize);
    for (std::int64_t written = 0; written < total;) {
        const bool isTail = written >= inRange.length;
        const std::int64_t count = std::min(blockSize, (isTail ? total : inRange.length) - written);
        const Channels& channels = Render(inRange.start + written, count);
        if (isTail && IsSilent(channels, count)) break;
        inWrite(written, count, channels);
        written += count;
        if (!inProgress(static_cast<float>(written) * 100.0f / static_cast<float>(total))) break;
    }
}

void SessionRenderLoop::RunIntoFile(const Range& inRange, afs::VirtualAudioFile& ioFile, std::uint32_t inWriteFlags,
                                    bool inCommit, const Progress& inProgress) {
    struct WritingEnd {
        ~WritingEnd() { file.EndWrite(commit); }
        afs::VirtualAudioFile& file;
        const bool commit;
    };
    {
        const WritingEnd end{ioFile, inCommit};
        Run(
            inRange,
            [&](std::int64_t inPosition, std::int64_t inCount, const Channels& inChannels) {
                WriteToFile(ioFile, inPosition, inCount, inChannels, inWriteFlags);
            },
            inProgress);
    }
    if (!ioFile.FlushWrittenDataToDisk()) throw AsyncOperationException(CreateTempFileWriteError());
}

void SessionRenderLoop::WriteToFile(afs::VirtualAudioFile& ioFile, std::int64_t inPosition, std::int64_t inCount,
                                    const Channels& inChannels, std::uint32_t inWriteFlags) {
    if (!ioFile.WriteChannels(inPosition, inCount, inChannels, inWriteFlags, 0))
        throw AsyncOperationException(CreateTempFileWriteError());
}

const SessionRenderLoop::Channels& SessionRenderLoop::Render(std::int64_t inPosition, std::int64_t inCount) {
    float** rendered = nullptr;
    if (!mRenderer->GetAudioData(inPosition, inCount, &rendered, mPort, false, false, false))
        throw AsyncOperationException(CreateAudioReadError());
    const std::uint64_t renderedCount = rendered ? mRenderer->GetOutputChannelCount() : 0;
    for (std::uint64_t c = 0; c < mChannels.size(); ++c)
        mChannels[c] = c < renderedCount ? rendered[c] : mSilence.data();
    return mChannels;
}

}  // namespace vtb
