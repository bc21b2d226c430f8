#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <memory>
#include <thread>

namespace vtb {
namespace {

struct Thing : vidavad::utility::RefCountedObject {};
using Slot = RenderSlot<Thing>;

TEST(RenderSlot, TheRenderSideHasTheNewestObjectInWhateverOrderTheExchangesCome) {
    Slot slot;
    slot.Install(new Thing);
    const auto first = std::make_unique<Slot::Exchange>(slot, nullptr, new Thing);
    auto second = std::make_unique<Slot::Exchange>(slot, nullptr, new Thing);
    EXPECT_TRUE(second->Run());
    second.reset();  // and with it what it has replaced
    EXPECT_EQ(slot.Get(), slot.GetLatest().get());
    EXPECT_FALSE(first->Run());
    EXPECT_EQ(slot.Get(), slot.GetLatest().get());
}

// An older exchange is under way when the control side replaces the object.
TEST(RenderSlotThreads, WhatIsInstalledStaysWhateverComesInAtThatMoment) {
    struct Place {
        Slot slot;
        Slot::Exchange older{slot, nullptr, new Thing};
        Slot::Pointer latest{new Thing};
    };
    for (int round = 0; round < 50; ++round) {
        std::deque<Place> places(5000);
        std::atomic<int> ready{0};
        const auto meet = [&] {  // to the instruction
            for (++ready; ready < 2;) {
            }
        };
        std::thread render([&] {
            meet();
            for (Place& place : places) place.older.Run();
        });
        meet();
        for (Place& place : places) place.slot.Install(place.latest);
        render.join();
        for (const Place& place : places) ASSERT_EQ(place.slot.Get(), place.latest.get());
    }
}

}  // namespace
}  // namespace vtb
