/// Operations whose bodies are functions of the test, or wait for it.
#pragma once

#include "vtbackend/queues/AsyncOperation.h"

#include <boost/function.hpp>

#include <atomic>
#include <thread>
#include <utility>

namespace test {

class TestOperation : public vtb::AsyncOperation {
public:
    using Ptr = boost::intrusive_ptr<TestOperation>;
    using Body = boost::function<void(TestOperation&)>;

    explicit TestOperation(Body inBody = {}, const vidavad::UTF16String& inDescription = u"test")
        : AsyncOperation(inDescription, inDescription), mBody(std::move(inBody)) {}

    using AsyncOperation::GetProgressRef;
    using AsyncOperation::SetProgress;
    bool IsCancelRequested() const { return mCancelRequested; }

protected:
    void Process() override {
        if (mBody) mBody(*this);
    }

private:
    const Body mBody;
};

/// Runs until the test releases it or somebody cancels it.
struct HeldOperation : TestOperation {
    using Ptr = boost::intrusive_ptr<HeldOperation>;

    explicit HeldOperation(const vidavad::UTF16String& inName)
        : TestOperation([this](TestOperation&) { Hold(); }, inName) {}

    void Hold() {
        isHeld = true;
        while (!released && !IsCancelRequested()) std::this_thread::yield();
        isHeld = false;
    }

    std::atomic<bool> released{false}, isHeld{false};
};

}  // namespace test
