// The list of backing files. A place is free while its source is closed.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/AudioFileSubSystem/FileSystemSerializer.h"

#include <algorithm>
#include <utility>

namespace vtb::afs {

namespace {

using SourceList = std::vector<boost::intrusive_ptr<AudioFileSource>>;

bool IsFree(const boost::intrusive_ptr<AudioFileSource>& inSource) {
    return (inSource->GetFlags() & kSource_Closed) != 0;
}

SourceIndex FindFreePlace(const SourceList& inSources) {
    const auto place = std::find_if(inSources.begin(), inSources.end(), IsFree);
    return place == inSources.end() ? kNoSource : static_cast<SourceIndex>(place - inSources.begin());
}

}  // namespace

SourceIndex AudioFileSystem::AudioSourceOpen(const vidavad::UTF16String& inPath, std::uint32_t inFlags,
                                             std::int64_t inTotalSize, boost::intrusive_ptr<FileReader> inReader,
                                             bool inRecordRecovery) {
    if ((inFlags & kSource_TempFile) && (inFlags & kSource_ReadOnly)) return kNoSource;
    const std::lock_guard lock(mSourceListMutex);  // until it is open, or the next one takes the same place
    CloseUnusedSources();
    const SourceIndex index = FindFreePlace(mSources);
    if (index == kNoSource || !mSources[index]->Open(inPath, inFlags, std::move(inReader))) return kNoSource;
    mSources[index]->SetTotalSize(inTotalSize);
    UpdateRecoveryOfAudioFileSource(index, inRecordRecovery);
    return index;
}

SourceIndex AudioFileSystem::AudioSourceOpenWave(const vidavad::UTF16String& inPath, std::uint32_t inFlags,
                                                 const zodedezezuriz::AudioFormat& inFormat, std::int64_t& outLength,
                                                 bool inExisting) {
    const std::lock_guard lock(mSourceListMutex);
    CloseUnusedSources();
    const SourceIndex index = FindFreePlace(mSources);
    if (index == kNoSource || !mSources[index]->OpenWave(inPath, inFlags, inFormat, outLength, inExisting))
        return kNoSource;
    UpdateRecoveryOfAudioFileSource(index, true);
    return index;
}

std::uint32_t AudioFileSystem::AudioSourceReOpen(SourceIndex inIndex, std::uint32_t inFlags, std::int64_t inTotalSize,
                                                 boost::intrusive_ptr<FileReader> inReader) {
    const std::lock_guard lock(mSourceListMutex);
    if (inIndex >= mSources.size()) return 0;
    mSources[inIndex]->ReOpen(inFlags, inTotalSize, std::move(inReader));
    UpdateRecoveryOfAudioFileSource(inIndex, true);
    return 0;
}

std::uint32_t AudioFileSystem::AudioSourceClose(SourceIndex inIndex) {
    const std::lock_guard lock(mSourceListMutex);
    if (inIndex >= mSources.size() || IsFree(mSources[inIndex])) return 0;
    mSources[inIndex]->Close();
    UpdateRecoveryOfAudioFileSource(inIndex, true);
    return 0;
}

/// The next file that is opened takes their places. After a crash a record from before would then give the blocks of
/// one file to another, so on a full disk they wait.
void AudioFileSystem::CloseUnusedSources() {
    if (mUnusedSources.empty() || !mSerializer->FlushBlockList()) return;
    for (const SourceIndex index : std::exchange(mUnusedSources, {})) AudioSourceClose(index);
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
