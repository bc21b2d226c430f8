/// The adaptors through which long jobs read and write audio, whatever lies behind them: a document, temporary files,
/// peak data, or another adaptor.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <cstdint>

namespace vtb {

/// Audio of a fixed number of channels. Made for one job and used by one thread at a time.
///
/// Buffers are planar: one pointer a channel, in the adaptor's channel order, each with room for the whole length. They
/// belong to the caller and are not kept. Positions and lengths count frames at the adaptor's own rate, positions from
/// its own start. A call whose channel count is not the adaptor's returns false and touches nothing.
class BasicAudioInterface : public vidavad::utility::RefCountedObject {
public:
    virtual std::uint64_t GetChannelCount() const = 0;
    virtual std::int32_t GetSampleRate() const = 0;
};

class BasicIAudioInterface : public virtual BasicAudioInterface {
public:
    /// Fills the whole length, or returns false.
    virtual bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                          std::int64_t inLength) = 0;
    /// For a job that begins: from now on it reads what is there now, whatever becomes of the document behind it.
    virtual void TakeSnapshot() {}
};

class BasicOAudioInterface : public virtual BasicAudioInterface {
public:
    /// Leaves the caller's samples as they are. True when the frames were stored.
    virtual bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                               std::int64_t inLength) = 0;
    /// Stores the same frames, but may change the caller's samples, which saves a copy.
    virtual bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                    std::int64_t inLength);
};

class BasicIOAudioInterface : public BasicIAudioInterface, public BasicOAudioInterface {};

// The same without a position: each call goes on where the one before ended.

class BasicIAudioStreamInterface : public virtual BasicAudioInterface {
public:
    virtual bool GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inLength) = 0;
};

class BasicOAudioStreamInterface : public virtual BasicAudioInterface {
public:
    virtual bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inLength) = 0;
    virtual bool PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inLength);
};

class BasicIOAudioStreamInterface : public BasicIAudioStreamInterface, public BasicOAudioStreamInterface {};

}  // namespace vtb
