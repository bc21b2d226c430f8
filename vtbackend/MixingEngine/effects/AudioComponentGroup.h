#pragma once

#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/effects/DryWetSwitch.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <vector>

namespace vtb {

class AudioBufferCache;
class AudioLevelMeterComponent;

/// Runs member components in series inside a small channel strip: input and output gain, a dry/wet mix against the
/// input delayed by the members' latency, a bypass, and level meters while somebody wants them.
///
/// The members of a running group are exchanged by a LoadEffectListMessage. The control side works with the list, the
/// latency and the delays as last posted, the render side with those that have reached it.
class AudioComponentGroup : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioComponentGroup>;
    using ComponentList = std::list<AudioComponent::Ptr>;
    class LoadEffectListMessage;

    static constexpr std::uint32_t kBypass = 0;     ///< 0.5 or more is bypassed
    static constexpr std::uint32_t kDryAmount = 1;  ///< share of the delayed input, 0 to 1

    explicit AudioComponentGroup(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioComponentGroup() override;
    /// Shares the members of the other group.
    void Copy(Ptr inOther);

    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    vidavad::UTF16String GetCompID() const override { return u"Velto.ComponentGroup"; }
    void Stop() override;
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    std::int64_t GetInitialDelay() const override;
    std::int64_t GetUnfrozenDelay() const;  ///< the same, whether or not it is frozen
    bool CanDoInplace() const override;
    void SetProcSize(std::int64_t inSamples) override;
    bool SetOffset(std::int64_t inPosition, std::int64_t inSequencePosition) override;
    void SetBypass(bool inBypass) override { SetParam(kBypass, inBypass ? 1.0f : 0.0f); }
    void SetBypassDelayAndAllRendering(bool inBypass) override;
    bool GetBypass() const override { return GetParam(kBypass) >= 0.5f; }
    void SetProcessBypass(bool inProcessWhenBypassed) override;
    void TakeSideChain(std::int64_t inSequencePosition, std::int64_t inCount) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;
    std::int64_t GetBlockSizeForSlicing(std::int64_t inCount) const override;

    // Members
    /// Does nothing on a running group, which takes a new list by message.
    void LoadEffectList(const ComponentList& inComponents);
    /// At once, or when the present run has ended.
    void LoadEffectListAfterRun(const ComponentList& inComponents);
    /// To be posted once, to the queue of the graph that runs the group.
    boost::intrusive_ptr<LoadEffectListMessage> CreateLoadEffectListMessage(const ComponentList& inComponents);
    bool Empty() const { return GetMembers().empty(); }  ///< as last posted; the render side asks CanDoInplace
    /// Before a running group is unfrozen: one that was frozen or bypassed when it started has left its members alone.
    void StartRestingMembers();

    // Gain stages
    AudioInputComponent::Ptr GetInputComponent() const { return mInputComponent; }
    AudioInputComponent::Ptr GetOutputComponent() const { return mOutputComponent; }
    void SetInputGain(float inGain, bool inRelease) {
        mInputComponent->SetControl(AudioInputComponent::kGain, inGain, inRelease);
    }
    void SetOutputGain(float inGain, bool inRelease) {
        mOutputComponent->SetControl(AudioInputComponent::kGain, inGain, inRelease);
    }
    float GetInputGain() const { return mInputComponent->GetParam(AudioInputComponent::kGain); }
    float GetOutputGain() const { return mOutputComponent->GetParam(AudioInputComponent::kGain); }

    /// Leaves out gain stages, mix and (unless bypassed effects are processed) meters.
    void SetGroupControlBypass(bool inBypass) { mGroupControlBypass = inBypass; }
    bool GetGroupControlBypass() const { return mGroupControlBypass; }
    void SetMetersBypass(bool inBypass) { mMetersBypass = inBypass; }
    bool GetMetersBypass() const { return mMetersBypass; }

    // Meters: there is a pair while anybody refers to it.
    void InitMeters(std::int32_t inHistoryLength);  ///< samples; 0 for the default
    void ReferenceMeters();
    void UnreferenceMeters();
    void ResetMeters();  ///< the render side too
    bool GetInputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const;
    bool GetOutputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const;
    /// How far the positions lie ahead of the sequence's, as those in a clip's content do.
    void SetMeterOffset(std::int64_t inSamples) { mMeterOffset = inSamples; }

private:
    struct Chain;
    struct Meters;
    struct Block;
    /// Chains of the same members share it. It is emptied when these stop, whatever chain is still on its way.
    using RunningMembers = std::shared_ptr<std::vector<RunningComponent<>>>;

    // Control side
    const ComponentList& GetMembers() const;
    boost::intrusive_ptr<Chain> CreateChain(const ComponentList& inMembers, RunningMembers inRunning,
                                            std::int64_t inLatency) const;
    void InstallMembers(const ComponentList& inMembers);
    void LoadWaitingMembers();
    /// Without those that another graph runs. The latency is that of all.
    RunningMembers StartMembers(const ComponentRun& inRun, std::int64_t& outLatency) const;
    /// Of a running group.
    void ExchangeRunningMembers(const RunningMembers& inRunning, std::int64_t inLatency);
    void ConnectComponentLatencyChanged(const AudioComponent::Ptr& inComponent);
    void OnAudioComponentLatencyChanged();
    /// Of a running group, as its members are now.
    void UpdateLatency();
    boost::intrusive_ptr<AudioLevelMeterComponent> CreateMeter();
    void InstallMeters(bool inWanted);

    // Render side
    std::int64_t WrapIntoRun(std::int64_t inPosition, std::int64_t inSequencePosition) const;
    std::int64_t GetCountUpToTurn(std::int64_t inPosition, std::int64_t inCount, std::int64_t inSequencePosition) const;
    void ProcessPiece(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                      std::int64_t inSequencePosition);
    void RunStage(AudioInputComponent& ioStage, AudioBuffer* ioBuffer, std::int64_t inPosition,
                  const Block& inBlock) const;
    void RunMeter(boost::intrusive_ptr<AudioLevelMeterComponent> Meters::*inMeter, AudioBuffer* inBuffer,
                  std::int64_t inPosition, const Block& inBlock) const;
    static bool RestMembers(const Chain& inChain);
    AudioBuffer* RunMembers(Block& ioBlock);
    /// Brings what the members made into the output, mixed with the delayed input.
    void MixDryAndWetToOutput(const Block& inBlock, AudioBuffer* inWet) const;
    void CopyDelayedInput(const Block& inBlock) const;
    void CopyChannels(const Block& inBlock, float* const* inSource) const;
    std::size_t GetSharedChannelCount(const Block& inBlock) const;

    std::map<const AudioComponent*, boost::signals2::scoped_connection> mLatencyConnections;
    RenderSlot<Chain> mChain;    ///< never null
    RenderSlot<Meters> mMeters;  ///< null while nobody wants them
    AudioInputComponent::Ptr mInputComponent, mOutputComponent;
    std::atomic<bool> mGroupControlBypass{true};
    std::atomic<bool> mMetersBypass{true};
    std::atomic<std::int64_t> mMeterOffset{0};
    std::int32_t mMeterReferences = 0;
    std::int32_t mMeterHistoryLength = 0;
    std::unique_ptr<ComponentList> mWaitingMembers;  ///< for the next run; null for none
    DryWetSwitch mSwitch;
};

/// The members with the buffers that they need, and without members none. Exchanged as a whole; lists of equal latency
/// share the delayed input, so that it goes on without a gap.
struct AudioComponentGroup::Chain : vidavad::utility::RefCountedObject {
    std::int64_t GetDelay() const;

    ComponentList members;
    RunningMembers running;                      ///< never null; those that the render side runs
    std::shared_ptr<AudioBufferCache> dryDelay;  ///< the input, as late as what the members make of it
    std::unique_ptr<AudioBuffer> scratch;        ///< takes turns with the output
};

/// Exchanges the members of a group, its latency and the delays that depend on it in one render cycle.
class AudioComponentGroup::LoadEffectListMessage : public zedevirav::RealtimeMessage {
public:
    /// Added and removed components, and the change of the group's latency.
    using EffectsAddedRemovedSignal =
        boost::signals2::signal<void(const ComponentList&, const ComponentList&, std::int64_t)>;

    LoadEffectListMessage(Ptr inGroup, const ComponentList& inComponents);
    ~LoadEffectListMessage() override;
    /// Raised once, on the control thread, when the exchange is complete. What is in another group or back in this one
    /// was never removed for anybody.
    boost::signals2::connection ConnectEffectsAddedRemoved(const EffectsAddedRemovedSignal::slot_type& inSlot);

    /// Makes the exchange at once while nobody runs the group. Otherwise whoever runs it posts the message.
    void ExecuteIfAtRest();
    bool IsPosted() const { return mChainExchange != nullptr; }

    Result ExecuteOnPost() override;
    bool IsPostedInPart() const override { return mChainExchange || !mSideChainExchanges.empty(); }
    Result ExecuteOnRealtimeThread() override;
    Result ExecuteOnControlThread() override;

private:
    void RemoveMembers(const ComponentList& inMembers);
    void AddOrKeepMember(const AudioComponent::Ptr& inComponent, std::int64_t& ioLatency,
                         const RunningMembers& inRunning);

    EffectsAddedRemovedSignal mEffectsAddedRemoved;
    const Ptr mGroup;
    const ComponentList mRequested;
    ComponentList mAdded, mRemoved;
    std::int64_t mLatencyChange = 0;
    std::unique_ptr<RenderSlot<Chain>::Exchange> mChainExchange;
    std::vector<boost::intrusive_ptr<zedevirav::RealtimeMessage>> mSideChainExchanges;
};

}  // namespace vtb
