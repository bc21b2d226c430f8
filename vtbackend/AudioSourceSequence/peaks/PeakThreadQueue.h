#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {
class AudioSourceSequence;
}

/// Scans the overviews of documents in the background, one document at a time. Any thread may call these.
namespace vtb::pk::PeakThreadQueue {

void Initialize();
void Terminate();
/// Moves the document to the end of the line. A notified scan tells the main thread when it starts and ends.
void Queue(boost::intrusive_ptr<AudioSourceSequence> inDocument, bool inNotify);
bool IsPending(const AudioSourceSequence* inDocument);  // in line, and not running yet
void Leave(const AudioSourceSequence* inDocument);      // the line; also from its destructor
void SetHighPriority(const boost::intrusive_ptr<AudioSourceSequence>& inDocument);
/// Drops the notified scans that have not begun and stops the one that runs.
void CancelAllRescan();
bool IsCancelled(const AudioSourceSequence& inDocument);  // for the scan that runs, which asks between blocks

}  // namespace vtb::pk::PeakThreadQueue
