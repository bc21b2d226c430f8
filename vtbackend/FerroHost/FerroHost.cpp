#include "vtbackend/FerroHost/FerroHost.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHostImpl.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/SaveMark.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/LowerCase.h"
#include "vtbackend/layers/vtcore/Utility.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <algorithm>
#include <atomic>
#include <optional>

using namespace vidavad;
using utility::Guid;

namespace vtb {

namespace {

constexpr std::int32_t kNoHandlerErrorCode = -1;

afs::ReopenedMediaFile ReopenMediaFile(FerroHost& inHost, const UTF16String& inPath, const Guid& inHandler,
                                       const UTF16String& inPrivateSettings) {
    FerroFileWrapper file;
    FerroReaderOpenOptions options;
    options.allowDialogs = false;   // nobody can tell what it is about
    options.evenWhileSaved = true;  // a save may need its audio
    options.privateSettings = inPrivateSettings;
    if (!inHost.OpenFileWithOptions(inPath, inHandler, file, options)) return {};
    const boost::intrusive_ptr<MediaReader> reader = file.GetMediaReader();
    bool realTime = false;
    if (!reader->CanReadRawSampleBytes(realTime)) return {};
    return {reader, reader->GetFormat().GetSampleAlignment() * reader->GetSampleCount()};
}

/// Opens a file that the audio file system used in place before a crash: through its own plug-in, if FerroReader's
/// GetOpener told which.
afs::ReopenedMediaFile ReopenMediaFile(FerroHost& inHost, const UTF16String& inPath, const UTF16String& inOpener) {
    constexpr std::size_t kGuidLength = 36;
    if (!inOpener.empty()) {
        const UTF8String id = utility::UTF16to8(inOpener.substr(0, kGuidLength));
        return ReopenMediaFile(inHost, inPath, Guid::StringToGUID(id),
                               inOpener.substr(std::min(inOpener.size(), kGuidLength)));
    }
    for (const int handler : {FerroHost::kNativePlugin_Wave, FerroHost::kNativePlugin_Aiff}) {
        afs::ReopenedMediaFile file = ReopenMediaFile(inHost, inPath, FerroHost::GetNativeHandlerID(handler), {});
        if (file.reader) return file;
    }
    return {};
}

ExtendedErrorInfo GetNoPlugInError() {
    return {kNoHandlerErrorCode,
            ZString("$$$/VtBackEnd/FerroHost/NoPlugIns=There is no installed ferro plug-in to open this file.")};
}

/// The host that the audio file system asks: the last one that was initialized.
std::atomic<const FerroHost*> sRecoveryHost{nullptr};

/// For who only looks what is in a file.
const FerroReaderOpenOptions kToLook{.allowDialogs = false, .evenWhileSaved = true};

void StopRecoveryThrough(const FerroHost* inHost) {
    if (sRecoveryHost.compare_exchange_strong(inHost, nullptr)) afs::AudioFileSystem::SetMediaFileOpener({});
}

}  // namespace

FerroHost& FerroHost::Instance() {
    static FerroHost host;
    return host;
}

FerroHost::FerroHost() : mImpl(std::make_unique<Impl>()) {}

FerroHost::~FerroHost() {
    StopRecoveryThrough(this);
    mImpl->UnloadAll();
}

bool FerroHost::Initialize(const std::vector<FerroInfo>* inCachedInfo,
                           boost::function<void(const UTF16String&)> inProgress,
                           boost::function<bool(const UTF8String&)> inCallback) {
    static debug::TraceSite startTrace("VtLog.Startup", 5), endTrace("VtLog.Startup", 5);
    if (startTrace.Enabled()) startTrace.Write("FERRO Host initialization sequence started...");
    if (inProgress) inProgress(ZString("$$$/VtBackEnd/FerroHost/InitStart=Ferro"));
    mImpl->mCallback = std::move(inCallback);
    const bool hasLoaded = mImpl->FindPlugIns(inCachedInfo ? *inCachedInfo : std::vector<FerroInfo>(), inProgress);
    sRecoveryHost = this;
    afs::AudioFileSystem::SetMediaFileOpener([this](const UTF16String& inPath, const UTF16String& inOpener) {
        return ReopenMediaFile(*this, inPath, inOpener);
    });
    if (endTrace.Enabled()) endTrace.Write("FERRO Host initialization sequence complete.");
    if (hasLoaded) mImpl->mPluginLoaded(Guid());
    if (inProgress) inProgress(ZString("$$$/VtBackEnd/FerroHost/InitEnd=Ferro"));
    return true;
}

void FerroHost::Terminate() {
    StopRecoveryThrough(this);
    mImpl->UnloadAll();
}

boost::signals2::connection FerroHost::ConnectFerroPluginLoaded(
    const boost::signals2::signal<void(const Guid&)>::slot_type& inSlot) {
    return mImpl->mPluginLoaded.connect(inSlot);
}

filesupport::Dir FerroHost::GetFerroPlugInDir() {
    return filesupport::Dir(filesupport::commondirs::PluginsDir(), kModuleFolder);
}

UTF16String FerroHost::GetFerroPlugInExtension() {
    return u".ferro";
}

Guid FerroHost::GetNativeHandlerID(int inIndex) {
    return vtcore::utility::GetNativeHandlerID(inIndex);
}

std::uint32_t FerroHost::GetXmpHandlerIdForPlugin(const Guid& inID) {
    if (inID == GetNativeHandlerID(kNativePlugin_Wave)) return 0x57415620;       // "WAV "
    if (inID == GetNativeHandlerID(kNativePlugin_Aiff)) return 0x41494646;       // "AIFF"
    if (inID == GetNativeHandlerID(kNativePlugin_Mp3)) return 0x4D503320;        // "MP3 "
    if (inID == GetNativeHandlerID(kNativePlugin_QuickTime)) return 0x4D4F5620;  // "MOV "
    return XmpMetadata::XmpHandlerIdUnknown();
}

bool FerroHost::OpenFile(const UTF16String& inPath, FerroFileWrapper& outFile, bool inAllowDialogs) {
    bool mustAsk = false;
    return OpenFile(inPath, outFile, {.allowDialogs = inAllowDialogs}, mustAsk);
}

bool FerroHost::KeepsXmpPacketOf(const UTF16String& inPath) {
    if (XmpMetadata::HasFileHandler(inPath)) return false;
    FerroFileWrapper file;
    bool mustAsk = false;
    return OpenFile(inPath, file, kToLook, mustAsk) ? file.GetMediaReader()->DoNotUseXmpHandler() : mustAsk;
}

/// A single one is the cover of a song, which some plug-ins show as a film.
bool FerroHost::HasPictures(const UTF16String& inPath) {
    FerroFileWrapper file;
    bool mustAsk = false;
    return OpenFile(inPath, file, kToLook, mustAsk) && file.GetMediaReader()->GetVideoFrameCount() > 1;
}

bool FerroHost::OpenFile(const UTF16String& inPath, FerroFileWrapper& outFile, const FerroReaderOpenOptions& inOptions,
                         bool& outMustAsk) {
    std::vector<FerroInfo> readers;
    GetPlugInInfo(readers);
    std::erase_if(readers, [](const FerroInfo& inInfo) { return inInfo.importFileTypes.empty(); });
    const UTF16String extension = utility::ToLowerCase(filesupport::File(inPath).GetExtension());
    const auto knowsExtension = [&](const FerroInfo& inReader) {
        return std::any_of(inReader.importFileTypes.begin(), inReader.importFileTypes.end(), [&](const auto& inType) {
            return std::any_of(inType.extensions.begin(), inType.extensions.end(), [&](const UTF16String& inExtension) {
                return u'.' + utility::ToLowerCase(inExtension) == extension;
            });
        });
    };
    const auto others = std::stable_partition(readers.begin(), readers.end(), knowsExtension);
    std::optional<ExtendedErrorInfo> firstError;
    for (auto reader = readers.begin(); reader != readers.end(); ++reader) {
        FerroReaderOpenOptions options = inOptions;
        options.allowDialogs &= reader < others;
        outFile.InitFailure({});  // what one says of the file is not to stay when the next one reads it
        if (OpenFile(inPath, reader->id, outFile, options)) return true;
        outMustAsk |= options.mustAsk && reader < others;
        if (outFile.GetErrorInfo().WasCancelled()) return false;
        if (!firstError) firstError = outFile.GetErrorInfo();
    }
    outFile.InitFailure(firstError.value_or(GetNoPlugInError()));
    return false;
}

bool FerroHost::OpenFile(const UTF16String& inPath, const Guid& inID, FerroFileWrapper& outFile) {
    FerroReaderOpenOptions options;
    return OpenFile(inPath, inID, outFile, options);
}

/// A file that the user cancelled is none.
bool FerroHost::OpenFile(const UTF16String& inPath, const Guid& inID, FerroFileWrapper& outFile,
                         FerroReaderOpenOptions& ioOptions) {
    if (!OpenFileWithOptions(inPath, inID, outFile, ioOptions)) return false;
    if (!ioOptions.cancelled) return true;
    ExtendedErrorInfo cancelled;
    cancelled.SetWasCancelled();
    outFile.InitFailure(cancelled);
    return false;
}

bool FerroHost::OpenFileWithOptions(const UTF16String& inPath, const Guid& inID, FerroFileWrapper& outFile,
                                    FerroReaderOpenOptions& ioOptions) {
    ioOptions.cancelled = false;
    if (!ioOptions.evenWhileSaved && SaveMark::IsOn(filesupport::File(inPath))) {
        outFile.InitFailure({kNoHandlerErrorCode, ZString("$$$/VtBackEnd/FerroHost/BeingSaved=This file is being saved. "
                                                          "It can be opened as soon as that is done.")});
        return false;
    }
    if (inID == GetNativeHandlerID(kNativePlugin_ImporterHost)) {
        outFile.InitImporterHostRead({inID, {}, {}}, inPath, ioOptions);
        return outFile.Succeeded();
    }
    if (!mImpl->HasInfo()) {
        outFile.InitFailure(GetNoPlugInError());
        return false;
    }
    const Impl::PlugIn plugIn = mImpl->FindOrLoad(inID);
    if (!plugIn) {
        outFile.InitFailure({kNoHandlerErrorCode,
                             ZString("$$$/VtBackEnd/FerroHost/FindPlugIn=Could not find the specified plug-in to open "
                                     "this file.")});
        return false;
    }
    outFile.InitFerroRead({inID, plugIn, [this] { return GetModalDialogParentForRaw(); }}, inPath, ioOptions);
    return outFile.Succeeded();
}

bool FerroHost::NewFile(const Guid& inID, FerroFileWrapper& outFile) {
    const Impl::PlugIn plugIn = mImpl->FindOrLoad(inID);
    if (plugIn) outFile.InitFerroWrite({inID, plugIn, {}});
    return plugIn != nullptr;
}

bool FerroHost::ReanimateFile(const UTF16String& inPath, boost::intrusive_ptr<FerroReader> inReader) {
    if (!inReader) return false;
    ExtendedErrorInfo error;
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    FerroReaderOpenOptions options;
    return inReader->Initialize(inPath, error, settings, GetModalDialogParentForRaw(), options) == 0 &&
           !options.cancelled;
}

bool FerroHost::DisplayImportFormatOptionsDialog(const UTF16String& inPath, const Guid& inID,
                                                 UTF16String& ioPrivateSettings) {
    const Impl::PlugIn plugIn = mImpl->FindOrLoad(inID);
    if (!plugIn) return false;
    boost::intrusive_ptr settings(new FerroAudioFileSettings);
    FerroPrivateSettings privateSettings = settings->GetPrivateSettings();
    privateSettings.SetSerialized(ioPrivateSettings);
    settings->SetPrivateSettings(privateSettings);

    boost::intrusive_ptr<FerroAudioFileSettings> chosen;
    bool cancelled = true;
    if (!plugIn->RunImportSettingsDialog(inPath, settings, chosen, GetModalDialogParentForRaw(), cancelled) ||
        cancelled)
        return false;
    ioPrivateSettings = chosen->GetPrivateSettings().GetSerialized();
    return true;
}

void FerroHost::SetModalDialogParentGetterFunction(const boost::function<void*()>& inGetter) {
    threads::RecursiveMutex::ScLocker lock(mImpl->mLock, "vtb::FerroHost::SetModalDialogParentGetterFunction");
    mImpl->mModalDialogParentGetter = inGetter;
}

void* FerroHost::GetModalDialogParentForRaw() const {
    boost::function<void*()> getter;
    {
        threads::RecursiveMutex::ScLocker lock(mImpl->mLock, "vtb::FerroHost::GetModalDialogParentForRaw");
        getter = mImpl->mModalDialogParentGetter;
    }
    return getter ? getter() : nullptr;
}

}  // namespace vtb
