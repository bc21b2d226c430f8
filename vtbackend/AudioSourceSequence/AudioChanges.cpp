/*
 * Queues changes and lets each listener draw them at its own pace. Note appends to the queue; Tell
 * raises a signal that carries only the document, and each slot then pulls its changes through
 * TakeNext. When the signal returns, Tell drops what was queued at its start.
 */
#include "vtbackend/AudioSourceSequence/AudioChanges.h"

#include "vtbackend/AudioSourceSequence/AudioSequence.h"

#include <algorithm>

namespace vtb {

boost::signals2::connection AudioChanges::Connect(const Signal::slot_type& inSlot) {
    const std::lock_guard lock(mMutex);
    const auto hear = [this, function = inSlot.slot_function(), place = mTold](
                          const boost::signals2::connection& inListener, const DocumentPtr& inDocument) mutable {
        // The mutex is held only inside TakeNext, so the function may itself note, tell or
        // connect. A change it notes is picked up by this same loop.
        while (const std::optional<Change> change = inListener.connected() ? TakeNext(place) : std::nullopt)
            function(inDocument, change->position, change->removed, change->inserted);
    };
    return mSignal.connect_extended(decltype(mSignal)::extended_slot_type(hear).track(inSlot));
}

void AudioChanges::Note(const Change& inChange) {
    const std::lock_guard lock(mMutex);
    mChanges.push_back(inChange);
}

void AudioChanges::Tell(const DocumentPtr& inDocument) {
    std::uint64_t end = 0;
    {
        const std::lock_guard lock(mMutex);
        end = mTold = mFirst + mChanges.size();
    }
    mSignal(inDocument);
    const std::lock_guard lock(mMutex);
    // A nested Tell may have dropped these already: with end 7 here and mFirst at 8 after the
    // inner call, nothing more is popped.
    for (; mFirst < end; ++mFirst) mChanges.pop_front();
}

std::optional<AudioChanges::Change> AudioChanges::TakeNext(std::uint64_t& ioPlace) {
    const std::lock_guard lock(mMutex);
    ioPlace = std::max(ioPlace, mFirst);  // one that was blocked has missed some
    const std::uint64_t index = ioPlace - mFirst;
    if (index >= mChanges.size()) return std::nullopt;
    ++ioPlace;
    return mChanges[index];
}

}  // namespace vtb
