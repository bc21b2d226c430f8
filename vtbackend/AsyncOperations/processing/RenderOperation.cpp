#include "vtbackend/AsyncOperations/processing/RenderOperation.h"

#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AsyncOperations/SideWorker.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/dsp/Audible.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/queues/EndOfRun.h"
#include "vtbackend/rendering/AudioSequenceRenderer.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>
#include <utility>

namespace vtb {

namespace {

/// Gathers what is rendered, and stores it on another thread while more is rendered.
class Storing {
public:
    using Function = std::function<void(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels)>;

    Storing(std::size_t inChannels, std::int64_t inRoom, Function inStore)
        : mChannelCount(inChannels), mRoom(inRoom), mStore(std::move(inStore)) {
        for (dsp::AudioBuffer& buffer : mBuffers)
            buffer.Init(static_cast<std::uint32_t>(inChannels), static_cast<std::uint32_t>(mRoom));
    }

    /// Keeps what was rendered before a failure.
    ~Storing() {
        try {
            Finish();
        } catch (...) {
            // Told already, or the failure that goes on.
        }
    }
    Storing(const Storing&) = delete;
    Storing& operator=(const Storing&) = delete;

    void Add(std::int64_t inCount, const float* const* inChannels) {
        if (mGathered + inCount > mRoom) Store();
        float* const* const buffers = mBuffers[mCurrent].GetBuffersAsFloats();
        for (std::size_t i = 0; i < mChannelCount; ++i)
            vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), inChannels[i], buffers[i] + mGathered);
        mGathered += inCount;
    }
    void Finish() {
        if (mGathered > 0) Store();
        mWorker.Finish();
    }

private:
    void Store() {
        const std::int64_t count = std::exchange(mGathered, 0);  // after a failed write it would leave a gap
        mWorker.Finish();
        mWorker.Start([this, count, position = mPosition, &buffer = mBuffers[mCurrent]] {
            mStore(position, count, buffer.GetBuffersAsFloats());
        });
        mPosition += count;
        mCurrent = 1 - mCurrent;
    }

    const std::size_t mChannelCount;
    const std::int64_t mRoom;  // frames, at least a block
    const Function mStore;
    std::array<dsp::AudioBuffer, 2> mBuffers;
    std::size_t mCurrent = 0;
    std::int64_t mPosition = 0, mGathered = 0;  // the gathered frames follow the position
    SideWorker mWorker;
};

}  // namespace

/// Null: nothing is recorded.
class RenderOperation::ProfileScope {
public:
    ProfileScope(ProfiledStages* ioStages, ProfiledStage ProfiledStages::*inStage) {
        if (ioStages) mScope.emplace((ioStages->*inStage).log, (ioStages->*inStage).name);
    }

private:
    std::optional<vidavad::debug::CodeProfilerScope> mScope;
};

bool RenderOperation::ForEachBlock(std::int64_t inLength, std::int64_t inLargestBlock, const BlockFunction& inProcess,
                                   float inFromPercent, float inToPercent) {
    const std::int64_t block = std::max<std::int64_t>(inLargestBlock, 1);
    for (std::int64_t done = 0; done < inLength;) {
        if (mCancelRequested) return false;
        const std::int64_t count = std::min(block, inLength - done);
        inProcess(done, count);
        done += count;
        const double part = static_cast<double>(done) / static_cast<double>(inLength);
        SetProgress(static_cast<float>(inFromPercent + (inToPercent - inFromPercent) * part));
    }
    if (mCancelRequested) return false;
    SetProgress(inToPercent);
    return true;
}

void RenderOperation::RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun,
                                  const WriteFunction& inWrite) {
    const std::int64_t block = std::max<std::int64_t>(std::min(inRun.length, inRun.largestBlock), 1);
    const std::int64_t total = inRun.length + inRun.tail;
    const EndOfRun stopper([&] {
        if (ioRenderer.HasSilencedEffect()) WarnOfSilencedEffect();
        ioRenderer.Stop();
    });
    ioRenderer.Start(inRun.start, inRun.start + total, inRun.loopBack, static_cast<std::int32_t>(block), true, false);

    std::vector<float> silence(static_cast<std::size_t>(block));
    std::vector<float*> kept(inRun.channels.size());
    const auto render = [&](std::int64_t inDone, std::int64_t inCount) {
        const ProfileScope scope(inRun.profile, &ProfiledStages::pull);
        float** channels = nullptr;
        const bool isRead =
            ioRenderer.GetAudioData(inRun.start + inDone, inCount, &channels, inRun.outputPort, false, false, false);
        if (!isRead || !channels) throw AsyncOperationException(CreateAudioReadError());
        const std::uint64_t channelCount = ioRenderer.GetOutputChannelCount();
        std::transform(inRun.channels.begin(), inRun.channels.end(), kept.begin(), [&](std::size_t inChannel) {
            return inChannel < channelCount ? channels[inChannel] : silence.data();
        });
    };
    const auto write = [&](std::int64_t inDone, std::int64_t inCount) {
        inWrite(inDone, inCount, kept);
        // A block that is not delivered is silence, and not the last one again.
        for (float* channel : kept) vuridevideraz::utility::Zero(static_cast<std::size_t>(inCount), channel);
    };
    const auto endPercent = static_cast<float>(100.0 * static_cast<double>(inRun.length) / static_cast<double>(total));
    const auto renderAndWrite = [&](std::int64_t inDone, std::int64_t inCount) {
        render(inDone, inCount);
        write(inDone, inCount);
    };
    if (!ForEachBlock(inRun.length, block, renderAndWrite, 0.0f, inRun.tail == 0 ? 100.0f : endPercent)) return;
    // Silent blocks are only written when something is heard behind them.
    const std::vector<float*> silentBlock(kept.size(), silence.data());
    std::int64_t written = inRun.length, pause = 0;
    const auto renderTail = [&](std::int64_t inDone, std::int64_t inCount) {
        if (pause >= inRun.pause) return;
        render(inRun.length + inDone, inCount);
        pause += inCount;
        if (dsp::CountAudibleFrames(kept.data(), kept.size(), inCount) == 0) return;
        for (pause -= inCount; pause > 0;) {
            const std::int64_t count = std::min(pause, block);
            inWrite(written, count, silentBlock);
            written += count;
            pause -= count;
        }
        write(written, inCount);
        written += inCount;
    };
    ForEachBlock(inRun.tail, block, renderTail, endPercent);
}

void RenderOperation::RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun,
                                  RenderedAudio& ioTarget) {
    const std::int64_t block = std::max<std::int64_t>(std::min(inRun.length, inRun.largestBlock), 1);
    constexpr std::int64_t kBlocksAtOnce = 4;  // waking the other thread costs time
    const std::int64_t room =
        std::clamp(inRun.length, block, std::max(block, kBlocksAtOnce * perf::GetProcessingBlockSize()));
    Storing storing(inRun.channels.size(), room,
                    [&](std::int64_t inPosition, std::int64_t inCount, float* const* inChannels) {
                        {
                            const ProfileScope scope(inRun.profile, &ProfiledStages::peaks);
                            ioTarget.WritePeaks(inPosition, inCount, inChannels);
                        }
                        const ProfileScope scope(inRun.profile, &ProfiledStages::write);
                        ioTarget.WriteSamples(inPosition, inCount, inChannels);
                    });
    RunRenderer(ioRenderer, inRun, [&](std::int64_t, std::int64_t inCount, const std::vector<float*>& inChannels) {
        storing.Add(inCount, inChannels.data());
    });
    storing.Finish();  // also what was rendered before a cancel
}

void RenderOperation::RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun,
                                  afs::VirtualAudioFile& ioFile, bool inCommit) {
    {
        const EndOfRun end([&] { ioFile.EndWrite(inCommit); });
        RunRenderer(ioRenderer, inRun,
                    [&](std::int64_t inDone, std::int64_t inCount, const std::vector<float*>& inChannels) {
                        if (!ioFile.WriteChannels(inDone, inCount, inChannels, 0, 0))
                            throw AsyncOperationException(CreateTempFileWriteError());
                    });
    }
    if (!ioFile.FlushWrittenDataToDisk()) throw AsyncOperationException(CreateTempFileWriteError());
}

void RenderOperation::RefuseOtherSampleRate(const AudioSequence& inDocument,
                                            const zodedezezuriz::AudioFormat& inFormat) {
    if (inFormat.GetSampleRate() != inDocument.GetSampleRate())
        throw AsyncOperationException(CreateSampleRateError(inDocument.GetSampleRate(), inFormat.GetSampleRate()));
}

void RenderOperation::WarnOfSilencedEffect() {
    Warn(
        vidavad::ZString("$$$/VtBackEnd/AsyncOperation/SilencedEffectWarning=An effect did not give valid audio. There "
                         "is silence where it failed."));
}

std::vector<std::size_t> RenderOperation::GetFirstChannels(std::uint64_t inCount) {
    std::vector<std::size_t> channels(inCount);
    std::iota(channels.begin(), channels.end(), std::size_t{0});
    return channels;
}

}  // namespace vtb
