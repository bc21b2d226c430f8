#pragma once

#include "vtbackend/layers/vidavad/Published.h"
#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"
#include "vtbackend/rendering/RecordingStream.h"

namespace vtb {

class AudioSourceSequenceClip;

/// Records into the document of one clip of a session. Made for one recording. Its times are those of the session; the
/// input source offset is where the document begins.
class AudioSourceSequenceClipPlaybackStream final : public AudioSourceSequencePlaybackStream, public RecordingStream {
public:
    using ClipPtr = boost::intrusive_ptr<AudioSourceSequenceClip>;

    AudioSourceSequenceClipPlaybackStream(ClipPtr inClip, StreamPtr inPrefetchStream, std::int64_t inSampleRate,
                                          std::int64_t inBlockSize, int inChannelCount);

    /// The speakers in whose order the input comes. Unless they are those of the clip, channels keep their number.
    void SetInputLayout(const zodedezezuriz::AudioChannelLayout& inLayout);
    /// The take goes on as the session does.
    void FollowSession(const zedevirav::PlayOrder& inOrder);
    void WriteAudioData(float** inChannels, std::int64_t inTime, std::int64_t inCount) override;
    void MarkDroppedSamplesDuringRecording() override;
    ClipPtr GetClip() const override;
    AudioContentWriter* GetContentWriter() override { return this; }
    void PunchOut() override;
    bool IsPunchedOut() const { return mIsPunchedOut; }

private:
    void OpenFile(PlayerAudioFileInterface& ioFile) override;
    bool JoinsPlayback() const override { return true; }
    zedevirav::PlayOrder MakePlayOrder() const override { return *mSessionOrder.Read(); }

    const ClipPtr mClip;
    vidavad::threads::Published<zedevirav::PlayOrder> mSessionOrder;
    std::vector<std::uint64_t> mInputOrder;  // the input channel for each of the clip's; empty: by number
    std::vector<float*> mOrderedInput;
};

}  // namespace vtb
