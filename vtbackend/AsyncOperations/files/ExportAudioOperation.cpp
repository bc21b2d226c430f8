/*
 * Saves an audio document to disk, either by copying its source file and giving the copy new
 * metadata, or by reading the samples and handing them to a format's writer. Export chooses the
 * way, and the new file takes the target's place only in Commit; where source and target are one
 * file, a copy comes down to writing metadata in place. TakeSnapshot must run before Process,
 * because the export works on the settings and metadata cloned there. Failures travel as
 * exceptions to Process, which names the target in them, while lesser troubles gather in
 * mWarningText. A cancel is noticed through mCancelRequested between steps and blocks.
 */
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"

#include "vtbackend/AsyncOperations/files/FileReplacement.h"
#include "vtbackend/AsyncOperations/files/MetadataInPlace.h"
#include "vtbackend/AsyncOperations/SideWorker.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/core/BufferUtils.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/wave/WaveFormat.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"
#include "vtbackend/metadata/MetadataResourceBuffer.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <set>
#include <utility>

namespace vtb {

using vidavad::filesupport::file_exception;
using zodedezezuriz::AudioFormat;

namespace {

// The numbers go out as the code of the AsyncOperationError, so changing one changes what its
// receiver sees. None has the value 9.
enum ErrorCode {
    kError_NothingToExport = 1,
    kError_Detach = 2,
    kError_NoWriter = 3,
    kError_Target = 4,
    kError_Initialize = 5,
    kError_Start = 6,
    kError_Write = 7,
    kError_Finish = 8,
    kError_Replace = 10
};

// The part of the progress that FlushBlocks fills. Encode then goes on from here to 100, or starts
// at 0 if no open file was found.
constexpr float kPercentOfDetaching = 50.0f;

constexpr const char* kWriteText =
    "$$$/vtb/ExportAudioOperation/UnavailableDestinationError=An error occurred when saving the file to disk. The "
    "destination may be full or no longer available.";
constexpr const char* kFinishText =
    "$$$/VtApp/ExportAudioOperation/OnExportFinished/FinishFinish=Error completing the export process of the file.";

constexpr FileReplacement::Refusal kRefusal = {
    kError_Target,
    "$$$/VtApp/ExportAudioOperation/OnExportFinished/DirectoryWritable=The target directory is not writable.",
    "$$$/VtApp/ExportAudioOperation/OnExportFinished/FileShare=The file is in use by another application and cannot be "
    "overwritten."};

// Being noreturn, it lets MakeSettingsOfFile end in a call of it without returning a value.
[[noreturn]] void Fail(ErrorCode inCode, const vidavad::UTF16String& inText) {
    throw AsyncOperationException({inCode, inText});
}

[[noreturn]] void Fail(ErrorCode inCode, const char* inZString) {
    Fail(inCode, vidavad::ZString(inZString));
}

[[noreturn]] void FailToDetach() {
    Fail(kError_Detach,
         "$$$/VtApp/ExportAudioOperation/OnExportFinished/FlushError=There was an error trying to flush the original "
         "audio file.");
}

// The writer's own reason goes before the general text, which is used only if that reason is
// empty. Call it directly after the writer's method, before another call can change the reason.
void Check(FerroAudioWriter::FerroAudioWriterExtendedError inResult, const FerroAudioWriter& inWriter, ErrorCode inCode,
           const char* inZString) {
    if (inResult == FerroAudioWriter::kFerroAudioWriterExtendedError_NoError) return;
    const vidavad::UTF16String reason = inWriter.GetExtendedErrorString();
    Fail(inCode, reason.empty() ? vidavad::ZString(inZString) : reason);
}

/// In place of the packet that the file was opened with.
void PutPacket(const XmpMetadata& inMetadata, FerroAudioFileSettings& ioSettings) {
    const vidavad::utility::Guid type = MetadataResource::GetXmpMetadataResourceID();
    XmpMetadata::ByteString packet;
    inMetadata.GetPayload(packet);
    const boost::intrusive_ptr resource(new MetadataResourceBuffer(type, packet.data(), packet.size()));
    FerroAudioFileSettings::MetadataList items;
    ioSettings.GetMetadata(items);
    // Every older packet is removed, and items of other types stay. The new packet takes over the
    // location hint of the one it replaces; if there were several, that of the last.
    std::erase_if(items, [&](const boost::intrusive_ptr<MetadataResource>& inItem) {
        if (inItem->GetTypeID() != type) return false;
        resource->SetLocationHint(inItem->GetLocationHint());
        return true;
    });
    items.push_back(resource);
    // Only the local list has been changed so far, so the settings have to be given it back.
    ioSettings.SetMetadata(items);
}

/// Abandons the file unless it is finished.
class WriterGuard {
public:
    explicit WriterGuard(FerroAudioWriter& ioWriter) : mWriter(ioWriter) {}
    // Runs on a cancel, and also while an exception of WriteSamples or of a check is on its way.
    // An exception leaving a destructor would end the program, so it is caught here.
    ~WriterGuard() {
        if (mIsFinished) return;
        try {
            mWriter.Finish(false);
        } catch (...) {
            // The file is deleted in any case.
        }
    }
    WriterGuard(const WriterGuard&) = delete;
    WriterGuard& operator=(const WriterGuard&) = delete;

    void Finish() {
        // Set before the call: if finishing fails, Check throws, and the destructor must not
        // finish the writer a second time.
        mIsFinished = true;
        Check(mWriter.Finish(true), mWriter, kError_Finish, kFinishText);
    }

private:
    FerroAudioWriter& mWriter;
    bool mIsFinished = false;
};

/// For each channel of the document the one of the file: that of its speaker, where both have the same ones.
std::vector<std::uint64_t> FindPlaces(const AudioFormat& inDocument, const AudioFormat& inFile) {
    // Starts as 0, 1, 2 and so on, which stays when the speakers differ. A document with left,
    // right, center and a file with left, center, right give 0, 2, 1.
    std::vector<std::uint64_t> places(inFile.GetChannelCount());
    std::iota(places.begin(), places.end(), std::uint64_t{0});
    RemapChannelOrdering(inDocument.GetChannelLayout(), inFile.GetChannelLayout(), places);
    return places;
}

/// Whether all channels lie in the file where the document has them.
bool IsInFileOrder(const AudioFormat& inDocument, const AudioFormat& inFile) {
    const std::vector<std::uint64_t> places = FindPlaces(inDocument, inFile);
    // Each place occurs once, so a sorted list means that no channel moves: 0, 1, 2 passes and 0,
    // 2, 1 does not. The layout must also be the one that a wave file would give these channels.
    return std::is_sorted(places.begin(), places.end()) &&
           wave::GetFileLayout(inFile.GetChannelLayout()) == inFile.GetChannelLayout();
}

/// The host's settings may be older than a conversion of the document. Its own order of the same channels stays.
AudioFormat MakeFormatOfFile(AudioFormat ioSettings, const AudioFormat& inDocument) {
    // Passed through unchanged, so that Export finds no channels and fails with
    // kError_NothingToExport.
    if (ioSettings.GetChannelCount() == 0) return ioSettings;  // they are none
    // Settings of 44100 Hz for a document since converted to 48000 Hz give a file of 48000 Hz.
    ioSettings.SetSampleRate(inDocument.GetSampleRate());
    // With stereo settings and a document that is now mono, the layout becomes mono. With equal
    // counts the layout of the settings stays, and FindPlaces sorts the channels into it.
    if (ioSettings.GetChannelCount() != inDocument.GetChannelCount())
        ioSettings.SetChannelLayout(inDocument.GetChannelLayout());
    return ioSettings;
}

/// Another program has written into the samples, which now lie under edits that were made for others.
std::set<vidavad::UTF16String> FindChangedFilesOf(const AudioSourceSequence& inDocument) {
    // A file that was cut up often appears in many pieces and in several channels. Collecting the
    // indexes first means that each file is checked once.
    std::set<std::int32_t> sources;
    for (auto channel = inDocument.ChannelBegin(); channel != inDocument.ChannelEnd(); ++channel) {
        const PieceTable pieces = channel->second->GetPieces();
        pieces.ForEach(0, pieces.GetLength(), [&](std::int64_t, const Piece& inPiece) {
            if (inPiece.source && inPiece.source->GetFile())
                sources.insert(inPiece.source->GetFile()->GetAudioSourceIndex());
        });
    }
    std::set<vidavad::UTF16String> changed;
    for (const std::int32_t index : sources) {
        // A negative index stands for no source. A source that is not found is passed over as
        // well, and so does not count as changed.
        const auto source = index < 0 ? nullptr : afs::AudioFileSystem::GetAudioFileSource(afs::SourceIndex(index));
        if (source && WasChangedWhileRead(*source)) changed.insert(source->GetFileName());
    }
    return changed;
}

/// One buffer for each channel of the file.
struct SampleBlock {
    // All buffers hold the same number of frames: 1000 frames of a 4-byte type take 4000 bytes per
    // channel. They start out as silence, not as whatever the memory held.
    SampleBlock(const AudioFormat& inFormat, std::int64_t inFrames) {
        const zodedezezuriz::AudioSampleType type = inFormat.GetSampleType();
        BufferUtils::CreateByteBuffers(inFrames * zodedezezuriz::GetBytesPerSample(type),
                                       static_cast<std::int32_t>(inFormat.GetChannelCount()), buffers);
        BufferUtils::GetRawVoidBuffers(buffers, channels);
        for (void* channel : channels) FillWithSilence(channel, inFrames, type);
    }

    // Owns the memory into which the pointers in channels lead, so these are of use only as long
    // as the block lives.
    BufferUtils::ByteBuffers buffers;
    std::vector<void*> channels;
};

}  // namespace

// What is missing is noticed only later: without settings Export finds no channels, without a
// document or a writer Encode fails, and without metadata the source is not copied.
ExportAudioOperation::ExportAudioOperation(
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    AudioSourceSequence::Ptr inDocument, const vidavad::UTF16String& inOpenedFrom, const File& inSource,
    const File& inTarget, const File& inTemporary, boost::intrusive_ptr<FerroAudioWriter> inWriter,
    boost::intrusive_ptr<FerroAudioFileSettings> inSettings, boost::intrusive_ptr<XmpMetadata> inMetadata,
    std::uint32_t inXmpHandlerID, std::uint32_t inOptions, bool inSavePeakFile, ExportConstants::ExportType inType,
    bool inReadSpectralAudio, std::int64_t inRangeStart, std::int64_t inRangeLength, bool inIsRanged)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mDocument(std::move(inDocument)),
      mOpenedFrom(inOpenedFrom),
      mSource(inSource),
      mTarget(inTarget),
      mTemporary(inTemporary),
      mMark(std::in_place, *this, inTarget),
      mWriter(std::move(inWriter)),
      mSettings(std::move(inSettings)),
      mMetadata(std::move(inMetadata)),
      mXmpHandlerID(inXmpHandlerID),
      mOptions(inOptions),
      mType(inType),
      mReadSpectralAudio(inReadSpectralAudio),
      mRangeStart(inRangeStart),
      mRangeLength(inRangeLength),
      mIsRanged(inIsRanged),
      // The overview is that of the whole document.
      mSavePeakFile(inSavePeakFile && !inIsRanged && !inReadSpectralAudio) {
    if (mSettings) mSettings->KeepMetadata();
    // Taken from the objects as they are now, and so renewed when SetAudioSourceSequence exchanges
    // the document. Encode has them follow to the copies that get written.
    mPlaces = {mDocument.get(), mSettings.get(), mMetadata.get()};
}

// Belongs before TakeSnapshot, whose clones are not renewed here. Both the document and the
// settings are used without a test, so neither may be null.
void ExportAudioOperation::SetAudioSourceSequence(AudioSourceSequence::Ptr inDocument) {
    mDocument = std::move(inDocument);
    mSettings->SetSampleCount(mDocument->GetDuration());
    mPlaces = {mDocument.get(), mSettings.get(), mMetadata.get()};
}

vidavad::UTF16String ExportAudioOperation::GetFormatDescription() const {
    return mWriter ? mWriter->GetFormatDescription() : vidavad::UTF16String();
}

boost::intrusive_ptr<FerroAudioFileSettings> ExportAudioOperation::GetSettings() const {
    return mSettings;
}

boost::intrusive_ptr<XmpMetadata> ExportAudioOperation::GetXmpMetadata() const {
    return mMetadata;
}

// The texts become one string, which Export passes to Warn at its end, with two spaces between
// them.
void ExportAudioOperation::AddWarning(const vidavad::UTF16String& inText) {
    if (!mWarningText.empty()) mWarningText += u"  ";
    mWarningText += inText;
}

bool ExportAudioOperation::IsDisablingSavingOptimization() const {
    return (mOptions & ExportConstants::kOptions_NoSavingOptimization) != 0;
}

// From here on mDocument is the snapshot, so later edits no longer reach the export. The settings
// are cloned before their format is adapted, which leaves the object that GetSettings returns as
// the host made it.
void ExportAudioOperation::TakeSnapshot() {
    mDocument = AudioSourceSequence::CreateSnapshot(mDocument);
    if (mSettings) mSettingsToWrite = mSettings->Clone();
    if (mSettings && mDocument)
        mSettingsToWrite->SetAudioFormat(MakeFormatOfFile(mSettings->GetAudioFormat(), mDocument->GetAudioFormat()));
    if (mMetadata) mMetadataToWrite = mMetadata->Clone();
}

// Not before Process is over, since Encode and ReadSamples need the document up to the saving of
// the peak file.
void ExportAudioOperation::ReleaseSnapshot() {
    mDocument.reset();
    mMark.reset();
}

void ExportAudioOperation::Process() {
    AsyncOperationError failure;
    try {
        return Export();
    } catch (const AsyncOperationException& exception) {
        failure = exception.GetError();
    } catch (const file_exception& error) {
        // Errors of copying and of replacing are caught closer to their cause and get kError_Write
        // and kError_Replace. What arrives here comes from the other file work.
        failure = {kError_Target, ExplainError(kFinishText, error)};
    }
    failure.SetErrorText(NameTarget(failure.GetErrorText(), mTarget));
    throw AsyncOperationException(failure);
}

void ExportAudioOperation::Export() {
    FileReplacement file(mTarget, kRefusal, mTemporary);
    file.CheckFolder();
    // Missing settings give an empty format with no channels, and so end in the same error as
    // settings without channels.
    const AudioFormat format = mSettingsToWrite ? mSettingsToWrite->GetAudioFormat() : AudioFormat();
    if (format.GetChannelCount() == 0) {
        Fail(kError_NothingToExport,
             "$$$/VtApp/ExportAudioOperation/OnExportFinished/NoAudioChannels=Internal error.  No audio channels "
             "available for export.");
    }
    // A copy needs both that the source holds the wanted audio and that its metadata can be
    // changed without the writer. If only the first is true, the audio is encoded, and
    // WarnOfLossyFormat may have something to say.
    const bool isSourceEnough = HasAudioOfSource(), isCopy = isSourceEnough && !IsPacketOfWriter();
    // When a copy would go onto itself, nothing is replaced and only the metadata change, so the
    // target need not be taken. The refusals come before the flush, while the open file is still
    // as it was.
    if (!isCopy || !(mSource == mTarget)) {
        file.TakeTarget();
        RefuseToLoseWorkOfOthers(isCopy && FerroHost::Instance().HasPictures(mSource.FullPath()));
    }
    const bool isFlushed = FlushAudioFileIfNeeded();
    // Nothing has been written to the target yet, and mDidSaveComplete stays as it was.
    if (mCancelRequested) return;

    mDidSaveComplete = isCopy ? SaveByCopy(file) : Encode(file, format, isFlushed ? kPercentOfDetaching : 0.0f);
    if (mDidSaveComplete) {
        // The file is in place now, so a cancel that arrives late must not make the export count
        // as canceled.
        IgnoreCancel();
        if (isSourceEnough && !isCopy) WarnOfLossyFormat();
        SetProgress(100.0f);
    }
    if (!mWarningText.empty()) Warn(mWarningText);
}

/// Of a film, only the sound would be left. What another program has written into a file that the document reads would
/// be gone.
void ExportAudioOperation::RefuseToLoseWorkOfOthers(bool inIsFilm) {
    // Copying a film carries its pictures along, so a target with pictures may then be replaced.
    // In every other case its pictures would go.
    if (!inIsFilm && FerroHost::Instance().HasPictures(mTarget.FullPath())) {
        Fail(kError_Target,
             "$$$/VtBackEnd/ExportAudioOperation/Pictures=The file has pictures, which would be lost. Save the sound "
             "under another name.");
    }
    std::set<vidavad::UTF16String> changed;
    if (mDocument) changed = FindChangedFilesOf(*mDocument);
    // Asked for separately, since after edits the document may have no piece left from the file it
    // was opened from. A name found both ways is in the set once.
    if (WasChangedWhileRead(File(mOpenedFrom))) changed.insert(mOpenedFrom);
    if (changed.empty()) return;
    const vidavad::UTF16String text = vidavad::ZString(
        "$$$/VtBackEnd/ExportAudioOperation/Changed=Another program has changed the file from which the audio comes.");
    // Identities are compared instead of names, so the target is recognized under another path
    // too. A changed file that is the target ends the export; changed files elsewhere stay on disk
    // and bring one warning together.
    for (const vidavad::UTF16String& file : changed)
        if (File(file).GetIdentity() == mTarget.GetIdentity()) Fail(kError_Target, text);
    AddWarning(text);
}

/// Then the audio need not be written anew.
bool ExportAudioOperation::HasAudioOfSource() const {
    const bool isWholeDocument = !mIsRanged && !mReadSpectralAudio;
    // The metadata are required because SaveByCopy uses them without a test. No samples are
    // compared here: kOptions_NoSavingOptimization is how a caller rules the copy out.
    return mMetadataToWrite && isWholeDocument && !IsDisablingSavingOptimization() && mSource.Exists();
}

/// Then only the format's plug-in can put the metadata into the file, and does so when it writes all of it.
bool ExportAudioOperation::IsPacketOfWriter() const {
    const vidavad::UTF16String source = mSource.FullPath();
    // Without a writer the answer is no, and the copy goes ahead. SaveByCopy then warns if the
    // metadata have no way into the file.
    return mWriter && !XmpMetadata::HasFileHandler(source) && mWriter->KeepsXmpPacketOf(source, mSettingsToWrite);
}

/// Who changed no more than a title expects the audio to stay as it was.
void ExportAudioOperation::WarnOfLossyFormat() {
    FerroPlugin::ExtendedExportSettingsInfo info;
    // The writer cannot be null here: Export calls this only after IsPacketOfWriter was true,
    // which needs one. If it gives no information, there is no warning.
    if (!mWriter->GetExtendedExportSettingsInfo(mSettingsToWrite, info) || !info.lossy) return;
    AddWarning(vidavad::ZString(
        "$$$/VtBackEnd/ExportAudioOperation/EncodedAnew=To change the metadata of this file, its audio had to be "
        "encoded anew, and lost a little of its quality."));
}

// The settings, the check for room and the loop in WriteSamples all take the length from here, so
// that they agree.
std::int64_t ExportAudioOperation::CountFrames() const {
    return mIsRanged && mRangeLength > 0 ? mRangeLength : mDocument->GetDuration();
}

/// Those of the host, with the length and the metadata that the file will have, as far as its format takes them.
boost::intrusive_ptr<FerroAudioFileSettings> ExportAudioOperation::MakeSettingsOfFile() const {
    // Const protects the pointer but not the settings behind it: the clone is changed here. Length
    // and packet must be in it before ChooseSettings, since the writer judges by them.
    mSettingsToWrite->SetSampleCount(CountFrames());
    if (mMetadataToWrite) PutPacket(*mMetadataToWrite, *mSettingsToWrite);
    // The writer may give back other settings than it was offered, and Initialize must get those.
    // Null means that the format cannot take the audio.
    const boost::intrusive_ptr<FerroAudioFileSettings> chosen = mWriter->ChooseSettings(mSettingsToWrite);
    if (chosen) return chosen;
    const vidavad::UTF16String reason = mWriter->GetExtendedErrorString();
    Fail(kError_Start, reason.empty() ? vidavad::ZString("$$$/VtBackEnd/ExportAudioOperation/UnfitFormat=Files of this "
                                                         "kind cannot hold the audio as it is.")
                                      : reason);
}

// Returns whether an open file was found, on which it depends where the progress of Encode begins.
// Exports other than Save and SaveAs leave the document attached to its file.
bool ExportAudioOperation::FlushAudioFileIfNeeded() {
    if (mType != ExportConstants::kExportType_Save && mType != ExportConstants::kExportType_SaveAs) return false;
    const auto file = afs::AudioFileSystem::FindVirtualAudioFileFromFilename(mOpenedFrom);
    if (file && file->IsQuiet()) FailToDetach();  // silence would be saved
    if (file) FlushBlocks(*file);
    // A canceled walk leaves blocks behind, so the file must keep its name and is not flushed as a
    // whole.
    if (mCancelRequested) return file != nullptr;
    // Takes along what the walk leaves where it is, blocks that are still being written, and other files over the name.
    if (!afs::AudioFileSystem::FlushByFilename(mOpenedFrom)) FailToDetach();
    if (file) file->ClearFileName();
    return file != nullptr;
}

void ExportAudioOperation::FlushBlocks(afs::VirtualAudioFile& ioFile) {
    // In bytes, as the blocks count theirs: 1000 samples with an alignment of 4 make 4000. An
    // empty file gives 0, and the loop with its division is then not entered.
    const std::int64_t total = ioFile.GetSampleCount() * ioFile.GetAlign();
    std::int64_t done = 0;
    for (afs::BlockIndex index = ioFile.GetBlockBegin();
         index != ioFile.GetBlockEnd() && done < total && !mCancelRequested;) {
        const afs::VirtualAudioBlock* const block = afs::AudioFileSystem::GetBlockPtrFromIndex(index);
        if (!block || !ioFile.FlushBlock(index)) FailToDetach();
        done += block->byteCount;
        index = block->next;
        // After 3000 of 12000 bytes this reports 12.5, a quarter of the 50 percent.
        SetProgress(static_cast<float>(done) * kPercentOfDetaching / static_cast<float>(total));
    }
    // The chain ended before all samples were covered. After a cancel that is to be expected,
    // otherwise part of the audio is missing.
    if (done < total && !mCancelRequested) FailToDetach();
}

bool ExportAudioOperation::SaveByCopy(FileReplacement& ioFile) {
    // That is 2097152 bytes, or 2 MiB.
    constexpr std::size_t kChunkSize = 2 << 20;
    ioFile.CheckIsFree();
    // Without a writer nobody can put them where only the format's plug-in looks for them.
    const bool canTakeMetadata = mWriter || !FerroHost::Instance().KeepsXmpPacketOf(mSource.FullPath());
    if (mSource == mTarget) {
        if (!canTakeMetadata || !WriteMetadataInPlace(*mMetadataToWrite, mSource.FullPath(), mXmpHandlerID)) {
            AddWarning(vidavad::ZString(
                "$$$/VtApp/ExportAudioOperation/OnExportFinished/XmpMetadataWriteErrorSave=XMP metadata could not be "
                "saved to the file."));
        }
        // Counts as saved even if the metadata could not be written, because the audio in the file
        // is whole. The user gets the warning.
        return true;
    }
    try {
        // False means that a cancel stopped the copy. Commit is then not reached, and the old
        // target stays.
        if (!ioFile.CopyFrom(mSource, kChunkSize, mCancelRequested,
                             [this](float inPercent) { SetProgress(inPercent); }))
            return false;
    } catch (const file_exception& error) {
        Fail(kError_Write, ExplainError(kWriteText, error));
    }
    // Written before Commit, so that the new audio does not appear under the target's name without
    // its metadata.
    if (!canTakeMetadata || !ioFile.WriteMetadata(*mMetadataToWrite, mXmpHandlerID)) {
        AddWarning(vidavad::ZString(
            "$$$/VtApp/ExportAudioOperation/OnExportFinished/XmpMetadataWriteError=XMP metadata could not be written "
            "to the file."));
    }
    return Commit(ioFile);
}

// The order is fixed: the settings are chosen before Initialize, the samples lie between Start and
// Finish, the metadata follow the finished file, and Commit comes last. Until then the writer
// works on the temporary file of ioFile.
bool ExportAudioOperation::Encode(FileReplacement& ioFile, const AudioFormat& inFormat, float inFirstPercent) {
    if (!mDocument) {
        Fail(kError_NothingToExport,
             "$$$/VtApp/ExportAudioOperation/OnExportFinished/NoWaveAsset=Internal error.  No WaveAsset available for "
             "export.");
    }
    if (!mWriter)
        Fail(kError_NoWriter, "$$$/VtApp/ExportAudioOperation/OnExportFinished/NoWriter=Could not get a file writer.");
    ioFile.CheckIsFree();  // not only when all is written
    // Comes before MakeSettingsOfFile makes the packet, so that what changes in the metadata here
    // is still in it.
    mPlaces.Follow(*mDocument, *mSettingsToWrite, mMetadataToWrite.get());
    const boost::intrusive_ptr<FerroAudioFileSettings> settings = MakeSettingsOfFile();
    Check(mWriter->Initialize(ioFile.GetFile().FullPath(), settings), *mWriter, kError_Initialize,
          "$$$/VtApp/ExportAudioOperation/OnExportFinished/Initialize=Could not initialize for file writing.");
    // Created only once Initialize has succeeded, so a writer that was never set up is not
    // finished. From here on each early end abandons the file.
    WriterGuard writer(*mWriter);
    Check(mWriter->Start(), *mWriter, kError_Start,
          "$$$/VtApp/ExportAudioOperation/OnExportFinished/WriteStart=Could not start file writing.");
    ioFile.Hold();
    AddWarningsOfWriter();
    const bool hasKnownSize = mWriter->IsWritingRealTimeReadableFormat();
    // Only here does the size follow from the frames: 2880000 frames of 8 bytes need 23040000.
    // Failing now spares the user a long export that ends on a full disk.
    if (hasKnownSize && !ioFile.HasRoomFor(CountFrames() * inFormat.GetSampleAlignment()))
        Fail(kError_Write, vidavad::ZString(kWriteText) + u" (" + mTarget.FullPath() + u")");
    mIsNewMediaFile = true;
    // The peaks are those of the document, and fit the file only if its channels lie in the same
    // order.
    if (!hasKnownSize || !IsInFileOrder(mDocument->GetAudioFormat(), inFormat)) mSavePeakFile = false;

    WriteSamples(ioFile, inFormat, inFirstPercent);
    // The guard then finishes the writer with false, and the target keeps its old content.
    if (mCancelRequested) return false;
    writer.Finish();
    AddWarningsOfWriter();
    // Not before, also where the packet is to stand in front: a new file may take the place of the one that is written.
    bool ignored = false;
    if (mMetadataToWrite && !mWriter->DoNotUseXmpHandler(ignored)) {
        WriteMetadata(ioFile,
                      "$$$/VtApp/ExportAudioOperation/OnExportFinished/XmpMetadataWrite=XMP metadata could not be "
                      "written to the file.");
    }
    if (!Commit(ioFile)) return false;
    // The target has been replaced, so from here on a cancel comes too late. The peak file is
    // stored for the target's path and therefore waits for the commit.
    IgnoreCancel();
    if (mSavePeakFile) mDocument->SavePeakFile(mTarget.FullPath());  // without it the overview is made anew
    return true;
}

/// While one block is written, the next one is read.
void ExportAudioOperation::WriteSamples(FileReplacement& ioFile, const AudioFormat& inFormat, float inFirstPercent) {
    // With 2500 frames and blocks of 1000, the loop writes 1000, 1000 and 500 frames from buffers
    // 0, 1 and 0.
    const std::int64_t start = mIsRanged ? mRangeStart : 0;
    const std::int64_t frames = CountFrames();
    // At least one frame, since with 0 the loop would not move on.
    const std::int64_t blockSize = std::max(perf::GetConformBlockSize(), 1u);
    std::array<SampleBlock, 2> blocks{SampleBlock(inFormat, blockSize), SampleBlock(inFormat, blockSize)};
    // Declared after the blocks and so destroyed before them, because a reading that is under way
    // writes into their memory.
    SideWorker reading;
    const auto startReading = [&](std::int64_t inPosition, const SampleBlock& inBlock) {
        if (inPosition >= frames) return;
        // The position is captured by value, since the parameter is gone when the worker runs. The
        // channels are bound to the vector of the block itself, and the other references are to
        // locals that outlive the worker.
        reading.Start([&, inPosition, &channels = inBlock.channels] {
            ReadSamples(start + inPosition, std::min(blockSize, frames - inPosition), channels, inFormat);
        });
    };
    startReading(0, blocks[0]);
    std::size_t current = 0;
    for (std::int64_t done = 0; done < frames && !mCancelRequested; current = 1 - current) {
        const std::int64_t count = std::min(blockSize, frames - done);
        zedevirav::ReadingThreads::Instance().GiveWay();
        // The block to be written must be completely read first, and only then is the worker free
        // for the next one, which goes into the other buffer.
        reading.Finish();
        startReading(done + count, blocks[1 - current]);
        Check(mWriter->WriteChannels(done, count, blocks[current].channels), *mWriter, kError_Write, kWriteText);
        AddWarningsOfWriter();
        // Reports the share reached before this block: with 4000 frames, blocks of 1000 and a
        // start at 50, that gives 50, 62.5, 75 and 87.5. A shorter last block reports nothing, as
        // Export sets 100 itself.
        if (count == blockSize) {
            const float share = static_cast<float>(done) / static_cast<float>(frames);
            SetProgress(inFirstPercent + share * (100.0f - inFirstPercent));
        }
        done += count;
        ioFile.NoteLength(done * inFormat.GetSampleAlignment());
    }
}

// Runs in the worker while the writer handles the other block, so it must not touch what the
// writing side changes. The document is the snapshot.
void ExportAudioOperation::ReadSamples(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels,
                                       const AudioFormat& inFormat) const {
    std::vector<void*> channels;
    // The document fills its channels in its own order, while the buffers are in that of the file.
    // With places 0, 2, 1 its second channel is read into the third buffer.
    for (const std::uint64_t place : FindPlaces(mDocument->GetAudioFormat(), inFormat))
        channels.push_back(inChannels[place]);
    const bool isRead = mReadSpectralAudio
                            ? mDocument->GetSpectralAudioData_Native(inStart, inCount, channels.size(), channels.data(),
                                                                     inFormat.GetSampleType())
                            : mDocument->GetAudioData_Native(inStart, inCount, channels.size(), channels.data(),
                                                             inFormat.GetSampleType(), mIsRanged);
    if (!isRead) throw AsyncOperationException(CreateAudioReadError());
}

// A failure is only a warning, as the audio is already complete. The caller has to make sure that
// there are metadata.
void ExportAudioOperation::WriteMetadata(FileReplacement& ioFile, const char* inWarning) {
    if (!ioFile.WriteMetadata(*mMetadataToWrite, mXmpHandlerID)) AddWarning(vidavad::ZString(inWarning));
}

/// Of its last call. It may say the same of every block.
void ExportAudioOperation::AddWarningsOfWriter() {
    // Looks for the text anywhere in what was gathered, so a warning that is part of a longer one
    // is left out too.
    for (const vidavad::UTF16String& warning : mWriter->GetWarnings())
        if (mWarningText.find(warning) == vidavad::UTF16String::npos) AddWarning(warning);
}

bool ExportAudioOperation::Commit(FileReplacement& ioFile) {
    // The last moment at which a cancel still keeps the old file.
    if (mCancelRequested) return false;
    // Saving a document over its own file keeps the sidecar, which belongs to it. Over any other
    // file the old sidecar describes audio that is about to go, and would be taken for that of the
    // new file.
    const bool isOwnFile = mType == ExportConstants::kExportType_Save || mTarget == File(mOpenedFrom);
    if (!isOwnFile) ioFile.DropOldSidecar();
    try {
        // False means that the audio is in place but its sidecar is not. That is no reason to call
        // the export failed, so it goes on with a warning.
        if (ioFile.Commit()) return true;
    } catch (const file_exception& error) {
        Fail(kError_Replace, ExplainError(kFinishText, error));
    }
    AddWarning(vidavad::ZString(
        "$$$/VtApp/ExportAudioOperation/OnExportFinished/XmpMetadataRename=XMP metadata sidecar could not be "
        "finalized."));
    return true;
}

}  // namespace vtb
