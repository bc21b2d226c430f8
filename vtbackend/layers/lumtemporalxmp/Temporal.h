/// What a packet says of a file's history and of moments in it.
#pragma once

#include "vtbackend/layers/xmp/TXMPMeta.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace xmp {
struct Node;
}

namespace lumtemporalxmp {

inline constexpr std::int64_t kTicksPerSecond = 254'016'000'000;
inline constexpr std::int64_t kLastTick = std::int64_t(1) << 62;  // times beyond it are read as this one

struct XMPCuePointParam {
    std::string key, value;
};

/// A marker. Times are ticks.
class XMPTemporalMetadataInfo {
public:
    /// The texts, numbers and pointers without names are not kept.
    XMPTemporalMetadataInfo(std::string inName, std::string inComment, std::int64_t inStart, std::int64_t inRate,
                            std::int64_t inBase, std::int64_t inDuration, std::int64_t inDurationRate,
                            std::int64_t inDurationBase, std::string inType, std::string, std::string, std::string,
                            std::vector<XMPCuePointParam> inParameters, std::string, std::string, const char*,
                            std::shared_ptr<void>);

    std::string GetMarkerField(int inField) const;  // 1 name, 2 comment, 7 type
    std::int64_t GetStart() const { return mStart; }
    std::int64_t GetDuration() const { return mDuration; }
    const std::vector<XMPCuePointParam>& GetCuePointParameters() const { return mParameters; }

private:
    std::string mName, mComment, mType;
    std::int64_t mStart, mDuration;
    std::vector<XMPCuePointParam> mParameters;
};

/// Markers of one kind, in the order of their starts; equal ones as they came.
class XMPTrack {
public:
    XMPTrack(std::string inName, std::string inType, std::int64_t inRate, std::int64_t inBase);

    const std::string& GetTrackType() const { return mType; }
    void SetTrackType(std::string inType);
    void ClearMarkers();
    void AddMarker(const XMPTemporalMetadataInfo& inMarker);
    const std::vector<XMPTemporalMetadataInfo>& GetMarkers() const { return mMarkers; }

private:
    friend class XMPDocOpsTemporal;

    std::string mName, mType;
    std::vector<XMPTemporalMetadataInfo> mMarkers;
    std::shared_ptr<const xmp::Node> mOriginal;  // as it was read; it goes back unchanged unless the track was changed
    bool mIsChanged = true;
};

/// Acts on the packet that it was given last. It lives for one task.
class XMPDocOpsTemporal {
public:
    void SetAppName(const std::string& inName) { mAppName = inName; }

    /// A document without a past.
    void NewXMP(TXMPMeta* ioMeta, const char* inMimeType, std::uint32_t inOptions);
    void OpenXMP(TXMPMeta* ioMeta, const char* inMimeType, std::uint32_t inOptions);
    /// The packet goes on as a new document that comes from the old one.
    void BranchXMP(XMPDocOpsTemporal& ioDerived, TXMPMeta* ioMeta, const char* inMimeType, std::uint32_t inOptions);
    void NoteChange(const char* inPart);
    /// Gives the packet new dates and a line of history with the parts that were noted. Saves of one program in a row
    /// are one line, or the packet would grow for ever.
    void PrepareForSave(const char* inMimeType, std::uint32_t inOptions);

    using Iterator = std::vector<std::shared_ptr<XMPTrack>>::iterator;
    Iterator TrackListIteratorBegin();
    Iterator TrackListIteratorEnd();
    void AddTrack(const std::string& inName, const std::shared_ptr<XMPTrack>& inTrack);
    void TrackListChanged();  // writes the tracks into the packet, all at once

private:
    void ReadTracks();

    TXMPMeta* mMeta = nullptr;
    std::string mAppName, mChangedParts;
    bool mHasReadTracks = false;
    std::vector<std::shared_ptr<XMPTrack>> mTracks;
};

}  // namespace lumtemporalxmp
