// The list of backing files. A place is free while its source is closed.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include <algorithm>
#include <new>
#include <utility>

namespace vtb::afs {

namespace {

using SourceList = std::vector<boost::intrusive_ptr<AudioFileSource>>;

bool IsClosed(const boost::intrusive_ptr<AudioFileSource>& inSource) {
    return (inSource->GetFlags() & kSource_Closed) != 0;
}

SourceIndex FindFreePlace(const SourceList& inSources) {
    const auto place =
        std::ranges::find_if(inSources, [](const auto& inSource) { return inSource->GetFlags() == kSource_Closed; });
    return place == inSources.end() ? kNoSource : static_cast<SourceIndex>(place - inSources.begin());
}

}  // namespace

SourceIndex AudioFileSystem::AudioSourceOpen(const vidavad::UTF16String& inPath, std::uint32_t inFlags,
                                             std::int64_t inTotalSize, boost::intrusive_ptr<FileReader> inReader) {
    if ((inFlags & kSource_TempFile) && (inFlags & kSource_ReadOnly)) return kNoSource;
    const std::lock_guard lock(mSourceListMutex);  // until it is open, or the next one takes the same place
    const SourceIndex index = FindPlaceForSource();
    if (index == kNoSource || !mSources[index]->Open(inPath, inFlags, std::move(inReader))) return kNoSource;
    mSources[index]->SetTotalSize(inTotalSize);
    NoteOpenSource(index);
    return index;
}

SourceIndex AudioFileSystem::AudioSourceOpenWave(const vidavad::UTF16String& inPath, std::uint32_t inFlags,
                                                 const zodedezezuriz::AudioFormat& inFormat, std::int64_t& outLength,
                                                 bool inExisting) {
    const std::lock_guard lock(mSourceListMutex);
    const SourceIndex index = FindPlaceForSource();
    if (index == kNoSource || !mSources[index]->OpenWave(inPath, inFlags, inFormat, outLength, inExisting))
        return kNoSource;
    NoteOpenSource(index);
    return index;
}

/// A source that could not be noted belongs to nobody, and must not hold its file.
void AudioFileSystem::NoteOpenSource(SourceIndex inIndex) {
    try {
        UpdateRecoveryOfAudioFileSource(inIndex);
    } catch (...) {
        AudioSourceClose(inIndex);
        throw;
    }
}

std::uint32_t AudioFileSystem::AudioSourceReOpen(SourceIndex inIndex, std::uint32_t inFlags, std::int64_t inTotalSize,
                                                 boost::intrusive_ptr<FileReader> inReader) {
    const std::lock_guard lock(mSourceListMutex);
    if (inIndex >= mSources.size()) return 0;
    mSources[inIndex]->ReOpen(inFlags, inTotalSize, std::move(inReader));
    UpdateRecoveryOfAudioFileSource(inIndex);
    return 0;
}

/// The file is let go at once. Its place, and what the recovery files say of it, wait: after a crash a block record
/// from before would else find no audio, or that of the next file.
std::uint32_t AudioFileSystem::AudioSourceClose(SourceIndex inIndex) {
    const std::lock_guard lock(mSourceListMutex);
    if (inIndex >= mSources.size() || IsClosed(mSources[inIndex])) return 0;
    mSources[inIndex]->Close();
    mSources[inIndex]->SetFlags(kSource_Closed | kSource_Reserved);
    try {
        mReservedPlaces.push_back({inIndex, mSerializer->GetChangeCount()});
    } catch (const std::bad_alloc&) {  // it stays reserved until the end; there are thousands
    }
    return 0;
}

void AudioFileSystem::FreeReservedPlaces() {
    while (!mReservedPlaces.empty() && mSerializer->AreOnDisk(mReservedPlaces.front().changeCount))
        FreeOldestReservedPlace();
}

void AudioFileSystem::FreeOldestReservedPlace() {
    const SourceIndex index = mReservedPlaces.front().index;
    mReservedPlaces.pop_front();
    mSources[index]->SetFlags(kSource_Closed);
    UpdateRecoveryOfAudioFileSource(index);
}

/// Waits for the disk only when nothing but reserved places is left.
SourceIndex AudioFileSystem::FindPlaceForSource() {
    FreeReservedPlaces();
    const SourceIndex index = FindFreePlace(mSources);
    if (index != kNoSource || mReservedPlaces.empty()) return index;
    const bool isOnDisk = mSerializer->FlushBlockList();
    FreeReservedPlaces();
    // On a disk that is full for long a file must open all the same. The recovery files change together, so a crash can
    // only mix up the two within the moment in which they do.
    if (!isOnDisk && !mReservedPlaces.empty()) FreeOldestReservedPlace();
    return FindFreePlace(mSources);
}

boost::intrusive_ptr<AudioFileSource> AudioFileSystem::GetAudioFileSource(SourceIndex inIndex) {
    return Forward(boost::intrusive_ptr<AudioFileSource>(),
                   [&](AudioFileSystem& s) { return s.GetAudioFileSourceImpl(inIndex); });
}

boost::intrusive_ptr<AudioFileSource> AudioFileSystem::GetAudioFileSourceImpl(SourceIndex inIndex) const {
    return inIndex < mSources.size() ? mSources[inIndex] : nullptr;
}

bool AudioFileSystem::FindAudioSourceByFilenameImpl(const vidavad::UTF16String& inName, SourceIndex& outIndex) {
    if (inName.empty()) return false;
    const std::lock_guard lock(mSourceListMutex);
    const auto source = std::find_if(mSources.begin(), mSources.end(),
                                     [&](const auto& inSource) { return inSource->GetFileName() == inName; });
    if (source == mSources.end()) return false;
    outIndex = static_cast<SourceIndex>(source - mSources.begin());
    return true;
}

}  // namespace vtb::afs
