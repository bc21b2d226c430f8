#include "vtbackend/AsyncOperations/processing/RenderOperation.h"

#include "vtbackend/AsyncOperations/processing/EndOfRun.h"
#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/rendering/AudioSequenceRenderer.h"

#include <algorithm>
#include <exception>
#include <optional>

namespace vtb {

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

void RenderOperation::CallOnMainThread(const std::function<void()>& inFunction) {
    vidavad::threads::Gate hasRun(false);
    std::exception_ptr error;
    zedevirav::MainThread::CallFunction([&] {
        try {
            inFunction();
        } catch (...) {
            error = std::current_exception();
        }
        hasRun.Open();
    });
    hasRun.PassThrough(-1);
    if (error) std::rethrow_exception(error);
}

void RenderOperation::RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun,
                                  RenderedAudio& ioTarget) {
    const std::int64_t block = std::max<std::int64_t>(std::min(inRun.length, inRun.largestBlock), 1);
    const EndOfRun cleaner([&] {
        if (inRun.cleanUp) CallOnMainThread(inRun.cleanUp);
    });
    const EndOfRun stopper([&] { ioRenderer.Stop(); });
    const auto start = [&] {
        if (inRun.prepare) inRun.prepare();
        ioRenderer.Start(inRun.start, inRun.start + inRun.length, inRun.loopBack, static_cast<std::int32_t>(block),
                         true, false);
    };
    if (inRun.startsOn == RendererRun::StartsOn::kMainThread)
        CallOnMainThread(start);
    else
        start();

    std::optional<vidavad::debug::CodeProfilerScope> scope;
    const auto enter = [&](ProfiledStage ProfiledStages::*inStage) {
        scope.reset();
        if (inRun.profile) scope.emplace((inRun.profile->*inStage).log, (inRun.profile->*inStage).name);
    };
    std::vector<float*> kept(inRun.channels.size());
    ForEachBlock(inRun.length, block, [&](std::int64_t inDone, std::int64_t inCount) {
        enter(&ProfiledStages::pull);
        float** channels = nullptr;
        const bool isRead =
            ioRenderer.GetAudioData(inRun.start + inDone, inCount, &channels, inRun.outputPort, false, false, false);
        if (!isRead || !channels) throw AsyncOperationException(CreateAudioReadError());
        std::transform(inRun.channels.begin(), inRun.channels.end(), kept.begin(),
                       [&](std::size_t inChannel) { return channels[inChannel]; });
        enter(&ProfiledStages::peaks);
        ioTarget.WritePeaks(inDone, inCount, kept.data());
        enter(&ProfiledStages::write);
        ioTarget.WriteSamples(inDone, inCount, kept.data());
        scope.reset();
        // A block that is not delivered is silence, and not the last one again.
        for (float* channel : kept) vuridevideraz::utility::Zero(static_cast<std::size_t>(inCount), channel);
    });
}

}  // namespace vtb
