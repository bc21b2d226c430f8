#pragma once

#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

/// The new audio of an operation: a temporary file, and the overview of each of its channels.
///
/// Written by one thread of the operation at a time, and read when that has ended. What cannot be stored ends the
/// operation by an AsyncOperationException.
class RenderedAudio {
public:
    /// The first frame of the file stands for position inStart of the document.
    explicit RenderedAudio(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inStart = 0);
    ~RenderedAudio();
    RenderedAudio(const RenderedAudio&) = delete;
    RenderedAudio& operator=(const RenderedAudio&) = delete;

    void CheckFile() const;  // ends the operation when none could be made
    const boost::intrusive_ptr<afs::VirtualAudioFile>& GetFile() const { return mFile; }
    zodedezezuriz::AudioFormat GetFormat() const;
    const std::vector<pk::PeakChannel::Ptr>& GetPeakChannels() const { return mPeaks; }
    std::size_t GetChannelCount() const { return mPeaks.size(); }
    std::int64_t GetFrameCount() const;
    void SetStart(std::int64_t inStart);

    // One buffer a channel; positions are those of the file.
    void Write(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels);
    void WritePeaks(std::int64_t inPosition, std::int64_t inCount, const float* const* inChannels);
    void WriteSamples(std::int64_t inPosition, std::int64_t inCount, float* const* inChannels);
    /// Brings everything written so far to the disk.
    void Flush();

    /// All of it, keyed 0, 1, 2 and so on. Empty without a frame.
    AudioSelection GetSelection() const;
    /// A part of it, by its position in the document.
    AudioSelection GetSelection(std::int64_t inPosition, std::int64_t inCount) const;

private:
    const boost::intrusive_ptr<afs::VirtualAudioFile> mFile;
    const std::vector<pk::PeakChannel::Ptr> mPeaks;
    std::int64_t mStart;
    std::vector<float*> mChannels;  // of the write that goes on
};

}  // namespace vtb
