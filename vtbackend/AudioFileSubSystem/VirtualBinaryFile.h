#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <cstdint>

namespace vtb::afs {

class VirtualAudioFile;

/// Bytes that are no audio, kept in the audio file system: in managed temporary storage, cached and cleaned up.
/// Copies share one storage. Any thread may call it.
class VirtualBinaryFile : public vidavad::utility::RefCountedObject {
public:
    VirtualBinaryFile();
    VirtualBinaryFile(const VirtualBinaryFile& inOther);
    VirtualBinaryFile& operator=(const VirtualBinaryFile&) = delete;
    ~VirtualBinaryFile() override;

    bool Initialize();  // once, before anything is stored
    std::int64_t GetSize() const;
    /// Beyond the end it reads zero bytes.
    bool ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const;
    /// Over what is there, or on from its end.
    bool WriteBytes(std::int64_t inOffset, std::int64_t inCount, const void* inBytes);

private:
    boost::intrusive_ptr<VirtualAudioFile> mFile;  // null until Initialize
};

}  // namespace vtb::afs
