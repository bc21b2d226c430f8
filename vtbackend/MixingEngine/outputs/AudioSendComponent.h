#pragma once

#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/FormerOutputs.h"

#include <atomic>
#include <cstdint>

namespace vtb {

/// One send of a track: taps its signal before or after the fader, and delivers it with a level and a switch of its own
/// to a bus or to the side chain of an effect. The output stage that it owns does the panning and the routing.
///
/// While the send runs, the render side has an output stage of its own: a new one takes over with the message that sets
/// the destination, and the old one keeps its destination and lives until that message is released.
class AudioSendComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSendComponent>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    static constexpr std::uint32_t kPower = 0;  ///< on above 0.5; off at first
    static constexpr std::uint32_t kLevel = 1;  ///< linear gain; 0 at first

    /// inIndex: the number of the send on its track.
    AudioSendComponent(const zodedezezuriz::AudioFormat& inFormat, std::uint32_t inIndex);
    ~AudioSendComponent() override;
    /// Takes over settings and parameters, not the output stage, the side chain and the automation mode.
    void Copy(Ptr inOther);
    /// Takes over the settings of the other one's output stage, where this one has the same kind.
    void CopyOutputComponent(const AudioSendComponent& inOther);

    std::uint32_t GetIndex() const { return mIndex; }
    bool GetPrePost() const { return mPreFader; }
    void SetPrePost(bool inPreFader);
    /// Other tracks are soloed. Their mutes stand behind a send before the fader.
    void SetMuting(bool inMuting) { mMuting = inMuting; }
    const zodedezezuriz::AudioFormat& GetOutputFormat() const { return mOutputFormat; }
    AudioOutputComponent::Ptr GetOutputComponent() const { return mOutputComponent; }  ///< null while unassigned
    /// The output stage that the render side has, or gets with the messages posted so far.
    AudioOutputComponent::Ptr GetPostedOutputComponent() const;
    AudioComponent::Ptr GetSideChainComponent() const { return mSideChainComponent; }
    void SetSideChainComponent(AudioComponent::Ptr inComponent);
    /// Makes the output stage that the destination's format needs, or keeps the one that fits.
    void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat);
    void RemoveOutputComponent();
    MessagePtr CreateSetOutputFormatMessage(const zodedezezuriz::AudioFormat& inFormat);
    /// Takes destination and output stage to the render side. Null for none.
    MessagePtr CreateSetDestinationTrackMessage(AudioRenderTrack* inTrack);

    vidavad::UTF16String GetCompID() const override { return u"Velto.Send"; }
    void Stop() override;
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    /// Of the posted output stage.
    AudioTrackOutput* HasTrackOutput() override;
    void SetProcSize(std::int64_t inSamples) override;
    bool SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) override;
    std::int64_t GetBlockSizeForSlicing(std::int64_t inCount) const override;
    void SetBypass(bool inBypass) override;
    bool GetBypass() const override { return !(GetParam(kPower) > 0.5f); }
    void SetAutomationModeOnAllParameters(AutomationMode inMode) override;
    void SetMessageQueue(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

private:
    class SetDestinationTrackMessage;
    /// The output stage with what the render side needs to know of it; immutable.
    struct Stage;

    void MakeOutputComponent();
    boost::intrusive_ptr<Stage> CreateStage() const;
    void InstallStageWhileIdle();

    std::uint32_t mIndex;
    bool mPreFader = false;
    std::atomic<bool> mMuting{false};
    AutomationMode mAutomationMode{};
    zodedezezuriz::AudioFormat mOutputFormat;
    AudioOutputComponent::Ptr mOutputComponent;
    FormerOutputs mFormerOutputs;
    AudioComponent::Ptr mSideChainComponent;
    RenderSlot<Stage> mStage;  ///< null while unassigned
    float mLastLevel = 1.0f;   ///< render side: at the end of the last block
};

}  // namespace vtb
