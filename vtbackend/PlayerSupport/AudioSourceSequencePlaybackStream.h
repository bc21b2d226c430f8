#pragma once

#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/MixingEngine/tracks/AudioContentWriter.h"
#include "vtbackend/PlayerSupport/AudioSequencePlaybackStream.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/shared_array.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace vtb {

class AudioComponent;
class AudioComponentGroup;
class AudioFilterComponentRack;
class AudioSourceSequence;
class AudioSourceSequenceRenderer;
class PlayerAudioFileInterface;
class Take;

/// Plays a waveform document and records into it.
///
/// A take lies where it was played: its first sample where that was heard, less the input source offset, and the others
/// behind it, whatever jumps there are. In a loop each sample lies where it was heard, over the pass before; only in a
/// document without audio the passes follow each other. In its file the take begins at 0.
///
/// The source is split by topic: .cpp plays, .Recording.cpp records.
class AudioSourceSequencePlaybackStream : public AudioSequencePlaybackStream, public AudioContentWriter {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;
    /// Start and length of what was recorded, and what stood in the document before, for undo.
    using RecordingReadySignal = boost::signals2::signal<void(std::int64_t, std::int64_t, const AudioSelection&)>;

    AudioSourceSequencePlaybackStream(DocumentPtr inDocument, StreamPtr inPrefetchStream, std::int64_t inSampleRate,
                                      std::int64_t inBlockSize, int inChannelCount);
    ~AudioSourceSequencePlaybackStream() override;

    const DocumentPtr& GetAudioSourceSequence() const { return mDocument; }

    // Playing
    void Start() override;
    void Unpause() override;
    void Stop(bool inNotify) override;
    void StopScrubbing() override;
    void SetInputMonitoring(bool inMonitoring) override;
    void SetSelection(std::int64_t inStart, std::int64_t inEnd) override;
    std::int64_t GetDuration() const override;

    // Recording
    /// The next recording goes into a new WAVE file. One that is under way stays in its own.
    void SetAudioInputSource(const vidavad::UTF16String& inPath, zodedezezuriz::AudioSampleType inSampleType);
    void SetAudioInputSourceOffset(std::int64_t inOffset) { mInputSourceOffset = inOffset; }
    /// One entry for each channel of the stream; any other number records all.
    void SetEnabledChannelsForRecording(const std::vector<bool>& inEnabled) { mEnabledChannels = inEnabled; }
    std::int32_t GetMasterInputPortID() const;
    void SetMasterInputPortID(std::int32_t inPortID);
    boost::signals2::connection ConnectRecordingSourceBlockSelectionReady(
        const RecordingReadySignal::slot_type& inSlot);
    std::int64_t GetRecordingEndTime() const { return mRecordingEnd; }  // none while it records
    void PrepareForStopRecord();
    void RecordPending() override;
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateRecordMessage() override;
    void StopRecord() override;
    void WriteAudioData(float** inChannels, std::int64_t inTime, std::int64_t inCount) override;
    /// On the render side, when samples were lost because nobody took the earlier ones.
    virtual void MarkDroppedSamplesDuringRecording() {}

protected:
    bool GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;
    void OnRecordingBegun(std::int64_t inPosition) override;
    void OnRecorded(std::int64_t inPosition, std::int64_t inCount) override;
    // Of a recording that begins
    virtual bool JoinsPlayback() const { return IsUnderWay(); }
    virtual void OpenFile(PlayerAudioFileInterface& ioFile);

    std::atomic<bool> mIsPunchedOut{false};  // input is counted, but no longer recorded

private:
    using GroupPtr = boost::intrusive_ptr<AudioComponentGroup>;
    using ComponentPtr = boost::intrusive_ptr<AudioComponent>;
    static constexpr std::int64_t kNone = kInvalidPunchTime;

    void Build();
    bool IsBuiltForDocument() const;  // as that is now
    void FollowMedia() override;
    void FollowRate(std::int64_t inOld, std::int64_t inNew);
    void ConnectDocument();
    void OnAudioChanged(std::int64_t inReplaced, std::int64_t inAdded);
    void OnSpecEditRangeChanged();
    void OnAudioComponentsChanged(const GroupPtr& inGroup, std::int64_t inAddedDelay);
    void OnSingleAudioComponentChanged(const ComponentPtr& inNew, const ComponentPtr& inOld);
    void UpdateInputChannelMap();

    void CreateInputSource();
    bool IsPlayedToMusic() const;  // else nothing that comes in is left out
    bool PutPlayedInput(float** inChannels, std::int64_t inStart, std::int64_t inPosition, std::int64_t inCount);
    vidavad::value_range<std::int64_t> GetLoopOfTake() const;  // empty unless each pass goes over the one before
    std::int64_t GetReserveEnd(std::int64_t inEnd) const;
    void OnAudioInputSourceReady(const boost::intrusive_ptr<zedevirav::AudioFileInterface>& inFile);

    const DocumentPtr mDocument;
    boost::intrusive_ptr<AudioSourceSequenceRenderer> mRenderer;
    boost::intrusive_ptr<AudioFilterComponentRack> mRack;  // the document's when the renderer was made
    boost::signals2::scoped_connection mAudioChanged, mFormatChanged, mSpecEditRangeChanged, mComponentsChanged,
        mComponentChanged;
    std::optional<vidavad::UTF16String> mInputPath;  // of the WAVE file for the next recording
    zodedezezuriz::AudioSampleType mInputSampleType = zodedezezuriz::kAudioSampleType_Float32;

    // The control thread's
    std::shared_ptr<Take> mTake;  // the one that is being recorded
    std::atomic<std::int64_t> mRecordingEnd{0};
    boost::shared_array<int> mInputChannelMap;  // by document channel, -1 for those that are not recorded
    std::vector<bool> mEnabledChannels;
    RecordingReadySignal mRecordingReady;

    // The render side's
    std::atomic<std::int64_t> mInputSourceOffset{0};
    std::atomic<bool> mJoinsPlayback{false}, mJoinsPasses{false};
    std::atomic<std::int64_t> mHeardSince{kNone};     // the device's time, since when it could be played to
    std::atomic<std::int64_t> mWritePosition{kNone};  // of the next sample, when there was a first one
    std::int64_t mNextTime = kNone;                   // the device's, when what it was played to was heard
    std::vector<float*> mShiftedChannels;
};

}  // namespace vtb
