/*
 * Writes audio from the host into a new WAVE file, together with its metadata. Start picks a
 * layout, copies the metadata into memory, creates the file and writes the chunks that belong in
 * front of the samples. WriteSamples then takes blocks of separate channels, interleaves them in
 * mFrames and writes them by position, and Finish adds the remaining chunks or deletes an
 * abandoned file. When writing fails, the text for the user comes from the writer, so it must
 * still exist when that is fetched.
 */
#include "WriteSession.h"

#include "MetadataChunk.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <string_view>

using namespace ferro;

namespace wave_format {

namespace {

wave::WaveWriteSettings DescribeFile(FerroFormatInterface& inFormat, const SampleLayout& inLayout) {
    wave::WaveWriteSettings settings;
    settings.sampleRate = static_cast<std::uint32_t>(inFormat.GetSampleRate());
    settings.channels = static_cast<std::uint32_t>(inFormat.GetChannelCount());
    settings.bytesPerSample = inLayout.bytes;
    settings.bitsPerSample = inLayout.bits;
    settings.encoding = inLayout.encoding;
    settings.options = wave::kWaveWrite_AllowRF64;
    for (std::uint32_t i = 0; i < settings.channels; ++i)
        settings.channelLayout.emplace_back(
            static_cast<zodedezezuriz::AudioChannelLabel>(inFormat.GetChannelDescription(i)));
    return settings;
}

/// Chunks that the writer itself makes, of which a second one would spoil the file, and those that describe the audio
/// of the file that the metadata comes from: its sample count, peaks and checksum.
bool IsLeftOut(std::uint32_t inId) {
    constexpr std::array kIds{wave::MakeChunkId("fmt "), wave::MakeChunkId("data"), wave::MakeChunkId("ds64"),
                              wave::MakeChunkId("JUNK"), wave::MakeChunkId("fact"), wave::MakeChunkId("PEAK"),
                              wave::MakeChunkId("levl"), wave::MakeChunkId("MD5 ")};
    return std::find(kIds.begin(), kIds.end(), inId) != kIds.end();
}

std::uint32_t ReadId(const std::vector<std::uint8_t>& inBytes) {
    std::uint32_t id = 0;
    // From the last byte down, so that the first ends up lowest, the reverse of WriteHeader in
    // ReadSession.cpp. The bytes 64 61 74 61, "data", give 0x61746164. At least four bytes must be
    // there.
    for (int i = 3; i >= 0; --i) id = id << 8 | inBytes[static_cast<std::size_t>(i)];
    return id;
}

bool ReadItem(FerroFormatInterface& inFormat, std::int32_t inIndex, std::vector<std::uint8_t>& outBytes) {
    constexpr std::size_t kMaxReadSize = 0x7FFFFFF;  // the host refuses more at a time
    // 300000000 bytes are read as two pieces of 134217727 and one of 31564546.
    for (std::size_t offset = 0; offset < outBytes.size(); offset += kMaxReadSize) {
        const std::size_t count = std::min(kMaxReadSize, outBytes.size() - offset);
        if (!inFormat.ReadMetadataResource(inIndex, outBytes.data() + offset, static_cast<std::int64_t>(offset),
                                           static_cast<std::int64_t>(count)))
            return false;
    }
    return true;
}

/// With integers of 32 bits where the file that the audio comes from has them.
const SampleLayout* ChooseLayout(FerroFormatInterface& inFormat) {
    const SampleLayout* const layout = FindSampleLayout(inFormat.GetSampleType());
    // The private settings count only while the type is still floating point; with another type
    // chosen, a leftover text has no effect.
    const bool isWide = layout && layout->type == kWideIntegers.type &&
                        std::u16string_view(inFormat.GetPrivateSettings()) == kWideIntegerSettings;
    return isWide ? &kWideIntegers : layout;
}

/// In place. False when some were louder than full scale, and are cut off there.
bool ConvertToWideIntegers(std::vector<std::uint8_t>& ioFrames) {
    bool isWhole = true;
    for (std::size_t i = 0; i < ioFrames.size(); i += sizeof(float)) {
        float sample = 0;
        // Through memcpy, as the buffer holds bytes and not float objects. Both types take four
        // bytes, so each result fits where its sample was.
        std::memcpy(&sample, &ioFrames[i], sizeof sample);
        constexpr double kFullScale = 0x1p31;
        // NaN has to go here: the clamp below would let it through, and its cast to an integer is
        // undefined.
        const double scaled = std::isnan(sample) ? 0 : std::nearbyint(sample * kFullScale);
        // A sample of exactly 1.0 isn't reported, though it is stored as 2147483647, one step
        // below its true 2147483648. A sample of -1.0 fits as it is.
        isWhole &= std::abs(scaled) <= kFullScale;
        const auto integer = static_cast<std::int32_t>(std::clamp(scaled, -kFullScale, kFullScale - 1));
        std::memcpy(&ioFrames[i], &integer, sizeof integer);
    }
    return isWhole;
}

template <std::size_t kSampleSize>
void CopySamples(const std::uint8_t* inSamples, std::size_t inCount, std::uint8_t* outFrames, std::size_t inFrameSize) {
    for (std::size_t i = 0; i < inCount; ++i)
        std::memcpy(outFrames + i * inFrameSize, inSamples + i * kSampleSize, kSampleSize);
}

/// By the size of a sample. A size that the compiler knows makes each copy a single move.
constexpr decltype(&CopySamples<1>) kCopySamples[] = {nullptr, CopySamples<1>, CopySamples<2>, CopySamples<3>,
                                                      CopySamples<4>};

std::int32_t Refuse(FerroErrorInterface& outError, const char16_t* inReason) {
    outError.SetErrorText(inReason);
    return kFerroInterfaceReturnCode_GeneralError;
}

/// With what the system said, which names the file.
std::int32_t RefuseToWrite(FerroErrorInterface& outError, const vidavad::UTF8String& inReason) {
    const vidavad::UTF16String text = u"The file could not be written: " + vidavad::utility::UTF8to16(inReason);
    return Refuse(outError, text.c_str());
}

}  // namespace

std::int32_t WriteSession::AdjustSettings(FerroFormatInterface& ioFormat, bool inKeepRateAndChannels) {
    // No channels become one, and a rate of zero or less becomes 1.
    const std::uint64_t channels = std::clamp<std::uint64_t>(ioFormat.GetChannelCount(), 1, kMostChannelsOfFile);
    const std::int32_t rate = std::max(ioFormat.GetSampleRate(), 1);
    const bool isOtherAudio = channels != ioFormat.GetChannelCount() || rate != ioFormat.GetSampleRate();
    // Before any setter is called, so a refused format is left as it was.
    if (isOtherAudio && inKeepRateAndChannels) return kFerroInterfaceReturnCode_ParameterOutOfRange;
    const bool isOtherType = !FindSampleLayout(ioFormat.GetSampleType());
    if (isOtherType) ioFormat.SetSampleType(kAudioSampleType_Float32);
    if (isOtherAudio) {
        ioFormat.SetChannelCount(channels);
        ioFormat.SetSampleRate(rate);
    }
    return isOtherType || isOtherAudio ? kFerroInterfaceReturnCode_SettingsAdjusted : kFerroInterfaceReturnCode_Success;
}

std::int32_t WriteSession::Start(FerroWriteStartInterface& ioFile) {
    FerroFormatInterface& format = *ioFile.GetFormatInterface();
    const SampleLayout* layout = ChooseLayout(format);
    if (!layout || format.GetSampleRate() < 1 || format.GetChannelCount() < 1 ||
        format.GetChannelCount() > kMostChannelsOfFile)
        return Refuse(*ioFile.GetErrorInterface(), kUnfitFormat);

    std::unique_ptr<WriteSession> session(
        new WriteSession(ioFile.GetFilePath(), *layout, static_cast<std::uint32_t>(format.GetChannelCount())));
    if (!session->TakeMetadata(format))
        ioFile.GetErrorInterface()->AddWarning(
            u"Some of the metadata for the file could not be read. They are missing in it.");
    wave::WaveWriteError error;
    vidavad::UTF8String reason;
    session->mWriter = wave::WaveWriter::Create(session->mPath, DescribeFile(format, *layout), error, &reason);
    if (session->mWriter && !session->WriteChunks(session->mChunksBefore)) {
        // Discard destroys the writer, so the reason is fetched first. It also leaves mWriter
        // null, which brings this failure to the same return as a failed Create.
        reason = session->mWriter->GetReason();
        session->Discard();
    }
    // What was there before stays when the new file can't be begun.
    if (!session->mWriter) return RefuseToWrite(*ioFile.GetErrorInterface(), reason);

    ioFile.SetFormatFlags(kFormatFlag_RawSamples | kFormatFlag_RawSamplesInRealTime);
    ioFile.SetFormatDescription(layout->name);
    // Released last: until here, each early return deletes the session.
    ioFile.SetSessionData(session.release());
    return kFerroInterfaceReturnCode_Success;
}

/// All of it at the start: the file that it comes from may be closed before this one is finished.
bool WriteSession::TakeMetadata(FerroFormatInterface& inFormat) {
    bool isWhole = true;
    for (std::int32_t i = 0; i < inFormat.GetMetadataResourceCount(); ++i) {
        char type[64];
        FerroStringBuffer typeText;
        typeText.data = type;
        typeText.capacity = sizeof type;
        std::uint64_t size = 0;
        double hint = kBehindSamples;
        inFormat.GetMetadataResourceInfo(i, &typeText, &size, &hint);
        const bool isXmp = std::strcmp(type, kMetadataType_Xmp) == 0;
        if (!isXmp && std::strcmp(type, kMetadataType_GenericWave) != 0) continue;  // of another kind of file
        // Drops what has no content: empty XMP, or a chunk of which there is just the header.
        if (size <= (isXmp ? 0 : wave::kChunkHeaderSize)) continue;

        // XMP comes without a header, so its id is given here. Other items get theirs from their
        // own bytes below.
        Chunk chunk{kXmpChunk, std::vector<std::uint8_t>(size)};
        if (!ReadItem(inFormat, i, chunk.bytes)) {
            isWhole = false;
            continue;
        }
        if (!isXmp) {
            chunk.id = ReadId(chunk.bytes);
            // The writer gets id and content separately. With a header of 8 bytes, 12 of 20
            // remain; the size in the header isn't used, as the vector knows its length.
            chunk.bytes.erase(chunk.bytes.begin(), chunk.bytes.begin() + wave::kChunkHeaderSize);
        }
        // The id of a generic chunk is known only once it is read, hence the late test.
        if (IsLeftOut(chunk.id)) continue;
        (hint < kBehindSamples ? mChunksBefore : mChunksBehind).push_back(std::move(chunk));
    }
    return isWhole;
}

/// Without a session nobody else could remove what there is of the file. False when it stays.
bool WriteSession::Discard() {
    // The writer goes first, so that it no longer holds the file that is to be deleted.
    mWriter.reset();
    try {
        vidavad::filesupport::File(mPath).Delete();
        return true;
    } catch (const vidavad::filesupport::file_exception&) {
        return false;
    }
}

bool WriteSession::WriteChunks(const std::vector<Chunk>& inChunks) {
    wave::WaveWriteError error;
    // Stops at the first failure, and an empty list succeeds. The callers get the cause from
    // GetReason, not from error.
    return std::all_of(inChunks.begin(), inChunks.end(),
                       [&](const Chunk& inChunk) { return mWriter->WriteChunk(inChunk.id, inChunk.bytes, error); });
}

std::int32_t WriteSession::WriteSamples(FerroWriteSamplesInterface& inBlock) {
    constexpr std::int64_t kBytesPerStep = 256 << 10;  // few calls of the system, and still in the processor's cache
    // 24-bit stereo has frames of 6 bytes, so a step takes 262144 / 6 = 43690 of them. A frame
    // must not be larger than kBytesPerStep: framesPerStep would be 0 and the loop would not end.
    const std::int64_t frameSize = std::int64_t{mChannels} * mLayout.bytes, framesPerStep = kBytesPerStep / frameSize;
    const std::int64_t start = inBlock.GetStartSample(), count = inBlock.GetSampleCount();
    bool isWhole = true;
    wave::WaveWriteError error;
    for (std::int64_t done = 0; done < count; done += framesPerStep) {
        const std::int64_t step = std::min(framesPerStep, count - done);
        Interleave(inBlock, done, static_cast<std::size_t>(step));
        // Compared by address, as the type is Float32 for true floats too. The conversion stands
        // before the && so that it runs even after an earlier step was cut off.
        if (&mLayout == &kWideIntegers) isWhole = ConvertToWideIntegers(mFrames) && isWhole;
        // The place in the file follows from the block's start, not from what was written before.
        if (!mWriter->WriteDataBytes((start + done) * frameSize, static_cast<std::uint32_t>(step * frameSize),
                                     mFrames.data(), error))
            return RefuseToWrite(*inBlock.GetErrorInterface(), mWriter->GetReason());
    }
    if (!isWhole)
        inBlock.GetErrorInterface()->AddWarning(
            u"Parts of the audio are louder than full scale. They were cut off, because the file has 32-bit integers.");
    // Others may read the file while it is written.
    if (mWriter->UpdateHeader(error)) return kFerroInterfaceReturnCode_Success;
    return RefuseToWrite(*inBlock.GetErrorInterface(), mWriter->GetReason());
}

void WriteSession::Interleave(FerroWriteSamplesInterface& inBlock, std::int64_t inStart, std::size_t inFrames) {
    const std::size_t sampleSize = mLayout.bytes, frameSize = mChannels * sampleSize;
    // A channel without a buffer is silent.
    mFrames.assign(inFrames * frameSize, mLayout.type == kAudioSampleType_UInt8 ? 0x80 : 0);
    for (std::uint32_t channel = 0; channel < mChannels; ++channel) {
        const auto* buffer =
            static_cast<const std::uint8_t*>(inBlock.GetChannelBuffer(static_cast<std::int32_t>(channel)));
        if (!buffer) continue;
        // inStart counts from the start of the block. In 24-bit stereo, sample n of a step moves
        // for channel 1 from byte 3n of its part of the buffer to byte 6n + 3 of the frames.
        // Layouts have 1 to 4 bytes, so the empty entry 0 is never called.
        kCopySamples[sampleSize](buffer + static_cast<std::size_t>(inStart) * sampleSize, inFrames,
                                 mFrames.data() + channel * sampleSize, frameSize);
    }
}

std::int32_t WriteSession::Finish(FerroWriteFinishInterface& inFinish) {
    if (inFinish.GetAbandoned())
        return Discard() ? kFerroInterfaceReturnCode_Success : kFerroInterfaceReturnCode_GeneralError;
    wave::WaveWriteError error;
    // These chunks were held back until the samples were written, so that they land behind them.
    // The writer's own Finish comes last, and is skipped when a chunk fails.
    if (WriteChunks(mChunksBehind) && mWriter->Finish(error)) return kFerroInterfaceReturnCode_Success;
    return RefuseToWrite(*inFinish.GetErrorInterface(), mWriter->GetReason());
}

}  // namespace wave_format
