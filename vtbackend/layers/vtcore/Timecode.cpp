/*
 * Turns sample positions into timecode texts and back, so that a text leads to the same position
 * again. Writing goes through FindFrame, which finds the frame and as many decimals of it as are
 * needed, and for timecode through FrameCount::ToNumber, which gives the number shown for that
 * frame. Reading splits the text with ReadFields, undoes the numbering with FromNumber and ends in
 * ToPosition. FindFrame tests its decimals with that same ToPosition, so a change to its rounding
 * changes both directions. Signs are handled in the two public functions; the code between them
 * works on positions from 0 up.
 */
#include "vtbackend/layers/vtcore/Utility.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <optional>
#include <string>
#include <utility>

namespace vtcore::utility {

namespace {

using vidavad::UTF16String;
using vidavad::UTF8String;

constexpr std::int64_t kLargest = std::numeric_limits<std::int64_t>::max();

// A run of digits together with its length, since behind a point leading zeros count: "05" is
// value 5 of unit 100, "5" is value 5 of unit 10.
struct Digits {
    std::int64_t value = 0;
    std::int64_t unit = 1;  // ten for each digit
};

/// Frames as film and television count them: a second of timecode has a whole number of them, though a real one may
/// have slightly fewer. Drop-frame counting leaves out the first numbers of most minutes to keep up with the clock.
struct FrameCount {
    std::int64_t perSecond;               // of timecode
    // Kept as a fraction to stay exact: 29.97 is 30000 / 1001 with perSecond 30.
    std::int64_t numerator, denominator;  // frames in a real second
    std::int64_t dropped = 0;             // numbers left out in each minute but every tenth

    /// Of a frame, when a sample is as long as the numerator.
    __int128 GetLength(std::int32_t inSampleRate) const { return static_cast<__int128>(inSampleRate) * denominator; }
    /// The first sample of a frame, so that it leads back to this frame; behind its beginning the nearest one.
    std::optional<std::int64_t> ToPosition(std::int64_t inFrame, const Digits& inPart,
                                           std::int32_t inSampleRate) const {
        // Times are counted in units of which a sample has numerator many, so all is whole
        // numbers. At 48000 Hz and 29.97 a frame is 48048000 long and a sample 30000.
        const __int128 length = GetLength(inSampleRate);
        const __int128 time = inFrame * length + (inPart.value * length + inPart.unit / 2) / inPart.unit;
        // Without decimals it rounds up: frame 1 begins at 1601.6, and sample 1601 still lies in
        // frame 0, so the result is 1602. With decimals it takes the nearest sample, because the
        // decimals were rounded themselves.
        const __int128 position = (time + (inPart.value > 0 ? numerator / 2 : numerator - 1)) / numerator;
        if (position > kLargest) return {};
        return static_cast<std::int64_t>(position);
    }
    // Turns a running frame index into the number shown. With 30 frames and 2 dropped, frame 1800
    // becomes 1802, which is written 00:01:00;02.
    std::int64_t ToNumber(std::int64_t inFrame) const {
        if (!dropped) return inFrame;
        // Ten minutes hold nine short minutes and a full first one: 1798 and 17982 frames at
        // 29.97.
        const std::int64_t minute = 60 * perSecond - dropped, tenMinutes = 10 * minute + dropped;
        const std::int64_t tens = inFrame / tenMinutes, rest = inFrame % tenMinutes;
        // The first minute of the ten is longer by the dropped numbers, so it is split off before
        // the division. Frame 1799 is still in minute 0, and 1800 gives (1800 - 2) / 1798 = 1.
        const std::int64_t minutes = rest < minute + dropped ? 0 : (rest - dropped) / minute;
        return inFrame + dropped * (9 * tens + minutes);
    }
    /// A number that is left out stands for the next one.
    std::int64_t FromNumber(std::int64_t inNumber) const {
        // Here minutes are full ones of 60 * perSecond, as numbers count the gaps too.
        const std::int64_t minutes = inNumber / (60 * perSecond), inMinute = inNumber % (60 * perSecond);
        const std::int64_t first = minutes % 10 == 0 ? 0 : dropped;
        // Moves a dropped number up to the first one in use, then takes away the gaps passed so
        // far. 1800 and 1802 both give frame 1800; 18000 has nine gaps behind it and gives 17982.
        return inNumber + std::max<std::int64_t>(first - inMinute, 0) - dropped * (minutes - minutes / 10);
    }
};

// Only kTimecode_Frames uses inFrameRate, the others bring their own. None for a rate below 1 and
// for the formats that do not count frames.
std::optional<FrameCount> GetFrameCount(TimecodeFormat inFormat, std::int32_t inFrameRate) {
    switch (inFormat) {
        case kTimecode_Frames:
            if (inFrameRate < 1) return {};
            return FrameCount{inFrameRate, inFrameRate, 1};
        case kTimecode_2997:
            return FrameCount{30, 30000, 1001};
        case kTimecode_2997Drop:
            return FrameCount{30, 30000, 1001, 2};
        case kTimecode_5994:
            return FrameCount{60, 60000, 1001};
        case kTimecode_5994Drop:
            return FrameCount{60, 60000, 1001, 4};
        case kTimecode_23976:
            return FrameCount{24, 24000, 1001};
        default:
            return {};
    }
}

constexpr FrameCount kSeconds{1, 1, 1};  // as if each were a frame

/// The frame of a position, and where in that it lies: with as many decimals as it takes to find it again. They say the
/// same at every sample rate.
std::pair<std::int64_t, UTF8String> FindFrame(const FrameCount& inCount, std::int64_t inPosition,
                                              std::int32_t inSampleRate, int inFewestDecimals) {
    constexpr int kMostDecimals = 12;
    // 128 bits, as a large position times the numerator does not fit into 64.
    const __int128 time = static_cast<__int128>(inPosition) * inCount.numerator;
    const __int128 length = inCount.GetLength(inSampleRate);
    const auto frame = static_cast<std::int64_t>(time / length);
    Digits part;
    int decimals = 0;
    // Adds decimals until ToPosition gives the position back. The first sample of a frame needs
    // none; sample 1 at 48000 Hz and 29.97 needs four, .0006, since .001 would lead to sample 2.
    while (decimals < inFewestDecimals ||
           (decimals < kMostDecimals && inCount.ToPosition(frame, part, inSampleRate) != inPosition)) {
        ++decimals;
        part.unit *= 10;
        const auto nearest = static_cast<std::int64_t>((time % length * part.unit + length / 2) / length);
        // Sample 1601 lies at 0.9996 of frame 0 and would round to 10 tenths; it becomes .9.
        part.value = std::min(nearest, part.unit - 1);  // never the next frame
    }
    if (decimals == 0) return {frame, ""};
    // The unit's own 1 becomes the point.
    UTF8String text = std::to_string(part.unit + part.value);
    // Adding the unit keeps leading zeros: 1000 + 5 is "1005" and then ".005".
    text[0] = '.';
    return {frame, text};
}

/// Minutes and seconds.
UTF8String MakeDecimal(std::int64_t inPosition, std::int32_t inSampleRate) {
    // At least three decimals, so one and a half seconds are "0:01.500". Minutes are not split
    // into hours: an hour is "60:00.000".
    const auto [second, decimals] = FindFrame(kSeconds, inPosition, inSampleRate, 3);
    char text[64];
    std::snprintf(text, sizeof text, "%lld:%02lld", static_cast<long long>(second / 60),
                  static_cast<long long>(second % 60));
    return text + decimals;
}

UTF8String MakeTimecode(const FrameCount& inCount, std::int64_t inPosition, std::int32_t inSampleRate) {
    const auto [frame, decimals] = FindFrame(inCount, inPosition, inSampleRate, 0);
    // Fields are cut from the shown number, not from the frame, so that dropped numbers are
    // skipped. Hours go on past 24.
    const std::int64_t number = inCount.ToNumber(frame), second = number / inCount.perSecond;
    char text[64];
    std::snprintf(text, sizeof text, "%02lld:%02lld:%02lld%c%02lld", static_cast<long long>(second / 3600),
                  static_cast<long long>(second / 60 % 60), static_cast<long long>(second % 60),
                  inCount.dropped ? ';' : ':', static_cast<long long>(number % inCount.perSecond));
    return text + decimals;
}

std::optional<Digits> ReadDigits(const UTF8String& inText) {
    Digits digits;
    // 18 digits are the most for which value and unit both stay within 64 bits. An empty field is
    // an error, not a zero.
    if (inText.empty() || inText.size() > 18) return {};
    for (const char digit : inText) {
        if (digit < '0' || digit > '9') return {};
        digits.value = digits.value * 10 + digit - '0';
        digits.unit *= 10;
    }
    return digits;
}

/// Numbers of a text such as "1:02:03.5".
struct Fields {
    std::array<std::int64_t, 4> numbers{};  // the last first
    Digits behindPoint;
};

// Works from the end, so missing leading fields stay 0: "1:02:03.5" gives 3, 2, 1, 0 and 5 of 10
// behind the point.
std::optional<Fields> ReadFields(UTF8String inText) {
    Fields fields;
    if (const std::size_t point = inText.find('.'); point != inText.npos) {
        const auto digits = ReadDigits(inText.substr(point + 1));
        if (!digits) return {};
        fields.behindPoint = *digits;
        inText.resize(point);
    }
    for (std::int64_t& number : fields.numbers) {
        // Both separators mean the same here, so a drop-frame time may also be typed with colons.
        const std::size_t separator = inText.find_last_of(":;");
        const auto digits = ReadDigits(inText.substr(separator + 1));  // all of it without one
        if (!digits) return {};
        number = digits->value;
        if (separator == inText.npos) return fields;
        inText.resize(separator);
    }
    // Text is left after four fields.
    return {};
}

/// [[hours:]minutes:]seconds as seconds; none when they are beyond any position.
std::optional<std::int64_t> GetSeconds(std::int64_t inHours, std::int64_t inMinutes, std::int64_t inSeconds) {
    // Fields may exceed their usual range, so 90 seconds are a minute and a half. With 18 digits
    // to a field the sum needs 128 bits.
    const __int128 seconds = (static_cast<__int128>(inHours) * 60 + inMinutes) * 60 + inSeconds;
    constexpr std::int64_t kMost = std::int64_t(1) << 50;
    if (seconds > kMost) return {};
    return static_cast<std::int64_t>(seconds);
}

std::optional<std::int64_t> ReadDecimal(const UTF8String& inText, std::int32_t inSampleRate) {
    const auto fields = ReadFields(inText);
    // A fourth field has no meaning here and is refused unless it is 0.
    if (!fields || fields->numbers[3]) return {};
    const auto seconds = GetSeconds(fields->numbers[2], fields->numbers[1], fields->numbers[0]);
    return seconds ? kSeconds.ToPosition(*seconds, fields->behindPoint, inSampleRate) : std::nullopt;
}

std::optional<std::int64_t> ReadTimecode(const UTF8String& inText, const FrameCount& inCount,
                                         std::int32_t inSampleRate) {
    const auto fields = ReadFields(inText);
    if (!fields) return {};
    const auto seconds = GetSeconds(fields->numbers[3], fields->numbers[2], fields->numbers[1]);
    if (!seconds) return {};
    // The last field is frames, so a lone "5" is frame 5 and not second 5.
    const __int128 number = static_cast<__int128>(*seconds) * inCount.perSecond + fields->numbers[0];
    // Half the range leaves room for what FromNumber may add.
    if (number > kLargest / 2) return {};
    return inCount.ToPosition(inCount.FromNumber(static_cast<std::int64_t>(number)), fields->behindPoint, inSampleRate);
}

std::optional<std::int64_t> Read(const UTF8String& inText, TimecodeFormat inFormat, std::int32_t inSampleRate,
                                 std::int32_t inFrameRate) {
    // A plain count of samples, which works without a sample rate.
    if (inFormat == kTimecode_Samples) {
        const auto digits = ReadDigits(inText);
        return digits ? std::optional(digits->value) : std::nullopt;
    }
    if (inSampleRate < 1) return {};
    if (inFormat == kTimecode_Decimal) return ReadDecimal(inText, inSampleRate);
    const auto count = GetFrameCount(inFormat, inFrameRate);
    return count ? ReadTimecode(inText, *count, inSampleRate) : std::nullopt;
}

}  // namespace

bool ConvertSamplesToTimecode(UTF16String& outText, std::int64_t inPosition, std::int32_t inSampleRate,
                              TimecodeFormat inFormat, std::int32_t inFrameRate, const BeatInfo*, bool) {
    const auto count = GetFrameCount(inFormat, inFrameRate);
    const bool needsRate = inFormat != kTimecode_Samples;
    // Checked before anything is written, so outText keeps its old value on failure.
    if ((needsRate && inSampleRate < 1) || (!count && inFormat != kTimecode_Decimal && needsRate)) return false;
    // The smallest value has no positive counterpart; it is written as if it were one sample
    // nearer to 0.
    const std::int64_t position = inPosition == std::numeric_limits<std::int64_t>::min() ? kLargest
                                  : inPosition < 0                                       ? -inPosition
                                                                                         : inPosition;
    const UTF8String text = count                           ? MakeTimecode(*count, position, inSampleRate)
                            : inFormat == kTimecode_Decimal ? MakeDecimal(position, inSampleRate)
                                                            : std::to_string(position);
    outText = vidavad::utility::AsciiToUTF16((inPosition < 0 ? "-" : "") + text);
    return true;
}

bool ConvertTimecodeToSamples(std::int64_t& outPosition, const UTF16String& inText, TimecodeFormat inFormat,
                              std::int32_t inSampleRate, std::int32_t inFrameRate, const BeatInfo*, bool) {
    UTF8String text = vidavad::utility::UTF16to8(inText);
    const std::size_t first = text.find_first_not_of(" \t");
    if (first == text.npos) return false;
    text = text.substr(first, text.find_last_not_of(" \t") + 1 - first);
    // A sign is accepted only at the front, and the digits must follow it directly: "- 5" fails in
    // ReadDigits.
    const bool isNegative = text[0] == '-';
    const auto position = Read(text.substr(isNegative), inFormat, inSampleRate, inFrameRate);
    // outPosition stays as it was when the text is no time.
    if (!position) return false;
    outPosition = isNegative ? -*position : *position;
    return true;
}

}  // namespace vtcore::utility
