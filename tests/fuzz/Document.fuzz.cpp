/// Stored documents, and the overviews that lie beside their audio.
#include "fuzz/Fuzzer.h"
#include "support/Documents.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <filesystem>
#include <fstream>
#include <iterator>

using vidavad::proplist::PropList;
namespace fs = std::filesystem;

namespace {

constexpr std::int64_t kPeakHeader = 20;  // of the file; the first channel's peaks follow

// Takes the bytes as they are. A file that cannot be opened gives an empty string.
std::string ReadText(const char* inName) {
    std::ifstream file(inName, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

vtb::AudioSourceSequence::Ptr MakeDocument() {
    // Static, because the document that is returned outlives this call.
    static test::DocumentStore sStore;
    return test::MakeDocument({test::MakeNoise(600000)});
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    const auto document = MakeDocument();
    PropList list;
    document->SerializeOut(list);
    vidavad::proplist::utils::SavePropList(vidavad::filesupport::File(u"sample.xml"), list);
    // The name is that of the audio, which need not exist; the peaks are read back from sample.pkf
    // beside it.
    document->SavePeakFile(fs::absolute("sample.wav").u16string());
    return {ReadText("sample.xml"), ReadText("sample.pkf")};
}

void fuzz::Read(const std::string&, const std::u16string& inPath) {
    PropList list;
    // Each input goes to both readers, whichever it was made for. One that is no property list
    // simply moves on to the peaks.
    if (vidavad::proplist::utils::LoadPropList(inPath, list)) vtb::AudioSourceSequence::CreateFromSerialized(list);
    try {
        vidavad::filesupport::IPlatformByteStream stream{vidavad::filesupport::File(inPath)};
        // Skips the header, so that damage there cannot keep the peaks from being read. A
        // file_exception counts as a refusal; others leave this function.
        stream.CurPos(kPeakHeader);
        vtb::pk::PeakChannel().LoadFromStream(stream);
    } catch (const vidavad::filesupport::file_exception&) {
        // ended early
    }
}
