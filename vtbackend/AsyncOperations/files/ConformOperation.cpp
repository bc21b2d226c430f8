/*
 * Copies the audio of a media reader into a RenderedAudio, in the media's own sample type, and
 * builds the peak overview in the same pass. Process first waits until the media is ready, then
 * runs Copy and finally flushes the result and closes the reader's audio. Copy alternates between
 * two blocks: one side worker reads ahead into the one, while the operation's thread writes the
 * other and a second side worker measures it. The result of a read passes between threads without
 * a lock, so it may be looked at only once the reading has been finished.
 */
#include "vtbackend/AsyncOperations/files/ConformOperation.h"

#include "vtbackend/AsyncOperations/SideWorker.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/BufferUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <limits>
#include <thread>
#include <utility>

namespace vtb {

namespace {

constexpr std::chrono::milliseconds kPause(50);
constexpr int kTries = 4;  // of each read

}  // namespace

/// One run over the media. The samples go from the reader into the file as they are; only the overview needs floats.
/// One block is stored and measured at the same time, while the next one is read.
class ConformOperation::Copy {
public:
    // The members initialise in the order of their declaration, and later ones build on earlier
    // ones: mTotal asks mReader, mLeft takes mTotal, and mBlockSize is limited by mLeft. Media of
    // 1000 frames thus get buffers for 1000 frames when the configured block is larger.
    Copy(ConformOperation& ioOperation, float inFirstPercent)
        : mOperation(ioOperation),
          mReader(*ioOperation.mReader),
          mType(mReader.GetFormat().GetSampleType()),
          mFirstPercent(inFirstPercent),
          mTotal(mReader.GetSampleCount()),
          mLeft(mReader.ConformUntilEndOfFile() ? std::numeric_limits<std::int64_t>::max() : mTotal),
          mBlockSize(std::min<std::int64_t>(mLeft, std::max(perf::GetConformBlockSize(), 1u))) {
        // With a length of zero or less there are no buffers, and none are needed: StartReading
        // and the loop in Run both stop at an mLeft below 1.
        if (mBlockSize < 1) return;
        for (Block& block : mBlocks) {
            // Room for floats, which no sample type exceeds.
            BufferUtils::CreateFloatBuffers(
                mBlockSize, static_cast<std::int32_t>(ioOperation.mResult->GetChannelCount()), block.buffers);
            BufferUtils::GetRawVoidBuffers(block.buffers, block.channels);
        }
        // AddToOverview takes an empty mFloats as the sign that the samples are floats already.
        if (mType != zodedezezuriz::kAudioSampleType_Float32) mFloats.resize(static_cast<std::size_t>(mBlockSize));
    }

    // With 150000 frames and blocks of 65536, the passes store 65536, 65536 and 18928 frames. A
    // cancel is noticed between passes, so a block that was begun is still written and measured.
    void Run() {
        StartReading(mBlocks[0]);
        for (std::size_t i = 0; mLeft > 0 && !mOperation.mCancelRequested; i = 1 - i) {
            zedevirav::ReadingThreads::Instance().GiveWay();
            // FinishReading has to come before the position moves on, because FollowLength counts
            // from the start of this block and sets an mLeft that still includes it.
            const std::int64_t start = mPosition, count = FinishReading();
            mPosition += count;
            mLeft -= count;
            // The next read takes its start and count from the values just advanced. It fills the
            // block that the previous pass has finished with.
            StartReading(mBlocks[1 - i]);
            mOverview.Start([=, this] { AddToOverview(start, count, mBlocks[i].channels); });
            Write(start, count, mBlocks[i].channels);
            // The next pass reads into this block again, so the measuring must have ended by then.
            mOverview.Finish();
            // The total can be zero or less when the length is unknown, and the position can pass
            // it: 65536 frames read of 1000 announced would give far more than 100 percent without
            // the limit.
            const float done = mTotal > 0 ? static_cast<float>(mPosition) / static_cast<float>(mTotal) : 1.0f;
            mOperation.SetProgress(std::min(mFirstPercent + (100.0f - mFirstPercent) * done, 100.0f));
        }
    }

private:
    struct Block {
        BufferUtils::FloatBuffers buffers;
        std::vector<void*> channels;
    };

    void StartReading(const Block& inBlock) {
        if (mLeft < 1) return;
        const std::int64_t start = mPosition, count = std::min(mBlockSize, mLeft);
        mDelivered = 0;
        // The start and count are captured by value, as Run changes mPosition and mLeft only for
        // later blocks. The channels are captured by reference and live as long as the Copy.
        mReading.Start([=, this, &channels = inBlock.channels] {
            VIDAVAD_PROFILE_SCOPE("ConformOperation::Process: Read Channels");
            mReadResult = mReader.ReadChannels(start, count, channels, mDelivered);
            // A disk in a network may be away for a moment.
            for (int i = 1; i < kTries && IsReadFailed() && !mOperation.mCancelRequested; ++i) {
                // A read that keeps failing is tried four times in all, with three pauses of 50 ms
                // between; a cancel ends the repeats early.
                std::this_thread::sleep_for(kPause);
                mReadResult = mReader.ReadChannels(start, count, channels, mDelivered);
            }
        });
    }

    /// Returns how many frames there are.
    std::int64_t FinishReading() {
        mReading.Finish();
        // This equals the count that StartReading asked for, since mLeft has not changed in
        // between.
        const std::int64_t count = std::min(mBlockSize, mLeft);
        switch (mReadResult) {
            case MediaReader::kExtendedError_Success:
                return count;
            case MediaReader::kExtendedError_LengthChanged:
                return FollowLength(count, std::clamp<std::int64_t>(mDelivered, 0, count));
            default:
                throw AsyncOperationException({1, ExplainReadError()});
        }
    }

    bool IsReadFailed() const {
        // A changed length is an answer and no failure, so it is not tried again but left to
        // FollowLength.
        return mReadResult != MediaReader::kExtendedError_Success &&
               mReadResult != MediaReader::kExtendedError_LengthChanged;
    }

    vidavad::UTF16String ExplainReadError() const {
        const vidavad::UTF16String reason = mReader.GetReadError();
        return reason.empty() ? vidavad::ZString(
                                    "$$$/VtApp/WaveAsset/ComformOperation/ReadError=An error was encountered during "
                                    "the conforming process: Unable to read or decode the file.")
                              : reason;
    }

    /// Most often the media ends here, but it may also be longer than it said.
    std::int64_t FollowLength(std::int64_t inAsked, std::int64_t inDelivered) {
        // Example: 70000 frames were announced, and the second block asks for 4464 from 65536 on
        // and gets them. If the reader now says 200000, mLeft becomes 134464, and Run takes off
        // the 4464 to leave 130000.
        const std::int64_t total = mReader.GetSampleCount();
        if (inDelivered == inAsked && total > mPosition + inAsked) {
            mTotal = total;
            if (!mReader.ConformUntilEndOfFile()) mLeft = total - mPosition;
        } else {
            // Run subtracts the same number, which gives zero and ends the loop after this block.
            // With 100000 frames announced and 70000 there, the second block delivers 4464 of
            // 34464, and 70000 < 100000 sets mEndedEarly.
            mLeft = inDelivered;
            mOperation.mEndedEarly = mPosition + inDelivered < mTotal && !mReader.ConformUntilEndOfFile();
            mOperation.SetProgress(100.0f);
        }
        return inDelivered;
    }

    void AddToOverview(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels) {
        VIDAVAD_PROFILE_SCOPE("ConformOperation::Process: Process Peaks");
        for (std::size_t i = 0; i < inChannels.size(); ++i) {
            const float* samples = static_cast<const float*>(inChannels[i]);
            if (!mFloats.empty()) {
                ConvertBufferToFloats(inChannels[i], mFloats.data(), inCount, mType);
                samples = mFloats.data();
            }
            mOperation.mResult->GetPeakChannels()[i]->AddAudioData(inStart, inCount, samples);
        }
    }

    void Write(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels) {
        VIDAVAD_PROFILE_SCOPE("ConformOperation::Process: Write Channels");
        if (inCount > 0 && !mOperation.mResult->GetFile()->WriteChannelsNative(inStart, inCount, inChannels, 0, 0))
            throw AsyncOperationException(CreateTempFileWriteError());
    }

    ConformOperation& mOperation;
    MediaReader& mReader;
    const zodedezezuriz::AudioSampleType mType;
    const float mFirstPercent;
    std::int64_t mTotal;         // frames, as the reader announces them
    std::int64_t mPosition = 0;  // of the next block to read
    std::int64_t mLeft;          // from there on
    const std::int64_t mBlockSize;
    std::array<Block, 2> mBlocks;
    std::vector<float> mFloats;  // of one channel; empty where the media has floats itself
    MediaReader::ExtendedError mReadResult = MediaReader::kExtendedError_Failed;  // of the last block, with mDelivered
    std::int64_t mDelivered = 0;
    // Declared last and therefore destroyed first, before the blocks and fields that their tasks
    // use.
    SideWorker mReading, mOverview;
};

ConformOperation::ConformOperation(const vidavad::UTF16String& inProgressDescription,
                                   const vidavad::UTF16String& inGeneralDescription,
                                   boost::intrusive_ptr<MediaReader> inReader)
    : AsyncOperation(inProgressDescription, inGeneralDescription), mReader(std::move(inReader)) {}

// Without this, whoever holds the finished operation would also keep the media alive.
void ConformOperation::ReleaseSnapshot() {
    mReader.reset();
}

void ConformOperation::Process() {
    VIDAVAD_PROFILE_SCOPE("ConformOperation::Process");
    const float firstPercent = WaitForMedia();
    mResult = std::make_unique<RenderedAudio>(mReader->GetFormat());
    mResult->CheckFile();
    // The temporary Copy is gone at the end of this statement, so its workers are too before the
    // result is flushed. A cancelled run returns normally and passes through the same closing
    // steps.
    Copy(*this, firstPercent).Run();
    mResult->Flush();
    mReader->CloseAudio();
    mReader->KeepMetadata();  // for the file's settings, which outlive the open file
    if (!mEndedEarly) return;
    vidavad::UTF16String text;
    GetCompletionText(text);
    Warn(text);
}

// Waiting takes the first half of the progress, so media that are 40 percent ready show 20. Media
// ready at once return 0 and leave the whole scale to the copy.
float ConformOperation::WaitForMedia() {
    constexpr float kShareOfWaiting = 50.0f;
    if (!mReader->IsMediaPending(nullptr)) return 0.0f;
    for (float progress = 0.0f; !mCancelRequested && mReader->IsMediaPending(&progress);) {
        SetProgress(progress * kShareOfWaiting);
        std::this_thread::sleep_for(kPause);
    }
    return kShareOfWaiting;
}

void ConformOperation::GetCompletionText(vidavad::UTF16String& outText) const {
    outText.clear();
    if (!mEndedEarly) return;
    outText = vidavad::ZString(
        "$$$/VtBackEnd/ConformOperation/EndedEarly=The file ends earlier than it said: some of its audio may be "
        "missing.");
}

// mResult stays null while the media are pending, and the selection is then empty.
void ConformOperation::GetAudioData(AudioSelection& outSelection) const {
    outSelection = mResult ? mResult->GetSelection() : AudioSelection();
}

}  // namespace vtb
