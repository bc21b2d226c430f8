/// A format plug-in that reads AU files of 16-bit samples. All that it knows of the engine is ferro.h.
#include "vtbackend/plugin/ferro.h"

#include <fstream>
#include <memory>
#include <vector>

using namespace ferro;

namespace {

constexpr std::uint32_t kMagic = 0x2E736E64, k16Bits = 3;

/// The file begins with six numbers, the highest byte first, as in all that follows.
struct AuFile {
    explicit AuFile(const char* inPath) : stream(inPath, std::ios::binary) {
        for (std::uint32_t* number : {&magic, &start, &byteCount, &encoding, &rate, &channels})
            for (int i = 0; i < 4; ++i) *number = *number << 8 | static_cast<unsigned char>(stream.get());
    }
    bool IsReadable() const { return stream && magic == kMagic && encoding == k16Bits && channels > 0; }
    std::int64_t FrameSize() const { return 2 * std::int64_t{channels}; }

    std::ifstream stream;
    std::uint32_t magic = 0, start = 0, byteCount = 0, encoding = 0, rate = 0, channels = 0;
};

std::int32_t GetInfo(FerroGetFerroInfoInterface& outInfo) {
    FerroStringListOwner extensions;
    extensions.Add("au");
    outInfo.SetVersion(kFerroInterfaceVersion_First, kFerroInterfaceVersion_Second);
    outInfo.SetIdAndName("C3A7E0D4-6B1F-4D52-9E08-3F5B7A2C1D90", u"AU");
    outInfo.AddImportFileType(u"AU audio", u"AU", extensions.Get(), nullptr);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t Open(FerroOpenInterface& ioFile) {
    auto file = std::make_unique<AuFile>(ioFile.GetFilePathUTF8());
    if (!file->IsReadable()) {
        ioFile.GetErrorInterface()->SetErrorText(u"The file is no AU file of 16-bit samples.");
        return kFerroInterfaceReturnCode_CorruptOrUnsupported;
    }
    ioFile.SetFormatDescription(u"16-bit");
    ioFile.SetSessionData(file.release());
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t DescribeFormat(AuFile& ioFile, FerroFormatInterface& outFormat) {
    ioFile.stream.seekg(0, std::ios::end);  // many files do not know their length
    outFormat.SetFormatID(u"AU");
    outFormat.SetSampleRate(static_cast<std::int32_t>(ioFile.rate));
    outFormat.SetSampleType(kAudioSampleType_Int16);
    outFormat.SetChannelCount(ioFile.channels);
    outFormat.SetSampleCount((ioFile.stream.tellg() - std::streamoff{ioFile.start}) / ioFile.FrameSize());
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t Read(AuFile& ioFile, FerroReadSamplesInterface& ioRead) {
    std::vector<unsigned char> bytes(static_cast<std::size_t>(ioRead.GetSampleCount() * ioFile.FrameSize()));
    ioFile.stream.clear();  // an earlier read may have met the end
    ioFile.stream.seekg(ioFile.start + ioRead.GetStartSample() * ioFile.FrameSize());
    ioFile.stream.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    const std::int64_t frames = ioFile.stream.gcount() / ioFile.FrameSize();
    for (std::uint32_t channel = 0; channel < ioFile.channels; ++channel) {
        auto* samples = static_cast<std::int16_t*>(ioRead.GetChannelBuffer(static_cast<std::int32_t>(channel)));
        const unsigned char* from = bytes.data() + 2 * channel;
        for (std::int64_t i = 0; samples && i < frames; ++i, from += ioFile.FrameSize())
            samples[i] = static_cast<std::int16_t>(from[0] << 8 | from[1]);
    }
    ioRead.SetSamplesRead(frames);
    return kFerroInterfaceReturnCode_Success;
}

}  // namespace

FERRO_EXPORT std::int32_t FerroInterface(std::int32_t inCommand, void* inSessionData, void* inInterface) {
    auto* file = static_cast<AuFile*>(inSessionData);
    switch (inCommand) {
        case kFerroInterfaceCommand_GetInfo:
            return GetInfo(*static_cast<FerroGetFerroInfoInterface*>(inInterface));
        case kFerroInterfaceCommand_Startup:
        case kFerroInterfaceCommand_Shutdown:
        case kFerroInterfaceCommand_PreOpenForRead:
            return kFerroInterfaceReturnCode_Success;
        case kFerroInterfaceCommand_OpenForRead:
            return Open(*static_cast<FerroOpenInterface*>(inInterface));
        case kFerroInterfaceCommand_GetVideoFormat:
            if (!file) return kFerroInterfaceReturnCode_GeneralError;
            return DescribeFormat(*file, *static_cast<FerroFormatInterface*>(inInterface));
        case kFerroInterfaceCommand_ReadSamples:
            if (!file) return kFerroInterfaceReturnCode_GeneralError;
            return Read(*file, *static_cast<FerroReadSamplesInterface*>(inInterface));
        case kFerroInterfaceCommand_Close:
            delete file;
            return kFerroInterfaceReturnCode_Success;
        default:
            return kFerroInterfaceReturnCode_UnsupportedCommand;
    }
}
