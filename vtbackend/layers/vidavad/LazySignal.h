/// A signal that costs next to nothing until somebody connects.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>

namespace vidavad::utility {

template <class Signature, class Combiner = boost::signals2::optional_last_value<void>>
class LazySignal;

/// Takes one word. The real signal is made with the first connection: a session has hundreds of thousands of signals
/// that nobody ever listens to. Any thread may connect and raise it, and a slot may destroy the signal's owner.
template <class... Arguments, class Combiner>
class LazySignal<void(Arguments...), Combiner> {
    using Signal = boost::signals2::signal<void(Arguments...), Combiner>;

public:
    using slot_type = typename Signal::slot_type;

    LazySignal() = default;
    ~LazySignal() {
        if (const Shared* shared = mShared.load(std::memory_order_acquire)) {
            shared->signal.disconnect_all_slots();
            shared->Release();
        }
    }
    LazySignal(const LazySignal&) = delete;
    LazySignal& operator=(const LazySignal&) = delete;

    boost::signals2::connection connect(const slot_type& inSlot) { return GetOrMake().signal.connect(inSlot); }
    bool empty() const {
        const Shared* shared = mShared.load(std::memory_order_acquire);
        return !shared || shared->signal.empty();
    }
    void operator()(Arguments... inArguments) const {
        if (const boost::intrusive_ptr<const Shared> shared = mShared.load(std::memory_order_acquire))
            shared->signal(inArguments...);
    }

private:
    struct Shared : RefCountedObject {
        mutable Signal signal;
    };

    const Shared& GetOrMake() {
        if (const Shared* shared = mShared.load(std::memory_order_acquire)) return *shared;
        boost::intrusive_ptr<const Shared> made(new Shared);
        const Shared* existing = nullptr;
        return mShared.compare_exchange_strong(existing, made.get(), std::memory_order_acq_rel) ? *made.detach()
                                                                                                : *existing;
    }

    std::atomic<const Shared*> mShared{nullptr};
};

}  // namespace vidavad::utility
