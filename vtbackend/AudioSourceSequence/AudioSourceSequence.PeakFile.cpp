#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/peaks/PeakFileMark.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <exception>

namespace vtb {

using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

// A peak file stands beside its audio file, as "Take 1.pkf" beside "Take 1.wav". Little-endian, without padding:
//
//     u32 magic            6B 24 21 00
//     i64 duration         sample frames of the document
//     u64 channels
//     for each channel, in the order of the document: its peaks (PeakData.cpp)
//     the mark of the recording (PeakFileMark.h)

namespace {

constexpr std::uint32_t kMagic = 0x0021246B;
constexpr std::int64_t kSmallestDuration = pk::PeakChannel::GetPeakBlockSize() * 2000;  // shorter ones scan at once

template <class T>
void Write(vidavad::filesupport::OPlatformByteStream& ioStream, T inValue) {
    ioStream.WriteBlock(&inValue, sizeof(inValue));
}

template <class T>
T Read(vidavad::filesupport::IPlatformByteStream& ioStream) {
    T value;
    ioStream.ReadBlock(&value, sizeof(value));
    return value;
}

bool WritePeaks(const File& inTarget, const File& inRecording, std::int64_t inDuration,
                const std::vector<pk::PeakChannel>& inChannels) {
    if (inTarget.Parent().FullPath().size() <= 1) return false;
    try {
        vidavad::filesupport::DeleteLink(inTarget);
        vidavad::filesupport::ReplaceFile(inTarget, [&](const File& inNew) {
            vidavad::filesupport::OPlatformByteStream stream(inNew);
            Write(stream, kMagic);
            Write(stream, inDuration);
            Write(stream, std::uint64_t{inChannels.size()});
            for (const pk::PeakChannel& channel : inChannels) channel.WriteToStream(stream);
            stream.Close();
            if (inRecording.Exists()) pk::MarkPeakFile(inNew, inRecording);
        });
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void TraceLoadError(const vidavad::UTF16String& inPath, const file_exception& inError) {
    static vidavad::debug::TraceSite site("vtb.AudioSourceSequence", 0);
    if (site.Enabled()) {
        site.Write("Exception caught during LoadPeakFile(\"" + vidavad::utility::UTF16to8(inPath) +
                   "\"): " + inError.what());
    }
}

}  // namespace

vidavad::UTF16String AudioSourceSequence::GetPeakFilename(const vidavad::UTF16String& inAudioPath) {
    if (inAudioPath.empty()) return {};
    const File audio(inAudioPath);
    return File(audio.Parent(), audio.GetTitle() + u".pkf").FullPath();
}

bool AudioSourceSequence::PeakFileExists(const vidavad::UTF16String& inAudioPath) const {
    vidavad::UTF16String path = inAudioPath;
    if (path.empty()) {
        const ReadLock lock(mChannelMapLock);  // not while the disk is asked
        path = mRecordingPath;
    }
    return !path.empty() && File(GetPeakFilename(path)).Exists();
}

/// Writes copies of the peaks, which share their memory, so that nobody waits for the disk.
bool AudioSourceSequence::SavePeakFile(const vidavad::UTF16String& inAudioPath) {
    if (mDuration < kSmallestDuration) return true;
    vidavad::UTF16String path;
    std::int64_t duration = 0;
    std::vector<pk::PeakChannel> channels;
    {
        const EditLock lock(mChannelMapLock);
        if (!inAudioPath.empty()) mRecordingPath = inAudioPath;
        path = mRecordingPath;
        duration = mDuration;
        channels.reserve(mChannels.size());
        // Without its peaks the file is refused later. Outdated ones would be taken for those of the audio.
        for (const auto& [index, channel] : mChannels)
            channels.push_back(channel->CountOutdatedPeakData() == 0 ? *channel->GetPeakChannel() : pk::PeakChannel());
    }
    return WritePeaks(File(GetPeakFilename(path)), File(path), duration, channels);
}

/// Before anybody else has the document. Refuses what belongs to another recording, or does not fit it; the channels
/// then have no peaks.
bool AudioSourceSequence::LoadPeakFile(const vidavad::UTF16String& inAudioPath) {
    if (inAudioPath.empty()) return false;
    mRecordingPath = inAudioPath;
    try {
        const File file(GetPeakFilename(inAudioPath));
        if (file.Exists() && pk::IsPeakFileOf(file, File(inAudioPath)) && ReadPeaks(file)) return true;
    } catch (const std::exception&) {
    }
    for (const auto& [index, channel] : mChannels) channel->GetPeakChannel()->Clear();
    return false;
}

bool AudioSourceSequence::ReadPeaks(const File& inFile) {
    try {
        vidavad::filesupport::IPlatformByteStream stream(inFile);
        if (Read<std::uint32_t>(stream) != kMagic || Read<std::int64_t>(stream) != mDuration ||
            Read<std::uint64_t>(stream) != mChannels.size()) {
            return false;
        }
        for (const auto& [index, channel] : mChannels) channel->GetPeakChannel()->LoadFromStream(stream);
    } catch (const file_exception& error) {
        TraceLoadError(inFile.FullPath(), error);
        return false;
    }
    return HasWholeOverview();
}

}  // namespace vtb
