#include "vtbackend/MixingEngine/components/RenderSlot.h"

#include <gtest/gtest.h>

#include <memory>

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

}  // namespace
}  // namespace vtb
