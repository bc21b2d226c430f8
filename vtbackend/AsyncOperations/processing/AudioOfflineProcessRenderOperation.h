#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>

namespace lumaudiofilterhost {
class AudioFilter;
}
namespace vtc {
class AudioOfflineComponent;
class DefaultOfflineWriter;
}  // namespace vtc

namespace vtb {

/// Applies an effect that reads and writes as it likes: it may look ahead, go through the region several times, and
/// give back more or less than it got. While another operation has the effect, this one waits; a preview ends for it.
class AudioOfflineProcessRenderOperation : public AsyncSequenceRenderOperation {
public:
    /// The effect is a vtc::AudioOfflineComponent. A length of 0 takes the effect's duration. Spectral: the effect gets
    /// what the spectral selection holds, and the rest is added to what it gives back. The check, which may be empty,
    /// runs first on the worker; when it says no the operation fails.
    AudioOfflineProcessRenderOperation(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
                                       const vidavad::UTF16String& inProgressDescription,
                                       const vidavad::UTF16String& inGeneralDescription,
                                       boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                       const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                       std::int64_t inLength, bool inIsSpectral, boost::function<bool()> inCheck);
    ~AudioOfflineProcessRenderOperation() override;

    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> GetAudioFilter() const;
    void GetCompletionText(vidavad::UTF16String& outText) const override;  // the effect's
    void Cancel() override;

protected:
    bool BringsNewAudio() const override;  // of a generator
    void Process() override;
    void DoProcess() override;
    bool SetProgressInternal(float inPercent) { return SetProgress(inPercent); }

    vtc::AudioOfflineComponent& GetEffect() const { return *mAudioFilter; }
    /// Whoever calls it lets EndEffect follow on every way out.
    void PrepareEffect();
    void EndEffect();
    /// Before the effect starts, or it would read past the buffers.
    void CheckEffectChannels() const;
    /// The frames over which progress is measured: a generator may give more than the region.
    std::int64_t GetProcessLength() const;
    int GetPullBlockSize() const;
    boost::intrusive_ptr<vtc::DefaultOfflineWriter> CreateWriter() const;

private:
    const boost::intrusive_ptr<vtc::AudioOfflineComponent> mAudioFilter;
    const boost::function<bool()> mCheck;
    std::atomic<bool> mHasEffect{false};  // until then its run is somebody else's
};

}  // namespace vtb
