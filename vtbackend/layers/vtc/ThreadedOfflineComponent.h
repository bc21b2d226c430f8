#pragma once

#include "vtbackend/layers/vtc/OfflineRun.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace vtc {

/// An offline effect of any kind with a thread of its own. A class derived from it only renders, and calls Suspend in
/// its destructor, since the thread must end before it does.
template <class Interface>
class ThreadedComponent : public Interface {
public:
    using Outputs = OfflineRun::Outputs;

    void SetOfflineInput(boost::intrusive_ptr<OfflineIInterface> inInput) override {
        mRun.SetInput(std::move(inInput));
    }
    void SetOfflineOutput(boost::intrusive_ptr<OfflineOInterface> inOutput) override {
        mRun.SetOutputs(inOutput ? Outputs{std::move(inOutput)} : Outputs());
    }
    void GetOfflineCompletionText(vidavad::UTF16String& outText) override { outText.clear(); }
    void StartOfflineProcessing(std::int64_t inStart, std::int64_t inLength) override {
        mRun.Start([=, this](OfflineIInterface& ioInput, const Outputs& inOutputs, const std::atomic<bool>& inStop) {
            Render(ioInput, inOutputs, inStart, inLength, inStop);
        });
    }
    bool OwnsProgressAndCancel() override { return false; }
    void SetProgressTarget(volatile float&) override {}
    void CancelOfflineProcessing() override { mRun.Cancel(); }
    bool OfflineProcessFinished() override { return mRun.IsFinished(); }  // throws what Render threw
    /// It works on whole recordings, unless a class says otherwise. Blocks pass.
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            typename Interface::SilentChannels& ioSilent) override {
        Interface::PassOn(std::min(this->GetNumberOfInputChannels(), this->GetNumberOfOutputChannels()), inChannels,
                          outChannels, inCount, ioSilent);
    }
    void Suspend() override {
        mRun.End();
        Interface::Suspend();
    }

protected:
    /// The effect's thread. Writes each output in order, and returns soon after inStop is set.
    virtual void Render(OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart,
                        std::int64_t inLength, const std::atomic<bool>& inStop) = 0;

    OfflineRun& GetRun() { return mRun; }

private:
    OfflineRun mRun;
};

using ThreadedOfflineComponent = ThreadedComponent<AudioOfflineComponent>;

}  // namespace vtc
