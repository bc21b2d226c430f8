/// The bases of everything that moves the raw bytes of one audio file: the audio file system's own readers and
/// writers, and those of format plug-ins.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>

namespace vtb {

/// Positions count from the first byte of the audio. Calls come one at a time; any of them may throw.
class FileReader : public vidavad::utility::RefCountedObject {
public:
    /// False unless all bytes were read. The base has none to read, and succeeds.
    virtual bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes);
    /// Without waiting for a disk. False unless all bytes were read.
    virtual bool ReadFromMemory(std::int64_t, std::uint32_t, void*) const { return false; }
    /// What opens the file again after a crash: the media host reads it. Empty for readers of the audio file system's
    /// own.
    virtual vidavad::UTF16String GetOpener() const { return {}; }
    /// Another file may have taken the name since. It is opened instead when it has as much audio of the same kind;
    /// else false, and the reader goes on with the old one.
    virtual bool FollowName() { return true; }
    /// Takes into memory what was read of the file's metadata by reference: somebody is about to change them.
    virtual void KeepMetadata() {}
    /// Lets go of the file, so that others may replace it.
    virtual void Quiet() {}
    /// Opens the file again, as it is now.
    virtual void ReOpenWaveFileForRead() {}
};

/// Positions count from the first byte of the audio. Calls come one at a time; any of them may throw.
class FileWriter : public vidavad::utility::RefCountedObject {
public:
    /// False unless all bytes were accepted. The base takes them and keeps none.
    virtual bool WriteAudioDataBytes(std::int64_t inPosition, std::uint32_t inCount, const void* inBytes);
    /// No byte from here on belongs to the audio.
    virtual void SetFinalLength(std::int64_t inLength);
    virtual void EndWrite() {}
};

}  // namespace vtb
