/*
 * Keeps documents and plain arrays in step: Scissors and OpenTake make each change to both, so
 * that a test can compare them afterwards. Take does the arrays' part, for edits and for what a
 * recording brings, and Exchange swaps whole states of both for undo and redo. Notebook stores
 * documents and arrays under one note, which replaces the old one only after the engine's stored
 * files were brought to disk, and reads them back in another process.
 */
#include "support/Takes.h"

#include "support/DeviceThread.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/NoDisk.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <stdexcept>
#include <utility>

namespace test {

using namespace vtb;
using vidavad::filesupport::File;
using vidavad::filesupport::NoDisk;
using vidavad::proplist::PropList;

void Take::Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inAudio) {
    for (std::size_t i = 0; i < inAudio.size(); ++i) {
        Samples& samples = audio[i];
        samples.erase(samples.begin() + inStart, samples.begin() + inEnd);
        samples.insert(samples.begin() + inStart, inAudio[i].begin(), inAudio[i].end());
        if (!recording) continue;
        std::int64_t& next = recording->next[i];
        const std::int64_t end = inStart + std::ssize(inAudio[i]);
        // When 100 to 200 gives way to 30 samples, the new part ends at 130: a next of 50 stays,
        // 150 falls back to 130, and 250 moves with the audio around it to 180.
        next = next < inEnd ? std::min(next, end) : next + end - inEnd;
    }
    Pad();
}

void Take::Pad() {
    // Needs at least one channel, as the maximum of an empty range is undefined.
    const std::size_t length = std::ranges::max(audio, {}, &Samples::size).size();
    for (Samples& samples : audio) samples.resize(length);
}

void Take::Record() {
    const Recording::Input& input = *recording->input;
    const std::int64_t count = input.count - recording->count;
    for (std::size_t c = 0; c < audio.size() && count > 0; ++c) {
        std::int64_t& next = recording->next[c];
        // Never shortens the channel: recording over the middle of longer audio leaves the rest
        // behind it.
        audio[c].resize(static_cast<std::size_t>(std::max(next + count, std::ssize(audio[c]))));
        for (std::int64_t i = recording->count; i < input.count; ++i)
            audio[c][static_cast<std::size_t>(next++)] = DeviceThread::GetSaid(c, input.start + i);
    }
    Pad();
    recording->count = input.count;
    // Comes last, since input refers into what the recording holds.
    if (input.hasEnded) recording.reset();
}

OpenTake::Step OpenTake::MakeStep() const {
    Step step{document->GetAudioFormat(), {}, audio, recording};
    document->CopyAllBlocksInTimeRange(step.selection, 0, GetLength());
    return step;
}

void OpenTake::KeepStep() {
    constexpr std::size_t kMostSteps = 10;
    steps.push_back(MakeStep());
    if (steps.size() > kMostSteps) steps.erase(steps.begin());
    undone.clear();
}

void OpenTake::Exchange(std::vector<Step>& ioFrom, std::vector<Step>& ioTo) {
    if (ioFrom.empty()) return;
    // While something is recorded, a step that knows no recording, or another one, would cut it
    // off, so it stays in its list.
    if (recording && (!ioFrom.back().recording || ioFrom.back().recording->input != recording->input)) return;
    if (document->IsFormatHeld() && ioFrom.back().format != document->GetAudioFormat()) return;
    const NoDisk window(NoDisk::kMoment);
    // The present state goes to the other list before anything changes, so that the opposite call
    // can bring it back.
    ioTo.push_back(MakeStep());
    const Step step = std::move(ioFrom.back());
    ioFrom.pop_back();
    // GetLength still tells the old length here, because the arrays are exchanged only below; that
    // is the range which has to be replaced.
    EXPECT_TRUE(step.format == document->GetAudioFormat() ? document->ReplaceAudio(0, GetLength(), step.selection)
                                                          : document->SetNewFormat(step.format, step.selection));
    audio = step.audio;
    recording = step.recording;
    // The step knows only what had come by then. If that was 500 samples and the input has 800
    // now, this puts the other 300 into the arrays again.
    if (recording) Record();
}

bool ReadsInPlace(const AudioSourceSequence& inDocument, const std::filesystem::path& inPath) {
    bool isRead = false;
    for (auto channel = inDocument.ChannelBegin(); channel != inDocument.ChannelEnd(); ++channel) {
        const PieceTable pieces = channel->second->GetPieces();
        pieces.ForEach(0, pieces.GetLength(), [&](std::int64_t, const Piece& inPiece) {
            const auto file = inPiece.source ? inPiece.source->GetFile() : nullptr;
            isRead |= file && file->GetVirtualFilename() == inPath.u16string();
        });
    }
    return isRead;
}

Channels Cut(const Channels& inAudio, std::int64_t inStart, std::int64_t inCount) {
    Channels part;
    for (const Samples& samples : inAudio) {
        // Of 100 samples, a cut of 20 from 90 copies 10 and adds 10 zeros; one from 150 is moved
        // to 100, copies nothing and is all silence.
        const std::int64_t start = std::min(inStart, std::ssize(samples));
        part.emplace_back(samples.begin() + start, samples.begin() + std::min(start + inCount, std::ssize(samples)));
        part.back().resize(static_cast<std::size_t>(inCount));
    }
    return part;
}

// Lengths aren't stored, so all channels need the same one for ReadArrays to find where each
// begins.
void WriteArrays(const std::filesystem::path& inPath, const Channels& inAudio) {
    std::ofstream file(inPath, std::ios::binary);
    const std::uint64_t count = inAudio.size();
    file.write(reinterpret_cast<const char*>(&count), sizeof(count));
    for (const Samples& samples : inAudio)
        file.write(reinterpret_cast<const char*>(samples.data()), std::ssize(samples) * 4);
}

Channels ReadArrays(const std::filesystem::path& inPath) {
    std::ifstream file(inPath, std::ios::binary);
    std::uint64_t count = 0;
    file.read(reinterpret_cast<char*>(&count), sizeof(count));
    // In a file of 808 bytes with two channels, 800 bytes are 200 samples, 100 for each. Without
    // the maximum, a file of no channels would divide by zero.
    Channels audio(
        count, Samples((std::filesystem::file_size(inPath) - sizeof(count)) / 4 / std::max<std::uint64_t>(count, 1)));
    for (Samples& samples : audio) file.read(reinterpret_cast<char*>(samples.data()), std::ssize(samples) * 4);
    return audio;
}

bool Notebook::Write(const std::vector<Take>& inTakes) {
    std::vector<AudioSourceSequence::Ptr> documents;
    std::vector<std::filesystem::path> arrays;
    PropList note;
    for (const Take& take : inTakes) {
        documents.push_back(AudioSourceSequence::CreateByCopy(take.document, u"Noted", false, false));
        const std::string name = vidavad::utility::UTF16to8(vidavad::utility::Guid::CreateUnique().AsString());
        arrays.push_back(mFolder / name);
        WriteArrays(arrays.back(), take.audio);
        documents.back()->SerializeOut(*note.NewSubList(name));
    }
    // The old note and its arrays are untouched so far, as the new arrays have names of their own.
    if (!afs::AudioFileSystem::BringStoredFilesToDisk()) return false;
    vidavad::filesupport::SafeSave save(File((mFolder / "note.xml").u16string()));
    vidavad::proplist::utils::SavePropList(save.GetTempFile(), note);
    save.Commit();
    mDocuments = std::move(documents);
    // The old arrays go only after the commit, since until then the note on disk names them.
    for (const std::filesystem::path& path : std::exchange(mArrays, std::move(arrays))) std::filesystem::remove(path);
    return true;
}

std::vector<Take> Notebook::Read() {
    std::vector<Take> takes;
    const File file((mFolder / "note.xml").u16string());
    if (!file.Exists()) return takes;
    PropList note;
    EXPECT_TRUE(vidavad::proplist::utils::LoadPropList(file, note));
    for (const auto& key : note.GetKeys()) {
        vidavad::UTF16String reason;
        const auto document = AudioSourceSequence::CreateFromSerialized(*note.GetSubList(key), &reason);
        if (!document) throw std::runtime_error("a noted document is lost: " + vidavad::utility::UTF16to8(reason));
        document->RescanPeakForCrashRecovery();
        mDocuments.push_back(AudioSourceSequence::CreateByCopy(document, u"Noted", false, false));
        mArrays.push_back(mFolder / key.c_str());
        takes.push_back({document, ReadArrays(mArrays.back())});
    }
    return takes;
}

// With both ends given, different lengths compare as unequal and nothing is read past an end. A
// NaN is near nothing, not even another NaN.
bool AreNear(const Channels& inLeft, const Channels& inRight, float inTolerance) {
    const auto isNear = [=](float inA, float inB) { return std::fabs(inA - inB) <= inTolerance; };
    return std::equal(inLeft.begin(), inLeft.end(), inRight.begin(), inRight.end(),
                      [&](const Samples& inA, const Samples& inB) {
                          return std::equal(inA.begin(), inA.end(), inB.begin(), inB.end(), isNear);
                      });
}

// inBelow must be at least 1, for the distribution doesn't allow a range from 0 to -1.
std::int64_t Scissors::Pick(std::int64_t inBelow) {
    return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
}

void Scissors::Edit(Take& ioTake) {
    const NoDisk window(NoDisk::kMoment);
    const std::int64_t length = ioTake.GetLength();
    // Both may be the length itself: of 10 samples, start 7 lets Pick give 0 to 3, so end is 7 to
    // 10. An empty range at the end makes a paste append.
    const std::int64_t start = Pick(length + 1), end = start + Pick(length - start + 1);
    const std::int64_t kind = Pick(4);
    if (kind == 0 && start < end) {
        ioTake.document->CopyAllBlocksInTimeRange(mClipboard, start, end);
        mCopied.clear();
        for (const Samples& samples : ioTake.audio)
            mCopied.emplace_back(samples.begin() + start, samples.begin() + end);
    } else if (kind == 1 && !mCopied.empty()) {
        AudioSelection audio;
        CopySelection(mClipboard, audio);
        SetStartOffsetOfSelection(audio, start);
        const bool fits = audio.begin()->second.sampleRate == ioTake.document->GetSampleRate() &&
                          mCopied.size() <= ioTake.audio.size();
        EXPECT_EQ(ioTake.document->ReplaceAudio(start, end, audio), fits);
        if (fits) ioTake.Replace(start, end, mCopied);
    } else if (kind == 2) {
        EXPECT_TRUE(ioTake.document->AddSilence(start, start + 1000, false));
        ioTake.Replace(start, start, Channels(ioTake.audio.size(), Samples(1000)));
    } else if (kind == 3) {
        EXPECT_TRUE(ioTake.document->RemoveAudio(start, end, true));
        // Empty channels, not none: Replace goes through the channels it is given, so with none it
        // would cut nothing.
        ioTake.Replace(start, end, Channels(ioTake.audio.size()));
    }
}

void Scissors::EmptyClipboard() {
    mClipboard.clear();
    mCopied.clear();
}

}  // namespace test
