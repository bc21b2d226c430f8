#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>

namespace vtb {

/// The texts of a disc and of its tracks. The disc has no kCDText_ISRC, a track no kCDText_MediaCatalogNumber.
enum CDTextID : std::int32_t {
    kCDText_MediaCatalogNumber = 0,  // 13 digits
    kCDText_Title = 1,
    kCDText_Second = 2,
    kCDText_Third = 3,
    kCDText_Fourth = 4,
    kCDText_Fifth = 5,
    kCDText_Sixth = 6,
    kCDText_ISRC = 7,  // 12 characters
    kCDText_Eighth = 8
};

/// What discs hold: 16-bit stereo at 44100 Hz, 75 sectors a second. They count from their start, two seconds before the
/// first track.
namespace cd {
inline constexpr int kSampleRate = 44100;
inline constexpr int kChannels = 2;
inline constexpr std::int64_t kSectorsPerSecond = 75;
inline constexpr std::uint32_t kLeadInSeconds = 2, kLeadInSectors = kLeadInSeconds * kSectorsPerSecond;
inline constexpr std::int64_t kFramesPerSector = 588;
inline constexpr std::int64_t kBytesPerFrame = 4;
inline constexpr std::int64_t kBytesPerSector = kFramesPerSector * kBytesPerFrame;
}  // namespace cd

/// A track of a disc's layout: a range of a document. Positions and lengths are samples at the disc's rate. Whoever
/// wants others to hear of a change makes it through the layout.
class CDTrack : public vidavad::utility::RefCountedObject {
public:
    boost::intrusive_ptr<AudioSourceSequence> source;          // without one the track counts for nothing
    boost::intrusive_ptr<AudioSourceSequence> conformedAudio;  // in the disc's format; what the burner reads
    std::int64_t start = 0;
    std::int64_t length = 0;
    std::map<CDTextID, vidavad::UTF16String> texts;
    std::uint16_t genreCode = 0;          // 0: none
    std::int64_t pause = 0;               // silence before the track
    std::uint32_t deviceTrackNumber = 0;  // the burner's, once it has taken the track
};

}  // namespace vtb
