/// Writes one media file through a format plug-in.
#pragma once

#include "vtbackend/FerroHost/FerroPlugin.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Initialize, Start, WriteChannels for one block after the other, Finish. A writer that goes away before Finish
/// abandons the file. One thread at a time.
class FerroAudioWriter : public vidavad::utility::RefCountedObject {
public:
    enum FerroAudioWriterExtendedError {
        kFerroAudioWriterExtendedError_NoError = 0,
        kFerroAudioWriterExtendedError_Failed = 1
    };
    enum FixFormatParameter {  // what a plug-in may change in settings that it cannot write
        kFixFormatParameter_FixAll = 0,
        kFixFormatParameter_KeepRateAndChannels = 1
    };
    using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;

    explicit FerroAudioWriter(boost::intrusive_ptr<FerroPlugin> inPlugIn);
    ~FerroAudioWriter() override;

    FerroAudioWriterExtendedError Initialize(const vidavad::UTF16String& inPath, Settings inSettings);
    FerroAudioWriterExtendedError Start();
    /// One buffer a channel, in the sample type of the settings' format.
    FerroAudioWriterExtendedError WriteChannels(std::int64_t inStart, std::int64_t inCount,
                                                const std::vector<void*>& inChannels);
    FerroAudioWriterExtendedError Finish(bool inComplete = true);

    bool IsWritingRealTimeReadableFormat() const;  // the file can be read while it is written
    /// The result: the plug-in itself keeps the XMP packet. outAfterStart: it would have it before the samples. Exports
    /// write it after Finish all the same: that may put a new file in the place of the one that is written.
    bool DoNotUseXmpHandler(bool& outAfterStart) const;
    vidavad::UTF16String GetFormatDescription() const { return mFormatDescription; }

    // What the plug-in said at the last call.
    vidavad::UTF16String GetExtendedErrorString() const {
        return mError.GetErrorText();
    }  // perhaps empty, also after a failure
    std::vector<vidavad::UTF16String> GetWarnings() const;

    bool GetFactoryDefaultSettings(Settings& outSettings) const;
    /// True when the settings can be written as they are. outFixedSettings: what the plug-in would write.
    bool IsSupportedFormat(Settings inSettings, FixFormatParameter inFix, Settings& outFixedSettings) const;
    bool GetExtendedExportSettingsInfo(Settings inSettings, FerroPlugin::ExtendedExportSettingsInfo& outInfo) const;
    /// What to write such a file with: the settings, or what the plug-in makes of them when that leaves rate, channels
    /// and sample type as they are. Null when it cannot write the file.
    Settings ChooseSettings(const Settings& inSettings) const;
    /// Whether the XMP packet of a file that this plug-in reads is its own business, or nobody can tell without asking
    /// the user. The settings are those of the file.
    bool KeepsXmpPacketOf(const vidavad::UTF16String& inPath, const Settings& inSettings) const;
    bool RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow, bool inFixAll,
                                 bool& outCancelled) const;

private:
    bool HasFlags(std::uint32_t inFlags) const { return (mFormatFlags & inFlags) == inFlags; }
    bool AskAboutSettings(const Settings& inSettings, FixFormatParameter inFix, Settings& outFixedSettings,
                          FerroPlugin::ExtendedExportSettingsInfo& outInfo) const;

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    FerroPlugin::Session mSession;  // once started
    std::uint32_t mFormatFlags = 0;
    Settings mSettings;
    std::vector<std::uint64_t> mOrder;  // the caller's channels in the file's order
    vidavad::UTF16String mPath, mFormatDescription;
    mutable ExtendedErrorInfo mError;  // of the last call
};

}  // namespace vtb
