#pragma once

#include <cstdint>

namespace vtb {

class AudioClip;
namespace afs {
class VirtualAudioFile;
}

/// A number for each drive, so that whoever reads ahead knows who else waits for the same one. It asks the system,
/// never the drive, which may not answer. Any thread.
std::uint64_t GetDriveOf(const afs::VirtualAudioFile& inFile);
/// That of the audio with which the clip begins; 0: it has none.
std::uint64_t GetDriveOf(const AudioClip& inClip);

}  // namespace vtb
