/// What a document and its file have beside the audio: a title, markers and a playlist.
#pragma once

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>
#include <random>
#include <string>

namespace vtb {
class FerroFileWrapper;
}

namespace test {

struct Labels {
    void Change(std::mt19937& ioRandom);  // all of them
    std::string Describe() const { return DescribePacket() + DescribeChunks(); }
    /// In a file of audio that was converted since.
    std::string Describe(int inRate, int inRateOfFile) const {
        return DescribePacket() + DescribeChunks(inRate, inRateOfFile);
    }
    std::string DescribePacket() const;  // title and markers
    /// Markers, as most programs know them, and playlist.
    std::string DescribeChunks(int inRate = 0, int inRateOfFile = 0) const;

    vtb::XmpMetadata::Ptr metadata{new vtb::XmpMetadata};
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings{new vtb::FerroAudioFileSettings};
};

/// Of the file that is open there.
Labels ReadLabels(const vtb::FerroFileWrapper& inFile, const std::filesystem::path& inPath);

}  // namespace test
