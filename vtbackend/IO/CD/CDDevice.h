#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace vtb {

class HttpConnection;
class HttpSession;

/// An audio disc in its drive: what is on it, and what a look-up server on the network says about it.
///
/// Sectors count from where the first track usually starts, tracks from 0; what is asked about others is 0, false or
/// empty. One thread at a time uses a drive, and waits for it; any may close it. Nothing throws.
class CDDevice : public vidavad::utility::RefCountedObject {
public:
    enum StatusCode : std::int32_t {
        kStatus_NoConnection = 1,
        kStatus_NothingFound = 2,
        kStatus_OneMatch = 3,
        kStatus_InexactMatches = 4,
        kStatus_SeveralMatches = 5
    };
    using Connection = std::pair<std::shared_ptr<HttpSession>, std::shared_ptr<HttpConnection>>;

    ~CDDevice() override = default;
    virtual void Close() = 0;
    virtual bool Lock(bool inLock) = 0;  // keeps the disc in the drive
    virtual bool Inject() = 0;           // closes the tray
    virtual bool Eject() = 0;
    virtual bool IsReady() = 0;
    virtual std::uint32_t MaxReadSpeed() = 0;   // kilobytes a second; 0: unknown
    virtual std::uint32_t MaxBufferSize() = 0;  // kilobytes
    virtual bool SetDriveSpeed(std::uint32_t inSpeed) = 0;
    /// Audio as it lies on the disc: 2352 bytes a sector.
    virtual bool Read(std::uint32_t inSector, std::uint32_t inCount, std::uint8_t* outBytes) = 0;

    // The way to the look-up server.
    virtual Connection CreateConnection() = 0;
    virtual bool IsConnectionValid(const Connection& inConnection) const = 0;
    virtual void DisposeConnection(Connection& ioConnection) = 0;
    /// Of a longer answer the beginning; the last byte stays as it was.
    virtual bool SendHttpRequest(const Connection& inConnection, const vidavad::UTF16String& inCommand,
                                 std::uint8_t* outAnswer, std::uint32_t inSize) = 0;

    // The table of contents
    std::uint32_t GetTrackCount() const { return static_cast<std::uint32_t>(mTracks.size()); }
    std::uint32_t GetTrackSectorStart(std::uint32_t inTrack) const { return GetTrack(inTrack).start; }
    std::uint32_t GetTrackSectorLength(std::uint32_t inTrack) const { return GetTrack(inTrack).length; }
    std::uint32_t GetTrackBytes(std::uint32_t inTrack) const;
    std::uint32_t GetTrackSeconds(std::uint32_t inTrack) const;
    bool IsTrackAudio(std::uint32_t inTrack) const { return GetTrack(inTrack).isAudio; }
    std::uint32_t GetSectorCount() const;  // of all tracks; there may be others before and between them
    std::uint32_t GetEndSector() const;    // behind the last track
    std::uint32_t GetDiscSeconds() const;

    // The look-up
    /// A host name, perhaps with a port ("name:8080"). An empty one chooses the server that the debug database names
    /// under "CDDB.Server".
    void SetServer(const vidavad::UTF16String& inName);
    void SetEmail(const vidavad::UTF16String& inAddress);  // servers want to know who asks
    StatusCode QueryRecords();                             // asks what the disc may be
    int RecordCount() const { return static_cast<int>(mRecords.size()); }
    int CurrentRecord() const { return mCurrentRecord; }
    bool HasNextRecord() const { return mCurrentRecord + 1 < RecordCount(); }
    bool HasPrevRecord() const { return !mRecords.empty() && mCurrentRecord >= 1; }
    /// Fetches the texts of a record; a negative index forgets all records. False leaves everything as it was.
    bool ReadRecord(int inIndex, bool inTitleCase);
    vidavad::UTF16String GetDiscID() const;
    const vidavad::UTF16String& GetArtist() const { return mArtist; }
    const vidavad::UTF16String& GetAlbum() const { return mAlbum; }
    const vidavad::UTF16String& GetGenre() const { return mGenre; }
    std::uint32_t GetYear() const { return mYear; }  // 0: unknown
    const vidavad::UTF16String& GetTrackTitle(std::uint32_t inTrack) const { return GetTrack(inTrack).title; }

protected:
    struct Track {
        std::uint32_t start = 0;
        std::uint32_t length = 0;
        bool isAudio = false;
        vidavad::UTF16String title;
    };

    CDDevice();

    const vidavad::UTF16String& GetServer() const { return mServer; }

    // The protocol's texts
    void GetQueryCommandString(vidavad::UTF16String& outCommand) const;
    void GetReadCommandString(const vidavad::UTF16String& inRecord, vidavad::UTF16String& outCommand) const;
    void AppendHelloCommandString(vidavad::UTF16String& ioCommand) const;
    void AppendTrackInfoString(vidavad::UTF16String& ioCommand) const;
    StatusCode ParseQueryResponse(const vidavad::UTF8String& inResponse);
    bool ParseReadResponse(const vidavad::UTF8String& inResponse, bool inTitleCase);

    std::vector<Track> mTracks;

private:
    const Track& GetTrack(std::uint32_t inTrack) const;
    std::uint32_t CalculateDiscID() const;
    std::uint32_t GetPlayingSeconds() const;
    static std::uint32_t SumDigits(std::uint32_t inNumber);
    bool Ask(const vidavad::UTF16String& inCommand, std::uint32_t inLongestAnswer, vidavad::UTF8String& outAnswer);

    vidavad::UTF16String mArtist, mAlbum, mGenre;
    std::uint32_t mYear = 0;
    vidavad::UTF16String mServer, mUser, mHost;
    int mCurrentRecord = 0;
    std::vector<vidavad::UTF16String> mRecords;  // category, disc id and title
};

}  // namespace vtb
