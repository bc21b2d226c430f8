/*
 * Ties a peak file to its recording by a fixed block at the file's very end. Describe builds the
 * block from the recording's date and size; MarkPeakFile writes it, and IsPeakFileOf builds it
 * again and compares the two. ReadMark tells both whether the last 20 bytes are a mark at all.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakFileMark.h"

#include <boost/date_time/posix_time/posix_time_types.hpp>

#include <cstring>
#include <optional>

namespace vtb::pk {

using vidavad::filesupport::File;

namespace {

constexpr std::uint32_t kMagic = 0x0021246C;

// Packed, since its bytes go to the file and into memcmp as they are: padding behind magic would
// make it 24 bytes.
struct [[gnu::packed]] Mark {
    std::uint32_t magic = kMagic;
    std::int64_t date = 0, size = 0;
};
static_assert(sizeof(Mark) == 20);

Mark Describe(const File& inRecording) {
    static const boost::posix_time::ptime kEpoch(boost::gregorian::date(1970, 1, 1));
    return {kMagic, (inRecording.Modified() - kEpoch).total_microseconds(), inRecording.Size()};
}

std::optional<Mark> ReadMark(const File& inPeaks) {
    vidavad::filesupport::IPlatformByteStream stream(inPeaks);
    Mark mark;
    const std::int64_t position = stream.Length() - std::int64_t{sizeof(mark)};
    if (position < 0) return {};
    stream.CurPos(position);
    stream.ReadBlock(&mark, sizeof(mark));
    return mark.magic == kMagic ? std::optional(mark) : std::nullopt;
}

}  // namespace

bool IsPeakFileOf(const File& inPeaks, const File& inRecording) {
    const auto mark = ReadMark(inPeaks);
    if (!mark) return inPeaks.Modified() >= inRecording.Modified();
    const Mark recording = Describe(inRecording);
    return std::memcmp(&*mark, &recording, sizeof(recording)) == 0;
}

void MarkPeakFile(const File& inPeaks, const File& inRecording) {
    const bool hasMark = ReadMark(inPeaks).has_value();
    const Mark mark = Describe(inRecording);
    vidavad::filesupport::OPlatformByteStream stream(inPeaks);
    // A marked file of 1020 bytes is written from 1000 and keeps its size; an unmarked one grows
    // by 20.
    stream.CurPos(stream.Length() - (hasMark ? std::int64_t{sizeof(mark)} : 0));
    stream.WriteBlock(&mark, sizeof(mark));
    stream.Close();
}

}  // namespace vtb::pk
