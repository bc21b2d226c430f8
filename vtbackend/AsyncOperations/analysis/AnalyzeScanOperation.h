#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/vtcore/Utility.h"

#include <boost/function.hpp>

#include <memory>
#include <vector>

namespace vtb {

/// Feeds a region of a document to an analysis kernel, which keeps what it finds. It gets all channels. No audio comes
/// of it.
///
/// The callback and the parameters only travel along, for the application: nobody here calls or reads them.
class AnalyzeScanOperation : public AsyncSequenceRenderOperation {
public:
    using Parameters = boost::intrusive_ptr<vidavad::utility::RefCountedObject>;
    using CompletionFunction = boost::function<void(dsp::DSPAnalyzer*, bool, const std::vector<int>&, Parameters)>;
    using CompletionCallback = boost::intrusive_ptr<vtcore::utility::CancelableCallback<CompletionFunction>>;

    /// Spectral: the kernel gets what the document's spectral selection holds.
    AnalyzeScanOperation(const vidavad::UTF8String& inKernel, const vidavad::UTF16String& inProgressDescription,
                         const vidavad::UTF16String& inGeneralDescription,
                         boost::intrusive_ptr<AudioSourceSequence> inDocument,
                         const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                         bool inIsSpectral);

    /// The operation's own; null when there is no such kernel.
    dsp::DSPAnalyzer* GetDSPAnalyzer() const { return mKernel.get(); }

    CompletionCallback GetCompletionCallback() const { return mCompletionCallback; }
    void SetCompletionCallback(CompletionCallback inCallback) { mCompletionCallback = std::move(inCallback); }
    Parameters GetParameterBlob() const { return mParameterBlob; }
    void SetParameterBlob(Parameters inBlob) { mParameterBlob = std::move(inBlob); }

protected:
    void DoProcess() override;

private:
    void Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) const;

    CompletionCallback mCompletionCallback;
    Parameters mParameterBlob;
    const std::uint32_t mChannelCount;  // the kernel is made for so many, whatever the document has at the start
    std::unique_ptr<dsp::DSPAnalyzer> mKernel;
};

}  // namespace vtb
