/*
 * Runs ConformOperation against an in-memory reader whose bytes follow a formula, so that each
 * stored sample can be compared with what it must be. TestMedia can misstate its length, fail some
 * reads, stay pending or call a hook on each read, and the tests set these switches before they
 * start the operation. Count turns the result into a document and checks bytes, format and peaks
 * on the way to the number of frames. The last test uses a real wave file instead, to see that its
 * metadata outlives the operation.
 */
#include "vtbackend/AsyncOperations/files/ConformOperation.h"

#include "support/FullDisk.h"
#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <memory>
#include <thread>

using namespace vtb;
using namespace zodedezezuriz;
using test::operator+;

namespace {

/// Media of which byte n of channel c is 37 * c + 7 * n.
class TestMedia : public MediaReader {
public:
    TestMedia(AudioSampleType inType, std::uint64_t inChannels, std::int64_t inFrames)
        : frames(inFrames), announced(inFrames), mFormat(AudioFormat::CreateDefaultAudioFormat(inChannels, 48000)) {
        mFormat.SetSampleType(inType);
    }

    // The byte number runs through the whole channel, not through the block, so a block stored at
    // a wrong position shows up. For 16 bits, frame 2 of channel 1 has bytes 4 and 5, which are 37
    // + 28 = 65 and 37 + 35 = 72. Larger values wrap at 256.
    std::vector<std::uint8_t> GetBytes(std::size_t inChannel, std::int64_t inFirst, std::int64_t inCount) const {
        const std::int64_t size = GetBytesPerSample(mFormat.GetSampleType());
        std::vector<std::uint8_t> bytes;
        for (std::int64_t i = inFirst * size; i < (inFirst + inCount) * size; ++i)
            bytes.push_back(static_cast<std::uint8_t>(37 * inChannel + 7 * static_cast<std::size_t>(i)));
        return bytes;
    }

    ExtendedError ReadChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                               std::int64_t& outRead) override {
        // The hook comes first, so it also runs for reads that fail afterwards.
        if (onRead) onRead();
        // Only reads that start at failsFrom or later use up a failure. The block containing
        // failsFrom still succeeds if it starts before it.
        if (inStart >= failsFrom && failures-- > 0) return kExtendedError_Failed;
        // A read that starts behind the end delivers 0 frames, not a negative number.
        outRead = std::clamp<std::int64_t>(frames - inStart, 0, inCount);
        for (std::size_t c = 0; c < outChannels.size(); ++c) {
            const auto bytes = GetBytes(c, inStart, outRead);
            std::memcpy(outChannels[c], bytes.data(), bytes.size());
        }
        // The length counts as changed when a read comes up short, or when it reaches the
        // announced end although more frames follow. The announced length is corrected before
        // returning, so that the operation finds the true one when it asks again.
        const bool isOtherLength = outRead < inCount || (announced < frames && inStart + outRead >= announced);
        if (isOtherLength) announced = frames;
        return isOtherLength ? kExtendedError_LengthChanged : kExtendedError_Success;
    }
    const AudioFormat& GetFormat() const override { return mFormat; }
    std::int64_t GetSampleCount() const override { return announced; }
    bool ConformUntilEndOfFile() const override { return hasUnknownLength; }
    void CloseAudio() override { isClosed = true; }
    bool IsMediaPending(float* outProgress) const override {
        if (outProgress) *outProgress = 0.5f;
        // WaitForMedia passes null in its first question and a pointer in its loop, so true means
        // that the operation has entered the loop.
        wasAskedAgain = outProgress != nullptr;
        return isPending;
    }

    boost::signals2::connection ConnectMediaChanged(const boost::signals2::signal<void()>::slot_type&) override {
        return {};
    }
    vidavad::UTF16String GetTitle() override { return {}; }
    vidavad::UTF16String GetReadError() const override { return readError; }
    int GetBitRate() const override { return 0; }
    vidavad::UTF16String GetFormatName() override { return {}; }
    vidavad::UTF16String GetFormatDescription() override { return {}; }
    int GetVideoFrameCount() const override { return 0; }
    const VideoFormat& GetVideoFormat() const override { return mVideoFormat; }
    boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() override { return 0; }
    void CloseVideo() override {}
    bool Close() override { return true; }

    std::int64_t frames;     // that there are
    std::int64_t announced;  // what it says at first
    std::int64_t failsFrom = 1 << 30;
    int failures = 1 << 30;
    bool hasUnknownLength = false;
    std::u16string readError;
    std::function<void()> onRead;
    // Atomic, like the next one, because the test thread and the operation's thread both use them.
    std::atomic<bool> isPending{false};
    mutable std::atomic<bool> wasAskedAgain{false};
    bool isClosed = false;
    // Dies with the media, so a weak pointer to it tells whether somebody still holds them.
    const std::shared_ptr<int> life{new int};

private:
    AudioFormat mFormat;
    const VideoFormat mVideoFormat;
};

struct Conform : testing::Test {
    using Operation = boost::intrusive_ptr<ConformOperation>;

    static Operation Run(const boost::intrusive_ptr<TestMedia>& inMedia) {
        const Operation operation(new ConformOperation(u"", u"", inMedia));
        operation->ProcessStart(true);
        return operation;
    }
    /// The frames of the document that comes of it, which must be the first ones of the media, with their overview.
    static std::int64_t Count(const ConformOperation& inOperation, const TestMedia& inMedia) {
        AudioSelection audio;
        inOperation.GetAudioData(audio);
        // An operation that stored no frame gives an empty selection, from which no document is
        // made.
        if (audio.empty()) return 0;
        const AudioSampleType type = inMedia.GetFormat().GetSampleType();
        const auto document = AudioSourceSequence::Create(u"", audio, type);
        EXPECT_EQ(document->GetSampleType(), type);
        EXPECT_EQ(document->GetChannelLayout(), inMedia.GetFormat().GetChannelLayout());
        const std::int64_t count = document->GetDuration();
        for (std::size_t c = 0; c < document->GetChannelCount(); ++c) {
            std::vector<std::uint8_t> bytes(static_cast<std::size_t>(count) * GetBytesPerSample(type));
            std::vector<void*> channels(document->GetChannelCount());
            // The other channels stay null, so each call fetches a single channel and compares it
            // alone.
            channels[c] = bytes.data();
            EXPECT_TRUE(document->GetAudioData_Native(0, count, channels.size(), channels.data(), type, false));
            EXPECT_TRUE(bytes == inMedia.GetBytes(c, 0, count));
            test::Samples samples(static_cast<std::size_t>(count));
            ConvertBufferToFloats(bytes.data(), samples.data(), count, type);
            if (type == kAudioSampleType_Float32) continue;  // these bytes are no sensible floats
            EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(c), samples));
        }
        return count;
    }

    test::DocumentStore store;
};

TEST_F(Conform, KeepsEverySampleWhateverTheMediaSaysOfItsLength) {
    // The lengths are chosen around blocks of 65536 frames: 200001 makes three full blocks and
    // 3393 frames more, 65536 fills exactly one, and 70000 leaves 4464 for a second. The announced
    // length differs from the true one in both directions, and may be zero or negative.
    const struct {
        const char* name;
        AudioSampleType type;
        std::uint64_t channels;
        std::int64_t frames, announced;
        bool hasUnknownLength;
    } cases[] = {
        {"8 bits, several blocks", kAudioSampleType_UInt8, 1, 200001, 200001, false},
        {"16 bits, six channels", kAudioSampleType_Int16, 6, 1000, 1000, false},
        {"24 bits, just a block", kAudioSampleType_Int24, 2, 65536, 65536, false},
        {"floats", kAudioSampleType_Float32, 2, 70000, 70000, false},
        {"shorter than it said", kAudioSampleType_Int16, 2, 70000, 100000, false},
        {"longer than it said", kAudioSampleType_Int16, 2, 200000, 70000, false},
        {"no idea of its length", kAudioSampleType_Int16, 2, 200000, 1000, true},
        {"nothing in it", kAudioSampleType_Int16, 2, 0, 0, false},
        {"a length below nothing", kAudioSampleType_Int16, 2, 0, -5, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const boost::intrusive_ptr<TestMedia> media(new TestMedia(c.type, c.channels, c.frames));
        media->announced = c.announced;
        media->hasUnknownLength = c.hasUnknownLength;
        const Operation operation(new ConformOperation(u"", u"", media));
        // Watches from before the start, so that no progress value is missed.
        const test::ProgressWatch progress(*operation);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(Count(*operation, *media), c.frames);
        EXPECT_TRUE(media->isClosed);
        vidavad::UTF16String warning;
        operation->GetCompletionText(warning);
        // Among these cases, only the media that are shorter than announced, and not empty, bring
        // a warning. Unknown length brings none, even though 1000 was announced and 200000 came.
        EXPECT_EQ(!warning.empty(), c.frames > 0 && c.frames < c.announced);
        EXPECT_EQ(operation->GetOperationError().GetWarningText(0), warning);
        for (const float percent : progress.percents) EXPECT_LE(percent, 100.0f);
    }
}

TEST_F(Conform, SaysWhyItFailedAndHandsOutWhatItHasWhenCancelled) {
    const boost::intrusive_ptr<TestMedia> media(new TestMedia(kAudioSampleType_Int16, 2, 300000));
    // With blocks of 65536 the first two start at 0 and 65536 and succeed; the third starts at
    // 131072 and fails on each try.
    media->failsFrom = 100000;
    const Operation failed = Run(media);
    EXPECT_EQ(failed->GetOperationStatus(), AsyncOperation::Failed);
    EXPECT_EQ(failed->GetOperationError().GetErrorCode(), 1);
    EXPECT_NE(failed->GetOperationError().GetErrorText().find(u"Unable to read or decode the file."),
              vidavad::UTF16String::npos);
    // The same media can be used again, because the supply of failures is far larger than the few
    // tries of a run. The reader's own reason now replaces the general text.
    media->readError = u"The disc is gone.";
    EXPECT_EQ(Run(media)->GetOperationError().GetErrorText(), u"The disc is gone.");

    // The third block fails once, the repeat succeeds, and the count proves that no frame was lost
    // or stored twice.
    media->failures = 1;  // a read that fails once is tried again
    const Operation operationWithPause = Run(media);
    EXPECT_EQ(operationWithPause->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(Count(*operationWithPause, *media), 300000);

    const boost::intrusive_ptr<TestMedia> stopped(new TestMedia(kAudioSampleType_Int16, 2, 300000));
    const Operation operation(new ConformOperation(u"", u"", stopped));
    int reads = 0;
    stopped->onRead = [&] {
        // Runs on the thread that reads, in the middle of the third read.
        if (++reads == 3) operation->Cancel();
    };
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
    // The third read starts while the second block is being written, so two blocks are certain.
    // Whether the third is stored too depends on whether the loop checks for the cancel before or
    // after it is set.
    EXPECT_THAT(Count(*operation, *stopped), testing::AnyOf(2 * 65536, 3 * 65536));  // the third was being read
}

TEST_F(Conform, FailsWhenTheDiskRefusesItsLastBlocks) {
    const test::FullDisk disk(0);
    // Even audio that fits into one block must end as a failure when it cannot be stored, not as a
    // completed operation.
    EXPECT_EQ(Run(new TestMedia(kAudioSampleType_Int16, 2, 1000))->GetOperationStatus(), AsyncOperation::Failed);
}

// The media stay pending throughout, so nothing but the abort can end the wait; otherwise the join
// would hang.
TEST(ConformThreads, MediaThatNeverGetReadyKeepNobodyFromClosing) {
    test::DocumentStore store;
    const boost::intrusive_ptr<TestMedia> media(new TestMedia(kAudioSampleType_Int16, 2, 1000));
    media->isPending = true;
    const boost::intrusive_ptr<ConformOperation> operation(new ConformOperation(u"", u"", media));
    std::thread worker([&] { operation->ProcessStart(false); });
    // Aborting only after the second question makes sure that the operation is inside its waiting
    // loop.
    store.PumpUntil([&] { return media->wasAskedAgain.load(); });
    operation->EmergencyAbort();
    worker.join();
    // The media report 0.5, which the wait shows as 25 percent. The copy would begin at 50.
    EXPECT_LT(operation->GetProgress(), 50.0f);
}

/// Who keeps the operation keeps what came of it, and can save that over the file.
TEST_F(Conform, LetsGoOfTheFileWhenItHasEnded) {
    boost::intrusive_ptr<TestMedia> media(new TestMedia(kAudioSampleType_Int16, 2, 1000));
    // Observes the media without keeping them alive.
    const std::weak_ptr<int> life = media->life;
    const Operation operation = Run(media);
    // Gives up the test's own reference. The operation still exists, so the media can be gone only
    // if it has released them itself.
    media.reset();
    EXPECT_TRUE(life.expired());
}

/// An application looks for markers, and saves what other programs wrote, when the audio is there.
TEST(ConformedFile, ItsMetadataCanStillBeRead) {
    test::MediaStore store;
    const std::u16string path = store / "take.wav";
    test::WriteFile(path, test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + test::MakeChunk("data", {1, 2}) +
                                         test::MakeChunk("note", {3, 4})));
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    boost::intrusive_ptr<ConformOperation> operation;
    {
        // The wrapper ends with this block, before the operation runs. After that the test holds
        // only the settings and the operation.
        FerroFileWrapper file;
        ASSERT_TRUE(store.host.OpenFile(path, file));
        file.GetSettings(settings);
        operation = new ConformOperation(u"", u"", file.GetMediaReader());
    }
    operation->ProcessStart(true);
    FerroAudioFileSettings::MetadataList items;
    settings->GetMetadata(items);
    ASSERT_EQ(items.size(), 1u);
    std::uint8_t byte = 0;
    // By now the operation has closed the audio and released the reader, so this read works only
    // if the metadata was kept for the settings.
    EXPECT_TRUE(items.front()->ReadBytes(0, 1, &byte));
}

}  // namespace
