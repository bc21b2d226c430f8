/// A signal that is made when somebody first asks for it, for objects that exist by the ten thousand.
#pragma once

#include <boost/signals2/signal.hpp>

#include <atomic>
#include <memory>

namespace vtb {

template <class Signature>
class LazySignal;

/// Without listeners it costs a pointer. Any thread may ask for the signal and raise it.
template <class... Args>
class LazySignal<void(Args...)> {
public:
    using Signal = boost::signals2::signal<void(Args...)>;

    LazySignal() = default;
    LazySignal(const LazySignal&) = delete;
    LazySignal& operator=(const LazySignal&) = delete;
    ~LazySignal() { delete mSignal.load(std::memory_order_relaxed); }

    Signal& Get() {
        Signal* current = mSignal.load(std::memory_order_acquire);
        if (current) return *current;
        auto made = std::make_unique<Signal>();
        return mSignal.compare_exchange_strong(current, made.get(), std::memory_order_acq_rel) ? *made.release()
                                                                                               : *current;
    }
    /// False as long as nobody can be listening.
    bool Exists() const { return mSignal.load(std::memory_order_acquire) != nullptr; }

    void operator()(Args... inArgs) const {
        if (const Signal* const signal = mSignal.load(std::memory_order_acquire)) (*signal)(inArgs...);
    }

private:
    std::atomic<Signal*> mSignal{nullptr};
};

}  // namespace vtb
