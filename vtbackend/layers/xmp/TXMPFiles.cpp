#include "vtbackend/layers/xmp/TXMPFiles.h"

#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/xmp/FileHandler.h"

#include <array>
#include <cstring>

using xmp::File;

struct TXMPFiles::Impl {
    std::uint32_t format;
    std::unique_ptr<xmp::FileHandler> handler;
    xmp::FileChanges changes;
};

namespace {

File MakeFile(const std::string& inPath) {
    return File(vidavad::filesupport::FromNativePath(inPath));
}

std::uint32_t FindFormat(const File& inFile) {
    std::array<char, 12> start{};
    vidavad::filesupport::IPlatformByteStream stream(inFile);
    if (stream.Length() < static_cast<std::int64_t>(start.size())) return TXMPFiles::kFormat_Unknown;
    stream.ReadBlock(start.data(), start.size());
    const auto starts = [&](const char* inText) { return std::memcmp(start.data(), inText, std::strlen(inText)) == 0; };
    if ((starts("RIFF") || starts("RF64")) && std::memcmp(start.data() + 8, "WAVE", 4) == 0)
        return TXMPFiles::kFormat_WAVE;
    const std::u16string extension = vidavad::utility::ToLowerCase(inFile.GetExtension());
    const bool isSound = static_cast<unsigned char>(start[0]) == 0xFF && (start[1] & 0xE0) == 0xE0;
    return extension == u".mp3" && (isSound || starts("ID3")) ? TXMPFiles::kFormat_MP3 : TXMPFiles::kFormat_Unknown;
}

template <class Function>
auto WithXMPErrors(const Function& inFunction) {
    try {
        return inFunction();
    } catch (const vidavad::filesupport::file_exception& error) {
        throw XMP_Error(XMP_Error::kFileTrouble, error.what());
    }
}

}  // namespace

bool TXMPFiles::Initialize(const std::string&) {
    return true;
}

TXMPFiles::TXMPFiles() = default;

TXMPFiles::~TXMPFiles() = default;

bool TXMPFiles::OpenFile(const std::string& inPath, std::uint32_t, std::uint32_t inFlags) {
    const File file = MakeFile(inPath);
    if (!file.Exists() || (inFlags & kOpen_Update && file.IsReadOnly())) return false;
    return WithXMPErrors([&] {
        const std::uint32_t format = FindFormat(file);
        if (format == kFormat_Unknown && inFlags & kOpen_KnownFormatOnly) return false;
        mImpl = std::make_unique<Impl>();
        mImpl->format = format;
        mImpl->handler = format == kFormat_WAVE  ? xmp::OpenWaveFile(file)
                         : format == kFormat_MP3 ? xmp::OpenMP3File(file)
                                                 : xmp::OpenOtherFile(file);
        return true;
    });
}

bool TXMPFiles::GetXMP(TXMPMeta& outMeta, std::int32_t& outLength) {
    const std::string packet = WithXMPErrors([&] { return mImpl->handler->ReadPacket(); });
    if (packet.empty()) return false;
    outMeta.Parse(packet.data(), packet.size());
    outLength = static_cast<std::int32_t>(packet.size());
    return true;
}

std::uint32_t TXMPFiles::GetFormat() const {
    return mImpl ? mImpl->format : kFormat_Unknown;
}

bool TXMPFiles::CanPutXMP(const TXMPMeta& inMeta) const {
    return WithXMPErrors([&] { return mImpl->handler->CanWrite(inMeta.Serialize().size()); });
}

void TXMPFiles::PutXMP(const TXMPMeta& inMeta) {
    mImpl->changes.packet = inMeta;
}

void TXMPFiles::ReadAlbumArt(std::vector<TXMPAlbumArt>& outImages) {
    outImages = WithXMPErrors([&] { return mImpl->handler->ReadImages(); });
}

void TXMPFiles::WriteAlbumArt(std::vector<TXMPAlbumArt> inImages) {
    mImpl->changes.images = std::move(inImages);
}

void TXMPFiles::CloseFile() {
    if (!mImpl) return;
    const std::unique_ptr<Impl> file = std::move(mImpl);
    if (file->changes.packet || file->changes.images) WithXMPErrors([&] { file->handler->Write(file->changes); });
}

std::uint32_t TXMPFiles::CheckFileFormat(const std::string& inPath) {
    return WithXMPErrors([&] { return FindFormat(MakeFile(inPath)); });
}

bool TXMPFiles::GetFormatInfo(std::uint32_t inFormat, std::uint32_t& outHandlerFlags) {
    outHandlerFlags = inFormat == kFormat_MP3 ? kHandler_AlbumArt : 0;
    return inFormat == kFormat_MP3 || inFormat == kFormat_WAVE;
}
