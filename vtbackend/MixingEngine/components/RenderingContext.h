#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <boost/function.hpp>
#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace zedevirav {
class RealtimeMessage;
class RealtimeMessageQueue;
}  // namespace zedevirav
namespace zodedezezuriz {
class AudioFormat;
}

namespace vtb {

class AutomationPass;
struct RenderRun;
struct WorkBuffers;

enum RenderingContextID : std::int32_t {
    kRenderingContext_Offline = 0,   // an operation's worker pulls the blocks
    kRenderingContext_Playback = 1,  // the device thread pulls them
};

/// What a render graph serves, the run that it is in, and the queue through which every change travels to the render
/// side.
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
    // The run of the whole graph
    using RunPtr = boost::intrusive_ptr<const RenderRun>;
    using ChangeRun = boost::function<void(RenderRun&)>;
    const RenderRun& Render_GetRun() const { return *mRun.Get(); }  ///< render side; valid for the current block
    RunPtr GetRun() const;                                          ///< control side, as last posted
    void SetRun(const RenderRun& inRun);                            ///< while nobody renders
    /// inFollow is called on the render side when it has the new run.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateChangeRunMessage(ChangeRun inChange,
                                                                            boost::function<void()> inFollow);

    /// What the graph writes of its automation.
    const boost::intrusive_ptr<AutomationPass>& GetAutomationPass() const { return mAutomationPass; }

    /// Control side. Whoever asks for the same block size and number of channels gets the same buffers, which are for
    /// the render side alone: it may be using them.
    std::shared_ptr<WorkBuffers> GetWorkBuffers(std::int64_t inBlockSize, const zodedezezuriz::AudioFormat& inFormat);

    /// Playback has begun, and goes on whatever an effect does that joins it. Control side.
    void SetIsPlaying(bool inIs) { mIsPlaying = inIs; }
    bool IsPlaying() const { return mIsPlaying; }

    // Render side: content that could not be read, and is silent. The renderer tells whoever pulls the blocks.
    void ReportReadFailure() { mHasReadFailed = true; }
    bool TakeReadFailure() { return mHasReadFailed.exchange(false); }
    /// What an effect gave was no sound, and was replaced by silence.
    void SetHasSilencedEffect(bool inHas) { mHasSilencedEffect = inHas; }
    bool HasSilencedEffect() const { return mHasSilencedEffect; }

private:
    class ChangeRunMessage;

    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mMessageQueue;
    const boost::intrusive_ptr<AutomationPass> mAutomationPass;
    const RenderingContextID mID;
    std::atomic<bool> mIsPlaying{false};
    std::atomic<bool> mHasReadFailed{false};
    std::atomic<bool> mHasSilencedEffect{false};
    boost::signals2::connection mTickConnection;  // empty when not made on the main thread
    mutable std::mutex mRunLock;                  // of the control side, whose threads change it and join it
    RenderSlot<RenderRun> mRun;                   // never null
    std::mutex mWorkBuffersLock;
    std::vector<std::weak_ptr<WorkBuffers>> mWorkBuffers;  // guarded by the lock
};

}  // namespace vtb
