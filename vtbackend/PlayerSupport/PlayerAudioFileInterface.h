#pragma once

#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

/// Records into the engine's own storage, where documents can use the samples as soon as they are written.
///
/// The control thread's, but for what the thread for recording writes. A write that fails, or finds no file, is told to
/// the user as a full disk.
class PlayerAudioFileInterface : public zedevirav::AudioFileInterface, public vidavad::utility::RefCountedObject {
public:
    using FilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;

    /// A new WAVE file, which is written in place, or temporary storage. It is made by Open: until then a file that has
    /// the name stays, and a full disk need make no room.
    PlayerAudioFileInterface(std::optional<vidavad::UTF16String> inPath, const zodedezezuriz::AudioFormat& inFormat);
    /// Temporary storage, at once.
    explicit PlayerAudioFileInterface(const zodedezezuriz::AudioFormat& inFormat);
    explicit PlayerAudioFileInterface(FilePtr inFile);                  // may be null
    PlayerAudioFileInterface(const PlayerAudioFileInterface& inOther);  // the same file

    /// The recording begins, also while the drive of its WAVE file sleeps. Where none can be made, the user is told,
    /// and it goes to temporary storage. inChoosePath makes another path of the one that was given, on a thread of the
    /// drive.
    using ChoosePath = std::function<vidavad::UTF16String(const vidavad::UTF16String&)>;
    void Open(const ChoosePath& inChoosePath = std::identity());
    vidavad::UTF16String GetFullPath() override;
    void Reset() override;  // goes on in a new file in temporary storage
    bool WriteChannels(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels) override;
    void SetFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    std::int64_t GetSampleCount() override;
    void EndWrite() override;
    void PrepareForLastWrites() override;
    void SetShift(std::int64_t inShift) override { mShift = inShift; }

    /// Samples that follow each other in the file and on the timeline, and the peaks of each channel.
    struct WrittenAudio {
        std::int64_t start = 0, count = 0, shift = 0;
        std::vector<pk::PeakData::Ptr> peaks;
    };
    /// What has been written since the last call, up to the next turn of a loop.
    WrittenAudio TakeWrittenAudio();

    const FilePtr& GetVirtualAudioFile() const { return mFile; }  // null when there was no room for one
    std::uint64_t GetFileChannel(std::uint64_t inChannel) const;  // that holds a channel of the format

private:
    void MakeTemporaryFile();
    void TakeFormat(const zodedezezuriz::AudioFormat& inFormat);
    void TellOfRefusal();
    void Measure(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels);

    zodedezezuriz::AudioFormat mFormat;         // of the file, which has its own order of speakers
    std::vector<std::uint64_t> mFileChannels;   // what they hold
    std::optional<vidavad::UTF16String> mPath;  // of a WAVE file that is yet to be made
    FilePtr mFile;
    bool mIsRefusalTold = false;  // until a write succeeds
    std::int64_t mShift = 0;

    struct Stretch {
        std::int64_t start, shift;
        std::vector<pk::PeakChannel::Ptr> peaks;
    };
    std::mutex mPeaksLock;            ///< guards what follows
    std::deque<Stretch> mStretches;   ///< of what nobody has taken yet
    std::int64_t mMeasuredShift = 0;  ///< the last one
    std::int64_t mTakenEnd = 0;
};

}  // namespace vtb
