#include "vtbackend/FerroHost/FerroAudioWriter.h"

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/wave/WaveFormat.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

class FerroAudioWriter::Impl {
public:
    explicit Impl(boost::intrusive_ptr<FerroPlugin> inPlugIn) : mPlugIn(std::move(inPlugIn)) {}

    bool HasFlags(std::uint32_t inFlags) const { return (mFormatFlags & inFlags) == inFlags; }
    bool AskAboutSettings(const Settings& inSettings, FixFormatParameter inFix, Settings& outFixedSettings,
                          FerroPlugin::ExtendedExportSettingsInfo& outInfo) {
        const auto mode = static_cast<std::uint32_t>(inFix);
        const bool isAnswered =
            mPlugIn && mPlugIn->GetExportSettingsInfo(inSettings, mode <= 2 ? mode : 0, outFixedSettings, outInfo);
        mError = outInfo.error;
        return isAnswered;
    }

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    FerroPlugin::Session mSession;  // once started
    std::uint32_t mFormatFlags = 0;
    Settings mSettings;
    std::vector<std::uint64_t> mOrder;  // the caller's channels in the file's order
    UTF16String mPath;
    UTF16String mFormatDescription;
    ExtendedErrorInfo mError;  // of the last call
};

namespace {

/// Many formats can't tell where a speaker is, or only in one order: that of WAVE files, which all others get too.
std::vector<std::uint64_t> PutInFileOrder(FerroAudioWriter::Settings& ioSettings) {
    zodedezezuriz::AudioFormat format = ioSettings->GetAudioFormat();
    const zodedezezuriz::AudioChannelLayout layout = format.GetChannelLayout();
    format.SetChannelLayout(wave::GetFileLayout(layout));
    std::vector<std::uint64_t> order;
    RemapChannelOrdering(format.GetChannelLayout(), layout, order);
    if (format.GetChannelLayout() == layout) return order;
    ioSettings = ioSettings->Clone();
    ioSettings->SetAudioFormat(format);
    return order;
}

FerroAudioWriter::FerroAudioWriterExtendedError ToResult(bool inSucceeded) {
    return inSucceeded ? FerroAudioWriter::kFerroAudioWriterExtendedError_NoError
                       : FerroAudioWriter::kFerroAudioWriterExtendedError_Failed;
}

}  // namespace

FerroAudioWriter::FerroAudioWriter(boost::intrusive_ptr<FerroPlugin> inPlugIn)
    : mImpl(std::make_unique<Impl>(std::move(inPlugIn))) {}

FerroAudioWriter::~FerroAudioWriter() {
    if (mImpl->mSession && !mImpl->mSession->IsClosed()) Finish(false);
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Initialize(const UTF16String& inPath,
                                                                             Settings inSettings) {
    mImpl->mError.Clear();
    mImpl->mPath = inPath;
    mImpl->mSettings = std::move(inSettings);
    if (mImpl->mSettings) mImpl->mOrder = PutInFileOrder(mImpl->mSettings);
    return kFerroAudioWriterExtendedError_NoError;
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Start() {
    mImpl->mError.Clear();
    return ToResult(mImpl->mPlugIn && mImpl->mSettings &&
                    mImpl->mPlugIn->WriteStart(mImpl->mPath, mImpl->mSettings, mImpl->mSession, mImpl->mFormatFlags,
                                               mImpl->mFormatDescription, mImpl->mError));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::WriteChannels(std::int64_t inStart,
                                                                                std::int64_t inCount,
                                                                                const std::vector<void*>& inChannels) {
    mImpl->mError.Clear();
    std::vector<void*> channels;
    for (const std::uint64_t channel : mImpl->mOrder)
        channels.push_back(channel < inChannels.size() ? inChannels[channel] : nullptr);
    return ToResult(mImpl->mPlugIn && mImpl->mPlugIn->WriteSamples(mImpl->mSession, mImpl->mSettings, inStart, inCount,
                                                                   &channels, mImpl->mError));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Finish(bool inComplete) {
    mImpl->mError.Clear();
    if (!mImpl->mPlugIn) return kFerroAudioWriterExtendedError_Failed;
    const bool finished = mImpl->mPlugIn->WriteFinish(mImpl->mSession, mImpl->mSettings, !inComplete, mImpl->mError);
    if (mImpl->mSession) mImpl->mSession->Invalidate();
    return ToResult(finished);
}

bool FerroAudioWriter::IsWritingRealTimeReadableFormat() const {
    return mImpl->HasFlags(ferro::kFormatFlag_RawSamples | ferro::kFormatFlag_RawSamplesInRealTime);
}

bool FerroAudioWriter::DoNotUseXmpHandler(bool& outAfterStart) const {
    outAfterStart = mImpl->HasFlags(ferro::kFormatFlag_WriteXmpAfterStart);
    return mImpl->HasFlags(ferro::kFormatFlag_DoNotUseXmpHandler);
}

UTF16String FerroAudioWriter::GetFormatDescription() const {
    return mImpl->mFormatDescription;
}

UTF16String FerroAudioWriter::GetExtendedErrorString() const {
    return mImpl->mError.GetErrorText();
}

std::vector<UTF16String> FerroAudioWriter::GetWarnings() const {
    std::vector<UTF16String> warnings;
    for (std::size_t i = 0; i < mImpl->mError.GetWarningCount(); ++i)
        warnings.push_back(mImpl->mError.GetWarningText(i));
    return warnings;
}

bool FerroAudioWriter::GetFactoryDefaultSettings(Settings& outSettings) const {
    mImpl->mError.Clear();
    return mImpl->mPlugIn && mImpl->mPlugIn->GetDefaultFormat(outSettings);
}

bool FerroAudioWriter::IsSupportedFormat(Settings inSettings, FixFormatParameter inFix,
                                         Settings& outFixedSettings) const {
    FerroPlugin::ExtendedExportSettingsInfo info;
    return mImpl->AskAboutSettings(inSettings, inFix, outFixedSettings, info) && info.supportedUnchanged;
}

bool FerroAudioWriter::GetExtendedExportSettingsInfo(Settings inSettings,
                                                     FerroPlugin::ExtendedExportSettingsInfo& outInfo) const {
    outInfo = {};
    Settings ignored;
    return mImpl->AskAboutSettings(inSettings, kFixFormatParameter_FixAll, ignored, outInfo);
}

FerroAudioWriter::Settings FerroAudioWriter::ChooseSettings(const Settings& inSettings) const {
    const auto holdsSameAudio = [&](const Settings& inFixed) {
        const auto &asked = inSettings->GetAudioFormat(), &fixed = inFixed->GetAudioFormat();
        return fixed.GetSampleRate() == asked.GetSampleRate() && fixed.GetChannelCount() == asked.GetChannelCount() &&
               fixed.GetSampleType() == asked.GetSampleType();
    };
    Settings fixed;
    if (IsSupportedFormat(inSettings, kFixFormatParameter_KeepRateAndChannels, fixed)) return inSettings;
    if (fixed) return holdsSameAudio(fixed) ? fixed : nullptr;
    const std::int32_t code = mImpl->mError.GetErrorCode();  // a plug-in may have nothing to say of its settings
    const bool isAnswered = code != ferro::kFerroInterfaceReturnCode_UnknownCommand &&
                            code != ferro::kFerroInterfaceReturnCode_UnsupportedCommand;
    return isAnswered ? nullptr : inSettings;
}

bool FerroAudioWriter::KeepsXmpPacketOf(const UTF16String& inPath, const Settings& inSettings) const {
    if (!mImpl->mPlugIn) return false;
    const boost::intrusive_ptr reader(new FerroReader(mImpl->mPlugIn));
    Settings settings = inSettings ? inSettings->Clone() : nullptr;
    ExtendedErrorInfo error;
    FerroReaderOpenOptions options;
    options.allowDialogs = false;
    const bool isOpen = reader->Initialize(inPath, error, settings, nullptr, options) == 0;
    return isOpen ? reader->DoNotUseXmpHandler() : options.mustAsk;
}

bool FerroAudioWriter::RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow,
                                               bool inFixAll, bool& outCancelled) const {
    mImpl->mError.Clear();
    return mImpl->mPlugIn &&
           mImpl->mPlugIn->RunExportSettingsDialog(inSettings, outSettings, inParentWindow, inFixAll, outCancelled);
}

}  // namespace vtb
