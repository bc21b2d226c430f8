#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include "support/Format.h"
#include "support/ManualClock.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;
using ContextPtr = boost::intrusive_ptr<vtb::RenderingContext>;

namespace {

class ControlPhase : public zedevirav::RealtimeMessage {
public:
    explicit ControlPhase(int& ioCount) : mCount(ioCount) {}
    Result ExecuteOnControlThread() override {
        ++mCount;
        return kFinished;
    }

private:
    int& mCount;
};

}  // namespace

TEST(RenderingContextThreads, RunsControlPhasesOnTicksOnlyWhenMadeOnTheMainThreadAndWhileItLives) {
    vtb::ThreadUtils::Initialize();
    test::ManualClock clock;
    ContextPtr playback = new vtb::RenderingContext(vtb::kRenderingContext_Playback);
    ContextPtr offline;
    std::thread([&] { offline = new vtb::RenderingContext(vtb::kRenderingContext_Offline); }).join();
    int played = 0, rendered = 0;
    const auto postAndTick = [&] {
        playback->GetMessageQueue()->Post(new ControlPhase(played));
        offline->GetMessageQueue()->Post(new ControlPhase(rendered));
        clock.Advance(30ms);
        vtb::ThreadUtils::FlushUIThreadExecutor();
    };
    postAndTick();
    EXPECT_EQ(played, 1);
    EXPECT_EQ(rendered, 0);
    offline->GetMessageQueue()->PumpFromControlThread();
    EXPECT_EQ(rendered, 1);

    const auto queue = playback->GetMessageQueue();
    vtb::AudioFaderComponent::Ptr fader(new vtb::AudioFaderComponent(test::MakeFormat(2)));
    fader->SetMessageQueue(queue);
    fader->SetParam(vtb::AudioFaderComponent::kVolume, 0.5f);
    clock.Advance(30ms);
    vtb::ThreadUtils::FlushUIThreadExecutor();
    EXPECT_EQ(queue->GetSize(), 0u) << "what a control has posted waits for nobody else";

    queue->Post(new ControlPhase(played));
    playback = nullptr;
    clock.Advance(30ms);
    vtb::ThreadUtils::FlushUIThreadExecutor();
    EXPECT_EQ(played, 1);
    vtb::ThreadUtils::Terminate();
}
