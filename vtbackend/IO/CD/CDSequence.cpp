/*
 * Keeps the tracks, texts and genre of an audio disc and hands them to a burner. Setters that
 * signal store the value first. The layout may hold null tracks or tracks without a source, which
 * duration and burning skip. Before burning, tracks found by GetTrackWithoutConformedAudio() can
 * be given audio through SetTrackConformedAudio(); CommitAudioTracks() then announces each track,
 * stores the number the burner gave it and sends its texts under that number.
 */
#include "vtbackend/IO/CD/CDSequence.h"

#include "vtbackend/IO/CD/WritableCDDevice.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int64_t kWarningLimit = 206'388'000;  // 78 minutes
constexpr std::int64_t kHardLimit = 211'150'800;     // 79.8 minutes
constexpr std::int64_t kFirstPause = 2 * cd::kSampleRate;
constexpr std::int64_t kShortestTrack = 4 * cd::kSampleRate;

bool IsDiscText(CDTextID inID) {
    return inID >= kCDText_MediaCatalogNumber && inID <= kCDText_Eighth && inID != kCDText_ISRC;
}

bool IsTrackText(CDTextID inID) {
    return inID >= kCDText_Title && inID <= kCDText_Eighth;
}

// The byte count given to the burner assumes four bytes a frame, two channels of 16 bits, so all
// three properties must match.
bool HasDiscFormat(const AudioSourceSequence& inDocument) {
    const auto format = inDocument.GetAudioFormat();
    return format.GetSampleRate() == cd::kSampleRate && format.GetChannelCount() == cd::kChannels &&
           format.GetSampleType() == zodedezezuriz::kAudioSampleType_Int16;
}

/// The source serves as it is when the burner can read it.
bool HasConformedAudio(CDTrack& ioTrack) {
    // This check also writes: a fitting source is stored as the conformed audio, where later calls
    // find it. The minimum of 176,400 samples guards only this shortcut; with audio from
    // SetTrackConformedAudio(), a track of 100,000 samples passes too.
    if (!ioTrack.conformedAudio && ioTrack.length >= kShortestTrack && HasDiscFormat(*ioTrack.source))
        ioTrack.conformedAudio = ioTrack.source;
    return ioTrack.conformedAudio && ioTrack.length > 0;
}

}  // namespace

boost::intrusive_ptr<CDSequence> CDSequence::CreateSnapshot() const {
    const boost::intrusive_ptr<CDSequence> snapshot = new CDSequence(mName);
    snapshot->mTexts = mTexts;
    snapshot->mGenreCode = mGenreCode;
    for (const TrackPtr& track : mTracks) {
        // Null entries are kept, so that track numbers are the same in the snapshot.
        const TrackPtr copy = track ? new CDTrack(*track) : nullptr;
        snapshot->mTracks.push_back(copy);
        if (!copy) continue;
        // The copied track still points at the live documents. Without these two lines, later
        // edits would reach whoever uses the snapshot.
        copy->source = AudioSourceSequence::CreateSnapshot(copy->source);
        copy->conformedAudio = AudioSourceSequence::CreateSnapshot(copy->conformedAudio);
    }
    return snapshot;
}

CDSequence::TrackPtr CDSequence::CreateCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength) {
    if (!inSource) return nullptr;
    const TrackPtr track = new CDTrack;
    track->source = inSource;
    track->start = inStart;
    track->length = inLength;
    return track;
}

CDSequence::TrackPtr CDSequence::AddCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength,
                                            int inIndex) {
    const TrackPtr track = CreateCDTrack(inSource, inStart, inLength);
    if (!track) return nullptr;
    // A negative index or one past the end appends: with three tracks, -1, 3 and 7 all give 3.
    const int index = inIndex < 0 || inIndex > GetCDTrackCount() ? GetCDTrackCount() : inIndex;
    mTracks.insert(mTracks.begin() + index, track);
    NotifyOfTracks();
    return track;
}

CDSequence::TrackPtr CDSequence::AppendCDTrack(const SourcePtr& inSource, std::int64_t inStart, std::int64_t inLength) {
    return AddCDTrack(inSource, inStart, inLength, -1);
}

void CDSequence::RemoveCDTrack(const TrackPtr& inTrack) {
    const auto found = std::find(mTracks.begin(), mTracks.end(), inTrack);
    if (found == mTracks.end()) return;
    mTracks.erase(found);
    NotifyOfTracks();
}

void CDSequence::RemoveAllCDTracks() {
    mTracks.clear();
    NotifyOfTracks();
}

// Takes null entries too, which is why the loops here test each track. The track objects stay
// shared with the caller.
void CDSequence::SetCDTrackVector(const TrackVector& inTracks) {
    mTracks = inTracks;
    NotifyOfTracks();
}

void CDSequence::NotifyOfTracks() {
    mChanged();
    mDurationChanged();
}

CDSequence::TrackPtr CDSequence::GetCDTrackFromTrackNumber(std::uint32_t inNumber) const {
    return inNumber >= 1 && inNumber <= mTracks.size() ? mTracks[inNumber - 1] : nullptr;
}

std::uint32_t CDSequence::GetTrackNumberFromCDTrack(const TrackPtr& inTrack) const {
    const auto found = std::find(mTracks.begin(), mTracks.end(), inTrack);
    // A null inTrack could match a null entry, so it is tested as well. 0 is free to mean absent,
    // since numbers begin at 1.
    return inTrack && found != mTracks.end() ? static_cast<std::uint32_t>(found - mTracks.begin() + 1) : 0;
}

void CDSequence::SetTrackRange(const TrackPtr& inTrack, std::int64_t inStart, std::int64_t inLength, bool inNotify) {
    // Setting the same range again raises no signal, so a listener may write back what it has read
    // without starting a loop.
    if (!inTrack || (inTrack->start == inStart && inTrack->length == inLength)) return;
    inTrack->start = inStart;
    inTrack->length = inLength;
    if (!inNotify) return;
    mTrackPropertiesChanged(inTrack);
    mDurationChanged();
}

void CDSequence::SetTrackPause(const TrackPtr& inTrack, std::int64_t inPause, bool inNotify) {
    if (!inTrack || inTrack->pause == inPause) return;
    inTrack->pause = inPause;
    if (!inNotify) return;
    mTrackPropertiesChanged(inTrack);
    mDurationChanged();
}

void CDSequence::SetTrackGenreCode(const TrackPtr& inTrack, std::uint16_t inCode, bool inNotify) {
    if (!inTrack || inTrack->genreCode == inCode) return;
    inTrack->genreCode = inCode;
    if (inNotify) mTrackPropertiesChanged(inTrack);
}

void CDSequence::SetTrackProperty(const TrackPtr& inTrack, CDTextID inID, const vidavad::UTF16String& inText,
                                  bool inNotify) {
    if (!inTrack || !IsTrackText(inID)) return;
    inTrack->texts[inID] = inText;
    if (inNotify) mTrackPropertiesChanged(inTrack);
}

bool CDSequence::SetTrackConformedAudio(const TrackPtr& inTrack, const SourcePtr& inAudio) {
    if (!inTrack || !inAudio || !HasDiscFormat(*inAudio)) return false;
    inTrack->conformedAudio = inAudio;
    return true;
}

// Afterwards a track whose source has the disc's format and enough length qualifies again by
// itself; others must be conformed anew.
void CDSequence::ClearConformedSources() {
    for (const TrackPtr& track : mTracks) {
        if (track) track->conformedAudio = nullptr;
    }
}

bool CDSequence::SetDiscProperty(CDTextID inID, const vidavad::UTF16String& inText) {
    if (!IsDiscText(inID)) return false;
    mTexts[inID] = inText;
    mDiscPropertiesChanged();
    return true;
}

vidavad::UTF16String CDSequence::GetDiscProperty(CDTextID inID) const {
    const auto text = mTexts.find(inID);
    return text == mTexts.end() ? vidavad::UTF16String() : text->second;
}

void CDSequence::SetDiscGenreCode(std::uint16_t inCode) {
    mGenreCode = inCode;
    mDiscPropertiesChanged();
}

std::int64_t CDSequence::GetDuration() const {
    std::int64_t duration = 0;
    for (const TrackPtr& track : mTracks) {
        if (!track || !track->source) continue;
        // Tracks of 10 and 20 seconds, the second with a pause of one, make 10 + 2 + 20 + 1 = 33
        // seconds, or 1,455,300 samples.
        duration += track->length + (track == mTracks.front() ? kFirstPause : track->pause);
    }
    return duration;
}

bool CDSequence::IsBeyond78Min() const {
    return GetDuration() > kWarningLimit;
}

bool CDSequence::ExceedsLimit() const {
    return GetDuration() > kHardLimit;
}

bool CDSequence::CommitDiscProperties(const DevicePtr& inDevice) {
    bool isAnyTaken = false;
    for (const auto& [id, text] : mTexts) {
        if (text.empty()) continue;
        // With |= the remaining texts are still offered after one has been taken. The catalog
        // number goes through a call of its own.
        isAnyTaken |= id == kCDText_MediaCatalogNumber ? inDevice->SetDiscMediaCatalogNumber(text)
                                                       : inDevice->SetDiscProperty(id, text);
    }
    if (mGenreCode) isAnyTaken |= inDevice->SetDiscGenreCode(mGenreCode);
    return isAnyTaken;
}

// deviceTrackNumber addresses the track at the burner, so the burner must have taken the track
// before.
bool CDSequence::CommitTrackProperties(const DevicePtr& inDevice, const TrackPtr& inTrack) {
    if (!inTrack) return false;
    bool isAnyTaken = false;
    for (const auto& [id, text] : inTrack->texts) {
        if (!text.empty()) isAnyTaken |= inDevice->SetTrackProperty(inTrack->deviceTrackNumber, id, text);
    }
    if (inTrack->genreCode) isAnyTaken |= inDevice->SetTrackGenreCode(inTrack->deviceTrackNumber, inTrack->genreCode);
    return isAnyTaken;
}

auto CDSequence::GetTrackWithoutConformedAudio() const -> TrackPtr {
    // Fitting sources are adopted as conformed audio on the way, so tracks can change although
    // this method is const.
    const auto found = std::ranges::find_if(
        mTracks, [](const TrackPtr& inTrack) { return inTrack && inTrack->source && !HasConformedAudio(*inTrack); });
    return found == mTracks.end() ? nullptr : *found;
}

bool CDSequence::CommitAudioTracks(const DevicePtr& inDevice) {
    if (!inDevice) return false;
    bool isAnyTaken = false;
    for (const TrackPtr& track : mTracks) {
        if (!track || !track->source || !HasConformedAudio(*track)) continue;
        const auto bytes = static_cast<std::uint64_t>(track->length * cd::kBytesPerFrame);
        // The division drops a started sector: 88,200 and 88,500 samples both give 150 sectors.
        const auto pause = static_cast<std::uint32_t>(track->pause / cd::kFramesPerSector);
        std::uint32_t number = 0;
        // A disc that lacks a track is worth nothing, and can't be written again.
        if (!inDevice->AppendTrackSourceInfo(track.get(), bytes, pause, number)) return false;
        // The number must be stored before the texts are sent under it. Their result is ignored,
        // so a burner that takes no texts still gets the audio.
        track->deviceTrackNumber = number;
        CommitTrackProperties(inDevice, track);
        isAnyTaken = true;
    }
    return isAnyTaken;
}

}  // namespace vtb
