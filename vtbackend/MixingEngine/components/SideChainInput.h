#pragma once

#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

namespace vtb {

class AudioComponent;

/// What an effect hears through its side chain: in each cycle the sum of what its senders deliver, and silence from
/// those that deliver nothing, held back for as long as the effects in front of it take.
///
/// The senders belong to other tracks, and go on while the effect rests in a frozen rack. So the sum has a lock, which
/// the render side only tries: a block that meets an exchange of the sum is lost with what the exchange drops. The
/// delay line behind it is the effect's own, and is exchanged by messages of its run.
class SideChainInput {
public:
    using MessagePtr = boost::intrusive_ptr<zedevirav::RealtimeMessage>;
    /// What the input knows of one sender; kept by the sender.
    struct Sender {
        std::uint64_t cycle = 0;
    };

    explicit SideChainInput(AudioComponent& ioEffect) : mEffect(ioEffect) {}
    SideChainInput(const SideChainInput&) = delete;
    SideChainInput& operator=(const SideChainInput&) = delete;

    // Control side
    /// 0: the effect has no side chain. A busy effect gets the change by message.
    void SetChannelCount(std::uint32_t inCount);
    std::uint32_t GetChannelCount() const { return mChannelCount; }
    void SetDelay(std::int64_t inSamples);
    std::int64_t GetDelay() const { return mDelay; }
    /// For a change that must reach the render side together with others. Null when there is nothing to do.
    MessagePtr CreateSetDelayMessage(std::int64_t inSamples);
    /// Begins a run with silence, for blocks of the effect's size. The effect is still at rest.
    void Start();

    // Render side
    /// Adds the block of a sender to the next one that the effect takes. Missing channels are silent.
    void Add(float* const* inChannels, std::size_t inChannelCount, std::int64_t inCount, Sender& ioSender);
    /// Takes what has been added since the last time. Once a cycle, before the effect runs and also when it doesn't.
    void Take(std::int64_t inSequencePosition, std::int64_t inCount);
    /// The part of the block taken last that belongs to a slice of it; one pointer a channel into outChannels. False
    /// for silence.
    bool Read(std::int64_t inSequencePosition, std::int64_t inCount, float** outChannels, std::size_t inChannelCount);

private:
    using Line = lumaudiofilterhost::DelayLine;

    /// The blocks of all senders, added up.
    struct Sum {
        Sum(std::size_t inChannelCount, std::int64_t inBlockSize);
        void Clear();

        std::vector<float> samples;
        std::vector<float*> channels;      // into the samples
        std::int64_t size = 0, count = 0;  // there is room for, and has been added; silent behind that
    };

    void ReplaceSum();
    boost::intrusive_ptr<Line> CreateLine() const;
    void BeginCycle();  // needs the lock

    AudioComponent& mEffect;
    std::atomic<std::uint32_t> mChannelCount{0};
    std::atomic<std::int64_t> mDelay{0};
    std::mutex mSumLock;  // guards the next two
    Sum mSum{0, 0};
    std::uint64_t mCycle = 1;  // of the sum; another one begins when the effect has taken it

    RenderSlot<Line> mLine;  ///< null without a side chain
    // Render side: the block taken last
    std::int64_t mTakenPosition = 0, mTakenCount = 0;
};

}  // namespace vtb
