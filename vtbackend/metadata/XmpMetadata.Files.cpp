/*
 * Moves the XMP packet and the album images between an XmpMetadata and a file on disk, with a
 * packet beside the file as second choice. Reading asks the file first and turns to the sidecar
 * when the file gives no packet of its own. Writing tries the file and falls back to the sidecar
 * only where a reader would find it. The two ApplyChanges methods write nothing: they bring the
 * packet in memory up to date, and WriteToFile stores the packet as it finds it.
 */
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/WorkMark.h"
#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/xmp/Texts.h"
#include "vtbackend/metadata/XmpMetadataImpl.h"

namespace vtb {

namespace {

using vidavad::filesupport::File;
using vidavad::filesupport::ToNativePath;

// Empty for a file that is missing, empty or too long, which callers cannot tell apart. The length
// is checked before the memory is taken.
std::string ReadFileBytes(const File& inFile) {
    if (!inFile.Exists()) return {};
    vidavad::filesupport::IPlatformByteStream stream(inFile);
    const std::int64_t length = stream.Length();
    if (length > std::int64_t(TXMPMeta::kLongestPacket)) return {};
    std::string bytes(static_cast<std::size_t>(length), '\0');
    stream.ReadBlock(bytes.data(), bytes.size());
    return bytes;
}

bool ReadSidecarFile(const File& inFile, TXMPMeta& ioMeta) {
    try {
        const std::string bytes = ReadFileBytes(inFile);
        if (!bytes.empty()) ioMeta.Parse(bytes.data(), bytes.size());
        return !bytes.empty();
    } catch (const std::exception&) {
        return false;
    }
}

bool WriteBytesToFile(const File& inFile, const std::string& inBytes) {
    try {
        vidavad::filesupport::DeleteLink(inFile);
        vidavad::filesupport::ReplaceFile(inFile, [&](const File& inNew) {
            vidavad::filesupport::OPlatformByteStream stream(inNew);
            stream.WriteBlock(inBytes.data(), inBytes.size());
            // Closed inside the callback, so that an error in closing reaches the catch below and
            // the write counts as failed.
            stream.Close();
        });
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

/// Readers ask the file first, so a packet in it hides any other. outMeta gets what it says in whatever way.
bool HasPacket(const std::string& inPath, TXMPMeta& outMeta) {
    bool hasPacket = false;
    TraceXMPErrors("Error reading XMP file (" + inPath + ") :", [&] {
        TXMPFiles file;
        std::int32_t length = -1;
        // Texts outside a packet leave length at -1: the answer is then false, yet outMeta is
        // filled. WriteToFile relies on both.
        hasPacket = file.OpenFile(inPath, TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Read) &&
                    file.GetXMP(outMeta, length) && length > 0;
    });
    return hasPacket;
}

/// A new file gets the images of the one that was read.
bool LacksImages(TXMPFiles& ioFile) {
    std::uint32_t abilities = 0;
    std::vector<TXMPAlbumArt> images;
    // A format that cannot hold images lacks none, so the caller does not try to write them.
    if (!TXMPFiles::GetFormatInfo(ioFile.GetFormat(), abilities) || !(abilities & TXMPFiles::kHandler_AlbumArt))
        return false;
    ioFile.ReadAlbumArt(images);
    return images.empty();
}

/// For beside a file that keeps its own texts. One that was deleted is empty here, or readers would take the file's.
std::string MakeSidecar(TXMPMeta ioMeta, const TXMPMeta& inMetaOfFile) {
    // Works on its own copy of the packet, so the clearing never reaches the metadata in memory.
    // From the file's texts only the ids are used.
    xmp::Texts texts = xmp::GetTexts(inMetaOfFile);
    for (auto& [id, text] : texts) text.clear();
    xmp::AddTexts(ioMeta, texts);
    return ioMeta.Serialize();
}

}  // namespace

bool XmpMetadata::ReadFromFile(const vidavad::UTF16String& inPath, bool& outHasFailed, bool inKnownFormatOnly) {
    Impl& impl = *mImpl;
    const std::string path = ToNativePath(inPath);
    impl.isNewDocument = false;
    if (!impl.isAlbumArtSet) impl.albumArts.clear();  // of another file
    bool isFound = false;
    std::int32_t length = -1;  // none for texts outside a packet: a packet beside the file comes before them
    outHasFailed = !TraceXMPErrors("Error reading XMP file (" + path + ") :", [&] {
        TXMPFiles file;
        std::uint32_t flags = TXMPFiles::kOpen_Read;
        if (inKnownFormatOnly) flags |= TXMPFiles::kOpen_KnownFormatOnly;
        // A file that cannot be opened is no failure here: outHasFailed stays false and the
        // sidecar gets its turn.
        if (!file.OpenFile(path, XmpHandlerIdUnknown(), flags)) return;
        // Only after opening has worked, so that properties of an earlier file do not mix with
        // those of this one.
        impl.meta.RemoveProperties(kXMP_AllProperties);
        isFound = file.GetXMP(impl.meta, length);
        std::uint32_t abilities = 0;
        if (TXMPFiles::GetFormatInfo(file.GetFormat(), abilities) && abilities & TXMPFiles::kHandler_AlbumArt) {
            impl.albumArts.clear();
            impl.isAlbumArtSet = false;  // until the images are known, no write may replace them
            file.ReadAlbumArt(impl.albumArts);
        }
        file.CloseFile();
        impl.estimatedSize = length > 0 ? length : static_cast<std::int64_t>(impl.meta.Serialize().size());
    });
    // isFound may already be true when a later step, such as reading the images, fails. A packet
    // from a failed read does not count.
    if (outHasFailed) isFound = false;
    // Three cases: a packet in the file is enough and the sidecar is not read; texts alone are
    // joined with the sidecar; after nothing or a failure the sidecar decides alone.
    if (length < 0 || !isFound) {
        // Taken out first, because the sidecar is parsed into the same impl.meta.
        const xmp::Texts texts = isFound ? xmp::GetTexts(impl.meta) : xmp::Texts();
        // The operator does not skip its right side, so the sidecar is read even when texts were
        // found, and isFound stays true if there is none.
        isFound |= ReadSidecarFile(File(GetXMPSidecarFilename(inPath)), impl.meta);
        xmp::AddTexts(impl.meta, texts);  // or the next save would remove them
    }
    if (!isFound) impl.Clear();
    impl.SendMetadataChanged();
    return isFound;
}

bool XmpMetadata::WriteToFile(const vidavad::UTF16String& inPath, std::uint32_t inHandlerID,
                              ExtendedErrorInfo* outError) const {
    const Impl& impl = *mImpl;
    const std::string path = ToNativePath(inPath);
    const std::uint32_t handler = inHandlerID ? inHandlerID : XmpHandlerIdUnknown();
    ExtendedErrorInfo error;
    bool isPut = false, hasImages = false;
    const auto write = [&] {
        const xmp::FileLock lock(File(inPath), xmp::FileLock::kPrepare);
        hasImages = impl.isAlbumArtSet && SupportsAlbumArt(inPath);
        TXMPFiles file;
        // The first attempt accepts known formats only; the second uses the handler that was asked
        // for, without that limit.
        const bool isOpen =
            file.OpenFile(path, XmpHandlerIdUnknown(), TXMPFiles::kOpen_Update | TXMPFiles::kOpen_KnownFormatOnly) ||
            file.OpenFile(path, handler, TXMPFiles::kOpen_Update);
        if (!isOpen) return;
        isPut = file.CanPutXMP(impl.meta);
        if (isPut) file.PutXMP(impl.meta);
        // Images that were merely read, not set, go only into a file that has none. This carries
        // them to a new file without replacing what another already holds.
        if (!impl.isAlbumArtSet && !impl.albumArts.empty()) hasImages = LacksImages(file);
        if (hasImages) file.WriteAlbumArt(impl.albumArts);
        file.CloseFile([&](const auto& inStep) { afs::AudioFileSystem::ReplaceKeepingAudio(inPath, inStep); });
    };
    // Both are needed: a file that did not open, or that cannot take the packet, ends without an
    // error but with isPut false.
    bool isDone = TraceXMPErrors("Error writing XMP file (" + path + ") :", write) && isPut;
    // An image has no place beside the file, nor has a packet that the file's own would hide, or that of the next one.
    TXMPMeta metaOfFile;
    // The sidecar is for callers who asked for no certain handler. HasPacket comes last since it
    // opens the file again, and it fills metaOfFile for the lines below.
    if (!isDone && handler == XmpHandlerIdUnknown() && !hasImages && File(inPath).Exists() &&
        !vidavad::filesupport::WorkMark::IsOn(File(inPath)) && !HasPacket(path, metaOfFile)) {
        error.isSidecar = true;
        const std::string packet = MakeSidecar(impl.meta, metaOfFile);
        // The limit is the one ReadFileBytes applies, so no sidecar is written that could not be
        // read back. The permit is used only after the packet has passed these checks.
        isDone = !packet.empty() && packet.size() <= TXMPMeta::kLongestPacket &&
                 vidavad::filesupport::ReplacePermit::Use() &&
                 WriteBytesToFile(File(GetXMPSidecarFilename(inPath)), packet);
    }
    if (!isDone) {
        error.errorCode = 1;
        TraceXMP("Cannot put XMP data to file (" + path + ") : " + std::to_string(handler));
    }
    // Filled after success as well. isSidecar is set as soon as the sidecar is tried, so together
    // with an errorCode of 1 it means that this failed too.
    if (outError) *outError = error;
    return isDone;
}

namespace {

// Metadata and content together give the root "/". When neither is marked as changed, the answer
// is "/metadata".
const char* GetChangedPart(bool inHasMetadataChanged, bool inHasContentChanged) {
    if (!inHasContentChanged) return "/metadata";
    return inHasMetadataChanged ? "/" : "/content";
}

}  // namespace

// A new document is started, an older one is opened and its change noted. Clearing isNewDocument
// makes the next save take the second way. A null type counts as an empty one.
bool XmpMetadata::ApplyChangesForSave(const char* inMimeType) {
    lumtemporalxmp::XMPDocOpsTemporal document;
    document.SetAppName(vidavad::utility::UTF16to8(AppConstants::GetAppNameForXmp()));
    const char* const type = inMimeType ? inMimeType : "";
    if (mImpl->isNewDocument) {
        document.NewXMP(&mImpl->meta, type, 0);
    } else {
        document.OpenXMP(&mImpl->meta, type, 0);
        document.NoteChange(GetChangedPart(mImpl->hasMetadataChanged, mImpl->hasContentChanged));
    }
    document.PrepareForSave(type, 0);
    mImpl->isNewDocument = false;
    return true;
}

// An existing document is branched before the usual steps of a save; a new one has nothing to
// branch from. The test must come first, as ApplyChangesForSave clears isNewDocument.
bool XmpMetadata::ApplyChangesForSaveAs(const char* inMimeType) {
    if (!mImpl->isNewDocument) {
        lumtemporalxmp::XMPDocOpsTemporal document;
        const char* const type = inMimeType ? inMimeType : "";
        document.OpenXMP(&mImpl->meta, type, 0);
        document.BranchXMP(document, &mImpl->meta, type, 0);
    }
    return ApplyChangesForSave(inMimeType);
}

bool XmpMetadata::HasFileHandler(const vidavad::UTF16String& inPath) {
    std::uint32_t format = TXMPFiles::kFormat_Unknown;
    // An error while checking leaves the format unknown, which gives false.
    TraceXMPErrors("Error reading the format of a file :",
                   [&] { format = TXMPFiles::CheckFileFormat(ToNativePath(inPath)); });
    return format != TXMPFiles::kFormat_Unknown;
}

// Reading and writing both take the name from here; if they differed, a saved sidecar would not be
// found again.
vidavad::UTF16String XmpMetadata::GetXMPSidecarFilename(const vidavad::UTF16String& inPath) {
    const File file(inPath);
    return File(file.Parent(), file.GetTitle() + u".xmp").FullPath();
}

bool XmpMetadata::SupportsAlbumArt(const vidavad::UTF16String& inPath) const {
    std::uint32_t flags = 0;
    // GetFormatInfo fills flags before the right side is evaluated, so the order of the two
    // conditions matters.
    return TXMPFiles::GetFormatInfo(TXMPFiles::CheckFileFormat(ToNativePath(inPath)), flags) &&
           flags & TXMPFiles::kHandler_AlbumArt;
}

}  // namespace vtb
