// After a crash, media files that a document read in place are opened again by the format plug-ins.
#include "support/AudioStore.h"
#include "support/FormatFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <gtest/gtest.h>

#include <numeric>

using namespace vtb;
using afs::AudioFileSystem;
using test::Bytes;
using test::operator+;
using vidavad::proplist::PropList;

namespace {

struct MediaRecovery : testing::Test {
    ~MediaRecovery() override { host.Terminate(); }

    AudioFileSystem::FilePtr OpenInPlace(const std::u16string& inPath, int inHandler) {
        FerroFileWrapper file;
        EXPECT_TRUE(host.OpenFile(inPath, FerroHost::GetNativeHandlerID(inHandler), file));
        return CreateVirtualAudioFileFromMediaReader(inPath, file.GetMediaReader());
    }

    test::ManualClock clock;
    test::AudioStore store;
    test::FormatFolder formats;
    FerroHost host;
};

Bytes ReadAll(afs::VirtualAudioFile& inFile) {
    Bytes bytes(static_cast<std::size_t>(inFile.GetLength()));
    EXPECT_EQ(inFile.SeekRead(0, static_cast<std::uint32_t>(bytes.size()), bytes.data()), bytes.size());
    return bytes;
}

TEST_F(MediaRecovery, FilesThatWereReadThroughPlugInsComeBackThroughThem) {
    formats.AddWave();
    test::FerroScript& script = formats.AddScripted("Other");
    script.id = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Aiff).AsUTF8String();
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    host.Initialize(nullptr, {}, {});

    // The samples do not begin where the file does, and fill more than one block.
    Bytes samples(300000);
    std::iota(samples.begin(), samples.end(), std::uint8_t{1});
    const std::u16string wavePath = store.Folder() / "take.wav", otherPath = store.Folder() / "take.scr";
    test::WriteFile(wavePath,
                    test::MakeWave(test::MakeChunk("bext", Bytes(1001)) + test::MakeFormatChunk(1, 2, 48000, 24) +
                                   test::MakeChunk("data", samples)));
    test::WriteFile(otherPath, {'n', 'o', ' ', 'W', 'A', 'V', 'E'});

    PropList wave, other;
    Bytes otherSamples;
    {
        const auto waveFile = OpenInPlace(wavePath, FerroHost::kNativePlugin_Wave);
        const auto otherFile = OpenInPlace(otherPath, FerroHost::kNativePlugin_Aiff);
        EXPECT_EQ(waveFile->GetFormat().GetSampleType(), zodedezezuriz::kAudioSampleType_Int24);
        EXPECT_TRUE(ReadAll(*waveFile) == samples);
        otherSamples = ReadAll(*otherFile);
        EXPECT_EQ(otherSamples.size(), 40000u);
        waveFile->SerializeOut(wave);
        otherFile->SerializeOut(other);
        store.Crash(clock);
    }
    script.Forget();
    ASSERT_TRUE(store.Recover());
    const auto waveFile = AudioFileSystem::AudioFileCreateFromSerialized(wave);
    const auto otherFile = AudioFileSystem::AudioFileCreateFromSerialized(other);
    ASSERT_TRUE(waveFile && otherFile);
    EXPECT_TRUE(ReadAll(*waveFile) == samples);
    EXPECT_TRUE(ReadAll(*otherFile) == otherSamples);
    EXPECT_FALSE(script.GetCommands().empty());
    EXPECT_EQ(test::ReadFile(otherPath).size(), 7u);  // never written to
}

TEST_F(MediaRecovery, WithoutAReaderTheFileIsEmpty) {
    const auto file = CreateVirtualAudioFileFromMediaReader(u"anything", nullptr);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->GetLength(), 0);
}

}  // namespace
