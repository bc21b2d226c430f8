/*
 * Keeps markers in the XMP packet: cues, disc tracks and subclips as temporal tracks, cart markers
 * as post timers. Places are samples in a Marker and ticks in a track, and GetTicksPerSample gives
 * the factor for both directions; post timers hold samples directly. GetPrimaryMarkers empties the
 * vector it fills and GetSecondaryMarkers appends, so with one vector the primary ones must be
 * read first. SetMarkers replaces the four kinds together in a copy of the packet, which takes the
 * place of the old one when every step has worked.
 */
#include "vtbackend/core/AppConstants.h"
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/zodedezezuriz/Video.h"
#include "vtbackend/metadata/ChunkBytes.h"
#include "vtbackend/metadata/XmpMetadataImpl.h"

#include <algorithm>
#include <limits>
#include <sstream>

namespace vtb {

namespace {

using lumtemporalxmp::XMPDocOpsTemporal;
using lumtemporalxmp::XMPTemporalMetadataInfo;
using lumtemporalxmp::XMPTrack;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

// type is what a track is found by and what its markers are given when written, so changing it
// would make stored tracks invisible.
struct TrackKind {
    const char* type;
    const char* name;  // of a new one
    MarkerType markerType;
};
constexpr TrackKind kCues{"Cue", "CuePoint Markers", kMarkerType_Cue};
constexpr TrackKind kDiscTracks{"Track", "CD Track Markers", kMarkerType_Track};
constexpr TrackKind kSubclips{"InOut", "Subclip Markers", kMarkerType_Subclip};

// Post timers: eight moments, each with four characters that say what for.
constexpr int kPostTimers = 8;
constexpr std::size_t kUsageLength = 4;
// Stands in the value of a timer that is not used, and is also the largest place that is written.
constexpr std::int64_t kNoTime = std::numeric_limits<std::uint32_t>::max();
constexpr const char* kCartVersion = "0101";
// What counts as content of the cart besides its version. "Version" is missing on purpose, since
// this list decides whether it stays.
constexpr const char* kCartFields[] = {
    "Title",          "Artist",    "CutID",   "ClientID", "Category",      "Classification",     "OutCue",
    "StartDate",      "StartTime", "EndDate", "EndTime",  "ProducerAppID", "ProducerAppVersion", "UserDef",
    "LevelReference", "PostTimer", "URL",     "TagText"};

// The fraction of a tick is dropped. Reading and writing need the same rate, or markers come back
// at other samples. A rate of 0 gives the largest number instead of a division by zero.
std::int64_t GetTicksPerSample(std::int32_t inSampleRate) {
    if (inSampleRate == 0) return std::numeric_limits<std::int64_t>::max();
    return static_cast<std::int64_t>(static_cast<double>(lumtemporalxmp::kTicksPerSecond) / inSampleRate);
}

// Goes to the nearest sample, so ticks that another program rounded differently still hit the
// right one. At 1000 ticks per sample, 2600 ticks give sample 3.
std::int64_t ToSamples(std::int64_t inTicks, std::int64_t inTicksPerSample) {
    const zodedezezuriz::FrameRate rate(inTicksPerSample);
    return zodedezezuriz::TickTime(inTicks).AlignToNearestFrame(rate).ToFrame64(rate);
}

/// Beyond the last tick all markers are there.
std::int64_t ToTicks(std::int64_t inSamples, std::int64_t inTicksPerSample) {
    constexpr __int128 kLast = lumtemporalxmp::kLastTick;
    // The product of two numbers of 64 bits always fits into 128, so it is limited before it could
    // overflow.
    return static_cast<std::int64_t>(std::clamp(static_cast<__int128>(inSamples) * inTicksPerSample, -kLast, kLast));
}

// The document works on ioMeta through a pointer, so the packet has to outlive it.
void Open(XMPDocOpsTemporal& ioDocument, TXMPMeta& ioMeta) {
    ioDocument.SetAppName(UTF16to8(AppConstants::GetAppNameForXmp()));
    ioDocument.OpenXMP(&ioMeta, "", 0);
}

std::shared_ptr<XMPTrack> FindTrack(XMPDocOpsTemporal& ioDocument, const char* inType) {
    const auto end = ioDocument.TrackListIteratorEnd();
    const auto found = std::find_if(ioDocument.TrackListIteratorBegin(), end,
                                    [&](const auto& inTrack) { return inTrack->GetTrackType() == inType; });
    // Null when there is no such track. Of several with the same type only the first is used.
    return found == end ? nullptr : *found;
}

/// Other programs keep a disc's tracks among the cues, with "Track" in the list of what a marker is.
bool IsDiscTrack(const std::string& inTypes) {
    std::stringstream types(inTypes);
    for (std::string type; std::getline(types, type, ',');) {
        // Whole entries are compared: "Cue,Track" matches, but "Cue, Track" does not, because of
        // the blank.
        if (type == kDiscTracks.type) return true;
    }
    return false;
}

void ReadTrack(XMPDocOpsTemporal& ioDocument, const TrackKind& inKind, std::int32_t inSampleRate,
               std::vector<Marker::Ptr>& ioMarkers) {
    const auto track = FindTrack(ioDocument, inKind.type);
    if (!track) return;
    const std::int64_t ticks = GetTicksPerSample(inSampleRate);
    for (const XMPTemporalMetadataInfo& marker : track->GetMarkers()) {
        // Only the cues are looked through for disc tracks. One found there gets the track type,
        // so the next SetMarkers moves it into the track for discs.
        const bool isDiscTrack = inKind.markerType == kMarkerType_Cue && IsDiscTrack(marker.GetMarkerField(7));
        ioMarkers.push_back(new Marker(UTF8to16(marker.GetMarkerField(1)),
                                       isDiscTrack ? kMarkerType_Track : inKind.markerType,
                                       ToSamples(marker.GetStart(), ticks), ToSamples(marker.GetDuration(), ticks),
                                       UTF8to16(marker.GetMarkerField(2))));
    }
}

void ReadPostTimers(__XMPMeta__* inMeta, std::vector<Marker::Ptr>& ioMarkers) {
    const lummetadata::Path timers = CreatePathFromPropertyName(std::string(lummetadata::kCartNamespace), "PostTimer");
    const int count =
        lummetadata::IsPathAnArray(inMeta, timers, false) ? lummetadata::CountArrayItems(inMeta, timers) : 0;
    // Items of an XMP array are counted from 1. A property that is missing or no array gives a
    // count of 0.
    for (int i = 1; i <= count; ++i) {
        const lummetadata::Path timer = lummetadata::CreatePathFromArrayItem(timers, i);
        std::string usage, value;
        lummetadata::GetValue(inMeta, CreatePathFromFieldName(timer, "Usage"), usage);
        lummetadata::GetValue(inMeta, CreatePathFromFieldName(timer, "Value"), value);
        // Skips the slots that WritePostTimers leaves unused, as their usage is empty.
        if (usage.empty() || value.empty()) continue;
        std::int64_t position = 0;
        vidavad::utility::StringToNumber(UTF8to16(value), position, vidavad::utility::kStringToNumber_IntegerOnly);
        ioMarkers.push_back(new Marker(UTF8to16(usage), kMarkerType_Cart, position, 0, u""));
    }
}

// The cues take whatever has no place of its own, so a marker of some other type is stored too,
// and comes back as a cue. Cart markers belong to no track.
bool BelongsTo(const Marker& inMarker, const TrackKind& inKind) {
    const MarkerType type = inMarker.GetMarkerType();
    if (inKind.markerType != kMarkerType_Cue) return type == inKind.markerType;
    return type != kMarkerType_Track && type != kMarkerType_Cart && type != kMarkerType_Subclip;
}

void WriteTrack(XMPDocOpsTemporal& ioDocument, const TrackKind& inKind, std::int32_t inSampleRate,
                const std::vector<Marker::Ptr>& inMarkers) {
    auto track = FindTrack(ioDocument, inKind.type);
    if (track) {
        // The track itself stays and only its markers go. Without a marker of this kind, an empty
        // track is left or added.
        track->ClearMarkers();
    } else {
        track = std::make_shared<XMPTrack>(inKind.name, inKind.type, inSampleRate, 1);
        ioDocument.AddTrack(inKind.name, track);
    }
    std::vector<Marker::Ptr> markers;  // in order, as tracks take them fastest
    std::copy_if(inMarkers.begin(), inMarkers.end(), std::back_inserter(markers),
                 [&](const Marker::Ptr& inMarker) { return BelongsTo(*inMarker, inKind); });
    // Stable, so markers at the same sample keep the order in which they were given.
    std::stable_sort(markers.begin(), markers.end(), [](const Marker::Ptr& inLeft, const Marker::Ptr& inRight) {
        return inLeft->GetStart() < inRight->GetStart();
    });
    const std::int64_t ticks = GetTicksPerSample(inSampleRate);
    for (const Marker::Ptr& marker : markers) {
        // The first two arguments are the texts that ReadTrack gets back as fields 1 and 2.
        track->AddMarker(XMPTemporalMetadataInfo(UTF16to8(marker->GetName()), UTF16to8(marker->GetDescription(false)),
                                                 ToTicks(marker->GetStart(), ticks), inSampleRate, 1,
                                                 ToTicks(marker->GetLength(), ticks), inSampleRate, 1, inKind.type, "",
                                                 "", "", {}, "", "", nullptr, nullptr));
    }
}

/// Four bytes: whole characters, then blanks.
std::string MakeUsage(const vidavad::UTF16String& inName) {
    // "EOM" becomes "EOM ". Cutting goes by bytes but not through a character: "abcä" has five
    // bytes in UTF-8, so it becomes "abc" and a blank.
    std::string usage = ShortenText(UTF16to8(inName), kUsageLength);
    usage.resize(kUsageLength, ' ');
    return usage;
}

/// A value that is no number is something that somebody wrote, all the same.
bool HasCartContent(const TXMPMeta& inMeta) {
    return std::any_of(std::begin(kCartFields), std::end(kCartFields), [&](const char* inField) {
        std::string text;
        if (!inMeta.GetProperty(lummetadata::kCartNamespace, inField, &text)) return false;
        // An empty text does not count, nor does a level reference of "0".
        return text != (inField == std::string("LevelReference") ? "0" : "") && !text.empty();
    });
}

void WritePostTimers(TXMPMeta& ioMeta, const std::vector<Marker::Ptr>& inMarkers) {
    const char* const cart = lummetadata::kCartNamespace;
    // Must come first: HasCartContent would otherwise see the old timers, and the new items would
    // be appended behind them.
    ioMeta.DeleteProperty(cart, "PostTimer");
    std::vector<Marker::Ptr> markers;
    std::copy_if(inMarkers.begin(), inMarkers.end(), std::back_inserter(markers),
                 [](const Marker::Ptr& inMarker) { return inMarker->GetMarkerType() == kMarkerType_Cart; });
    if (markers.empty()) {
        // Without timers the version stays only while another field holds something. Otherwise it
        // goes together with the level reference, which can only be empty or "0" by then.
        if (HasCartContent(ioMeta)) {
            ioMeta.SetProperty(cart, "Version", kCartVersion);
        } else if (ioMeta.PropertyExists(cart, "Version")) {
            ioMeta.DeleteProperty(cart, "Version");
            ioMeta.DeleteProperty(cart, "LevelReference");
        }
        return;
    }
    ioMeta.SetProperty(cart, "Version", kCartVersion);
    // All eight slots are written once there is a cart marker. With two markers, items 3 to 8 get
    // an empty usage and 4294967295; markers after the eighth are not stored.
    for (int i = 0; i < kPostTimers; ++i) {
        const Marker* const marker =
            static_cast<std::size_t>(i) < markers.size() ? markers[static_cast<std::size_t>(i)].get() : nullptr;
        ioMeta.AppendArrayItem(cart, "PostTimer", kXMP_ArrayIsOrdered, nullptr, kXMP_ItemIsStruct);
        const std::string timer = TXMPMeta::ComposeArrayItemPath("PostTimer", i + 1);
        ioMeta.SetStructField(cart, timer, cart, "Usage", marker ? MakeUsage(marker->GetName()) : "");
        ioMeta.SetStructField(cart, timer, cart, "Value",
                              std::to_string(marker ? std::min(marker->GetStart(), kNoTime) : kNoTime));
    }
}

}  // namespace

void XmpMetadata::GetPrimaryMarkers(std::vector<Marker::Ptr>& outMarkers, std::int32_t inSampleRate) const {
    outMarkers.clear();
    try {
        XMPDocOpsTemporal document;
        Open(document, mImpl->meta);
        ReadTrack(document, kCues, inSampleRate, outMarkers);
        ReadTrack(document, kDiscTracks, inSampleRate, outMarkers);
    } catch (const std::exception&) {
        // A failure gives no markers rather than the part read so far.
        outMarkers.clear();
    }
}

void XmpMetadata::GetSecondaryMarkers(std::vector<Marker::Ptr>& ioMarkers, std::int32_t inSampleRate) const {
    const std::size_t before = ioMarkers.size();
    try {
        XMPDocOpsTemporal document;
        Open(document, mImpl->meta);
        ReadTrack(document, kSubclips, inSampleRate, ioMarkers);
        ReadPostTimers(GetXMPMetaRef(), ioMarkers);
    } catch (const std::exception&) {
        // Takes back what this call has appended and leaves the caller's earlier markers.
        ioMarkers.resize(before);
    }
}

void XmpMetadata::SetMarkers(const std::vector<Marker::Ptr>& inMarkers, std::int32_t inSampleRate) {
    try {
        // On a copy, so that a failure leaves the old markers.
        TXMPMeta meta;
        const std::string packet = mImpl->meta.Serialize();
        // An empty packet is not parsed, and the markers then go into a blank one.
        if (!packet.empty()) meta.Parse(packet.data(), packet.size());
        XMPDocOpsTemporal document;
        Open(document, meta);
        for (const TrackKind& kind : {kCues, kDiscTracks, kSubclips})
            WriteTrack(document, kind, inSampleRate, inMarkers);
        WritePostTimers(meta, inMarkers);
        // Comes after the tracks are filled and before PrepareForSave, so that the packet is made
        // ready with the new markers in it.
        document.TrackListChanged();
        document.NoteChange("/metadata");
        document.PrepareForSave("", 0);
        // The first change to the real packet. An error before this line reaches the catch, which
        // only traces it; the caller is not told.
        mImpl->meta = meta;
        mImpl->SendMetadataChanged();
    } catch (const std::exception& error) {
        TraceXMP(std::string("Markers could not be stored: ") + error.what());
    }
}

}  // namespace vtb
