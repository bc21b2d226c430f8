/// The outcome of opening a media file, or the way to write one.
#pragma once

#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>

namespace vtb {

class FerroAudioWriter;
struct FerroReaderOpenOptions;

/// Made empty by the application, filled by FerroHost. Files with more than ferro::kMostChannelsOfFile channels or a
/// sample rate outside 1 to 10000000 Hz are refused here, whoever reads them. One thread at a time.
class FerroFileWrapper {
public:
    /// What the host passes on.
    struct PrivateInitializationArguments {
        vidavad::utility::Guid handlerID;
        boost::intrusive_ptr<FerroPlugin> plugIn;          // null for the media engine's importer
        boost::function<void*()> modalDialogParentGetter;  // set for opens through a plug-in
    };

    FerroFileWrapper() = default;
    FerroFileWrapper(const FerroFileWrapper&) = delete;
    FerroFileWrapper& operator=(const FerroFileWrapper&) = delete;

    void InitFerroRead(const PrivateInitializationArguments& inArguments, const vidavad::UTF16String& inPath,
                       FerroReaderOpenOptions& ioOptions);
    void InitImporterHostRead(const PrivateInitializationArguments& inArguments, const vidavad::UTF16String& inPath,
                              FerroReaderOpenOptions& ioOptions);
    void InitFerroWrite(const PrivateInitializationArguments& inArguments);
    void InitFailure(const ExtendedErrorInfo& inError);

    bool Succeeded() const { return mSucceeded; }
    const ExtendedErrorInfo& GetErrorInfo() const { return mErrorInfo; }  // also the warnings of an open that succeeded
    vidavad::utility::Guid GetHandlerID() const { return mHandlerID; }
    boost::intrusive_ptr<MediaReader> GetMediaReader() const { return mReader; }
    /// The file's settings themselves, not a copy. False without a reader.
    bool GetSettings(boost::intrusive_ptr<FerroAudioFileSettings>& outSettings) const;
    boost::intrusive_ptr<FerroAudioWriter> GetAudioWriter() const;  // a new one at each call; null without a plug-in

private:
    void CheckLimits();

    vidavad::utility::Guid mHandlerID;
    boost::intrusive_ptr<FerroPlugin> mPlugIn;
    boost::intrusive_ptr<MediaReader> mReader;
    boost::intrusive_ptr<FerroAudioFileSettings> mSettings;
    bool mSucceeded = false;
    ExtendedErrorInfo mErrorInfo;
};

}  // namespace vtb
