#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/AudioFormatSerialization.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

// docs/stored-documents.md shows the stored form.

namespace vtb {

using vidavad::proplist::PropList;

namespace {

constexpr std::uint32_t kVersion = 1;  // grows with each change that earlier versions would take for something else
constexpr char kSources[] = "AudioSources";

std::string GetChannelKey(std::size_t inNumber) {
    return "SourceChannels_" + std::to_string(inNumber);
}

std::string GetTakeKey(std::size_t inNumber) {
    return "Take_" + std::to_string(inNumber);
}

std::string GetSourceKey(std::uint32_t inNumber) {
    return "AudioSource_" + std::to_string(inNumber);
}

/// Writes what the pieces of all channels read: each file once, however many pieces and channels read it.
class SourceWriter {
public:
    explicit SourceWriter(PropList& outList) : mList(outList) {}

    std::uint32_t GetNumber(const AudioSource& inSource) {
        const void* const file = inSource.GetFile().get();
        const auto next = static_cast<std::uint32_t>(mNumbers.size());
        const auto [entry, isNew] = mNumbers.emplace(file ? file : &inSource, next);
        if (isNew) inSource.SerializeOut(*mList.NewSubList(GetSourceKey(next)));
        return entry->second;
    }

private:
    PropList& mList;
    std::map<const void*, std::uint32_t> mNumbers;
};

void WritePieces(const PieceTable& inPieces, SourceWriter& ioSources, PropList& outChannel) {
    std::vector<std::int64_t> starts, ends, offsets;
    std::vector<std::uint32_t> sources, sourceChannels;
    inPieces.ForEach(0, inPieces.GetLength(), [&](std::int64_t inStart, const Piece& inPiece) {
        if (!inPiece.source) return;
        starts.push_back(inStart);
        ends.push_back(inStart + inPiece.length);
        offsets.push_back(inPiece.sourceOffset);
        sources.push_back(ioSources.GetNumber(*inPiece.source));
        sourceChannels.push_back(static_cast<std::uint32_t>(inPiece.source->GetCurrentChannelIndex()));
    });
    outChannel.SetValue("Start", starts);
    outChannel.SetValue("End", ends);
    outChannel.SetValue("SourceSampleOffset", offsets);
    outChannel.SetValue("AudioSource", sources);
    outChannel.SetValue("SourceChannel", sourceChannels);
}

void WriteTake(const RunningTake& inTake, SourceWriter& ioSources, PropList& outTake) {
    outTake.SetValue("Start", inTake.end);
    outTake.SetValue("SourceSampleOffset", inTake.count);
    outTake.SetValue("AudioSource", ioSources.GetNumber(*inTake.source));
    outTake.SetValue("SourceChannel", static_cast<std::uint32_t>(inTake.source->GetCurrentChannelIndex()));
    if (inTake.loop.end <= inTake.loop.start) return;
    outTake.SetValue("LoopStart", inTake.loop.start);
    outTake.SetValue("LoopEnd", inTake.loop.end);
}

/// Restores what pieces read, with silence in the place of what is missing: one file that is away must not take the
/// others along.
class SourceReader {
public:
    explicit SourceReader(const PropList& inDocument) : mList(inDocument.GetSubList(kSources)) {}

    AudioSource::Ptr Get(std::uint32_t inNumber, std::uint32_t inChannel) {
        AudioSource::Ptr& source = mSources[{inNumber, inChannel}];
        if (source) return source;
        const auto [file, isNew] = mFiles.try_emplace(inNumber);
        if (isNew) file->second = Restore(mList ? mList->GetSubList(GetSourceKey(inNumber)) : nullptr);
        const std::uint64_t channels = file->second->GetNumAvailableChannels();
        source =
            channels == 1 || inChannel < channels ? AudioSource::Create(file->second, inChannel) : Restore(nullptr);
        return source;
    }
    bool IsAnyMissing() const { return mIsAnyMissing; }
    bool IsAnyThere() const { return mIsAnyThere; }  // silence is always there, and doesn't count

private:
    AudioSource::Ptr Restore(const PropList* inSource) {
        if (AudioSource::Ptr source = inSource ? AudioSource::CreateFromSerialized(*inSource) : nullptr) {
            mIsAnyThere = mIsAnyThere || source->GetFile();
            return source;
        }
        mIsAnyMissing = true;
        return CreateMissingAudioSource(inSource ? *inSource : PropList());
    }

    const PropList* const mList;
    std::map<std::uint32_t, AudioSource::Ptr> mFiles;  // by number, for any of their channels
    std::map<std::pair<std::uint32_t, std::uint32_t>, AudioSource::Ptr> mSources;
    bool mIsAnyThere = false, mIsAnyMissing = false;
};

/// False when no block can be like that. Of a recording the last moments may be missing.
bool PutBlock(std::int64_t inStart, std::int64_t inEnd, std::int64_t inOffset, const AudioSource::Ptr& inSource,
              AudioSourceBlockMap& ioBlocks) {
    const bool isSound = inStart >= 0 && inStart < inEnd && inEnd <= kLastPosition && inOffset >= -kLastPosition &&
                         inOffset <= kLastPosition;
    if (!isSound) return false;
    const std::int64_t count = inSource->GetSampleCount();
    const std::int64_t end = inEnd - (std::max(inOffset + inEnd - inStart, count) - count);
    if (inStart < end)
        ioBlocks.insert_or_assign(ioBlocks.end(), inStart, AudioSourceBlock::Create(inStart, end, inOffset, inSource));
    return true;
}

bool ReadPieces(const PropList& inChannel, SourceReader& ioSources, AudioSourceBlockMap& outBlocks) {
    std::vector<std::int64_t> starts, ends, offsets;
    std::vector<std::uint32_t> sources, sourceChannels;
    if (!inChannel.GetValue("Start", starts)) return false;
    const std::size_t count = starts.size();
    if (!inChannel.GetValue("End", ends) || ends.size() != count ||
        !inChannel.GetValue("SourceSampleOffset", offsets) || offsets.size() != count ||
        !inChannel.GetValue("AudioSource", sources) || sources.size() != count ||
        !inChannel.GetValue("SourceChannel", sourceChannels) || sourceChannels.size() != count)
        return false;
    for (std::size_t i = 0; i < count; ++i)
        if (!PutBlock(starts[i], ends[i], offsets[i], ioSources.Get(sources[i], sourceChannels[i]), outBlocks))
            return false;
    return true;
}

/// The take went on after the document was stored. In a loop each pass goes over the one before: its length is all that
/// is left of them.
void PutLastMoments(const PropList& inTake, SourceReader& ioSources, AudioSourceChannel& ioChannel) {
    std::int64_t start = 0, offset = 0;
    std::uint32_t number = 0, sourceChannel = 0;
    if (!inTake.GetValue("Start", start) || !inTake.GetValue("SourceSampleOffset", offset) ||
        !inTake.GetValue("AudioSource", number) || !inTake.GetValue("SourceChannel", sourceChannel))
        return;
    const AudioSource::Ptr source = ioSources.Get(number, sourceChannel);
    if (!source->GetFile()) return;
    source->GetFile()->UpdateLengthToMaxAvailable();
    const std::int64_t count = source->GetSampleCount();
    if (start < 0 || start > kLastPosition || offset < 0 || offset >= count) return;
    ioChannel.ExtendSilence(start);
    std::int64_t loopStart = 0, loopEnd = 0;
    const bool loops = inTake.GetValue("LoopStart", loopStart) && inTake.GetValue("LoopEnd", loopEnd) &&
                       loopStart >= 0 && loopStart < loopEnd && start <= loopEnd && loopEnd <= kLastPosition;
    const auto put = [&](std::int64_t inStart, std::int64_t inMost) {
        const std::int64_t end = inStart + std::min(count - offset, inMost);
        if (inStart < end) ioChannel.AddAudioSourceBlock(AudioSourceBlock::Create(inStart, end, offset, source), true);
        offset += end - inStart;
    };
    if (!loops) return put(start, kLastPosition);
    put(start, loopEnd - start);
    const std::int64_t length = loopEnd - loopStart, passed = std::max<std::int64_t>(count - offset - length, 0);
    offset += passed;
    put(loopStart + passed % length, length - passed % length);
    put(loopStart, length);
}

AudioSourceChannel::Ptr ReadChannel(const PropList& inList, SourceReader& ioSources) {
    const AudioSourceChannel::Ptr channel = AudioSourceChannel::CreateWithoutAudio(inList);
    AudioSourceChannelSelectionInfo audio;
    audio.blocks.reset(new AudioSourceBlockMap);
    if (!channel || !ReadPieces(inList, ioSources, *audio.blocks)) return nullptr;
    // A take may have lost its last moments before what follows it: then these are silent.
    if (!audio.blocks->empty()) channel->ExtendSilence(audio.blocks->begin()->first);
    channel->AddAudioSourceBlocks(audio, false);
    for (std::size_t i = 0; const PropList* const take = inList.GetSubList(GetTakeKey(i)); ++i)
        PutLastMoments(*take, ioSources, *channel);
    return channel;
}

}  // namespace

void AudioSourceSequence::SerializeOut(PropList& outList) const {
    zodedezezuriz::AudioFormat format;
    std::vector<std::tuple<AudioSourceChannel::Ptr, PieceTable, std::vector<RunningTake>>> channels;
    {
        const ReadLock lock(mChannelMapLock);  // not while files are asked, which may be written just now
        format = GetAudioFormat();
        for (const auto& [index, channel] : mChannels)
            channels.emplace_back(channel, channel->GetPieces(), channel->GetTakes());
    }
    outList.Clear();
    outList.SetValue("Version", kVersion);
    outList.SetValue("Name", GetName());
    AudioFormat_SerializeOut(format, *outList.NewSubList("Format"));
    SourceWriter sources(*outList.NewSubList(kSources));
    for (std::size_t i = 0; i < channels.size(); ++i) {
        const auto& [channel, pieces, takes] = channels[i];
        PropList& list = *outList.NewSubList(GetChannelKey(i));
        list.SetValue("ChannelIndex", static_cast<std::int32_t>(i));  // its own is that of where it was copied from
        list.SetValue("ChannelLabel", static_cast<std::uint32_t>(channel->GetChannelLabel()));
        list.SetValue("SampleRate", static_cast<std::int32_t>(channel->GetSampleRate()));
        WritePieces(pieces, sources, list);
        for (std::size_t j = 0; j < takes.size(); ++j) WriteTake(takes[j], sources, *list.NewSubList(GetTakeKey(j)));
    }
    afs::AudioFileSystem::BringStoredFilesToDisk();  // whoever stores this relies on it from then on
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateFromSerialized(const PropList& inList,
                                                                   vidavad::UTF16String* outReason) {
    const auto refuse = [&](const vidavad::UTF16String& inReason) {
        if (outReason) *outReason = inReason;
        return nullptr;
    };
    std::uint32_t version = 0;
    if (inList.GetValue("Version", version) && version > kVersion) {
        afs::AudioFileSystem::LeaveAudioToNextRun();
        return refuse(vidavad::ZString(
            "$$$/VtBackEnd/AudioSourceSequence/LaterVersion=The document was stored by a later version."));
    }
    const vidavad::UTF16String damaged = vidavad::ZString(
        "$$$/VtBackEnd/AudioSourceSequence/DamagedStoredForm=What was stored of the document is damaged.");
    vidavad::UTF16String name;
    const PropList* const formatList = inList.GetSubList("Format");
    if (!inList.GetValue("Name", name) || !formatList) return refuse(damaged);
    zodedezezuriz::AudioFormat format;
    AudioFormat_SerializeIn(*formatList, format);
    const Ptr document = new AudioSourceSequence(name, format, true);

    bool isWhole = true;
    SourceReader sources(inList);
    for (std::size_t i = 0; const PropList* const list = inList.GetSubList(GetChannelKey(i)); ++i)
        isWhole = document->AddAudioSourceChannel(ReadChannel(*list, sources)) && isWhole;
    if (sources.IsAnyMissing()) afs::AudioFileSystem::PostFileIOError();
    if (!isWhole) return refuse(damaged);
    document->PadSilence();                               // those that weren't recorded
    if (sources.IsAnyMissing() && !sources.IsAnyThere())  // all of it may come back another time
        return refuse(
            vidavad::ZString("$$$/VtBackEnd/AudioSourceSequence/MissingAudio=The audio of the document is not there."));
    return document;
}

}  // namespace vtb
