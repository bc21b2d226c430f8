#pragma once

#include "vtbackend/IO/CD/CDTrack.h"

#include <boost/signals2.hpp>

#include <vector>

namespace vtb {

class WritableCDDevice;

/// The layout of an audio disc: its tracks in order, with their pauses and texts, and the disc's own texts.
///
/// It belongs to the main thread; who burns a disc has a snapshot of it. Signals are raised on the calling thread.
class CDSequence : public vidavad::utility::RefCountedObject {
public:
    using TrackPtr = boost::intrusive_ptr<CDTrack>;
    using TrackVector = std::vector<TrackPtr>;
    using SourcePtr = boost::intrusive_ptr<AudioSourceSequence>;
    using DevicePtr = boost::intrusive_ptr<WritableCDDevice>;
    using Signal = boost::signals2::signal<void()>;
    using TrackSignal = boost::signals2::signal<void(TrackPtr)>;

    explicit CDSequence(const vidavad::UTF16String& inName) : mName(inName) {}

    /// Tracks and texts as they are now, over their documents as they are now.
    boost::intrusive_ptr<CDSequence> CreateSnapshot() const;

    const vidavad::UTF16String& GetName() const { return mName; }

    // Tracks. Numbers count from 1, indices from 0. Without a source there is no track.
    static TrackPtr CreateCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength);
    TrackPtr AddCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength, int inIndex);
    TrackPtr AppendCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength);
    void RemoveCDTrack(const TrackPtr& inTrack);
    void RemoveAllCDTracks();
    void SetCDTrackVector(const TrackVector& inTracks);
    void GetCDTrackVector(TrackVector& outTracks) const { outTracks = mTracks; }
    TrackVector::const_iterator CDTrackBegin() const { return mTracks.begin(); }
    TrackVector::const_iterator CDTrackEnd() const { return mTracks.end(); }
    int GetCDTrackCount() const { return static_cast<int>(mTracks.size()); }
    bool HasTracks() const { return !mTracks.empty(); }
    TrackPtr GetCDTrackFromTrackNumber(std::uint32_t inNumber) const;
    std::uint32_t GetTrackNumberFromCDTrack(const TrackPtr& inTrack) const;  // 0: not in the layout

    // Settings of a track, in the layout or not. With inNotify, listeners hear of a change.
    void SetTrackRange(const TrackPtr& inTrack, std::int64_t inStart, std::int64_t inLength, bool inNotify);
    void SetTrackPause(const TrackPtr& inTrack, std::int64_t inPause, bool inNotify);
    void SetTrackGenreCode(const TrackPtr& inTrack, std::uint16_t inCode, bool inNotify);
    void SetTrackProperty(const TrackPtr& inTrack, CDTextID inID, const vidavad::UTF16String& inText, bool inNotify);
    /// False, and no change, unless the document has the disc's format.
    bool SetTrackConformedAudio(const TrackPtr& inTrack, const SourcePtr& inAudio);
    void ClearConformedSources();

    // Settings of the disc. Texts that it doesn't have are refused, and empty.
    bool SetDiscProperty(CDTextID inID, const vidavad::UTF16String& inText);
    vidavad::UTF16String GetDiscProperty(CDTextID inID) const;
    void SetDiscGenreCode(std::uint16_t inCode);
    std::uint16_t GetDiscGenreCode() const { return mGenreCode; }

    /// With the pauses; the first track's is two seconds, whatever it says.
    std::int64_t GetDuration() const;
    bool IsBeyond78Min() const;  // not every disc is that long
    bool ExceedsLimit() const;   // no disc is

    // Hand all to a burner. True when it took at least one of the texts.
    bool CommitDiscProperties(const DevicePtr& inDevice);
    bool CommitTrackProperties(const DevicePtr& inDevice, const TrackPtr& inTrack);
    /// The first track that is too short for a disc, or has another format and was not conformed; null for none.
    TrackPtr GetTrackWithoutConformedAudio() const;
    /// These are left out. False when no other is left, and when the burner refused one.
    bool CommitAudioTracks(const DevicePtr& inDevice);

    boost::signals2::connection ConnectCDSequenceChanged(const Signal::slot_type& inSlot) {
        return mChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectCDSequenceDiscPropertiesChanged(const Signal::slot_type& inSlot) {
        return mDiscPropertiesChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectCDSequenceTrackPropertiesChanged(const TrackSignal::slot_type& inSlot) {
        return mTrackPropertiesChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectDurationChanged(const Signal::slot_type& inSlot) {
        return mDurationChanged.connect(inSlot);
    }

private:
    void NotifyOfTracks();

    const vidavad::UTF16String mName;
    TrackVector mTracks;
    std::map<CDTextID, vidavad::UTF16String> mTexts;
    std::uint16_t mGenreCode = 0;
    Signal mDiscPropertiesChanged;
    TrackSignal mTrackPropertiesChanged;
    Signal mDurationChanged;
    Signal mChanged;
};

}  // namespace vtb
