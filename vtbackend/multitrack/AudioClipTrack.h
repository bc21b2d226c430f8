#pragma once

#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/multitrack/AudioTrack.h"
#include "vtbackend/multitrack/ClipContainer.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}
class AudioClip;
class AudioSourceSequenceClip;
class DocumentSnapshots;

/// The audio track that holds clips, and records into them.
///
/// It can be pre-rendered: while its state says so and it has a file, playback reads that file instead of the clips.
/// Whatever changes the sound marks the file as out of date; the owner renders anew, and clears the mark.
class AudioClipTrack : public AudioTrack, public ClipContainer {
public:
    using Ptr = boost::intrusive_ptr<AudioClipTrack>;
    using ClipTrackSignal = boost::signals2::signal<void(Ptr)>;
    using FilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;

    static Ptr Create(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName);
    ~AudioClipTrack() override;

    /// With copies of the clips, but without the pre-rendered file.
    AudioTrack::Ptr Clone() override;
    /// The same for a session that is rendered: the clips hold their documents as they are now. All clips of the track,
    /// or only these.
    Ptr CloneForRendering(DocumentSnapshots& ioSnapshots);
    Ptr CloneForRendering(const ClipVector& inClips, DocumentSnapshots& ioSnapshots);

    virtual void GetAudioSourceSequenceClips(
        std::vector<boost::intrusive_ptr<AudioSourceSequenceClip>>& outClips) const;
    virtual void GetAudioClips(std::vector<boost::intrusive_ptr<AudioClip>>& outClips) const;
    std::int64_t GetDurationWithoutMuteClips() const;
    void UpdateContentMuteState(bool inContentMuted) override;
    /// Gives clips of this track its format and muting again, after that of a merge has taken them too.
    void AdoptClips(const ClipVector& inClips) const;

    // Recording. An armed track records into its armed clip, which the application puts there before, over an empty
    // document; without one nothing is kept. Both signals are raised on the main thread, for unchanged values too.
    bool IsArmedForRecord() const { return mArmedForRecord; }
    void ArmForRecord(bool inArmed);
    InputMonitoringMode GetInputMonitoringMode() const { return mInputMonitoringMode; }
    void SetInputMonitoringMode(InputMonitoringMode inMode);
    void SetInputPortID(std::int32_t inID) override;  ///< without a port the track is not armed
    const zodedezezuriz::AudioFormat& GetRecordingFormat() const { return mRecordingFormat; }
    void SetRecordingFormat(const zodedezezuriz::AudioFormat& inFormat) { mRecordingFormat = inFormat; }
    ClipTrackSignal& GetRecordArmedStateChangedSignal() { return mRecordArmedStateChanged; }
    ClipTrackSignal& GetInputMonitoringModeChangedSignal() { return mInputMonitoringModeChanged; }

    // Pre-rendering
    boost::intrusive_ptr<PreRenderState> GetPreRenderState() const override;
    FilePtr GetPreRenderedFile() const;
    /// The file starts where the track's first clip starts. It is not kept while pre-rendering is off.
    void SetPreRenderedFile(const FilePtr& inFile);
    void ClosePreRenderedFile();
    /// Reads the pre-rendered audio, and silence where there is none. False when it could not be read, and is silent.
    /// On any thread.
    bool ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                       std::size_t inBufferCount) const;
    bool ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers) const {
        return ReadAudioData(inPosition, inCount, outBuffers, GetAudioFormat().GetChannelCount());
    }

    // Kept for playback
    std::int32_t GetPrefetchSourceID() const { return mPrefetchSourceID; }  ///< -1: none
    void SetPrefetchSourceID(std::int32_t inID) { mPrefetchSourceID = inID; }
    std::int64_t GetInitialDelay() const { return mInitialDelay; }  ///< of a frozen track: by so much it is read ahead
    void SetInitialDelay(std::int64_t inSamples) { mInitialDelay = inSamples; }

protected:
    AudioClipTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName);
    void OnClipAdded(ClipPtr inClip) override;
    void OnClipRemoved(ClipPtr inClip) override;

private:
    void OnRequestPreRenderModeChanged(bool inOn);
    void OnPreRenderDirtyChanged(bool inDirty);
    template <class ClipType>
    void GetClipsOfType(std::vector<boost::intrusive_ptr<ClipType>>& outClips) const;
    using CopyClip = boost::function<ClipPtr(Clip&)>;
    Ptr CloneWithClips(const ClipVector& inClips, const CopyClip& inCopyClip);
    static void CopyClips(const ClipVector& inClips, const CopyClip& inCopyClip, AudioClipTrack& ioClone);

    std::atomic<std::int32_t> mPrefetchSourceID{-1};
    std::atomic<std::int64_t> mInitialDelay{0};
    std::atomic<bool> mArmedForRecord{false};
    InputMonitoringMode mInputMonitoringMode = kInputMonitoringMode_Default;
    ClipTrackSignal mInputMonitoringModeChanged;
    ClipTrackSignal mRecordArmedStateChanged;
    zodedezezuriz::AudioFormat mRecordingFormat;
    const boost::intrusive_ptr<PreRenderState> mPreRenderState;
    boost::signals2::scoped_connection mRequestConnection;
    boost::signals2::scoped_connection mDirtyConnection;
    // Guarded by the container's lock.
    FilePtr mPreRenderedFile;
    std::map<ClipPtr, boost::signals2::scoped_connection> mClipDirtyConnections;
};

}  // namespace vtb
