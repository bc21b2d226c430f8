// From a disc into documents, and from these to a disc again.

#include "support/DiscImage.h"
#include "support/Documents.h"
#include "support/FullDisk.h"
#include "vtbackend/AsyncOperations/files/BurnToCDOperation.h"
#include "vtbackend/AsyncOperations/files/ExtractFromCDOperation.h"
#include "vtbackend/IO/CD/CDSequence.h"
#include "vtbackend/IO/CD/WritableCDDeviceManager.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

using namespace vtb;

namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes ReadFile(const std::filesystem::path& inPath) {
    std::ifstream file(inPath, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

/// Documents, and a burner that writes into a folder.
class Disc : public testing::Test {
protected:
    Disc() : mAppDirBefore(vidavad::filesupport::Dir::AppDir()) {
        using namespace vidavad::filesupport;
        commondirs::Set(commondirs::kAppDir, Dir(std::filesystem::path(VT_DISC_FOLDER).u16string()));
        ::setenv("DISC_FOLDER", mFolder.Path().c_str(), 1);
        ::unsetenv("DISC_FOLDER_REFUSES");
    }
    ~Disc() override {
        vidavad::filesupport::commondirs::Set(vidavad::filesupport::commondirs::kAppDir, mAppDirBefore);
    }

    AudioSourceSequence::Ptr Extract(CDDevice& ioDevice, std::uint32_t inTrack, unsigned inWarnings = 0) {
        const boost::intrusive_ptr<ExtractFromCDOperation> operation =
            new ExtractFromCDOperation(u"", u"", &ioDevice, inTrack);
        operation->ProcessStart(false);
        mStore.PumpUntil([&] { return operation->GetOperationStatus() == AsyncOperation::Completed; });
        EXPECT_EQ(operation->GetOperationError().GetWarningCount(), inWarnings);
        AudioSelection selection;
        operation->GetAudioData(selection);
        return selection.empty()
                   ? nullptr
                   : AudioSourceSequence::Create(u"track", selection, zodedezezuriz::kAudioSampleType_Int16);
    }

    boost::intrusive_ptr<WritableCDDevice> OpenBurner() {
        const boost::intrusive_ptr<WritableCDDeviceManager> manager = new WritableCDDeviceManager;
        EXPECT_EQ(manager->GetDeviceName(0), u"Disc folder");
        return manager->OpenDevice(0);
    }

    AsyncOperation::AsyncOperationStatus Burn(const boost::intrusive_ptr<WritableCDDevice>& inBurner,
                                              const boost::intrusive_ptr<CDSequence>& inLayout) {
        const boost::intrusive_ptr<BurnToCDOperation> operation = new BurnToCDOperation(inBurner, inLayout);
        operation->ConnectToProcessingStartedSignal([&](const AsyncOperation::Ptr&) { onBurnBegun(); }, 0);
        operation->ConnectToProgressChangedSignal([&](float, bool) {  // the next one is prepared, and given up
            const boost::intrusive_ptr<BurnToCDOperation> another = new BurnToCDOperation(inBurner, inLayout);
        });
        operation->ProcessStart(false);
        mStore.PumpUntil([&] { return operation->GetOperationStatus() > AsyncOperation::Processing; });
        return operation->GetOperationStatus();
    }

    Bytes GetBurnedTrack(const char* inName) const { return ReadFile(mFolder.Path() / inName); }

    std::function<void()> onBurnBegun = [] {};
    test::DocumentStore mStore;
    const test::TempFolder mFolder;
    const vidavad::filesupport::Dir mAppDirBefore;
};

}  // namespace

TEST_F(Disc, IsExtractedAndBurnedAgainByteForByte) {
    test::DiscImage image(test::DiscImage::Tracks{{301}, {28 * 75}});
    test::DiscDrive drive(image);
    const auto device = drive.Open();
    const boost::intrusive_ptr<CDSequence> layout = new CDSequence(u"copy");
    for (std::uint32_t i = 0; i < 2; ++i) {
        const auto document = Extract(*device, i);
        layout->AppendCDTrack(document, 0, document->GetDuration());
    }
    layout->SetDiscProperty(kCDText_Title, u"Größe");
    layout->SetDiscProperty(kCDText_MediaCatalogNumber, u"123456789012x");
    layout->SetTrackProperty(layout->GetCDTrackFromTrackNumber(2), kCDText_ISRC, u"DE", false);
    layout->SetTrackPause(layout->GetCDTrackFromTrackNumber(2), 2 * cd::kFramesPerSector, false);

    const auto burner = OpenBurner();
    burner->SetVerify(true);
    onBurnBegun = [&] {  // the user goes on working
        for (auto track = layout->CDTrackBegin(); track != layout->CDTrackEnd(); ++track)
            (*track)->source->RemoveAudio(0, 5 * cd::kSampleRate, true);
        layout->RemoveCDTrack(layout->GetCDTrackFromTrackNumber(2));
    };
    ASSERT_EQ(Burn(burner, layout), AsyncOperation::Completed);
    Bytes first(150 * cd::kBytesPerSector), second(2 * cd::kBytesPerSector);
    for (const auto& [track, bytes] : {std::pair(0, &first), std::pair(1, &second)}) {
        const Bytes audio = image.GetTrack(track);
        bytes->insert(bytes->end(), audio.begin(), audio.end());
    }
    EXPECT_EQ(GetBurnedTrack("Track 01.raw"), first);
    EXPECT_EQ(GetBurnedTrack("Track 02.raw"), second);
    const Bytes texts = GetBurnedTrack("Disc.txt");
    const std::string text(texts.begin(), texts.end());
    for (const char* line :
         {"Volume: Größe\n", "Text 1: Größe\n", "Catalogue number: 1234567890120\n", "ISRC: DE0000000000\n"})
        EXPECT_NE(text.find(line), std::string::npos) << text;
}

TEST_F(Disc, ATrackThatTheDiskRefusesIsNotExtracted) {
    test::DiscImage image(test::DiscImage::Tracks{{1}});
    test::DiscDrive drive(image);
    const boost::intrusive_ptr<ExtractFromCDOperation> operation =
        new ExtractFromCDOperation(u"", u"", drive.Open(), 0);
    const test::FullDisk disk(0);
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
}

TEST_F(Disc, ATrackThatIsCancelledKeepsWhatWasReadAndTellsItsEnd) {
    test::DiscImage image(test::DiscImage::Tracks{{301}});
    test::DiscDrive drive(image);
    const auto device = drive.Open();
    for (const bool hasBegun : {false, true}) {
        const boost::intrusive_ptr<ExtractFromCDOperation> operation = new ExtractFromCDOperation(u"", u"", device, 0);
        int ends = 0;
        operation->ConnectToProcessingFinishedSignal([&](const AsyncOperation::Ptr&) { ++ends; }, 0);
        operation->ConnectToProgressChangedSignal([&](float, bool) { operation->Cancel(); });
        if (hasBegun)
            operation->ProcessStart(true);
        else
            operation->Cancel();  // while it waits in a queue
        EXPECT_EQ(ends, 1);
        EXPECT_EQ(operation->GetOperationStatus(), hasBegun ? AsyncOperation::Completed : AsyncOperation::Canceled);
        AudioSelection selection;
        operation->GetAudioData(selection);
        EXPECT_EQ(GetSelectionLength(selection), hasBegun ? 27 * cd::kFramesPerSector : 0);
    }
}

TEST_F(Disc, IsNeverReportedAsGoodWhenItIsNot) {
    test::DiscImage image(test::DiscImage::Tracks{{301}, {301}});
    test::DiscDrive drive(image);
    const auto device = drive.Open();
    const boost::intrusive_ptr<CDSequence> layout = new CDSequence(u"");
    for (std::uint32_t i = 0; i < 2; ++i) layout->AppendCDTrack(Extract(*device, i), 0, 301 * cd::kFramesPerSector);
    const auto burner = OpenBurner();
    for (const char* refused : {"access", "volume", "track", "prepare", "write", "test"}) {
        ::setenv("DISC_FOLDER_REFUSES", refused, 1);
        burner->SetTestMode(refused == std::string("test"));
        EXPECT_EQ(Burn(burner, layout), AsyncOperation::Failed) << refused;
        EXPECT_TRUE(std::filesystem::is_empty(mFolder.Path())) << refused;
        ::unsetenv("DISC_FOLDER_REFUSES");
        EXPECT_TRUE(OpenBurner()->InitializeVolume(u"")) << refused;  // others can use it again
    }
    ::unsetenv("DISC_FOLDER_REFUSES");
    EXPECT_EQ(Burn(burner, layout), AsyncOperation::Completed);  // a test burn
    EXPECT_TRUE(std::filesystem::is_empty(mFolder.Path()));
    burner->SetTestMode(false);
    layout->AppendCDTrack(layout->GetCDTrackFromTrackNumber(1)->source, 0, 3 * cd::kSampleRate);  // too short
    EXPECT_EQ(Burn(burner, layout), AsyncOperation::Failed);
    EXPECT_TRUE(std::filesystem::is_empty(mFolder.Path()));
    layout->RemoveAllCDTracks();
    EXPECT_EQ(Burn(burner, layout), AsyncOperation::Failed);
}

TEST_F(Disc, IsLeftAloneByABurnThatIsCancelledBeforeItWritesAndGivenUpWhenItsAudioThrows) {
    const auto burner = OpenBurner();
    std::function<void()> onAudio = [] {};
    burner->SetCDAudioDataFxn([&](void*, std::int64_t, std::uint8_t*, int inSize, int* outDelivered) {
        onAudio();
        *outDelivered = inSize;
        return false;
    });
    const auto burn = [&] {
        std::uint32_t number = 0;
        int storageError = 0;
        EXPECT_TRUE(burner->InitializeVolume(u""));
        EXPECT_TRUE(burner->AppendTrackSourceInfo(nullptr, 10 * cd::kBytesPerSector, 0, number));
        const bool isBurned = burner->FinalizeVolume();
        const BurnError error = burner->GetBurnError(storageError);
        EXPECT_EQ(isBurned, error == kBurnError_None);
        return error;
    };
    EXPECT_EQ(burn(), kBurnError_None);
    burner->SetCDProgressFxn([](BurnStage, auto...) { return true; });
    EXPECT_EQ(burn(), kBurnError_Stopped);
    EXPECT_FALSE(GetBurnedTrack("Track 01.raw").empty());
    burner->SetCDProgressFxn({});
    onAudio = [] { throw std::bad_alloc(); };
    EXPECT_EQ(burn(), kBurnError_Stopped);
    EXPECT_TRUE(std::filesystem::is_empty(mFolder.Path()));
}

TEST_F(Disc, ThatIsWrittenIsNotReportedAsCancelledAndItsBurnerForgetsTheOperation) {
    class LateCancel : public BurnToCDOperation {
        using BurnToCDOperation::BurnToCDOperation;
        bool SetProgress(float inPercent) override {
            if (!GetSuccessMessage().empty()) Cancel();
            return BurnToCDOperation::SetProgress(inPercent);
        }
    };
    test::DiscImage image(test::DiscImage::Tracks{{301}});
    test::DiscDrive drive(image);
    const boost::intrusive_ptr<CDSequence> layout = new CDSequence(u"");
    layout->AppendCDTrack(Extract(*drive.Open(), 0), 0, 301 * cd::kFramesPerSector);
    const auto burner = OpenBurner();
    burner->SetVerify(true);
    const boost::intrusive_ptr<AsyncOperation> operation = new LateCancel(burner, layout);
    operation->ConnectToProgressChangedSignal([](float, bool) { throw std::runtime_error("a window that is gone"); });
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);

    std::uint32_t number = 0;
    EXPECT_TRUE(burner->InitializeVolume(u"") && burner->AppendTrackSourceInfo(nullptr, 1, 0, number));
    burner->FinalizeVolume();
    EXPECT_EQ(operation->GetProgress(), 100.0f);
}

TEST_F(Disc, ABurnerThatWasAwayCanBeUsedAgain) {
    const auto burner = OpenBurner();
    ::unsetenv("DISC_FOLDER");
    burner->Reset();
    EXPECT_EQ(burner->GetDeviceState(), kDeviceState_Closed);
    ::setenv("DISC_FOLDER", mFolder.Path().c_str(), 1);
    burner->Reset();
    EXPECT_EQ(burner->GetDeviceState(), kDeviceState_Ready);
}

TEST_F(Disc, ADriveThatFailsInATrackGivesWhatItReadAndAWarning) {
    test::DiscImage image(test::DiscImage::Tracks{{301}});
    image.firstUnreadable = 60;
    test::DiscDrive drive(image);
    const auto device = drive.Open();
    const auto document = Extract(*device, 0, 1);
    EXPECT_EQ(document->GetDuration(), 60 * cd::kFramesPerSector);
    image.firstUnreadable = 0;
    EXPECT_FALSE(Extract(*device, 0, 1));
}

TEST_F(Disc, AScratchCostsOnlyTheSectorThatItCovers) {
    test::DiscImage image(test::DiscImage::Tracks{{301}});
    test::DiscDrive drive(image);
    const auto device = drive.Open();
    test::Channels expected = test::ReadAll(*Extract(*device, 0));
    image.unreadable = 100;
    for (test::Samples& channel : expected)
        std::fill_n(channel.begin() + 100 * cd::kFramesPerSector, cd::kFramesPerSector, 0.0f);
    EXPECT_EQ(test::ReadAll(*Extract(*device, 0, 1)), expected);
}
