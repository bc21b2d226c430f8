#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {
class AudioSourceSequence;
}

/// Scans the pitch curves of documents in the background, one document at a time. Any thread may call these.
namespace vtb::pitch::PitchThreadQueue {

void Initialize();
/// Stops the running scan and waits for its end.
void Terminate();
/// Moves the document to the end of the line; a scan of it that runs is stopped, and comes again in turn.
void Queue(const boost::intrusive_ptr<AudioSourceSequence>& inDocument);
void Leave(const AudioSourceSequence* inDocument);  // the line; also from its destructor
/// Drops the documents in line and stops the running scan.
void CancelAll();
bool IsCancelled(const AudioSourceSequence& inDocument);  // for the scan that runs, which asks between blocks

}  // namespace vtb::pitch::PitchThreadQueue
