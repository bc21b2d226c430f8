#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/multitrack/AudioClip.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vtb {

class AudioSequence;
class AudioSourceSequence;
class DocumentSnapshots;

/// The clip that plays a waveform document: the kind that sessions are made of.
///
/// It knows up to three documents. The true one is the document itself. A proxy can stand in for it, and the active one
/// holds what is really played, such as the rendered result of a time stretch; others make both, and are told by the
/// dirty flags when they are due again. An offline clip has a silent placeholder of the right length for its true one.
///
/// mDocumentLock guards the three references. It is held only to copy or exchange them: never while audio is read,
/// signals are raised or a document ends.
class AudioSourceSequenceClip : public AudioClip {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceSequenceClip>;
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;
    using TrueSequenceChangedCallback = boost::function<void(Ptr)>;

    /// A document of another sample rate than the format puts the clip offline. One that gets it later is silent.
    static Ptr CreateClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                          const zodedezezuriz::AudioFormat& inFormat, const DocumentPtr& inDocument);
    static Ptr CreateClip(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                          const zodedezezuriz::AudioFormat& inFormat, const DocumentPtr& inDocument,
                          const ChannelList& inPartialSourceChannels);
    static Ptr CreateOffline(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                             const zodedezezuriz::AudioFormat& inFormat);
    static Ptr CreateOffline(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                             const zodedezezuriz::AudioFormat& inFormat, const ChannelList& inPartialSourceChannels);
    AudioSourceSequenceClip();  ///< empty, without a document
    ~AudioSourceSequenceClip() override;

    /// All but takes, id, stacked fades, crossfade partners and what belongs to playback and recording.
    Clip::Ptr CloneClip(bool inProxies) override { return Copy(inProxies, nullptr); }
    /// The same for a session that is rendered: the copy holds its documents as they are now, and follows none.
    Ptr CloneForRendering(DocumentSnapshots& ioSnapshots);
    void AwakeFromZombieState() override;
    std::int64_t GetContentDuration() const override;
    /// Going offline replaces the document by the placeholder. To come back, the clip needs a document that it can
    /// play: before this if it is to keep its partial channels. Until then it stays offline.
    void SetOffline(bool inOffline, bool inNotify) override;
    void SetStretchParameters(dsp::stretch::StretchParameters inParameters) override;
    /// What lies outside the clip leaves the buffers as they are.
    bool ReadAudioData(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                       std::size_t inBufferCount) override;
    using AudioClip::ReadAudioData;
    bool ReadContent(std::int64_t inPosition, std::int64_t inCount, float* const* outBuffers,
                     std::size_t inBufferCount) override;

    // Documents
    DocumentPtr GetTrueAudioSourceSequence() const;
    DocumentPtr GetProxyAudioSourceSequence() const;   ///< else the true one
    DocumentPtr GetActiveAudioSourceSequence() const;  ///< else the proxy, else the true one
    void SetTrueAudioSourceSequence(const DocumentPtr& inDocument);
    void SetProxyAudioSourceSequence(const DocumentPtr& inDocument);  ///< null stores the true one
    void SetActiveAudioSourceSequence(const DocumentPtr& inDocument);
    bool IsActiveAudioSourceSequenceDirty() const { return mActiveDirty; }
    void SetActiveAudioSourceSequenceDirty(bool inDirty) { mActiveDirty = inDirty; }
    bool IsProxyAudioSourceSequenceDirty() const { return mProxyDirty; }
    void SetProxyAudioSourceSequenceDirty(bool inDirty) { mProxyDirty = inDirty; }
    /// Copies of the clip have it too.
    void SetTrueSequenceChangedCallback(const TrueSequenceChangedCallback& inCallback) {
        mTrueSequenceChanged = inCallback;
    }

    // Kept for the owner
    std::int64_t GetConformingEstimatedDuration() const { return mConformingEstimatedDuration; }
    void SetConformingEstimatedDuration(std::int64_t inSamples) { mConformingEstimatedDuration = inSamples; }
    std::int64_t GetStretchedAudioSourceSequenceStartTime() const { return mStretchedStartTime; }
    void SetStretchedAudioSourceSequenceStartTime(std::int64_t inTime) { mStretchedStartTime = inTime; }
    std::int64_t GetStretchedAudioSourceSequenceEndTime() const { return mStretchedEndTime; }
    void SetStretchedAudioSourceSequenceEndTime(std::int64_t inTime) { mStretchedEndTime = inTime; }
    /// For good. On any thread.
    void MarkDroppedSamplesDuringRecording() { mDroppedSamplesDuringRecording = true; }
    bool DroppedSamplesDuringRecording() const { return mDroppedSamplesDuringRecording; }

    /// For the owner to connect to the document's signal of that name: an armed clip grows with its recording.
    void OnAudioSourceSequenceRecordingDataAdded(boost::intrusive_ptr<AudioSequence> inDocument,
                                                 std::int64_t inPosition, std::int64_t inCount);

protected:
    virtual void OnAudioSourceSequenceOfflineStatusChanged(boost::intrusive_ptr<AudioSequence> inDocument,
                                                           bool inOffline);

private:
    struct Documents {
        DocumentPtr trueOne, proxy, active;
        const DocumentPtr& GetProxy() const { return proxy ? proxy : trueOne; }
        const DocumentPtr& GetActive() const { return active ? active : GetProxy(); }
    };

    enum class Follow { kYes, kNo };
    static Ptr Create(std::int64_t inStart, std::int64_t inEnd, std::int64_t inContentInPoint,
                      const zodedezezuriz::AudioFormat& inFormat, const DocumentPtr& inDocument,
                      Follow inFollow = Follow::kYes);
    Documents GetDocuments() const;
    Documents ExchangeDocuments(Documents inDocuments);
    void ConnectToSequence(Follow inFollow);
    void DisconnectFromSequence();
    void UseAllChannelsOf(const AudioSourceSequence& inDocument);
    void UsePlaceholder();
    bool GrowTo(std::int64_t inDuration);
    bool ReadChannels(const AudioSourceSequence& inDocument, std::int64_t inPosition, std::int64_t inCount,
                      float* const* outBuffers, std::size_t inBufferCount) const;
    Ptr Copy(bool inProxies, DocumentSnapshots* ioSnapshots);  ///< null: the copy shares the live documents
    void CopyStretchFrom(const AudioSourceSequenceClip& inSource);

    void OnAudioSourceSequenceChanged(std::int64_t inPosition, std::int64_t inRemoved, std::int64_t inInserted);
    void OnAudioSourceSequenceFormatChanged(const zodedezezuriz::AudioFormat& inFormat);

    mutable vidavad::threads::RecursiveMutex mDocumentLock;
    Documents mDocuments;
    std::atomic<bool> mActiveDirty{false};
    std::atomic<bool> mProxyDirty{false};
    bool mIsDueOnline = false;  ///< it comes back with the next document that it can play
    boost::signals2::scoped_connection mAudioChangedConnection;
    boost::signals2::scoped_connection mFormatChangedConnection;
    boost::signals2::scoped_connection mOfflineStatusConnection;
    TrueSequenceChangedCallback mTrueSequenceChanged;
    std::int64_t mConformingEstimatedDuration = 0;
    std::int64_t mStretchedStartTime = 0;
    std::int64_t mStretchedEndTime = 0;
    std::atomic<bool> mDroppedSamplesDuringRecording{false};
};

}  // namespace vtb
