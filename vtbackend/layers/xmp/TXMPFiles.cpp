/*
 * Reads a file's metadata when it is opened and writes changes when it is closed. OpenFile finds
 * the format, makes a handler and keeps packet and texts in Impl, from which GetXMP answers;
 * PutXMP and WriteAlbumArt just note what is to change. CloseFile hands these notes to Write,
 * which works with a fresh handler. Work on the file's content runs inside UseFile, which holds a
 * lock and turns file errors into XMP_Error. Reading or putting metadata needs a file that was
 * opened successfully.
 */
#include "vtbackend/layers/xmp/TXMPFiles.h"

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/vidavad/WorkMark.h"
#include "vtbackend/layers/xmp/FileHandler.h"

#include <algorithm>
#include <array>
#include <cstring>

using xmp::File;

struct TXMPFiles::Impl {
    File file;
    std::uint32_t format;
    std::unique_ptr<xmp::FileHandler> handler;  // knows the file as it was when it was opened
    std::string packet;
    xmp::Texts texts;  // outside the packet
    xmp::FileChanges changes;
};

namespace {

File MakeFile(const std::string& inPath) {
    return File(vidavad::filesupport::FromNativePath(inPath));
}

// WAVE is recognized by content alone, whatever the extension. MP3 needs the extension and either
// an ID3 tag or 11 set bits at the start, as in 0xFF 0xFB, where 0xFB & 0xE0 gives 0xE0. Files of
// fewer than 12 bytes are unknown.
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

std::unique_ptr<xmp::FileHandler> MakeHandler(const File& inFile, std::uint32_t inFormat) {
    return inFormat == TXMPFiles::kFormat_WAVE  ? xmp::OpenWaveFile(inFile)
           : inFormat == TXMPFiles::kFormat_MP3 ? xmp::OpenMP3File(inFile)
                                                : xmp::OpenOtherFile(inFile);
}

/// The texts that are to stand outside a packet. Its date is mostly that of the first save, while the other is that of
/// the song: only one that was changed goes out, and only where there is one.
xmp::Texts ChooseTexts(const TXMPMeta& inPacket, xmp::FileHandler& inFile) {
    xmp::Texts texts = xmp::GetTexts(inPacket), outside = inFile.ReadTexts();
    TXMPMeta before;
    const std::string packet = inFile.ReadPacket();
    try {
        before.Parse(packet.data(), packet.size());
    } catch (const XMP_Error&) {
        // Nobody could read a file with a damaged packet, so what the new one lacks wasn't deleted.
        if (!packet.empty()) texts.insert(outside.begin(), outside.end());
    }
    // With the outside texts added, this is what GetXMP would give for the file as it is now, so a
    // different date in the new packet is one that was changed.
    xmp::AddTexts(before, outside);
    constexpr auto kDate = xmp::TextID::kDate;
    // Say 1999 stands outside. If the packet's date is as before, 1999 stays; if it is now 2001,
    // that goes out. With no date outside, the entry becomes empty here and is erased below.
    if (!outside.contains(kDate) || texts[kDate] == xmp::GetTexts(before)[kDate]) texts[kDate] = outside[kDate];
    if (texts[kDate].empty()) texts.erase(kDate);
    return texts;
}

/// Packet and texts, which the packet remembers where others keep them too.
void Write(const File& inFile, std::uint32_t inFormat, xmp::FileChanges ioChanges,
           const xmp::FileHandler::Change& inChange) {
    auto handler = MakeHandler(inFile, inFormat);  // another save may have been there since it was opened
    const bool hasTexts = ioChanges.packet && inFormat != TXMPFiles::kFormat_Unknown;
    if (ioChanges.packet) ioChanges.texts = ChooseTexts(*ioChanges.packet, *handler);
    if (hasTexts) ioChanges.packet = xmp::RememberTexts(*ioChanges.packet, ioChanges.texts);
    handler->Write(ioChanges, inChange);
    if (!hasTexts) return;
    // Some have no room for a text, or can't be changed: an old one must not be taken for a correction.
    handler = MakeHandler(inFile, inFormat);
    const xmp::Texts outside = handler->ReadTexts();
    // Only texts that the file holds are compared, and one that wasn't asked for is no difference.
    const bool areAsAsked = std::ranges::all_of(outside, [&](const auto& inText) {
        const auto asked = ioChanges.texts.find(inText.first);
        return asked == ioChanges.texts.end() || asked->second == inText.second;
    });
    if (areAsAsked) return;
    ioChanges.packet = xmp::RememberTexts(*ioChanges.packet, outside);
    // The first write has dealt with the images already; the second is about the packet and its
    // texts.
    ioChanges.images.reset();
    handler->Write(ioChanges, inChange);
}

/// Whatever looks into a file has it open for a moment, and nobody can replace it then: those who want to, wait.
template <class Function>
auto UseFile(const File& inFile, const Function& inFunction, xmp::FileLock::Use inUse = xmp::FileLock::kRead) {
    const xmp::FileLock lock(inFile, inUse);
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

// Changes that CloseFile hasn't written are dropped.
TXMPFiles::~TXMPFiles() = default;

bool TXMPFiles::OpenFile(const std::string& inPath, std::uint32_t, std::uint32_t inFlags) {
    const File file = MakeFile(inPath);
    if (!file.Exists() || (inFlags & kOpen_Update && file.IsReadOnly())) return false;
    return UseFile(file, [&] {
        const std::uint32_t format = FindFormat(file);
        if (format == kFormat_Unknown && inFlags & kOpen_KnownFormatOnly) return false;
        auto handler = MakeHandler(file, format);
        std::string packet = handler->ReadPacket();
        xmp::Texts texts = handler->ReadTexts();
        // Comes last, so that a failure above leaves the object as it was. A file that was still
        // open is let go, and its noted changes with it.
        mImpl.reset(new Impl{file, format, std::move(handler), std::move(packet), std::move(texts), {}});
        return true;
    });
}

bool TXMPFiles::GetXMP(TXMPMeta& outMeta, std::int32_t& outLength) {
    const std::string& packet = mImpl->packet;
    // Texts outside are enough for an answer without a packet; outLength is then left as it was.
    if (packet.empty() && mImpl->texts.empty()) return false;
    if (packet.empty()) {
        outMeta.RemoveProperties(kXMP_AllProperties);
    } else {
        outMeta.Parse(packet.data(), packet.size());
        outLength = static_cast<std::int32_t>(packet.size());
    }
    xmp::AddTexts(outMeta, mImpl->texts);
    return true;
}

std::uint32_t TXMPFiles::GetFormat() const {
    return mImpl ? mImpl->format : kFormat_Unknown;
}

bool TXMPFiles::CanPutXMP(const TXMPMeta& inMeta) const {
    if (inMeta.Serialize().size() + xmp::kMostBlanks > TXMPMeta::kLongestPacket) return false;  // nobody could read it
    const xmp::Texts texts = xmp::GetTexts(inMeta);
    // Remembers texts under the same condition as Write, so that the handler judges a packet of
    // the kind that would be written.
    const TXMPMeta packet = mImpl->format == kFormat_Unknown ? inMeta : xmp::RememberTexts(inMeta, texts);
    return UseFile(mImpl->file, [&] { return mImpl->handler->CanWrite({packet, texts, {}}); });
}

void TXMPFiles::PutXMP(const TXMPMeta& inMeta) {
    // Replaces what an earlier call has noted; the file stays untouched until CloseFile.
    mImpl->changes.packet = inMeta;
}

void TXMPFiles::ReadAlbumArt(std::vector<TXMPAlbumArt>& outImages) {
    outImages = UseFile(mImpl->file, [&] { return mImpl->handler->ReadImages(); });
}

void TXMPFiles::WriteAlbumArt(std::vector<TXMPAlbumArt> inImages) {
    // An empty list is a change too, unlike no call at all.
    mImpl->changes.images = std::move(inImages);
}

void TXMPFiles::CloseFile(const std::function<void(const Step& inStep)>& inAround) {
    if (!mImpl) return;
    // Taken out first, so that the object counts as closed even when writing throws. The changes
    // can't be written by a second call then.
    const std::unique_ptr<Impl> file = std::move(mImpl);
    if (!file->changes.packet && !file->changes.images) return;
    const auto write = [&] {
        if (vidavad::filesupport::WorkMark::IsOn(file->file))
            throw XMP_Error(XMP_Error::kFileTrouble, "The file is being saved, copied or recorded");
        // The whole save runs under kPrepare, and kChange is held just around the step handed over
        // here. The permit is asked for under that lock, directly before the step, so a cancelled
        // change throws before the step has run. The step goes to inAround, which has to run it.
        Write(file->file, file->format, file->changes, [&](const Step& inStep) {
            const xmp::FileLock lock(file->file, xmp::FileLock::kChange);
            if (!vidavad::filesupport::ReplacePermit::Use())
                throw XMP_Error(XMP_Error::kFileTrouble, "The change was cancelled");
            inAround(inStep);
        });
    };
    UseFile(file->file, write, xmp::FileLock::kPrepare);
}

std::uint32_t TXMPFiles::CheckFileFormat(const std::string& inPath) {
    const File file = MakeFile(inPath);
    return UseFile(file, [&] { return FindFormat(file); });
}

bool TXMPFiles::GetFormatInfo(std::uint32_t inFormat, std::uint32_t& outHandlerFlags) {
    outHandlerFlags = inFormat == kFormat_MP3 ? kHandler_AlbumArt : 0;
    return inFormat == kFormat_MP3 || inFormat == kFormat_WAVE;
}
