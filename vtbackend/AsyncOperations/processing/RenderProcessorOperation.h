#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vtcore/Utility.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace vtb {

/// Renders a region, widened on both sides, through a processor that is made by its id. The result covers the widened
/// region. It also keeps things for its caller, who uses them once it has completed.
class RenderProcessorOperation : public AsyncSequenceRenderOperation {
public:
    using Blob = boost::intrusive_ptr<vidavad::utility::RefCountedObject>;
    using CompletionFunction = boost::function<void(dsp::DSPProcess*, bool, const std::vector<int>&, Blob)>;
    using CompletionCallback = boost::intrusive_ptr<vtcore::utility::CancelableCallback<CompletionFunction>>;

    /// Lead-in and lead-out end with the document.
    RenderProcessorOperation(const vidavad::UTF8String& inProcessorID,
                             const vidavad::UTF16String& inProgressDescription,
                             const vidavad::UTF16String& inGeneralDescription,
                             boost::intrusive_ptr<AudioSourceSequence> inDocument,
                             const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                             std::int64_t inLeadIn, std::int64_t inLeadOut, bool inIsAutoCrossfadeAllowed,
                             bool inIsSpectral);

    void GetAudioData(AudioSelection& outSelection) override;
    dsp::DSPProcess* GetDSPProcessor() const { return mProcessor.get(); }  // null: there is none of that id
    Blob GetParameterBlob() const { return mBlob; }
    void SetParameterBlob(Blob inBlob) { mBlob = std::move(inBlob); }
    CompletionCallback GetCompletionCallback() const { return mCallback; }  // never called here
    void SetCompletionCallback(CompletionCallback inCallback) { mCallback = std::move(inCallback); }
    std::int64_t GetRenderStart() const { return mRenderStart; }
    std::int64_t GetRenderLength() const { return mRenderLength; }
    bool IsAutoCrossfadeApplyAllowed() const { return mIsAutoCrossfadeAllowed; }

protected:
    void DoProcess() override;

private:
    const std::int64_t mRenderStart;
    std::int64_t mRenderLength;
    Blob mBlob;
    const bool mIsAutoCrossfadeAllowed;
    CompletionCallback mCallback;
    const std::unique_ptr<dsp::DSPProcess> mProcessor;
};

}  // namespace vtb
