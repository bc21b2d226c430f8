/// Frames that travel from prefetch sources to streams, their recycler, and play lists.
#pragma once

#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/shared_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zedevirav {

class AsyncMediaFrame {
public:
    virtual ~AsyncMediaFrame() = default;
    virtual void Reset();                // back to the values below
    std::atomic<std::int32_t> state{0};  // 1 filled and valid
    std::atomic<std::int32_t> cancelled{0};
    vidavad::utility::Guid renderID;
    std::uint64_t requestTimeStamp = 0;  // HighPrecisionTime
    double readTime = 0.0;               // seconds
    std::int64_t frameNumber = -1;
    bool isMissing = false;  // it could not be read, and may be there later
};

class AudioFrame : public AsyncMediaFrame {
public:
    void Reset() override;                             // forgets the buffers too: whoever took them gives them back
    float** buffers = nullptr;                         // one per channel
    std::size_t channelCount = 0, allocationSize = 0;  // 0 where the source does not say
};

class VideoFrameData {  // slots in this order
public:
    virtual void* GetVideoFrameHeader() = 0;
    virtual void* GetVideoFrameBaseAddress() = 0;
    virtual ~VideoFrameData() = default;
};

class VideoFrame : public AsyncMediaFrame {
public:
    boost::shared_ptr<VideoFrameData> data;  // stays through a Reset: the next picture is read into it
};

/// Frames and their buffers, over vidavad::utility::MemoryRecycler. A buffer holds what was last left in it. It knows
/// its own size, so the sizes that come back with it are not looked at; the allocation size depends on channels and
/// samples alone.
struct MemoryRecycler {
    static float** GetMultiChannelAudioBuffer(std::size_t inChannels, std::size_t inSamples,
                                              std::size_t& outAllocation);
    static void RecycleMultiChannelAudioBuffer(float** inBuffers, std::size_t inChannels, std::size_t inAllocation);
    static AudioFrame* GetAudioFrame(std::size_t inChannels, std::size_t inSamples);
    static void RecycleAudioFrame(AudioFrame* inFrame);
};
constexpr std::int64_t kPrefetchFrameLength = 32768;                // samples that are read ahead at a time
int GetNumPrefetchBuffersForSampleRate(std::int64_t inSampleRate);  // some four seconds of such frames

/// Regions that are played one after another in place of the range. The loop region is where a looping list goes on
/// after its last one.
struct PlayListRegion {
    std::int64_t start = 0, end = 0;  // samples
    std::int32_t repeatCount = 0, repeatsPlayed = 0;
};
struct PlayListData {
    std::vector<PlayListRegion> regions;
    std::int32_t unused = 0, startRegion = 0, loopRegion = 0;
};
}  // namespace zedevirav
