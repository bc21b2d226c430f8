/*
 * Runs one body at a time on its own thread, from the input to the outputs. Start, SetInput and
 * SetOutputs first End the previous run, so the thread never sees these members change. An
 * exception from the body is kept and thrown again in IsFinished.
 */
#include "vtbackend/layers/vtc/OfflineRun.h"

#include "vtbackend/layers/vidavad/Denormals.h"

#include <utility>

namespace vtc {

void OfflineRun::SetInput(boost::intrusive_ptr<OfflineIInterface> inInput) {
    End();
    mInput = std::move(inInput);
}

void OfflineRun::SetOutputs(Outputs inOutputs) {
    End();
    mOutputs = std::move(inOutputs);
}

void OfflineRun::Start(Body inBody) {
    End();
    mStop = mIsCancelled = false;
    // Without an input no thread starts, and the run counts as finished.
    mState = State::kFinished;
    if (!mInput) return;
    for (const auto& output : mOutputs) output->SetOpenToWrite(true);
    mState = State::kRunning;
    mThread = std::thread([this, body = std::move(inBody)] { Run(body); });
}

void OfflineRun::Run(const Body& inBody) {
    const vidavad::DenormalsAreZero scope;
    try {
        inBody(*mInput, mOutputs, mStop);
        for (const auto& output : mOutputs) output->Flush();
        mState = State::kFinished;
    } catch (...) {
        // Stored before the state changes, so whoever sees kFailed finds the exception there.
        mError = std::current_exception();
        mState = State::kFailed;
    }
}

/// The thread may wait for room in an output that nobody reads any more.
void OfflineRun::End() {
    if (!mThread.joinable()) return;
    // Set before the outputs close: Put gets 0 from a closed output and would otherwise keep
    // trying.
    mStop = true;
    for (const auto& output : mOutputs) output->SetOpenToWrite(false);
    mThread.join();
}

void OfflineRun::Cancel() {
    // Does not wait for the thread; a cancelled run is never reported as finished.
    mIsCancelled = true;
    mStop = true;
}

bool OfflineRun::IsFinished() const {
    const State state = mState;
    if (state == State::kFailed) std::rethrow_exception(mError);
    return state == State::kFinished && !mIsCancelled;
}

bool OfflineRun::Put(OfflineOInterface& ioOutput, const float* const* inChannels, std::uint64_t inChannelCount,
                     int inCount, const std::atomic<bool>& inStop) {
    for (int done = 0; done < inCount;) {
        if (inStop) return false;
        done += ioOutput.PutAudio(inChannels, inChannelCount, done, inCount - done);
    }
    return true;
}

}  // namespace vtc
