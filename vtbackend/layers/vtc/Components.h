/// Offline effects of the product, and music retargeting.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtc {

namespace components {

/// Finds clicks and pops in recordings, and mends them when it processes one.
class ClickPopEliminator : public AudioOfflineComponent {
public:
    struct FoundClick {
        std::uint32_t channel = 0;
        std::int64_t position = 0, length = 0;  // frames of the input
        float level = 0;                        // its highest sample; 1.0 full scale
    };

    // Synchronous, read through the offline input.
    virtual void SetScanRange(std::int64_t inStart, std::int64_t inLength) = 0;
    virtual void ScanAllLevels() = 0;
    virtual void ScanThresholdLevels() = 0;  // only clicks that are as loud as the threshold, as processing does
    virtual void SetThresholdLevel(float inLevel) = 0;
    /// Those of the last scan or run, once it has ended.
    virtual const std::vector<FoundClick>& GetClicks() const = 0;
};
boost::intrusive_ptr<ClickPopEliminator> CreateClickPopEliminator();

class FrequencyBandSplitter : public AudioOfflineComponent {
public:
    virtual void GetBandNames(std::vector<vidavad::UTF16String>& outNames) = 0;
    virtual void SetBandOutputs(const std::vector<boost::intrusive_ptr<OfflineOInterface>>&) = 0;
    virtual bool IsBandFinished(std::size_t inBand) = 0;
};
/// One band more than there are edges, which are in hertz. The bands add up to the input.
boost::intrusive_ptr<FrequencyBandSplitter> CreateFrequencyBandSplitter(const std::vector<double>& inEdges);

class MusicRetargetData : public vidavad::utility::RefCountedObject {
public:
    virtual bool IsValid() const = 0;
};
class MusicRetargetResults {  // held by boost::shared_ptr
public:
    static void WriteToPropertyList(const boost::shared_ptr<MusicRetargetResults>&,
                                    vidavad::proplist::PropList& outList);
    static bool ReadFromPropertyList(const vidavad::proplist::PropList&,
                                     const boost::shared_ptr<MusicRetargetResults>& outResults);
    struct Segment {
        std::int64_t start = 0, end = 0;
        bool operator==(const Segment&) const = default;
    };  // source ranges in playing order
    std::vector<Segment> segments;
    bool operator==(const MusicRetargetResults&) const = default;
};
inline const vidavad::utility::ImmutableString kMusicRetargetResultsProperty =
    vidavad::utility::ImmutableString::CreateStatic("ClipRemixResults");
inline constexpr const char *kMusicRetargetAnalysisDataGuid = "AnalysisDataGuid",
                            *kMusicRetargetSegmentData = "SegmentData";

inline constexpr const char16_t *kNoiseComponentID = u"Builtin.Noise", *kSpeechComponentID = u"Builtin.Speech",
                                *kTonesComponentID = u"Builtin.Tones";

}  // namespace components
}  // namespace vtc
