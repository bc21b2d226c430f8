/*
 * Checks the timecode conversions in both directions through the public functions. The first test
 * walks through a day of frames beside Counter, which finds drop-frame numbers by counting instead
 * of by formula, and compares texts, positions and times at another sample rate. The second reads
 * typed texts, among them dropped numbers and malformed ones.
 */
#include "vtbackend/layers/vtcore/Utility.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>
#include <string>

namespace vtcore::utility {
namespace {

std::string Write(std::int64_t inPosition, std::int32_t inSampleRate, TimecodeFormat inFormat, std::int32_t inRate) {
    vidavad::UTF16String text;
    EXPECT_TRUE(ConvertSamplesToTimecode(text, inPosition, inSampleRate, inFormat, inRate, nullptr, false));
    return vidavad::utility::UTF16to8(text);
}

/// -1 for what is no time.
std::int64_t Read(const std::string& inText, std::int32_t inSampleRate, TimecodeFormat inFormat, std::int32_t inRate) {
    std::int64_t position = -1;
    // The result is ignored on purpose of the -1, which stays in place when the conversion fails.
    ConvertTimecodeToSamples(position, vidavad::utility::UTF8to16(inText), inFormat, inSampleRate, inRate, nullptr,
                             false);
    return position;
}

/// Counts as a clock does that skips the numbers which drop-frame leaves out.
struct Counter {
    int perSecond, dropped;
    int hour = 0, minute = 0, second = 0, frame = 0;

    void Count() {
        if (++frame < perSecond) return;
        frame = 0;
        if (++second < 60) return;
        second = 0;
        if (++minute == 60) {
            minute = 0;
            ++hour;
        }
        // Reached only when a new minute begins: 00:00:59;29 is followed by 00:01:00;02, while
        // minute 10 starts at frame 0.
        if (minute % 10 != 0) frame = dropped;
    }
    // The first six and the last two frames of a minute, where the numbering jumps; testing only
    // these keeps a whole day affordable.
    bool IsNearMinute() const { return (second == 0 && frame < 6) || (second == 59 && frame > perSecond - 3); }
    std::string GetText() const {
        char text[64];
        std::snprintf(text, sizeof text, "%02d:%02d:%02d%c%02d", hour, minute, second, dropped ? ';' : ':', frame);
        return text;
    }
};

TEST(Timecodes, EverySampleOfADayHasATextThatLeadsBackToItAtAnyRate) {
    const struct {
        TimecodeFormat format;
        int perSecond, dropped, numerator, denominator;
    } cases[] = {{kTimecode_Frames, 24, 0, 24, 1},         {kTimecode_Frames, 25, 0, 25, 1},
                 {kTimecode_Frames, 30, 0, 30, 1},         {kTimecode_Frames, 48, 0, 48, 1},
                 {kTimecode_Frames, 50, 0, 50, 1},         {kTimecode_Frames, 60, 0, 60, 1},
                 {kTimecode_23976, 24, 0, 24000, 1001},    {kTimecode_2997, 30, 0, 30000, 1001},
                 {kTimecode_2997Drop, 30, 2, 30000, 1001}, {kTimecode_5994, 60, 0, 60000, 1001},
                 {kTimecode_5994Drop, 60, 4, 60000, 1001}};
    for (const auto& c : cases) {
        // 44100 for 24, 48 and 60 frames, 48000 for 25, 30 and 50.
        const std::int32_t sampleRate = c.perSecond % 4 == 0 ? 44100 : 48000;
        const auto getStart = [&](std::int64_t inFrame) {
            // Rounds up to the first sample that lies in the frame.
            return (inFrame * sampleRate * c.denominator + c.numerator - 1) / c.numerator;
        };
        Counter counter{c.perSecond, c.dropped};
        // The frame index runs without gaps while the counter skips numbers.
        for (std::int64_t frame = 0; counter.hour < 24; ++frame, counter.Count()) {
            if (!counter.IsNearMinute()) continue;
            const std::int64_t start = getStart(frame), last = getStart(frame + 1) - 1;
            // The first sample of a frame has to come out without decimals.
            ASSERT_EQ(Write(start, sampleRate, c.format, c.perSecond), counter.GetText());
            for (const std::int64_t position : {start, start + 1, (start + last) / 2, last}) {
                const std::string text = Write(position, sampleRate, c.format, c.perSecond);
                ASSERT_TRUE(text.starts_with(counter.GetText())) << text;
                ASSERT_EQ(Read(text, sampleRate, c.format, c.perSecond), position) << text;
                // The same text read at 96000 Hz may differ by at most one sample of the original
                // rate.
                const double elsewhere = static_cast<double>(Read(text, 96000, c.format, c.perSecond));
                ASSERT_NEAR(elsewhere / 96000, static_cast<double>(position) / sampleRate, 1.0 / sampleRate) << text;
            }
        }
    }
}

TEST(Timecodes, WhatPeopleTypeStandsForTheNearestTimeThatThereIs) {
    // 1800 * 48000 * 1001 / 30000. Frame 1799 begins at 2881278.4, hence the first sample 2881279,
    // which is 1601 before the minute.
    constexpr std::int64_t kMinute = 2882880;  // 1800 frames at 29.97
    const struct {
        const char* text;
        std::int64_t position;
    } cases[] = {{"00:00:59;29", kMinute - 1601},
                 {"00:01:00;00", kMinute},
                 {"00:01:00;01", kMinute},
                 {"1:00;02", kMinute},
                 {"00:01:00;02.75", kMinute + 1201},  // three quarters of a frame later
                 {"-1:00;2", -kMinute},
                 {"00:10:00;00", 28799972},
                 {"01:00:00;00.", -1},
                 {"01:00:00;00.x", -1},
                 {"1:1:1:1:1", -1}};
    for (const auto& c : cases) EXPECT_EQ(Read(c.text, 48000, kTimecode_2997Drop, 30), c.position) << c.text;
}

}  // namespace
}  // namespace vtcore::utility
