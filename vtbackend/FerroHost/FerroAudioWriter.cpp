/*
 * Drives a format plug-in through the writing of one file and asks it about settings beforehand.
 * Initialize fixes the path, the settings and the channel order; Start fills the session and the
 * format flags, which the later calls use. Questions about settings need no started file, but they
 * share mError with the writing calls, so a text has to be fetched before the next call replaces
 * it.
 */
#include "vtbackend/FerroHost/FerroAudioWriter.h"

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/wave/WaveFormat.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

namespace {

/// Many formats can't tell where a speaker is, or only in one order: that of WAVE files, which all others get too.
std::vector<std::uint64_t> PutInFileOrder(FerroAudioWriter::Settings& ioSettings) {
    zodedezezuriz::AudioFormat format = ioSettings->GetAudioFormat();
    const zodedezezuriz::AudioChannelLayout layout = format.GetChannelLayout();
    format.SetChannelLayout(wave::GetFileLayout(layout));
    std::vector<std::uint64_t> order;
    // Entry i is the index of the caller's channel that goes to place i of the file. For a caller
    // with right before left and a file with left first, the order is {1, 0}.
    RemapChannelOrdering(format.GetChannelLayout(), layout, order);
    if (format.GetChannelLayout() == layout) return order;
    // The caller may still hold the object that came in, so the new layout goes into a copy.
    ioSettings = ioSettings->Clone();
    ioSettings->SetAudioFormat(format);
    return order;
}

FerroAudioWriter::FerroAudioWriterExtendedError ToResult(bool inSucceeded) {
    return inSucceeded ? FerroAudioWriter::kFerroAudioWriterExtendedError_NoError
                       : FerroAudioWriter::kFerroAudioWriterExtendedError_Failed;
}

}  // namespace

FerroAudioWriter::FerroAudioWriter(boost::intrusive_ptr<FerroPlugin> inPlugIn) : mPlugIn(std::move(inPlugIn)) {}

// Finish closes the session, so a file that was finished is not reported a second time. Without a
// session there is nothing to abandon.
FerroAudioWriter::~FerroAudioWriter() {
    if (mSession && !mSession->IsClosed()) Finish(false);
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Initialize(const UTF16String& inPath,
                                                                             Settings inSettings) {
    mError.Clear();
    mPath = inPath;
    mSettings = std::move(inSettings);
    if (mSettings) mOrder = PutInFileOrder(mSettings);
    return kFerroAudioWriterExtendedError_NoError;
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Start() {
    mError.Clear();
    // Without a plug-in or settings nothing is asked, and the failure has an empty text.
    // Initialize lets null settings pass, so this is where they show.
    return ToResult(mPlugIn && mSettings &&
                    mPlugIn->WriteStart(mPath, mSettings, mSession, mFormatFlags, mFormatDescription, mError));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::WriteChannels(std::int64_t inStart,
                                                                                std::int64_t inCount,
                                                                                const std::vector<void*>& inChannels) {
    mError.Clear();
    std::vector<void*> channels;
    // The plug-in gets one entry for each place in mOrder, however many buffers came. With the
    // order {1, 0} and buffers a and b it gets b, a; with a alone it gets null, a.
    for (const std::uint64_t channel : mOrder)
        channels.push_back(channel < inChannels.size() ? inChannels[channel] : nullptr);
    return ToResult(mPlugIn && mPlugIn->WriteSamples(mSession, mSettings, inStart, inCount, &channels, mError));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Finish(bool inComplete) {
    mError.Clear();
    if (!mPlugIn) return kFerroAudioWriterExtendedError_Failed;
    const bool finished = mPlugIn->WriteFinish(mSession, mSettings, !inComplete, mError);
    // Also after a failure, so that the destructor does not end the file again.
    if (mSession) mSession->Invalidate();
    return ToResult(finished);
}

bool FerroAudioWriter::IsWritingRealTimeReadableFormat() const {
    return HasFlags(ferro::kFormatFlag_RawSamples | ferro::kFormatFlag_RawSamplesInRealTime);
}

bool FerroAudioWriter::DoNotUseXmpHandler(bool& outAfterStart) const {
    outAfterStart = HasFlags(ferro::kFormatFlag_WriteXmpAfterStart);
    return HasFlags(ferro::kFormatFlag_DoNotUseXmpHandler);
}

std::vector<UTF16String> FerroAudioWriter::GetWarnings() const {
    std::vector<UTF16String> warnings;
    for (std::size_t i = 0; i < mError.GetWarningCount(); ++i) warnings.push_back(mError.GetWarningText(i));
    return warnings;
}

bool FerroAudioWriter::GetFactoryDefaultSettings(Settings& outSettings) const {
    mError.Clear();
    return mPlugIn && mPlugIn->GetDefaultFormat(outSettings);
}

bool FerroAudioWriter::AskAboutSettings(const Settings& inSettings, FixFormatParameter inFix,
                                        Settings& outFixedSettings,
                                        FerroPlugin::ExtendedExportSettingsInfo& outInfo) const {
    // Mode 7 falls back to 0, while 2 goes through although the enum has no name for it.
    const auto mode = static_cast<std::uint32_t>(inFix);
    const bool isAnswered =
        mPlugIn && mPlugIn->GetExportSettingsInfo(inSettings, mode <= 2 ? mode : 0, outFixedSettings, outInfo);
    mError = outInfo.error;
    return isAnswered;
}

bool FerroAudioWriter::IsSupportedFormat(Settings inSettings, FixFormatParameter inFix,
                                         Settings& outFixedSettings) const {
    FerroPlugin::ExtendedExportSettingsInfo info;
    return AskAboutSettings(inSettings, inFix, outFixedSettings, info) && info.supportedUnchanged;
}

bool FerroAudioWriter::GetExtendedExportSettingsInfo(Settings inSettings,
                                                     FerroPlugin::ExtendedExportSettingsInfo& outInfo) const {
    // Without a plug-in, outInfo.error goes into mError as it is, so an info used before must not
    // bring its old text along.
    outInfo = {};
    Settings ignored;
    return AskAboutSettings(inSettings, kFixFormatParameter_FixAll, ignored, outInfo);
}

FerroAudioWriter::Settings FerroAudioWriter::ChooseSettings(const Settings& inSettings) const {
    // Just rate, channel count and sample type matter; a changed channel layout passes. A proposal
    // of 44100 Hz for 48000 Hz does not.
    const auto holdsSameAudio = [&](const Settings& inFixed) {
        const auto &asked = inSettings->GetAudioFormat(), &fixed = inFixed->GetAudioFormat();
        return fixed.GetSampleRate() == asked.GetSampleRate() && fixed.GetChannelCount() == asked.GetChannelCount() &&
               fixed.GetSampleType() == asked.GetSampleType();
    };
    Settings fixed;
    if (IsSupportedFormat(inSettings, kFixFormatParameter_KeepRateAndChannels, fixed)) return inSettings;
    if (fixed) return holdsSameAudio(fixed) ? fixed : nullptr;
    const std::int32_t code = mError.GetErrorCode();  // a plug-in may have nothing to say of its settings
    // These two codes mean that the plug-in does not know the question, which is no refusal, so
    // the settings go through untested. With another code, even 0, the file counts as unwritable.
    const bool isAnswered = code != ferro::kFerroInterfaceReturnCode_UnknownCommand &&
                            code != ferro::kFerroInterfaceReturnCode_UnsupportedCommand;
    return isAnswered ? nullptr : inSettings;
}

bool FerroAudioWriter::KeepsXmpPacketOf(const UTF16String& inPath, const Settings& inSettings) const {
    if (!mPlugIn) return false;
    const boost::intrusive_ptr reader(new FerroReader(mPlugIn));
    // The reader gets a copy, so that what it sets there does not reach the caller's object.
    Settings settings = inSettings ? inSettings->Clone() : nullptr;
    ExtendedErrorInfo error;
    FerroReaderOpenOptions options;
    options.allowDialogs = false;
    const bool isOpen = reader->Initialize(inPath, error, settings, nullptr, options) == 0;
    // A file that cannot be opened counts as no, unless the user would have to be asked to open
    // it.
    return isOpen ? reader->DoNotUseXmpHandler() : options.mustAsk;
}

bool FerroAudioWriter::RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow,
                                               bool inFixAll, bool& outCancelled) const {
    mError.Clear();
    return mPlugIn && mPlugIn->RunExportSettingsDialog(inSettings, outSettings, inParentWindow, inFixAll, outCancelled);
}

}  // namespace vtb
