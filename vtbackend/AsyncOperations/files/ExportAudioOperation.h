#pragma once

#include "vtbackend/AsyncOperations/files/ExportConstants.h"
#include "vtbackend/AsyncOperations/files/PlacesInSamples.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/SaveMark.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

namespace zodedezezuriz {
class AudioFormat;
}

namespace vtb {

namespace afs {
class VirtualAudioFile;
}
class FileReplacement;

/// Saves a waveform document, or a part of it, as a media file. The file is written beside the target and takes its
/// place in one step: failed or cancelled, the export leaves the target as it was. From the moment in which the
/// operation is made until it has ended, nobody else opens the target. Where two saves of one file run side by side, the
/// slower one stays: the IOBound queue runs them one after another, so that the newer one does.
///
/// A document that is saved over the file that it was opened from first takes its audio into temporary storage, and
/// with it every copy and undo step that shares the audio. The host lets go of the file's reader before.
class ExportAudioOperation : public AsyncOperation {
public:
    using File = vidavad::filesupport::File;

    /// inOpenedFrom: the name under which the document's audio was opened. inSource: a file with the document's audio
    /// as it is now; when it exists, it is copied with the new metadata, unless the options want the audio written
    /// anew. inTemporary: what is written; may be the target, for any free name beside that. inMetadata may be null.
    ///
    /// Takes the metadata resources of the settings into memory: most are read from the very file that is replaced.
    ExportAudioOperation(const vidavad::UTF16String& inProgressDescription,
                         const vidavad::UTF16String& inGeneralDescription,
                         boost::intrusive_ptr<AudioSourceSequence> inDocument, const vidavad::UTF16String& inOpenedFrom,
                         const File& inSource, const File& inTarget, const File& inTemporary,
                         boost::intrusive_ptr<FerroAudioWriter> inWriter,
                         boost::intrusive_ptr<FerroAudioFileSettings> inSettings,
                         boost::intrusive_ptr<XmpMetadata> inMetadata, std::uint32_t inXmpHandlerID,
                         std::uint32_t inOptions, bool inSavePeakFile, ExportConstants::ExportType inType,
                         bool inReadSpectralAudio, std::int64_t inRangeStart, std::int64_t inRangeLength,
                         bool inIsRanged);

    void SetAudioSourceSequence(boost::intrusive_ptr<AudioSourceSequence> inDocument);  // before it starts; not null

    ExportConstants::ExportType GetExportType() const { return mType; }
    vidavad::UTF16String GetFileName() const { return mTarget.FullPath(); }  // of the target
    vidavad::UTF16String GetFormatDescription() const;
    boost::intrusive_ptr<FerroAudioFileSettings> GetSettings() const;
    boost::intrusive_ptr<XmpMetadata> GetXmpMetadata() const;

    // When it has ended:
    vidavad::UTF16String GetWarningText() const { return mWarningText; }  // also among those of the operation's error
    bool IsNewMediaFile() const { return mIsNewMediaFile; }               // it was encoded, not copied
    bool DidSaveComplete() const { return mDidSaveComplete; }             // the target is the new file

    bool GetExecuteWithoutUndo() const { return mExecuteWithoutUndo; }  // kept for the application
    void SetExecuteWithoutUndo(bool inWithoutUndo) { mExecuteWithoutUndo = inWithoutUndo; }

protected:
    void TakeSnapshot() override;
    void ReleaseSnapshot() override;
    void Process() override;

    void AddWarning(const vidavad::UTF16String& inText);
    bool IsDisablingSavingOptimization() const;
    /// Takes the document's audio out of the file that it was opened from. False when there was none to take.
    bool FlushAudioFileIfNeeded();

private:
    void Export();
    void FlushBlocks(afs::VirtualAudioFile& ioFile);
    // The three that return a bool are false when they were cancelled.
    bool SaveByCopy(FileReplacement& ioFile);
    bool Encode(FileReplacement& ioFile, const zodedezezuriz::AudioFormat& inFormat, float inFirstPercent);
    void RefuseToLoseWorkOfOthers(bool inIsFilm);
    bool HasAudioOfSource() const;
    bool IsPacketOfWriter() const;
    void WarnOfLossyFormat();
    std::int64_t CountFrames() const;
    boost::intrusive_ptr<FerroAudioFileSettings> MakeSettingsOfFile() const;
    void WriteSamples(FileReplacement& ioFile, const zodedezezuriz::AudioFormat& inFormat, float inFirstPercent);
    void ReadSamples(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels,
                     const zodedezezuriz::AudioFormat& inFormat) const;
    void WriteMetadata(FileReplacement& ioFile, const char* inWarning);
    void AddWarningsOfWriter();
    bool Commit(FileReplacement& ioFile);

    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    const vidavad::UTF16String mOpenedFrom;
    const File mSource, mTarget, mTemporary;
    std::optional<SaveMark> mMark;
    const boost::intrusive_ptr<FerroAudioWriter> mWriter;
    const boost::intrusive_ptr<FerroAudioFileSettings> mSettings;  // the host's own, as are the metadata
    const boost::intrusive_ptr<XmpMetadata> mMetadata;
    PlacesInSamples mPlaces;  // as they were handed over
    /// As they were at the start, with the rate and channels of the document, which may be another's by now.
    boost::intrusive_ptr<FerroAudioFileSettings> mSettingsToWrite;
    boost::intrusive_ptr<XmpMetadata> mMetadataToWrite;
    const std::uint32_t mXmpHandlerID, mOptions;
    const ExportConstants::ExportType mType;
    const bool mReadSpectralAudio;
    const std::int64_t mRangeStart, mRangeLength;
    const bool mIsRanged;
    bool mSavePeakFile;
    vidavad::UTF16String mWarningText;
    std::atomic<bool> mIsNewMediaFile{false}, mDidSaveComplete{false}, mExecuteWithoutUndo{false};
};

}  // namespace vtb
