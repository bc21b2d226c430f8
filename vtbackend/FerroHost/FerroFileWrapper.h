/// The outcome of opening a media file, or the way to write one.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>

#include <memory>

namespace vtb {

class ExtendedErrorInfo;
class FerroAudioFileSettings;
class FerroAudioWriter;
class FerroPlugin;
class MediaReader;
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

    FerroFileWrapper();
    ~FerroFileWrapper();
    FerroFileWrapper(const FerroFileWrapper&) = delete;
    FerroFileWrapper& operator=(const FerroFileWrapper&) = delete;

    void InitFerroRead(const PrivateInitializationArguments& inArguments, const vidavad::UTF16String& inPath,
                       FerroReaderOpenOptions& ioOptions);
    void InitImporterHostRead(const PrivateInitializationArguments& inArguments, const vidavad::UTF16String& inPath,
                              FerroReaderOpenOptions& ioOptions);
    void InitFerroWrite(const PrivateInitializationArguments& inArguments);
    void InitFailure(const ExtendedErrorInfo& inError);

    bool Succeeded() const;
    const ExtendedErrorInfo& GetErrorInfo() const;  // also the warnings of an open that succeeded
    vidavad::utility::Guid GetHandlerID() const;
    boost::intrusive_ptr<MediaReader> GetMediaReader() const;
    /// The file's settings themselves, not a copy. False without a reader.
    bool GetSettings(boost::intrusive_ptr<FerroAudioFileSettings>& outSettings) const;
    boost::intrusive_ptr<FerroAudioWriter> GetAudioWriter() const;  // a new one at each call; null without a plug-in

private:
    void CheckLimits();
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace vtb
