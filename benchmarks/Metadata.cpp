/*
 * Measures how reading, writing and saving metadata grow with its size. Each Comparison pairs a
 * subject with a baseline: markers and properties run the same function on a large and a small
 * input, while the title case counts bytes instead of time. That last case builds a huge sparse
 * file, writes a short title into it, and then compares the bytes that a second, longer title
 * costs with a fixed megabyte.
 */
#include "Harness.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <cmath>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

using namespace vtb;

/// Stores markers in a packet and reads them back.
void KeepMarkers(int inCount) {
    constexpr std::int32_t kRate = 48000;
    std::vector<Marker::Ptr> markers;
    // Each marker gets a position of its own; the last of 10,000 is at 9,999,000, which still fits
    // an int.
    for (int i = 0; i < inCount; ++i) markers.push_back(new Marker(u"name", kMarkerType_Cue, i * 1000, 5, u"text"));
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetMarkers(markers, kRate);
    metadata->GetPrimaryMarkers(markers, kRate);
    benchmarks::Keep(markers.size());
}

// Ten times the markers cost about 10 times as much if the work grows evenly, and about 100 times
// if each marker is compared with all the others.
const benchmarks::Comparison kMarkers("Metadata: 10,000 markers into and out of a packet to 1,000", 15.0, [] {
    return benchmarks::Pair{.subject = [] { KeepMarkers(10'000); }, .baseline = [] { KeepMarkers(1000); }};
});

/// A packet of so many properties, each with a namespace of its own.
std::string MakePacket(int inCount) {
    std::string packet = "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description";
    // The declarations go into the start tag, which is still open here and is closed only after
    // the loop. For 0 this adds xmlns:p0='urn:0'.
    for (int i = 0; i < inCount; ++i) packet += " xmlns:p" + std::to_string(i) + "='urn:" + std::to_string(i) + "'";
    packet += '>';
    for (int i = 0; i < inCount; ++i) packet += "<p" + std::to_string(i) + ":name/>";
    return packet + "</rdf:Description></rdf:RDF>";
}

void ReadAndWrite(const std::string& inPacket) {
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->Initialize(inPacket);
    XmpMetadata::ByteString written;
    metadata->GetPayload(written);
    benchmarks::Keep(written.size());
}

const benchmarks::Comparison kProperties("Metadata: a packet of 40,000 properties to one of 5,000", 16.0, [] {
    // The packets are built when the lambdas are made, so a run reads and writes but does not
    // build its input.
    return benchmarks::Pair{.subject = [packet = MakePacket(40'000)] { ReadAndWrite(packet); },
                            .baseline = [packet = MakePacket(5000)] { ReadAndWrite(packet); }};
});

// Lowest byte first, as RIFF wants it: 28 in 4 bytes gives 1C 00 00 00. The size must not exceed
// 8, because a shift by 64 bits is undefined.
std::string ToBytes(std::uint64_t inNumber, int inSize) {
    std::string bytes;
    for (int i = 0; i < inSize; ++i) bytes += static_cast<char>(inNumber >> 8 * i);
    return bytes;
}

/// An RF64 file of so many samples that takes no room on the disk.
void MakeLargeFile(const std::filesystem::path& inPath, std::uint64_t inSamples) {
    const std::string unknown = ToBytes(0xFFFFFFFF, 4);
    // The 32-bit sizes are all ones, and the true ones stand in the ds64 chunk. The header has 80
    // bytes, and the RIFF size leaves out the first 8, hence 72 more than the data. With one
    // channel of 8 bits a sample is a byte, so the data size and the sample count are the same
    // number.
    const std::string header = "RF64" + unknown + "WAVEds64" + ToBytes(28, 4) + ToBytes(inSamples + 72, 8) +
                               ToBytes(inSamples, 8) + ToBytes(inSamples, 8) + ToBytes(0, 4) + "fmt " + ToBytes(16, 4) +
                               ToBytes(1, 2) + ToBytes(1, 2) + ToBytes(8000, 4) + ToBytes(8000, 4) + ToBytes(1, 2) +
                               ToBytes(8, 2) + "data" + unknown;
    // The temporary stream is closed at the end of this statement, so the header is in the file
    // before the file grows.
    std::ofstream(inPath, std::ios::binary) << header;
    std::filesystem::resize_file(inPath, header.size() + inSamples);
}

/// What this process has written to files so far.
double GetWrittenBytes() {
    std::ifstream counters("/proc/self/io");
    std::string name;
    // Reads pairs of a name and a number; wchar counts the bytes handed to write calls, whether or
    // not they have reached the disk.
    for (double count = 0; counters >> name >> count;) {
        if (name == "wchar:") return count;
    }
    return 0;
}

const benchmarks::Comparison kTitle("Metadata: bytes written for a longer title in 5 GB to a megabyte", 1.0, [] {
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "vt_benchmark_metadata.wav";
    // The cast comes first because 5 << 30 does not fit an int.
    MakeLargeFile(path, std::uint64_t(5) << 30);
    const XmpMetadata::Ptr metadata = new XmpMetadata;
    metadata->SetAudioTitle(u"short");
    // This write is not counted. It leaves a short title in the file, so that the counted one has
    // to make room for more.
    metadata->WriteToFile(path.u16string(), 0, nullptr);
    metadata->SetAudioTitle(std::u16string(10'000, u'l'));
    const double before = GetWrittenBytes();
    const bool isWritten = metadata->WriteToFile(path.u16string(), 0, nullptr);
    const double written = GetWrittenBytes() - before;
    std::filesystem::remove(path);
    // A failed write counts as infinitely many bytes; otherwise it would look like a very cheap
    // one.
    return benchmarks::Figures{isWritten ? written : HUGE_VAL, 1 << 20};
});

}  // namespace
