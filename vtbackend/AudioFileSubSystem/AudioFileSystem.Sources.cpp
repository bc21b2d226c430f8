// The list of backing files. A place is free while its source is closed.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include <algorithm>
#include <utility>

namespace vtb::afs {

namespace {

constexpr std::uint32_t kReserved = kSource_Closed | kSource_Reserved;

}  // namespace

SourceIndex AudioFileSystem::AudioSourceOpen(const vidavad::UTF16String& inPath, std::uint32_t inFlags,
                                             std::int64_t inTotalSize, boost::intrusive_ptr<FileReader> inReader) {
    if ((inFlags & kSource_TempFile) && (inFlags & kSource_ReadOnly)) return kNoSource;
    return OpenSource([&](AudioFileSource& ioSource) {
        if (!ioSource.Open(inPath, inFlags, std::move(inReader))) return false;
        ioSource.SetTotalSize(inTotalSize);
        return true;
    });
}

/// The place is taken first, and the file opened without the lock.
SourceIndex AudioFileSystem::OpenSource(const std::function<bool(AudioFileSource&)>& inOpen) {
    const SourceIndex index = TakePlaceForSource();
    if (index == kNoSource) return kNoSource;
    const boost::intrusive_ptr<AudioFileSource> source(new AudioFileSource(kSource_Closed));
    if (!inOpen(*source)) {
        mSources[index]->SetFlags(kSource_Closed);
        return kNoSource;
    }
    mSources.Put(index, source);
    UpdateRecoveryOfAudioFileSource(index);
    return index;
}

/// The file is let go at once. Its place, and what the recovery files say of it, wait: after a crash a block record
/// from before would else find no audio, or that of the next file.
std::uint32_t AudioFileSystem::AudioSourceClose(SourceIndex inIndex) {
    if (inIndex >= mSources.size()) return 0;
    boost::intrusive_ptr<AudioFileSource> source;
    {
        const auto lists = mSerializer->LockLists();
        source = mSources[inIndex];
        if ((source->GetFlags() & kSource_Closed) != 0) return 0;
        mSources.Put(inIndex, new AudioFileSource(kReserved));
        mReservedPlaces.push_back({inIndex, GetChangeCount()});
    }
    CloseFile(source);
    return 0;
}

void AudioFileSystem::CloseFile(const boost::intrusive_ptr<AudioFileSource>& inSource) {
    inSource->SetFlags(inSource->GetFlags() | kSource_Closed);  // for those who still have it
    inSource->GetDrive()->Ask(Drive::kWriting, false, [inSource] { return inSource->Close(); });
}

/// Waits for the disk only when nothing but reserved places is left.
SourceIndex AudioFileSystem::TakePlaceForSource() {
    const SourceIndex index = TakeFreePlace(Offer::kUnnamed);
    if (index != kNoSource) return index;
    FlushRecoveryFiles();
    // On a disk that is full for long, or hangs, a file must open all the same. The recovery files change together, so
    // a crash can only mix up the two within the moment in which they do.
    return TakeFreePlace(Offer::kAll);
}

SourceIndex AudioFileSystem::TakeFreePlace(Offer inOffer) {
    const auto lists = mSerializer->LockLists();
    const auto freeOldest = [this] {
        const SourceIndex index = mReservedPlaces.front().index;
        mReservedPlaces.pop_front();
        mSources[index]->SetFlags(kSource_Closed);
        UpdateRecoveryOfAudioFileSource(index);
    };
    while (!mReservedPlaces.empty() && mSerializer->AreOnDisk(mReservedPlaces.front().changeCount)) freeOldest();
    if (inOffer == Offer::kAll && !mReservedPlaces.empty() && mSources.FindFree() == kNoSource) freeOldest();
    const SourceIndex index = mSources.FindFree();
    if (index != kNoSource) mSources[index]->SetFlags(kReserved);
    return index;
}

boost::intrusive_ptr<AudioFileSource> AudioFileSystem::GetAudioFileSource(SourceIndex inIndex) {
    return Forward(boost::intrusive_ptr<AudioFileSource>(),
                   [&](AudioFileSystem& s) { return s.GetAudioFileSourceImpl(inIndex); });
}

boost::intrusive_ptr<AudioFileSource> AudioFileSystem::GetAudioFileSourceImpl(SourceIndex inIndex) const {
    return inIndex < mSources.size() ? mSources[inIndex] : nullptr;
}

}  // namespace vtb::afs
