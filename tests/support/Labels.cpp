/*
 * Fills labels with random titles, markers and playlists, and puts them into words so that tests
 * can compare two sets as strings. Change stores the same markers twice, in the metadata packet
 * and as RIFF chunks in the settings. DescribePacket and DescribeChunks read the two places
 * separately, so a difference shows which of them went wrong. ReadLabels collects both from a
 * file.
 */
#include "support/Labels.h"

#include "vtbackend/core/Rescaling.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/metadata/RiffMarkers.h"

#include <sstream>

namespace test {

using namespace vtb;
using vidavad::utility::UTF16to8;
using vidavad::utility::UTF8to16;

namespace {

constexpr std::int32_t kRate = 48000;  // in which markers count, whatever that of the audio

void DescribeMarkers(std::ostream& ioText, const std::vector<Marker::Ptr>& inMarkers) {
    for (const Marker::Ptr& marker : inMarkers)
        ioText << ", " << UTF16to8(marker->GetName()) << " at " << marker->GetStart() << " for " << marker->GetLength();
}

}  // namespace

void Labels::Change(std::mt19937& ioRandom) {
    constexpr unsigned kMostMarkers = 5, kLongest = 10000;
    std::vector<Marker::Ptr> markers;
    std::vector<PlayListItem::Ptr> playList;
    // The count is drawn once, before the loop, and lies between 0 and 4, so labels without
    // markers occur too.
    for (auto count = ioRandom() % kMostMarkers; markers.size() < count;) {
        const auto name = UTF8to16("marker " + std::to_string(ioRandom()));
        // Starts lie between 0 and 9999 and lengths between 1 and 10000, so no marker is empty.
        markers.emplace_back(new Marker(name, kMarkerType_Cue, ioRandom() % kLongest, 1 + ioRandom() % kLongest, u""));
        // The item refers to the marker just made, and may ask for 0 to 9 loops.
        playList.emplace_back(new PlayListItem(markers.back(), ioRandom() % 10));
    }
    metadata->SetAudioTitle(UTF8to16("title " + std::to_string(ioRandom())));
    metadata->SetMarkers(markers, kRate);
    // Begins with an empty list, so the settings get nothing but these markers and this playlist.
    FerroAudioFileSettings::MetadataList chunks;
    InsertMarkersIntoRiffData(chunks, markers, playList);
    settings->SetMetadata(chunks);
}

std::string Labels::DescribePacket() const {
    vidavad::UTF16String title;
    metadata->GetAudioTitle(title);
    std::vector<Marker::Ptr> markers;
    metadata->GetPrimaryMarkers(markers, kRate);
    std::ostringstream text;
    text << UTF16to8(title);
    DescribeMarkers(text, markers);
    return text.str();
}

// Together with the packet this reads like "title 7, marker 12 at 300 for 50 | chunks, marker 12
// at 300 for 50, marker 12 3 times". The playlist is told by names and loops alone, so rates do
// not touch it.
std::string Labels::DescribeChunks(int inRate, int inRateOfFile) const {
    FerroAudioFileSettings::MetadataList chunks;
    std::vector<Marker::Ptr> markers;
    std::vector<PlayListItem::Ptr> playList;
    settings->GetMetadata(chunks);
    ExtractMarkersFromRiffData(chunks, markers, playList);
    const auto follow = [=](std::int64_t inPlace) {
        return UpdateValueFromPossibleSampleRateChange(inPlace, inRate, inRateOfFile);
    };
    // Start and length are both converted, each by itself, so rounding may affect them separately.
    for (const Marker::Ptr& marker : markers)
        marker->SetStartAndLength(follow(marker->GetStart()), follow(marker->GetLength()), false);
    std::ostringstream text;
    text << " | chunks";
    DescribeMarkers(text, markers);
    for (const PlayListItem::Ptr& item : playList)
        text << ", " << UTF16to8(item->GetMarker()->GetName()) << " " << item->GetNumLoops() << " times";
    return text.str();
}

// The chunks come from the open file's settings, the packet from the file at the path; both must
// be the same file.
Labels ReadLabels(const FerroFileWrapper& inFile, const std::filesystem::path& inPath) {
    Labels labels;
    inFile.GetSettings(labels.settings);
    labels.settings->KeepMetadata();
    bool hasFailed = false;
    labels.metadata->ReadFromFile(inPath.u16string(), hasFailed, true);
    return labels;
}

}  // namespace test
