/// An effect as its host sees it, with its parameters, presets, buses and channel maps.
#pragma once

#include "vidavad/PropList.h"
#include "vidavad/RefCounting.h"
#include "vidavad/Types.h"
#include "zodedezezuriz/Audio.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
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

class AudioFilter : public vidavad::utility::RefCountedObject {
public:
    using BusList = std::vector<zodedezezuriz::AudioBusDescription>;
    using LayoutList = std::vector<zodedezezuriz::AudioChannelLayout>;  // one layout per bus
    enum Direction { kInput = 0, kOutput = 1 };

    static boost::intrusive_ptr<AudioFilter> Clone(const boost::intrusive_ptr<AudioFilter>&);  // null when it cannot
    virtual vidavad::UTF16String GetID() const = 0;
    virtual vidavad::UTF16String GetDisplayName() const = 0;
    virtual bool IsProxy() const;                        // false
    virtual void SetAudioFilterHost(IAudioFilterHost*);  // not owned

    virtual void SetSampleRate(float);
    virtual void SetBlockSize(std::int32_t);
    std::int32_t GetBlockSize() const;
    virtual std::uint32_t GetMaxProcessingBlockSize() const;
    virtual void SetCurrentOffset(std::int64_t);
    virtual void SetSelectionLeft(double);
    virtual void SetCurrentDuration(double);
    virtual double GetCurrentDuration() const;    // frames
    virtual double GetProcessedDuration() const;  // generator: frames; else a factor, 1.0
    virtual bool IsGenerator() const;
    virtual void SetPreviewMode(bool);
    virtual void SetRenderingContext(std::int32_t);  // 0 offline, 1 playback
    virtual void Suspend();
    virtual void Resume();
    bool IsSuspended() const;                      // true at first
    virtual std::int64_t GetInitialDelay() const;  // samples
    virtual void ProcessWithMapping(float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                                    std::uint64_t& ioSilent) = 0;

    virtual std::uint32_t GetParameterCount() const;
    virtual float GetParameter(std::uint32_t) const;  // normalised 0..1
    virtual void SetParameter(std::uint32_t, float);
    virtual boost::intrusive_ptr<AudioFilterParameterInfo> GetParameterInfo(std::uint32_t) const;  // null: none
    virtual vidavad::UTF16String GetParameterString(std::uint32_t) const;  // text of the current value
    virtual void SetParameterIsAutomated(std::uint32_t, bool);
    virtual void StartLoadingSettings();
    virtual void FinishLoadingSettings(bool);
    virtual void SaveSettings(PresetData&) const;
    virtual bool LoadSettings(const PresetData&);
    void SetPresetNameAndDirtyState(const std::pair<vidavad::UTF16String, bool>&);
    std::pair<vidavad::UTF16String, bool> GetPresetNameAndDirtyState() const;

    virtual bool RequestIOConfiguration(const LayoutList& inInputs, const LayoutList& inOutputs);
    virtual bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs);
    virtual void GetBusConfiguration(BusList& outInputs, BusList& outOutputs) const;
    virtual BusList GetInputBuses() const;
    std::uint32_t GetNumberOfInputChannels() const;  // main buses
    std::uint32_t GetNumberOfOutputChannels() const;

    static zodedezezuriz::ChannelMap BuildBestFitChannelMap(const BusList&, const zodedezezuriz::AudioChannelLayout&);
    void SetChannelMap(const zodedezezuriz::ChannelMap&, int inDirection);
    zodedezezuriz::ChannelMap GetChannelMap(int inDirection) const;
    void SetChannelMapTargetChannelLayout(const zodedezezuriz::AudioChannelLayout&);
    void SetUseChannelMap(bool);
    bool GetUseChannelMap() const;  // false at first
    bool IsChannelMapDefault(int inDirection) const;
    bool SaveChannelMapSettings(vidavad::proplist::PropList&) const;
    bool LoadChannelMapSettings(const vidavad::proplist::PropList&, bool inFlag = true);

    virtual bool CanUseSideChaining() const;
    virtual zodedezezuriz::AudioBusDescription GetSideChainTargetBus() const;  // empty layout: none
    virtual void SetSideChainTargetBus(const zodedezezuriz::AudioBusDescription&);
    std::uint32_t GetSideChainTargetBusChannelCount() const;

    boost::signals2::connection ConnectLatencyChanged(boost::function<void()>);
    boost::signals2::connection ConnectTargetFormatChanged(boost::function<void()>);
    boost::signals2::connection ConnectParameterPropertiesChanged(boost::function<void()>);
    boost::signals2::connection ConnectAutomatedParameterChange(boost::function<void(int, float)>);
    boost::signals2::connection ConnectEditingStateChange(boost::function<void(int, bool)>);  // -1: all parameters
    boost::signals2::connection ConnectChannelMapChanged(boost::function<void()>);
};

}  // namespace lumaudiofilterhost
