#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class AudioContentWriter;
class AudioSourceSequenceClip;

/// Records the input of a track into a clip. A player makes it for one recording, and the renderer of the session
/// brings it the input.
class RecordingStream : public virtual vidavad::utility::RefCountedInterface {
public:
    virtual boost::intrusive_ptr<AudioSourceSequenceClip> GetClip() const = 0;
    virtual AudioContentWriter* GetContentWriter() = 0;
    virtual void PunchOut() = 0;  ///< ends the recording while the session plays on
};

}  // namespace vtb
