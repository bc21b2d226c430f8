#pragma once

#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/shared_ptr.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>

namespace vtb {

class AudioSourceBlock;
/// Where audio ends at the latest, so that positions can be added up.
inline constexpr std::int64_t kLastPosition = std::int64_t{1} << 60;
/// Blocks by their start times.
using AudioSourceBlockMap = std::map<std::int64_t, boost::intrusive_ptr<AudioSourceBlock>>;
/// Block maps by channel number.
using MultiChannelBlockMap = std::map<int, boost::shared_ptr<AudioSourceBlockMap>>;

/// The time range [start, end) of a channel over an audio source: position p reads source sample offset - start + p.
///
/// A block in a channel belongs to that channel alone: whoever puts one there stores a copy. Only the source is shared.
class AudioSourceBlock : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceBlock>;

    static Ptr Create(std::int64_t inStart, std::int64_t inEnd, std::int64_t inSourceSampleOffset,
                      AudioSource::Ptr inSource);
    static Ptr CreateByCopy(const Ptr& inOther);
    /// Null when something is missing or the source cannot be restored.
    static Ptr CreateFromSerialized(const vidavad::proplist::PropList& inList);
    /// One block [inStart, inEnd) for each channel of the source.
    static boost::shared_ptr<MultiChannelBlockMap> CreateBlocksFromMultiChannelSource(std::int64_t inStart,
                                                                                      std::int64_t inEnd,
                                                                                      std::int64_t inSourceSampleOffset,
                                                                                      const AudioSource::Ptr& inSource);
    static boost::shared_ptr<MultiChannelBlockMap> CreateBlocksFromMultiChannelSource(
        std::int64_t inStart, std::int64_t inEnd, std::int64_t inSourceSampleOffset,
        const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile);

    void Copy(const Ptr& inOther);

    std::int64_t GetStartTime() const { return mStart; }
    std::int64_t GetEndTime() const { return mEnd; }
    std::int64_t GetLength() const { return mEnd - mStart; }
    std::int64_t GetSourceSampleOffset() const { return mSourceSampleOffset; }
    void SetStartTime(std::int64_t inStart) { mStart = inStart; }  // the offset stays
    void SetEndTime(std::int64_t inEnd) { mEnd = inEnd; }
    void SetSourceSampleOffset(std::int64_t inOffset) { mSourceSampleOffset = inOffset; }
    void AdjustStartTime(std::int64_t inDelta);  // moves the whole block
    AudioSource::Ptr GetAudioSource() const { return mSource; }
    zodedezezuriz::AudioSampleType GetSampleType() const { return mSource->GetSampleType(); }

    /// A range that is not wholly inside the block writes nothing and gives false, as does a source that fails.
    bool GetAudioData(std::int64_t inPosition, std::int64_t inCount, float* outSamples) const;
    bool GetAudioData_Native(std::int64_t inPosition, std::int64_t inCount, void* outSamples,
                             zodedezezuriz::AudioSampleType inType) const;
    void SerializeOut(vidavad::proplist::PropList& outList) const;

private:
    AudioSourceBlock(std::int64_t inStart, std::int64_t inEnd, std::int64_t inOffset, AudioSource::Ptr inSource);
    bool Contains(std::int64_t inPosition, std::int64_t inCount) const;

    std::int64_t mStart;
    std::int64_t mEnd;
    std::int64_t mSourceSampleOffset;
    AudioSource::Ptr mSource;
};

}  // namespace vtb
