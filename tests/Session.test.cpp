// Whole editing sessions. Each document has plain arrays beside it that get the same edits, and must hold the same
// audio after whatever happens to the files below it.
#include "support/Documents.h"
#include "support/FullDisk.h"
#include "support/MediaStore.h"
#include "support/Takes.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>

using namespace vtb;
using afs::AudioFileSystem;
using test::Bytes;
using test::Channels;
using test::Samples;
using test::Take;
using test::operator+;

namespace {

constexpr float k16BitStep = 1 / 32768.0f;

class Session : public testing::TestWithParam<unsigned> {
protected:
    Session() {
        mFormats.AddWave();
        mHost.Initialize(nullptr, {}, {});
    }

    std::int64_t Pick(std::int64_t inBelow) {
        return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
    }

    /// Writes a stereo file of 16 bits, and opens it in place.
    Take RecordAndOpen(const std::u16string& inPath) {
        Channels audio(2, Samples(static_cast<std::size_t>(1 + Pick(70000))));
        Bytes data;
        for (std::size_t i = 0; i < audio[0].size(); ++i) {
            for (Samples& samples : audio) {
                const std::int64_t value = Pick(65536) - 32768;
                samples[i] = static_cast<float>(value) / 32768.0f;
                test::Append(data, static_cast<std::uint64_t>(value), 2);
            }
        }
        test::WriteFile(inPath, test::MakeWave(test::MakeFormatChunk(1, 2, 48000, 16) + test::MakeChunk("data", data)));
        FerroFileWrapper file;
        EXPECT_TRUE(mHost.OpenFile(inPath, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), file));
        const auto source = CreateVirtualAudioFileFromMediaReader(inPath, file.GetMediaReader());
        return {AudioSourceSequence::Create(u"Take", source, u""), std::move(audio)};
    }

    void Check(const Take& inTake) {
        mStore.PumpUntil([&] { return !inTake.document->IsGeneratingPeaks(); });
        EXPECT_TRUE(test::ReadAll(*inTake.document) == inTake.audio);
        for (std::uint64_t i = 0; i < 2; ++i)
            EXPECT_TRUE(test::HasPeaksOf(*inTake.document->GetAudioSourceChannel(i), inTake.audio[i]));
    }

    Channels ReadFile(const std::u16string& inPath) {
        const auto document = test::Open(mHost, inPath).document;
        return document->GetDuration() > 0 ? test::ReadAll(*document) : Channels(2);
    }

    std::mt19937 mRandom{GetParam()};
    test::ManualClock mClock;
    test::FormatFolder mFormats;
    test::EndingHost mHost;
    test::DocumentStore mStore;
    test::Scissors mScissors{mRandom};
};

TEST_P(Session, KeepsItsAudioWhenAFileIsReplacedAndAfterACrash) {
    const std::u16string path = mStore.Folder() / "take.wav";
    std::vector<Take> takes{RecordAndOpen(path), RecordAndOpen(mStore.Folder() / "other.wav")};
    const auto work = [&] {
        for (int i = 0; i < 30; ++i) mScissors.Edit(takes[static_cast<std::size_t>(Pick(std::ssize(takes)))]);
        for (const Take& take : takes) Check(take);
    };
    work();
    ASSERT_TRUE(AudioFileSystem::FlushByFilename(path));
    takes.push_back(RecordAndOpen(path));  // over what the first take, and what was copied from it, read until now
    work();

    std::vector<vidavad::proplist::PropList> saved(takes.size());
    for (std::size_t i = 0; i < takes.size(); ++i) takes[i].document->SerializeOut(saved[i]);
    mStore.Crash(mClock);
    mScissors.EmptyClipboard();
    ASSERT_TRUE(mStore.Recover());
    for (std::size_t i = 0; i < takes.size(); ++i) {
        takes[i].document = AudioSourceSequence::CreateFromSerialized(saved[i]);
        ASSERT_TRUE(takes[i].document);
        takes[i].document->RescanPeakForCrashRecovery();
        Check(takes[i]);
    }
    work();
}

TEST_P(Session, IsSavedOverTheFileThatItReadsWhateverComesBetween) {
    const std::u16string path = mStore.Folder() / "take.wav";
    Take take = RecordAndOpen(path);
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(take.document->GetAudioFormat());
    Channels saved = take.audio;
    for (int round = 0; round < 12; ++round) {
        SCOPED_TRACE(round);
        const Channels before = take.audio;
        AudioSelection undo;
        take.document->CopyAllBlocksInTimeRange(undo, 0, take.document->GetDuration());
        for (int i = 0; i < 3; ++i) mScissors.Edit(take);

        const test::ExportPtr save = test::MakeSave(mHost, {take.document, settings}, path);
        const std::int64_t trouble = Pick(3);
        const test::ProgressWatch watch(*save, trouble == 1 ? static_cast<int>(Pick(8)) : -1);
        {
            std::optional<test::FullDisk> disk;
            if (trouble == 2) disk.emplace(Pick(500000));
            save->ProcessStart(true);
        }
        EXPECT_TRUE(save->DidSaveComplete() || trouble != 0);
        const Channels file = ReadFile(path);
        if (save->DidSaveComplete()) {
            EXPECT_TRUE(test::AreNear(file, take.audio, k16BitStep));  // silence that was put in has dither there
            saved = file;
        }
        EXPECT_TRUE(file == saved);
        Check(take);

        if (Pick(3) == 0) {  // a document that reads the file again; the clipboard still has audio of older ones
            take = {test::Open(mHost, path, true).document, saved};
        } else if (!before[0].empty() && Pick(2) == 0) {
            EXPECT_TRUE(take.document->ReplaceAudio(0, take.document->GetDuration(), undo));
            take.audio = before;
            Check(take);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, Session, testing::Range(1u, 6u));

}  // namespace
