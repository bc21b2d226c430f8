#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <chrono>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

namespace zedevirav {

namespace {

/// The functions that wait for the main thread, apart from everything else that its loop has to do. Made on first use,
/// never destroyed: the player may post until the very end of the process.
class MainThreadFunctions {
public:
    static MainThreadFunctions& Instance() {
        static auto* const instance = new MainThreadFunctions;
        return *instance;
    }

    void Post(boost::function<void()> inFunction) {
        {
            const std::lock_guard lock(mMutex);
            mFunctions.push_back(std::move(inFunction));
        }
        vidavad::threads::AsyncCallFromMainThread([this] { RunNext(); });
    }

    /// False when none waited: PassThrough has run it meanwhile.
    bool RunNext() {
        boost::function<void()> function;
        {
            const std::lock_guard lock(mMutex);
            if (mFunctions.empty()) return false;
            function = std::move(mFunctions.front());
            mFunctions.pop_front();
        }
        vidavad::threads::Run::Call(std::move(function), this);
        return true;
    }

private:
    std::mutex mMutex;
    std::deque<boost::function<void()>> mFunctions;
};

// Real time, whatever the engine's clock does: this wait is for other threads, not for a moment.
constexpr std::chrono::milliseconds kPollInterval{1};

}  // namespace

void MainThread::CallFunction(boost::function<void()> inFunction) {
    if (vidavad::threads::CurrentThreadIsMainThread() || !vidavad::threads::HasMainLoop())
        inFunction();
    else
        MainThreadFunctions::Instance().Post(std::move(inFunction));
}

void MainThread::PassThrough(vidavad::threads::Gate& inGate) {
    if (!vidavad::threads::CurrentThreadIsMainThread()) {
        inGate.PassThrough(-1);
        return;
    }
    while (!inGate.PassThrough(0)) {
        if (!MainThreadFunctions::Instance().RunNext()) std::this_thread::sleep_for(kPollInterval);
    }
}

}  // namespace zedevirav
