#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/rational.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>

namespace vtc::components {
class MusicRetargetData;
class MusicRetargetResults;
}  // namespace vtc::components

namespace vtb {

class PropertyList;

/// The clip property that holds the parameters, and the keys in it. Sessions store them.
inline const vidavad::utility::ImmutableString kMusicRetargetParametersProperty =
    vidavad::utility::ImmutableString::CreateStatic("ClipRemixParameters");

namespace RetargetParameterKeys {
inline const vidavad::UTF8String kStartAtBeginning = "StartAtBeginning";
inline const vidavad::UTF8String kEndAtEnd = "EndAtEnd";
inline const vidavad::UTF8String kStretchExact = "StretchExact";
inline const vidavad::UTF8String kMinimumLoopBeats = "MinimumLoopBeats";
inline const vidavad::UTF8String kTimbreWeight = "TimbreWeight";
inline const vidavad::UTF8String kChromaWeight = "ChromaWeight";
inline const vidavad::UTF8String kMaximumSlack = "MaximumSlack";
inline const vidavad::UTF8String kEditLength = "EditLength";
inline const vidavad::UTF8String kSplitIntoSegments = "SplitIntoSegments";
inline const vidavad::UTF8String kMusicRetargetingEnabled = "MusicRetargetingEnabled";
inline const vidavad::UTF8String kSourceClipRangeStart = "SourceClipRangeStart";
inline const vidavad::UTF8String kSourceClipDuration = "SourceClipDuration";
inline const vidavad::UTF8String kTargetDuration = "TargetDuration";
}  // namespace RetargetParameterKeys

/// How a clip's music is to be cut anew for another length, and what came of it.
///
/// Parameters and results are properties of the clip. The analysis of the music is too large for that: the clip keeps
/// its id, and it stays in memory until the last clip with that id has gone. Copies of a clip share it.
struct ClipMusicRetargetParameters {
    using Ratio = boost::rational<std::int64_t>;
    using ClipProperties = boost::intrusive_ptr<PropertyList>;
    using DataPtr = boost::intrusive_ptr<vtc::components::MusicRetargetData>;
    using ResultsPtr = boost::shared_ptr<vtc::components::MusicRetargetResults>;

    bool startAtBeginning = true;
    bool endAtEnd = true;
    bool stretchExact = false;
    std::uint32_t minimumLoopBeats = 8;
    float timbreWeight = 1.0f;
    float chromaWeight = 1.0f;
    float maximumSlack = 5.0f;
    float editLength = 1.0f;
    bool splitIntoSegments = false;
    bool musicRetargetingEnabled = false;
    Ratio sourceClipRangeStart{0};  ///< seconds, as the next two
    Ratio sourceClipDuration{-1};   ///< 0: the analysis counts as invalid
    Ratio targetDuration{0};

    bool operator==(const ClipMusicRetargetParameters&) const = default;

    /// What the clip does not have keeps its default.
    static ClipMusicRetargetParameters GetClipMusicRetargetParameters(ClipProperties inClip);
    static void SetClipMusicRetargetParameters(const ClipMusicRetargetParameters& inParameters, ClipProperties inClip);

    static DataPtr GetClipMusicRetargetData(ClipProperties inClip);  ///< null when there is none
    static void SetClipMusicRetargetData(DataPtr inData, ClipProperties inClip);
    /// For clips: keeps the analysis that the properties name. Null when they name none.
    static std::shared_ptr<const void> HoldClipMusicRetargetData(const PropertyList& inClip);
    /// Also from the copies of the clip. False when none was in memory.
    static bool RemoveClipMusicRetargetData(ClipProperties inClip);
    // Without an analysis in memory both are false.
    static bool HasValidClipMusicRetargetData(ClipProperties inClip);
    static bool IsClipMusicRetargetDataInvalid(ClipProperties inClip);

    static ResultsPtr GetMusicRetargetResults(ClipProperties inClip);  ///< null when there are none
    static void SetMusicRetargetResults(ClipProperties inClip, ResultsPtr inResults);
    static bool HasMusicRetargetResults(ClipProperties inClip);
    static bool RemoveMusicRetargetResults(ClipProperties inClip);

    static bool IsReadyForRetargeting(ClipProperties inClip);
    static bool IsRetargetedOrReadyForRetargeting(ClipProperties inClip);
};

}  // namespace vtb
