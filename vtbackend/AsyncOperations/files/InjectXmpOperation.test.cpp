#include "vtbackend/AsyncOperations/files/InjectXmpOperation.h"

#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <gtest/gtest.h>

#include <functional>

using namespace vtb;
using test::operator+;
using test::ReadTitle;

namespace {

boost::intrusive_ptr<InjectXmpOperation> Inject(
    const std::u16string& inPath, const std::u16string& inTitle, const std::function<void()>& inMeanwhile = [] {}) {
    const boost::intrusive_ptr<XmpMetadata> metadata(new XmpMetadata);
    metadata->SetAudioTitle(inTitle);
    const boost::intrusive_ptr<InjectXmpOperation> operation(new InjectXmpOperation(u"", u"", inPath, metadata, 0));
    operation->ConnectToProgressChangedSignal([&](float, bool) { inMeanwhile(); });
    operation->ProcessStart(true);
    return operation;
}

TEST(InjectXmp, DocumentsGoOnWithTheirAudioAndOverview) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::Bytes samples(1000000);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<std::uint8_t>(i * 2654435761u >> 20);
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", samples)));
    const auto document = test::Open(store.host, path, true).document;
    const auto engineFile = afs::AudioFileSystem::AudioFileOpenWave(path, {}, true);
    store.store.PumpUntil([&] { return !document->IsGeneratingPeaks(); });
    ASSERT_TRUE(document->SavePeakFile(path));
    ASSERT_TRUE(document->PeakFileExists(path));
    const test::Channels audio = test::ReadAll(*document);

    for (const std::u16string& title : {std::u16string(u"Song"), std::u16string(5000, u'x')}) {
        const auto readAll = [&] {
            EXPECT_TRUE(test::ReadAll(*document) == audio);
            test::Bytes read(samples.size());
            EXPECT_EQ(engineFile->SeekRead(0, static_cast<std::uint32_t>(read.size()), read.data()), read.size());
            EXPECT_TRUE(read == samples);
        };
        EXPECT_EQ(Inject(path, title, readAll)->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(ReadTitle(path), title);
    }
    const auto again = test::Open(store.host, path, true).document;
    EXPECT_FALSE(again->IsGeneratingPeaks());
}

TEST(InjectXmp, SaysWhenItCannotBeDone) {
    test::MediaStore store;
    const boost::intrusive_ptr<InjectXmpOperation> operations[] = {
        new InjectXmpOperation(u"", u"", store / "take.wav", nullptr, 0),
        new InjectXmpOperation(u"", u"", u"", new XmpMetadata, 0),
        new InjectXmpOperation(u"", u"", store / "missing.wav", new XmpMetadata, 0x57415620)};
    for (const auto& operation : operations) {
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationError().GetErrorCode(), -1);
        EXPECT_EQ(operation->GetOperationError().GetErrorText(), u"There was a problem saving the metadata.");
    }
    EXPECT_TRUE(store.ListFiles().empty());

    // A sidecar would not be found beside the file's own packet.
    store.formats.AddAu();
    FerroHost::Instance().Initialize(nullptr, {}, {});
    const std::string header(".snd\0\0\0\x18\xFF\xFF\xFF\xFF\0\0\0\3\0\0\xBB\x80\0\0\0\1\0\0", 26);
    test::WriteFile(store / "take.au", test::Bytes(header.begin(), header.end()));
    EXPECT_EQ(Inject(store / "take.au", u"Song")->GetOperationError().GetErrorText(),
              u"The metadata of this file can only be changed by saving the file.");
    EXPECT_EQ(store.ListFiles(), std::vector<std::string>{"take.au"});
    FerroHost::Instance().Terminate();
}

}  // namespace
