/// The description of one media file that host and format plug-ins exchange.
#pragma once

#include "vtbackend/FerroHost/FerroInfo.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/metadata/MetadataResource.h"

#include <atomic>
#include <cstdint>
#include <list>

namespace vtb {

/// A plug-in's own settings for a file, in a text that only the plug-in understands.
class FerroPrivateSettings {
public:
    FerroPrivateSettings() = default;
    explicit FerroPrivateSettings(const FerroHandlerID& inHandlerID) : mHandlerID(inHandlerID) {}
    virtual ~FerroPrivateSettings() = default;
    FerroPrivateSettings(const FerroPrivateSettings&) = default;
    FerroPrivateSettings& operator=(const FerroPrivateSettings&) = default;

    const FerroHandlerID& GetHandlerID() const { return mHandlerID; }
    const vidavad::UTF16String& GetSerialized() const { return mSerialized; }
    void SetSerialized(const vidavad::UTF16String& inText) { mSerialized = inText; }
    bool operator==(const FerroPrivateSettings& inOther) const {
        return mHandlerID == inOther.mHandlerID && mSerialized == inOther.mSerialized;
    }

private:
    FerroHandlerID mHandlerID;
    vidavad::UTF16String mSerialized;
};

/// One thread at a time changes it; only the sample count, which may turn out different while a file is read, is read
/// by other threads meanwhile. Copies share the metadata resources.
class FerroAudioFileSettings : public vidavad::utility::RefCountedObject {
public:
    using MetadataList = std::list<boost::intrusive_ptr<MetadataResource>>;

    FerroAudioFileSettings();
    FerroAudioFileSettings(const FerroAudioFileSettings& inOther);
    FerroAudioFileSettings& operator=(const FerroAudioFileSettings&) = delete;
    boost::intrusive_ptr<FerroAudioFileSettings> Clone() const;

    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mAudioFormat; }
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) { mAudioFormat = inFormat; }
    const FerroHandlerID& GetHandlerID() const { return mHandlerID; }
    void SetHandlerID(const FerroHandlerID& inHandlerID) { mHandlerID = inHandlerID; }
    const FerroPrivateSettings& GetPrivateSettings() const { return mPrivateSettings; }
    void SetPrivateSettings(const FerroPrivateSettings& inSettings) { mPrivateSettings = inSettings; }

    /// The private settings of the media that the file was made from; plug-ins get them beside the file's own.
    const FerroPrivateSettings& GetOriginalMediaPrivateSettings() const { return mOriginalMediaPrivateSettings; }
    void SetOriginalMediaPrivateSettings(const FerroPrivateSettings& i) { mOriginalMediaPrivateSettings = i; }

    void GetMetadata(MetadataList& outMetadata) const;
    void SetMetadata(const MetadataList& inMetadata);
    /// Into memory, since that of an opened file is read from it. To be called while the file is open, by whoever needs
    /// the metadata longer. What cannot be read stays as it is.
    void KeepMetadata();

    std::int64_t GetSampleCount() const { return mSampleCount; }  // frames
    void SetSampleCount(std::int64_t inCount) { mSampleCount = inCount; }
    /// A second length that the application keeps here for itself.
    std::int64_t GetConformingSampleCount() const { return mConformingSampleCount; }
    void SetConformingSampleCount(std::int64_t inCount) { mConformingSampleCount = inCount; }

private:
    zodedezezuriz::AudioFormat mAudioFormat;
    FerroHandlerID mHandlerID;
    FerroPrivateSettings mPrivateSettings;
    MetadataList mMetadata;
    std::atomic<std::int64_t> mSampleCount{0};
    std::int64_t mConformingSampleCount = 0;
    FerroPrivateSettings mOriginalMediaPrivateSettings;
};

}  // namespace vtb
