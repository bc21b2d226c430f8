/*
 * Measures how the cost of playback grows with a session, by setting a long session beside a short
 * one in memory, block time, jumps, loop turns and processor time. Each measurement builds its own
 * PlayingSession, which ties a player to a device driven by hand, and then calls Run for one block
 * of 512 samples after another. Run leaves its waiting out of the time it returns; measurements
 * that want the waiting counted take the clock around Run themselves. Device and renderer are
 * global, so only one PlayingSession may live at a time.
 */
#include "Harness.h"
#include "LongSession.h"
#include "Memory.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <limits>
#include <memory>
#include <thread>

namespace {

using namespace vtb;
using Clock = std::chrono::steady_clock;

using benchmarks::kClipLength;
using benchmarks::kRate;
using benchmarks::kTracks;

constexpr std::uint32_t kBlock = 512;

/// Plays a session on the device that is driven by hand: ten tracks of clips, one behind the other.
class PlayingSession {
public:
    explicit PlayingSession(std::int64_t inClips) : mSession(benchmarks::MakeSession(inClips)) {
        // The device is chosen before a player is connected to the renderer. It has no inputs, so
        // that only playback runs on it.
        lumaudiodevice::UseManualDevice(
            {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
        mPlayer = NewPlayerFactory::Create(mSession);
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(mPlayer);
    }
    ~PlayingSession() {
        // Goes backwards through the constructor: the renderer lets go of the player before that
        // is released, and the device goes when nothing is left to play on it.
        zedevirav::AudioDeviceRenderer::Instance().ConnectToPlayer(nullptr);
        mPlayer.reset();
        lumaudiodevice::UseNoDevice();
    }
    PlayingSession(const PlayingSession&) = delete;
    PlayingSession& operator=(const PlayingSession&) = delete;

    void Play() const { mPlayer->Play(); }
    void Jump(std::int64_t inPosition) const { mPlayer->SetPosition(inPosition); }
    void Loop(std::int64_t inStart, std::int64_t inEnd) const {
        // Both ends are set before looping is turned on, so that no loop runs with the former
        // ends.
        mPlayer->SetLoopBackTime(inStart);
        mPlayer->SetEndTime(inEnd);
        mPlayer->SetLooping(true);
    }
    /// Seconds that the device's thread needed.
    double Run() const {
        // Stands before the clock starts, so that reading ahead does not count as the device's
        // time.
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
    // The minimum leaves out the blocks that other work on the machine has disturbed.
    for (int i = 0; i < 1000; ++i) fastest = std::min(fastest, session.Run());
    return fastest;
}

double GetSecondsSince(Clock::time_point inStart) {
    return std::chrono::duration<double>(Clock::now() - inStart).count();
}

/// From the jump until its first block has been played.
double GetFastestJump(std::int64_t inClips) {
    const PlayingSession session(inClips);
    session.Play();
    session.Run();
    double fastest = std::numeric_limits<double>::max();
    for (int i = 0; i < 100; ++i) {
        const auto start = Clock::now();
        // Even passes jump to 11 clip lengths and odd ones back to 1, so no jump lands near the
        // place that is already playing. The clock started before it, so the wait within Run
        // counts.
        session.Jump(i % 2 == 0 ? 11 * kClipLength : kClipLength);
        session.Run();
        fastest = std::min(fastest, GetSecondsSince(start));
    }
    return fastest;
}

/// Of the blocks in which a loop turns, with all that they wait for. It is longer than what is read ahead.
double GetFastestTurn(std::int64_t inClips) {
    constexpr std::int64_t kStart = kClipLength, kEnd = kStart + 2 * kClipLength;
    const PlayingSession session(inClips);
    session.Loop(kStart, kEnd);
    session.Jump(kStart);
    session.Play();
    double fastest = std::numeric_limits<double>::max();
    for (int pass = 0; pass < 20; ++pass) {
        // From kStart these blocks leave at least one block before kEnd, but less than two. With a
        // loop of 1,300 samples, 1300 / 512 - 1 = 1 block would run here and leave 788, so that
        // the end falls into the second of the two timed blocks.
        for (std::int64_t i = 0; i < (kEnd - kStart) / kBlock - 1; ++i) session.Run();
        const auto start = Clock::now();
        session.Run();
        session.Run();
        fastest = std::min(fastest, GetSecondsSince(start));
    }
    return fastest;
}

/// That all threads take for half a minute of the session.
double GetProcessorTime(std::int64_t inClips) {
    const PlayingSession session(inClips);
    session.Play();
    session.Run();
    // The C standard's clock counts the processor time of the whole process, so threads that read
    // ahead are included. The result stays in clock ticks, as only the ratio of two such results
    // is used.
    const std::clock_t start = std::clock();
    for (std::int64_t done = 0; done < 30 * kRate; done += kBlock) session.Run();
    return static_cast<double>(std::clock() - start);
}

/// Of what is read ahead, when there is nothing more to read.
double GetPrefetchedBytes(std::int64_t inClips) {
    const PlayingSession session(inClips);
    // Purged after the session is built and before the first count, so that memory kept for reuse
    // does not hide what playing allocates.
    vidavad::utility::MemoryRecycler::PurgeBytes(std::numeric_limits<std::size_t>::max());
    const double before = benchmarks::GetAllocatedBytes();
    session.Play();
    for (int i = 0; i < 100; ++i) session.Run();
    double bytes = 0;
    // Reading ahead goes on in the background, so the count is repeated every 200 ms until two in
    // a row are equal. The -1 differs from the initial 0 and lets the loop begin.
    for (double last = -1; last != bytes;) {
        last = bytes;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        bytes = benchmarks::GetAllocatedBytes() - before;
    }
    return bytes;
}

const benchmarks::Comparison kMemory("Playing a session: read ahead for 1000 clips to those of the next 5 seconds", 2.0,
                                     [] {
                                         // Two clips on each track. If reading ahead kept to the
                                         // next seconds, both sessions would need about the same;
                                         // the factor of 2 leaves room for the rest.
                                         constexpr std::int64_t kClipsInFiveSeconds = 2 * kTracks;
                                         return benchmarks::Figures{
                                             .subject = GetPrefetchedBytes(1000),
                                             .baseline = GetPrefetchedBytes(kClipsInFiveSeconds)};
                                     });
const benchmarks::Comparison kBlockTime("Playing a session: a block with 1000 clips to one with 10", 1.3, [] {
    // The baseline has as many clips as tracks.
    return benchmarks::Figures{.subject = GetFastestBlock(1000), .baseline = GetFastestBlock(kTracks)};
});

// The same clips are heard of both sessions.
constexpr std::int64_t kFew = 200, kMany = 20000;
// The small session has a hundredth of the clips, so a search through all of them would show far
// above 1.5.
const benchmarks::Comparison kJump("Playing a session: a jump beside 20,000 clips to one beside 200", 1.5, [] {
    return benchmarks::Figures{.subject = GetFastestJump(kMany), .baseline = GetFastestJump(kFew)};
});
const benchmarks::Comparison kTurn("Playing a session: the turn of a loop beside 20,000 clips to one beside 200", 1.5,
                                   [] {
                                       return benchmarks::Figures{.subject = GetFastestTurn(kMany),
                                                                  .baseline = GetFastestTurn(kFew)};
                                   });
const benchmarks::Comparison kReading("Playing a session: processor time beside 20,000 clips to that beside 200", 1.2,
                                      [] {
                                          return benchmarks::Figures{.subject = GetProcessorTime(kMany),
                                                                     .baseline = GetProcessorTime(kFew)};
                                      });

}  // namespace
