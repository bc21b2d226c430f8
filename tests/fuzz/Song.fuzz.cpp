/// Media files: their audio is read, and a new title saved into them.
#include "fuzz/Fuzzer.h"
#include "support/MainLoop.h"
#include "support/WaveFile.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>

using test::operator+;

namespace {

// The spaces before the end mark are padding, as XMP packets have it, so that a somewhat longer
// title can be saved in place.
constexpr const char* kPacket =
    "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
    "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
    "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title>Song</dc:title></rdf:Description></rdf:RDF></x:xmpmeta>"
    "                                                                                    <?xpacket end='w'?>";

test::Bytes ToBytes(const std::string& inText) {
    return {inText.begin(), inText.end()};
}

std::string ToText(const test::Bytes& inBytes) {
    return {inBytes.begin(), inBytes.end()};
}

// Overwrites bytes 4 to 7, the size in the RIFF header. The length is given because the sizes
// contain zero bytes, at which a C string would end.
std::string WithSize(std::string inWave, const char* inSize) {
    return inWave.replace(4, 4, inSize, 4);
}

/// As a process left it that was killed while it saved a title.
std::string MakeInterrupted() {
    // Two bytes, the low one first; with the six zeros behind them they make a number of eight
    // bytes. The 8 of start.size() becomes 08 00 and six zeros.
    const auto toBytes = [](std::size_t inNumber) { return std::string{char(inNumber), char(inNumber >> 8)}; };
    const std::string start = "fLaC....", packet = kPacket, mark = "packet in writing", zeros(6, '\0');
    const std::size_t end = start.size() + packet.size(), size = 24 + packet.size() + mark.size();
    // Behind the sound lies a "free" box, its size with the high byte first. It holds a copy of
    // the packet with a space for its first '<', the packet's start and end in the file, and the
    // mark. The 24 in size are the box header of 8 bytes and the two offsets of 8 each.
    return start + packet + "sound" + zeros.substr(4) + char(size >> 8) + char(size) + "free " + packet.substr(1) +
           toBytes(start.size()) + zeros + toBytes(end) + zeros + mark;
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    static test::MainLoop sLoop;
    const test::Bytes audio = test::MakeFormatChunk(1, 2, 44100, 16) + test::MakeChunk("data", test::Bytes(1000, 7));
    const std::string wave = ToText(test::MakeWave(audio + test::MakeChunk("_PMX", ToBytes(kPacket))));
    const std::string sound = std::string("\xFF\xFB\x90\x00", 4) + std::string(413, 'a');
    // The 26 keeps the zero bytes in the string. The size in the tag, 0x1E or 30, covers the 16
    // bytes after its header of 10 and the 14 zeros added here.
    const std::string id3 = std::string("ID3\x03\0\0\0\0\0\x1ETIT2\0\0\0\x05\0\0\0Song", 26) + std::string(14, '\0');
    return {wave, MakeInterrupted(), ToText(test::MakeWave(audio)), id3 + sound + sound,
            std::string("fLaC....") + kPacket + "sound",
            // Sizes that claim more and less than there is, and two packets of which one has no end.
            WithSize(wave, "\0\0\0\0"), WithSize(wave, "\xFF\xFF\xFF\xFF"), WithSize(wave, "\x20\0\0\0"),
            wave + "no chunk", std::string("fLaC") + std::string(kPacket, 200) + "sound" + kPacket};
}

void fuzz::Read(const std::string&, const std::u16string& inPath) {
    wave::WaveOpenResult result{};
    std::uint16_t tag = 0;
    // The reader is gone at the end of this block, before a title is written to the same file. If
    // none opens, the metadata is still tried.
    if (const auto reader = wave::WaveReader::Open(inPath, result, tag)) {
        std::vector<float> samples(1000);
        std::vector<float*> channels(reader->GetChannelCount());
        // Only the last channel gets a buffer; the pointers of the others stay null, as for
        // channels that nobody wants.
        if (!channels.empty()) channels.back() = samples.data();
        std::int64_t count = 0;
        reader->ReadFloats(0, 1000, channels, count);
        // Reaches 500 samples past the end. With fewer than 500 in the file, the start is negative
        // too: 250 samples give -250.
        reader->ReadFloats(reader->GetSampleCount() - 500, 1000, channels, count);
    }
    const vtb::XmpMetadata::Ptr metadata = new vtb::XmpMetadata;
    bool hasFailed = false;
    metadata->ReadFromFile(inPath, hasFailed, false);
    metadata->GetAlbumArt();
    metadata->SetAudioTitle(u"Another title");
    metadata->WriteToFile(inPath, 0, nullptr);
    // The main function gives each input the same name, so a file left beside this one would be
    // taken for part of the next.
    std::filesystem::remove("input.xmp");
}
