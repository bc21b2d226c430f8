#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHostImpl.h"

using namespace vidavad;
using utility::Guid;
using zodedezezuriz::AudioFormat;

namespace vtb {

namespace {

using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;
using SettingsInfo = FerroPlugin::ExtendedExportSettingsInfo;

/// The last such file type of the handler; null when it has none.
const FerroExtensions* FindExportType(const FerroInfo& inInfo, const UTF16String& inFormatID) {
    const auto& types = inInfo.exportFileTypes;
    const auto type =
        std::find_if(types.rbegin(), types.rend(), [&](const auto& t) { return t.formatID == inFormatID; });
    return type == types.rend() ? nullptr : &*type;
}

/// Settings of a short file that is never written, to ask a plug-in about.
Settings MakeTrialSettings(const FerroHandlerID& inHandlerID, const AudioFormat& inFormat,
                           const UTF16String& inPrivateSettings = {}) {
    constexpr std::int64_t kTrialSampleCount = 1000;
    FerroPrivateSettings privateSettings(inHandlerID);
    privateSettings.SetSerialized(inPrivateSettings);
    Settings settings(new FerroAudioFileSettings);
    settings->SetHandlerID(inHandlerID);
    settings->SetAudioFormat(inFormat);
    settings->SetSampleCount(kTrialSampleCount);
    settings->SetPrivateSettings(privateSettings);
    return settings;
}

AudioFormat DefaultTrialFormat() {
    return AudioFormat::CreateDefaultAudioFormat(2, 44100);
}

}  // namespace

void FerroHost::GetPlugInInfo(std::vector<FerroInfo>& outInfo) const {
    mImpl->GetPlugInInfo(outInfo);
}

bool FerroHost::IsInstalled(const Guid& inID) const {
    return mImpl->WithInfo(inID, [](const FerroInfo&) { return true; });
}

bool FerroHost::GetSimpleFormatName(const Guid& inID, UTF16String& outName) const {
    return mImpl->WithInfo(inID, [&](const FerroInfo& inInfo) {
        if (inInfo.exportFileTypes.empty()) return false;
        outName = inInfo.exportFileTypes.front().title;
        return true;
    });
}

bool FerroHost::CanExport(const FerroHandlerID& inHandlerID) const {
    return mImpl->WithInfo(inHandlerID.handler, [&](const FerroInfo& inInfo) {
        return FindExportType(inInfo, inHandlerID.formatID) != nullptr;
    });
}

/// A writer that is only asked questions. Null when the handler does not export this format or cannot be loaded.
boost::intrusive_ptr<FerroAudioWriter> FerroHost::MakeTrialWriter(const FerroHandlerID& inHandlerID) {
    FerroFileWrapper file;
    return CanExport(inHandlerID) && NewFile(inHandlerID.handler, file) ? file.GetAudioWriter() : nullptr;
}

bool FerroHost::CanExportWithoutChangingFormat(const FerroHandlerID& inHandlerID, const AudioFormat& inFormat) {
    const auto writer = MakeTrialWriter(inHandlerID);
    const Settings settings = MakeTrialSettings(inHandlerID, inFormat);
    SettingsInfo info;
    if (!writer || !writer->GetExtendedExportSettingsInfo(settings, info)) return false;
    if (info.supportedUnchanged) return true;
    const Settings fixed = writer->ChooseSettings(settings);
    return fixed && writer->GetExtendedExportSettingsInfo(fixed, info) && info.supportedUnchanged;
}

bool FerroHost::IsExportLossy(const FerroHandlerID& inHandlerID) {
    const auto writer = MakeTrialWriter(inHandlerID);
    const Settings settings = MakeTrialSettings(inHandlerID, DefaultTrialFormat());
    SettingsInfo info;
    if (!writer || !writer->GetExtendedExportSettingsInfo(settings, info)) return false;
    if (info.supportedUnchanged) return info.lossy;

    Settings fixed;
    writer->IsSupportedFormat(settings, FerroAudioWriter::kFixFormatParameter_FixAll, fixed);  // what it would write
    return fixed && writer->GetExtendedExportSettingsInfo(fixed, info) && info.lossy;
}

void FerroHost::GetAllowedExportExtensions(const FerroHandlerID& inHandlerID, const UTF16String& inPrivateSettings,
                                           std::vector<UTF16String>& outExtensions) {
    outExtensions.clear();
    const auto writer = MakeTrialWriter(inHandlerID);
    const Settings settings = MakeTrialSettings(inHandlerID, DefaultTrialFormat(), inPrivateSettings);
    SettingsInfo info;
    if (writer && writer->GetExtendedExportSettingsInfo(settings, info)) outExtensions = info.allowedExtensions;
    if (!outExtensions.empty()) return;
    mImpl->WithInfo(inHandlerID.handler, [&](const FerroInfo& inInfo) {
        const FerroExtensions* type = FindExportType(inInfo, inHandlerID.formatID);
        if (type) outExtensions = type->extensions;
        return type != nullptr;
    });
}

}  // namespace vtb
