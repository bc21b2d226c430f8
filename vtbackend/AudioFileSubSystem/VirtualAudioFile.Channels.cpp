// Channels in and out: the kernels take frames apart and put them together right in the cached blocks.
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/CacheBlock.h"
#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.Change.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <limits>
#include <shared_mutex>

namespace vtb::afs {

template <class Sample, class Kernel, class Filler>
bool VirtualAudioFile::ReadFrames(std::int64_t inStart, std::int64_t inCount, const std::vector<Sample*>& inBuffers,
                                  std::uint32_t inFlags, std::uint64_t inChannelIndex, Kernel inKernel,
                                  Filler inFill) const {
    const auto fill = [&](std::int64_t inFrom, std::int64_t inEnd) {
        for (Sample* buffer : inBuffers)
            if (buffer && inFrom < inEnd) inFill(buffer, inFrom, inEnd - inFrom);
    };
    const std::int64_t alignment = mFrameAlignment;
    const std::int64_t first = std::max<std::int64_t>(inStart, 0);
    // The frames [begin, end) of the buffers lie in the file.
    const std::int64_t begin = inStart < 0 ? (inStart < -inCount ? inCount : -inStart) : 0;
    const std::int64_t end = begin + std::clamp<std::int64_t>(GetSampleCount() - first, 0, inCount - begin);
    const bool isSilent = mIsQuiet || begin == end;
    fill(0, begin);
    if (isSilent || alignment > mBlockSize) {
        fill(begin, inCount);
        return isSilent;
    }
    AskForBlocks(first * alignment, (first + end - begin) * alignment);

    const auto convert = [&](void* inFrames, std::int64_t inFrameCount, std::int64_t inOffset) {
        inKernel(inFrames, inBuffers, inFrameCount, inOffset, mFormat.GetChannelCount(), inChannelIndex,
                 (inFlags & kChannelIO_SelectChannel) != 0);
    };
    std::int64_t done = begin;
    while (done < end) {
        const std::int64_t frames = ReadPieceOfFrames((first + done - begin) * alignment, end - done, done, convert);
        if (frames == 0) break;
        done += frames;
    }
    fill(done, inCount);
    return done == end;
}

/// The frames that lie whole in one block are taken straight from the cache. One that two blocks share, and silence,
/// are put together first. Returns how many frames were read.
template <class Convert>
std::int64_t VirtualAudioFile::ReadPieceOfFrames(std::int64_t inPosition, std::int64_t inFrames, std::int64_t inOffset,
                                                 Convert inConvert) const {
    const std::int64_t alignment = mFrameAlignment;
    const std::uint32_t offsetInBlock = OffsetInBlock(inPosition);
    const std::int64_t whole = std::min((mBlockSize - offsetInBlock) / alignment, inFrames);
    const auto place = FindPlace(inPosition);
    if (whole > 0 && place) {
        const auto block = GetBlockForReading(*place);
        if (!block) return 0;
        (*block)->ReadInPlace([&](unsigned char* inData) { inConvert(inData + offsetInBlock, whole, inOffset); });
        return whole;
    }
    thread_local std::vector<unsigned char> tFrames;
    const auto bytes = static_cast<std::uint32_t>(std::max<std::int64_t>(whole, 1) * alignment);
    if (tFrames.size() < bytes) tFrames.resize(bytes);
    if (ReadBytes(inPosition, bytes, tFrames.data()) != bytes) return 0;
    inConvert(tFrames.data(), bytes / alignment, inOffset);
    return bytes / alignment;
}

template <class Sample, class Kernel>
bool VirtualAudioFile::WriteFrames(std::int64_t inStart, std::int64_t inCount, const std::vector<Sample*>& inBuffers,
                                   std::uint32_t inFlags, std::uint64_t inChannelIndex, Kernel inKernel) {
    const std::int64_t alignment = mFrameAlignment;
    if (mIsQuiet || alignment == 0 || alignment > mBlockSize || inBuffers.empty()) return false;
    if (inCount < 1 || inStart <= -inCount) return true;  // frames before the file are dropped
    const std::int64_t first = std::max<std::int64_t>(inStart, 0);
    if (first > std::numeric_limits<std::int64_t>::max() / alignment - inCount) return false;
    if (!SeekForWrite(first * alignment)) return false;

    const std::uint64_t channels = mFormat.GetChannelCount();
    const bool leavesGaps = inBuffers.size() > channels && channels > 1;  // only one channel is written then
    const bool isWrittenThrough = (inFlags & kChannelIO_WriteThrough) != 0;
    for (std::int64_t done = std::max<std::int64_t>(-inStart, 0); done < inCount;) {
        const std::int64_t whole = std::min((mBlockSize - OffsetInBlock()) / alignment, inCount - done);
        const std::int64_t frames = std::max<std::int64_t>(whole, 1);
        const auto bytes = static_cast<std::uint32_t>(frames * alignment);
        const auto convert = [&](unsigned char* outBytes) {
            if (leavesGaps) std::memset(outBytes, GetSilentByte(), bytes);
            inKernel(outBytes, inBuffers, frames, done, channels, inChannelIndex,
                     (inFlags & kChannelIO_SelectChannel) != 0);
        };
        if (whole > 0) {
            if (!WritePiece(bytes, isWrittenThrough, std::ref(convert))) return false;
        } else {  // a frame that two blocks share
            std::vector<unsigned char> frame(bytes);
            convert(frame.data());
            if (SeekWrite(mPosition, bytes, frame.data(), isWrittenThrough) != bytes) return false;
        }
        done += frames;
    }
    return true;
}

bool VirtualAudioFile::ReadChannels(std::int64_t inStartFrame, std::int64_t inFrameCount,
                                    const std::vector<float*>& inBuffers, std::uint32_t inFlags,
                                    std::uint64_t inChannelIndex) {
    VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::ReadChannels");
    const std::shared_lock reading(mReadLock);
    if (inFrameCount < 1) return mIsQuiet;
    const InterleaveKernels* kernels = FindInterleaveKernels(mFormat.GetSampleType());
    return ReadFrames(inStartFrame, inFrameCount, inBuffers, inFlags, inChannelIndex, kernels ? kernels->read : nullptr,
                      [](float* outSamples, std::int64_t inFrom, std::int64_t inCount) {
                          SilenceUtils::FillBufferWithNoise(outSamples + inFrom, inCount, false);
                      });
}

bool VirtualAudioFile::ReadChannelsNative(std::int64_t inStartFrame, std::int64_t inFrameCount,
                                          const std::vector<void*>& inBuffers, std::uint32_t inFlags,
                                          std::uint64_t inChannelIndex) {
    const std::shared_lock reading(mReadLock);
    if (inFrameCount < 1) return true;
    const InterleaveKernels* kernels = FindInterleaveKernels(mFormat.GetSampleType());
    const std::size_t width = zodedezezuriz::GetBytesPerSample(mFormat.GetSampleType());
    return ReadFrames(inStartFrame, inFrameCount, inBuffers, inFlags, inChannelIndex,
                      kernels ? kernels->readNative : nullptr,
                      [width](void* outSamples, std::int64_t inFrom, std::int64_t inCount) {
                          std::memset(static_cast<unsigned char*>(outSamples) + inFrom * width, 0, inCount * width);
                      });
}

bool VirtualAudioFile::WriteChannels(std::int64_t inStartFrame, std::int64_t inFrameCount,
                                     const std::vector<float*>& inBuffers, std::uint32_t inFlags,
                                     std::uint64_t inChannelIndex) {
    VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::WriteChannels");
    const Change change(*this);
    const InterleaveKernels* kernels = FindInterleaveKernels(mFormat.GetSampleType());
    return kernels && WriteFrames(inStartFrame, inFrameCount, inBuffers, inFlags, inChannelIndex, kernels->write);
}

bool VirtualAudioFile::WriteChannelsNative(std::int64_t inStartFrame, std::int64_t inFrameCount,
                                           const std::vector<void*>& inBuffers, std::uint32_t inFlags,
                                           std::uint64_t inChannelIndex) {
    VIDAVAD_PROFILE_SCOPE("VirtualAudioFile::WriteChannelsNative");
    const Change change(*this);
    const InterleaveKernels* kernels = FindInterleaveKernels(mFormat.GetSampleType());
    return kernels && WriteFrames(inStartFrame, inFrameCount, inBuffers, inFlags, inChannelIndex, kernels->writeNative);
}

}  // namespace vtb::afs
