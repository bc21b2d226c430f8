/// An operation whose body is a function of the test.
#pragma once

#include "vtbackend/AsyncOperations/AsyncOperation.h"

#include <boost/function.hpp>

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

}  // namespace test
