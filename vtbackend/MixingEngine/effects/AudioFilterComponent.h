#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/MixingEngine/automation/AudioParameterNormalizer.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"
#include "vtbackend/MixingEngine/effects/DryWetSwitch.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

class AudioRenderTrack;
template <class T>
class WeakLink;

/// Hosts one effect. The effect's parameters are the component's, already normalized; a dry signal delayed by the
/// effect's latency stands in while it is bypassed or outside the processing region. A bypass is heard where it was
/// switched, so it takes the effect's latency to come out; the region is one of the audio that comes out now.
///
/// It sees to all that the effect needs before its first sample, and to what comes out of it. An effect that refuses
/// the component's channels, or is running in another graph, is left out: the audio passes as it is.
class AudioFilterComponent : public AudioComponent, public lumaudiofilters::AudioParamInterface {
public:
    using Ptr = boost::intrusive_ptr<AudioFilterComponent>;
    using SideChainSignal = vidavad::utility::LazySignal<void()>;

    explicit AudioFilterComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioFilterComponent() override;
    void Copy(Ptr inOther);
    /// Null removes the effect. The old one is suspended as soon as the render side has let go of it. An effect with
    /// the id of the one before takes over its automation, protection and mode, parameter by parameter.
    void SetVtComponent(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inFilter);
    /// For a copy of another component's effect, which is installed next: what SetVtComponent takes over is the
    /// other's.
    void TakeParametersOf(const AudioFilterComponent& inOther);
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> GetAudioFilter() const;
    /// For whoever would rather fail than pass the audio on as it is.
    bool IsFilterRefused() const;
    void SetDestTrack(AudioRenderTrack* inTrack);

    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    vidavad::UTF16String GetCompID() const override { return u"Velto.AudioFilter"; }
    vidavad::UTF16String GetDisplayName() const override;
    void Stop() override;
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    std::int64_t GetInitialDelay() const override { return GetFreeze() ? 0 : mFilterLatency.load(); }
    void SetProcSize(std::int64_t inSamples) override;
    bool SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) override;
    /// While the effect rests, or there is none, the audio stays as it is.
    bool CanDoInplace() const override;
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    void SetParam(std::uint32_t inIndex, float inValue) override;
    float GetParam(std::uint32_t inIndex) const override;
    /// Nobody knows how many parameters an effect has that isn't installed, so what stands in for it takes all.
    void SetKeyframes(const KeyframeContainerMap& inKeyframes) override;
    void SetBypass(bool inBypass) override;
    bool Rest() override;
    void StartLoadingSettings() override;
    void FinishLoadingSettings(bool inFlag) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;
    virtual void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat);
    virtual vidavad::UTF16String GetParameterString(std::uint32_t inIndex) const;
    SideChainInput* GetSideChain() override { return &mSideChain; }
    /// The side chain has another number of channels.
    boost::signals2::connection ConnectSideChainChanged(const SideChainSignal::slot_type& inSlot);
    bool GetKeyFrameParameter(unsigned inIndex, float& outValue) override;

    /// While it lives, the effect's side-chain bus can be changed without being heard. Then it is as before.
    class KeptSideChain {
    public:
        explicit KeptSideChain(AudioFilterComponent& ioComponent);
        ~KeptSideChain();
        KeptSideChain(const KeptSideChain&) = delete;
        KeptSideChain& operator=(const KeptSideChain&) = delete;

    private:
        AudioFilterComponent& mComponent;
        const zodedezezuriz::AudioBusDescription mBus;
    };

protected:
    void OnKeyframesChanged(std::uint32_t inIndex) override;

private:
    struct Host;
    struct Slice;
    class TellSilencedMessage;
    using FilterPtr = boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>;

    // Control side
    boost::intrusive_ptr<Host> CreateHost(const FilterPtr& inFilter) const;
    void ReplaceHost(boost::intrusive_ptr<Host> inHost);
    void FitFilter(Host& ioHost) const;
    enum class RunPhase { kBegins, kUnderWay };
    void StartFilter(Host& ioHost, std::int64_t inPosition, RunPhase inPhase) const;
    /// How much time the effect takes at most, as its automation has it. Only while nobody renders.
    std::int64_t FindLongestDelay(const Host& inHost, std::int64_t inStart) const;
    void ResumeFilter(lumaudiofilterhost::AudioFilter& ioFilter, std::int64_t inPosition,
                      const RenderingContext* inContext) const;
    void ConnectFilter(const FilterPtr& inFilter);
    void DisconnectFilter();
    template <class... Arguments>
    auto MakeSlot(void (AudioFilterComponent::*inHandler)(Arguments...)) const;
    void UpdateParameterInfoFromComponent(const FilterPtr& inFilter, bool inForce);
    void UpdateLatency();
    void OnParameterPropertiesChanged() { UpdateParameterInfoFromComponent(GetAudioFilter(), false); }
    void OnAudioFilterTargetFormatChanged();
    void OnAudioFilterLatencyChanged();
    void OnAutomatedParameterChange(int inIndex, float inValue);
    void OnEditingStateChanged(int inIndex, bool inEditing);

    // Render side
    void PushParameters(const Host& inHost, std::int64_t inPosition) const;
    void ProcessSlice(Host& ioHost, std::int64_t inPosition, AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                      std::int64_t inCount, std::int64_t inSequencePosition);
    /// The inputs of the effect: those of the component, followed by the side chain when there is one.
    float* const* AddSideChain(Host& ioHost, float** inChannels, std::int64_t inCount, std::int64_t inSequencePosition);

    std::unique_ptr<AudioTrackOutput> mTrackOutput;  ///< set up by the owner; processing never touches it
    SideChainInput mSideChain{*this};
    SideChainSignal mSideChainChanged;
    RenderSlot<Host> mHost;  ///< null without an effect
    std::vector<boost::signals2::scoped_connection> mFilterConnections;
    std::shared_ptr<WeakLink<AudioFilterComponent>> mFilterLink;  ///< for the slots at the present effect
    DryWetSwitch mSwitch;
    vidavad::UTF16String mEffectID;  ///< whose parameters the component has
    bool mKeepsSideChain = false;
    std::atomic<std::int64_t> mFilterLatency{0};  ///< of a run, or as the effect rests
};

/// Hands every conversion to the effect's description of the parameter.
class AudioFilterComponentParameterNormalizer : public AudioParameterNormalizer {
public:
    explicit AudioFilterComponentParameterNormalizer(
        boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> inInfo);
    float GetNormalizedValue(float inValue) const override { return inValue; }
    float GetOriginalValue(float inNormalized) const override { return inNormalized; }
    float GetTooltipValue(float inNormalized) const override { return mInfo->GetDisplayValue(inNormalized); }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    bool SupportsStringForArbitraryValues() const override { return mInfo->SupportsText(); }
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override { return mInfo->GetLabel(); }
    Ptr Clone() const override { return new AudioFilterComponentParameterNormalizer(mInfo); }

private:
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> mInfo;
};

}  // namespace vtb
