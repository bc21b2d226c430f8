/*
 * Holds the messages that change a render track while it may be running, and the factories that
 * make them. ExecuteOnPost changes the control copies and prepares whatever needs memory,
 * ExecuteOnRealtimeThread puts the prepared things in place, and ExecuteOnControlThread does what
 * is left. A step that returns kFinished ends the message early, kGoOn leads to the next. New
 * chains and delay lines are made on post and exchanged on the render side, so both threads keep a
 * consistent view of their own.
 */
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/ControlMessage.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace vtb {

using zedevirav::DeferredFunctionMessage;
using zedevirav::RealtimeMessage;
using zedevirav::RealtimeMultiMessage;

namespace {

bool Contains(const AudioRenderTrack::ComponentList& inComponents, const AudioComponent::Ptr& inComponent) {
    return std::find(inComponents.begin(), inComponents.end(), inComponent) != inComponents.end();
}

}  // namespace

// Common ground of the messages that need the track itself. Its pointer keeps the track alive for
// as long as the message exists, and an exchange of the chain is carried along if PostComponents
// has made one.
class AudioRenderTrack::MessageBase : public RealtimeMessage {
public:
    bool IsPostedInPart() const override { return mChain.has_value(); }

protected:
    explicit MessageBase(Ptr inTrack) : mTrack(std::move(inTrack)) {}
    AudioRenderTrack& Track() const { return *mTrack; }

    /// Keeps other threads away from the control copies.
    std::unique_lock<std::recursive_mutex> LockControlSide() const { return std::unique_lock(mTrack->mControlLock); }
    /// Replaces the control list, and takes it to the render side.
    void PostComponents(ComponentList ioComponents, const std::vector<RunningComponent<>>& inJoined = {}) {
        // Call it with the control lock held. The chain is built while ioComponents is still the
        // new list; after the swap it holds the old one, which is released on return.
        mChain.emplace(mTrack->mChain, mTrack, mTrack->CreateChain(ioComponents, inJoined));
        mTrack->mComponents.swap(ioComponents);
    }
    void InstallChain() {
        // Empty if the component list was not changed, so a message can call this in any case.
        if (mChain) mChain->Run();
    }

private:
    const Ptr mTrack;
    std::optional<RenderSlot<Chain>::Exchange> mChain;
};

/// Changes the chain, and with it all that depends on it, in one render cycle: the outputs, their delay lines and
/// gates, and the width of the work buffers.
class AudioRenderTrack::ChangeAudioComponentsMessage : public MessageBase {
public:
    ChangeAudioComponentsMessage(Ptr inTrack, ComponentList inRemoved, ComponentList inAdded,
                                 AudioComponent::Ptr inAnchor, bool inInsertBefore)
        : MessageBase(std::move(inTrack)),
          mRemoved(std::move(inRemoved)),
          mAdded(std::move(inAdded)),
          mAnchor(std::move(inAnchor)),
          mInsertBefore(inInsertBefore) {
        // Callers may pass null for "nothing there", as when a first component is added or one
        // goes without a successor.
        mRemoved.remove(nullptr);
        mAdded.remove(nullptr);
    }

    Result ExecuteOnPost() override {
        // Has to come before the new chain, which takes the components that were started here.
        for (const AudioComponent::Ptr& component : mAdded) Join(component);
        const auto lock = LockControlSide();
        // Taken before the change, since PrepareOutputs tells new outputs from old ones by it.
        const OutputList outputsBefore = Track().GetDependents();
        PostComponents(ChangeComponents(Track().mComponents), mJoined);
        LetGoOfRemoved();
        const Chain& chain = *Track().mChain.GetLatest();
        Track().UpdateWidestOutputFormat(chain);
        // A track at rest needs neither wider buffers nor delay lines yet.
        if (Track().mRendering) {
            WidenBuffers();
            PrepareOutputs(chain, outputsBefore);
        }
        return kGoOn;
    }

    Result ExecuteOnRealtimeThread() override {
        // Before the chain goes in, so that a new component is not processed without the track's
        // freeze state.
        for (const RunningComponent<>& component : mJoined) ApplyFreeze(Track().mFreezeRender, *component);
        InstallChain();
        for (const auto& line : mDelayLines) line->Run();
        const float gain = Track().GetOutputGain(Track().Render_GetRun(), Track().mMonitoringModeRender,
                                                 Track().mCurrentRenderPosition);
        // A new output starts from the track's present gain, not from whatever its gate held
        // before.
        for (AudioTrackOutput* output : mNewOutputs) output->GetGate().SetCurrentGain(gain);
        mWidenMore->ExecuteOnRealtimeThread();
        return kGoOn;
    }

    Result ExecuteOnControlThread() override {
        {
            const auto lock = LockControlSide();
            // A later message may have removed the component again by now, so the list is asked
            // once more. Connecting it regardless would leave a connection for a component that
            // the track no longer has.
            for (const AudioComponent::Ptr& component : mAdded)
                if (Contains(Track().mComponents, component)) Track().ConnectComponentLatencyChanged(component);
        }
        mWidenMore->ExecuteOnControlThread();
        return kFinished;
    }

private:
    /// Before the render side can see the component.
    void Join(const AudioComponent::Ptr& inComponent) {
        AudioRenderTrack& track = Track();
        ComponentPlacement& placement = inComponent->GetPlacement();
        placement.Join(&track);
        // A component that another graph runs is only registered with this track. Freezing or
        // starting it here would interfere with that run.
        if (placement.IsBusyElsewhere(track.mContext.get())) return;
        track.PrepareFreeze(*inComponent);
        if (!track.mRendering) return;
        const ComponentRun run = track.GetComponentRun(track.mCurrentRenderPosition);
        if (RunningComponent<> running = track.StartComponent(inComponent, run)) mJoined.push_back(std::move(running));
    }

    // Works on a copy, so the control list stays as it is until PostComponents. A null anchor, or
    // one that is not in the list after the removals, means the end, whatever mInsertBefore says.
    ComponentList ChangeComponents(ComponentList ioComponents) {
        for (const AudioComponent::Ptr& component : mRemoved) ioComponents.remove(component);
        // Moving the gate behind the output in gate, fader, output first leaves fader, output and
        // then gives fader, output, gate. Without the removal the gate would be in the chain
        // twice.
        for (const AudioComponent::Ptr& component : mAdded) ioComponents.remove(component);  // it may only be moved
        auto place = mAnchor ? std::find(ioComponents.begin(), ioComponents.end(), mAnchor) : ioComponents.end();
        if (place != ioComponents.end() && !mInsertBefore) ++place;
        ioComponents.insert(place, mAdded.begin(), mAdded.end());
        return ioComponents;
    }

    void LetGoOfRemoved() {
        for (const AudioComponent::Ptr& component : mRemoved) {
            // A component that is removed and added in the same message loses its connection here
            // too, and gets a new one in ExecuteOnControlThread. Its placement stays.
            Track().mLatencyConnections.erase(component.get());
            if (!Contains(mAdded, component)) component->GetPlacement().Leave(&Track());
        }
    }

    void WidenBuffers() {
        AudioRenderTrack& track = Track();
        const zodedezezuriz::AudioFormat needed = track.GetNeededBufferFormat();
        Chain& chain = *track.mChain.GetLatest();
        // Buffers grow and do not shrink: a need of 6 channels replaces buffers of 2, a need of 2
        // leaves those of 6.
        if (chain.input->GetChannelCount() >= needed.GetChannelCount()) return;
        track.mBufferFormat = needed;
        // Writing to the latest chain is possible because the render side gets it later, in
        // InstallChain.
        chain.input = std::make_shared<AudioBuffer>(track.GetMaxProcessingBlockSize(), needed);
        chain.buffers = track.mContext->GetWorkBuffers(track.GetMaxProcessingBlockSize(), needed);
        mWidenMore->AddMessage(track.CreateWidenBuffersMessage(needed));
        // The inner message is not posted by itself. This one runs its three steps by hand, each
        // within its own step of the same kind.
        mWidenMore->ExecuteOnPost();
    }

    void PrepareOutputs(const Chain& inChain, const OutputList& inOutputsBefore) {
        for (const Stage& stage : inChain.stages) {
            if (!stage.output || !stage.running) continue;
            // Set before the line is renewed, so that a new line is made for the right block size.
            stage.output->SetDelayLineBufferSize(Track().GetMaxProcessingBlockSize());
            // There is nothing to exchange if no line comes back.
            if (auto line = stage.output->RenewDelayLine(stage.outputOwner)) mDelayLines.push_back(std::move(line));
            if (std::find(inOutputsBefore.begin(), inOutputsBefore.end(), stage.output) == inOutputsBefore.end())
                mNewOutputs.push_back(stage.output);
        }
    }

    ComponentList mRemoved, mAdded;
    const AudioComponent::Ptr mAnchor;
    const bool mInsertBefore;
    std::vector<std::unique_ptr<AudioTrackOutput::DelayLineExchange>> mDelayLines;
    std::vector<AudioTrackOutput*> mNewOutputs;
    std::vector<RunningComponent<>> mJoined;  // of the added ones, those that this graph runs
    const boost::intrusive_ptr<RealtimeMultiMessage> mWidenMore{new RealtimeMultiMessage};
};

// Changes the mode on both sides and, if the meter is in the chain, moves it to where the new mode
// wants it. A mode that is already set ends at the post unless forced. Forcing it also places the
// meter again after mMeterIsLast has changed.
class AudioRenderTrack::SetInputMonitoringModeMessage : public MessageBase {
public:
    SetInputMonitoringModeMessage(Ptr inTrack, InputMonitoringMode inMode, bool inForce)
        : MessageBase(std::move(inTrack)), mMode(inMode), mForce(inForce) {}

    Result ExecuteOnPost() override {
        const auto lock = LockControlSide();
        if (!mForce && mMode == Track().mMonitoringMode) return kFinished;
        Track().mMonitoringMode = mMode;
        if (Contains(Track().mComponents, Track().mMeter)) MoveMeter();
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        Track().mMonitoringModeRender = mMode;
        InstallChain();
        return kFinished;
    }

private:
    // While input is monitored the meter measures it before anything else happens to it.
    void MoveMeter() {
        ComponentList components = Track().mComponents;
        const AudioComponent::Ptr meter = Track().mMeter;
        components.remove(meter);
        auto place = components.begin();
        if (mMode.GetType() == InputMonitoringMode::kType_None) {
            place = components.end();
            // In meter, fader, output the meter is taken out and put back before the last
            // component, which gives fader, meter, output. With mMeterIsLast it goes behind the
            // output. An empty list has no last component to step back over.
            if (!Track().mMeterIsLast && !components.empty()) --place;
        }
        components.insert(place, meter);
        PostComponents(std::move(components));
    }

    const InputMonitoringMode mMode;
    const bool mForce;
};

// Serves input and output ports alike. The port is a member of the track, so the reference holds
// as long as the base keeps the track. An ID equal to the control copy ends at the post.
class AudioRenderTrack::SetPortMessage : public MessageBase {
public:
    SetPortMessage(Ptr inTrack, Port& ioPort, std::uint32_t inID)
        : MessageBase(std::move(inTrack)), mPort(ioPort), mID(inID) {}
    Result ExecuteOnPost() override { return std::exchange(mPort.control, mID) == mID ? kFinished : kGoOn; }
    Result ExecuteOnRealtimeThread() override {
        mPort.render = mID;
        return kFinished;
    }

private:
    Port& mPort;
    const std::uint32_t mID;
};

/// Delays each output by as much as the slowest way from the track takes longer than its own, so that all arrive in
/// step. An output that another renderer runs is timed there.
class AudioRenderTrack::SetOutputDelayMessage : public MessageBase {
public:
    explicit SetOutputDelayMessage(Ptr inTrack) : MessageBase(std::move(inTrack)) {}

    Result ExecuteOnPost() override {
        constexpr LatencyFunction kLatency = &AudioRenderTrack::CalculateProcessDelay;
        AudioRenderTrack& track = Track();
        const auto lock = LockControlSide();
        LatencyMap totals;
        mProcessDelay = track.CalculateProcessDelay();
        mOutputDelay = track.CalculateOutputDelay(kLatency, totals);
        // With the fader ahead of the effects, a pre-fader output skips the whole process delay
        // and has to wait for it in its line.
        const std::int64_t preFaderLead = IsFaderBeforeEffects() ? mProcessDelay : 0;
        for (const Stage& stage : track.mChain.GetLatest()->stages) {
            if (!stage.output || stage.component->GetPlacement().IsBusyElsewhere(track.mContext.get())) continue;
            const AudioRenderTrack* destination = stage.output->GetDestTrack_Control();
            std::int64_t delay = mOutputDelay;
            // If the slowest way takes 1000 samples and this destination 300, the output waits
            // 700, and the slowest one 0. A pre-fader output with a lead of 200 would wait 900.
            // Without a destination, or with the track itself as one, the full delay stays.
            if (destination && destination != &track) delay -= destination->CalculateTotal(kLatency, totals);
            if (stage.output->GetOutputPrePost()) delay += preFaderLead;
            stage.output->SetDelay(delay);
            stage.output->SetDelayCapacity(delay);
            if (!stage.component->IsBusy()) continue;  // the line comes when it starts
            if (auto line = stage.output->RenewDelayLine(stage.outputOwner)) mDelayLines.push_back(std::move(line));
        }
        if (!mDelayLines.empty()) track.mNeedsInitialDelayFilled = true;
        // Compared before the members are overwritten. The track's own delays can be the same
        // while a destination has become faster or slower, so renewed lines are reason enough to
        // go on.
        const bool isUnchanged = mProcessDelay == track.mProcessDelay && mOutputDelay == track.mOutputDelay;
        if (isUnchanged && mDelayLines.empty()) return kFinished;
        track.mProcessDelay = mProcessDelay;
        track.mOutputDelay = mOutputDelay;
        return kGoOn;
    }

    Result ExecuteOnRealtimeThread() override {
        // Lines and delay values change in the same step, so the render side does not see one
        // without the other.
        for (const auto& line : mDelayLines) line->Run();
        Track().mProcessDelayRender = mProcessDelay;
        Track().mOutputDelayRender = mOutputDelay;
        return kFinished;
    }

private:
    // A pre-fader output then leaves before the effects have taken their time.
    bool IsFaderBeforeEffects() const {
        // The first fader or effect group in the chain decides; a chain with neither counts as
        // false. It reads the control list, for which ExecuteOnPost holds the lock.
        for (const AudioComponent::Ptr& component : Track().mComponents) {
            if (dynamic_cast<const AudioFaderComponent*>(component.get())) return true;
            if (dynamic_cast<const AudioComponentGroup*>(component.get())) return false;
        }
        return false;
    }

    std::int64_t mProcessDelay = 0, mOutputDelay = 0;
    std::vector<std::unique_ptr<AudioTrackOutput::DelayLineExchange>> mDelayLines;
};

// Sets the freeze on the control side and prepares the components for it, then switches the render
// side. Components that another graph runs are left out of the preparation.
class AudioRenderTrack::SetTrackFreezeMessage : public MessageBase {
public:
    SetTrackFreezeMessage(Ptr inTrack, Freeze inFreeze) : MessageBase(std::move(inTrack)), mFreeze(inFreeze) {}

    Result ExecuteOnPost() override {
        {
            const auto lock = LockControlSide();
            Track().mFreeze = mFreeze;
        }
        for (const AudioComponent::Ptr& component : Track().GetComponents())
            if (!component->GetPlacement().IsBusyElsewhere(Track().mContext.get())) Track().PrepareFreeze(*component);
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        Track().SetTrackFreeze(mFreeze);
        return kFinished;
    }

private:
    const Freeze mFreeze;
};

// ---- Factories

AudioRenderTrack::MessagePtr AudioRenderTrack::CreateChangeAudioComponentsMessage(const ComponentList& inRemoved,
                                                                                  const ComponentList& inAdded,
                                                                                  AudioComponent::Ptr inAnchor,
                                                                                  bool inInsertBefore) {
    // The message takes a counted pointer from this, so the track must itself be held by such
    // pointers. The other factories rely on the same.
    return new ChangeAudioComponentsMessage(this, inRemoved, inAdded, std::move(inAnchor), inInsertBefore);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateAddComponentMessage(AudioComponent::Ptr inComponent,
                                                                         AudioComponent::Ptr inAnchor,
                                                                         bool inInsertBefore) {
    return CreateChangeAudioComponentsMessage({}, {std::move(inComponent)}, std::move(inAnchor), inInsertBefore);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateRemoveComponentMessage(AudioComponent::Ptr inComponent) {
    // With nothing to add, the anchor and the side do not matter.
    return CreateChangeAudioComponentsMessage({std::move(inComponent)}, {}, nullptr, false);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetMeterComponentMessage(MeterPtr inMeter) {
    // Exchanges the control pointer under the lock and the render pointer on its own side. After
    // the swaps the functions hold the old meter, so it is let go with the message and not in the
    // middle of rendering. The chain is not touched: the meter has to be put there by a component
    // change.
    const boost::intrusive_ptr<RealtimeMultiMessage> message(new RealtimeMultiMessage(2));
    // Both take the old one along.
    message->AddMessage(new ControlMessage([self = Ptr(this), meter = inMeter]() mutable {
        const std::lock_guard lock(self->mControlLock);
        self->mMeter.swap(meter);
    }));
    message->AddMessage(
        new DeferredFunctionMessage([self = Ptr(this), meter = inMeter]() mutable { self->mMeterRender.swap(meter); }));
    return message;
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetMeterIsLastComponentMessage(bool inIsLast) {
    // Sets the flag alone. The meter moves the next time MoveMeter runs, which for an unchanged
    // mode takes a forced monitoring message.
    return new ControlMessage([self = Ptr(this), inIsLast] {
        const std::lock_guard lock(self->mControlLock);
        self->mMeterIsLast = inIsLast;
    });
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetInputMonitoringModeMessage(InputMonitoringMode inMode,
                                                                                   bool inForce) {
    return new SetInputMonitoringModeMessage(this, inMode, inForce);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateArmForRecordMessage(bool inArmed) {
    // There is no control copy of this flag or the recording flag here, hence no check for an
    // unchanged value.
    return new DeferredFunctionMessage([self = Ptr(this), inArmed] { self->mArmedForRecord = inArmed; });
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetRecordMessage(bool inRecording) {
    return new DeferredFunctionMessage([self = Ptr(this), inRecording] { self->mRecording = inRecording; });
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetInputPortMessage(std::uint32_t inPort) {
    return new SetPortMessage(this, mInputPort, inPort);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetOutputPortMessage(std::uint32_t inPort) {
    return new SetPortMessage(this, mOutputPort, inPort);
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetTrackFreezeMessage(bool inFreeze, bool inKeepFader) {
    return new SetTrackFreezeMessage(this, {inFreeze, inKeepFader});
}
AudioRenderTrack::MessagePtr AudioRenderTrack::CreateSetOutputDelayMessage() {
    return new SetOutputDelayMessage(this);
}

}  // namespace vtb
