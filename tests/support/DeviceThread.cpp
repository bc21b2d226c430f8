/*
 * Plays the part of an audio device: a thread of its own runs the cycles that the main thread
 * hands over. Two gates pass control to and fro: mHasWork lets the device thread begin, mIsFree
 * tells the main thread that it is done. The cycles, the time and what was heard carry no lock,
 * since only one side touches them between the gates.
 */
#include "support/DeviceThread.h"

#include "support/DocumentPlayer.h"

#include <chrono>
#include <numeric>
#include <utility>

namespace test {

DeviceThread::DeviceThread() {
    PlugIn(48000.0f);
    mThread = std::thread([this] { Run(); });
}

DeviceThread::~DeviceThread() {
    Finish();
    // An empty list is the sign for Run to return. Finish comes first, as the thread may still be
    // walking through the list.
    mCycles.clear();
    mHasWork.Open();
    mThread.join();
}

void DeviceThread::PlugIn(float inSampleRate) {
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice({.sampleRate = inSampleRate,
                                     .inputLayout = stereo,
                                     .outputLayout = stereo,
                                     .inputLatency = kInputLatency,
                                     .outputLatency = kOutputLatency,
                                     .cycleLatency = kLongestCycle});
}

void DeviceThread::Start(std::vector<std::uint32_t> inCycles) {
    Finish();
    heard.assign(2, {});
    // Asks for the samples of all cycles together: 500, 64 and 1000 make 1564.
    zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(std::accumulate(inCycles.begin(), inCycles.end(), 0u));
    mCycles = std::move(inCycles);
    // Must close before mHasWork opens. Otherwise a quick thread could open it first, and the next
    // Finish would wait for good.
    mIsFree.Close();
    mHasWork.Open();
}

void DeviceThread::Finish() {
    mIsFree.PassThrough(-1);
}

void DeviceThread::Replug(float inSampleRate) {
    Finish();
    lumaudiodevice::UnplugManualDevice();
    PlugIn(inSampleRate);
}

void DeviceThread::Run() {
    for (;;) {
        mHasWork.PassThrough(-1);
        // Closed before the cycles run; Start opens it again only after mIsFree has let it
        // through, so no opening is lost.
        mHasWork.Close();
        if (mCycles.empty()) return;
        for (const std::uint32_t count : mCycles) {
            RunCycle(count);
            std::this_thread::sleep_for(std::chrono::microseconds(1));  // others want to get between two cycles
        }
        mIsFree.Open();
    }
}

void DeviceThread::RunCycle(std::uint32_t inCount) {
    Channels input(2, Samples(inCount)), output(2, Samples(inCount));
    for (std::size_t c = 0; c < 2; ++c)
        for (std::uint32_t i = 0; i < inCount; ++i) input[c][i] = GetSaid(c, time + i);
    const float* const microphone[] = {input[0].data(), input[1].data()};
    float* const loudspeakers[] = {output[0].data(), output[1].data()};
    lumaudiodevice::RunManualCycle(inCount, microphone, loudspeakers);
    time += inCount;
    for (std::size_t c = 0; c < 2; ++c) heard[c].insert(heard[c].end(), output[c].begin(), output[c].end());
}

float DeviceThread::GetSaid(std::size_t inChannel, std::int64_t inTime) {
    // Gives each side its own number at each moment: time 5 makes 10 on the left and 11 on the
    // right. The loop then scatters neighbouring numbers.
    std::uint32_t bits = static_cast<std::uint32_t>(2 * inTime) + static_cast<std::uint32_t>(inChannel);
    for (const std::uint32_t factor : {0x7feb352du, 0x846ca68bu}) bits = (bits ^ (bits >> 16)) * factor;
    // The upper 24 bits fit a float exactly, so the result runs from -0.5 to just below 0.5.
    return static_cast<float>(bits >> 8) / (1 << 24) - 0.5f;
}

}  // namespace test
