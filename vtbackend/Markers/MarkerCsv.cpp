/*
 * Turns markers into records of a CSV document and back. On the way out a marker's times become
 * text in the requested format, and the record names that format; on the way in that word alone
 * decides how the record's times are read. Both ways share the tables of types and formats, so a
 * word written from a table is found again. Columns go by position, and the names in the header
 * are not looked at. Either function builds its result aside and swaps it in at the end.
 */
#include "vtbackend/Markers/MarkerCsv.h"

#include "vtbackend/core/Rescaling.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <optional>
#include <string>

namespace vtb {

namespace {

using namespace vtcore::utility;
using vidavad::UTF16String;
using vidavad::UTF8String;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

// The order is that of the fields in a record. kColumns, here 6, is the least number of fields
// that a record needs to be read.
enum Column { kName, kStart, kDuration, kTimeFormat, kType, kDescription, kColumns };
/// Timecode has whole frames in the columns that every program reads, because many understand no other. What lies
/// within a frame stands behind those.
enum ExactColumn { kExactStart = kColumns, kExactDuration, kColumnsOfTimecode };
// In the order of both enums. BuildCSVDocumentFromMarkers copies all of them into an array of
// kColumnsOfTimecode strings, so a ninth name needs a ninth column.
constexpr const char* kColumnNames[] = {"Name", "Start",       "Duration",    "Time Format",
                                        "Type", "Description", "Exact Start", "Exact Duration"};

constexpr struct {
    MarkerType type;
    const char* word;
} kTypes[] = {{kMarkerType_Cue, "Cue"},
              {kMarkerType_Track, "Track"},
              {kMarkerType_Cart, "Cart"},
              {kMarkerType_Subclip, "Subclip"}};
// Written for what has no entry in a table. As a type it reads back as kMarkerType_Unknown, as a
// time format it makes the whole document unreadable.
constexpr const char* kUnknown = "unknown";

/// How the times of a record are written. Samples count at the rate of the file.
struct TimeFormat {
    TimecodeFormat format;
    std::int32_t rate;  // of frames, or of samples
};

constexpr struct {
    const char* word;
    TimeFormat format;
} kFixedFormats[] = {{"decimal", {kTimecode_Decimal, 0}},          {"29.97 fps", {kTimecode_2997, 30}},
                     {"29.97 fps drop", {kTimecode_2997Drop, 30}}, {"59.94 fps", {kTimecode_5994, 60}},
                     {"59.94 fps drop", {kTimecode_5994Drop, 60}}, {"23.976 fps", {kTimecode_23976, 24}}};
const UTF8String kFramesSuffix = " fps", kSamplesSuffix = " Hz";

UTF8String GetTypeWord(MarkerType inType) {
    const auto* found =
        std::find_if(std::begin(kTypes), std::end(kTypes), [&](const auto& inEntry) { return inEntry.type == inType; });
    return found == std::end(kTypes) ? kUnknown : found->word;
}

MarkerType ReadType(const UTF8String& inWord) {
    const auto* found =
        std::find_if(std::begin(kTypes), std::end(kTypes), [&](const auto& inEntry) { return inEntry.word == inWord; });
    return found == std::end(kTypes) ? kMarkerType_Unknown : found->type;
}

UTF8String GetFormatWord(TimecodeFormat inFormat, std::int32_t inSampleRate, std::int32_t inFrameRate) {
    if (inFormat == kTimecode_Samples) return std::to_string(inSampleRate) + kSamplesSuffix;
    if (inFormat == kTimecode_Frames) return std::to_string(inFrameRate) + kFramesSuffix;
    const auto* found = std::find_if(std::begin(kFixedFormats), std::end(kFixedFormats),
                                     [&](const auto& inEntry) { return inEntry.format.format == inFormat; });
    return found == std::end(kFixedFormats) ? kUnknown : found->word;
}

std::optional<TimeFormat> ReadFormat(const UTF8String& inWord) {
    // The fixed words come first, because "29.97 fps" ends in the suffix for frames too and would
    // otherwise be read as kTimecode_Frames with a rate cut to 29.
    for (const auto& fixed : kFixedFormats) {
        if (inWord == fixed.word) return fixed.format;
    }
    const bool isFrames = inWord.ends_with(kFramesSuffix);
    if (!isFrames && !inWord.ends_with(kSamplesSuffix)) return {};
    constexpr std::uint32_t kFlags =
        vidavad::utility::kStringToNumber_AnyNumber | vidavad::utility::kStringToNumber_AllowSuffix;
    double rate = 0;
    const bool isNumber = vidavad::utility::StringToNumber(UTF8to16(inWord), rate, kFlags);
    // Times divide by a frame rate; a sample rate of 0 leaves positions as they are.
    const double lowest = isFrames ? 1 : 0;
    // Written as a negation so that NaN is refused as well. The upper bound keeps the cast
    // defined, as 1e300 doesn't fit an int32. "0.5 fps" is refused because it would be cut to 0.
    if (!isNumber || !(rate >= lowest && rate <= std::numeric_limits<std::int32_t>::max())) return {};
    return TimeFormat{isFrames ? kTimecode_Frames : kTimecode_Samples, static_cast<std::int32_t>(rate)};
}

std::int64_t ReadTime(const csv::Record& inRecord, Column inColumn, ExactColumn inExactColumn,
                      const TimeFormat& inFormat, std::int32_t inSampleRate) {
    // The exact time counts only if it continues the plain one after a point. "00:00:01:00.5" does
    // so for "00:00:01:00"; once that has been edited to "00:00:02:00", the edited time is read.
    const UTF8String& time = inRecord[inColumn];
    // Somebody may have changed the other one.
    const bool isExact = inRecord.size() > inExactColumn && inRecord[inExactColumn].starts_with(time + ".");
    std::int64_t position = -1;
    const bool isRead = ConvertTimecodeToSamples(position, UTF8to16(isExact ? inRecord[inExactColumn] : time),
                                                 inFormat.format, inSampleRate, inFormat.rate, nullptr, false);
    // Only samples are counted at the file's own rate: 22050 in a file of 44100 Hz becomes 24000
    // at 48000 Hz. A time that couldn't be read skips this, so that -1 isn't scaled.
    if (isRead && inFormat.format == kTimecode_Samples)
        return UpdateValueFromPossibleSampleRateChange(position, inFormat.rate, inSampleRate);
    return position;
}

}  // namespace

bool BuildCSVDocumentFromMarkers(csv::Document& outDocument, const std::vector<Marker::Ptr>& inMarkers,
                                 TimecodeFormat inFormat, std::int32_t inSampleRate, std::int32_t inFrameRate) {
    csv::Document document;
    const bool isTimecode = inFormat != kTimecode_Decimal && inFormat != kTimecode_Samples;
    // Takes all eight fields every time and drops the last two for decimal and samples.
    const auto addRecord = [&](const UTF8String(&inFields)[kColumnsOfTimecode]) {
        document.emplace_back();
        const std::size_t columns = isTimecode ? std::size_t{kColumnsOfTimecode} : std::size_t{kColumns};
        for (std::size_t i = 0; i < columns; ++i) csv::AddFieldToRecord(document.back(), inFields[i]);
    };
    const auto getTime = [&](std::int64_t inPosition) {
        UTF16String text;
        ConvertSamplesToTimecode(text, inPosition, inSampleRate, inFormat, inFrameRate, nullptr, false);
        return UTF16to8(text);
    };
    // "00:00:01:00.5" gives "00:00:01:00". Without a point find returns npos and substr keeps all.
    // A decimal time passes whole, since what follows its point is part of the value.
    const auto getFrames = [&](const UTF8String& inTime) {
        return isTimecode ? inTime.substr(0, inTime.find('.')) : inTime;
    };
    UTF8String header[kColumnsOfTimecode];
    std::copy(std::begin(kColumnNames), std::end(kColumnNames), header);
    addRecord(header);
    const UTF8String format = GetFormatWord(inFormat, inSampleRate, inFrameRate);
    for (const Marker::Ptr& marker : inMarkers) {
        if (!marker) continue;
        const UTF8String start = getTime(marker->GetStart()), duration = getTime(marker->GetLength());
        addRecord({UTF16to8(marker->GetName()), getFrames(start), getFrames(duration), format,
                   GetTypeWord(marker->GetMarkerType()), UTF16to8(marker->GetDescription(false)), start, duration});
    }
    outDocument.swap(document);
    return true;
}

bool BuildMarkersFromCSVDocument(std::vector<Marker::Ptr>& outMarkers, const csv::Document& inDocument,
                                 std::int32_t inSampleRate) {
    std::vector<Marker::Ptr> markers;
    for (std::size_t i = 1; i < inDocument.size(); ++i) {
        const csv::Record& record = inDocument[i];
        if (record.size() < kColumns) continue;
        // Tested after the length, so a short record is skipped whatever its fields say, while one
        // unknown format in a full record drops the markers read before it too.
        const auto format = ReadFormat(record[kTimeFormat]);
        if (!format) return false;
        markers.push_back(new Marker(UTF8to16(record[kName]), ReadType(record[kType]),
                                     ReadTime(record, kStart, kExactStart, *format, inSampleRate),
                                     ReadTime(record, kDuration, kExactDuration, *format, inSampleRate),
                                     UTF8to16(record[kDescription])));
    }
    if (markers.empty()) return false;
    outMarkers.swap(markers);
    return true;
}

}  // namespace vtb
