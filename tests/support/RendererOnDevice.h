/*
 * Connects a renderer to the manually driven device, so a test can pull audio from it in cycles of
 * any length. Play runs a cycle, for which the installed function asks the renderer for samples at
 * mPosition and then advances it. The device and its cycle function are set globally, so only one
 * of these objects should exist at a time.
 */
#pragma once

#include "support/Documents.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <utility>

namespace test {

/// A renderer that gives a stereo device its cycles. The device is driven by hand.
template <class Renderer>
class RendererOnDevice {
public:
    explicit RendererOnDevice(boost::intrusive_ptr<Renderer> inRenderer) : mRenderer(std::move(inRenderer)) {
        lumaudiodevice::UseManualDevice(
            {.inputLayout = {}, .outputLayout = zodedezezuriz::CreateStereoChannelLayout()});
        lumaudiodevice::SetCycleFunction([this](std::uint32_t inSamples) {
            mRenderer->GetAudioData(mPosition, inSamples, nullptr, -1, false, false, false);
            mPosition += inSamples;
        });
    }
    ~RendererOnDevice() {
        // The renderer stops before its device goes. The cycle function captures this and so must
        // not outlive the object.
        mRenderer->Stop();
        lumaudiodevice::SetCycleFunction({});
        lumaudiodevice::UseNoDevice();
    }

    void Start(std::int64_t inPosition, std::int64_t inEnd) {
        mRenderer->Start(inPosition, inEnd, 0, 512, true, false);
        mPosition = inPosition;
    }
    // Moves only the position of the next cycle; the renderer isn't told.
    void JumpTo(std::int64_t inPosition) { mPosition = inPosition; }
    Channels Play(std::int64_t inCount) {
        Channels played(2, Samples(static_cast<std::size_t>(inCount)));
        float* channels[] = {played[0].data(), played[1].data()};
        lumaudiodevice::RunManualCycle(static_cast<std::uint32_t>(inCount), nullptr, channels);
        return played;
    }
    Renderer& GetRenderer() { return *mRenderer; }

private:
    const boost::intrusive_ptr<Renderer> mRenderer;
    std::atomic<std::int64_t> mPosition{0};
};

}  // namespace test
