#pragma once

#include <cstdint>

namespace vtb {

/// Takes the device input that a render track records. Called on the render side, so it neither waits nor allocates.
class AudioContentWriter {
public:
    virtual ~AudioContentWriter() = default;
    /// One block, and the device's time at which it came in. The pointers are good until the call returns.
    virtual void WriteAudioData(float**, std::int64_t, std::int64_t) {}
};

}  // namespace vtb
