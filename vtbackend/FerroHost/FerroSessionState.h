/// One file that a format plug-in has open, as the host sees it.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/thread/mutex.hpp>

#include <atomic>
#include <mutex>
#include <set>

namespace vtb {

class FerroMetadataResource;

/// Shared by the file's reader or writer and its metadata resources.
///
/// Commands on the session are sent while its mutex is held, so the plug-in sees one at a time; the session data is
/// the plug-in's own and ends with the command that closes the file.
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

    // A file whose reader has gone on to another one stays open as long as metadata resources read from it. Whoever of
    // the two comes last closes it.
    void AddResource(FerroMetadataResource& inResource);
    bool RemoveResource(FerroMetadataResource& inResource);  // true: to be closed
    bool Replace();                                          // true: to be closed
    /// Has the resources take what they read here into memory, before the file is closed.
    void KeepResources() const;

private:
    std::atomic<void*> mSessionData;
    std::atomic<bool> mIsClosed{false};
    mutable std::mutex mResourceMutex;  // guards the next two; never held during a plug-in call
    std::set<FerroMetadataResource*> mResources;
    bool mIsReplaced = false;
    boost::mutex mMutex;
};

}  // namespace vtb
