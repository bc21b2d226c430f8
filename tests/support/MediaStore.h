/// Documents that are opened from media files and saved to them, as an application does it.
///
///     test::MediaStore store;
///     const auto take = test::Open(store.host, path);
///     const auto operation = test::Save(store.host, take, path);
#pragma once

#include "support/Documents.h"
#include "support/FormatFolder.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <string>
#include <vector>

namespace test {

struct OpenedMedia {
    vtb::AudioSourceSequence::Ptr document;
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;  // what a file of the same kind is written with
};
/// Into temporary storage; in place, the document reads the file as long as it needs its audio.
OpenedMedia Open(vtb::FerroHost& ioHost, const std::u16string& inPath, bool inInPlace = false);

struct Export {
    vtb::AudioSourceSequence::Ptr document = {};
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings = {};
    std::u16string openedFrom = {}, source = {}, target = {}, temporary = {};  // without a temporary file: the target
    boost::intrusive_ptr<vtb::XmpMetadata> metadata = {};
    std::uint32_t options = 0;
    bool savePeakFile = false;
    vtb::ExportConstants::ExportType type = vtb::ExportConstants::kExportType_Copy;
    bool readSpectralAudio = false;
    std::int64_t rangeStart = 0, rangeLength = 0;
    bool isRanged = false;
    bool hasWriter = true;
    vidavad::utility::Guid format = vtb::FerroHost::GetNativeHandlerID(vtb::FerroHost::kNativePlugin_Wave);
};
using ExportPtr = boost::intrusive_ptr<vtb::ExportAudioOperation>;
ExportPtr MakeOperation(vtb::FerroHost& ioHost, const Export& inExport);
/// Over the file that the document was opened from.
ExportPtr MakeSave(vtb::FerroHost& ioHost, const OpenedMedia& inMedia, const std::u16string& inPath,
                   bool inWithPeakFile = false);
/// The same; returns when the operation has ended.
ExportPtr Save(vtb::FerroHost& ioHost, const OpenedMedia& inMedia, const std::u16string& inPath);

/// Of the metadata in a file.
std::u16string ReadTitle(const std::u16string& inPath);

/// Ends after the store: until then, work in the background may have files open.
struct EndingHost : vtb::FerroHost {
    ~EndingHost() { Terminate(); }
};

class MediaStore {
public:
    MediaStore();
    ~MediaStore();

    std::u16string operator/(const std::string& inName) const { return store.Folder() / inName; }
    std::vector<std::string> ListFiles() const;  // in the folder of the store

    FormatFolder formats;
    EndingHost host;
    DocumentStore store;
};

/// Hears the progress of an operation, and may cancel it on the way. Lives longer than the operation runs.
class ProgressWatch {
public:
    explicit ProgressWatch(vtb::AsyncOperation& ioOperation, int inCancelAtCall = -1);

    std::vector<float> percents;
};

}  // namespace test
