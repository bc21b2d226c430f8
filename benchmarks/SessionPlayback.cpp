#include "Harness.h"
#include "Memory.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <memory>
#include <thread>
#include <vector>

namespace {

using namespace vtb;
using Clock = std::chrono::steady_clock;

constexpr std::uint32_t kRate = 48000, kBlock = 512;
constexpr std::int64_t kTracks = 10, kClipLength = 4 * kRate;

/// Plays a session on the device that is driven by hand: ten tracks of clips, one behind the other.
class PlayingSession {
public:
    explicit PlayingSession(std::int64_t inClips)
        : mSession(MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate)) {
        lumaudiodevice::UseManualDevice(
            {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
        const auto format = mSession->GetAudioFormat();
        const auto audio = AudioSourceSequence::CreateEmpty(u"", format);
        audio->AddSilence(0, kClipLength, true);
        std::vector<AudioClipTrack::Ptr> tracks;
        for (std::int64_t i = 0; i < kTracks; ++i) {
            tracks.push_back(AudioClipTrack::Create(format, u""));
            mSession->AppendAudioClipTrack(tracks.back());
        }
        for (std::int64_t i = 0; i < inClips; ++i) {
            const std::int64_t start = i / kTracks * kClipLength;
            mSession->AddAudioSourceSequenceClip(
                AudioSourceSequenceClip::CreateClip(start, start + kClipLength, 0, format, audio),
                tracks[static_cast<std::size_t>(i % kTracks)], false, true);
        }
        mPlayer = NewPlayerFactory::Create(mSession);
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(mPlayer);
    }
    ~PlayingSession() {
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        mPlayer.reset();
        lumaudiodevice::UseNoDevice();
    }
    PlayingSession(const PlayingSession&) = delete;
    PlayingSession& operator=(const PlayingSession&) = delete;

    void Play() const { mPlayer->Play(); }
    /// Seconds that the device's thread needed.
    double Run() const {
        zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(kBlock);
        const auto start = Clock::now();
        lumaudiodevice::RunManualCycle(kBlock, nullptr, nullptr);
        return std::chrono::duration<double>(Clock::now() - start).count();
    }

private:
    const MultitrackSequence::Ptr mSession;
    std::shared_ptr<zedevirav::Player> mPlayer;
};

double GetFastestBlock(std::int64_t inClips) {
    const PlayingSession session(inClips);
    session.Play();
    double fastest = std::numeric_limits<double>::max();
    for (int i = 0; i < 1000; ++i) fastest = std::min(fastest, session.Run());
    return fastest;
}

/// Of what is read ahead, when there is nothing more to read.
double GetPrefetchedBytes(std::int64_t inClips) {
    const PlayingSession session(inClips);
    vidavad::utility::MemoryRecycler::PurgeBytes(std::numeric_limits<std::size_t>::max());
    const double before = benchmarks::GetAllocatedBytes();
    session.Play();
    for (int i = 0; i < 100; ++i) session.Run();
    double bytes = 0;
    for (double last = -1; last != bytes;) {
        last = bytes;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        bytes = benchmarks::GetAllocatedBytes() - before;
    }
    return bytes;
}

const benchmarks::Comparison kMemory("Playing a session: read ahead for 1000 clips to those of the next 5 seconds", 2.0,
                                     [] {
                                         constexpr std::int64_t kClipsInFiveSeconds = 2 * kTracks;
                                         return benchmarks::Figures{
                                             .subject = GetPrefetchedBytes(1000),
                                             .baseline = GetPrefetchedBytes(kClipsInFiveSeconds)};
                                     });
const benchmarks::Comparison kBlockTime("Playing a session: a block with 1000 clips to one with 10", 1.3, [] {
    return benchmarks::Figures{.subject = GetFastestBlock(1000), .baseline = GetFastestBlock(kTracks)};
});

}  // namespace
