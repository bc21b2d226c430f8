/*
 * Keeps arbitrary bytes in a mono audio file with one byte a sample, so that sample offsets serve
 * as byte offsets. Initialize creates that file; before it, the size is 0 and reads and writes
 * give false.
 */
#include "vtbackend/AudioFileSubSystem/VirtualBinaryFile.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

namespace vtb::afs {

VirtualBinaryFile::VirtualBinaryFile() = default;

// The bases are built afresh, not copied from inOther; only mFile is shared.
VirtualBinaryFile::VirtualBinaryFile(const VirtualBinaryFile& inOther)
    : RefCountedInterface(), RefCountedObject(), mFile(inOther.mFile) {}

VirtualBinaryFile::~VirtualBinaryFile() = default;

bool VirtualBinaryFile::Initialize() {
    // A second call gives false and leaves the stored bytes as they are.
    if (mFile) return false;
    // One byte a sample: counts of frames are counts of bytes.
    auto format = zodedezezuriz::AudioFormat::CreateAudioFormat(zodedezezuriz::CreateMonoChannelLayout(), 44100);
    format.SetSampleType(zodedezezuriz::kAudioSampleType_UInt8);
    mFile = AudioFileSystem::AudioFileCreate(format);
    return mFile != nullptr;
}

std::int64_t VirtualBinaryFile::GetSize() const {
    return mFile ? mFile->GetSampleCount() : 0;
}

bool VirtualBinaryFile::ReadBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const {
    return mFile && mFile->ReadChannelsNative(inOffset, inCount, {outBytes}, 0, 0);
}

bool VirtualBinaryFile::WriteBytes(std::int64_t inOffset, std::int64_t inCount, const void* inBytes) {
    // An offset equal to the size appends; one beyond it is refused, so no gap arises.
    return inOffset >= 0 && inOffset <= GetSize() && mFile &&
           mFile->WriteChannelsNative(inOffset, inCount, {const_cast<void*>(inBytes)}, 0, 0);  // only read
}

}  // namespace vtb::afs
