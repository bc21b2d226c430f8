/// An effect as its host sees it, with its parameters, presets, buses and channel maps.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <limits>
#include <mutex>
#include <utility>
#include <vector>

namespace lumaudiofilterhost {

class IAudioFilterHost {  // only handed on, never called
public:
    virtual ~IAudioFilterHost() = default;
};

class PresetData {  // a view, writes through to the list
public:
    explicit PresetData(vidavad::proplist::PropList& ioList);  // not owned
    void Clear();
    float GetVersion() const;  // 0 when unset
    void SetVersion(float);
    std::int32_t GetPresetType() const;  // 0 parameter list, 1 chunk, 3 rack; -1 when unset
    void SetPresetType(std::int32_t);
    vidavad::proplist::PropList* GetCustomData();              // makes it when missing
    const vidavad::proplist::PropList* GetCustomData() const;  // null when missing
    std::vector<float> GetParameterList() const;               // normalised values
    void SetParameterList(const std::vector<float>&);
    bool GetChunkData(std::vector<std::uint8_t>& outBytes) const;  // false when none; an empty chunk counts
    void SetChunkData(const std::vector<std::uint8_t>&);
    void CopyFrom(const PresetData&);          // the whole list, whatever it holds
    bool operator==(const PresetData&) const;  // same contents of the two lists
private:
    vidavad::proplist::PropList* mList;
};

class AudioFilterParameterInfo : public vidavad::utility::RefCountedObject {
public:
    virtual vidavad::UTF16String GetName() const = 0;
    virtual vidavad::UTF16String GetLabel() const = 0;  // unit
    virtual bool IsExposed() const = 0;
    virtual bool IsAutomatable() const = 0;
    virtual float GetDisplayValue(float inNormalized) const = 0;
    virtual float GetNormalizedValue(float inDisplay) const = 0;
    virtual bool SupportsText() const = 0;                               // accepts typed text
    virtual vidavad::UTF16String GetText(float inNormalized) const = 0;  // without the unit
};

/// One effect.
///
/// The control side configures, suspends and resumes it; blocks come only between Resume and Suspend, on the render
/// side, which neither waits nor allocates. Parameters, the offset and the channel maps may change while it runs;
/// buses, the side-chain bus included, count from the next Resume. The latency is right as soon as format and
/// parameters are set, and only parameters change it while the effect runs.
class AudioFilter : public vidavad::utility::RefCountedObject {
public:
    using BusList = std::vector<zodedezezuriz::AudioBusDescription>;
    using LayoutList = std::vector<zodedezezuriz::AudioChannelLayout>;  // one layout per bus
    /// Those channels of an effect's output that whoever runs it must clear.
    using SilentChannels = std::bitset<zodedezezuriz::kMostChannels>;
    enum Direction { kInput = 0, kOutput = 1 };
    enum PresetType { kPresetType_ParameterList = 0, kPresetType_Chunk = 1 };
    enum BusType : std::uint32_t { kBusType_Main = 0, kBusType_SideChain = 1 };

    AudioFilter();  // one stereo main bus each way

    /// Takes over rate, block size, buses, channel maps, side chain and preset name; not the effect's own settings.
    void CopyConfiguration(const AudioFilter& inOther);
    static boost::intrusive_ptr<AudioFilter> Clone(const boost::intrusive_ptr<AudioFilter>&);  // null when it cannot
    virtual vidavad::UTF16String GetID() const = 0;
    virtual vidavad::UTF16String GetDisplayName() const = 0;
    virtual bool IsProxy() const { return false; }
    virtual void SetAudioFilterHost(IAudioFilterHost*) {}  // not owned

    virtual void SetSampleRate(float inSampleRate) { mSampleRate = inSampleRate; }
    virtual void SetBlockSize(std::int32_t inBlockSize) { mBlockSize = inBlockSize; }
    std::int32_t GetBlockSize() const { return mBlockSize; }
    virtual std::uint32_t GetMaxProcessingBlockSize() const { return std::numeric_limits<std::uint32_t>::max(); }
    virtual void SetCurrentOffset(std::int64_t inOffset) { mCurrentOffset = inOffset; }
    virtual void SetSelectionLeft(double inPosition) { mSelectionLeft = inPosition; }
    virtual void SetCurrentDuration(double inFrames) { mCurrentDuration = inFrames; }
    virtual double GetCurrentDuration() const { return mCurrentDuration; }  // frames
    virtual double GetProcessedDuration() const { return 1.0; }             // generator: frames; else a factor, 1.0
    virtual bool IsGenerator() const { return false; }
    virtual void SetPreviewMode(bool inOn) { mPreviewMode = inOn; }
    virtual void SetRenderingContext(std::int32_t);  // 0 offline, 1 playback
    virtual void Suspend() { mSuspended = true; }
    virtual void Resume() { mSuspended = false; }
    bool IsSuspended() const { return mSuspended; }  // true at first

    /// All that the effect must know before it resumes: the rate, the longest block, which is cut to what it takes, and
    /// the channels. False when it refuses these; it then keeps those that it had. Not during a run.
    bool FitTo(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLongestBlock);
    /// The same from any thread, unless somebody runs it just then.
    void FitAtRest(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLongestBlock);
    /// Several components may host one effect, but one graph at a time runs it: its blocks come from one thread.
    /// Whoever wants to process with it joins its run. The first one resumes it, and the last that leaves suspends it.
    /// Control side, any thread.
    enum class Run { kBegins, kGoesOn, kIsElsewhere };
    Run JoinRun(const void* inGraph);  // the graph is only compared
    void LeaveRun();
    bool IsInRun() const;
    /// Joins it as soon as nobody else is in it; false when the flag is set before that.
    bool WaitForRun(const void* inGraph, const std::atomic<bool>& inGivesUp);
    /// Somebody waits for it. Who can do without the effect, as a preview can, leaves then.
    bool IsAwaited() const { return mWaiting > 0; }

    /// Render side, before blocks are left out: drops all sound that the effect still holds, as if it were resumed
    /// anew. False when it cannot do that without allocating; it is then kept running while it is off.
    virtual bool ForgetPast() { return false; }
    virtual std::int64_t GetInitialDelay() const { return 0; }  // samples
    /// The same, as far as it can be: others make room for as much.
    std::int64_t GetCheckedDelay() const;
    /// Render side, between Resume and Suspend, at most a block. The inputs are the caller's channels, and behind them
    /// those of the side-chain bus that the effect had when it resumed; silence where nothing is sent into it. The
    /// inputs stay as they are: the caller may need them for the dry sound. They never share memory with the outputs.
    /// With channel maps the caller has the channels of the target layout, and the effect leads them to its buses and
    /// back by GetMappedChannel; without, channel i is the one of the main buses. Outputs that it doesn't write are to
    /// be marked as silent.
    virtual void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                                    SilentChannels& ioSilent) = 0;

    virtual std::uint32_t GetParameterCount() const { return 0; }
    virtual float GetParameter(std::uint32_t) const { return 0.0f; }  // normalised 0..1
    /// From the control side, and for automated parameters before each block from the render side.
    virtual void SetParameter(std::uint32_t, float) {}
    virtual boost::intrusive_ptr<AudioFilterParameterInfo> GetParameterInfo(std::uint32_t) const;  // null: none
    virtual vidavad::UTF16String GetParameterString(std::uint32_t) const;  // text of the current value
    virtual void SetParameterIsAutomated(std::uint32_t, bool) {}
    virtual void StartLoadingSettings() {}
    virtual void FinishLoadingSettings(bool) {}
    virtual void SaveSettings(PresetData&) const;
    /// False for settings that it can't read, such as a later version's. A rack then keeps them in its place.
    virtual bool LoadSettings(const PresetData&);
    void SetPresetNameAndDirtyState(const std::pair<vidavad::UTF16String, bool>&);
    std::pair<vidavad::UTF16String, bool> GetPresetNameAndDirtyState() const { return mPresetNameAndDirtyState; }

    virtual bool RequestIOConfiguration(const LayoutList& inInputs, const LayoutList& inOutputs);
    virtual bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs);
    virtual void GetBusConfiguration(BusList& outInputs, BusList& outOutputs) const;
    virtual BusList GetInputBuses() const { return mBuses[kInput]; }
    std::uint32_t GetNumberOfInputChannels() const;  // main buses
    std::uint32_t GetNumberOfOutputChannels() const;

    static zodedezezuriz::ChannelMap BuildBestFitChannelMap(const BusList&, const zodedezezuriz::AudioChannelLayout&);
    /// With SetUseChannelMap, entry i of a map is the channel of the target layout that bus channel i uses, -1 for
    /// none.
    void SetChannelMap(const zodedezezuriz::ChannelMap&, int inDirection);
    zodedezezuriz::ChannelMap GetChannelMap(int inDirection) const { return mChannelMaps[inDirection]; }
    void SetChannelMapTargetChannelLayout(const zodedezezuriz::AudioChannelLayout&);
    void SetUseChannelMap(bool inUse) { mUseChannelMap = inUse; }
    bool GetUseChannelMap() const { return mUseChannelMap; }  // false at first
    virtual bool IsChannelMapDefault(int inDirection) const;
    virtual bool SaveChannelMapSettings(vidavad::proplist::PropList&) const;
    /// False, and nothing changed, when the maps do not fit the buses.
    virtual bool LoadChannelMapSettings(const vidavad::proplist::PropList&, bool inNotify = true);

    virtual bool CanUseSideChaining() const { return false; }
    virtual zodedezezuriz::AudioBusDescription GetSideChainTargetBus() const;  // empty layout: none
    virtual void SetSideChainTargetBus(const zodedezezuriz::AudioBusDescription&);
    std::uint32_t GetSideChainTargetBusChannelCount() const;

    using Slot = boost::function<void()>;
    using Connection = boost::signals2::connection;
    Connection ConnectLatencyChanged(Slot inSlot) { return mLatencyChanged.connect(std::move(inSlot)); }
    Connection ConnectTargetFormatChanged(Slot inSlot) { return mTargetFormatChanged.connect(std::move(inSlot)); }
    Connection ConnectParameterPropertiesChanged(Slot inSlot) {
        return mParameterPropertiesChanged.connect(std::move(inSlot));
    }
    Connection ConnectAutomatedParameterChange(boost::function<void(int, float)> inSlot) {
        return mAutomatedParameterChange.connect(std::move(inSlot));
    }
    Connection ConnectEditingStateChange(boost::function<void(int, bool)> inSlot) {  // -1: all parameters
        return mEditingStateChange.connect(std::move(inSlot));
    }
    Connection ConnectChannelMapChanged(Slot inSlot) { return mChannelMapChanged.connect(std::move(inSlot)); }
    /// What the effect gave was no sound, and was replaced by silence. Main thread, once a run.
    Connection ConnectOutputSilenced(Slot inSlot) { return mOutputSilenced.connect(std::move(inSlot)); }
    void SendOutputSilenced() { mOutputSilenced(); }  // by whoever runs it

protected:
    float GetSampleRate() const { return mSampleRate; }
    const zodedezezuriz::AudioChannelLayout& GetChannelMapTargetChannelLayout() const { return mTargetLayout; }
    std::int64_t GetCurrentOffset() const { return mCurrentOffset; }
    double GetSelectionLeft() const { return mSelectionLeft; }
    bool IsOffline() const { return mRenderingContext == 0; }
    bool IsPreviewing() const { return mPreviewMode; }
    /// Render side: the caller's channel that a channel of the main buses uses, -1 for none.
    int GetMappedChannel(Direction inDirection, std::uint32_t inBusChannel) const;
    /// Render side: how many channels the caller has while channel maps are used.
    std::uint32_t GetMappedChannelCount() const { return mTargetChannels; }

    /// For an effect that changes nothing: so many channels go on as they are, and those behind them are silent.
    static void PassOn(std::uint32_t inChannelCount, const float* const* inChannels, float* const* outChannels,
                       std::int32_t inCount, SilentChannels& ioSilent);

    // From any thread but the render side's, as all of these.
    void SendLatencyChanged() { mLatencyChanged(); }
    void SendParameterPropertiesChanged() { mParameterPropertiesChanged(); }
    void SendAutomatedParameterChange(int inIndex, float inValue) { mAutomatedParameterChange(inIndex, inValue); }
    void SendEditingStateChange(int inIndex, bool inEditing) { mEditingStateChange(inIndex, inEditing); }

private:
    zodedezezuriz::ChannelMap BuildDefaultChannelMap(int inDirection) const;
    void StoreChannelMap(const zodedezezuriz::ChannelMap&, int inDirection);
    void FitChannelMaps(const bool (&inFollowsDefault)[2]);
    bool FitsChannels(const std::vector<std::int64_t>& inEntries, int inDirection) const;

    BusList mBuses[2];  // by direction
    zodedezezuriz::AudioBusDescription mSideChainTargetBus;
    zodedezezuriz::ChannelMap mChannelMaps[2];
    zodedezezuriz::AudioChannelLayout mTargetLayout;
    /// The maps, for the render side.
    std::array<std::atomic<std::int32_t>, zodedezezuriz::kMostChannels> mMappedChannels[2];
    std::atomic<std::uint32_t> mTargetChannels{0};
    std::atomic<bool> mUseChannelMap{false};
    std::atomic<bool> mSuspended{true};
    std::atomic<bool> mPreviewMode{false};
    std::atomic<std::int32_t> mRenderingContext{0};
    std::atomic<std::int32_t> mBlockSize{2048};
    std::atomic<float> mSampleRate{44100.0f};
    std::atomic<std::int64_t> mCurrentOffset{0};
    std::atomic<double> mSelectionLeft{0.0};
    std::atomic<double> mCurrentDuration{0.0};
    std::pair<vidavad::UTF16String, bool> mPresetNameAndDirtyState;

    mutable std::recursive_mutex mRunLock;  // guards the next two; held while the last member suspends the effect
    const void* mRunningGraph = nullptr;
    int mRunMembers = 0;
    std::atomic<int> mWaiting{0};

    boost::signals2::signal<void()> mLatencyChanged;
    boost::signals2::signal<void()> mTargetFormatChanged;
    boost::signals2::signal<void()> mParameterPropertiesChanged;
    boost::signals2::signal<void(int, float)> mAutomatedParameterChange;
    boost::signals2::signal<void(int, bool)> mEditingStateChange;
    boost::signals2::signal<void()> mChannelMapChanged;
    boost::signals2::signal<void()> mOutputSilenced;
};

}  // namespace lumaudiofilterhost
