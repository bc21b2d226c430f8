#pragma once

#include "vtbackend/layers/vtc/Offline.h"

#include <atomic>
#include <exception>
#include <functional>
#include <thread>
#include <vector>

namespace vtc {

/// The thread of an offline effect, with what it reads and writes. Used by the effect's host on one thread at a time;
/// Cancel may come from any.
class OfflineRun {
public:
    using Outputs = std::vector<boost::intrusive_ptr<OfflineOInterface>>;
    using Body = std::function<void(OfflineIInterface& ioInput, const Outputs&, const std::atomic<bool>& inStop)>;

    OfflineRun() = default;
    ~OfflineRun() { End(); }
    OfflineRun(const OfflineRun&) = delete;
    OfflineRun& operator=(const OfflineRun&) = delete;

    // Each of them ends the run that is still going.
    void SetInput(boost::intrusive_ptr<OfflineIInterface> inInput);
    void SetOutputs(Outputs inOutputs);
    void Start(Body inBody);  // without an input it is finished at once
    void End();

    void Cancel();
    /// True when the body has ended and the readers have taken the last frames; never after a cancel. Throws what the
    /// body threw.
    bool IsFinished() const;

    /// For bodies: offers the frames until they are taken. False when the run is to stop.
    static bool Put(OfflineOInterface& ioOutput, const float* const* inChannels, std::uint64_t inChannelCount,
                    int inCount, const std::atomic<bool>& inStop);

private:
    enum class State { kRunning, kFinished, kFailed };

    void Run(const Body& inBody);

    boost::intrusive_ptr<OfflineIInterface> mInput;
    Outputs mOutputs;
    std::thread mThread;
    std::atomic<bool> mStop{false}, mIsCancelled{false};
    std::atomic<State> mState{State::kFinished};
    std::exception_ptr mError;  // when it has failed
};

}  // namespace vtc
