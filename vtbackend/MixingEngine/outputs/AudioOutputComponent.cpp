/*
 * Brings a block from the channel layout of its source to that of the destination track. Formats
 * are set on the control side, which derives an immutable Route from both of them and hands it to
 * the render side through mRoute, either directly or with a message while the component is busy.
 * Process then picks a mix from that route, or copies the channels if the stage is bypassed. For
 * some mono destinations the summing is left to the delay line of mTrackOutput, so its setting has
 * to change together with the route.
 */
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/ControlMessage.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zedevirav::RealtimeMessageQueue;
using zodedezezuriz::AudioFormat;

namespace {

const AudioComponentRegistrar sRegistrar(AudioOutputComponent::kID, &CreateComponent<AudioOutputComponent>);

/// The delay line makes mono of what a stage writes for each of its channels.
bool IsSummedBehind(const AudioFormat& inSource, const AudioFormat& inDestination) {
    // Other widths, such as four channels to one, get their sum from the mix itself.
    const std::uint64_t channels = inSource.GetChannelCount();
    return inDestination.GetChannelCount() == 1 && (channels == 2 || channels == 6);
}

ChannelMix MakeMix(const AudioFormat& inSource, const AudioFormat& inDestination) {
    const ChannelMix::Matrix matrix =
        ComputeChannelConversionMatrix(inSource.GetChannelLayout(), inDestination.GetChannelLayout());
    if (!IsSummedBehind(inSource, inDestination)) return ChannelMix(matrix);
    // With one destination channel the matrix has one row, and its gains move to the diagonal.
    // Gains of 0.5 and 0.5 turn samples of 0.8 and 0.2 into 0.4 and 0.1 on separate channels, and
    // the delay line adds them up to the same 0.5 that the row would give.
    const std::vector<double>& gains = matrix.front();
    ChannelMix::Matrix inPlace(gains.size(), std::vector<double>(gains.size()));
    for (std::size_t channel = 0; channel < gains.size(); ++channel) inPlace[channel][channel] = gains[channel];
    return ChannelMix(inPlace);
}

/// 5.1 that is heard from the left and right speakers of 5.1 alone.
std::optional<ChannelMix> MakeStereoFold(const AudioFormat& inSource, const AudioFormat& inDestination) {
    const auto speakers = FindSpeakerChannels(inDestination);
    const bool is51 = inSource.GetChannelCount() == kSpeakerCount && inDestination.GetChannelCount() == kSpeakerCount;
    if (!is51 || !speakers || !FindSpeakerChannels(inSource)) return {};
    const ChannelMix::Matrix stereo =
        ComputeChannelConversionMatrix(inSource.GetChannelLayout(), zodedezezuriz::CreateStereoChannelLayout());
    // Rows are destination channels and columns are source channels. The four rows that are not
    // filled in below stay zero, so those speakers are silent.
    ChannelMix::Matrix matrix(kSpeakerCount, std::vector<double>(kSpeakerCount));
    matrix[(*speakers)[kLeftSpeaker]] = stereo[0];
    matrix[(*speakers)[kRightSpeaker]] = stereo[1];
    return ChannelMix(matrix);
}

/// For each channel what it takes of each speaker. Six channels need not be 5.1: speakers that they lack are heard from
/// the others.
ChannelMix::Matrix ComputeSpeakerMatrix(const AudioFormat& inDestination) {
    // An empty matrix has no rows to index, so Render_GetChannelVolume may be called just for six
    // channels.
    if (inDestination.GetChannelCount() != kSpeakerCount) return {};
    return ComputeChannelConversionMatrix(zodedezezuriz::CreateBroadcast51ChannelLayout(),
                                          inDestination.GetChannelLayout());
}

}  // namespace

/// What the render side knows of the formats on both sides of the stage.
struct AudioOutputComponent::Route : vidavad::utility::RefCountedObject {
    Route(const AudioFormat& inSource, const AudioFormat& inDestination)
        : mix(MakeMix(inSource, inDestination)),
          stereoFold(MakeStereoFold(inSource, inDestination)),
          channelCount(inDestination.GetChannelCount()),
          speakers(ComputeSpeakerMatrix(inDestination)) {}

    // The fields are const: a change of format makes a new Route, and a block that uses the old
    // one does not see it change halfway.
    const ChannelMix mix;
    const std::optional<ChannelMix> stereoFold;  // what "sum to mono" makes of 5.1
    const std::size_t channelCount;              // of the destination, as the next
    const ChannelMix::Matrix speakers;           // empty unless there are six channels
};

/// Takes a new format to the render side, and with it a delay line that fits.
class AudioOutputComponent::SetOutputFormatMessage : public zedevirav::RealtimeMultiMessage {
public:
    SetOutputFormatMessage(Ptr inComponent, const AudioFormat& inFormat)
        : RealtimeMultiMessage(1), mComponent(std::move(inComponent)), mFormat(inFormat) {
        // Uses mComponent because inComponent has been moved from by now.
        AddMessage(mComponent->mTrackOutput.CreateSetAudioFormatMessage(mFormat, true, mComponent));
    }

    // Allocates the new route while posting, which keeps that work off the real-time thread. If a
    // route is waiting, the result is kGoOn whatever the inherited step returns, since the
    // exchange still has to run over there.
    Result ExecuteOnPost() override {
        if (!(mFormat == mComponent->mDestinationFormat)) {
            mComponent->SetDestinationFormat(mFormat);
            mRoute.emplace(mComponent->mRoute, mComponent, new Route(mComponent->GetAudioFormat(), mFormat));
        }
        const Result result = RealtimeMultiMessage::ExecuteOnPost();
        return mRoute ? kGoOn : result;
    }
    bool IsPostedInPart() const override { return mRoute || RealtimeMultiMessage::IsPostedInPart(); }
    Result ExecuteOnRealtimeThread() override {
        // The route changes ahead of the inherited step but within the same call, so that the mix
        // and the delay line change together.
        if (mRoute) mRoute->Run();
        return RealtimeMultiMessage::ExecuteOnRealtimeThread();
    }

private:
    const Ptr mComponent;
    const AudioFormat mFormat;
    // Empty if the format was already the current one when the message was posted.
    std::optional<RenderSlot<Route>::Exchange> mRoute;
};

AudioOutputComponent::AudioOutputComponent(const AudioFormat& inFormat) : AudioComponent(inFormat) {
    SetAudioParameterList(AudioParameterList::Create({{.value = 0.0f}}));
    // Installs the first route, which has to exist before a block is rendered: the render methods
    // dereference mRoute.Get() without a test.
    AudioOutputComponent::SetOutputFormat(inFormat);
}

// Stands below the definition of Route, because the type is incomplete before it.
AudioOutputComponent::~AudioOutputComponent() = default;

// ---- Routing

void AudioOutputComponent::SetAudioFormat(const AudioFormat& inFormat) {
    // The base class comes first, since SetDestinationFormat reads GetAudioFormat(). The
    // destination stays the same, but whether its channels are summed in the delay line depends on
    // the source too and is worked out again.
    AudioComponent::SetAudioFormat(inFormat);
    SetDestinationFormat(mDestinationFormat);
    ReplaceForRenderSide(mRoute, boost::intrusive_ptr<Route>(new Route(inFormat, mDestinationFormat)));
}

void AudioOutputComponent::SetOutputFormat(const AudioFormat& inFormat) {
    // A busy component may be rendering, so the change travels as a message. Otherwise the steps
    // below do the same work at once.
    if (IsBusy())
        return RealtimeMessageQueue::PostOrExecuteIfNull(GetMessageQueue(), CreateSetOutputFormatMessage(inFormat),
                                                         true);
    mTrackOutput.SetAudioFormat(inFormat);
    SetDestinationFormat(inFormat);
    // Follows SetDestinationFormat, which decides whether the delay line has to sum its channels.
    mTrackOutput.RebuildDelayLine();
    mRoute.Install(new Route(GetAudioFormat(), inFormat));
}

// Updates the control side alone. Callers have to see to the route and the delay line themselves.
void AudioOutputComponent::SetDestinationFormat(const AudioFormat& inFormat) {
    mTrackOutput.SetSumDelayChannels(IsSummedBehind(GetAudioFormat(), inFormat));
    mDestinationFormat = inFormat;
}

AudioOutputComponent::MessagePtr AudioOutputComponent::CreateSetOutputFormatMessage(const AudioFormat& inFormat) {
    return new SetOutputFormatMessage(this, inFormat);
}
AudioOutputComponent::MessagePtr AudioOutputComponent::CreateSetDestTrackMessage(AudioRenderTrack* inTrack) {
    return mTrackOutput.CreateSetDestTrackMessage(inTrack, this);
}
AudioOutputComponent::MessagePtr AudioOutputComponent::CreateSetBusIDMessage(std::int32_t inID) {
    // The captured pointer keeps the component alive until the message is gone, and the ID changes
    // when the message is executed, not here.
    return new ControlMessage([self = Ptr(this), inID] { self->mBusID = inID; });
}

AudioOutputComponent::Ptr AudioOutputComponent::Clone() {
    const Ptr clone(new AudioOutputComponent(GetAudioFormat()));
    CopyRoutingTo(*clone);
    // CopyRoutingTo does not carry this switch over, so it is copied separately.
    clone->SetSumToMono(mSumToMono);
    return clone;
}

void AudioOutputComponent::CopyRoutingTo(AudioOutputComponent& outClone) {
    outClone.Copy(this);
    outClone.mBusID = mBusID;
    outClone.SetDestTrack(mTrackOutput.GetDestTrack_Control());
    // A clone made by Clone has its source format as destination until this call.
    outClone.SetOutputFormat(mDestinationFormat);
    outClone.mTrackOutput.SetOutputPrePost(mTrackOutput.GetOutputPrePost());
}

// ---- Render side

bool AudioOutputComponent::CanDoInplace() const {
    // A fold rules out working in place even while mSumToMono is off, because the choice between
    // the mixes is made for each block and the fold reads several channels for each one it writes.
    const Route& route = *mRoute.Get();
    return IsSerial() && route.mix.IsStraight() && !route.stereoFold;
}

void AudioOutputComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                          std::int64_t inSequencePosition) {
    // One buffer is both source and target, which works just under the conditions of CanDoInplace.
    // Another mix would overwrite channels that it still has to read.
    Process(inPosition, ioBuffer, ioBuffer, inCount, inSequencePosition);
}

std::size_t AudioOutputComponent::Render_GetDestinationChannelCount() const {
    return mRoute.Get()->channelCount;
}

float AudioOutputComponent::Render_GetChannelVolume(std::size_t inChannel, const float* inSpeakerVolumes) const {
    const std::vector<double>& shares = mRoute.Get()->speakers[inChannel];
    // The start value is 0.0 and not 0, as its type is that of the sum and an int would cut off
    // the fractions. A channel that takes 1.0 of a speaker at 0.4 and 0.5 of one at 0.2 gets 0.5.
    return static_cast<float>(std::inner_product(shares.begin(), shares.end(), inSpeakerVolumes, 0.0));
}

float AudioOutputComponent::Render_GetOriginalValueAt(std::uint32_t inIndex, std::int64_t inPosition) const {
    const AudioParameter& parameter = *Render_GetAudioParameterList()->GetAudioParameter(inIndex);
    return parameter.GetNormalizer()->GetOriginalValue(Render_GetParameterValueAt(inIndex, inPosition));
}

void AudioOutputComponent::Render_ClearChannels(AudioBuffer& outBuffer, std::size_t inFirst, std::size_t inEnd,
                                                std::int64_t inCount) {
    float** channels = outBuffer.GetBufferPtr();
    // The end is cut to the channels of the buffer, so callers may pass a larger one. A first
    // channel at or past the end clears nothing.
    for (std::size_t c = inFirst; c < std::min<std::size_t>(inEnd, outBuffer.GetChannelCount()); ++c)
        vectors::Zero(static_cast<std::size_t>(inCount), channels[c]);
}

void AudioOutputComponent::Render_CopyChannels(std::size_t inSourceChannels, std::size_t inTargetChannels,
                                               const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                                               std::int64_t inCount) {
    // From two channels to six this copies two and clears the other four; from six to two it
    // copies two and clears none.
    const std::size_t copied = std::min(inSourceChannels, inTargetChannels);
    for (std::size_t c = 0; c < copied; ++c) MixChannel(inBuffer, c, outBuffer, c, inCount, {1.0f, 1.0f});
    Render_ClearChannels(outBuffer, copied, inTargetChannels, inCount);
}

void AudioOutputComponent::Render_PrepareForSumming(AudioBuffer& outBuffer, std::size_t inWritten,
                                                    std::int64_t inCount) const {
    // The delay line of a mono destination may add up channels of the block, so what an earlier
    // stage left in those not written here would be heard.
    if (Render_GetDestinationChannelCount() == 1)
        Render_ClearChannels(outBuffer, inWritten, outBuffer.GetChannelCount(), inCount);
}

void AudioOutputComponent::Render_PassThrough(const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                                              std::int64_t inCount) const {
    const std::size_t ownChannels = Render_GetChannelCountIn(inBuffer);
    // The larger count keeps all source channels: stereo bound for mono passes on both, while mono
    // bound for six channels gets five silent ones.
    Render_CopyChannels(ownChannels, std::max(ownChannels, Render_GetDestinationChannelCount()), inBuffer, outBuffer,
                        inCount);
    Render_PrepareForSumming(outBuffer, ownChannels, inCount);
}

void AudioOutputComponent::Process(std::int64_t, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                                   std::int64_t) {
    if (IsBypassedOrFrozen()) return Render_PassThrough(*inBuffer, *outBuffer, inCount);
    const std::size_t written = inBuffer->GetDataSize() == 0 ? 0 : Render_Adapt(*inBuffer, *outBuffer, inCount);
    // No input and a source that Render_Adapt declines both end as an empty block.
    if (written == 0) return outBuffer->SetDataSize(0);
    Render_PrepareForSumming(*outBuffer, written, inCount);
}

// Returns the number of channels written.
std::size_t AudioOutputComponent::Render_Adapt(const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                                               std::int64_t inCount) const {
    const Route& route = *mRoute.Get();
    const bool takesPanner = route.channelCount == 2 || route.channelCount == kSpeakerCount;
    // Mono is not spread over two or six channels here, as placing it there is the work of a
    // panner.
    if (takesPanner && Render_GetChannelCountIn(inBuffer) == 1) return 0;
    const ChannelMix& mix = mSumToMono && route.stereoFold ? *route.stereoFold : route.mix;
    mix.Run(inBuffer, outBuffer, inCount);
    // Counts the channels of the mix and not of the destination: stereo that the delay line sums
    // to mono gives 2, so Process does not clear the second channel.
    return mix.GetTargetCount();
}

}  // namespace vtb
