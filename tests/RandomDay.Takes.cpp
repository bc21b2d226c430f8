#include "RandomDay.h"

#include <gtest/gtest.h>

namespace test {

using namespace vtb;

RandomDay::TakePtr RandomDay::PickTake() {
    const TakePtr take = mTakes[static_cast<std::size_t>(Pick(std::ssize(mTakes)))];
    Tell(" ", vidavad::utility::UTF16to8(take->document->GetName()));
    return take;
}

SavedFile& RandomDay::PickFile() {
    SavedFile& file = mFiles[static_cast<std::size_t>(Pick(std::ssize(mFiles)))];
    Tell(" ", file.path.filename().string());
    return file;
}

void RandomDay::AddTake(const TakePtr& inTake) {
    constexpr std::size_t kMostTakes = 6;
    if (mTakes.size() == kMostTakes) Close();
    inTake->document->SetName(u"take " + vidavad::utility::UTF8to16(std::to_string(++mTakeCount)));
    Tell(" -> take ", mTakeCount);
    mTakes.push_back(inTake);
}

void RandomDay::AddResult(const AudioSelection& inAudio, const std::function<bool(const Channels&)>& inIsRight) {
    // The copy of an empty file has no channels. A take may be emptied while its save waits.
    if (inAudio.empty()) {
        EXPECT_TRUE(inIsRight(Channels(2)));
        return;
    }
    const auto document = AudioSourceSequence::Create(u"Result", inAudio, zodedezezuriz::kAudioSampleType_Float32);
    const Channels audio = ReadAll(*document);
    EXPECT_TRUE(inIsRight(audio));
    AddTake({document, audio});
}

void RandomDay::Edit() {
    constexpr std::int64_t kLongest = 200000;
    const TakePtr take = PickTake();
    Disturb(take);
    take->KeepStep();
    mScissors.Edit(*take);
    if (take->GetLength() > kLongest) take->Undo();
}

void RandomDay::Undo() {
    const TakePtr take = PickTake();
    Disturb(take);
    take->Undo();
}

void RandomDay::Redo() {
    const TakePtr take = PickTake();
    Disturb(take);
    take->Redo();
}

void RandomDay::Close() {
    if (mTakes.size() == 1) return;
    const OpenTake* const take = PickTake().get();
    if (IsRecorded(*take)) return;
    std::erase_if(mTakes, [=](const TakePtr& inTake) { return inTake.get() == take; });
    if (take == mPlayback.take.get()) Vanish();
}

/// A save that runs takes nothing of it.
void RandomDay::Label() {
    PickTake()->labels.Change(mRandom);
}

/// While others read it, or replace it.
void RandomDay::LabelFile() {
    SavedFile& file = PickFile();
    if (!std::filesystem::exists(file.path)) return;
    Labels labels;
    labels.Change(mRandom);
    const std::vector<SavedFile::Save> changes = file.BeginChange(labels.DescribePacket());
    const bool isDone = labels.metadata->WriteToFile(file.path.u16string(), 0, nullptr);
    Tell(isDone ? ": done" : ": not done");
    for (const SavedFile::Save& change : changes) file.EndSave(change, isDone);
}

void RandomDay::Check() {
    const TakePtr take = PickTake();
    const Channels audio = ReadAll(*AudioSourceSequence::CreateSnapshot(take->document));  // without room for more
    ExpectSame(audio, take->audio);
    if (take->document->IsGeneratingPeaks()) return;
    for (std::uint64_t i = 0; i < audio.size(); ++i)
        EXPECT_TRUE(HasPeaksOf(*take->document->GetAudioSourceChannel(i), audio[i]));
}

/// No crash brings back what was read in place from a file that is gone.
bool RandomDay::WriteNote() {
    std::vector<Take> takes;
    for (const TakePtr& take : mTakes) {
        const auto isGone = [&](const SavedFile& inFile) {
            return inFile.wasTakenAway && ReadsInPlace(*take->document, inFile.path);
        };
        if (std::ranges::any_of(mFiles, isGone)) continue;
        Tell(" ", vidavad::utility::UTF16to8(take->document->GetName()));
        takes.push_back(*take);
    }
    return mNotebook.Write(takes);
}

}  // namespace test
