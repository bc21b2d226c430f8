#pragma once

#include "vtbackend/queues/AsyncOperation.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace vidavad::debug {
class ProfileDataLog;
}

namespace zodedezezuriz {
class AudioFormat;
}

namespace vtb {

class AudioSequence;
class AudioSequenceRenderer;
class RenderedAudio;

namespace afs {
class VirtualAudioFile;
}

/// What operations have in common that go through audio block by block: the loop, and the run of a renderer.
class RenderOperation : public AsyncOperation {
protected:
    using AsyncOperation::AsyncOperation;

    /// A run time to record under a name.
    struct ProfiledStage {
        const char* name;
        std::atomic<vidavad::debug::ProfileDataLog*> log{nullptr};
    };
    struct ProfiledStages {
        ProfiledStage pull, peaks, write;
    };

    static constexpr std::int32_t kAnyPort = -1;
    /// What differs from one run of a renderer to the other.
    struct RendererRun {
        std::int64_t start = 0, length = 0, loopBack = 0;
        std::int64_t tail = 0;   ///< goes on behind the end for at most as long
        std::int64_t pause = 0;  ///< so much silence ends the tail; less may lie before an echo
        std::int64_t largestBlock = 0;
        std::int32_t outputPort = kAnyPort;
        /// Those of the renderer that are kept, in the order of the result. What it lacks is silent.
        std::vector<std::size_t> channels = {};
        ProfiledStages* profile = nullptr;
    };

    /// Calls inProcess with how many frames are done and how many come next, reporting progress from one percentage to
    /// the other. False when the operation was cancelled, which is looked at before each block.
    using BlockFunction = std::function<void(std::int64_t inDone, std::int64_t inCount)>;
    bool ForEachBlock(std::int64_t inLength, std::int64_t inLargestBlock, const BlockFunction& inProcess,
                      float inFromPercent = 0.0f, float inToPercent = 100.0f);

    /// Renders a stretch of a document, and hands on each block with its place in the result. Whatever happens, the
    /// renderer is stopped when it returns.
    using WriteFunction = std::function<void(std::int64_t inDone, std::int64_t inCount, const std::vector<float*>&)>;
    void RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun, const WriteFunction& inWrite);
    void RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun, RenderedAudio& ioTarget);
    /// From the file's start on. The writing ends too whatever happens: a WAVE file gets its length and is closed.
    void RunRenderer(AudioSequenceRenderer& ioRenderer, const RendererRun& inRun, afs::VirtualAudioFile& ioFile,
                     bool inCommit);
    /// A session is rendered at its own rate; a file that claims another would play at the wrong speed.
    static void RefuseOtherSampleRate(const AudioSequence& inDocument, const zodedezezuriz::AudioFormat& inFormat);
    void WarnOfSilencedEffect();
    /// The first channels, as many as asked for.
    static std::vector<std::size_t> GetFirstChannels(std::uint64_t inCount);

private:
    class ProfileScope;
};

}  // namespace vtb
