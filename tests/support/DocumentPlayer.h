/// Players on a stereo device that is driven by hand.
#pragma once

#include "support/Documents.h"
#include "support/ExpectSame.h"
#include "support/RenderSide.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"
#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace test {

/// Runs cycles of a length, with input when there is any, and returns what was played.
inline Channels RunDevice(std::int64_t inCount, std::int64_t inBlock, const Channels& inInput) {
    // The result is stereo whatever the input, and starts as zeros, so samples that a cycle leaves
    // untouched are read as silence.
    Channels played(2, Samples(static_cast<std::size_t>(inCount)));
    // The last cycle is cut to what is left: 2500 samples in blocks of 1000 run as 1000, 1000 and
    // 500. A block must be above zero, or the loop would never end.
    for (std::int64_t done = 0; done < inCount; done += inBlock) {
        const auto count = static_cast<std::uint32_t>(std::min(inBlock, inCount - done));
        zedevirav::AudioDeviceRenderer::Instance().WaitForPlayer(count);
        float* const output[] = {played[0].data() + done, played[1].data() + done};
        // There is room for two channels, so the input may have no more than two, each with at
        // least inCount samples. With one channel the second pointer stays null.
        const float* input[] = {nullptr, nullptr};
        for (std::size_t c = 0; c < inInput.size(); ++c) input[c] = inInput[c].data() + done;
        lumaudiodevice::RunManualCycle(count, inInput.empty() ? nullptr : input, output);
    }
    return played;
}

/// From now on a cycle in which the player allocates, frees or waits fails the test.
inline void GuardCycles() {
    lumaudiodevice::DeviceState& device = lumaudiodevice::DeviceState::Get();
    const std::lock_guard lock(device.cycleLock);
    // The old function is copied into the closure before the assignment replaces it, so the new
    // one wraps it instead of calling itself. The swap is made under the cycle lock, and the guard
    // lives exactly as long as one cycle.
    device.cycleFunction = [cycle = device.cycleFunction](std::uint32_t inSamples) {
        const RenderSide guard;
        cycle(inSamples);
    };
}

// Puts a manual stereo device in place before a derived fixture makes its player, and takes it
// away after the player is let go. A test hands over a player with Use and then drives it with
// Run, which plays cycle after cycle on the calling thread.
class PlayerOnDevice : public ::testing::Test {
protected:
    PlayerOnDevice() {
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
    }
    ~PlayerOnDevice() override {
        // The active player is withdrawn and our reference dropped while the device and the store
        // still exist. Members are destroyed only after this body, which would be too late for the
        // device.
        Use({});
        lumaudiodevice::UseNoDevice();
    }

    void Use(std::shared_ptr<zedevirav::Player> inPlayer) {
        player = std::move(inPlayer);
        vtb::ActivePlayerManager::Get().SetActivePlayer(player);
    }

    Channels Run(std::int64_t inCount, std::int64_t inBlock = 1000, const Channels& inInput = {}) {
        return RunDevice(inCount, inBlock, inInput);
    }

    // Declared before the player, so it is destroyed after it.
    DocumentStore store;
    std::shared_ptr<zedevirav::Player> player;
};

/// Another thread that is sent away in the middle of a call to the stream, and keeps its lock. Nothing is rendered.
class Holdup {
public:
    // Returns only when the other thread has the stream's lock, so whatever the test does next
    // meets a held lock. The player's master stream must be a vtb::AudioSequencePlaybackStream,
    // since the cast gives null for another kind and the thread dereferences it.
    explicit Holdup(const std::shared_ptr<zedevirav::Player>& inPlayer)
        : mStream(boost::dynamic_pointer_cast<vtb::AudioSequencePlaybackStream>(inPlayer->GetMasterPlaybackStream())),
          mThread([this] {
              // Naming the lock through Access passes the access check, yet the pointer is one to
              // a member of the base class, so it can be applied to a stream that is no Access.
              const std::lock_guard lock((*mStream).*(&Access::mStreamLock));
              mHasBegun.Open();
              // The lock stays held during this wait, until the destructor opens the gate.
              mEnd.PassThrough(-1);
          }) {
        mHasBegun.PassThrough(-1);
    }
    // The gate has to open before the join: the thread waits at it, and the join would never
    // return.
    ~Holdup() {
        mEnd.Open();
        mThread.join();
    }

private:
    struct Access : vtb::AudioSequencePlaybackStream {
        using AudioSequencePlaybackStream::mStreamLock;
    };

    // Holds a reference of its own, so the lock outlives the thread that keeps it, even when the
    // player is gone by then.
    const boost::intrusive_ptr<vtb::AudioSequencePlaybackStream> mStream;
    vidavad::threads::Gate mHasBegun{false}, mEnd{false};
    // Must stay the last member. It starts running while it is initialized and uses the stream and
    // both gates at once.
    std::thread mThread;
};

/// A player over a stereo document.
class DocumentPlayer : public PlayerOnDevice {
protected:
    // A little over four seconds at the 48000 Hz of MakeDocument.
    static constexpr std::int64_t kLength = 200000;

    // Different seeds give the channels different noise, so swapped channels show up in a
    // comparison.
    DocumentPlayer() { Use(MakeDocument({MakeNoise(kLength, 1), MakeNoise(kLength, 2)})); }

    // Hides the base's Use. A test that changes the document through here gets a new player for it
    // too, so the two members stay a pair.
    void Use(const vtb::AudioSourceSequence::Ptr& inDocument) {
        document = inDocument;
        PlayerOnDevice::Use(vtb::NewPlayerFactory::Create(document));
    }
    vtb::AudioSourceSequencePlaybackStream& Stream() {
        // The counted pointer is gone when this returns, so the reference is good only while the
        // player keeps the stream.
        return *boost::dynamic_pointer_cast<vtb::AudioSourceSequencePlaybackStream>(player->GetMasterPlaybackStream());
    }
    /// Into the document's rack. It must be installed.
    TestFilter::Ptr AddEffect() const {
        const auto rack = document->GetAudioFilterComponentRack();
        // It is the same slot at every call, so this serves for one effect at a time.
        rack->SetSlotEffect(3, TestFilter::kID, true, nullptr);
        const auto component = boost::dynamic_pointer_cast<vtb::AudioFilterComponent>(rack->GetSlotVtComp(3));
        return boost::dynamic_pointer_cast<TestFilter>(component->GetAudioFilter());
    }

    /// The document's samples at these positions, one after another; silence for -1.
    Channels Pick(std::int64_t inCount, const std::function<std::int64_t(std::int64_t)>& inPosition) const {
        // The document is read once, as it is now. With inCount 3 and a position of i + 100, each
        // channel gets its samples 100, 101 and 102. The function is asked again for every
        // channel, so it must give the same answers each time. A position past the end throws.
        const Channels whole = ReadAll(*document);
        Channels picked(whole.size());
        for (std::size_t c = 0; c < whole.size(); ++c)
            for (std::int64_t i = 0; i < inCount; ++i) {
                const std::int64_t position = inPosition(i);
                picked[c].push_back(position < 0 ? 0.0f : whole[c].at(static_cast<std::size_t>(position)));
            }
        return picked;
    }

    vtb::AudioSourceSequence::Ptr document;
};

}  // namespace test
