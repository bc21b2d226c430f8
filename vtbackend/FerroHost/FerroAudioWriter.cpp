#include "vtbackend/FerroHost/FerroAudioWriter.h"

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

class FerroAudioWriter::Impl {
public:
    explicit Impl(boost::intrusive_ptr<FerroPlugin> inPlugIn) : mPlugIn(std::move(inPlugIn)) {}

    bool HasFlags(std::uint32_t inFlags) const { return (mFormatFlags & inFlags) == inFlags; }

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    FerroPlugin::Session mSession;  // once started
    std::uint32_t mFormatFlags = 0;
    Settings mSettings;
    UTF16String mPath;
    UTF16String mFormatDescription;
    UTF16String mErrorText;  // of the last call
};

namespace {

FerroAudioWriter::FerroAudioWriterExtendedError ToResult(bool inSucceeded) {
    return inSucceeded ? FerroAudioWriter::kFerroAudioWriterExtendedError_NoError
                       : FerroAudioWriter::kFerroAudioWriterExtendedError_Failed;
}

std::uint32_t ToFixFormatMode(FerroAudioWriter::FixFormatParameter inFix) {
    const auto mode = static_cast<std::uint32_t>(inFix);
    return mode <= 2 ? mode : 0;
}

}  // namespace

FerroAudioWriter::FerroAudioWriter(boost::intrusive_ptr<FerroPlugin> inPlugIn)
    : mImpl(std::make_unique<Impl>(std::move(inPlugIn))) {}

FerroAudioWriter::~FerroAudioWriter() {
    if (mImpl->mSession && mImpl->mSession->IsValid()) Finish(false);
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Initialize(const UTF16String& inPath,
                                                                             Settings inSettings) {
    mImpl->mErrorText.clear();
    mImpl->mPath = inPath;
    mImpl->mSettings = std::move(inSettings);
    return kFerroAudioWriterExtendedError_NoError;
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Start() {
    mImpl->mErrorText.clear();
    return ToResult(mImpl->mPlugIn && mImpl->mSettings &&
                    mImpl->mPlugIn->WriteStart(mImpl->mPath, mImpl->mSettings, mImpl->mSession, mImpl->mFormatFlags,
                                               mImpl->mFormatDescription, mImpl->mErrorText));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::WriteChannels(std::int64_t inStart,
                                                                                std::int64_t inCount,
                                                                                const std::vector<void*>& inChannels) {
    mImpl->mErrorText.clear();
    return ToResult(mImpl->mPlugIn && mImpl->mPlugIn->WriteSamples(mImpl->mSession, mImpl->mSettings, inStart, inCount,
                                                                   &inChannels, mImpl->mErrorText));
}

FerroAudioWriter::FerroAudioWriterExtendedError FerroAudioWriter::Finish(bool inComplete) {
    mImpl->mErrorText.clear();
    if (!mImpl->mPlugIn) return kFerroAudioWriterExtendedError_Failed;
    const bool finished =
        mImpl->mPlugIn->WriteFinish(mImpl->mSession, mImpl->mSettings, !inComplete, mImpl->mErrorText);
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
    return mImpl->mErrorText;
}

bool FerroAudioWriter::GetFactoryDefaultSettings(Settings& outSettings) const {
    mImpl->mErrorText.clear();
    return mImpl->mPlugIn && mImpl->mPlugIn->GetDefaultFormat(outSettings);
}

bool FerroAudioWriter::IsSupportedFormat(Settings inSettings, FixFormatParameter inFix,
                                         Settings& outFixedSettings) const {
    mImpl->mErrorText.clear();
    FerroPlugin::ExtendedExportSettingsInfo info;
    return mImpl->mPlugIn &&
           mImpl->mPlugIn->GetExportSettingsInfo(inSettings, ToFixFormatMode(inFix), outFixedSettings, info) &&
           info.supportedUnchanged;
}

bool FerroAudioWriter::GetExtendedExportSettingsInfo(Settings inSettings,
                                                     FerroPlugin::ExtendedExportSettingsInfo& outInfo) const {
    mImpl->mErrorText.clear();
    outInfo = {};
    Settings ignored;
    return mImpl->mPlugIn && mImpl->mPlugIn->GetExportSettingsInfo(
                                 inSettings, ToFixFormatMode(kFixFormatParameter_FixAll), ignored, outInfo);
}

bool FerroAudioWriter::RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow,
                                               bool inFixAll, bool& outCancelled) const {
    mImpl->mErrorText.clear();
    return mImpl->mPlugIn &&
           mImpl->mPlugIn->RunExportSettingsDialog(inSettings, outSettings, inParentWindow, inFixAll, outCancelled);
}

}  // namespace vtb
