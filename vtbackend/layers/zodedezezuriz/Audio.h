/// Sample types, channel layouts and audio formats.
#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace zodedezezuriz {

enum AudioSampleType : std::uint32_t {
    kAudioSampleType_UInt8 = 10,  // 128 is zero
    kAudioSampleType_Int16 = 20,
    kAudioSampleType_Int24 = 30,  // three bytes
    kAudioSampleType_Float32 = 40
};

/// The type may come from a file: any other value has no bytes.
constexpr std::uint32_t GetBytesPerSample(AudioSampleType inType) {
    switch (inType) {
        case kAudioSampleType_UInt8:
            return 1;
        case kAudioSampleType_Int16:
            return 2;
        case kAudioSampleType_Int24:
            return 3;
        case kAudioSampleType_Float32:
            return 4;
    }
    return 0;
}
constexpr bool IsFloat(AudioSampleType inType) {
    return inType == kAudioSampleType_Float32;
}
/// What every byte of a silent sample is.
constexpr std::uint8_t GetSilentByte(AudioSampleType inType) {
    return inType == kAudioSampleType_UInt8 ? 0x80 : 0;
}

/// What is rendered, played or recorded has no more channels: places for them are kept ahead.
constexpr std::size_t kMostChannels = 64;

enum AudioChannelLabel : std::uint32_t {
    kAudioChannelLabel_Discrete = 0,  // no label
    kAudioChannelLabel_Left = 100,
    kAudioChannelLabel_Right = 101,
    kAudioChannelLabel_Center = 102,
    kAudioChannelLabel_LFE = 103,
    kAudioChannelLabel_LeftSurround = 104,
    kAudioChannelLabel_RightSurround = 105,
    kAudioChannelLabel_BackCenter = 106,
    kAudioChannelLabel_FrontLeftOfCenter = 107,
    kAudioChannelLabel_FrontRightOfCenter = 108,
    kAudioChannelLabel_SideLeft = 109,
    kAudioChannelLabel_SideRight = 110,
    kAudioChannelLabel_TopCenter = 111,
    kAudioChannelLabel_TopFrontLeft = 112,
    kAudioChannelLabel_TopFrontRight = 113,
    kAudioChannelLabel_TopFrontCenter = 114,
    kAudioChannelLabel_TopBackLeft = 115,
    kAudioChannelLabel_TopBackRight = 116,
    kAudioChannelLabel_TopBackCenter = 117,
    kAudioChannelLabel_Ambisonic = 134  // marks the first channel of an ambisonic layout
};

struct AudioChannelDescription {  // exactly one 32-bit word
    AudioChannelLabel label = kAudioChannelLabel_Discrete;
    AudioChannelDescription() = default;
    AudioChannelDescription(AudioChannelLabel l) : label(l) {}
    bool operator==(const AudioChannelDescription&) const = default;
};
static_assert(sizeof(AudioChannelDescription) == 4);
using AudioChannelLayout = std::vector<AudioChannelDescription>;

AudioChannelLayout CreateMonoChannelLayout();         // {100}
AudioChannelLayout CreateStereoChannelLayout();       // {100, 101}
AudioChannelLayout CreateBroadcast51ChannelLayout();  // {100, 101, 102, 103, 104, 105}
AudioChannelLayout CreateMultichannelLayoutWithDefaultLabels(std::uint32_t inCount);

class AudioFormat {
public:
    AudioFormat() = default;  // 0 Hz, 32-bit float, no channels
    virtual ~AudioFormat() = default;
    AudioFormat(const AudioFormat&) = default;
    AudioFormat& operator=(const AudioFormat&) = default;
    bool operator==(const AudioFormat&) const = default;  // rate, sample type and labels
    static AudioFormat CreateDefaultAudioFormat(std::uint64_t inChannelCount, std::int32_t inSampleRate);
    static AudioFormat CreateAudioFormat(const AudioChannelLayout&, std::int32_t inSampleRate);

    std::int32_t GetSampleRate() const { return mSampleRate; }  // 0: unset
    void SetSampleRate(std::int32_t r) { mSampleRate = r; }
    AudioSampleType GetSampleType() const { return mSampleType; }
    void SetSampleType(AudioSampleType t) { mSampleType = t; }
    std::uint64_t GetChannelCount() const { return mLayout.size(); }
    const AudioChannelLayout& GetChannelLayout() const { return mLayout; }
    void GetChannelLayout(AudioChannelLayout& outLayout) const { outLayout = mLayout; }
    void SetChannelLayout(const AudioChannelLayout& l) { mLayout = l; }
    AudioChannelDescription GetChannelDescription(std::uint64_t inIndex) const;  // out of range: label 0
    std::uint64_t GetChannelIndex(AudioChannelDescription inLabel) const;        // absent: the channel count
    std::uint32_t GetSampleAlignment() const;  // bytes per frame = bytes per sample x channels
private:
    std::int32_t mSampleRate = 0;
    AudioSampleType mSampleType = kAudioSampleType_Float32;
    AudioChannelLayout mLayout;
};

class AudioBusDescription {
public:
    AudioBusDescription() = default;
    AudioBusDescription(AudioChannelLayout l, std::uint32_t inType) : mLayout(std::move(l)), mType(inType) {}
    const vidavad::UTF16String& GetName() const { return mName; }  // side-chain buses
    void SetName(const vidavad::UTF16String& n) { mName = n; }
    const AudioChannelLayout& GetLayout() const { return mLayout; }
    std::uint32_t GetType() const { return mType; }  // 1: side chain; 0: main
private:
    AudioChannelLayout mLayout;
    std::uint32_t mType = 0;
    vidavad::UTF16String mName;
};

class ChannelMap {  // device ports, device streams, effects
public:
    ChannelMap() = default;
    ChannelMap(std::vector<int> inEntries, AudioChannelLayout inLayout);
    int GetNumberOfChannels() const;
    int operator[](int inChannel) const;                                  // entry; -1 when none
    int Find(int inEntry) const;                                          // first channel with this entry, else -1
    int GetSourceChannelIndexForChannelLabel(AudioChannelLabel) const;    // -1 when absent
    int GetSourceChannelIndexForLabelIndex(std::uint32_t inIndex) const;  // -1 none, -2 "same position"
private:
    std::vector<int> mEntries;
    AudioChannelLayout mLayout;
};

bool HasChannelLabel(const AudioChannelLayout&, AudioChannelLabel);  // label 0 asks for an unlabelled channel
bool HasChannelLabeling(const AudioChannelLayout&);                  // any label other than 0
void ReplaceDiscreteLabelsWithDestinationLayoutLabels(AudioChannelLayout& ioLayout, const AudioChannelLayout& inLabels);
bool RemapChannelOrdering(const AudioChannelLayout& inFrom, const AudioChannelLayout& inTo,
                          std::vector<std::uint64_t>& outIndices);
bool RemapChannelLabelOrdering(const std::vector<AudioChannelLabel>& inFrom, const std::vector<AudioChannelLabel>& inTo,
                               std::vector<std::uint64_t>& outIndices);
std::vector<std::vector<double>> ComputeChannelConversionMatrix(const AudioChannelLayout& inSource,
                                                                const AudioChannelLayout& inTarget);

}  // namespace zodedezezuriz
namespace lummediatypes = zodedezezuriz;
