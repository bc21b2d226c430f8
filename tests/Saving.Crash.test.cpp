// A file that is edited and saved again and again by a process that is killed somewhere on its way: it is always the
// whole file of one save.
#include "support/ChildProcess.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

using namespace vtb;
using test::operator+;

namespace {

constexpr std::int64_t kFrames = 150000;

/// Each round moves some audio from the start of the file to its end.
void SaveUntilKilled(const std::string& inFolder) {
    ::setenv("TMPDIR", inFolder.c_str(), 1);  // nobody else would clean up
    test::MediaStore store;
    const std::u16string path = vidavad::filesupport::FromNativePath(inFolder + "/take.wav");
    for (;;) {
        const test::OpenedMedia take = test::Open(store.host, path, true);
        ASSERT_EQ(take.document->GetDuration(), kFrames);
        AudioSelection start;
        take.document->CopyAllBlocksInTimeRange(start, 0, 1000);
        take.document->RemoveAudio(0, 1000, true);
        SetStartOffsetOfSelection(start, kFrames - 1000);
        take.document->AddAudio(start, false);
        const test::ExportPtr save = test::MakeSave(store.host, take, path);
        save->ConnectToProgressChangedSignal([](float, bool) { test::ChildProcess::TellStep(); });
        save->ProcessStart(true);
        ASSERT_TRUE(save->DidSaveComplete());
        test::ChildProcess::TellStep();
        store.store.Pump();
    }
}

TEST(SavingCrash, LeavesTheWholeFileOfOneSave) {
    if (test::ChildProcess::IsInside()) return SaveUntilKilled(test::ChildProcess::Argument());

    const test::TempFolder folder;
    test::MediaStore store;
    const std::u16string path = folder / "take.wav";
    test::Bytes samples;
    for (std::uint32_t i = 0; i < kFrames; ++i) test::Append(samples, i * 2654435761u >> 8, 2);
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples)));
    const test::Samples first = test::ReadAll(*test::Open(store.host, path).document)[0];

    for (const int steps : {1, 2, 3, 4, 5, 6, 7, 9, 11, 14, 18, 23}) {
        test::ChildProcess child(folder.Path());
        for (int i = 0; i < steps; ++i) ASSERT_TRUE(child.HearStep()) << "the process ended by itself";
        child.Kill();
        test::Samples audio = test::ReadAll(*test::Open(store.host, path).document)[0];
        ASSERT_EQ(audio.size(), first.size());
        for (int moved = 0; moved < kFrames / 1000 && audio != first; ++moved)
            std::rotate(audio.begin(), audio.end() - 1000, audio.end());
        EXPECT_TRUE(audio == first);
    }
    // The next save takes away what the killed ones left.
    EXPECT_TRUE(test::Save(store.host, test::Open(store.host, path), path)->DidSaveComplete());
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path()))
        EXPECT_FALSE(entry.path().filename().string().starts_with("~$")) << entry.path();
}

}  // namespace
