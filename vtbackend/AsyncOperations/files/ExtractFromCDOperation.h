#pragma once

#include "vtbackend/AsyncOperations/processing/RenderedAudio.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

/// Reads a track of an audio disc into a temporary file of its own. Cancelled, it ends as completed with what was read
/// by then; so it does when the drive cannot read on, with a warning.
class ExtractFromCDOperation : public AsyncOperation {
public:
    /// Nobody else may use the drive until the operation has ended.
    ExtractFromCDOperation(const vidavad::UTF16String& inProgressDescription,
                           const vidavad::UTF16String& inGeneralDescription, boost::intrusive_ptr<CDDevice> inDevice,
                           std::uint32_t inTrack);

    void Cancel() override;
    virtual std::int64_t GetTrackSamples() const;  // of the whole track
    virtual void GetAudioData(AudioSelection& outSelection) const;

protected:
    void ReleaseSnapshot() override;
    void Process() override;

private:
    bool ReadTrack();  // false when the drive could not read all of it
    bool ReadSectors(std::uint32_t inFirst, std::uint32_t inCount);
    void WriteSectors(const std::vector<std::uint8_t>& inBytes);  // behind those before

    std::atomic<bool> mIsCanceled{false};
    boost::intrusive_ptr<CDDevice> mDevice;  // until the end: it locks the disc in the drive
    const std::uint32_t mFirstSector, mSectorCount;
    std::uint32_t mWrittenSectors = 0;
    RenderedAudio mResult;
    std::vector<std::vector<float>> mChannels;
};

}  // namespace vtb
