#pragma once

#include "vtbackend/AsyncOperations/processing/RenderOperation.h"
#include "vtbackend/core/BasicAudioInterface.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Turns a stretch of audio back to front. Nothing is written when the channels of input and output differ in number.
class ReverseRenderOperation : public RenderOperation {
public:
    ReverseRenderOperation(boost::intrusive_ptr<BasicIAudioInterface> inInput,
                           boost::intrusive_ptr<BasicOAudioInterface> inOutput, std::int64_t inLength);

protected:
    void TakeSnapshot() override { mInput->TakeSnapshot(); }
    void ReleaseSnapshot() override;
    void Process() override;

private:
    boost::intrusive_ptr<BasicIAudioInterface> mInput;
    boost::intrusive_ptr<BasicOAudioInterface> mOutput;
    const std::int64_t mLength;
};

}  // namespace vtb
