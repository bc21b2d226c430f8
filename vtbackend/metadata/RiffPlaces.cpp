/*
 * Corrects what four kinds of WAVE chunk say about the audio after it was edited.
 * FollowEditInRiffData copies the content of such a chunk into a Content, lets the function for
 * its code change the bytes, and builds a new chunk from them in the same place of the list. Loops
 * and timers are moved through the caller's inFollow, while loudness and the repeated time are
 * simply taken out.
 */
#include "vtbackend/metadata/RiffPlaces.h"

#include <algorithm>
#include <limits>
#include <string>

namespace vtb {

namespace {

using Follow = std::function<std::optional<Stretch>(const Stretch&)>;

/// What follows a chunk's code and size, little end first.
class Content {
public:
    // The bytes begin behind the 8 of code and size, so offsets here are 8 less than in the whole
    // chunk. Get and Set check no bounds; the callers compare the size first.
    explicit Content(std::string inBytes) : bytes(std::move(inBytes)) {}

    std::uint32_t Get(std::size_t inOffset) const {
        std::uint32_t number = 0;
        // Starts with the last byte, the highest one: 01 02 00 00 gives 513. The cast to an
        // unsigned byte keeps values from 128 up from turning negative.
        for (std::size_t i = 4; i-- > 0;) number = number << 8 | static_cast<std::uint8_t>(bytes[inOffset + i]);
        return number;
    }
    void Set(std::size_t inOffset, std::int64_t inNumber, std::size_t inSize = 4) {
        const std::int64_t largest = std::numeric_limits<std::uint32_t>::max();
        // Places outside 32 bits go to the nearest end instead of wrapping around: -5 is stored as
        // 0. With an inSize of 2 only the two lowest bytes are written.
        const auto number = static_cast<std::uint32_t>(std::clamp<std::int64_t>(inNumber, 0, largest));
        for (std::size_t i = 0; i < inSize; ++i) bytes[inOffset + i] = static_cast<char>(number >> 8 * i);
    }

    std::string bytes;
};

/// Nine numbers, among them the length of a sample in nanoseconds and the count of loops; then these, of six numbers.
void FollowLoops(Content& ioChunk, int inSampleRate, const Follow& inFollow) {
    constexpr std::size_t kPeriod = 8, kCount = 28, kLoops = 36, kLoop = 24, kStart = 8, kLast = 12;
    constexpr std::int64_t kSecond = 1'000'000'000;
    if (ioChunk.bytes.size() < kLoops || inSampleRate < 1) return;
    // Rounded to the nearest nanosecond by adding half the rate first: 44100 gives 22676, where
    // plain division would give 22675.
    ioChunk.Set(kPeriod, (kSecond + inSampleRate / 2) / inSampleRate);
    std::uint32_t count = ioChunk.Get(kCount);
    // A loop must lie wholly within the bytes, whatever the count says. i moves on only when a
    // loop is kept, since after an erasure the next one has slid into its place.
    for (std::uint32_t i = 0; i < count && kLoops + (i + 1) * kLoop <= ioChunk.bytes.size();) {
        const std::size_t loop = kLoops + i * kLoop;
        // The chunk names the last sample of a loop, a Stretch the one behind it. Samples 100 to
        // 199 become 100 and 200; when 50 samples in front are cut, 50 and 149 are written back.
        const Stretch before(ioChunk.Get(loop + kStart), std::int64_t(ioChunk.Get(loop + kLast)) + 1);
        if (const auto now = inFollow(before)) {
            ioChunk.Set(loop + kStart, now->start);
            ioChunk.Set(loop + kLast, now->end - 1);
            ++i;
        } else {
            ioChunk.bytes.erase(loop, kLoop);
            --count;
        }
    }
    ioChunk.Set(kCount, count);
}

/// Each a use, such as "EOM ", and a sample.
void FollowTimers(Content& ioChunk, const Follow& inFollow) {
    constexpr std::size_t kTimers = 684, kTimer = 8, kEnd = kTimers + 8 * kTimer;
    constexpr std::uint32_t kUnused = std::numeric_limits<std::uint32_t>::max();
    for (std::size_t timer = kTimers; timer < kEnd && kEnd <= ioChunk.bytes.size(); timer += kTimer) {
        const std::uint32_t sample = ioChunk.Get(timer + 4);
        if (ioChunk.Get(timer) == 0 || sample == kUnused) continue;
        // A timer is a moment, so inFollow is asked about a stretch without length and has to
        // answer for that too.
        const auto now = inFollow({sample, sample});
        // A timer that is gone loses its use and its sample, but its eight bytes stay, so that the
        // others keep their slots.
        if (!now) ioChunk.Set(timer, 0);
        ioChunk.Set(timer + 4, now ? now->start : kUnused);
    }
}

/// Five numbers of two bytes, of which this one stands for none. Older chunks have zeros there, and no such numbers.
void ForgetLoudness(Content& ioChunk) {
    constexpr std::size_t kVersion = 346, kFirst = 412, kEnd = 422;
    constexpr std::int64_t kUnknown = 0x7FFF;
    if (ioChunk.bytes.size() < kEnd || ioChunk.bytes[kVersion] < 2) return;
    for (std::size_t i = kFirst; i < kEnd; i += 2) ioChunk.Set(i, kUnknown, 2);
}

/// When the recording began. "bext" tells it too, and gets the time of the packet when the file is saved.
void ForgetTime(Content& ioChunk) {
    for (const std::string name : {"TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_HI", "TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_LO",
                                   "BWF_TIME_REFERENCE_HIGH", "BWF_TIME_REFERENCE_LOW"}) {
        const std::string last = "</" + name + ">";
        // If the opening tag is missing, start is npos and the second search finds nothing either.
        // Only the first element of each name is removed, together with its tags.
        const std::size_t start = ioChunk.bytes.find("<" + name + ">"), end = ioChunk.bytes.find(last, start);
        if (start != std::string::npos && end != std::string::npos)
            ioChunk.bytes.erase(start, end + last.size() - start);
    }
}

}  // namespace

void FollowEditInRiffData(MetadataResourceList& ioResources, int inSampleRate, const Follow& inFollow) {
    constexpr std::int64_t kHeader = 8;
    const vidavad::utility::Guid type = MetadataResource::GetGenericWaveMetadataResourceID();
    // Found out before the loop, because "iXML" may stand in front of "bext". Without a "bext" the
    // time in "iXML" is the only one and is left alone.
    const bool isTimeInRecording = std::ranges::any_of(
        ioResources, [&](const MetadataResourcePtr& inChunk) { return GetChunkCode(*inChunk, type) == "bext"; });
    for (MetadataResourcePtr& resource : ioResources) {
        const std::string code = GetChunkCode(*resource, type);
        const bool tellsTime = code == "iXML" && isTimeInRecording;
        if (code != "smpl" && code != "cart" && code != "bext" && !tellsTime) continue;
        const auto bytes = ChunkReader(*resource, std::endian::little)
                               .GetText(kHeader, static_cast<std::int64_t>(resource->GetSize()) - kHeader);
        // A chunk whose content cannot be read stays as it was.
        if (!bytes) continue;
        Content chunk(*bytes);
        if (code == "smpl") FollowLoops(chunk, inSampleRate, inFollow);
        if (code == "cart") FollowTimers(chunk, inFollow);
        if (code == "bext") ForgetLoudness(chunk);
        if (tellsTime) ForgetTime(chunk);
        ChunkWriter writer(code.c_str(), std::endian::little);
        writer.Add(chunk.bytes);
        resource = writer.Finish(type, resource);
    }
}

}  // namespace vtb
