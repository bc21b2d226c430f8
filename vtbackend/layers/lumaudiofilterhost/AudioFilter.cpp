#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace lumaudiofilterhost {

using vidavad::proplist::PropList;
using zodedezezuriz::AudioBusDescription;
using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::ChannelMap;
using zodedezezuriz::kMostChannels;

namespace {

constexpr const char* kChannelMapKeys[] = {"InputChannelMap", "OutputChannelMap"};
constexpr const char* kUseChannelMapKey = "UseChannelMap";
constexpr float kSettingsVersion = 1.0f;

AudioChannelLayout GetMainChannels(const AudioFilter::BusList& inBuses) {
    AudioChannelLayout channels;
    for (const AudioBusDescription& bus : inBuses) {
        if (bus.GetType() != AudioFilter::kBusType_Main) continue;
        channels.insert(channels.end(), bus.GetLayout().begin(), bus.GetLayout().end());
    }
    return channels;
}

std::vector<std::int64_t> GetEntries(const ChannelMap& inMap) {
    std::vector<std::int64_t> entries(static_cast<std::size_t>(inMap.GetNumberOfChannels()));
    for (std::size_t i = 0; i < entries.size(); ++i) entries[i] = inMap[static_cast<int>(i)];
    return entries;
}

}  // namespace

AudioFilter::AudioFilter() {
    const AudioBusDescription stereo(zodedezezuriz::CreateStereoChannelLayout(), kBusType_Main);
    mTargetLayout = stereo.GetLayout();
    for (int direction : {kInput, kOutput}) {
        mBuses[direction] = {stereo};
        StoreChannelMap(BuildDefaultChannelMap(direction), direction);
    }
    mTargetChannels = static_cast<std::uint32_t>(mTargetLayout.size());
}

boost::intrusive_ptr<AudioFilter> AudioFilter::Clone(const boost::intrusive_ptr<AudioFilter>& inFilter) {
    if (!inFilter || inFilter->IsProxy()) return nullptr;
    boost::intrusive_ptr<AudioFilter> copy = utility::CreateAudioFilter(inFilter->GetID());
    if (!copy) return nullptr;

    copy->CopyConfiguration(*inFilter);
    PropList settings;
    PresetData preset(settings);
    inFilter->SaveSettings(preset);
    return copy->LoadSettings(preset) ? copy : nullptr;
}

void AudioFilter::CopyConfiguration(const AudioFilter& inOther) {
    BusList inputs, outputs;
    inOther.GetBusConfiguration(inputs, outputs);
    SetSampleRate(inOther.mSampleRate);
    SetBlockSize(inOther.mBlockSize);
    SetBusConfiguration(inputs, outputs);
    SetChannelMapTargetChannelLayout(inOther.mTargetLayout);
    for (int direction : {kInput, kOutput}) SetChannelMap(inOther.GetChannelMap(direction), direction);
    SetUseChannelMap(inOther.GetUseChannelMap());
    SetSideChainTargetBus(inOther.GetSideChainTargetBus());
    SetPresetNameAndDirtyState(inOther.GetPresetNameAndDirtyState());
}

void AudioFilter::SetRenderingContext(std::int32_t inContext) {
    mRenderingContext = inContext;
}

std::int64_t AudioFilter::GetCheckedDelay() const {
    constexpr std::int64_t kLongestDelay = 1 << 22;  // samples; a minute and a half at 48 kHz
    return std::clamp<std::int64_t>(GetInitialDelay(), 0, kLongestDelay);
}

void AudioFilter::PassOn(std::uint32_t inChannelCount, const float* const* inChannels, float* const* outChannels,
                         std::int32_t inCount, SilentChannels& ioSilent) {
    for (std::uint32_t c = 0; c < inChannelCount; ++c)
        if (inChannels[c] != outChannels[c]) std::copy_n(inChannels[c], inCount, outChannels[c]);
    ioSilent |= ~SilentChannels() << inChannelCount;
}

bool AudioFilter::FitTo(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLongestBlock) {
    const AudioChannelLayout& layout = inFormat.GetChannelLayout();
    const std::int64_t taken = std::max<std::int64_t>(GetMaxProcessingBlockSize(), 1);
    if (!IsSuspended()) Suspend();
    SetSampleRate(static_cast<float>(inFormat.GetSampleRate()));
    SetBlockSize(static_cast<std::int32_t>(std::clamp<std::int64_t>(inLongestBlock, 1, taken)));
    const bool fits = RequestIOConfiguration({layout}, {layout});
    SetChannelMapTargetChannelLayout(layout);
    return fits;
}

void AudioFilter::FitAtRest(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLongestBlock) {
    const std::lock_guard lock(mRunLock);
    if (mRunMembers == 0) FitTo(inFormat, inLongestBlock);
}

AudioFilter::Run AudioFilter::JoinRun(const void* inGraph) {
    const std::lock_guard lock(mRunLock);
    if (mRunMembers > 0 && mRunningGraph != inGraph) return Run::kIsElsewhere;
    mRunningGraph = inGraph;
    return mRunMembers++ == 0 ? Run::kBegins : Run::kGoesOn;
}

bool AudioFilter::WaitForRun(const void* inGraph, const std::atomic<bool>& inGivesUp) {
    constexpr std::chrono::milliseconds kPause(10);
    ++mWaiting;
    bool hasJoined = false;
    while (!inGivesUp && !(hasJoined = JoinRun(inGraph) != Run::kIsElsewhere)) std::this_thread::sleep_for(kPause);
    --mWaiting;
    return hasJoined;
}

void AudioFilter::LeaveRun() {
    const std::lock_guard lock(mRunLock);
    if (--mRunMembers == 0 && !IsSuspended()) Suspend();
}

bool AudioFilter::IsInRun() const {
    const std::lock_guard lock(mRunLock);
    return mRunMembers > 0;
}

boost::intrusive_ptr<AudioFilterParameterInfo> AudioFilter::GetParameterInfo(std::uint32_t) const {
    return nullptr;
}

vidavad::UTF16String AudioFilter::GetParameterString(std::uint32_t inIndex) const {
    const auto info = GetParameterInfo(inIndex);
    return info ? info->GetText(GetParameter(inIndex)) : vidavad::UTF16String();
}

void AudioFilter::SaveSettings(PresetData& outPreset) const {
    std::vector<float> values(GetParameterCount());
    for (std::uint32_t i = 0; i < values.size(); ++i) values[i] = GetParameter(i);
    outPreset.SetVersion(kSettingsVersion);
    outPreset.SetPresetType(kPresetType_ParameterList);
    outPreset.SetParameterList(values);
}

bool AudioFilter::LoadSettings(const PresetData& inPreset) {
    if (inPreset.GetPresetType() != kPresetType_ParameterList || inPreset.GetVersion() > kSettingsVersion) return false;
    const std::vector<float> values = inPreset.GetParameterList();
    const std::uint32_t count = std::min(GetParameterCount(), static_cast<std::uint32_t>(values.size()));
    for (std::uint32_t i = 0; i < count; ++i) SetParameter(i, values[i]);
    SendParameterPropertiesChanged();  // the host reads the values anew
    return true;
}

void AudioFilter::SetPresetNameAndDirtyState(const std::pair<vidavad::UTF16String, bool>& inNameAndState) {
    mPresetNameAndDirtyState = inNameAndState;
}

bool AudioFilter::RequestIOConfiguration(const LayoutList& inInputs, const LayoutList& inOutputs) {
    BusList buses[2];
    const LayoutList* layouts[] = {&inInputs, &inOutputs};
    for (int direction : {kInput, kOutput}) {
        for (const AudioChannelLayout& layout : *layouts[direction])
            buses[direction].emplace_back(layout, kBusType_Main);
        for (const AudioBusDescription& bus : mBuses[direction])
            if (bus.GetType() != kBusType_Main) buses[direction].push_back(bus);
    }
    return SetBusConfiguration(buses[kInput], buses[kOutput]);
}

bool AudioFilter::SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) {
    if (GetMainChannels(inInputs).size() > kMostChannels) return false;
    if (GetMainChannels(inOutputs).size() > kMostChannels) return false;
    const bool followsDefault[] = {IsChannelMapDefault(kInput), IsChannelMapDefault(kOutput)};
    mBuses[kInput] = inInputs;
    mBuses[kOutput] = inOutputs;
    FitChannelMaps(followsDefault);
    return true;
}

void AudioFilter::GetBusConfiguration(BusList& outInputs, BusList& outOutputs) const {
    outInputs = mBuses[kInput];
    outOutputs = mBuses[kOutput];
}

std::uint32_t AudioFilter::GetNumberOfInputChannels() const {
    return static_cast<std::uint32_t>(GetMainChannels(mBuses[kInput]).size());
}

std::uint32_t AudioFilter::GetNumberOfOutputChannels() const {
    return static_cast<std::uint32_t>(GetMainChannels(mBuses[kOutput]).size());
}

// By label; a channel whose label the layout lacks takes the channel at its own position, unless a label has it.
ChannelMap AudioFilter::BuildBestFitChannelMap(const BusList& inBuses, const AudioChannelLayout& inLayout) {
    const AudioChannelLayout channels = GetMainChannels(inBuses);
    std::vector<int> entries(channels.size(), -1);
    std::vector<bool> taken(inLayout.size(), false);
    for (std::size_t i = 0; i < channels.size(); ++i) {
        if (channels[i].label == zodedezezuriz::kAudioChannelLabel_Discrete) continue;
        for (std::size_t target = 0; target < inLayout.size(); ++target) {
            if (taken[target] || !(inLayout[target] == channels[i])) continue;
            entries[i] = static_cast<int>(target);
            taken[target] = true;
            break;
        }
    }
    for (std::size_t i = 0; i < std::min(channels.size(), inLayout.size()); ++i) {
        if (entries[i] >= 0 || taken[i]) continue;
        entries[i] = static_cast<int>(i);
        taken[i] = true;
    }
    return ChannelMap(std::move(entries), inLayout);
}

ChannelMap AudioFilter::BuildDefaultChannelMap(int inDirection) const {
    return BuildBestFitChannelMap(mBuses[inDirection], mTargetLayout);
}

void AudioFilter::StoreChannelMap(const ChannelMap& inMap, int inDirection) {
    mChannelMaps[inDirection] = inMap;
    const std::uint32_t count = static_cast<std::uint32_t>(inMap.GetNumberOfChannels());
    for (std::uint32_t i = 0; i < kMostChannels; ++i)
        mMappedChannels[inDirection][i] = i < count ? inMap[static_cast<int>(i)] : -1;
}

void AudioFilter::SetChannelMap(const ChannelMap& inMap, int inDirection) {
    if (GetEntries(inMap) == GetEntries(mChannelMaps[inDirection])) return;
    StoreChannelMap(inMap, inDirection);
    mChannelMapChanged();
}

void AudioFilter::SetChannelMapTargetChannelLayout(const AudioChannelLayout& inLayout) {
    const bool followsDefault[] = {IsChannelMapDefault(kInput), IsChannelMapDefault(kOutput)};
    mTargetLayout = inLayout;
    mTargetChannels = static_cast<std::uint32_t>(std::min(inLayout.size(), kMostChannels));
    FitChannelMaps(followsDefault);
}

// One that was set stays as long as it fits the channels on both sides.
void AudioFilter::FitChannelMaps(const bool (&inFollowsDefault)[2]) {
    for (int direction : {kInput, kOutput})
        if (inFollowsDefault[direction] || !FitsChannels(GetEntries(mChannelMaps[direction]), direction))
            StoreChannelMap(BuildDefaultChannelMap(direction), direction);
}

bool AudioFilter::FitsChannels(const std::vector<std::int64_t>& inEntries, int inDirection) const {
    const std::int64_t targets = static_cast<std::int64_t>(mTargetLayout.size());
    return inEntries.size() == GetMainChannels(mBuses[inDirection]).size() &&
           std::all_of(inEntries.begin(), inEntries.end(),
                       [=](std::int64_t inEntry) { return inEntry >= -1 && inEntry < targets; });
}

bool AudioFilter::IsChannelMapDefault(int inDirection) const {
    return GetEntries(mChannelMaps[inDirection]) == GetEntries(BuildDefaultChannelMap(inDirection));
}

int AudioFilter::GetMappedChannel(Direction inDirection, std::uint32_t inBusChannel) const {
    if (!mUseChannelMap) return static_cast<int>(inBusChannel);
    const std::int32_t channel = mMappedChannels[inDirection][inBusChannel];
    return channel < static_cast<std::int32_t>(mTargetChannels.load()) ? channel : -1;
}

bool AudioFilter::SaveChannelMapSettings(PropList& outList) const {
    for (int direction : {kInput, kOutput})
        outList.SetValue(kChannelMapKeys[direction], GetEntries(mChannelMaps[direction]));
    outList.SetValue(kUseChannelMapKey, GetUseChannelMap());
    return true;
}

bool AudioFilter::LoadChannelMapSettings(const PropList& inList, bool inNotify) {
    std::vector<std::int64_t> saved[2];
    for (int direction : {kInput, kOutput}) {
        if (!inList.GetValue(kChannelMapKeys[direction], saved[direction])) return false;
        if (!FitsChannels(saved[direction], direction)) return false;
    }
    for (int direction : {kInput, kOutput})
        StoreChannelMap(ChannelMap({saved[direction].begin(), saved[direction].end()}, mTargetLayout), direction);
    bool use = mUseChannelMap;
    inList.GetValue(kUseChannelMapKey, use);
    mUseChannelMap = use;
    if (inNotify) mChannelMapChanged();
    return true;
}

AudioBusDescription AudioFilter::GetSideChainTargetBus() const {
    return mSideChainTargetBus;
}

void AudioFilter::SetSideChainTargetBus(const AudioBusDescription& inBus) {
    const bool formatChanges = !(inBus.GetLayout() == mSideChainTargetBus.GetLayout());
    mSideChainTargetBus = inBus;
    if (formatChanges) mTargetFormatChanged();
}

std::uint32_t AudioFilter::GetSideChainTargetBusChannelCount() const {
    return static_cast<std::uint32_t>(GetSideChainTargetBus().GetLayout().size());
}

}  // namespace lumaudiofilterhost
