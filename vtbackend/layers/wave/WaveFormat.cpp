/*
 * Decodes the bytes of a WAVE format chunk into a WaveFormatInfo, encodes such a record back into
 * bytes, and picks the function that turns stored samples into floats. Both directions share one
 * table of speaker labels and the same sub-format builders, so the parser recognises what the
 * writer puts down. The chunk's length decides which fields are read, the chosen structure size
 * which are written. For samples, small types each give a width and a ToFloat, and Convert is
 * instantiated with one of them. Nothing is kept between calls, but writing also depends on the
 * debug settings.
 */
#include "vtbackend/layers/wave/WaveFormat.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/wave/LittleEndian.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <string>
#include <utility>

namespace wave {

namespace {

using vidavad::utility::Guid;

// The format chunk. Its size tells how far it goes.
//
//    0  u16  tag              12  u16  bytes per frame      18  u16  valid bits
//    2  u16  channels         14  u16  bits per sample      20  u32  speaker mask
//    4  u32  sample rate      16  u16  count of the bytes   24  16   sub-format
//    8  u32  bytes per second          that follow          40       extra bytes
constexpr std::size_t kSizeWithoutBits = 14, kPlainSize = 16, kSizeWithExtra = 18, kExtensibleSize = 40;
constexpr std::uint16_t kExtraInExtensible = 22;  // from 18 to 40

constexpr std::uint16_t kTag_PCM = 1, kTag_ADPCM = 2, kTag_Float = 3, kTag_ALaw = 6, kTag_MuLaw = 7, kTag_IMAADPCM = 17,
                        kTag_GSM610 = 49, kTag_Extensible = 0xFFFE;

// Only the first field varies, and it carries the plain tag. A sub-format is therefore recognised
// by building the id for a candidate tag and comparing the two.
constexpr Guid StandardSubFormat(std::uint16_t inTag) {
    return Guid(inTag, 0, 0x10, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71);
}
constexpr Guid AmbisonicSubFormat(std::uint16_t inTag) {
    return Guid(inTag, 0x0721, 0x11D3, 0x86, 0x44, 0xC8, 0xC1, 0xCA, 0, 0, 0);
}

/// The channel label of every speaker position, from bit 0 of the mask up.
constexpr std::array<std::uint32_t, 18> kSpeakerLabels{100, 101, 102, 103, 104, 105, 107, 108, 106,
                                                       109, 110, 111, 112, 114, 113, 115, 117, 116};

// A tag that is not in the table yields inOtherwise, which lets the parser keep a kind that it
// found by other means.
WaveFormatKind KindOfTag(std::uint16_t inTag, WaveFormatKind inOtherwise) {
    constexpr std::pair<std::uint16_t, WaveFormatKind> kKinds[] = {
        {kTag_PCM, kWaveFormat_PCM},           {kTag_Float, kWaveFormat_Float}, {kTag_ADPCM, kWaveFormat_ADPCM},
        {kTag_IMAADPCM, kWaveFormat_IMAADPCM}, {kTag_ALaw, kWaveFormat_ALaw},   {kTag_MuLaw, kWaveFormat_MuLaw},
        {kTag_GSM610, kWaveFormat_GSM610}};
    for (const auto& [tag, kind] : kKinds)
        if (tag == inTag) return kind;
    return inOtherwise;
}

// A standard sub-format replaces the tag and leaves the kind to KindOfTag. An ambisonic one sets
// the kind and leaves the tag extensible, because its plain tag would make it look like ordinary
// PCM or float. An id that matches none changes nothing.
void ApplySubFormat(const Guid& inSubFormat, WaveFormatInfo& ioFormat) {
    for (const auto tag : {kTag_PCM, kTag_Float, kTag_ALaw, kTag_MuLaw, kTag_ADPCM})
        if (inSubFormat == StandardSubFormat(tag)) ioFormat.formatTag = tag;
    if (inSubFormat == AmbisonicSubFormat(kTag_PCM)) ioFormat.kind = kWaveFormat_AmbisonicPCM;
    if (inSubFormat == AmbisonicSubFormat(kTag_Float)) ioFormat.kind = kWaveFormat_AmbisonicFloat;
}

// The result has exactly inChannels labels. Surplus mask bits are dropped and channels without a
// bit become discrete: mask 0x3 with 4 channels gives 100, 101 and two discrete ones. Bits from 18
// up have no label and are ignored.
std::vector<zodedezezuriz::AudioChannelLabel> LabelsOfMask(std::uint32_t inMask, std::size_t inChannels) {
    std::vector<zodedezezuriz::AudioChannelLabel> labels;
    for (std::size_t bit = 0; bit < kSpeakerLabels.size() && labels.size() < inChannels; ++bit)
        if (inMask >> bit & 1) labels.push_back(zodedezezuriz::AudioChannelLabel(kSpeakerLabels[bit]));
    labels.resize(inChannels, zodedezezuriz::kAudioChannelLabel_Discrete);
    return labels;
}

/// The mask orders its speakers, so a label counts only when it comes after the one before it.
std::uint32_t MaskOfLabels(const std::vector<zodedezezuriz::AudioChannelLabel>& inLabels) {
    std::uint32_t mask = 0;
    auto next = kSpeakerLabels.begin();
    for (const auto label : inLabels) {
        // The search starts behind the previous match. Labels 100, 101, 109, 110 set bits 0, 1, 9
        // and 10, mask 0x603. With 101, 100, 102 the 100 is no longer found, so only bits 1 and 2
        // are set, and the caller sees fewer bits than channels.
        const auto match = std::find(next, kSpeakerLabels.end(), static_cast<std::uint32_t>(label));
        if (match == kSpeakerLabels.end()) continue;
        mask |= 1u << (match - kSpeakerLabels.begin());
        next = match + 1;
    }
    return mask;
}

bool IsAmbisonic(const WaveFormatInfo& inFormat) {
    return inFormat.kind == kWaveFormat_AmbisonicPCM || inFormat.kind == kWaveFormat_AmbisonicFloat;
}

// True when the plain structure says enough: for mono and stereo, and where the mask misses a
// channel and so could not describe the layout. Ambisonic formats are excepted, as only the
// extensible structure has room for the sub-format that marks them.
bool NeedsNoSpeakers(const WaveFormatInfo& inFormat, std::uint32_t inMask) {
    const zodedezezuriz::AudioChannelLayout layout(inFormat.channelLabels.begin(), inFormat.channelLabels.end());
    if (layout == zodedezezuriz::CreateStereoChannelLayout() || layout == zodedezezuriz::CreateMonoChannelLayout())
        return true;
    return std::popcount(inMask) != inFormat.channels && !IsAmbisonic(inFormat);
}

/// Developers can force a structure, to see how other programs take it.
std::size_t ForcedStructureSize(std::size_t inSize) {
    const auto& settings = vidavad::debug::DebugDatabase::Instance();
    if (settings.GetEntry("lumaudiofile.SpecifyWaveFormatStruct", "false") != "true") return inSize;
    // Without a size entry the regular size stays. Text that is no number gives 0, for which
    // WriteWaveFormatHeader returns an empty chunk.
    const auto size = settings.GetEntry("lumaudiofile.WaveFormatStructSize", std::to_string(inSize));
    return std::strtoul(size.c_str(), nullptr, 10);
}

}  // namespace

// The record is built in a local and moved out at the end, so outFormat is untouched when the
// result is false.
bool ParseWaveFormat(std::span<const std::uint8_t> inChunk, WaveFormatInfo& outFormat) {
    if (inChunk.size() < kSizeWithoutBits) return false;
    const auto* bytes = inChunk.data();
    WaveFormatInfo format;
    format.formatTag = ReadNumber<std::uint16_t>(bytes);
    format.channels = ReadNumber<std::uint16_t>(bytes + 2);
    format.sampleRate = ReadNumber<std::uint32_t>(bytes + 4);
    // The file tells the size of a whole frame, so 6 bytes with 2 channels make 3 per sample. The
    // check keeps a chunk with 0 channels from dividing by zero.
    if (format.channels > 0)
        format.bytesPerSample = ReadNumber<std::uint16_t>(bytes + 12) / static_cast<std::uint32_t>(format.channels);
    // A chunk of 14 or 15 bytes ends before the bits field, so they are derived from the bytes: 2
    // bytes count as 16 bits.
    format.bitsPerSample =
        inChunk.size() < kPlainSize ? format.bytesPerSample * 8 : ReadNumber<std::uint16_t>(bytes + 14);
    format.validBits = format.bitsPerSample;

    std::size_t known = kSizeWithExtra;
    // An extensible tag in a chunk shorter than 40 bytes is read like a plain one. The tag then
    // stays extensible and the kind Other.
    if (format.formatTag == kTag_Extensible && inChunk.size() >= kExtensibleSize) {
        known = kExtensibleSize;
        std::uint8_t subFormat[16];
        std::copy_n(bytes + 24, sizeof subFormat, subFormat);
        format.validBits = ReadNumber<std::uint16_t>(bytes + 18);
        format.channelLabels =
            LabelsOfMask(ReadNumber<std::uint32_t>(bytes + 20), static_cast<std::size_t>(format.channels));
        ApplySubFormat(Guid::FromFileBytes(subFormat), format);
    }
    if (inChunk.size() >= known) {
        // The count starts from offset 18 and includes the 22 bytes of the extensible fields. A
        // count of 24 ends at 42, which leaves 2 extra bytes behind the known 40. When the count
        // reaches past the chunk, no extra bytes are taken at all.
        const std::size_t end = kSizeWithExtra + ReadNumber<std::uint16_t>(bytes + 16);
        if (end > known && end <= inChunk.size()) format.extraBytes.assign(bytes + known, bytes + end);
    }
    // Must come after ApplySubFormat, which may have changed the tag. Passing the present kind as
    // the fallback preserves an ambisonic one, whose tag is not in the table.
    format.kind = KindOfTag(format.formatTag, format.kind);
    outFormat = std::move(format);
    return true;
}

zodedezezuriz::AudioChannelLayout GetFileLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
    zodedezezuriz::AudioChannelLayout layout;
    for (const std::uint32_t speaker : kSpeakerLabels)
        if (HasChannelLabel(inLayout, zodedezezuriz::AudioChannelLabel(speaker)))
            layout.emplace_back(zodedezezuriz::AudioChannelLabel(speaker));
    // Each speaker is collected at most once, so a smaller size means that a label was unknown to
    // the table or came twice. Reordering would then lose a channel, and the input is returned
    // instead. Labels 102, 100, 101 come back as 100, 101, 102.
    return layout.size() == inLayout.size() ? layout : inLayout;
}

std::vector<std::uint8_t> WriteWaveFormatHeader(const WaveFormatInfo& inFormat) {
    const bool isFloat = inFormat.kind == kWaveFormat_Float || inFormat.kind == kWaveFormat_AmbisonicFloat;
    // The tag follows from the kind alone; the record's formatTag is not consulted.
    const std::uint16_t tag = isFloat ? kTag_Float : kTag_PCM;
    const auto mask = MaskOfLabels(inFormat.channelLabels);
    // Extra bytes need the count field at offset 16, so they raise the plain size from 16 to 18.
    const std::size_t plainSize = inFormat.extraBytes.empty() ? kPlainSize : kSizeWithExtra;
    const auto size = ForcedStructureSize(NeedsNoSpeakers(inFormat, mask) ? plainSize : kExtensibleSize);

    std::vector<std::uint8_t> chunk;
    // The fields can only end at these four sizes. A forced size of 20 gives an empty chunk, which
    // callers must expect.
    if (size != kSizeWithoutBits && size != kPlainSize && size != kSizeWithExtra && size != kExtensibleSize)
        return chunk;
    const auto frameBytes = static_cast<std::uint32_t>(inFormat.channels) * inFormat.bytesPerSample;
    AppendNumber(chunk, size == kExtensibleSize ? kTag_Extensible : tag);
    // The type of each argument sets the width of its field, so the casts to 16 bits are part of
    // the layout.
    AppendNumber(chunk, static_cast<std::uint16_t>(inFormat.channels));
    AppendNumber(chunk, inFormat.sampleRate);
    AppendNumber(chunk, inFormat.sampleRate * frameBytes);
    AppendNumber(chunk, static_cast<std::uint16_t>(frameBytes));
    if (size >= kPlainSize) AppendNumber(chunk, static_cast<std::uint16_t>(inFormat.bitsPerSample));
    if (size >= kSizeWithExtra) {
        // For an extensible chunk with 2 extra bytes the count is 24 and the whole chunk 42 bytes
        // long.
        const std::size_t known = size == kExtensibleSize ? kExtraInExtensible : 0;
        AppendNumber(chunk, static_cast<std::uint16_t>(known + inFormat.extraBytes.size()));
    }
    if (size == kExtensibleSize) {
        AppendNumber(chunk, static_cast<std::uint16_t>(inFormat.validBits));
        AppendNumber(chunk, mask);
        std::uint8_t subFormat[16];
        (IsAmbisonic(inFormat) ? AmbisonicSubFormat(tag) : StandardSubFormat(tag)).AsFileBytes(subFormat);
        chunk.insert(chunk.end(), std::begin(subFormat), std::end(subFormat));
    }
    // A forced size of 14 or 16 has no count field, so the extra bytes are left out there.
    if (size >= kSizeWithExtra) chunk.insert(chunk.end(), inFormat.extraBytes.begin(), inFormat.extraBytes.end());
    return chunk;
}

namespace {

// Unsigned, with silence at 128: 0 becomes -1, 192 becomes 0.5 and 255 just under 1.
struct UInt8 {
    static constexpr std::size_t kBytes = 1;
    static float ToFloat(const std::uint8_t* p) { return (static_cast<float>(*p) - 128.0f) / 128.0f; }
};

/// Signed integers of 2 to 4 bytes: shifted up to 32 bits, so that the sign comes along.
template <std::size_t Bytes>
struct Integer {
    static constexpr std::size_t kBytes = Bytes;
    static float ToFloat(const std::uint8_t* p) {
        std::uint32_t bits = 0;
        // The last byte always lands in bits 24 to 31. For 2 bytes the shifts are 16 and 24, so 00
        // 80 becomes 0x80000000, which is -1 after scaling. Bytes FF FF FF become 0xFFFFFF00, or
        // -256, which scales to -1/8388608.
        for (std::size_t i = 0; i < Bytes; ++i) bits |= std::uint32_t{p[i]} << (8 * (i + 4 - Bytes));
        return static_cast<float>(static_cast<std::int32_t>(bits)) * 0x1p-31f;
    }
};

/// 24 bits in the lower bytes of 4.
struct WideInt24 {
    static constexpr std::size_t kBytes = 4;
    // The fourth byte is skipped, but kBytes still counts it when Convert steps on.
    static float ToFloat(const std::uint8_t* p) { return Integer<3>::ToFloat(p); }
};

struct Int64 {
    static constexpr std::size_t kBytes = 8;
    static float ToFloat(const std::uint8_t* p) {
        return static_cast<float>(static_cast<std::int64_t>(ReadNumber<std::uint64_t>(p))) * 0x1p-63f;
    }
};

struct Double {
    static constexpr std::size_t kBytes = 8;
    static float ToFloat(const std::uint8_t* p) {
        return static_cast<float>(std::bit_cast<double>(ReadNumber<std::uint64_t>(p)));
    }
};

// Range is the stored value that becomes 1.0. Those in use are powers of two, so their reciprocals
// are exact: 16384 with a range of 32768 gives 0.5.
template <std::uint32_t Range>
struct Float {
    static constexpr std::size_t kBytes = 4;
    static float ToFloat(const std::uint8_t* p) {
        return std::bit_cast<float>(ReadNumber<std::uint32_t>(p)) * (1.0f / static_cast<float>(Range));
    }
};

template <class Sample>
void Convert(const void* inSamples, std::uint64_t inStride, std::uint64_t inCount, float* outSamples) {
    const auto* sample = static_cast<const std::uint8_t*>(inSamples);
    // The stride counts samples, so 2 channels of 3 bytes advance by 6 bytes. The output is packed
    // without gaps.
    for (std::uint64_t i = 0; i < inCount; ++i, sample += inStride * Sample::kBytes)
        outSamples[i] = Sample::ToFloat(sample);
}

WaveSampleConverter SelectFourByteConverter(std::uint32_t inBitsPerSample, WaveSampleEncoding inEncoding) {
    switch (inEncoding) {
        case kWaveEncoding_Integer:
            // Only 24 bits select the lower three bytes. For 24-bit samples in the upper three,
            // WaveReader sets the bits to 32 beforehand, and the empty lowest byte does no harm.
            return inBitsPerSample == 24 ? &Convert<WideInt24> : &Convert<Integer<4>>;
        case kWaveEncoding_Float:
            return &Convert<Float<1>>;
        case kWaveEncoding_FloatIn16BitRange:
            return &Convert<Float<32768>>;
        case kWaveEncoding_FloatIn24BitRange:
            return &Convert<Float<8388608>>;
    }
    return nullptr;
}

}  // namespace

WaveSampleConverter SelectWaveSampleConverter(std::uint32_t inBytesPerSample, std::uint32_t inBitsPerSample,
                                              WaveSampleEncoding inEncoding) {
    // Four bytes are handled first because the two scaled float encodings have converters only at
    // that width.
    if (inBytesPerSample == 4) return SelectFourByteConverter(inBitsPerSample, inEncoding);
    if (inBytesPerSample == 8) return inEncoding == kWaveEncoding_Float ? &Convert<Double> : &Convert<Int64>;
    if (inEncoding != kWaveEncoding_Integer) return nullptr;
    // From here the bits must fill the bytes exactly, so 12 bits in 2 bytes give null.
    // WaveReader::ChooseEncoding rounds the bits up to whole bytes before it comes to this.
    if (inBytesPerSample == 1 && inBitsPerSample == 8) return &Convert<UInt8>;
    if (inBytesPerSample == 2 && inBitsPerSample == 16) return &Convert<Integer<2>>;
    if (inBytesPerSample == 3 && inBitsPerSample == 24) return &Convert<Integer<3>>;
    return nullptr;
}

}  // namespace wave
