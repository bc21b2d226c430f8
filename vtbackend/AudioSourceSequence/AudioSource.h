#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

/// What a block reads its samples from: one channel of a virtual audio file, endless silence, or a buffer in memory.
/// Immutable and shared by every block, snapshot and operation that uses it, so any thread may read.
class AudioSource : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioSource>;

    /// Flushes what was written to the file first, so that blocks over it survive a crash.
    static Ptr Create(boost::intrusive_ptr<afs::VirtualAudioFile> inFile, std::uint64_t inChannelIndex);
    /// The same source for another of its channels.
    static Ptr Create(const Ptr& inSource, std::uint64_t inChannelIndex) { return inSource->Copy(inChannelIndex); }
    /// Null when the list does not describe a source.
    static Ptr CreateFromSerialized(const vidavad::proplist::PropList& inList);

    AudioSource(const AudioSource&) = delete;
    AudioSource& operator=(const AudioSource&) = delete;
    ~AudioSource() override;

    virtual Ptr Copy(std::uint64_t inChannelIndex) const;
    virtual std::int64_t GetSampleCount() const;
    virtual zodedezezuriz::AudioSampleType GetSampleType() const;
    virtual std::uint64_t GetNumAvailableChannels() const;
    virtual std::uint64_t GetCurrentChannelIndex() const { return mChannelIndex; }
    const boost::intrusive_ptr<afs::VirtualAudioFile>& GetFile() const { return mFile; }  // null: it has none

    /// A range that is not wholly inside the source writes nothing. False when outSamples does not hold the range.
    virtual bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const;
    /// In the source's own sample type; any other type writes nothing.
    virtual bool GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                                     zodedezezuriz::AudioSampleType inType) const;
    virtual void SerializeOut(vidavad::proplist::PropList& outList) const;

protected:
    AudioSource(boost::intrusive_ptr<afs::VirtualAudioFile> inFile, std::uint64_t inChannelIndex);

private:
    const boost::intrusive_ptr<afs::VirtualAudioFile> mFile;  // null in the sources without a file
    const std::uint64_t mChannelIndex;
};

/// Exact zeros of any length.
AudioSource::Ptr CreateSilentAudioSource(zodedezezuriz::AudioSampleType inType, std::uint64_t inChannelCount,
                                         std::uint64_t inChannelIndex);
/// In the place of a source whose audio is missing now: all reads fail. It is stored as that source was, since the
/// audio may be back another time.
AudioSource::Ptr CreateMissingAudioSource(const vidavad::proplist::PropList& inStored);
/// An endless silence, and no other source: these have an end.
bool IsEndlessSilence(const AudioSource& inSource);
/// Over memory that the caller keeps alive as long as the source.
AudioSource::Ptr CreateRawBufferAudioSource(float* inSamples, std::int64_t inCount);

}  // namespace vtb
