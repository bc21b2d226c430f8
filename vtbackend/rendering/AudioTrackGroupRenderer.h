#pragma once

#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/components/AudioLatencyChangedMixin.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

#include <boost/signals2/connection.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/shared_array.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace vtb {

class AudioIOPortInfo;
class AudioRenderContentTrack;

/// All render tracks of one sequence renderer, rendered as one.
///
/// The control side changes the track list by messages. Each builds a new render list, the tracks in the order of their
/// dependencies with the device ports that they use, and the render side exchanges it between two blocks. Destinations
/// are plain pointers between the tracks; the group clears them before a track goes.
///
/// Sources: lists and messages in AudioTrackGroupRenderer.cpp, blocks, fades and ports in .Rendering.cpp, what aligns
/// tracks, and the input, in .Latency.cpp.
class AudioTrackGroupRenderer : public vidavad::utility::RefCountedObject, public AudioLatencyChangedMixin {
public:
    using Ptr = boost::intrusive_ptr<AudioTrackGroupRenderer>;
    using TrackPtr = AudioRenderTrack::Ptr;
    using TrackVector = std::vector<TrackPtr>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    class FadeMessage;

    static constexpr std::int32_t kAnyPort = -1;  ///< the port with the highest id

    explicit AudioTrackGroupRenderer(boost::intrusive_ptr<RenderingContext> inContext);
    ~AudioTrackGroupRenderer() override;
    AudioTrackGroupRenderer(const AudioTrackGroupRenderer&) = delete;
    AudioTrackGroupRenderer& operator=(const AudioTrackGroupRenderer&) = delete;

    // One run, on the control side while the render side does not reach the group
    /// Begins a run of the context. What has been set for punching, monitoring and effects holds for it too.
    void PrepAudioData(std::int64_t inPosition, const zedevirav::PlayOrder& inOrder, std::int64_t inBlockSize,
                       std::int64_t inDeviceBufferLength, bool inSilenceArmedTracks, bool inRenderAutomation,
                       bool inOnlyWhenReading);
    bool ResetAudioData();
    /// Effects that take time need what comes before the first sample that is heard: so many samples must be rendered
    /// before a position.
    std::int64_t GetLeadIn(std::int64_t inPosition) const;
    /// Renders the first block of those, unheard, and returns its length. Render side.
    std::int64_t RenderLeadIn(std::int64_t inPosition, std::int64_t inCount);
    /// All of them, before the start.
    void FillInitialDelay();
    bool GetNeedsInitialDelayFilled() const { return mNeedsInitialDelayFilled; }
    void SetNeedsInitialDelayFilled(bool inNeeds) { mNeedsInitialDelayFilled = inNeeds; }

    // Messages
    /// Posting one with a track that is already there throws std::runtime_error; the tracks before it stay added.
    /// Without an update the tracks wait for the next new render list.
    MessagePtr CreateAddTrackMessage(TrackPtr inTrack, bool inUpdateRenderList);
    MessagePtr CreateAddTracksMessage(const TrackVector& inTracks, bool inUpdateRenderList);
    MessagePtr CreateRemoveTrackMessage(TrackPtr inTrack);
    MessagePtr CreateRemoveTracksMessage(const TrackVector& inTracks);
    /// After changes of routes and ports.
    MessagePtr CreateUpdateRenderListMessage();
    /// Ramps everything that is heard. The last gain stays until the next fade or run.
    boost::intrusive_ptr<FadeMessage> CreateFadeMessage(std::int64_t inLength, float inStartGain, float inEndGain,
                                                        bool inWaitForTheEnd);
    /// Times all tracks anew, so that they meet again. Takes in what the messages before it have changed.
    MessagePtr CreateLatencyCompensationMessage();

    // Control side
    std::size_t GetNumTracks() const { return mTracks.size(); }
    AudioRenderTrack* GetTrackByIndex(std::size_t inIndex) const;  ///< null when there is none, as the next
    AudioRenderTrack* GetTrackByID(std::uint32_t inID) const;
    /// Whether audio from one track reaches another, and over how many outputs at most.
    bool IsDownStream(const AudioRenderTrack* inFrom, const AudioRenderTrack* inTo, int& outDepth) const;
    std::int64_t GetInitialClipDelay() const;
    // Latency in samples, of the slowest track
    std::int64_t CalculateOverallDelay() const;
    std::int64_t GetOverallTrackGroupDelay() const { return mOverallDelay; }  ///< as last posted
    /// For each channel of a port its device channel. Null without such a port.
    boost::shared_array<int> GetInputChannelMap(std::uint32_t inPortID) const;
    boost::shared_array<int> GetOutputChannelMap(std::uint32_t inPortID) const;
    bool HasActiveStartStopFade() const { return mWaitingFades > 0 || mFadeRunning; }
    void SetBypassEffectsDelayAndAllRendering(bool inBypass);
    bool GetBypassEffectsDelayAndAllRendering() const { return mContext->GetRun()->bypassesEffects; }
    /// See AudioRenderContentTrack::StartClips.
    void StartClips(std::int64_t inPosition);
    std::int64_t GetRenderPosition() const { return mRenderPosition; }
    static void SetScrubbingFadeLength(int inSamples);

    /// In playback it goes round between these, if the end comes last.
    static zedevirav::PlayOrder MakeOrder(RenderingContextID inContext, std::int64_t inLoopBackTo, std::int64_t inEnd);

    // The run. A change takes effect for the whole graph with the next block.
    void SetPlayOrder(const zedevirav::PlayOrder& inOrder);
    void SetEndOffset(std::int64_t inEnd);
    void SetLoopBackTo(std::int64_t inPosition);
    void SetPunchInTime(std::int64_t inTime);  ///< equal times: no range
    void SetPunchOutTime(std::int64_t inTime);
    void SetComponentsProcessingRegion(std::int64_t inInTime, std::int64_t inOutTime);
    /// Of the present run and the next one; those behind it play again.
    void MonitorInputOnly(bool inOn);

    // Recording, control side
    void SetRecordMonitor(bool inOn) { mRecordMonitor = inOn; }
    void SetPumpInput(bool inOn) { mPumpInput = inOn; }  ///< reads the input also while nothing records

    // Render side
    /// Renders a block, of any length. With an output it gets what went to a port; without one the device does.
    void GetAudioData(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer, std::int32_t inOutputPort,
                      bool inReverse, bool inDeviceFadeIn, bool inDeviceFadeOut);
    /// Records what the device has kept of earlier cycles.
    void TakeInput();
    bool GetIOInfoDirty() const { return mIOInfoDirty; }  ///< a device port got data in the last block
    virtual void UpdateAutomation(std::int64_t inPosition);
    void ResetMeter(float inSpeed);
    void SetRecordOnArmedTracks(bool inRecording);

private:
    class MessageBase;
    class AddTracksMessage;
    class RemoveTracksMessage;
    class LatencyCompensationMessage;
    class SuppressOutput;
    using PortMap = std::map<std::uint32_t, boost::intrusive_ptr<AudioIOPortInfo>>;
    using InputPorts = std::vector<boost::intrusive_ptr<AudioIOPortInfo>>;
    struct RenderList;
    struct Block;
    struct Ramp;

    // Control side
    void ChangeRun(RenderingContext::ChangeRun inChange);
    bool HasTrack(const TrackPtr& inTrack) const;
    /// Sources come before what they feed, and tracks of one rank in the order of the track list.
    TrackVector SortTracks() const;
    /// With the ports of the list before it, and those that are missing.
    boost::intrusive_ptr<RenderList> CreateRenderList() const;
    void CreateIOPorts(RenderList& ioList) const;
    void ConnectTrackLatencyChanged(const TrackPtr& inTrack);
    void PrepareTracks();
    void WarmUp();
    std::int64_t CalculateOverallDelayCapacity() const;

    // Render side
    const TrackVector& GetRenderTracks() const;
    void RenderBlock(Block& ioBlock);
    void ProcessAudioData(Block& ioBlock);
    Ramp GetNextRamp(std::int64_t inCount) const;
    void AddBuffer2Device(Block& ioBlock, float** ioChannels, std::uint64_t inChannelCount, std::uint32_t inPortID);
    void CopyToOutput(const Block& inBlock) const;
    void ResetOutputBuffers();
    void MakeSureOutputValid(std::int64_t inCount);
    enum class Monitoring { kOff, kOn };
    bool ReadsInput() const;
    void ReadInput(std::int64_t inCount, Monitoring inMonitoring);
    static bool Reads(const AudioRenderTrack& inTrack, const AudioIOPortInfo& inPort);

    const boost::intrusive_ptr<RenderingContext> mContext;
    const bool mBlockingAccessAllowed;  ///< the render side may ask the debug database

    // Control side
    TrackVector mTracks;  ///< in the order in which they came
    std::map<const AudioRenderTrack*, std::shared_ptr<boost::signals2::scoped_connection>> mLatencyConnections;
    std::int64_t mPortBufferSize = 256;
    bool mSilenceArmedTracks = false;
    bool mMonitorsNextRun = false;

    // Both sides
    RenderSlot<RenderList> mRenderList;  ///< never null
    std::atomic<bool> mStarted{false};
    std::atomic<bool> mNeedsInitialDelayFilled{true};
    std::atomic<std::int64_t> mOverallDelay{0};
    std::atomic<std::int64_t> mRenderPosition{0};  ///< of the next block
    std::atomic<bool> mIOInfoDirty{false};
    std::atomic<bool> mOutputSuppressed{false};  ///< blocks only fill delay lines
    std::atomic<int> mWaitingFades{0};           ///< posted, but not begun
    std::atomic<bool> mFadeRunning{false};

    // Recording, both sides
    std::atomic<bool> mRecordMonitor{false}, mPumpInput{false};

    // Render side
    std::int64_t mLeadIn = 0;  ///< from the present block to where playback begins
    float mFadeStartGain = 0.0f, mFadeGain = 1.0f, mFadeTargetGain = 1.0f;
    std::int64_t mFadeSamplesLeft = 0, mFadeLength = 0;
};

/// A start or stop fade on its way. One that waits for its end comes back only when the group is through with it.
class AudioTrackGroupRenderer::FadeMessage : public zedevirav::RealtimeMessage {
public:
    FadeMessage(Ptr inGroup, std::int64_t inLength, float inStartGain, float inEndGain, bool inWaitForTheEnd);
    ~FadeMessage() override;

    void SetWaitForTheEnd(bool inWait) { mWaitForTheEnd = inWait; }
    bool IsStartPending() const { return mIsStartPending; }
    const Ptr& GetGroup() const { return mGroup; }

    Result ExecuteOnPost() override;
    Result ExecuteOnRealtimeThread() override;
    Result ExecuteOnControlThread() override;

private:
    void LeaveWaitingFades();

    const Ptr mGroup;
    const std::int64_t mLength;
    const float mStartGain, mEndGain;
    std::atomic<bool> mWaitForTheEnd;
    std::atomic<bool> mIsStartPending{true};
    bool mIsPosted = false;
};

}  // namespace vtb
