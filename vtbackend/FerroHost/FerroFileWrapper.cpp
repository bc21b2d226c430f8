/*
 * Opens a file through a format plug-in or the importer host, or prepares a plug-in for writing,
 * and keeps the outcome for the getters. One of the Init functions has to run first. Reading goes
 * on to CheckLimits, which may turn a successful opening into a failure or add a warning.
 * GetSettings depends on a reader being there, GetAudioWriter on a plug-in.
 */
#include "vtbackend/FerroHost/FerroFileWrapper.h"

#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

namespace {

static_assert(ferro::kMostChannelsOfFile == 32, "the text below says so");
// Two ranges: outside the first a file is refused, outside the second it opens with a warning. 0
// Hz fails, 4000 Hz is warned about, and 6000 Hz passes silently.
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
    // The first broken limit wins: 40 channels at 0 Hz give the text about channels.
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

void FerroFileWrapper::InitFerroRead(const PrivateInitializationArguments& inArguments, const UTF16String& inPath,
                                     FerroReaderOpenOptions& ioOptions) {
    mHandlerID = inArguments.handlerID;
    mPlugIn = inArguments.plugIn;
    // Made before the opening, so that the reader is handed the private settings from the options.
    mSettings = MakeSettings({mHandlerID, {}}, ioOptions.privateSettings);

    boost::intrusive_ptr reader(new FerroReader(mPlugIn));
    // Set before the opening is tried, so a failed one still leaves a reader and GetSettings
    // succeeds.
    mReader = reader;
    mSucceeded =
        reader->Initialize(inPath, mErrorInfo, mSettings, inArguments.modalDialogParentGetter(), ioOptions) == 0;
    if (!ioOptions.cancelled) CheckLimits();  // else there is no file
}

void FerroFileWrapper::InitImporterHostRead(const PrivateInitializationArguments&, const UTF16String& inPath,
                                            FerroReaderOpenOptions& ioOptions) {
    mHandlerID = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost);
    mReader = MedioraMediaReader::Create(inPath, mErrorInfo, ioOptions);
    mSucceeded = mReader != nullptr;
    // The format name comes from the reader, so the settings cannot be made earlier as in
    // InitFerroRead.
    if (mReader) mSettings = MakeSettings({mHandlerID, mReader->GetFormatName()}, ioOptions.privateSettings);
    // Returns at once when there is no reader, since mSucceeded is false then.
    CheckLimits();
}

void FerroFileWrapper::InitFerroWrite(const PrivateInitializationArguments& inArguments) {
    mHandlerID = inArguments.handlerID;
    mPlugIn = inArguments.plugIn;
    // Nothing is opened yet; the file is begun by the writer from GetAudioWriter.
    mSucceeded = true;
}

void FerroFileWrapper::InitFailure(const ExtendedErrorInfo& inError) {
    mSucceeded = false;
    mErrorInfo = inError;
    // With both gone, GetSettings and GetAudioWriter hand out null.
    mReader.reset();
    mPlugIn.reset();
}

/// A refused file keeps its reader and settings, so that the application can show what it is.
void FerroFileWrapper::CheckLimits() {
    if (!mSucceeded) return;
    const zodedezezuriz::AudioFormat& format = mReader->GetFormat();
    // Without audio channels the sample rate says nothing, so no limit applies.
    if (format.GetChannelCount() == 0) return;

    const std::int32_t rate = format.GetSampleRate();
    if (const char* reason = FindBrokenLimit(format.GetChannelCount(), rate)) {
        mErrorInfo.SetErrorCode(kLimitsErrorCode);
        mErrorInfo.SetErrorText(ZString(reason));
        mSucceeded = false;
    } else if (rate < kMinPlaybackRate || rate > kMaxPlaybackRate) {
        mErrorInfo.AddWarning(
            ZString("$$$/VtBackEnd/FerroFileWrapper/SampleRatePlaybackWarning=Real-time playback and recording for "
                    "this file is disabled as Velto only supports playback for files in the range of 6000 Hz to "
                    "192000 Hz"),
            false);
    }
}

bool FerroFileWrapper::GetSettings(boost::intrusive_ptr<FerroAudioFileSettings>& outSettings) const {
    // The caller gets the wrapper's own object, not a copy, so changes to it show up here too.
    outSettings = mReader ? mSettings : nullptr;
    return mReader != nullptr;
}

boost::intrusive_ptr<FerroAudioWriter> FerroFileWrapper::GetAudioWriter() const {
    return mPlugIn ? new FerroAudioWriter(mPlugIn) : nullptr;
}

}  // namespace vtb
