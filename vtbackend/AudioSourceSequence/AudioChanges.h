#pragma once

#include "vtbackend/layers/vidavad/CallEach.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace vtb {

class AudioSequence;

/// Tells each listener the changes of a document's audio in the order in which they were made, also when somebody
/// answers one by another, or a worker edits beside the main thread.
///
/// Changes are noted while the document is locked, and told behind that, on the main thread. Any thread may connect.
class AudioChanges {
public:
    /// From the position on, some samples were replaced by others.
    struct Change {
        std::int64_t position = 0;
        std::int64_t removed = 0;
        std::int64_t inserted = 0;
    };
    using DocumentPtr = boost::intrusive_ptr<AudioSequence>;
    using Signal = boost::signals2::signal<void(DocumentPtr, std::int64_t, std::int64_t, std::int64_t)>;

    boost::signals2::connection Connect(const Signal::slot_type& inSlot);
    void Note(const Change& inChange);
    void Tell(const DocumentPtr& inDocument);  ///< whatever somebody has not yet heard of

private:
    /// The next one for a listener, who has heard of those before his place. Null behind the last.
    std::optional<Change> TakeNext(std::uint64_t& ioPlace);

    boost::signals2::signal<void(const DocumentPtr&), vidavad::utility::CallEach> mSignal;
    std::mutex mMutex;  ///< guards what follows
    std::deque<Change> mChanges;
    std::uint64_t mFirst = 0;  ///< the place of the first of them
    std::uint64_t mTold = 0;   ///< what lies before it is told already, or just now
};

}  // namespace vtb
