#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// Learns something about audio that an operation feeds to it, in one pass or in several. The calls come in this order,
/// also when the operation is cancelled: Init; for each pass InitIteration, Analyze for every chunk, FinalizeIteration;
/// then Finalize.
///
/// Belongs to the operation's worker from the start of the operation until its end, and then to the application, which
/// reads the results.
class AudioAnalyzer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioAnalyzer>;

    /// The format in which the audio really comes, and which of the source's channels each delivered one is.
    virtual void Init(const zodedezezuriz::AudioFormat& inFormat, const std::vector<std::uint64_t>& inChannels);
    virtual void InitIteration(int inPass) { mIteration = inPass; }
    virtual bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) = 0;
    virtual void FinalizeIteration(int inPass) = 0;
    virtual void Finalize() = 0;
    virtual int GetNumIterations() const { return 1; }
    // In frames. Chunks overlap when the step is shorter.
    virtual std::int64_t GetChunkSize() const { return GetStepSize(); }
    virtual std::int64_t GetStepSize() const { return 8192; }

    /// As wished; without a channel layout it becomes the source's.
    zodedezezuriz::AudioFormat GetFormat() const { return mRequestedFormat; }
    void SetChannelLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
        mRequestedFormat.SetChannelLayout(inLayout);
    }

protected:
    const zodedezezuriz::AudioFormat& GetProvidedFormat() const { return mProvidedFormat; }
    const std::vector<std::uint64_t>& GetProvidedAudioChannelIndices() const { return mProvidedChannels; }
    int GetIteration() const { return mIteration; }

private:
    zodedezezuriz::AudioFormat mRequestedFormat, mProvidedFormat;
    std::vector<std::uint64_t> mProvidedChannels;
    int mIteration = 0;
};

}  // namespace vtb
