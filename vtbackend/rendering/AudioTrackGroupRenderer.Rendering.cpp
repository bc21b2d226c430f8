/*
 * Renders audio in blocks for a group of tracks and mixes it into device ports or a caller's
 * buffer. PrepAudioData sets up the run, the ports and the tracks, and GetAudioData gives nothing
 * until it has done so with valid sizes. GetAudioData then cuts each request into pieces of the
 * run's block size; for each piece the tracks are processed in render list order, faded, added to
 * their port and, if a buffer was given, copied out of one port. Start and stop fades arrive as
 * messages that write the fade fields, which each heard block then moves forward.
 */
#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/rendering/AudioTrackGroupRenderer.RenderList.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

constexpr std::uint32_t kLastDevicePort = 9999;  // higher ids are none

std::atomic<std::int32_t> sScrubbingFadeLength{128};  // samples, of all groups

constinit CachedDebugFlag sEnableAudioRender{"vtb.EnableAudioRender", true};

/// Gains from 0 up to almost 1 at the start of a block, and the other way round at its end.
void ApplyScrubbingFades(float** ioChannels, std::uint64_t inChannelCount, std::int64_t inCount, bool inFadeIn,
                         bool inFadeOut) {
    // A zero length leaves both loops without a step, so the division in gain never happens. With
    // a length of 4 the start gets 0, 0.25, 0.5, 0.75 and the end 0.75, 0.5, 0.25, 0. In a block
    // shorter than two fades they overlap and their gains multiply.
    const std::int64_t length = std::min<std::int64_t>(inCount, sScrubbingFadeLength);
    const auto gain = [=](std::int64_t inStep) { return static_cast<float>(inStep) / static_cast<float>(length); };
    for (std::uint64_t c = 0; c < inChannelCount; ++c) {
        for (std::int64_t i = 0; inFadeIn && i < length; ++i) ioChannels[c][i] *= gain(i);
        for (std::int64_t i = 0; inFadeOut && i < length; ++i)
            ioChannels[c][inCount - length + i] *= gain(length - 1 - i);
    }
}

}  // namespace

// One piece of a GetAudioData call, never longer than the block size of the run.
struct AudioTrackGroupRenderer::Block {
    std::int64_t position, count;
    AudioBuffer* output;        // null: the device
    std::int64_t outputOffset;  // of this block in the output
    // Used only with an output buffer. kAnyPort, or an id that has no port, selects the last port
    // of the map.
    std::int32_t outputPort;
    bool reverse, fadeIn, fadeOut;
};

/// How a fade goes through one block: evenly over the first samples, then it stays.
struct AudioTrackGroupRenderer::Ramp {
    // The gain is start at the first sample and end after length samples. A length of 0 means that
    // end holds for the whole block.
    float start, end;
    std::int64_t length;
};

void AudioTrackGroupRenderer::SetScrubbingFadeLength(int inSamples) {
    // Holds for the next block that fades, in every group. Zero turns these fades off.
    sScrubbingFadeLength = inSamples;
}

// ---- One run

void AudioTrackGroupRenderer::PrepAudioData(std::int64_t inPosition, const zedevirav::PlayOrder& inOrder,
                                            std::int64_t inBlockSize, std::int64_t inDeviceBufferLength,
                                            bool inSilenceArmedTracks, bool inRenderAutomation,
                                            bool inOnlyWhenReading) {
    // GetAudioData returns at once from here until the ports and tracks are ready. If one of the
    // two sizes is not positive, it stays that way.
    mStarted = false;
    mContext->GetAutomationPass()->Start(mContext->GetID() == kRenderingContext_Offline);
    mRenderPosition = inPosition;
    mSilenceArmedTracks = inSilenceArmedTracks;
    // Starts from a copy of the current run, so that what is not set below, such as the punch
    // times, carries over.
    RenderRun run = *mContext->GetRun();
    run.SetOrder(inOrder);
    run.blockSize = inBlockSize;
    run.rendersAutomation = inRenderAutomation;
    run.onlyWhenReading = inOnlyWhenReading;
    // The request counts for one run only: taking it also clears it.
    run.monitorsInputOnly = std::exchange(mMonitorsNextRun, false);
    mContext->SetRun(run);

    if (inBlockSize > 0 && inDeviceBufferLength > 0) {
        // Rounds the device buffer up to whole blocks, then adds one block more. A device buffer
        // of 1000 with blocks of 256 gives 1255 / 256 = 4 blocks, so 1024, and a port buffer of
        // 1280.
        const std::int64_t rounded = (inDeviceBufferLength - 1 + inBlockSize) / inBlockSize * inBlockSize;
        mPortBufferSize = rounded + inBlockSize;
        const boost::intrusive_ptr<RenderList> list(new RenderList);
        // Only the tracks are taken over from the latest list. The ports are made anew, because
        // their buffers depend on the size just worked out.
        list->tracks = mRenderList.GetLatest()->tracks;
        CreateIOPorts(*list);
        mRenderList.Install(list);
        PrepareTracks();
        // Has to come before WarmUp, whose call of GetAudioData would otherwise do nothing.
        mStarted = true;
        if (mContext->GetID() == kRenderingContext_Playback && CalculateOverallDelayCapacity() == 0) WarmUp();
    }
    // A run begins at full gain with no fade. This overwrites whatever a fade message has set
    // before, so a start fade has to be executed after it.
    mFadeStartGain = mFadeGain = mFadeTargetGain = 1.0f;
    mFadeSamplesLeft = mFadeLength = 0;
    mFadeRunning = false;
}

void AudioTrackGroupRenderer::PrepareTracks() {
    // Goes through all tracks of the group, also the idle ones that the render list leaves out.
    // mRenderPosition must be right before the call.
    for (const TrackPtr& track : mTracks) track->PrepAudioData(mRenderPosition);
}

// The first block of a run costs more than the others, which a device would hear.
void AudioTrackGroupRenderer::WarmUp() {
    const SuppressOutput suppressed(*this);
    const std::int64_t position = mRenderPosition;
    // With output suppressed, this renders one block without taking input, filling ports or
    // advancing them, and automation is told that the block is not heard.
    GetAudioData(position, mContext->GetRun()->blockSize, nullptr, 0, false, false, false);
    // RenderBlock has moved the position to the end of the block. It must be back before
    // PrepareTracks reads it, or the run would start one block late.
    mRenderPosition = position;
    for (const TrackPtr& track : mTracks) track->Reset();
    PrepareTracks();
}

bool AudioTrackGroupRenderer::ResetAudioData() {
    // Comes first, so that a later GetAudioData returns before it touches tracks that have been
    // reset. The ports stay in the render list until the next run makes new ones.
    mStarted = false;
    for (const TrackPtr& track : mTracks) track->Reset();
    return true;
}

// ---- Device ports, control side

boost::shared_array<int> AudioTrackGroupRenderer::GetInputChannelMap(std::uint32_t inPortID) const {
    // Several inputs can share a port id when their channel layouts differ. The first of them
    // answers; an unknown id gives null.
    const InputPorts& ports = mRenderList.GetLatest()->inputPorts;
    const auto port =
        std::find_if(ports.begin(), ports.end(), [=](const auto& inPort) { return inPort->GetPortID() == inPortID; });
    return port == ports.end() ? nullptr : (*port)->GetChannelMap();
}

boost::shared_array<int> AudioTrackGroupRenderer::GetOutputChannelMap(std::uint32_t inPortID) const {
    const PortMap& ports = mRenderList.GetLatest()->outputPorts;
    const auto port = ports.find(inPortID);
    return port == ports.end() ? nullptr : port->second->GetChannelMap();
}

// An output port that several tracks share is heard with the most channels among them, and mixed down with the fewest.
// An input is read once for each order of channels that a track wants it in.
void AudioTrackGroupRenderer::CreateIOPorts(RenderList& ioList) const {
    // Ports already in the list are kept where they fit, so a list that takes over the ports of
    // the one before it only gains what is new.
    const bool isOffline = mContext->GetID() == kRenderingContext_Offline;
    for (const TrackPtr& entry : ioList.tracks) {
        const AudioRenderTrack& track = *entry;
        if (const std::uint32_t id = track.GetOutputPortID(); id <= kLastDevicePort) {
            const AudioFormat& format = track.GetOutputFormat();
            const auto port = ioList.outputPorts.find(id);
            // If a port has 2 channels and a track with 6 comes along, a device run replaces the
            // port with one of 6, while an offline run keeps the 2. In the opposite order the
            // device run keeps 6 and the offline run goes down to 2.
            const auto fits = [&](std::size_t inPortChannels) {
                return isOffline ? inPortChannels <= format.GetChannelCount()
                                 : inPortChannels >= format.GetChannelCount();
            };
            if (port == ioList.outputPorts.end() || !fits(port->second->GetLayout().size()))
                ioList.outputPorts[id] = new AudioIOPortInfo(id, format.GetChannelCount(), mPortBufferSize,
                                                             AudioIOPortInfo::kPortType_Output, isOffline, format);
        }
        const std::uint32_t inputID = track.GetInputPortID();
        const AudioFormat& format = track.GetTrackFormat();
        // Both the id and the layout must match. The same device port in another layout gets an
        // entry of its own.
        const bool isThere = std::any_of(ioList.inputPorts.begin(), ioList.inputPorts.end(), [&](const auto& inPort) {
            return inPort->GetPortID() == inputID && inPort->GetLayout() == format.GetChannelLayout();
        });
        if (inputID <= kLastDevicePort && !isThere)
            ioList.inputPorts.emplace_back(new AudioIOPortInfo(inputID, format.GetChannelCount(), mPortBufferSize,
                                                               AudioIOPortInfo::kPortType_Input, isOffline, format));
    }
}

// ---- Render side: one block

void AudioTrackGroupRenderer::GetAudioData(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer,
                                           std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn,
                                           bool inDeviceFadeOut) {
    if (!mStarted) return;
    const bool isHeard = !mOutputSuppressed && !mContext->Render_GetRun().monitorsInputOnly;
    // Automation moves once over the whole request, before it is cut into pieces.
    mContext->GetAutomationPass()->MoveTo({inPosition, inCount, inReverse}, isHeard);
    // Tells after the call whether any track reached a port: AddBuffer2Device sets it again.
    mIOInfoDirty = false;
    // The debug flag can turn rendering off only where blocking access is allowed; otherwise it is
    // not even read.
    const bool isEnabled = !mBlockingAccessAllowed || sEnableAudioRender.GetValue();
    for (std::int64_t done = 0; done < inCount;) {
        // Needs a block size above zero to get forward, which PrepAudioData checks. For 1000
        // samples in blocks of 400, pieces start at 0, 400 and 800 going forwards, and at 600, 200
        // and 0 in reverse, the last one 200 long. The offset in the output is 0, 400, 800 either
        // way.
        const std::int64_t count = std::min(inCount - done, mContext->Render_GetRun().blockSize);
        ResetOutputBuffers();
        if (isEnabled) {
            // Backwards, the last samples are heard first.
            Block block = {inPosition + (inReverse ? inCount - done - count : done),
                           count,
                           outBuffer,
                           done,
                           inOutputPort,
                           inReverse,
                           inDeviceFadeIn && done == 0,
                           inDeviceFadeOut && done + count == inCount};
            RenderBlock(block);
        } else {
            // Without rendering, each port is still handed the right number of samples, with null
            // for the data.
            MakeSureOutputValid(count);
        }
        done += count;
        // Ports move on only for the device. A caller's buffer has its own offset, and a
        // suppressed block has put nothing into them.
        if (!outBuffer && !mOutputSuppressed && !mRenderList.Get()->outputPorts.empty())
            AudioIOPortInfo::AdvanceAllOutputs(count);
    }
}

void AudioTrackGroupRenderer::RenderBlock(Block& ioBlock) {
    // Input is taken before the tracks run, so that they find this block's samples. Blocks for a
    // buffer and suppressed blocks leave it alone.
    if (ReadsInput() && !ioBlock.output && !mOutputSuppressed) {
        TakeInput();
        ReadInput(ioBlock.count, Monitoring::kOn);
    }
    mRenderPosition = ioBlock.position;
    // Must come before ProcessAudioData, which passes over each track that still counts as
    // processed.
    for (const TrackPtr& track : GetRenderTracks()) track->ResetProcessState();
    ProcessAudioData(ioBlock);
    mRenderPosition = ioBlock.position + ioBlock.count;
    if (ioBlock.output) CopyToOutput(ioBlock);
}

void AudioTrackGroupRenderer::ProcessAudioData(Block& ioBlock) {
    // One ramp serves all tracks of the block, so the fade state may move on only after the loop.
    // A suppressed block gets a gain of 1 and leaves the fade where it was.
    const Ramp ramp = mOutputSuppressed ? Ramp{1.0f, 1.0f, 0} : GetNextRamp(ioBlock.count);
    for (const TrackPtr& track : GetRenderTracks()) {
        if (track->IsProcessed() != 0) continue;
        AudioBufferCache* line = nullptr;
        if (!track->GetAudioData(ioBlock.position, &line, ioBlock.count, ioBlock.reverse, mLeadIn)) continue;
        float** channels = line->GetDelayedOutput(ioBlock.count);
        if (!channels) continue;
        const auto channelCount = static_cast<std::int32_t>(line->GetChannelCount());
        if (ramp.length > 0) dsp::ApplyGainWithRamping(channels, channelCount, ramp.length, ramp.start, ramp.end);
        // The samples after the ramp hold its end gain. At exactly 1 there is nothing to multiply.
        if (ramp.length < ioBlock.count && ramp.end != 1.0f)
            dsp::ApplyGain(channels, channelCount, ramp.length, ioBlock.count - ramp.length, ramp.end);
        AddBuffer2Device(ioBlock, channels, line->GetChannelCount(), track->GetOutputPortID_Render());
    }
    if (mOutputSuppressed) return;  // a fade is for what is heard
    mFadeSamplesLeft -= ramp.length;
    mFadeGain = ramp.end;
    // Also ends a fade that had no samples to begin with.
    if (mFadeSamplesLeft == 0) mFadeRunning = false;
}

AudioTrackGroupRenderer::Ramp AudioTrackGroupRenderer::GetNextRamp(std::int64_t inCount) const {
    // Covers a fade of length 0 too, which would otherwise divide by zero below.
    if (!mFadeRunning || mFadeSamplesLeft == 0) return {mFadeTargetGain, mFadeTargetGain, 0};
    const std::int64_t length = std::min(inCount, mFadeSamplesLeft);
    // The gain is worked out from the whole fade and not added up block by block, so rounding does
    // not pile up. From 0 to 1 over 1000 samples in blocks of 400, the end gains are 0.4, 0.8 and,
    // after the last 200 samples, 1.
    const auto done = static_cast<float>(mFadeLength - mFadeSamplesLeft + length) / static_cast<float>(mFadeLength);
    return {mFadeGain, done * (mFadeTargetGain - mFadeStartGain) + mFadeStartGain, length};
}

void AudioTrackGroupRenderer::AddBuffer2Device(Block& ioBlock, float** ioChannels, std::uint64_t inChannelCount,
                                               std::uint32_t inPortID) {
    const PortMap& ports = mRenderList.Get()->outputPorts;
    const auto port = ports.find(inPortID);
    if (mOutputSuppressed || port == ports.end()) return;
    // Changes the track's channels in place, before they are mixed with those of other tracks on
    // the port.
    ApplyScrubbingFades(ioChannels, inChannelCount, ioBlock.count, ioBlock.fadeIn, ioBlock.fadeOut);
    port->second->AddDataRaw(ioChannels, inChannelCount, ioBlock.count);
    mIOInfoDirty = true;
}

void AudioTrackGroupRenderer::CopyToOutput(const Block& inBlock) const {
    const PortMap& ports = mRenderList.Get()->outputPorts;
    float** output = inBlock.output->GetBufferPtr();
    if (!output || ports.empty()) return;
    auto port =
        inBlock.outputPort == kAnyPort ? ports.end() : ports.find(static_cast<std::uint32_t>(inBlock.outputPort));
    // Stepping back from the end gives the last port. This needs the check for an empty map above.
    if (port == ports.end()) --port;
    // Keeps the copy inside the buffer: with a size of 1000, an offset of 800 and a block of 400,
    // only 200 samples are written. An offset beyond the end gives none.
    const std::int64_t room = inBlock.output->GetBufferSize() - inBlock.outputOffset;
    const auto count = static_cast<std::size_t>(std::clamp<std::int64_t>(room, 0, inBlock.count));
    // A port that is not dirty got nothing in this block and may still hold older samples, so the
    // output gets zeros instead.
    float** source = port->second->IsDirty() ? port->second->GetDataPointer(0) : nullptr;
    // Output channels beyond those of the port keep what they had.
    const std::uint64_t channels = std::min(port->second->GetChannels(), inBlock.output->GetChannelCount());
    for (std::uint64_t c = 0; c < channels; ++c) {
        if (source)
            vuridevideraz::utility::Copy(count, source[c], output[c] + inBlock.outputOffset);
        else
            vuridevideraz::utility::Zero(count, output[c] + inBlock.outputOffset);
    }
}

void AudioTrackGroupRenderer::ResetOutputBuffers() {
    for (const auto& [id, port] : mRenderList.Get()->outputPorts) port->SetDirty(false);
}

void AudioTrackGroupRenderer::MakeSureOutputValid(std::int64_t inCount) {
    for (const auto& [id, port] : mRenderList.Get()->outputPorts)
        if (!port->IsDirty()) port->AddData(nullptr, inCount);
}

// ---- Start and stop fades

boost::intrusive_ptr<AudioTrackGroupRenderer::FadeMessage> AudioTrackGroupRenderer::CreateFadeMessage(
    std::int64_t inLength, float inStartGain, float inEndGain, bool inWaitForTheEnd) {
    return new FadeMessage(this, inLength, inStartGain, inEndGain, inWaitForTheEnd);
}

AudioTrackGroupRenderer::FadeMessage::FadeMessage(Ptr inGroup, std::int64_t inLength, float inStartGain,
                                                  float inEndGain, bool inWaitForTheEnd)
    : mGroup(std::move(inGroup)),
      mLength(inLength),
      mStartGain(inStartGain),
      mEndGain(inEndGain),
      mWaitForTheEnd(inWaitForTheEnd) {}

AudioTrackGroupRenderer::FadeMessage::~FadeMessage() {
    // A message that is dropped before it ran must not leave the count of waiting fades too high.
    LeaveWaitingFades();
}

void AudioTrackGroupRenderer::FadeMessage::LeaveWaitingFades() {
    // The exchange lets only one caller take the message off the count, be it the realtime step or
    // the destructor.
    if (std::exchange(mIsPosted, false)) --mGroup->mWaitingFades;
}

zedevirav::RealtimeMessage::Result AudioTrackGroupRenderer::FadeMessage::ExecuteOnPost() {
    // Counted from the moment it is posted, so that the fade shows as waiting before the render
    // side has seen it.
    mIsPosted = true;
    ++mGroup->mWaitingFades;
    return kGoOn;
}

zedevirav::RealtimeMessage::Result AudioTrackGroupRenderer::FadeMessage::ExecuteOnRealtimeThread() {
    // Only the first call starts the fade. Later ones leave the running fade alone instead of
    // throwing it back to its start.
    if (!mIsStartPending.exchange(false)) return kGoOn;
    const float distance = std::min(std::fabs(mEndGain - mStartGain), 1.0f);
    mGroup->mFadeStartGain = mGroup->mFadeGain = mStartGain;
    mGroup->mFadeTargetGain = mEndGain;
    mGroup->mFadeLength = mLength;
    mGroup->mFadeSamplesLeft = static_cast<std::int64_t>(static_cast<float>(mLength) * distance);
    mGroup->mFadeRunning = true;
    // Comes after mFadeRunning is set, so there is no moment when the fade is neither waiting nor
    // running.
    LeaveWaitingFades();
    return kGoOn;
}

zedevirav::RealtimeMessage::Result AudioTrackGroupRenderer::FadeMessage::ExecuteOnControlThread() {
    // The message stays in the queue until the fade is over if someone waits for the end;
    // otherwise it is done here.
    return mWaitForTheEnd && mGroup->HasActiveStartStopFade() ? kGoOn : kFinished;
}

}  // namespace vtb
