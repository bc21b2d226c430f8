/// A stereo device whose cycles run on a thread of its own. The main thread hands out some at a time, goes on with its
/// work, and finds out later what was played.
///
///     device.Start({500, 64, 1000});
///     document->RemoveAudio(start, end, true);
///     device.Finish();
///     ExpectSame(device.heard, ...);
#pragma once

#include "support/Documents.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <cstdint>
#include <thread>
#include <vector>

namespace test {

class DeviceThread {
public:
    static constexpr std::int64_t kLongestCycle = 1000;
    static constexpr std::int64_t kInputLatency = 300, kOutputLatency = 200;
    static constexpr std::int64_t kLatency = kInputLatency + kOutputLatency + kLongestCycle;  // of an echo

    /// What somebody says into the microphone, by the device's time: noise, and another one on each side.
    static float GetSaid(std::size_t inChannel, std::int64_t inTime);

    DeviceThread();
    ~DeviceThread();
    DeviceThread(const DeviceThread&) = delete;
    DeviceThread& operator=(const DeviceThread&) = delete;

    /// Finishes the last ones first. What these will play has been read when they begin.
    void Start(std::vector<std::uint32_t> inCycles);
    /// Returns when all of them are over.
    void Finish();
    /// Somebody pulls the plug, and puts in that of another device.
    void Replug(float inSampleRate);

    // Between Finish and Start:
    Channels heard;         // in the last cycles
    std::int64_t time = 0;  // samples in all cycles

private:
    static void PlugIn(float inSampleRate);
    void Run();
    void RunCycle(std::uint32_t inCount);

    std::vector<std::uint32_t> mCycles;  // none: the thread ends
    vidavad::threads::Gate mHasWork{false}, mIsFree{true};
    std::thread mThread;
};

}  // namespace test
