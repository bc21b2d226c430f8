#pragma once

#include "vtbackend/AudioSourceSequence/spectra/SpectralDataRequest.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

namespace vidavad::threads {
class AsyncThreadedSubExecutor;
}

namespace vtb::spectral {

/// The queue of spectral requests of all documents, and the one worker that serves it. Its rules keep the queue short
/// while somebody scrolls and zooms: what is covered is dropped, and a computation that the view has left is cancelled.
///
/// Any thread may call it. mLock guards everything below it. It is not held while a request is computed, nor while one
/// is let go: the last reference to a closed document may be in it.
class SpectralDataManager : public vidavad::utility::RefCountedObject {
public:
    static SpectralDataManager& GetInstance();

    /// Requests that were posted before the first time are served now.
    void Initialize();
    /// Drops the queue, and whatever is posted from here on, cancels the running request and waits for the worker.
    void Terminate();

    void PostRequest(const SpectralDataRequest::Ptr& inRequest, bool inFullResolution);
    void RemoveRequestFromQueue(const vidavad::utility::Guid& inID);
    /// Queued and running requests of a document; without one, of all.
    void CancelCurrentRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument);

private:
    using Queue = std::list<SpectralDataRequest::Ptr>;  // oldest first

    SpectralDataManager();
    ~SpectralDataManager() override;

    bool ReorderQueue(const SpectralDataRequest& inRequest, Queue& outRemoved);
    void OnDebugMonitorCallback(vidavad::UTF16StringStream& ioPage) const;
    void WriteWorkerState(vidavad::UTF16StringStream& ioPage) const;

    SpectralDataRequest::Ptr GetCurrentRequest() const;
    Queue GetPendingRequests() const;
    void EnqueueRequest(const SpectralDataRequest::Ptr& inRequest);
    void ReplaceRequests(const SpectralDataRequest::Ptr& inCurrent, const SpectralDataRequest::Ptr& inRequest);
    template <class Predicate>
    void RemoveRequestsIf(const Predicate& inPredicate);

    void ServeNextRequest();

    mutable std::mutex mLock;
    Queue mQueue;
    SpectralDataRequest::Ptr mCurrent;
    std::shared_ptr<vidavad::threads::AsyncThreadedSubExecutor> mExecutor;  // between Initialize and Terminate
    bool mRunning = true;                                                   // false from Terminate to Initialize
};

/// For views that are zoomed out: the document's own columns, coarse at first.
void PostFullResolutionRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                               double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                               FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache);
/// For views that are zoomed in: a column for each pixel.
SpectralDataRequest::Ptr PostDisplayRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                                            double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                                            FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache);
void RemoveSpectralRequest(const vidavad::utility::Guid& inID);
void CancelCurrentSpectralRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument);

}  // namespace vtb::spectral
