#pragma once

#include "vtbackend/AsyncOperations/mixdown/SessionRenderOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/multitrack/AudioClipTrack.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// Renders the clips of one track into a new WAVE file, from which the track then plays: that is how a track is frozen.
/// The owner turns the track's pre-rendering on, and gives the file to MultitrackSequence::SetPreRenderedFile.
///
/// It renders a copy of the track in a document of its own. The file holds what the track sounds like before its
/// panner, and before its fader too when the effects come first, so that these stay in the user's hands.
class TrackMixdownOperation : public SessionRenderOperation {
public:
    using AudioClipTrackPtr = MultitrackSequenceRenderer::AudioClipTrackPtr;
    using FilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;

    /// With inTail it goes on behind the last clip until a second is silent, for 30 seconds at most. Where there is a
    /// file already, nothing is rendered.
    TrackMixdownOperation(const vidavad::UTF16String& inProgressDescription,
                          const vidavad::UTF16String& inGeneralDescription, const AudioClipTrackPtr& inTrack,
                          const vidavad::filesupport::File& inFile, bool inTail);

    /// From the start of the first clip to the end of the one that reaches furthest, in samples; the length is
    /// returned.
    static std::int64_t GetBoundsInfo(const AudioClipTrackPtr& inTrack, int inSampleRate, std::int64_t& outStart,
                                      std::int64_t& outEnd, std::int64_t& outTail, bool inTail);
    /// Bytes, without the tail.
    std::uint64_t GetExpectedResultSize() const;
    AudioClipTrackPtr GetAudioClipTrack() const;
    FilePtr GetRenderedFile() const;  ///< null when there is nothing to render, or no place for it
    /// For a result that is not wanted.
    void DeleteFileW();

protected:
    void Process() override;
    virtual void DoProcess();

private:
    const AudioClipTrackPtr mTrack;
    FilePtr mRenderedFile;
    bool mCouldNotOpenFile = false;
    const bool mTail;
    std::int64_t mStart = 0, mLength = 0;  ///< of its clips when the operation was made
};

}  // namespace vtb
