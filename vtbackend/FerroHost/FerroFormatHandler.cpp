#include "vtbackend/FerroHost/FerroFormatHandler.h"

#include "vtbackend/FerroHost/FerroInterfaceValues.h"
#include "vtbackend/FerroHost/FerroMetadataResource.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <algorithm>

using namespace vidavad;
using namespace zodedezezuriz;

namespace vtb {

namespace {

AudioChannelLayout StandardLayout(std::uint64_t inChannelCount) {
    switch (inChannelCount) {
        case 1:
            return CreateMonoChannelLayout();
        case 2:
            return CreateStereoChannelLayout();
        case 6:
            return CreateBroadcast51ChannelLayout();
        default:
            return AudioChannelLayout(inChannelCount);
    }
}

boost::intrusive_ptr<FerroAudioFileSettings> CloneOrNew(
    const boost::intrusive_ptr<FerroAudioFileSettings>& inSettings) {
    return inSettings ? inSettings->Clone() : boost::intrusive_ptr(new FerroAudioFileSettings);
}

}  // namespace

FerroFormatHandler::FerroFormatHandler(const boost::intrusive_ptr<FerroAudioFileSettings>& inSettings,
                                       boost::intrusive_ptr<FerroPlugin> inPlugIn,
                                       boost::intrusive_ptr<FerroSessionState> inSession)
    : mPlugIn(std::move(inPlugIn)),
      mSession(std::move(inSession)),
      mSettings(CloneOrNew(inSettings)),
      mAudioFormat(mSettings->GetAudioFormat()),
      mFormatID(mSettings->GetHandlerID().formatID),
      mPrivateSettings(mSettings->GetPrivateSettings()),
      mXmpHandlerId(XmpMetadata::XmpHandlerIdUnknown()),
      mSampleCount(mSettings->GetSampleCount()),
      mOriginalPlugInId(mSettings->GetOriginalMediaPrivateSettings().GetHandlerID().handler.AsUTF8String()) {
    FerroAudioFileSettings::MetadataList metadata;
    mSettings->GetMetadata(metadata);
    mMetadata.assign(metadata.begin(), metadata.end());
}

FerroFormatHandler::~FerroFormatHandler() = default;

boost::intrusive_ptr<FerroAudioFileSettings> FerroFormatHandler::GetSettings() {
    mSettings->SetAudioFormat(mAudioFormat);
    mSettings->SetMetadata({mMetadata.begin(), mMetadata.end()});
    mSettings->SetPrivateSettings(mPrivateSettings);
    mSettings->SetSampleCount(mSampleCount);
    mSettings->SetHandlerID({mSettings->GetHandlerID().handler, mFormatID});
    return mSettings;
}

ferro::AudioSampleType FerroFormatHandler::GetSampleType() {
    return static_cast<ferro::AudioSampleType>(mAudioFormat.GetSampleType());
}

void FerroFormatHandler::SetSampleType(ferro::AudioSampleType inType) {
    mAudioFormat.SetSampleType(static_cast<AudioSampleType>(inType));
}

void FerroFormatHandler::SetChannelCount(std::uint64_t inCount) {
    // A file with too many keeps one of them, and is then refused for what it is.
    mAudioFormat.SetChannelLayout(StandardLayout(std::min(inCount, ferro::kMostChannelsOfFile + 1)));
}

std::uint32_t FerroFormatHandler::GetChannelDescription(std::uint64_t inChannel) {
    return mAudioFormat.GetChannelDescription(inChannel).label;
}

void FerroFormatHandler::SetChannelDescription(std::uint64_t inChannel, std::uint32_t inDescription) {
    AudioChannelLayout layout = mAudioFormat.GetChannelLayout();
    if (inChannel >= layout.size()) return;
    layout[inChannel] = static_cast<AudioChannelLabel>(inDescription);
    mAudioFormat.SetChannelLayout(layout);
}

bool FerroFormatHandler::AddMetadataResource(std::uint64_t inCookie, const char* inType, std::uint64_t inSize,
                                             double inLocationHint) {
    boost::intrusive_ptr resource(new FerroMetadataResource);
    resource->Initialize(mPlugIn, mSession, GuidFromText(inType), static_cast<std::int64_t>(inCookie),
                         static_cast<std::int64_t>(inSize), inLocationHint);
    mMetadata.push_back(resource);
    return true;
}

MetadataResource* FerroFormatHandler::FindResource(std::int32_t inIndex) const {
    const bool exists = inIndex >= 0 && static_cast<std::size_t>(inIndex) < mMetadata.size();
    return exists ? mMetadata[static_cast<std::size_t>(inIndex)].get() : nullptr;
}

bool FerroFormatHandler::GetMetadataResourceInfo(std::int32_t inIndex, ferro::FerroStringBuffer* outType,
                                                 std::uint64_t* outSize, double* outLocationHint) {
    MetadataResource* resource = FindResource(inIndex);
    if (!resource) return false;
    CopyText(resource->GetTypeID().AsUTF8String(), *outType);
    *outSize = resource->GetSize();
    *outLocationHint = resource->GetLocationHint();
    return true;
}

bool FerroFormatHandler::ReadMetadataResource(std::int32_t inIndex, void* outBytes, std::int64_t inOffset,
                                              std::int64_t inSize) {
    const MetadataResource* resource = FindResource(inIndex);
    return resource && resource->ReadBytes(inOffset, inSize, outBytes);
}

void FerroFormatHandler::AddAllowedExtensions(const ferro::FerroStringList* inExtensions) {
    ferro::ForEachText(inExtensions, [this](const char* inText) { mAllowedExtensions.Add(inText); });
}

void FerroFormatHandler::GetOriginalMediaSettings(const char** outPlugInId, const char16_t** outFormatId,
                                                  const char16_t** outPrivateSettings) {
    const FerroPrivateSettings& original = mSettings->GetOriginalMediaPrivateSettings();
    *outPlugInId = mOriginalPlugInId.c_str();
    *outFormatId = original.GetHandlerID().formatID.c_str();
    *outPrivateSettings = original.GetSerialized().c_str();
}

}  // namespace vtb
