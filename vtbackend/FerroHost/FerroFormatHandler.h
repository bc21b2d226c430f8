/// The settings of one file as a plug-in sees and changes them during one command.
#pragma once

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroErrorHandler.h"
#include "vtbackend/FerroHost/FerroInterfaceValues.h"
#include "vtbackend/FerroHost/FerroVideoFormatHandler.h"
#include "vtbackend/plugin/ferro.h"

#include <vector>

namespace vtb {

class FerroPlugin;
class FerroSessionState;

/// Works on a copy of the settings; nothing comes back unless the host calls GetSettings after the command.
class FerroFormatHandler : public FerroHandler<ferro::FerroFormatInterface> {
public:
    /// Settings may be null for new ones. Plug-in and session are for the metadata resources that the plug-in
    /// announces; without both their bytes cannot be read.
    explicit FerroFormatHandler(const boost::intrusive_ptr<FerroAudioFileSettings>& inSettings,
                                boost::intrusive_ptr<FerroPlugin> inPlugIn = {},
                                boost::intrusive_ptr<FerroSessionState> inSession = {});
    ~FerroFormatHandler() override;

    /// The settings as the plug-in left them.
    boost::intrusive_ptr<FerroAudioFileSettings> GetSettings();
    const FerroVideoFormatHandler& GetVideoFormat() const { return mVideoFormat; }

    std::int32_t GetSampleRate() override { return mAudioFormat.GetSampleRate(); }
    void SetSampleRate(std::int32_t inRate) override { mAudioFormat.SetSampleRate(inRate); }
    ferro::AudioSampleType GetSampleType() override;
    void SetSampleType(ferro::AudioSampleType inType) override;
    std::uint64_t GetChannelCount() override { return mAudioFormat.GetChannelCount(); }
    void SetChannelCount(std::uint64_t inCount) override;
    std::uint32_t GetChannelDescription(std::uint64_t inChannel) override;
    void SetChannelDescription(std::uint64_t inChannel, std::uint32_t inDescription) override;
    ferro::FerroVideoFormatInterface* GetVideoFormatInterface() override { return &mVideoFormat; }
    void SetFormatID(const char16_t* inId) override { mFormatID = TextOrEmpty(inId); }
    const char16_t* GetFormatID() override { return mFormatID.c_str(); }
    const char16_t* GetPrivateSettings() override { return mPrivateSettings.GetSerialized().c_str(); }
    void SetPrivateSettings(const char16_t* inSettings) override {
        mPrivateSettings.SetSerialized(TextOrEmpty(inSettings));
    }
    void SetExportInfoText(const char* inText) override { mExportInfoText = inText ? inText : ""; }
    const char* GetExportInfoText() override { return mExportInfoText.c_str(); }
    void SetXmpHandlerId(std::uint32_t inId) override { mXmpHandlerId = inId; }
    std::uint32_t GetXmpHandlerId() override { return mXmpHandlerId; }
    void SetExportInfoValue(std::uint32_t inValue) override { mExportInfoValue = inValue; }
    std::uint32_t GetExportInfoValue() override { return mExportInfoValue; }
    bool AddMetadataResource(std::uint64_t inCookie, const char* inType, std::uint64_t inSize,
                             double inLocationHint) override;
    std::int32_t GetMetadataResourceCount() override { return static_cast<std::int32_t>(mMetadata.size()); }
    bool GetMetadataResourceInfo(std::int32_t inIndex, ferro::FerroStringBuffer* outType, std::uint64_t* outSize,
                                 double* outLocationHint) override;
    bool ReadMetadataResource(std::int32_t inIndex, void* outBytes, std::int64_t inOffset,
                              std::int64_t inSize) override;
    void SetSampleCount(std::int64_t inCount) override { mSampleCount = inCount; }
    std::int64_t GetSampleCount() override { return mSampleCount; }
    void AddAllowedExtensions(const ferro::FerroStringList* inExtensions) override;
    const ferro::FerroStringList* GetAllowedExtensions() override { return mAllowedExtensions.Get(); }
    void GetOriginalMediaSettings(const char** outPlugInId, const char16_t** outFormatId,
                                  const char16_t** outPrivateSettings) override;

private:
    MetadataResource* FindResource(std::int32_t inIndex) const;

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    const boost::intrusive_ptr<FerroSessionState> mSession;
    const boost::intrusive_ptr<FerroAudioFileSettings> mSettings;  // this object's own copy
    zodedezezuriz::AudioFormat mAudioFormat;
    vidavad::UTF16String mFormatID;
    FerroPrivateSettings mPrivateSettings;
    vidavad::UTF8String mExportInfoText;
    std::uint32_t mXmpHandlerId;
    std::uint32_t mExportInfoValue = 0;
    std::vector<boost::intrusive_ptr<MetadataResource>> mMetadata;
    std::int64_t mSampleCount;
    ferro::FerroStringListOwner mAllowedExtensions;
    vidavad::UTF8String mOriginalPlugInId;
    FerroVideoFormatHandler mVideoFormat;
};

/// The interface of the default-format command.
class FerroGetDefaultFormatHandler final : public FerroFormatHandler {
    using FerroFormatHandler::FerroFormatHandler;
};

}  // namespace vtb
