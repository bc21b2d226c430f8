#include "vtbackend/AudioSourceSequence/AudioSource.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <limits>

namespace vtb {

using vidavad::proplist::PropList;
using zodedezezuriz::AudioSampleType;

namespace {

constexpr char kType[] = "AudioSourceType";
constexpr char kNormalAudioSource[] = "NormalAudioSource";
constexpr char kSilentAudioSource[] = "SilentAudioSource";

bool IsInside(std::int64_t inStart, std::int64_t inCount, std::int64_t inLength) {
    return inStart >= 0 && inCount >= 0 && inStart <= inLength && inCount <= inLength - inStart;
}

class SilentAudioSource final : public AudioSource {
public:
    SilentAudioSource(AudioSampleType inType, std::uint64_t inChannelCount, std::uint64_t inChannelIndex)
        : AudioSource({}, inChannelIndex), mType(inType), mChannelCount(inChannelCount) {}

    Ptr Copy(std::uint64_t inChannelIndex) const override {
        return new SilentAudioSource(mType, mChannelCount, inChannelIndex);
    }
    std::int64_t GetSampleCount() const override { return std::numeric_limits<std::int64_t>::max(); }
    AudioSampleType GetSampleType() const override { return mType; }
    std::uint64_t GetNumAvailableChannels() const override { return mChannelCount; }

    bool GetAudioData(std::int64_t, std::int64_t inCount, float* outSamples) const override {
        FillWithSilence(outSamples, inCount, zodedezezuriz::kAudioSampleType_Float32);
        return true;
    }
    bool GetAudioData_Native(std::int64_t, std::int64_t inCount, void* outSamples,
                             AudioSampleType inType) const override {
        if (inType != mType) return false;
        FillWithSilence(outSamples, inCount, mType);
        return true;
    }
    void SerializeOut(PropList& outList) const override {
        outList.Clear();
        outList.SetValue(kType, kSilentAudioSource);
        outList.SetValue("SampleType", static_cast<std::uint32_t>(mType));
        outList.SetValue("NumChannels", static_cast<std::uint32_t>(mChannelCount));
        outList.SetValue("MyChannel", static_cast<std::uint32_t>(GetCurrentChannelIndex()));
    }

private:
    const AudioSampleType mType;
    const std::uint64_t mChannelCount;
};

/// Nothing can be read of it, as of a drive that goes later.
class MissingAudioSource final : public AudioSource {
public:
    MissingAudioSource(const PropList& inStored, std::uint64_t inChannelIndex)
        : AudioSource({}, inChannelIndex), mStored(inStored) {}

    Ptr Copy(std::uint64_t inChannelIndex) const override { return new MissingAudioSource(mStored, inChannelIndex); }
    std::int64_t GetSampleCount() const override {
        return std::numeric_limits<std::int64_t>::max() - 1;
    }  // not endless
    AudioSampleType GetSampleType() const override { return zodedezezuriz::kAudioSampleType_Float32; }
    std::uint64_t GetNumAvailableChannels() const override { return 1; }
    bool GetAudioData(std::int64_t, std::int64_t, float*) const override { return false; }
    bool GetAudioData_Native(std::int64_t, std::int64_t, void*, AudioSampleType) const override { return false; }
    void SerializeOut(PropList& outList) const override { outList = mStored; }

private:
    const PropList mStored;
};

class RawBufferAudioSource final : public AudioSource {
public:
    RawBufferAudioSource(float* inSamples, std::int64_t inCount)
        : AudioSource({}, 0), mSamples(inSamples), mCount(inCount) {}

    Ptr Copy(std::uint64_t) const override { return new RawBufferAudioSource(mSamples, mCount); }
    std::int64_t GetSampleCount() const override { return mCount; }
    AudioSampleType GetSampleType() const override { return zodedezezuriz::kAudioSampleType_Float32; }
    std::uint64_t GetNumAvailableChannels() const override { return 1; }

    bool GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const override {
        if (!IsInside(inStart, inCount, mCount)) return false;
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), mSamples + inStart, outSamples);
        return true;
    }
    bool GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                             AudioSampleType inType) const override {
        return inType == GetSampleType() && GetAudioData(inStart, inCount, static_cast<float*>(outSamples));
    }
    /// An empty list: nobody could find the memory again.
    void SerializeOut(PropList& outList) const override { outList.Clear(); }

private:
    float* const mSamples;
    const std::int64_t mCount;
};

AudioSource::Ptr CreateFileSource(const PropList& inList) {
    std::int32_t channel = 0;
    const PropList* fileList = inList.GetSubList("VirtualAudioFile");
    if (!fileList || !inList.GetValue("ChannelIndex", channel) || channel < 0) return {};
    const auto file = afs::AudioFileSystem::AudioFileCreateFromSerialized(*fileList);
    if (!file) return {};
    // A mono file gives its only channel, whatever the index says.
    const std::uint64_t channels = file->GetFormat().GetChannelCount();
    if (channels > 1 && static_cast<std::uint64_t>(channel) >= channels) return {};
    return AudioSource::Create(file, static_cast<std::uint64_t>(channel));
}

AudioSource::Ptr CreateSilentSource(const PropList& inList) {
    std::uint32_t type = 0, channels = 0, channel = 0;
    if (!inList.GetValue("SampleType", type) || !inList.GetValue("NumChannels", channels) ||
        !inList.GetValue("MyChannel", channel) || !zodedezezuriz::GetBytesPerSample(AudioSampleType(type))) {
        return {};
    }
    return CreateSilentAudioSource(AudioSampleType(type), channels, channel);
}

}  // namespace

AudioSource::AudioSource(boost::intrusive_ptr<afs::VirtualAudioFile> inFile, std::uint64_t inChannelIndex)
    : mFile(std::move(inFile)), mChannelIndex(inChannelIndex) {}

AudioSource::~AudioSource() = default;

AudioSource::Ptr AudioSource::Create(boost::intrusive_ptr<afs::VirtualAudioFile> inFile, std::uint64_t inChannelIndex) {
    const afs::Patience patience;  // a recording is shown while its drive wakes up
    if (inFile) inFile->FlushWrittenDataToDisk();
    return new AudioSource(std::move(inFile), inChannelIndex);
}

AudioSource::Ptr AudioSource::CreateFromSerialized(const PropList& inList) {
    vidavad::UTF8String type;
    if (!inList.GetValue(kType, type)) return {};
    if (type == kNormalAudioSource) return CreateFileSource(inList);
    if (type == kSilentAudioSource) return CreateSilentSource(inList);
    return {};
}

AudioSource::Ptr AudioSource::Copy(std::uint64_t inChannelIndex) const {
    return new AudioSource(mFile, inChannelIndex);
}

std::int64_t AudioSource::GetSampleCount() const {
    return mFile->GetSampleCount();
}

AudioSampleType AudioSource::GetSampleType() const {
    return mFile->GetFormat().GetSampleType();
}

std::uint64_t AudioSource::GetNumAvailableChannels() const {
    return mFile->GetFormat().GetChannelCount();
}

bool AudioSource::GetAudioData(std::int64_t inStart, std::int64_t inCount, float* outSamples) const {
    return IsInside(inStart, inCount, GetSampleCount()) &&
           mFile->ReadChannels(inStart, inCount, {outSamples}, afs::kChannelIO_SelectChannel, mChannelIndex) &&
           !mFile->IsQuiet();  // it gives silence then
}

bool AudioSource::GetAudioData_Native(std::int64_t inStart, std::int64_t inCount, void* outSamples,
                                      AudioSampleType inType) const {
    return inType == GetSampleType() && IsInside(inStart, inCount, GetSampleCount()) &&
           mFile->ReadChannelsNative(inStart, inCount, {outSamples}, afs::kChannelIO_SelectChannel, mChannelIndex) &&
           !mFile->IsQuiet();
}

void AudioSource::SerializeOut(PropList& outList) const {
    outList.Clear();
    outList.SetValue(kType, kNormalAudioSource);
    outList.SetValue("ChannelIndex", static_cast<std::int32_t>(mChannelIndex));
    mFile->SerializeOut(*outList.NewSubList("VirtualAudioFile"));
}

AudioSource::Ptr CreateSilentAudioSource(AudioSampleType inType, std::uint64_t inChannelCount,
                                         std::uint64_t inChannelIndex) {
    return new SilentAudioSource(inType, inChannelCount, inChannelIndex);
}

AudioSource::Ptr CreateMissingAudioSource(const PropList& inStored) {
    std::int32_t channel = 0;
    inStored.GetValue("ChannelIndex", channel);
    return new MissingAudioSource(inStored, static_cast<std::uint64_t>(std::max(channel, 0)));
}

bool IsEndlessSilence(const AudioSource& inSource) {
    return inSource.GetSampleCount() == std::numeric_limits<std::int64_t>::max();
}

AudioSource::Ptr CreateRawBufferAudioSource(float* inSamples, std::int64_t inCount) {
    return new RawBufferAudioSource(inSamples, inCount);
}

}  // namespace vtb
