#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/MixingEngine/tracks/AudioContentWriter.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/AudioTrackGroupRenderer.RenderList.h"

#include <algorithm>

namespace vtb {

namespace {

constinit vidavad::debug::TraceSite sTrace("SetExtraDelayHelper::UpdateExtraDelay", 6);

/// Brings one content track up to the latency of the slowest track, in two steps of the message that aligns them all.
class SetExtraDelayHelper {
public:
    SetExtraDelayHelper(AudioRenderContentTrack::Ptr inTrack, std::int64_t inOverallMaximumDelay)
        : mTrack(std::move(inTrack)), mMaximumDelay(inOverallMaximumDelay) {}

    /// Control side. False when the track stays as it is.
    bool UpdateExtraDelay() {
        if (sTrace.Enabled()) sTrace.Write("entry");
        const std::int64_t extraDelay = mMaximumDelay - mTrack->CalculateTotalDelay();
        if (extraDelay < 0 || extraDelay == mTrack->GetExtraDelay()) return false;
        if (sTrace.Enabled()) sTrace.Write("allocating new delay line");
        mMessage = mTrack->CreateSetExtraDelayMessage(extraDelay);
        mMessage->ExecuteOnPost();
        mTrack->SetNeedsInitialDelayFilled(true);
        return true;
    }
    /// Render side.
    void Apply() const { mMessage->ExecuteOnRealtimeThread(); }

private:
    AudioRenderContentTrack::Ptr mTrack;
    std::int64_t mMaximumDelay;
    AudioRenderTrack::MessagePtr mMessage;
};

}  // namespace

// ---- Tracks
//
// Latency is the time that effects take, delay what lines add so that all sounds arrive together. Functions call both a
// delay. This is the way of what a track plays, which is read as much earlier:
//
//    clip -> its effects -> line -> track's effects -> line of an output -> other tracks -> device
//           |-- initial --|- extra -|--- process ---|---------------- output -----------------|
//                                   |------------------------ total --------------------------|
//                         |----------------------------- overall -----------------------------|
//
// Initial    the latency of an effect, a group of them or a clip
// Process    the latency of the track's own effects
// Output     the latency of the slowest way behind them; a line in each output makes the quicker ones as slow
// Total      the sum of both
// Overall    the total of the slowest track, which clips know as the track's initial delay
// Extra      what the track is quicker than the slowest one

std::int64_t AudioTrackGroupRenderer::CalculateOverallDelay() const {
    std::int64_t delay = 0;
    for (const TrackPtr& track : mTracks) delay = std::max(delay, track->CalculateTotalDelay());
    return delay;
}

std::int64_t AudioTrackGroupRenderer::CalculateOverallDelayCapacity() const {
    std::int64_t capacity = 0;
    for (const TrackPtr& track : mTracks) capacity = std::max(capacity, track->CalculateTotalDelayCapacity());
    return capacity;
}

/// Delays the outputs of every track, and reads the content of those that are quicker than the slowest earlier.
class AudioTrackGroupRenderer::LatencyCompensationMessage : public zedevirav::RealtimeMultiMessage {
public:
    explicit LatencyCompensationMessage(Ptr inGroup) : mGroup(std::move(inGroup)) {}

    Result ExecuteOnPost() override {
        for (const TrackPtr& track : mGroup->mTracks) AddMessage(track->CreateSetOutputDelayMessage());
        const bool areOutputsDone = RealtimeMultiMessage::ExecuteOnPost() == kFinished;
        const std::int64_t delay = mGroup->CalculateOverallDelay();
        const bool isUnchanged = mGroup->mOverallDelay.exchange(delay) == delay;
        for (const TrackPtr& track : mGroup->mTracks) {
            if (const auto content = boost::dynamic_pointer_cast<AudioRenderContentTrack>(track)) {
                if (mGroup->mStarted) content->UpdateTrackInitialDelayForClips(delay);  // who reads ahead goes by it
                SetExtraDelayHelper helper(content, delay);
                if (helper.UpdateExtraDelay()) mExtraDelays.push_back(helper);
            }
            if (track->GetNeedsInitialDelayFilled()) mGroup->mNeedsInitialDelayFilled = true;
        }
        return areOutputsDone && isUnchanged && mExtraDelays.empty() ? kFinished : kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        RealtimeMultiMessage::ExecuteOnRealtimeThread();
        for (const SetExtraDelayHelper& helper : mExtraDelays) helper.Apply();
        return kFinished;
    }

private:
    const Ptr mGroup;
    std::vector<SetExtraDelayHelper> mExtraDelays;
};

AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateLatencyCompensationMessage() {
    return new LatencyCompensationMessage(this);
}

std::int64_t AudioTrackGroupRenderer::GetLeadIn(std::int64_t inPosition) const {
    if (!mStarted || mContext->GetRun()->monitorsInputOnly) return 0;
    std::int64_t clipLatency = 0;
    for (const TrackPtr& track : mTracks)
        if (const auto* content = dynamic_cast<const AudioRenderContentTrack*>(track.get()))
            clipLatency = std::max(clipLatency, content->GetClipLatencyAt(inPosition));
    return CalculateOverallDelayCapacity() + clipLatency;
}

std::int64_t AudioTrackGroupRenderer::RenderLeadIn(std::int64_t inPosition, std::int64_t inCount) {
    const SuppressOutput suppressed(*this);
    const TimelineBlock block = mContext->Render_GetRun().GetBlockBefore(inPosition, inCount);
    mLeadIn = block.leadIn;
    GetAudioData(block.position, block.count, nullptr, 0, block.isReverse, false, false);
    mLeadIn = 0;
    mRenderPosition = inPosition;
    return block.count;
}

void AudioTrackGroupRenderer::FillInitialDelay() {
    if (!mStarted) return;
    const std::int64_t start = mRenderPosition;
    for (std::int64_t left = GetLeadIn(start); left > 0;) left -= RenderLeadIn(start, left);
    for (const TrackPtr& track : mTracks) track->SetNeedsInitialDelayFilled(false);
    mNeedsInitialDelayFilled = false;
}

// ---- Recording

bool AudioTrackGroupRenderer::ReadsInput() const {
    return mStarted && !mRenderList.Get()->inputPorts.empty() && (mRecordMonitor || mPumpInput);
}

void AudioTrackGroupRenderer::TakeInput() {
    for (std::int64_t kept = ReadsInput() ? AudioIOPortInfo::GetKeptInput() : 0; kept > 0;) {
        const std::int64_t count = std::min(kept, mContext->Render_GetRun().blockSize);
        ReadInput(count, Monitoring::kOff);
        kept -= count;
    }
}

bool AudioTrackGroupRenderer::Reads(const AudioRenderTrack& inTrack, const AudioIOPortInfo& inPort) {
    return inTrack.GetInputPortID_Render() == inPort.GetPortID() &&
           inTrack.GetTrackFormat().GetChannelLayout() == inPort.GetLayout();
}

void AudioTrackGroupRenderer::ReadInput(std::int64_t inCount, Monitoring inMonitoring) {
    const std::int64_t time = AudioIOPortInfo::GetInputTime();
    for (const auto& port : mRenderList.Get()->inputPorts) {
        port->Prepare(inCount);
        float** const data = port->GetDataPointer(0);
        for (const TrackPtr& track : GetRenderTracks()) {
            if (!data || !Reads(*track, *port)) continue;
            if (inMonitoring == Monitoring::kOn) track->AddToAudioInput(data, inCount);
            if (AudioContentWriter* const writer = track->GetContentWriter())
                writer->WriteAudioData(data, time, inCount);
        }
    }
    AudioIOPortInfo::AdvanceAllInputs(inCount);
}

}  // namespace vtb
