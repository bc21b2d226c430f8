#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <utility>

namespace vtb {

/// One object that the control side can replace while the render side is using it.
///
/// The control side sees the newest object at once. The render side gets it either at once, while it does not use the
/// owner (Install), or by a message (CreateExchangeMessage, or an Exchange inside another message). The old object
/// lives until that message is released on the control thread, so the render side never frees it. A message that is
/// overtaken by an Install or by a newer one changes nothing: one that is made while another is being posted comes
/// before that.
///
/// One thread of the control side at a time makes exchanges.
template <class T>
class RenderSlot {
public:
    using Pointer = boost::intrusive_ptr<T>;
    using Owner = boost::intrusive_ptr<const vidavad::utility::RefCountedInterface>;
    using Retire = boost::function<void(T&)>;

    RenderSlot() = default;
    RenderSlot(const RenderSlot&) = delete;
    RenderSlot& operator=(const RenderSlot&) = delete;

    /// The object of the render side; valid for the current block.
    T* Get() const { return mRender.load(std::memory_order_acquire); }
    /// The object of the control side.
    const Pointer& GetLatest() const { return mLatest; }

    /// Replaces the object for both sides and returns the old one. Only while the render side does not use the owner.
    Pointer Install(Pointer inNew) {
        Show(inNew.get(), mLatestNumber += 2);
        mLatest.swap(inNew);
        return inNew;
    }

    /// One replacement on its way: made on the control side, where it counts at once, run on the render side, and
    /// released on the control side again. inOwner keeps the slot alive meanwhile; null where the caller sees to that.
    class Exchange {
    public:
        Exchange(RenderSlot& ioSlot, Owner inOwner, Pointer inNew)
            : mOwner(std::move(inOwner)),
              mSlot(ioSlot),
              mOld(ioSlot.mLatest),
              mNew(std::move(inNew)),
              mNumber(ioSlot.mLatestNumber += 2) {
            mSlot.mLatest = mNew;
        }
        // A queue that is cleared drops its messages; nobody renders then, but the slot must not keep the old object.
        ~Exchange() { Run(); }
        Exchange(const Exchange&) = delete;
        Exchange& operator=(const Exchange&) = delete;

        /// False when there is nothing to do, because it has run or was overtaken. The slot may then hold an object
        /// that the control side is just about to free.
        bool Run() { return mSlot.Show(mNew.get(), mNumber); }
        const Pointer& GetOld() const { return mOld; }

    private:
        Owner mOwner;
        RenderSlot& mSlot;
        Pointer mOld, mNew;
        const std::uint64_t mNumber;
    };

    /// A message that only makes one exchange. inRetire gets the old object when the render side has let go of it.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateExchangeMessage(Owner inOwner, Pointer inNew,
                                                                           Retire inRetire = {}) {
        return new ExchangeMessage(*this, std::move(inOwner), std::move(inNew), std::move(inRetire));
    }

private:
    class ExchangeMessage : public zedevirav::RealtimeMessage {
    public:
        ExchangeMessage(RenderSlot& ioSlot, Owner inOwner, Pointer inNew, Retire inRetire)
            : mExchange(ioSlot, std::move(inOwner), std::move(inNew)), mRetire(std::move(inRetire)) {}
        ~ExchangeMessage() override {
            mExchange.Run();
            if (mRetire && mExchange.GetOld()) mRetire(*mExchange.GetOld());
        }
        Result ExecuteOnRealtimeThread() override {
            mExchange.Run();
            return kFinished;
        }

    private:
        Exchange mExchange;
        Retire mRetire;
    };

    /// False when the render side has a later one. An odd number says that the object is just being exchanged. Whoever
    /// comes with a later one waits for these two steps: that is never the render side, for what the control side
    /// installs is later than all that is on its way.
    bool Show(T* inObject, std::uint64_t inNumber) {
        for (std::uint64_t number = mRenderNumber; number < inNumber;) {
            number -= number % 2;
            if (!mRenderNumber.compare_exchange_weak(number, inNumber - 1)) continue;
            mRender.store(inObject, std::memory_order_release);
            mRenderNumber = inNumber;
            return true;
        }
        return false;
    }

    std::atomic<T*> mRender{nullptr};
    Pointer mLatest;
    /// Of the object that the render side has, in the order of their making: 2, 4, 6 …
    std::atomic<std::uint64_t> mRenderNumber{0};
    std::uint64_t mLatestNumber = 0;
};

}  // namespace vtb
