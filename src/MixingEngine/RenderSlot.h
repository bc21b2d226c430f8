#pragma once

#include "vidavad/RefCounting.h"
#include "zedevirav/RealtimeMessage.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <utility>

namespace vtb {

/// One object that the control side can replace while the render side is using it.
///
/// The control side sees the newest object at once. The render side gets it either at once, while it does not use the
/// owner (Install), or by a message (CreateExchangeMessage); the old object lives until that message is back on the
/// control thread, so the render side never frees it. A message that is overtaken by an Install does nothing.
template <class T>
class RenderSlot {
public:
    using Pointer = boost::intrusive_ptr<T>;
    using Message = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    /// The object of the render side; valid for the current block.
    T* Get() const { return mRender.load(std::memory_order_acquire); }
    /// The object of the control side.
    const Pointer& GetLatest() const { return mLatest; }

    /// Replaces the object for both sides. Only while the render side does not use the owner.
    void Install(Pointer inNew) {
        mRender.store(inNew.get(), std::memory_order_release);
        mLatest.swap(inNew);
    }

    /// Replaces the object for the control side and returns the message that takes it to the render side; it must be
    /// posted. inOwner keeps this slot alive while the message travels. inRetire gets the old object on the control
    /// thread, when the render side has let go of it.
    Message CreateExchangeMessage(boost::intrusive_ptr<const vidavad::utility::RefCountedInterface> inOwner,
                                  Pointer inNew, boost::function<void(T&)> inRetire = {}) {
        Message message(new ExchangeMessage(*this, std::move(inOwner), mLatest, inNew, std::move(inRetire)));
        mLatest.swap(inNew);
        return message;
    }

private:
    class ExchangeMessage : public zedevirav::RealtimeMessage {
    public:
        ExchangeMessage(RenderSlot& ioSlot, boost::intrusive_ptr<const vidavad::utility::RefCountedInterface> inOwner,
                        Pointer inOld, Pointer inNew, boost::function<void(T&)> inRetire)
            : mSlot(ioSlot),
              mOwner(std::move(inOwner)),
              mOld(std::move(inOld)),
              mNew(std::move(inNew)),
              mRetire(std::move(inRetire)) {}

        Result ExecuteOnRealtimeThread() override {
            T* expected = mOld.get();
            mSlot.mRender.compare_exchange_strong(expected, mNew.get(), std::memory_order_acq_rel);
            return kGoOn;
        }
        Result ExecuteOnControlThread() override {
            if (mOld && mRetire) mRetire(*mOld);
            return kFinished;
        }

    private:
        RenderSlot& mSlot;
        boost::intrusive_ptr<const vidavad::utility::RefCountedInterface> mOwner;
        Pointer mOld, mNew;
        boost::function<void(T&)> mRetire;
    };

    std::atomic<T*> mRender{nullptr};
    Pointer mLatest;
};

}  // namespace vtb
