/// One file that a format plug-in has open, as the host sees it.
#pragma once

#include "vtbackend/AudioFileSubSystem/FileMark.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/thread/mutex.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>

namespace vtb {

class FerroMetadataResource;

/// How a file was opened, and what it held then: enough to open it again.
struct FerroOpening {
    vidavad::UTF16String path;
    boost::intrusive_ptr<FerroAudioFileSettings> settings;  // to open it with; nobody else's
    vidavad::filesupport::File::Identity identity;          // another file may have taken the name since
    afs::FileMark mark;                                     // for when its drive was away, and may have another number
    zodedezezuriz::AudioFormat format = {};
    std::int64_t sampleCount = 0;

    bool HasItsName() const { return vidavad::filesupport::File(path).GetIdentity() == identity; }
};

/// Shared by the file's reader or writer and its metadata resources.
///
/// Commands on the session are sent while its mutex is held, so the plug-in sees one at a time; the session data is
/// the plug-in's own and ends with the command that closes the file. It is other data once the file was opened again,
/// because its drive had been away: nobody who has the session notices.
class FerroSessionState : public vidavad::utility::RefCountedObject {
public:
    explicit FerroSessionState(void* inSessionData) : mSessionData(inSessionData) {}

    void* GetSessionData() const { return mSessionData; }
    void SetSessionData(void* inSessionData) { mSessionData = inSessionData; }
    bool IsValid() const { return mSessionData != nullptr; }
    void Invalidate() {
        mIsClosed = true;
        mSessionData = nullptr;
    }
    /// Not the same as invalid: a plug-in need not set session data.
    bool IsClosed() const { return mIsClosed; }
    boost::mutex& GetMutex() { return mMutex; }

    /// Set once the file is open and described, before others have the session. Empty when it is written.
    FerroOpening& GetOpening() { return mOpening; }
    /// Nobody reads metadata any more: the file is the same also when they have changed, if it has the same audio.
    void AllowOtherMetadata() { mMayHaveOtherMetadata = true; }
    /// Whether the file that has the name now can take the place of the one that was opened. Not while it was tried in
    /// vain a moment ago: one that is damaged isn't opened for each read.
    bool IsThereAgain() const;
    void SetNextTry(vidavad::threads::Clock::Nanoseconds inTime) { mNextTry = inTime; }
    /// With the mutex held: from here on it is the file that inOther has open.
    void GoOnWith(FerroSessionState& ioOther);
    /// Since it was away, the file was written into: where metadata stood may be others. What was kept is not read
    /// here.
    bool HasOtherMetadata() const { return mHasOtherMetadata; }

    // A file whose reader has gone on to another one stays open as long as metadata resources read from it. Whoever of
    // the two comes last closes it.
    void AddResource(FerroMetadataResource& inResource);
    bool RemoveResource(FerroMetadataResource& inResource);  // true: to be closed
    bool Replace();                                          // true: to be closed
    /// Has the resources take what they read here into memory, before the file is closed, or gets other ones.
    void KeepResources();

private:
    std::atomic<void*> mSessionData;
    std::atomic<bool> mIsClosed{false};
    FerroOpening mOpening;
    vidavad::threads::Clock::Nanoseconds mNextTry = 0;  // guarded by mMutex, as the next one is
    bool mHasOtherMetadata = false;
    std::atomic<bool> mMayHaveOtherMetadata{false};
    mutable std::mutex mResourceMutex;  // guards the next two; never held during a plug-in call
    std::set<FerroMetadataResource*> mResources;
    bool mIsReplaced = false;
    boost::mutex mMutex;
};

}  // namespace vtb
