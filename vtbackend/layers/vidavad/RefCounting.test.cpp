#include "vtbackend/layers/vidavad/RefCounting.h"

#include <gtest/gtest.h>

using vidavad::utility::RefCountedObject;

namespace {
struct Counted : RefCountedObject {
    explicit Counted(bool& outGone) : mGone(outGone) {}
    ~Counted() override { mGone = true; }
    bool& mGone;
};
}  // namespace

TEST(RefCounting, ALookUpCannotReviveAnObjectWithoutReferences) {
    bool gone = false;
    auto* object = new Counted(gone);
    EXPECT_FALSE(object->TryAddRef());  // nobody holds it yet
    boost::intrusive_ptr<Counted> first(object);
    ASSERT_TRUE(object->TryAddRef());
    first.reset();
    EXPECT_FALSE(gone);
    object->Release();
    EXPECT_TRUE(gone);
}
