#include "vtbackend/FerroHost/FerroFileWrapper.h"

#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

namespace {

static_assert(ferro::kMostChannelsOfFile == 32, "the text below says so");
constexpr std::int32_t kMinSampleRate = 1, kMaxSampleRate = 10000000;
constexpr std::int32_t kMinPlaybackRate = 6000, kMaxPlaybackRate = 192000;
constexpr std::int32_t kLimitsErrorCode = -8;

boost::intrusive_ptr<FerroAudioFileSettings> MakeSettings(const FerroHandlerID& inHandlerID,
                                                          const UTF16String& inPrivateSettings) {
    FerroPrivateSettings privateSettings(inHandlerID);
    privateSettings.SetSerialized(inPrivateSettings);
    boost::intrusive_ptr settings(new FerroAudioFileSettings);
    settings->SetHandlerID(inHandlerID);
    settings->SetPrivateSettings(privateSettings);
    return settings;
}

/// Why the engine cannot work with the format, as a localisable text; null when it can.
const char* FindBrokenLimit(std::uint64_t inChannelCount, std::int32_t inSampleRate) {
    if (inChannelCount > ferro::kMostChannelsOfFile)
        return "$$$/VtBackEnd/FerroFileWrapper/TooManyChannelsError=This file cannot be read as it contains more than "
               "32 channels.";
    if (inSampleRate < kMinSampleRate)
        return "$$$/VtBackEnd/FerroFileWrapper/SampleRateTooLowError=This file cannot be read as it contains a sample "
               "rate under 1 Hz.";
    if (inSampleRate > kMaxSampleRate)
        return "$$$/VtBackEnd/FerroFileWrapper/SampleRateTooHighError=This file cannot be read as it contains a sample "
               "rate over 10000000 Hz.";
    return nullptr;
}

}  // namespace

struct FerroFileWrapper::Impl {
    utility::Guid handlerID;
    boost::intrusive_ptr<FerroPlugin> plugIn;
    void* modalDialogParent = nullptr;
    boost::intrusive_ptr<MediaReader> reader;
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    bool succeeded = false;
    ExtendedErrorInfo errorInfo;
};

FerroFileWrapper::FerroFileWrapper() : mImpl(std::make_unique<Impl>()) {}
FerroFileWrapper::~FerroFileWrapper() = default;

void FerroFileWrapper::InitFerroRead(const PrivateInitializationArguments& inArguments, const UTF16String& inPath,
                                     FerroReaderOpenOptions& ioOptions) {
    mImpl->handlerID = inArguments.handlerID;
    mImpl->plugIn = inArguments.plugIn;
    mImpl->settings = MakeSettings({mImpl->handlerID, {}}, ioOptions.privateSettings);
    if (void* parent = inArguments.modalDialogParentGetter()) mImpl->modalDialogParent = parent;

    boost::intrusive_ptr reader(new FerroReader(mImpl->plugIn));
    mImpl->reader = reader;
    mImpl->succeeded =
        reader->Initialize(inPath, mImpl->errorInfo, mImpl->settings, mImpl->modalDialogParent, ioOptions) == 0;
    if (!ioOptions.cancelled) CheckLimits();  // else there is no file
}

void FerroFileWrapper::InitImporterHostRead(const PrivateInitializationArguments&, const UTF16String& inPath,
                                            FerroReaderOpenOptions& ioOptions) {
    mImpl->handlerID = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost);
    mImpl->reader = MedioraMediaReader::Create(inPath, mImpl->errorInfo, ioOptions);
    mImpl->succeeded = mImpl->reader != nullptr;
    if (mImpl->reader)
        mImpl->settings = MakeSettings({mImpl->handlerID, mImpl->reader->GetFormatName()}, ioOptions.privateSettings);
    CheckLimits();
}

void FerroFileWrapper::InitFerroWrite(const PrivateInitializationArguments& inArguments) {
    mImpl->handlerID = inArguments.handlerID;
    mImpl->plugIn = inArguments.plugIn;
    mImpl->succeeded = true;
}

void FerroFileWrapper::InitFailure(const ExtendedErrorInfo& inError) {
    mImpl->succeeded = false;
    mImpl->errorInfo = inError;
    mImpl->reader.reset();
    mImpl->plugIn.reset();
}

/// A refused file keeps its reader and settings, so that the application can show what it is.
void FerroFileWrapper::CheckLimits() {
    if (!mImpl->succeeded) return;
    const zodedezezuriz::AudioFormat& format = mImpl->reader->GetFormat();
    if (format.GetChannelCount() == 0) return;

    const std::int32_t rate = format.GetSampleRate();
    if (const char* reason = FindBrokenLimit(format.GetChannelCount(), rate)) {
        mImpl->errorInfo.SetErrorCode(kLimitsErrorCode);
        mImpl->errorInfo.SetErrorText(ZString(reason));
        mImpl->succeeded = false;
    } else if (rate < kMinPlaybackRate || rate > kMaxPlaybackRate) {
        mImpl->errorInfo.AddWarning(
            ZString("$$$/VtBackEnd/FerroFileWrapper/SampleRatePlaybackWarning=Real-time playback and recording for "
                    "this file is disabled as Velto only supports playback for files in the range of 6000 Hz to "
                    "192000 Hz"),
            false);
    }
}

bool FerroFileWrapper::Succeeded() const {
    return mImpl->succeeded;
}

const ExtendedErrorInfo& FerroFileWrapper::GetErrorInfo() const {
    return mImpl->errorInfo;
}

utility::Guid FerroFileWrapper::GetHandlerID() const {
    return mImpl->handlerID;
}

boost::intrusive_ptr<MediaReader> FerroFileWrapper::GetMediaReader() const {
    return mImpl->reader;
}

bool FerroFileWrapper::GetSettings(boost::intrusive_ptr<FerroAudioFileSettings>& outSettings) const {
    outSettings = mImpl->reader ? mImpl->settings : nullptr;
    return mImpl->reader != nullptr;
}

boost::intrusive_ptr<FerroAudioWriter> FerroFileWrapper::GetAudioWriter() const {
    return mImpl->plugIn ? new FerroAudioWriter(mImpl->plugIn) : nullptr;
}

}  // namespace vtb
