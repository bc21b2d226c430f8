#include "vtbackend/layers/vidavad/Step.h"

#include <gtest/gtest.h>

#include <mutex>
#include <stdexcept>
#include <string>

namespace vidavad::threads {
namespace {

TEST(StepTest, WhatIsToldComesInOrderBehindTheOutermostStepWithoutItsLocks) {
    std::string told;
    std::mutex mutex;
    const auto tell = [&](char inWhat) {
        Step::Behind([&, inWhat] {
            EXPECT_FALSE(Step::IsUnderWay());
            if (const std::unique_lock lock(mutex, std::try_to_lock); lock.owns_lock()) told += inWhat;
            if (inWhat == 'b') throw std::runtime_error("a listener of the host");
        });
    };
    try {
        const Step step;
        const std::lock_guard lock(mutex);
        tell('a');
        {
            const Step inner;
            tell('b');
        }
        tell('c');
        EXPECT_EQ(told, "");
        throw std::runtime_error("a step that fails");
    } catch (const std::runtime_error&) {
        told += '!';
    }
    EXPECT_EQ(told, "abc!");
    tell('d');
    EXPECT_EQ(told, "abc!d");
}

TEST(StepTest, WhoIsToldTakesStepsOfHisOwn) {
    std::string told;
    {
        const Step step;
        Step::Behind([&] {
            const Step own;
            Step::Behind([&] { told += "own "; });
            told += "first ";
        });
        Step::Behind([&] { told += "second"; });
    }
    EXPECT_EQ(told, "first own second");
}

}  // namespace
}  // namespace vidavad::threads
