/*
 * Moves tracks and their markers between the "Tracks" property of an XMP packet and XMPTrack
 * objects whose times are ticks. The packet is read on the first call that needs the tracks; from
 * then on the iterators and AddTrack work on the shared list mTracks. Edits stay in those objects
 * until TrackListChanged writes the whole list back. A track that was read and not changed returns
 * as the node it came from, while a changed one gets its name, type, rate and markers written
 * anew.
 */
#include "vtbackend/layers/lumtemporalxmp/Temporal.h"
#include "vtbackend/layers/xmp/MetaRef.h"
#include "vtbackend/layers/xmp/Namespaces.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

namespace lumtemporalxmp {

using namespace xmp::ns;

namespace {

using xmp::Node;

const std::string kOurFrameRate = "f" + std::to_string(kTicksPerSecond);  // so every tick survives

Node MakeField(const char* inName, const std::string& inValue, Node::Kind inKind = Node::kText) {
    return {.nameSpace = kDynamicMedia, .name = inName, .kind = inKind, .value = inValue};
}

const Node* FindField(const Node& inNode, const char* inName) {
    return xmp::FindNode(inNode.children, kDynamicMedia, inName);
}

std::string GetText(const Node& inNode, const char* inName) {
    const Node* const field = FindField(inNode, inName);
    return field ? field->value : std::string();
}

/// The number at the start of a text, which loses it.
std::optional<std::int64_t> TakeNumber(std::string& ioText) {
    std::int64_t number = 0;
    // Takes a minus sign, but no plus sign and no leading space. A number too large for 64 bits is
    // an error as well, and then the text stays whole.
    const auto [end, error] = std::from_chars(ioText.data(), ioText.data() + ioText.size(), number);
    if (error != std::errc()) return {};
    ioText.erase(0, static_cast<std::size_t>(end - ioText.data()));
    return number;
}

/// "f30000s1001": so many frames in so many seconds.
struct Rate {
    std::int64_t frames = 1, seconds = 1;
};

// "f25" gives 25 frames in 1 second, "f30000s1001" gives 30000 in 1001. Anything left over after
// the numbers voids the whole rate, so the caller's fallback applies.
std::optional<Rate> ReadRate(std::string inText) {
    if (inText.empty() || inText[0] != 'f') return {};
    inText.erase(0, 1);
    const auto frames = TakeNumber(inText);
    if (!frames || *frames < 1) return {};
    if (inText.empty()) return Rate{*frames, 1};
    if (inText[0] != 's') return {};
    inText.erase(0, 1);
    const auto seconds = TakeNumber(inText);
    // A count is at most 2^63, the ticks of a second are below 2^38 and the doubling adds one bit,
    // so with 2^24 seconds the product stays below 2^126 and fits a signed 128-bit number.
    constexpr std::int64_t kMostSeconds = 1 << 24;  // ReadTicks multiplies any count by it
    if (!seconds || *seconds < 1 || *seconds > kMostSeconds || !inText.empty()) return {};
    return Rate{*frames, *seconds};
}

/// A count of frames, with a rate of its own or that of the track, to the nearest tick.
std::int64_t ReadTicks(std::string inText, const Rate& inRate) {
    const auto count = TakeNumber(inText);
    // A missing or unreadable time counts as 0.
    if (!count) return 0;
    const Rate rate = ReadRate(inText).value_or(inRate);
    // Doubled so that the next line can round halves away from zero in whole numbers: 2.5 ticks
    // are 5 here, then (5 + 1) / 2 = 3, while 2 ticks are 4, then 5 / 2 = 2.
    const __int128 doubled = static_cast<__int128>(*count) * kTicksPerSecond * rate.seconds * 2 / rate.frames;
    const __int128 ticks = (doubled + (doubled < 0 ? -1 : 1)) / 2;
    constexpr __int128 kMost = kLastTick;
    // The clamp has to come before the cast, since a large count at a slow rate exceeds 64 bits.
    return static_cast<std::int64_t>(std::clamp(ticks, -kMost, kMost));
}

XMPTemporalMetadataInfo ReadMarker(const Node& inNode, const Rate& inRate) {
    std::vector<XMPCuePointParam> parameters;
    if (const Node* const list = FindField(inNode, "cuePointParams")) {
        for (const Node& item : list->children) parameters.push_back({GetText(item, "key"), GetText(item, "value")});
    }
    // The zeros stand where rates and bases go; the times are already ticks and the constructor
    // drops those arguments.
    return XMPTemporalMetadataInfo(GetText(inNode, "name"), GetText(inNode, "comment"),
                                   ReadTicks(GetText(inNode, "startTime"), inRate), 0, 0,
                                   ReadTicks(GetText(inNode, "duration"), inRate), 0, 0, GetText(inNode, "type"), "",
                                   "", "", std::move(parameters), "", "", nullptr, nullptr);
}

Node WriteMarker(const XMPTemporalMetadataInfo& inMarker) {
    Node node{.kind = Node::kStructure};
    // A bare count without a rate is right only because TrackListChanged gives the track
    // kOurFrameRate; ReadTicks then multiplies and divides by the same number and returns this
    // very tick.
    node.children.push_back(MakeField("startTime", std::to_string(inMarker.GetStart())));
    // A duration of 0 is left out, which ReadTicks gives back as 0.
    if (inMarker.GetDuration()) node.children.push_back(MakeField("duration", std::to_string(inMarker.GetDuration())));
    // The numbers are those that GetMarkerField understands.
    for (const auto& [name, field] : {std::pair("name", 1), std::pair("comment", 2), std::pair("type", 7)}) {
        const std::string text = inMarker.GetMarkerField(field);
        if (!text.empty()) node.children.push_back(MakeField(name, text));
    }
    if (inMarker.GetCuePointParameters().empty()) return node;
    Node list = MakeField("cuePointParams", "", Node::kSequence);
    for (const XMPCuePointParam& parameter : inMarker.GetCuePointParameters()) {
        Node& item = list.children.emplace_back(Node{.kind = Node::kStructure});
        item.children = {MakeField("key", parameter.key), MakeField("value", parameter.value)};
    }
    node.children.push_back(std::move(list));
    return node;
}

}  // namespace

XMPTemporalMetadataInfo::XMPTemporalMetadataInfo(std::string inName, std::string inComment, std::int64_t inStart,
                                                 std::int64_t, std::int64_t, std::int64_t inDuration, std::int64_t,
                                                 std::int64_t, std::string inType, std::string, std::string,
                                                 std::string, std::vector<XMPCuePointParam> inParameters, std::string,
                                                 std::string, const char*, std::shared_ptr<void>)
    : mName(std::move(inName)),
      mComment(std::move(inComment)),
      mType(std::move(inType)),
      mStart(inStart),
      mDuration(inDuration),
      mParameters(std::move(inParameters)) {}

// Any other number gives an empty text.
std::string XMPTemporalMetadataInfo::GetMarkerField(int inField) const {
    return inField == 1 ? mName : inField == 2 ? mComment : inField == 7 ? mType : std::string();
}

XMPTrack::XMPTrack(std::string inName, std::string inType, std::int64_t, std::int64_t)
    : mName(std::move(inName)), mType(std::move(inType)) {}

void XMPTrack::SetTrackType(std::string inType) {
    // Compared before the move empties inType. The |= keeps an earlier change on record when the
    // type stays the same.
    mIsChanged |= mType != inType;
    mType = std::move(inType);
}

void XMPTrack::ClearMarkers() {
    mIsChanged = true;
    mMarkers.clear();
}

void XMPTrack::AddMarker(const XMPTemporalMetadataInfo& inMarker) {
    mIsChanged = true;
    // The search relies on mMarkers being sorted already. It finds the place behind equal starts:
    // a new 20 in 10, 20, 20, 30 goes in front of the 30.
    const auto place = std::upper_bound(
        mMarkers.begin(), mMarkers.end(), inMarker,
        [](const auto& inLeft, const auto& inRight) { return inLeft.GetStart() < inRight.GetStart(); });
    mMarkers.insert(place, inMarker);
}

void XMPDocOpsTemporal::ReadTracks() {
    // The flag is set even if the packet has no tracks. Without it a second call would append the
    // same tracks again.
    if (std::exchange(mHasReadTracks, true)) return;
    const Node* const list = xmp::FindNode(mMeta->GetRef()->packet.properties, kDynamicMedia, "Tracks");
    if (!list) return;
    for (const Node& node : list->children) {
        const auto track = std::make_shared<XMPTrack>(GetText(node, "trackName"), GetText(node, "trackType"), 0, 0);
        // Without a readable rate the track counts whole seconds.
        const Rate rate = ReadRate(GetText(node, "frameRate")).value_or(Rate());
        if (const Node* const markers = FindField(node, "markers")) {
            for (const Node& marker : markers->children) track->mMarkers.push_back(ReadMarker(marker, rate));
        }
        // A packet may list markers in any order, but AddMarker needs them sorted.
        std::stable_sort(track->mMarkers.begin(), track->mMarkers.end(), [](const auto& inLeft, const auto& inRight) {
            return inLeft.GetStart() < inRight.GetStart();
        });
        // A copy of the whole node, so fields that this code does not know can be written back
        // too.
        track->mOriginal = std::make_shared<const Node>(node);
        // A track starts out as changed, which is right for one that a caller makes; one just read
        // must not count as such.
        track->mIsChanged = false;
        mTracks.push_back(track);
    }
}

XMPDocOpsTemporal::Iterator XMPDocOpsTemporal::TrackListIteratorBegin() {
    ReadTracks();
    return mTracks.begin();
}

// Reads as well, so begin and end may be asked for in either order. AddTrack can invalidate both.
XMPDocOpsTemporal::Iterator XMPDocOpsTemporal::TrackListIteratorEnd() {
    ReadTracks();
    return mTracks.end();
}

void XMPDocOpsTemporal::AddTrack(const std::string& inName, const std::shared_ptr<XMPTrack>& inTrack) {
    // Read first, so that the new track comes after those of the packet. It stays shared with the
    // caller, whose later edits are written too.
    ReadTracks();
    inTrack->mName = inName;
    mTracks.push_back(inTrack);
}

void XMPDocOpsTemporal::TrackListChanged() {
    // Without this, a call before any other access would replace the packet's tracks with an empty
    // list.
    ReadTracks();
    std::vector<Node>& properties = mMeta->GetRef()->packet.properties;
    Node* list = xmp::FindNode(properties, kDynamicMedia, "Tracks");
    if (!list) list = &properties.emplace_back(MakeField("Tracks", "", Node::kBag));
    if (!list->IsArray()) list->kind = Node::kBag;
    std::vector<Node> nodes;
    for (const std::shared_ptr<XMPTrack>& track : mTracks) {
        Node node = track->mOriginal ? *track->mOriginal : Node{.kind = Node::kStructure};
        if (track->mIsChanged) {
            // Only the four fields written below are removed; others, and fields of the same name
            // in another namespace, stay.
            std::erase_if(node.children, [](const Node& inField) {
                return inField.nameSpace == kDynamicMedia &&
                       (inField.name == "trackName" || inField.name == "trackType" || inField.name == "frameRate" ||
                        inField.name == "markers");
            });
            node.children.push_back(MakeField("trackName", track->mName));
            node.children.push_back(MakeField("trackType", track->mType));
            // The old rate may not stay beside starts in ticks: 2 seconds are 508032000000, which
            // at "f25" would read as more than 20 billion seconds.
            node.children.push_back(MakeField("frameRate", kOurFrameRate));
            Node markers = MakeField("markers", "", Node::kSequence);
            for (const XMPTemporalMetadataInfo& marker : track->mMarkers)
                markers.children.push_back(WriteMarker(marker));
            node.children.push_back(std::move(markers));
        }
        nodes.push_back(std::move(node));
    }
    list->children = std::move(nodes);
}

}  // namespace lumtemporalxmp
