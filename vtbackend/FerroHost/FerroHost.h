/// The way to media files: finds the format plug-ins, opens files for reading and prepares them for writing.
#pragma once

#include "vtbackend/FerroHost/FerroInfo.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

class FerroAudioWriter;
class FerroFileWrapper;
class FerroReader;

/// One for the process. The application calls Initialize at start-up, when nobody else uses the host, and Terminate at
/// shut-down; everything else may come from any thread. Work is done on the calling thread.
class FerroHost {
public:
    /// Handlers known by index. Only the importer host is built in, the others are the plug-ins that report these ids.
    enum NativePlugin {
        kNativePlugin_Aiff = 0,
        kNativePlugin_ImporterHost = 5,
        kNativePlugin_Mp3 = 9,
        kNativePlugin_QuickTime = 10,
        kNativePlugin_Wave = 12
    };

    static FerroHost& Instance();
    FerroHost();  // a host of its own, for tests
    ~FerroHost();

    /// Finds the plug-ins. Those with a record in inCachedInfo that is as old as their module are loaded when they are
    /// first needed, all others now.
    /// To be called before AudioFileSystem::SetupTempDirs: files that a crash left open are opened again through them.
    /// inProgress hears what is being loaded; the last argument is only kept.
    bool Initialize(const std::vector<FerroInfo>* inCachedInfo,
                    boost::function<void(const vidavad::UTF16String&)> inProgress,
                    boost::function<bool(const vidavad::UTF8String&)> inCallback);
    /// To be called after Initializer::Terminate: work in the background may have files open until then. What is still
    /// open now can be neither read nor closed any more.
    void Terminate();

    /// Raised, with the null id, when plug-ins were loaded. A lazy load raises it with the host's lock held: the slot
    /// may call the host, and must not wait for other threads.
    boost::signals2::connection ConnectFerroPluginLoaded(
        const boost::signals2::signal<void(const vidavad::utility::Guid&)>::slot_type& inSlot);

    /// Where a program puts format plug-ins. Those that the library brings along are found as well.
    static vidavad::filesupport::Dir GetFerroPlugInDir();
    static vidavad::UTF16String GetFerroPlugInExtension();
    static vidavad::utility::Guid GetNativeHandlerID(int inIndex);
    static std::uint32_t GetXmpHandlerIdForPlugin(const vidavad::utility::Guid& inID);

    // What can be read and written
    void GetPlugInInfo(std::vector<FerroInfo>& outInfo) const;  // the native importer's record comes last
    bool IsInstalled(const vidavad::utility::Guid& inID) const;
    bool GetSimpleFormatName(const vidavad::utility::Guid& inID, vidavad::UTF16String& outName) const;
    bool CanExport(const FerroHandlerID& inHandlerID) const;
    /// Whether rate, channels and sample type can stay as they are.
    bool CanExportWithoutChangingFormat(const FerroHandlerID& inHandlerID, const zodedezezuriz::AudioFormat& inFormat);
    bool IsExportLossy(const FerroHandlerID& inHandlerID);  // as the plug-in says of its format
    void GetAllowedExportExtensions(const FerroHandlerID& inHandlerID, const vidavad::UTF16String& inPrivateSettings,
                                    std::vector<vidavad::UTF16String>& outExtensions);

    // Files
    /// Through the first that can read it: of the plug-ins that know the file's extension, then of all others, which
    /// ask the user nothing. When there is none, outFile has what the first one said. A file that this program has been
    /// asked to save can't be opened until that has ended, and outFile says so.
    bool OpenFile(const vidavad::UTF16String& inPath, FerroFileWrapper& outFile, bool inAllowDialogs = true);
    bool OpenFile(const vidavad::UTF16String& inPath, const vidavad::utility::Guid& inID, FerroFileWrapper& outFile);
    /// Whether only a plug-in can put an XMP packet into the file, while it writes all of it. Also true where that is
    /// unknown, because the user would have to be asked before the file can be opened.
    bool KeepsXmpPacketOf(const vidavad::UTF16String& inPath);
    /// Whether the file can be opened, without asking the user, and is a film.
    bool HasPictures(const vidavad::UTF16String& inPath);
    /// True also when the user cancelled a dialog: the options then say so, and the reader has no file.
    bool OpenFileWithOptions(const vidavad::UTF16String& inPath, const vidavad::utility::Guid& inID,
                             FerroFileWrapper& outFile, FerroReaderOpenOptions& ioOptions);
    bool NewFile(const vidavad::utility::Guid& inID, FerroFileWrapper& outFile);  // outFile then gives writers
    bool ReanimateFile(const vidavad::UTF16String& inPath, boost::intrusive_ptr<FerroReader> inReader);
    bool DisplayImportFormatOptionsDialog(const vidavad::UTF16String& inPath, const vidavad::utility::Guid& inID,
                                          vidavad::UTF16String& ioPrivateSettings);

    /// Who is asked for the window above which plug-ins open their dialogs. Without it they get none.
    void SetModalDialogParentGetterFunction(const boost::function<void*()>& inGetter);
    void* GetModalDialogParentForRaw() const;

private:
    bool OpenFile(const vidavad::UTF16String& inPath, FerroFileWrapper& outFile,
                  const FerroReaderOpenOptions& inOptions, bool& outMustAsk);
    bool OpenFile(const vidavad::UTF16String& inPath, const vidavad::utility::Guid& inID, FerroFileWrapper& outFile,
                  FerroReaderOpenOptions& ioOptions);
    boost::intrusive_ptr<FerroAudioWriter> MakeTrialWriter(const FerroHandlerID& inHandlerID);

    class Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace vtb
