#pragma once

#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vtc/Keyframes.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/automation/AudioParameter.h"
#include "vtbackend/MixingEngine/automation/ParameterOwner.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace vtb {

class AutomationPass;

/// The parameters of one component by index, with one signal for all their envelopes.
///
/// The number of parameters never changes while a component runs with the list; the index vectors belong to the control
/// side, where several threads may change envelopes. Accessors marked "checked" throw std::out_of_range past the end,
/// the others ignore such an index.
class AudioParameterList : public vtc::KeyframeOwner {
public:
    using Ptr = boost::intrusive_ptr<AudioParameterList>;
    /// Index, and whether only the default value has changed.
    using KeyframesChangedSignal = vidavad::utility::LazySignal<void(int, bool)>;
    static constexpr std::uint32_t kAllParameters = 9999;
    /// How a parameter begins.
    struct Description {
        vidavad::UTF16String name{};
        boost::intrusive_ptr<AudioParameterNormalizer> normalizer{};
        float value = 0.0f;  ///< in its own unit
        bool isAutomatable = false;
    };

    AudioParameterList();
    AudioParameterList(const AudioParameterList& inOther);
    AudioParameterList& operator=(const AudioParameterList&) = delete;
    ~AudioParameterList() override;
    static Ptr Create(const std::vector<Description>& inParameters);
    Ptr Clone() const { return new AudioParameterList(*this); }
    /// With another number of parameters. The first inKept, as far as they exist in both, are copied; the others are
    /// new and have the list's mode. What is being recorded goes on in the clone, which replaces this list.
    Ptr CloneWithCount(std::uint32_t inKept, std::uint32_t inCount) const;
    bool Init(std::uint32_t inCount);
    bool IsInitialized() const { return mInitialized; }
    std::uint32_t GetNumParams() const { return static_cast<std::uint32_t>(mParameters.size()); }

    /// Parameters whose envelope holds keyframes, in ascending order. The count may be asked on the render side.
    std::uint32_t GetAutomatedNumParams() const { return mAutomatedCount; }
    std::uint32_t GetAutomatedParamIndex(std::uint32_t inIndex) const;  ///< checked
    bool HasAutomatedParameters() const;
    bool IsAutomated(std::uint32_t inIndex) const;
    /// Parameters that the user sees, as of the last UpdateExposedParameters.
    std::uint32_t GetExposedNumParams() const { return static_cast<std::uint32_t>(mExposed.size()); }
    std::uint32_t GetExposedParamIndex(std::uint32_t inIndex) const { return mExposed.at(inIndex); }
    void UpdateExposedParameters();

    AudioParameter::Ptr GetSharedAudioParameter(std::uint32_t inIndex) const;  ///< null past the end
    AudioParameter* GetAudioParameter(std::uint32_t inIndex) { return mParameters[inIndex].get(); }  ///< not checked
    const AudioParameter* GetAudioParameter(std::uint32_t inIndex) const { return mParameters[inIndex].get(); }
    boost::intrusive_ptr<vtc::KeyframeContainer> GetKeyframeContainer(std::uint32_t inIndex) const;  ///< checked

    vidavad::UTF16String GetParameterName(std::uint32_t inIndex) const;
    void SetParameterName(std::uint32_t inIndex, const vidavad::UTF16String& inName);
    float GetParameterValue(std::uint32_t inIndex) const;  ///< 0 past the end
    void SetParameterValue(std::uint32_t inIndex, float inValue);
    void SetParameterNormalizer(std::uint32_t inIndex, boost::intrusive_ptr<AudioParameterNormalizer>);   ///< checked
    bool IsAutomatable(std::uint32_t inIndex) const { return mParameters.at(inIndex)->IsAutomatable(); }  ///< checked
    void SetAutomation(std::uint32_t inIndex, bool inAutomatable);
    bool EnvelopeHasSetKeyframes(std::uint32_t inIndex) const;                                              ///< checked
    bool IsFrozen(std::uint32_t inIndex) const { return mParameters.at(inIndex)->IsFrozen(); }              ///< checked
    void SetFreeze(bool inFrozen, std::uint32_t inIndex) { mParameters.at(inIndex)->SetFreeze(inFrozen); }  ///< checked
    void SetFreezeOnAllParams(bool inFrozen);  ///< the automatable ones
    bool GetSafeDuringWrite(std::uint32_t inIndex) const;
    void SetSafeDuringWrite(bool inSafe, std::uint32_t inIndex);
    void SetSafeDuringWriteOnAllParams(bool inSafe);  ///< the automatable ones
    bool IsSafeDuringWriteOnAllParams() const;

    /// kAllParameters sets every parameter and the mode of the list itself.
    void SetAutomationMode(AutomationMode inMode, std::uint32_t inIndex);
    AutomationMode GetAutomationMode() const { return mMode; }
    AutomationMode GetAutomationMode(std::uint32_t inIndex) const;  ///< checked

    void AutomationRenderInit(std::uint32_t inBlockSize, float inAutomatchTime, bool inLinearPointThinning,
                              bool inMinimumTimeIntervalThinning, std::uint32_t inMinimumTimeInterval,
                              std::int64_t inLength, std::uint32_t inSampleRate);
    void CommitRecordedKeyframes(std::int64_t inStart, std::int64_t inEnd, std::uint32_t inSampleRate);
    void ResetAutomationState();
    void AutomationControlReleased();

    // Render side
    void UpdateControl(std::uint32_t inIndex, std::int64_t inRenderPosition, std::int64_t inUIPosition);  ///< checked
    /// Before the controls move: ends what belongs to a pass that is over. True when they are written.
    bool FollowPass(const AutomationPass& inPass);

    /// The queue that takes the merging of recorded automation from the render side to the control side.
    void SetMessageQueue(boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> inQueue);
    boost::signals2::connection ConnectKeyframesChanged(const KeyframesChangedSignal::slot_type& inSlot);
    void SetOwner(ParameterOwner* inOwner) { mOwner = inOwner; }  ///< null: none

private:
    class MergeRecordingsMessage;

    void OnEnvelopeChanged(std::uint32_t inIndex, bool inDefaultValueOnly) override;
    void SetEnvelopeOwner(vtc::KeyframeOwner* inOwner) const;
    void BuildAutomatedParameters();
    void UpdateAutomatedParameter(std::uint32_t inIndex);
    void MergeEndedPasses();
    void PrepareMergeMessage();
    void EndPass();

    std::atomic<AutomationMode> mMode{kAutomationMode_Off};
    boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mMessageQueue;
    KeyframesChangedSignal mKeyframesChanged;
    std::atomic<ParameterOwner*> mOwner{nullptr};
    std::vector<AudioParameter::Ptr> mParameters;
    mutable std::mutex mAutomatedLock;  ///< guards the next two; the count is also read without it
    std::vector<std::uint32_t> mAutomated;
    std::atomic<std::uint32_t> mAutomatedCount{0};
    bool mInitialized = false;
    std::vector<std::uint32_t> mExposed;
    /// Made ahead by the control side, sent off by the render side when playback jumps; null while it travels.
    std::atomic<MergeRecordingsMessage*> mMergeMessage{nullptr};
    std::atomic<std::uint32_t> mEndedPasses{0};  ///< of the graph, when the controls last moved
};

}  // namespace vtb
