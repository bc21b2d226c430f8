#pragma once

#include "vtbackend/layers/lummetadata/Metadata.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/Markers/Marker.h"
#include "vtbackend/metadata/AlbumArt.h"

#include <boost/optional.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

struct __XMPMeta__;

namespace vtb {

/// A track of a recording, as other recorders list it. Indices count from 0.
struct iXMLTrack {
    std::int64_t channelIndex = 0;
    std::int64_t interleaveIndex = 0;
    vidavad::UTF16String name, function;
};

/// The XMP packet of a media file: its texts, its markers and its history, and the images that the file carries.
///
/// One thread at a time uses an object; workers get a clone. A copy shares everything with its original. Signals are
/// raised on the main thread.
///
/// Sources: XmpMetadata.cpp, and .Files, .Properties and .Markers.
class XmpMetadata : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<XmpMetadata>;
    using ByteString = std::basic_string<unsigned char>;
    using Signal = boost::signals2::signal<void()>;

    struct ExtendedErrorInfo {
        std::uint32_t errorCode = 0;  // 1: the packet could be put neither into the file nor beside it
        bool isSidecar = false;       // it was to go beside the file
    };

    static std::uint32_t XmpHandlerIdUnknown() { return 0x20202020; }  // four blanks: no known XMP file handler
    // The application calls the first at its start, before any other use, and the second at its end.
    static void XmpSystemInitialize();
    static void XmpSystemTerminate();

    XmpMetadata();
    XmpMetadata(const XmpMetadata& inOther);
    ~XmpMetadata() override;
    Ptr Clone() const;  // with everything but the connections
    void InitializeFromExisting(const XmpMetadata& inSource);

    /// Take a packet; false, and no change, when it can't be read. An empty one gives an empty document, which gets its
    /// identity when it is first saved.
    bool Initialize(const std::string& inPacket);
    bool Initialize(const ByteString& inPacket);
    void GetPayload(ByteString& outPacket) const;
    std::int64_t GetEstimatedSize() const;  // bytes that the packet will take in a file
    __XMPMeta__* GetXMPMetaRef() const;

    bool IsReadOnly() const;  // a mark for owners: no change is refused
    void SetReadOnly(bool inIsReadOnly);
    // What the history will say of the next save.
    bool MarkContentChanged();
    bool MarkMetadataChanged();
    void SetReadyForUse();  // gives an empty document its identity now

    boost::signals2::connection ConnectXmpMetadataChanged(const Signal::slot_type& inSlot);
    boost::signals2::connection ConnectAlbumArtChanged(const Signal::slot_type& inSlot);

    // Files. A file that has no place for a packet gets it beside it, in a file with the extension ".xmp".
    /// False when there is none; the object is then empty. outHasFailed: the file could not be read.
    bool ReadFromFile(const vidavad::UTF16String& inPath, bool& outHasFailed, bool inKnownFormatOnly);
    /// What is missing here is removed from the file, also titles of other programs: read them first. inHandlerID: 0
    /// for unknown. False, and why, when the packet will not be found again: also while the file is saved, copied or
    /// recorded, and when it isn't there. One without images gets those that were read.
    bool WriteToFile(const vidavad::UTF16String& inPath, std::uint32_t inHandlerID, ExtendedErrorInfo* outError) const;
    // Bring the history up to date. To be called before each save.
    bool ApplyChangesForSave(const char* inMimeType);
    bool ApplyChangesForSaveAs(const char* inMimeType);
    static bool HasFileHandler(
        const vidavad::UTF16String& inPath);  // which knows where in such a file a packet belongs
    static vidavad::UTF16String GetXMPSidecarFilename(const vidavad::UTF16String& inPath);
    bool SupportsAlbumArt(const vidavad::UTF16String& inPath) const;

    // Texts and numbers. Missing and empty ones give false and an empty value; setters tell nobody.
    bool GetAudioTitle(vidavad::UTF16String& outText) const { return GetText(kDublinCore, "title", outText); }
    void SetAudioTitle(const vidavad::UTF16String& inText) { SetText(kDublinCore, "title", inText); }
    bool GetArtist(vidavad::UTF16String& outText) const { return GetText(kDynamicMedia, "artist", outText); }
    void SetArtist(const vidavad::UTF16String& inText) { SetText(kDynamicMedia, "artist", inText); }
    bool GetAlbum(vidavad::UTF16String& outText) const { return GetText(kDynamicMedia, "album", outText); }
    void SetAlbum(const vidavad::UTF16String& inText) { SetText(kDynamicMedia, "album", inText); }
    bool GetGenre(vidavad::UTF16String& outText) const { return GetText(kDynamicMedia, "genre", outText); }
    void SetGenre(const vidavad::UTF16String& inText) { SetText(kDynamicMedia, "genre", inText); }
    bool GetCreationDate(vidavad::UTF16String& outText) const { return GetText(kBasic, "CreateDate", outText); }
    void SetCreationDate(const vidavad::UTF16String& inText) { SetText(kBasic, "CreateDate", inText); }
    bool GetTrackNumber(std::uint32_t& outNumber) const;
    void SetTrackNumber(std::uint32_t inNumber);
    bool GetPartOfCompilation(bool& outIsPart) const;
    void SetPartOfCompilation(bool inIsPart);
    void PadTitleFieldIfNeeded();  // to an odd count of bytes, as some readers want it

    // Broadcast recordings: samples since midnight, and when the file was made.
    void SetBwfTimeOffset(std::int64_t inSamples);
    bool GetBwfTimeOffset(std::int64_t& outSamples) const;
    void SetBwfCreationDate();
    void SetOriginationApp();  // this application

    bool GetDocumentID(ByteString& outID) const;
    bool GetOriginalDocumentID(ByteString& outID) const;
    // The project that the file was made from.
    void EmbedProjectPath(const vidavad::UTF16String& inPath);
    vidavad::UTF16String GetEmbeddedProjectPath() const;
    bool HasEmbeddedProjectPath() const { return !GetEmbeddedProjectPath().empty(); }

    /// One value for each path.
    bool SetItems(const std::vector<lummetadata::Path>& inPaths, const std::list<vidavad::UTF8String>& inValues);
    bool DeleteItems(const std::vector<lummetadata::Path>& inPaths);

    // The image. It is written into MP3 files only; see SupportsAlbumArt.
    boost::optional<AlbumArt> GetAlbumArt() const;
    bool HasAlbumArt() const;
    void SetAlbumArt(const AlbumArt& inAlbumArt);  // one that isn't valid changes nothing
    void RemoveAlbumArt();

    bool GetiXMLTrackList(std::vector<iXMLTrack>& outTracks) const;
    void SetiXMLTrackList(const std::vector<iXMLTrack>& inTracks);

    // Markers, in samples at the given rate. Reading appends the secondary ones: subclips and cart markers.
    void GetPrimaryMarkers(std::vector<Marker::Ptr>& outMarkers, std::int32_t inSampleRate) const;
    void GetSecondaryMarkers(std::vector<Marker::Ptr>& ioMarkers, std::int32_t inSampleRate) const;
    /// Replaces all of them. Of cart markers only eight have a place.
    void SetMarkers(const std::vector<Marker::Ptr>& inMarkers, std::int32_t inSampleRate);

private:
    struct Impl;
    enum Schema { kDublinCore = 0, kBasic = 1, kDynamicMedia = 6, kBroadcastWave = 17, kIXML = 26 };

    bool GetText(Schema inSchema, const char* inProperty, vidavad::UTF16String& outText) const;
    void SetText(Schema inSchema, const char* inProperty, const vidavad::UTF16String& inText);

    std::shared_ptr<Impl> mImpl;
};

}  // namespace vtb
