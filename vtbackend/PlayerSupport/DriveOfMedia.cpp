#include "vtbackend/PlayerSupport/DriveOfMedia.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

namespace vtb {

namespace {

constexpr std::uint64_t kNone = 0, kTemporaryStorage = 1;

}  // namespace

std::uint64_t GetDriveOf(const afs::VirtualAudioFile& inFile) {
    const bool isTemporary = inFile.GetAudioSourceIndex() == -1;
    return isTemporary ? kTemporaryStorage
                       : afs::Drive::FindDevice(vidavad::filesupport::ToNativePath(inFile.GetVirtualFilename()));
}

std::uint64_t GetDriveOf(const AudioClip& inClip) {
    const auto* const clip = dynamic_cast<const AudioSourceSequenceClip*>(&inClip);
    const auto document = clip ? clip->GetActiveAudioSourceSequence() : nullptr;
    const auto channel = document ? document->GetAudioSourceChannel(std::uint64_t{0}) : nullptr;
    if (!channel) return kNone;
    const std::int64_t start = inClip.GetContentInPoint();
    const boost::shared_ptr<AudioSourceBlockMap> blocks = channel->CopyAllBlocksInTimeRange(start, start + 1);
    for (const auto& [position, block] : *blocks)
        if (const auto& file = block->GetAudioSource()->GetFile()) return GetDriveOf(*file);
    return kNone;
}

}  // namespace vtb
