#pragma once

#include "MixingEngine/AudioComponent.h"
#include "MixingEngine/AudioTrackOutput.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

/// The last stage of a track, a send or a clip: adapts the audio to the channels of its destination, and keeps the
/// routing of that output.
///
/// It never touches the destination. The render track that runs it passes the result through the delay line of the
/// track output, and on. The panners derive from it; which one a route needs is the component factory's choice.
///
/// The destination's format exists twice: the control side sees a new one at once, the render side gets it together
/// with a delay line of as many channels. A stage that has nothing to write for a block leaves the samples of the
/// output buffer alone and marks it empty, so that its track sends silence.
class AudioOutputComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioOutputComponent>;
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    explicit AudioOutputComponent(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioOutputComponent() override;

    vidavad::UTF16String GetCompID() const override;
    vidavad::UTF16String GetDisplayName() const override;
    void Start(std::int64_t inStart, std::int64_t inEnd, std::int64_t inLoopBackTo, bool inRenderAutomation,
               bool inOnlyWhenReading, boost::intrusive_ptr<RenderingContext> inContext) override;
    AudioTrackOutput* HasTrackOutput() override;
    bool CanDoInplace() const override;
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

    /// The format of the destination. While the component runs, the render side gets it by a message.
    virtual void SetOutputFormat(const zodedezezuriz::AudioFormat& inFormat);
    virtual double GetPan() const;
    virtual void SetPan(double inPan);
    /// A component of the same kind with the same settings and routing.
    virtual Ptr Clone() const;
    virtual void SetSumToMono(bool inSum);
    virtual bool GetSumToMono() const;
    virtual MessagePtr CreateSetDestTrackMessage(AudioRenderTrack* inTrack);
    virtual MessagePtr CreateSetBusIDMessage(std::int32_t inID);
    virtual MessagePtr CreateSetOutputFormatMessage(const zodedezezuriz::AudioFormat& inFormat);

    const zodedezezuriz::AudioFormat& GetOutputFormat() const { return mDestinationFormat; }
    /// Both sides at once: only where the render side does not reach this output.
    void SetDestTrack(AudioRenderTrack* inTrack) { mTrackOutput.SetDestTrack(inTrack); }
    std::int32_t GetBusID() const { return mBusID; }
    void SetBusID(std::int32_t inID) { mBusID = inID; }
    /// Panners then give a full pan unity gain instead of the centre.
    void SetUseVolScaling(bool inUse) { mUseVolumeScaling = inUse; }
    bool GetUseVolScaling() const { return mUseVolumeScaling; }
    AudioComponent::Ptr GetSideChainComponent() const { return mTrackOutput.GetSideChainComponent(); }
    void SetSideChainComponent(AudioComponent::Ptr inComponent) {
        mTrackOutput.SetSideChainComponent(std::move(inComponent));
    }

protected:
    /// What every clone takes over: the base's settings and parameters, bus, destination, format and pre-fader flag.
    void CopyRoutingTo(AudioOutputComponent& outClone) const;

    // Render side
    std::size_t Render_GetDestinationChannelCount() const;
    /// Copies channels one to one, and clears what else the destination has.
    void Render_CopyChannels(std::size_t inSourceChannels, std::size_t inDestinationChannels, AudioBuffer& inBuffer,
                             AudioBuffer& outBuffer, std::int64_t inCount) const;
    /// A delay line that makes mono adds up every channel of the buffer, also those that this stage has not written.
    void Render_ClearUnusedChannels(AudioBuffer& outBuffer, std::int64_t inCount) const;

private:
    class SetBusIDMessage;
    class SetOutputFormatMessage;
    struct Destination;

    void UpdateSumming(const zodedezezuriz::AudioFormat& inFormat);
    void Render_Mix51(const Destination& inDestination, AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                      std::int64_t inCount) const;

    AudioTrackOutput mTrackOutput;
    std::int32_t mBusID = 0;
    std::atomic<bool> mUseVolumeScaling{false};
    std::atomic<bool> mSumToMono{false};
    zodedezezuriz::AudioFormat mDestinationFormat;
    RenderSlot<Destination> mDestination;  ///< never null
};

}  // namespace vtb
