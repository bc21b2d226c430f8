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
};

class AudioFrame : public AsyncMediaFrame {
public:
    void Reset() override;
    float** buffers = nullptr;                         // one per channel
    std::size_t channelCount = 0, allocationSize = 0;  // the two size values
};

class VideoFrameData {  // slots in this order
public:
    virtual void* GetVideoFrameHeader() = 0;
    virtual void* GetVideoFrameBaseAddress() = 0;
    virtual ~VideoFrameData() = default;
};

class VideoFrame : public AsyncMediaFrame {
public:
    boost::shared_ptr<VideoFrameData> data;  // stays when the frame is reset: the next picture goes into it
};

struct MemoryRecycler {  // over vidavad::utility::MemoryRecycler
    static float** GetMultiChannelAudioBuffer(std::size_t inChannels, std::size_t inSamples,
                                              std::size_t& outAllocation);
    static void RecycleMultiChannelAudioBuffer(float** inBuffers, std::size_t inChannels, std::size_t inAllocation);
    static AudioFrame* GetAudioFrame(std::size_t inChannels, std::size_t inSamples);
    static void RecycleAudioFrame(AudioFrame* inFrame);
};
int GetNumPrefetchBuffersForSampleRate(std::int64_t inSampleRate);

struct PlayListRegion {
    std::int64_t start = 0, end = 0;  // samples
    std::int32_t repeatCount = 0, repeatsPlayed = 0;
};
struct PlayListData {
    std::vector<PlayListRegion> regions;
    std::int32_t unused = 0, startRegion = 0, loopRegion = 0;
};
bool IsInRange(std::int64_t inStart, std::int64_t inEnd, std::int64_t inWindowStart, std::int64_t inWindowEnd,
               bool inLooping, std::int64_t inLoopBack, std::int64_t inLoopEnd, float inSpeed,
               const PlayListData* inPlayList, int inReserved);

}  // namespace zedevirav
