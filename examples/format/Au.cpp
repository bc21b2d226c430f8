/// A format plug-in that reads and writes AU files of two types: 16-bit samples, which come back as they were, and
/// mu-law samples, which don't. All that it knows of the engine is ferro.h.
///
/// Nobody else knows where such a file keeps the packet with titles and markers. So the plug-in says that it does that
/// itself, tells of the packet when it reads a file, and finds the new one among the metadata when it writes.
#include "AuHeader.h"
#include "vtbackend/plugin/ferro.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

using namespace ferro;

namespace {

// Samples. Towards the host they are 16-bit samples always.

void Encode16Bits(std::int16_t inSample, char* outBytes) {
    // The high byte goes first on any machine: 0x1234 becomes 12 34, and -2 becomes FF FE.
    outBytes[0] = static_cast<char>(inSample >> 8);
    outBytes[1] = static_cast<char>(inSample);
}

std::int16_t Decode16Bits(const char* inBytes) {
    // The low byte must lose its sign before it is joined, or one from 0x80 up would fill the high
    // byte with ones. FF FE gives -2 again.
    return static_cast<std::int16_t>(inBytes[0] << 8 | static_cast<unsigned char>(inBytes[1]));
}

// Mu-law: a sign, the place of the highest bit, and the four bits behind that, all of them turned over.
constexpr int kBias = 0x84, kLoudest = 0x7FFF - kBias;

// Stores 1000 as follows: with the bias it is 1132, whose highest bit is that of 1024, so the
// place is 3 and the four bits behind are 0001. That makes 0x31, and turned over 0xCE. DecodeMuLaw
// makes 988 of it.
void EncodeMuLaw(std::int16_t inSample, char* outBytes) {
    // As an int, -32768 has an absolute value. The limit keeps the sum with the bias at 32767 or
    // less, which still fits place 7.
    const int size = std::min(std::abs(int{inSample}), kLoudest) + kBias;
    // Searches downwards for the highest bit. The bias makes the size at least 132, so place 0
    // always fits when nothing higher does.
    int place = 7;
    while (place > 0 && size < 0x80 << place) --place;
    *outBytes = static_cast<char>(~((inSample < 0 ? 0x80 : 0) | place << 4 | (size >> (place + 3) & 0xF)));
}

std::int16_t DecodeMuLaw(const char* inBytes) {
    // Turning over a char yields an int with more bits than the byte had, so each part is masked
    // out. For 0xCE the bits are 0x31, and (8 + 132) << 3 is 1120, from which the bias is taken
    // again.
    const int bits = ~*inBytes, size = (((bits & 0xF) << 3) + kBias) << (bits >> 4 & 7);
    return static_cast<std::int16_t>(bits & 0x80 ? kBias - size : size - kBias);
}

// All that differs between the two kinds of file. Reading finds its entry by the encoding in the
// header, writing by the id that the host has chosen.
struct FileType {
    std::uint32_t encoding;  // its number in the file
    const char16_t* id;
    const char16_t* title;
    // Bytes for one sample of one channel in the file, not in the host's buffers.
    std::int64_t sampleSize;
    bool isLossy;
    void (*encode)(std::int16_t inSample, char* outBytes);
    std::int16_t (*decode)(const char* inBytes);
};
// The first entry is also what FindType falls back on, so the order matters.
constexpr FileType kFileTypes[] = {{3, u"AU", u"AU, 16-bit", 2, false, &Encode16Bits, &Decode16Bits},
                                   {1, u"MU-LAW", u"AU, mu-law", 1, true, &EncodeMuLaw, &DecodeMuLaw}};

std::int32_t GetInfo(FerroGetFerroInfoInterface& outInfo) {
    FerroStringListOwner extensions;
    extensions.Add("au");
    outInfo.SetVersion(kFerroInterfaceVersion_First, kFerroInterfaceVersion_Second);
    outInfo.SetIdAndName("C3A7E0D4-6B1F-4D52-9E08-3F5B7A2C1D90", u"AU");
    // Both types share one extension, so the name of a file doesn't tell them apart. Open looks at
    // the encoding instead.
    for (const FileType& type : kFileTypes) {
        outInfo.AddImportFileType(type.title, type.id, extensions.Get(), nullptr);
        outInfo.AddExportFileType(type.title, type.id, extensions.Get(), nullptr);
    }
    return kFerroInterfaceReturnCode_Success;
}

// Returns the code it was given, so that a caller can set the text and leave in one statement.
std::int32_t Fail(FerroErrorInterface& outError, const char16_t* inText,
                  std::int32_t inCode = kFerroInterfaceReturnCode_GeneralError) {
    outError.SetErrorText(inText);
    return inCode;
}

// Reading

struct Source {
    // Bytes for one sample of every channel. It is used as a divisor and is never zero after Open,
    // because the header refuses zero channels and Open insists on a type.
    std::int64_t GetFrameSize() const { return type->sampleSize * header.channels; }

    std::ifstream stream;
    AuHeader header;
    const FileType* type = nullptr;
};

std::int32_t Open(FerroOpenInterface& ioFile) {
    auto source = std::make_unique<Source>();
    source->stream.open(ioFile.GetFilePathUTF8(), std::ios::binary);
    if (!source->stream) {
        const std::string text = std::string("The file could not be read: ") + std::strerror(errno);
        return Fail(*ioFile.GetErrorInterface(), std::u16string(text.begin(), text.end()).c_str());
    }
    // A file that isn't AU and one with another encoding both leave the type null, and so end in
    // the same error.
    const bool isAu = source->header.Read(source->stream);
    for (const FileType& type : kFileTypes)
        if (isAu && type.encoding == source->header.encoding) source->type = &type;
    if (!source->type)
        return Fail(*ioFile.GetErrorInterface(), u"The file is no AU file of 16-bit or mu-law samples.",
                    kFerroInterfaceReturnCode_CorruptOrUnsupported);
    ioFile.SetFormatFlags(kFormatFlag_DoNotUseXmpHandler);
    ioFile.SetFormatDescription(source->type->title);
    // From here on the session belongs to the host, until the close command deletes it. Every
    // failure above returns earlier and lets the unique_ptr clean up.
    ioFile.SetSessionData(source.release());
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t DescribeFormat(Source& ioSource, FerroFormatInterface& outFormat) {
    const AuHeader& header = ioSource.header;
    // The real size of the file limits the count, so a header that promises more than is there
    // does not lead to samples beyond the end.
    ioSource.stream.seekg(0, std::ios::end);
    std::int64_t byteCount = ioSource.stream.tellg() - std::streamoff{header.start};
    // Many files do not know their length. In the others something else may follow.
    if (header.byteCount != 0 && header.byteCount != AuHeader::kUnknownLength)
        byteCount = std::min<std::int64_t>(byteCount, header.byteCount);
    outFormat.SetFormatID(ioSource.type->id);
    outFormat.SetSampleRate(static_cast<std::int32_t>(header.rate));
    // Mu-law files are announced as 16-bit too, because Read decodes them before the host sees
    // them.
    outFormat.SetSampleType(kAudioSampleType_Int16);
    outFormat.SetChannelCount(header.channels);
    // The division drops an incomplete frame at the end: 1003 bytes of 16-bit stereo, at 4 bytes a
    // frame, give 250.
    outFormat.SetSampleCount(byteCount / ioSource.GetFrameSize());
    constexpr std::uint64_t kAnyCookie = 1;  // there is one item at most
    // Searching backwards from position 0 only tests the beginning. Any other text in the header
    // is not announced as metadata.
    if (header.text.rfind("<?xpacket", 0) == 0)
        outFormat.AddMetadataResource(kAnyCookie, kMetadataType_Xmp, header.text.size(), 0);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t Read(Source& ioSource, FerroReadSamplesInterface& ioRead) {
    std::vector<char> bytes(static_cast<std::size_t>(ioRead.GetSampleCount() * ioSource.GetFrameSize()));
    // With the failure flag still set, the seek below would do nothing.
    ioSource.stream.clear();  // an earlier read may have met the end
    ioSource.stream.seekg(ioSource.header.start + ioRead.GetStartSample() * ioSource.GetFrameSize());
    ioSource.stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // Running into the end is no error here. It only shortens the count below to the whole frames
    // that did arrive.
    if (ioSource.stream.bad()) return Fail(*ioRead.GetErrorInterface(), u"The disk did not deliver the samples.");
    const std::int64_t frames = ioSource.stream.gcount() / ioSource.GetFrameSize();
    for (std::uint32_t channel = 0; channel < ioSource.header.channels; ++channel) {
        auto* samples = static_cast<std::int16_t*>(ioRead.GetChannelBuffer(static_cast<std::int32_t>(channel)));
        // The channels lie interleaved in the file. Each pass begins at its channel's first sample
        // and moves on by a whole frame; for 16-bit stereo, the right channel is read at bytes 2,
        // 6, 10 and so on.
        const char* from = bytes.data() + ioSource.type->sampleSize * channel;
        // A channel without a buffer is passed over, and the others are still filled.
        for (std::int64_t i = 0; samples && i < frames; ++i, from += ioSource.GetFrameSize())
            samples[i] = ioSource.type->decode(from);
    }
    ioRead.SetSamplesRead(frames);
    return kFerroInterfaceReturnCode_Success;
}

/// The host asks for no more than was announced.
std::int32_t ReadPacket(const Source& inSource, FerroReadMetadataInterface& ioRead) {
    // The offset counts within the text alone, which DescribeFormat announced with its exact size.
    std::memcpy(ioRead.GetBuffer(), inSource.header.text.data() + ioRead.GetOffset(),
                static_cast<std::size_t>(ioRead.GetSize()));
    return kFerroInterfaceReturnCode_Success;
}

// Writing

struct Target {
    std::ofstream stream;
    // Kept for Finish, which has to remove the file if the host gives up.
    std::string path;
    std::int64_t channels = 0;
    const FileType* type = kFileTypes;
};

// An id that matches neither type gets 16-bit AU. The comparison is made on strings, since the
// host's id need not be the same pointer.
const FileType& FindType(FerroFormatInterface& inFormat) {
    for (const FileType& type : kFileTypes)
        if (std::u16string(inFormat.GetFormatID()) == type.id) return type;
    return kFileTypes[0];
}

/// Comes before each file. The host goes on with what stands here afterwards, unless it would sound different.
std::int32_t CheckSettings(FerroGetExportSettingsInfoInterface& ioInfo) {
    FerroFormatInterface& format = *ioInfo.GetFormatInterface();
    ioInfo.SetLossy(FindType(format).isLossy);
    // Both types take 16-bit samples from the host. For anything else the format is corrected in
    // place, and the return code tells the host that it was changed.
    if (format.GetSampleType() == kAudioSampleType_Int16) return kFerroInterfaceReturnCode_Success;
    format.SetSampleType(kAudioSampleType_Int16);
    return Fail(*ioInfo.GetErrorInterface(), u"These AU files are made of 16-bit samples.",
                kFerroInterfaceReturnCode_SettingsAdjusted);
}

/// False when it can't be read.
bool FindPacket(FerroFormatInterface& inFormat, std::string& outPacket) {
    for (std::int32_t i = 0; i < inFormat.GetMetadataResourceCount(); ++i) {
        char type[64];
        FerroStringBuffer typeText;
        typeText.data = type;
        typeText.capacity = sizeof type;
        std::uint64_t size = 0;
        double hint = 0;
        inFormat.GetMetadataResourceInfo(i, &typeText, &size, &hint);
        // The first XMP resource is taken, and resources of other types are skipped.
        if (std::strcmp(type, kMetadataType_Xmp) != 0) continue;
        outPacket.resize(size);
        return inFormat.ReadMetadataResource(i, outPacket.data(), 0, static_cast<std::int64_t>(size));
    }
    // Having no packet is no failure. The text stays empty, and the file is written without one.
    return true;
}

// Writes the complete header before any samples, with the length that the host announces, as Write
// and Finish never go back to it.
std::int32_t Start(FerroWriteStartInterface& ioFile) {
    FerroFormatInterface& format = *ioFile.GetFormatInterface();
    auto target = std::make_unique<Target>();
    target->path = ioFile.GetFilePathUTF8();
    target->type = &FindType(format);
    target->channels = static_cast<std::int64_t>(format.GetChannelCount());
    AuHeader header;
    header.encoding = target->type->encoding;
    header.rate = static_cast<std::uint32_t>(format.GetSampleRate());
    header.channels = static_cast<std::uint32_t>(target->channels);
    const std::int64_t byteCount = format.GetSampleCount() * target->channels * target->type->sampleSize;
    // A longer file doesn't fit the 32-bit field, which then keeps its default, the mark for an
    // unknown length. DescribeFormat goes by the size of the file in that case.
    if (byteCount < AuHeader::kUnknownLength) header.byteCount = static_cast<std::uint32_t>(byteCount);
    // This comes before the file is opened, so a failure here leaves a file already at that path
    // as it was.
    if (!FindPacket(format, header.text))
        return Fail(*ioFile.GetErrorInterface(), u"The metadata for the file could not be read.");

    target->stream.open(target->path, std::ios::binary);
    header.Write(target->stream);
    // Flushing brings out an error in opening or in writing the header now, while there is still
    // no session.
    if (!target->stream.flush()) {
        std::remove(ioFile.GetFilePathUTF8());  // nobody else can: there will be no session
        return Fail(*ioFile.GetErrorInterface(), u"The file could not be written.");
    }
    ioFile.SetFormatFlags(kFormatFlag_DoNotUseXmpHandler);
    ioFile.SetFormatDescription(target->type->title);
    // The host holds the session from now on, and Finish takes it back.
    ioFile.SetSessionData(target.release());
    return kFerroInterfaceReturnCode_Success;
}

// Appends the block to what has been written so far, so blocks must come in the order of the
// audio.
std::int32_t Write(Target& ioTarget, FerroWriteSamplesInterface& inBlock) {
    const std::int64_t frames = inBlock.GetSampleCount(), frameSize = ioTarget.channels * ioTarget.type->sampleSize;
    std::vector<char> bytes(static_cast<std::size_t>(frames * frameSize));
    for (std::int64_t channel = 0; channel < ioTarget.channels; ++channel) {
        const auto* samples =
            static_cast<const std::int16_t*>(inBlock.GetChannelBuffer(static_cast<std::int32_t>(channel)));
        char* to = bytes.data() + channel * ioTarget.type->sampleSize;
        // A channel without a buffer is written as silence, so that the other channels keep their
        // places in the frame.
        for (std::int64_t i = 0; i < frames; ++i, to += frameSize)
            ioTarget.type->encode(samples ? samples[i] : std::int16_t{0}, to);
    }
    if (ioTarget.stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size())))
        return kFerroInterfaceReturnCode_Success;
    return Fail(*inBlock.GetErrorInterface(), u"The file could not be written.");
}

/// Ends the session, whatever comes of it.
std::int32_t Finish(Target& ioTarget, FerroWriteFinishInterface& inFinish) {
    // Takes the session back first, so that each of the returns below deletes it.
    const std::unique_ptr<Target> target(&ioTarget);
    target->stream.close();  // only now the system has taken all bytes, or refused some
    if (inFinish.GetAbandoned()) {
        std::remove(target->path.c_str());
        return kFerroInterfaceReturnCode_Success;
    }
    // The stream keeps its failure flag, so this also catches a block that failed to be written
    // earlier.
    if (target->stream) return kFerroInterfaceReturnCode_Success;
    return Fail(*inFinish.GetErrorInterface(), u"The file could not be written.");
}

// Pairs each command with its function. A session for reading is a Source and ends with the close
// command; one for writing is a Target and ends in Finish.
constexpr Answer kAnswers[] = {{kFerroInterfaceCommand_GetInfo, CallFunction<&GetInfo>},
                               {kFerroInterfaceCommand_OpenForRead, CallFunction<&Open>},
                               {kFerroInterfaceCommand_GetVideoFormat, CallFunction<&DescribeFormat>},
                               {kFerroInterfaceCommand_ReadSamples, CallFunction<&Read>},
                               {kFerroInterfaceCommand_ReadMetadata, CallFunction<&ReadPacket>},
                               {kFerroInterfaceCommand_Close, DeleteSession<Source>},
                               {kFerroInterfaceCommand_GetExportSettingsInfo, CallFunction<&CheckSettings>},
                               {kFerroInterfaceCommand_WriteStart, CallFunction<&Start>},
                               {kFerroInterfaceCommand_WriteSamples, CallFunction<&Write>},
                               {kFerroInterfaceCommand_WriteFinish, CallFunction<&Finish>}};

}  // namespace

// The one function that the plug-in exports. Every command of the host comes in here and is looked
// up in the table above.
FERRO_EXPORT std::int32_t FerroInterface(std::int32_t inCommand, void* inSessionData, void* inInterface) {
    return FindAnswer(kAnswers, inCommand, inSessionData, inInterface);
}
