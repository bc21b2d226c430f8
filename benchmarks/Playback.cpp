/*
 * Times the playing of a long sequence against its offline rendering, and playing beside a second
 * player against playing alone. The fixture installs a manual device and makes its player the
 * active one, then takes both back when it is destroyed. Playing pushes device cycles by hand,
 * while rendering pulls blocks from a renderer; both go through the same length in steps of the
 * same block size.
 */
#include "HourOfStereo.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <memory>

namespace {

using benchmarks::HourOfStereo;
constexpr std::uint32_t kBlock = zedevirav::AudioDeviceRenderer::kMaxProcessingBlockSize;

/// On the device that is driven by hand, as fast as it goes.
struct Playback : HourOfStereo {
    // The base and the player are complete before this body runs, so the player can be made active
    // here.
    Playback() {
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
        vtb::ActivePlayerManager::Get().SetActivePlayer(player);
    }
    // Members outlive this body, so the player still exists while it is withdrawn, and the device
    // goes last.
    ~Playback() {
        vtb::ActivePlayerManager::Get().SetActivePlayer({});
        lumaudiodevice::UseNoDevice();
    }
    void Play() const {
        player->SetPosition(0);
        player->Play();
        for (std::int64_t done = 0; done < kLength; done += kBlock) {
            // No clock paces the manual device, so each cycle waits for the player first.
            zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(kBlock);
            lumaudiodevice::RunManualCycle(kBlock, nullptr, nullptr);
        }
        player->StopSynchronous(true, true);
    }
    void Render() const {
        const auto renderer =
            vtb::AudioSourceSequenceRenderer::Create(sequence, format, vtb::kRenderingContext_Offline);
        renderer->Start(0, kLength, 0, kBlock, true, false);
        // The last block is cut to what is left: a length of 1000 in blocks of 300 would end with
        // 100 at 900.
        for (std::int64_t start = 0; start < kLength; start += kBlock) {
            float** channels = nullptr;
            renderer->GetAudioData(start, std::min<std::int64_t>(kBlock, kLength - start), &channels, -1, false, false,
                                   false);
            benchmarks::Keep(channels[0][0]);
        }
        renderer->Stop();
    }

    const std::shared_ptr<zedevirav::Player> player = vtb::NewPlayerFactory::Create(sequence);
};

const benchmarks::Comparison kPlay("Hour of stereo: playing it to rendering it offline", 3.0, [] {
    const auto playback = std::make_shared<Playback>();
    return benchmarks::Pair{.subject = [=] { playback->Play(); }, .baseline = [=] { playback->Render(); }};
});

const benchmarks::Comparison kSecondPlayer("Hour of stereo: playing it with a second player at hand to without", 1.05,
                                           [] {
                                               const auto playback = std::make_shared<Playback>();
                                               return benchmarks::Pair{
                                                   .subject =
                                                       [=] {
                                                           // Made inside the timed work, so its creation and
                                                           // its end count too. It is never made the active
                                                           // player.
                                                           const auto second =
                                                               vtb::NewPlayerFactory::Create(playback->sequence);
                                                           playback->Play();
                                                       },
                                                   .baseline = [=] { playback->Play(); }};
                                           });

}  // namespace
