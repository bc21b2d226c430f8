#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/BasicAudioInterface.h"
#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/IO/CD/CDTrackPrefetchSource.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vtc/Offline.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/multitrack/VideoTrackGroup.h"
#include "vtbackend/PlayerSupport/AudioDevicePlaybackStream.h"
#include "vtbackend/PlayerSupport/AudioSourceSequenceOfflinePlaybackStream.h"
#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/PlayerSupport/AudioSourceSequencePrefetchSpectralSource.h"
#include "vtbackend/PlayerSupport/BasicPrefetchSource.h"
#include "vtbackend/PlayerSupport/DirectRenderPlaybackStream.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePrefetchStream.h"
#include "vtbackend/PlayerSupport/NewVideoPlaybackStreamFactory.h"
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include <limits>

namespace vtb::NewPlayerFactory {

using zedevirav::AudioDeviceRenderer;
using zedevirav::AudioPlaybackStream;
using zedevirav::Player;
using zodedezezuriz::AudioFormat;

namespace {

constexpr std::int64_t kBlockSize = AudioDeviceRenderer::kMaxProcessingBlockSize;
constexpr std::int64_t kMediaEnd =
    zedevirav::Playable::kInvalidPunchTime;  // whatever the length of the document becomes

bool CanBeRendered(std::int32_t inSampleRate) {
    return AudioDeviceRenderer::Instance().CanBeRendered(static_cast<float>(inSampleRate));
}

std::int32_t GetDeviceRate() {
    constexpr std::int32_t kRateWithoutDevice = 44100;
    const auto device = lumaudiodevice::GetCurrentDevice();
    return device ? static_cast<std::int32_t>(device->GetSampleRate()) : kRateWithoutDevice;
}

/// Silent at the device's rate, as long as the document lasts. Returns that length.
std::int64_t SetStandByStream(Player& ioPlayer, const AudioSequence& inDocument) {
    const std::int64_t deviceRate = GetDeviceRate();
    const std::int64_t rate = inDocument.GetSampleRate();
    const std::int64_t duration = rate == 0 ? 0 : inDocument.GetDuration() * deviceRate / rate;
    ioPlayer.SetMasterPlaybackStream(new AudioPlaybackStream(deviceRate, kBlockSize, {}, duration,
                                                             zodedezezuriz::CreateStereoChannelLayout().size(), true));
    return duration;
}

/// Null without pictures.
boost::intrusive_ptr<VideoPlaybackStream> MakeVideoStream(const boost::intrusive_ptr<MultitrackSequence>& inDocument,
                                                          std::int32_t inOverrideSampleRate, const Player& inPlayer) {
    const auto track = inDocument->GetVideoTrackGroup()->GetVideoClipTrack(0);
    if (!track || track->GetDuration() == 0) return {};
    return NewVideoPlaybackStreamFactory::Create(inDocument, track, inOverrideSampleRate, 0,
                                                 inPlayer.GetMessageQueue());
}

}  // namespace

PlayerPtr FinishPlayer(PlayerPtr inPlayer, std::int64_t inEnd) {
    inPlayer->SetStartTime(0);
    inPlayer->SetEndTime(inEnd);
    inPlayer->SetSyncStreamingStateToMasterClock(true);
    return inPlayer;
}

PlayerPtr Create(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    if (!inDocument) return {};
    const std::int32_t rate = inDocument->GetSampleRate();
    const PlayerPtr player = Player::Create();
    if (!CanBeRendered(rate)) {
        SetStandByStream(*player, *inDocument);
        return FinishPlayer(player, 0);
    }

    // The source gives every channel twice.
    const std::uint64_t channels = inDocument->GetChannelCount();
    const boost::intrusive_ptr<AudioPlaybackStream> prefetch(
        new AudioPlaybackStream(rate, kBlockSize, {new AudioSourceSequencePrefetchSpectralSource(inDocument)},
                                inDocument->GetDuration(), 2 * channels, true));
    const boost::intrusive_ptr<AudioSourceSequencePlaybackStream> stream(
        new AudioSourceSequencePlaybackStream(inDocument, prefetch, rate, kBlockSize, static_cast<int>(channels)));
    player->SetMasterPlaybackStream(stream);
    player->AddPlaybackStream(prefetch);
    return FinishPlayer(player, kMediaEnd);
}

PlayerPtr Create(const boost::intrusive_ptr<MultitrackSequence>& inDocument) {
    if (!inDocument) return {};
    const PlayerPtr player = Player::Create();
    const bool canBeRendered = CanBeRendered(inDocument->GetSampleRate());
    std::int64_t end = 0;
    if (canBeRendered) {
        const boost::intrusive_ptr<MultitrackSequencePrefetchStream> prefetch(
            new MultitrackSequencePrefetchStream(inDocument, kBlockSize));
        const boost::intrusive_ptr<MultitrackSequencePlaybackStream> stream(
            new MultitrackSequencePlaybackStream(inDocument, prefetch, kBlockSize));
        player->SetMasterPlaybackStream(stream);
        player->AddPlaybackStream(prefetch);
        end = kMediaEnd;
    } else {
        end = SetStandByStream(*player, *inDocument);
    }
    if (const auto video = MakeVideoStream(inDocument, canBeRendered ? 0 : GetDeviceRate(), *player))
        player->SetVideoPlaybackStream(video);
    return FinishPlayer(player, end);
}

PlayerPtr Create(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile) {
    if (!inFile) return {};
    return Create(AudioSourceSequence::Create(inFile->GetVirtualFilename(), inFile, {}));
}

PlayerPtr Create(const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                 const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect, bool inSpectral) {
    if (!inDocument || !boost::dynamic_pointer_cast<vtc::AudioOfflineComponent>(inEffect)) return {};
    const std::int32_t rate = inDocument->GetSampleRate();
    if (!CanBeRendered(rate)) return {};
    constexpr std::int64_t kPreviewBlockSize = 8192;
    const PlayerPtr player = Player::Create();
    const boost::intrusive_ptr<AudioSourceSequenceOfflinePlaybackStream> stream(
        new AudioSourceSequenceOfflinePlaybackStream(inDocument, inSpectral, inEffect, rate, kPreviewBlockSize,
                                                     static_cast<int>(inDocument->GetChannelCount())));
    player->SetMasterPlaybackStream(stream);
    return FinishPlayer(player, inDocument->GetDuration());
}

PlayerPtr Create(const boost::intrusive_ptr<CDDevice>& inDevice) {
    if (!inDevice || !CanBeRendered(cd::kSampleRate)) return {};
    const std::int64_t duration = std::int64_t(inDevice->GetEndSector()) * cd::kFramesPerSector;
    const PlayerPtr player = Player::Create();
    const boost::intrusive_ptr<AudioDevicePlaybackStream> stream(new AudioDevicePlaybackStream(
        cd::kSampleRate, kBlockSize, {new CDTrackPrefetchSource(inDevice, duration)}, duration, cd::kChannels, true));
    player->SetMasterPlaybackStream(stream);
    return FinishPlayer(player, stream->GetDuration());
}

PlayerPtr CreateDirectRender(const boost::intrusive_ptr<BasicIAudioStreamInterface>& inInterface) {
    if (!inInterface) return {};
    const std::int32_t rate = inInterface->GetSampleRate();
    const AudioFormat format = AudioFormat::CreateDefaultAudioFormat(inInterface->GetChannelCount(), rate);
    if (!CanBeRendered(rate)) return {};
    const PlayerPtr player = Player::Create();
    const boost::intrusive_ptr<DirectRenderPlaybackStream> stream(new DirectRenderPlaybackStream(
        rate, kBlockSize, {new BasicPrefetchSource(format)}, std::numeric_limits<std::int64_t>::max(),
        static_cast<int>(format.GetChannelCount()), inInterface));
    player->SetMasterPlaybackStream(stream);
    return FinishPlayer(player, stream->GetDuration());
}

void SetNumOfflineProcessPrefetchBuffers(int) {}
void SetNumOfflineProcessPrefetchBuffersNeededToStartPlayback(int) {}

}  // namespace vtb::NewPlayerFactory
