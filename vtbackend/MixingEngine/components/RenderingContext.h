#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace zedevirav {
class RealtimeMessageQueue;
}
namespace zodedezezuriz {
class AudioFormat;
}

namespace vtb {

struct WorkBuffers;

enum RenderingContextID : std::int32_t {
    kRenderingContext_Offline = 0,   // an operation's worker pulls the blocks
    kRenderingContext_Playback = 1,  // the device thread pulls them
};

/// What a render graph serves, and the queue through which every change of it travels to the render side.
///
/// The renderer makes it and shares it with its tracks, clips and components. Made on the main thread, its control
/// phases run there on every tick of the module timer; made elsewhere, they run only when the renderer pumps the queue.
/// The renderer clears the queue before it lets go of the context.
class RenderingContext : public vidavad::utility::RefCountedObject {
public:
    explicit RenderingContext(RenderingContextID inID);
    ~RenderingContext() override;
    RenderingContext(const RenderingContext&) = delete;
    RenderingContext& operator=(const RenderingContext&) = delete;

    RenderingContextID GetID() const { return mID; }
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> GetMessageQueue() const;
    /// Control side. Whoever asks for the same block size and number of channels gets the same buffers, which are for
    /// the render side alone: it may be using them.
    std::shared_ptr<WorkBuffers> GetWorkBuffers(std::int64_t inBlockSize, const zodedezezuriz::AudioFormat& inFormat);

    // Render side: content that could not be read, and is silent. The renderer tells whoever pulls the blocks.
    void ReportReadFailure() { mHasReadFailed = true; }
    bool TakeReadFailure() { return mHasReadFailed.exchange(false); }
    /// What an effect gave was no sound, and was replaced by silence.
    void SetHasSilencedEffect(bool inHas) { mHasSilencedEffect = inHas; }
    bool HasSilencedEffect() const { return mHasSilencedEffect; }

private:
    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mMessageQueue;
    const RenderingContextID mID;
    std::atomic<bool> mHasReadFailed{false};
    std::atomic<bool> mHasSilencedEffect{false};
    boost::signals2::connection mTickConnection;  // empty when not made on the main thread
    std::mutex mWorkBuffersLock;
    std::vector<std::weak_ptr<WorkBuffers>> mWorkBuffers;  // guarded by the lock
};

}  // namespace vtb
