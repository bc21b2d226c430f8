#include "vtbackend/multitrack/VideoPrefetchController.h"

#include "support/ManualClock.h"
#include "support/VideoReader.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/zedevirav/Frames.h"

#include <gmock/gmock.h>
#include <boost/make_shared.hpp>

#include <atomic>
#include <functional>
#include <future>
#include <new>
#include <thread>
#include <utility>

using namespace vtb;
using namespace std::chrono_literals;
using test::VideoReader;
using testing::ElementsAre;
using zedevirav::VideoFrame;
using zodedezezuriz::RenderQuality;

namespace {

/// A frame with room for its picture, and what its callback said.
struct Request {
    VideoFrame frame;
    std::atomic<int> calls{0};
    std::atomic<int> result{99};

    Request() { frame.data = boost::make_shared<VideoFrameContent>(); }
    const VideoFrameContent& GetContent() const { return static_cast<const VideoFrameContent&>(*frame.data); }
    VideoPrefetchController::ReadCallback GetCallback() {
        return [this](int inResult, VideoFrame*) {
            result = inResult;
            ++calls;
        };
    }
    void Wait() const {
        while (calls == 0) std::this_thread::yield();
    }
};

class VideoPrefetchControllerThreads : public testing::Test {
protected:
    VideoPrefetchControllerThreads() { ThreadUtils::Initialize(); }
    ~VideoPrefetchControllerThreads() override { ThreadUtils::Terminate(); }

    VideoPrefetchController::Ptr MakeController(std::int64_t inTimeScale = 25) {
        const VideoPrefetchController::Ptr controller(
            new VideoPrefetchController(test::MakeVideoFormat(), inTimeScale));
        controller->SetSource(reader, test::MakeVideoFormat(), 0, 1000000, 0);
        return controller;
    }

    const VideoReader::Ptr reader{new VideoReader};
};

TEST_F(VideoPrefetchControllerThreads, FindsThePictureOfAPosition) {
    constexpr int kBlack = -1;
    struct Case {
        std::int64_t timeScale, start, end, inPoint, rate, perSeconds, position;
        int frame;
    } const cases[] = {
        {48000, 0, 480000, 0, 25, 1, 96000, 50},
        {48000, 0, 480000, 0, 25, 1, 95999, 49},
        {48000, 0, 480000, 0, 25, 1, 480000, kBlack},
        {48000, 1000, 480000, 0, 25, 1, 999, kBlack},
        {48000, 1000, 480000, 48000, 25, 1, 1000, 25},
        {30000, 0, 480000, 0, 30000, 1001, 1001, 1},
        {48000, 0, 480000, 0, 30000, 1001, 1599, 0},
        {48000, 0, 480000, 0, 30000, 1001, 1602, 1},
        {24, 0, 480000, 0, 25, 1, 0, 0},
        {90000, 0, 90000000000, 0, 30000, 1001, 89999999999, 29970029},
        {0, 0, 480000, 0, 25, 1, 100, kBlack},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.position);
        reader->ForgetAskedFrames();
        const auto controller = MakeController(c.timeScale);
        controller->SetSource(reader, test::MakeVideoFormat(c.rate, c.perSeconds), c.start, c.end, c.inPoint);
        Request request;
        controller->ReadFrameAsync(7, c.position, &request.frame, request.GetCallback());
        request.Wait();
        EXPECT_EQ(request.result, 0);
        EXPECT_EQ(request.frame.state, 1);
        EXPECT_EQ(request.frame.frameNumber, 7);
        EXPECT_EQ(request.GetContent().IsBlackFrame(), c.frame == kBlack);
        const std::vector<int> expected = c.frame == kBlack ? std::vector<int>{} : std::vector<int>{c.frame};
        EXPECT_EQ(reader->GetAskedFrames(), expected);
    }
}

TEST_F(VideoPrefetchControllerThreads, PicturesThatFailAreBlackAndLeaveTheOthersAlone) {
    constexpr int kFailing = 3;
    reader->onRead = [](int inPicture) { return inPicture < kFailing ? throw std::bad_alloc() : true; };
    const auto controller = MakeController();
    for (int picture = 0; picture <= kFailing; ++picture) {
        Request request;
        controller->ReadFrameAsync(picture, picture, &request.frame, request.GetCallback());
        request.Wait();
        EXPECT_EQ(request.GetContent().IsBlackFrame(), picture < kFailing);
    }
}

TEST_F(VideoPrefetchControllerThreads, TellsTheReaderWhatTheViewerNeeds) {
    struct Case {
        int quality, flags, readerQuality, readerFlags;
    } const cases[] = {{5, 0x10002, 4, 0}, {3, 0x10002, 3, 0x10002}, {2, 0, 4, 0}, {2, 4, 2, 4}};
    for (const Case& c : cases) {
        const auto controller = MakeController();
        controller->SetVideoQuality(RenderQuality(c.quality));
        controller->SetRequestedVideoFormat(test::MakeVideoFormat(), c.flags);
        Request request;
        controller->ReadFrameAsync(0, 0, &request.frame, request.GetCallback());
        request.Wait();
        EXPECT_THAT(reader->qualitiesAndFlags, ElementsAre(c.readerQuality, c.readerFlags));
    }
    const auto controller = MakeController();
    controller->SetRequestedVideoFormat(test::MakeVideoFormat(), VideoPrefetchController::kRequest_NoPictures);
    Request request;
    controller->ReadFrameAsync(0, 0, &request.frame, request.GetCallback());
    EXPECT_EQ(request.calls, 1);
    EXPECT_TRUE(request.GetContent().IsNoOpFrame());
    request.frame.data.reset();
    controller->ReadFrameAsync(0, 0, &request.frame, request.GetCallback());
    EXPECT_EQ(request.result, -1);
}

TEST_F(VideoPrefetchControllerThreads, ReadsOneAfterTheOtherAndSkipsWhatIsLate) {
    std::promise<void> started, go;
    reader->onRead = [&](int inFrame) {
        if (inFrame == 0) {
            started.set_value();
            go.get_future().wait();
        }
        return inFrame != 6;
    };
    const auto controller = MakeController();
    Request requests[7];
    for (int i = 0; i < 5; ++i) controller->ReadFrameAsync(i, i, &requests[i].frame, requests[i].GetCallback());
    started.get_future().wait();
    EXPECT_EQ(controller->PendingReadCount(), 5);
    controller->FlushQueueIfDepthTooGreat(5);
    EXPECT_EQ(requests[1].calls, 0);
    controller->FlushQueueIfDepthTooGreat(2);
    EXPECT_EQ(controller->PendingReadCount(), 1);
    for (int i = 1; i < 5; ++i) {
        EXPECT_EQ(requests[i].calls, 1);
        EXPECT_TRUE(requests[i].GetContent().IsNoOpFrame());
    }
    EXPECT_EQ(requests[0].calls, 0);
    for (int i = 5; i < 7; ++i) controller->ReadFrameAsync(i, i, &requests[i].frame, requests[i].GetCallback());
    go.set_value();
    controller->WaitForPendingQueueLevel(0);
    EXPECT_THAT(reader->GetAskedFrames(), ElementsAre(0, 5, 6));
    EXPECT_FALSE(requests[5].GetContent().IsBlackFrame());
    EXPECT_TRUE(requests[6].GetContent().IsBlackFrame()) << "a picture that cannot be read";
    EXPECT_EQ(requests[6].result, 0);
}

TEST_F(VideoPrefetchControllerThreads, LetsCallbacksWaitForOthersThatAskIt) {
    const auto controller = MakeController();
    std::promise<void> go;
    reader->onRead = [&](int inFrame) {
        if (inFrame == 0) go.get_future().wait();
        return true;
    };
    Request first;
    controller->ReadFrameAsync(0, 0, &first.frame, first.GetCallback());
    Request second;
    std::atomic<int> pending{-1};
    controller->ReadFrameAsync(1, 1, &second.frame, [&](int, VideoFrame*) {
        std::thread([&] { pending = controller->PendingReadCount(); }).join();
    });
    controller->FlushQueueIfDepthTooGreat(0);
    EXPECT_EQ(pending, 1);
    go.set_value();
    first.Wait();
}

TEST_F(VideoPrefetchControllerThreads, LeavesCancelledFramesAloneHoweverLongTheDiskTakes) {
    std::promise<void> started, go, returned;
    reader->onRead = [&](int) {
        started.set_value();
        go.get_future().wait();
        returned.set_value();
        return true;
    };
    const auto controller = MakeController();
    auto stuck = std::make_unique<Request>(), waiting = std::make_unique<Request>();
    std::atomic<int> calls{0};
    const auto count = [&](int, VideoFrame*) { ++calls; };
    controller->ReadFrameAsync(0, 0, &stuck->frame, count);
    controller->ReadFrameAsync(1, 1, &waiting->frame, count);
    started.get_future().wait();
    {
        test::ManualClock clock;
        auto cancelled = std::async(std::launch::async, [&] { controller->CancelFrameReads(); });
        while (cancelled.wait_for(0s) != std::future_status::ready) clock.Advance(100ms);
    }
    stuck.reset();  // the sanitizers see it when anybody still writes to them
    waiting.reset();

    // A clip on another disk plays meanwhile.
    const VideoReader::Ptr other(new VideoReader);
    controller->SetMediaReader(other);
    Request next;
    controller->ReadFrameAsync(2, 2, &next.frame, next.GetCallback());
    next.Wait();
    EXPECT_THAT(other->GetAskedFrames(), ElementsAre(2));

    go.set_value();
    returned.get_future().wait();
    ThreadUtils::Terminate();  // the read task has ended
    ThreadUtils::Initialize();
    EXPECT_EQ(calls, 0);
}

TEST_F(VideoPrefetchControllerThreads, ReadsTheOthersWithoutThePictureThatNeverComes) {
    std::promise<void> started, go;
    reader->onRead = [&](int inFrame) {
        if (inFrame != 0) return true;
        started.set_value();
        go.get_future().wait();
        return true;
    };
    const auto controller = MakeController();
    Request requests[2];
    {
        test::ManualClock clock;
        controller->ReadFrameAsync(0, 0, &requests[0].frame, requests[0].GetCallback());
        started.get_future().wait();
        EXPECT_TRUE(controller->IsReadingQueue());
        clock.Advance(1001ms);
        EXPECT_FALSE(controller->IsReadingQueue());
        controller->ReadFrameAsync(1, 1, &requests[1].frame, requests[1].GetCallback());
        requests[1].Wait();
    }
    EXPECT_EQ(requests[0].calls, 0);
    go.set_value();
    requests[0].Wait();
    EXPECT_EQ(requests[0].frame.state, 1);
}

TEST_F(VideoPrefetchControllerThreads, PassesOnWhatTheReaderDeliversInItsOwnTime) {
    reader->isAsync = true;
    const auto controller = MakeController();
    Request requests[4];
    for (int i = 0; i < 4; ++i) controller->ReadFrameAsync(i, i, &requests[i].frame, requests[i].GetCallback());
    EXPECT_EQ(controller->PendingReadCount(), 4);
    reader->Deliver(2, true);
    reader->Deliver(1, false);
    EXPECT_EQ(requests[2].result, 0);
    EXPECT_EQ(requests[2].frame.state, 1);
    EXPECT_EQ(requests[2].frame.frameNumber, 2);
    EXPECT_EQ(requests[1].result, 0);
    EXPECT_TRUE(requests[1].GetContent().IsBlackFrame()) << "a picture that cannot be read";
    controller->CancelFrameReads();
    reader->Deliver(0, true);
    reader->Deliver(3, false);
    EXPECT_EQ(requests[0].calls + requests[3].calls, 0);
}

/// Takes back all that it has, and that of whoever asks it meanwhile.
class ForgetfulReader : public VideoReader {
public:
    std::function<void()> onCancel;

    bool ReadVideoFrameAsync(int inFrame, VideoFrame* outFrame, VideoFrameReadCallback inCallback) override {
        return mForgets || VideoReader::ReadVideoFrameAsync(inFrame, outFrame, std::move(inCallback));
    }
    void CancelPendingVideoReads() override {
        mForgets = true;
        ForgetPending();
        if (onCancel) onCancel();
        mForgets = false;
    }

private:
    bool mForgets = false;
};

TEST_F(VideoPrefetchControllerThreads, APictureComesThatIsAskedForWhileThoseOfAnotherViewerAreTakenBack) {
    const boost::intrusive_ptr<ForgetfulReader> forgetful(new ForgetfulReader);
    forgetful->isAsync = true;
    const auto controller = MakeController();
    controller->SetMediaReader(forgetful);
    Request left, asked;
    forgetful->onCancel = [&] { controller->ReadFrameAsync(1, 1, &asked.frame, asked.GetCallback(), &asked); };
    controller->ReadFrameAsync(0, 0, &left.frame, left.GetCallback(), &left);
    controller->CancelReadsFor(&left);
    forgetful->onCancel = {};
    ASSERT_EQ(forgetful->GetAskedFrames().back(), 1);
    forgetful->Deliver(1, true);
    EXPECT_EQ(asked.result, 0);
    EXPECT_EQ(left.calls, 0);
}

/// Else a second answer would go to a frame that has the next picture by then.
TEST_F(VideoPrefetchControllerThreads, AReaderThatAnswersAndRefusesIsAskedOnce) {
    struct RefusingReader : VideoReader {
        bool ReadVideoFrameAsync(int inFrame, VideoFrame*, VideoFrameReadCallback inCallback) override {
            inCallback(inFrame, nullptr);
            return false;
        }
    };
    const boost::intrusive_ptr<RefusingReader> refusing(new RefusingReader);
    refusing->isAsync = true;
    const auto controller = MakeController();
    controller->SetMediaReader(refusing);
    Request request;
    controller->ReadFrameAsync(0, 0, &request.frame, request.GetCallback());
    controller->WaitForPendingQueueLevel(0);
    EXPECT_EQ(request.calls, 1);
    EXPECT_TRUE(request.GetContent().IsBlackFrame());
}

TEST_F(VideoPrefetchControllerThreads, TheNextPictureComesWhateverReadersAndViewersThrow) {
    reader->isAsync = true;
    const auto controller = MakeController();
    Request left, next;
    controller->ReadFrameAsync(0, 0, &left.frame, [](int, VideoFrame*) { throw std::bad_alloc(); });
    EXPECT_NO_THROW(reader->Deliver(0, true));
    controller->ReadFrameAsync(1, 1, &left.frame, left.GetCallback());
    reader->throwsOnRequests = true;
    EXPECT_NO_THROW(controller->CancelFrameReads());
    reader->throwsOnRequests = false;
    controller->ReadFrameAsync(2, 2, &next.frame, next.GetCallback());
    ASSERT_EQ(reader->GetAskedFrames().back(), 2);
    reader->Deliver(2, true);
    EXPECT_EQ(next.result, 0);
    reader->ForgetPending();
}

}  // namespace
