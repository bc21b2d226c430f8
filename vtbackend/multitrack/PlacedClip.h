#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class AudioClip;
class AudioClipTrack;

/// A clip and the track that it has come to, or has left.
struct PlacedClip {
    boost::intrusive_ptr<AudioClip> clip;
    boost::intrusive_ptr<AudioClipTrack> track;
};

}  // namespace vtb
