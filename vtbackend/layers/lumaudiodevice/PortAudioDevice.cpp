#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/lumaudiodevice/InputBridge.h"
#include "vtbackend/layers/lumaudiodevice/RateConverter.h"
#include "vtbackend/layers/lumaudiodevice/RecentMedian.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <alsa/asoundlib.h>
#include <portaudio.h>

#include <chrono>
#include <cmath>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include <pthread.h>
#include <sched.h>

namespace lumaudiodevice {

namespace {

using SteadyClock = std::chrono::steady_clock;

// A device that has not run a single cycle by then will not do so.
constexpr std::chrono::seconds kLongestStart{1};
// Some sound servers take two seconds between the first cycles and the next.
constexpr std::chrono::seconds kLongestSilence{5};

/// The sound systems are looked into once, and left alone until somebody asks.
bool StartPortAudio() {
    static const PaError result = ::Pa_Initialize();
    return result == paNoError;
}

bool IsDevice(int inID) {
    return inID >= 0 && inID < ::Pa_GetDeviceCount();
}

bool IsAlsa(const PaDeviceInfo& inInfo) {
    const PaHostApiInfo* const system = ::Pa_GetHostApiInfo(inInfo.hostApi);
    return system && system->type == paALSA;
}

bool IsCard(const PaDeviceInfo& inInfo) {
    return std::string_view(inInfo.name).find("(hw:") != std::string_view::npos;
}

/// ALSA's bridges to sound servers, and its converter, behind which there may be one.
bool MayBeSoundServer(const PaDeviceInfo& inInfo) {
    snd_pcm_t* device = nullptr;
    if (IsCard(inInfo) || ::snd_pcm_open(&device, inInfo.name, SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK) < 0)
        return false;
    const snd_pcm_type_t type = ::snd_pcm_type(device);
    ::snd_pcm_close(device);
    return type == SND_PCM_TYPE_IOPLUG || type == SND_PCM_TYPE_PLUG;
}

/// Whether one stream lasts for both directions. That to a sound server ends after a few cycles, without an error, and
/// two cards have a clock each.
bool CanShareStream(int inInput, int inOutput) {
    const PaDeviceInfo &input = *::Pa_GetDeviceInfo(inInput), &output = *::Pa_GetDeviceInfo(inOutput);
    return !IsAlsa(input) || !IsAlsa(output) || (inInput == inOutput && !MayBeSoundServer(input));
}

/// For the calling thread. Most people's systems refuse it. PortAudio could ask for it too, but then doesn't start a
/// device whose thread has ended by then.
bool RunInRealtime() {
    const sched_param lowest{.sched_priority = ::sched_get_priority_min(SCHED_FIFO)};
    return ::pthread_setschedparam(::pthread_self(), SCHED_FIFO, &lowest) == 0;
}

bool MayHaveRealtimeThreads() {
    bool may = false;
    std::thread([&] { may = RunInRealtime(); }).join();
    return may;
}

AudioChannelLayout MakeLayout(int inChannels) {
    return zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(static_cast<std::uint64_t>(inChannels), 48000)
        .GetChannelLayout();
}

struct Side {
    int id = paNoDevice, channels = 0;

    Side(int inWanted, int inDefault, int PaDeviceInfo::*inChannels, int inWantedChannels) {
        id = inWanted == HardwareDeviceOptions::kDefault ? inDefault : inWanted;
        if (!IsDevice(id)) id = paNoDevice;
        if (id != paNoDevice) channels = ::Pa_GetDeviceInfo(id)->*inChannels;
        // Sound servers, and ALSA's converters before them, take any number.
        constexpr int kAnyNumber = 32;
        if (inWantedChannels > 0)
            channels = std::min(channels, inWantedChannels);
        else if (channels >= kAnyNumber && !IsCard(*::Pa_GetDeviceInfo(id)))
            channels = 2;
    }
    bool IsUsed() const { return channels > 0; }
};

/// A device of the machine, or one to record with and another to play with.
///
///     recording thread ── bridge ──► playing thread: the cycles
///
/// Often both threads are one, of one stream. It neither waits for the cycle lock nor is kept waiting: a cycle that
/// finds it taken is silent, and what came in meanwhile is recorded with the next one.
class PortAudioDevice : public CycleDevice {
public:
    PortAudioDevice(const Side& inInput, const Side& inOutput, float inSampleRate, std::uint32_t inCycleLength);
    ~PortAudioDevice() override { Close(); }

    bool Open();
    bool Start();  ///< once it is the device in use
    void Close() override;
    bool IsAtWork() const override;
    void SetRenderSampleRate(float inRate) override;
    std::int64_t GetInputLatency() const override { return ToRenderRate(mInputLatency) + mConversionLatency; }
    std::int64_t GetOutputLatency() const override { return ToRenderRate(mOutputLatency); }
    std::int64_t GetCycleLatency() const override { return 0; }  // the sound system counts it with the others
    bool IsLatencyMeasured() const override;

private:
    struct Block {
        void SetSize(std::uint32_t inChannels);

        std::vector<std::vector<float>> samples;
        std::vector<float*> channels;
    };

    PaStreamParameters GetParameters(const Side& inSide, double PaDeviceInfo::*inLatency) const;
    bool OpenStream(PaStream*& outStream, const PaStreamParameters* inInput, const PaStreamParameters* inOutput,
                    PaStreamCallback* inCallback);
    static int OnInput(const void* inInput, void*, unsigned long inSamples, const PaStreamCallbackTimeInfo* inTimes,
                       PaStreamCallbackFlags, void* inDevice);
    static int OnCycle(const void* inInput, void* outOutput, unsigned long inSamples,
                       const PaStreamCallbackTimeInfo* inTimes, PaStreamCallbackFlags, void* inDevice);
    static void OnEnd(void* inDevice);
    void Watch();
    SteadyClock::duration GetSinceLastCycle() const;
    void MeasureLatency(const PaStreamCallbackTimeInfo& inTimes, std::int64_t inCycle);
    std::int64_t ToRenderRate(std::int64_t inSamples) const;
    void RunCycles(float* const* outOutput, std::uint32_t inSamples);
    void RunMissedCycles();  // with the cycle lock
    void RunNextCycle(float* const* outOutput, std::uint32_t inSamples);
    void RunConvertedCycles(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput,
                            const CycleFunction& inFunction);

    const Side mInput, mOutput;
    const std::uint32_t mCycleLength;
    // The control thread's. The second one is null where one does for both directions.
    PaStream *mStream = nullptr, *mInputStream = nullptr;
    std::thread mWatch;
    vidavad::threads::Gate mHasEnded{false};
    std::atomic<bool> mIsOpen{false}, mHasBegun{false};
    bool mIsLost = false;  ///< it is being told, and would be so of one that was opened again. The control thread's
    std::atomic<SteadyClock::rep> mLastCycle{0};
    SteadyClock::time_point mStart;
    std::atomic<std::int64_t> mInputLatency{0}, mOutputLatency{0};  // in the device's samples
    RecentMedian mInputStarts;                                      // each time that it is told, the recording thread's
    std::atomic<PaTime> mInputStart{0.0};                           // when the bridge's first sample was heard
    std::atomic<bool> mIsMeasured{false};                           // a cycle has known both
    bool mIsOutputMeasured = false;

    // The cycles'
    std::unique_ptr<InputBridge> mBridge;
    std::atomic<std::uint32_t> mMissed{0};  // samples of cycles that have found the lock taken, whose input waits
    Block mTaken, mUnheard;
    std::vector<float*> mOutputCycle;  // pointers into the cycle that runs
    // Null while the engine renders at the device's rate
    std::unique_ptr<RateConverter> mFromDevice, mToDevice;
    float mRenderRate = 0.0f;
    std::int64_t mConversionLatency = 0;  // of both, in the engine's samples
    Block mInputBlock, mOutputBlock;
};

PortAudioDevice::PortAudioDevice(const Side& inInput, const Side& inOutput, float inSampleRate,
                                 std::uint32_t inCycleLength)
    : CycleDevice({.sampleRate = inSampleRate,
                   .inputLayout = MakeLayout(inInput.channels),
                   .outputLayout = MakeLayout(inOutput.channels),
                   .symmetrical = inInput.IsUsed() && inOutput.IsUsed()}),
      mInput(inInput),
      mOutput(inOutput),
      mCycleLength(inCycleLength),
      mOutputCycle(static_cast<std::size_t>(inOutput.channels)) {
    mTaken.SetSize(input->GetNumChannels());
    mUnheard.SetSize(output->GetNumChannels());
}

void PortAudioDevice::Block::SetSize(std::uint32_t inChannels) {
    samples.assign(inChannels, std::vector<float>(kLongestCycle));
    channels.clear();
    for (std::vector<float>& channel : samples) channels.push_back(channel.data());
}

// ---- Beginning and end

/// A short buffer needs a thread that runs in time.
PaStreamParameters PortAudioDevice::GetParameters(const Side& inSide, double PaDeviceInfo::*inLatency) const {
    constexpr PaTime kLatencyOfOthers = 0.035;
    PaStreamParameters result{};
    result.device = inSide.id;
    result.channelCount = inSide.channels;
    result.sampleFormat = paFloat32 | paNonInterleaved;
    if (!inSide.IsUsed()) return result;
    const PaDeviceInfo& info = *::Pa_GetDeviceInfo(inSide.id);
    result.suggestedLatency = info.*inLatency;
    const bool isInTime = !IsAlsa(info) || (IsCard(info) && MayHaveRealtimeThreads());
    if (mCycleLength == 0 && !isInTime) result.suggestedLatency = std::max(result.suggestedLatency, kLatencyOfOthers);
    return result;
}

bool PortAudioDevice::OpenStream(PaStream*& outStream, const PaStreamParameters* inInput,
                                 const PaStreamParameters* inOutput, PaStreamCallback* inCallback) {
    const PaError opened = ::Pa_OpenStream(&outStream, inInput, inOutput, static_cast<double>(GetSampleRate()),
                                           mCycleLength, paNoFlag, inCallback, this);
    if (opened != paNoError) {
        vidavad::debug::Trace(std::string("A sound device could not be opened: ") + ::Pa_GetErrorText(opened) + "\r\n");
        outStream = nullptr;
        return false;
    }
    ::Pa_SetStreamFinishedCallback(outStream, &OnEnd);
    return true;
}

bool PortAudioDevice::Open() {
    if (mIsLost) return false;
    const PaStreamParameters in = GetParameters(mInput, &PaDeviceInfo::defaultLowInputLatency);
    const PaStreamParameters out = GetParameters(mOutput, &PaDeviceInfo::defaultLowOutputLatency);
    const bool isOneStream = !mInput.IsUsed() || !mOutput.IsUsed() || CanShareStream(mInput.id, mOutput.id);
    if (!isOneStream && !OpenStream(mInputStream, &in, nullptr, &OnInput)) return false;
    if (!OpenStream(mStream, isOneStream && mInput.IsUsed() ? &in : nullptr, mOutput.IsUsed() ? &out : nullptr,
                    &OnCycle)) {
        Close();
        return false;
    }
    const auto toSamples = [this](PaTime inTime) { return inTime * static_cast<double>(GetSampleRate()); };
    const std::size_t reserve = isOneStream ? 0 : static_cast<std::size_t>(toSamples(in.suggestedLatency));
    auto bridge = std::make_unique<InputBridge>(input->GetNumChannels(), kLongestCycle, reserve);
    SwapBetweenCycles(mBridge, bridge);
    mMissed = 0;
    // until a cycle tells it
    mOutputLatency = static_cast<std::int64_t>(toSamples(::Pa_GetStreamInfo(mStream)->outputLatency));
    mIsOutputMeasured = mIsMeasured = false;
    mHasBegun = false;
    mInputStarts = {};
    mHasEnded.Close();
    return true;
}

bool PortAudioDevice::Start() {
    mStart = SteadyClock::now();
    mLastCycle = mStart.time_since_epoch().count();
    mIsOpen = true;  // before its first cycle, which may be its last one
    mWatch = std::thread([self = boost::intrusive_ptr(this)] { self->Watch(); });
    if ((mInputStream && ::Pa_StartStream(mInputStream) != paNoError) || ::Pa_StartStream(mStream) != paNoError) {
        Close();
        return false;
    }
    return true;
}

/// Whoever hears that a device is lost may choose another one there, so nobody waits for the thread that tells it.
void PortAudioDevice::Close() {
    const bool isTold = !mIsOpen.exchange(false);
    mHasEnded.Open();
    if (mWatch.joinable()) {
        mIsLost = isTold;
        isTold ? mWatch.detach() : mWatch.join();
    }
    for (PaStream** const stream : {&mStream, &mInputStream}) {
        if (!*stream) continue;
        ::Pa_AbortStream(*stream);  // returns when the last cycle has ended
        ::Pa_CloseStream(std::exchange(*stream, nullptr));
    }
}

/// Some devices stop without a word. It is told on this thread: that of the sound system could not close the device.
void PortAudioDevice::Watch() {
    constexpr std::int32_t kMilliseconds = 500;
    while (!mHasEnded.PassThrough(kMilliseconds) && GetSinceLastCycle() < kLongestSilence) {
    }
    if (!mIsOpen.exchange(false)) return;
    {
        const CyclePause pause;
        if (DeviceState::Get().GetCurrent() == this) RunMissedCycles();
    }
    DeviceState::Get().Lose(*this);
}

/// Also called within Close.
void PortAudioDevice::OnEnd(void* inDevice) {
    static_cast<PortAudioDevice*>(inDevice)->mHasEnded.Open();
}

SteadyClock::duration PortAudioDevice::GetSinceLastCycle() const {
    return SteadyClock::now().time_since_epoch() - SteadyClock::duration(mLastCycle.load());
}

/// One that was unplugged has no cycles any more, whatever the sound system says.
bool PortAudioDevice::IsAtWork() const {
    constexpr std::chrono::milliseconds kLongestPause{200};
    return mIsOpen && mHasBegun && GetSinceLastCycle() < kLongestPause;
}

// ---- Latency

/// What the sound system promises at the opening counts whole buffers, and not only what waits in them. Both sides
/// change within a cycle, but not the way there and back: so the output's part stays as it was in the first one.
void PortAudioDevice::MeasureLatency(const PaStreamCallbackTimeInfo& inTimes, std::int64_t inCycle) {
    constexpr PaTime kLongest = 5.0;  // what is longer is no time at all
    const auto toSamples = [this](PaTime inSeconds) {
        return std::llround(inSeconds * static_cast<double>(GetSampleRate()));
    };
    const PaTime output = inTimes.outputBufferDacTime - inTimes.currentTime;
    const bool hasOutput = mOutput.IsUsed() && inTimes.outputBufferDacTime > 0.0 && output >= 0.0 && output < kLongest;
    if (hasOutput && !std::exchange(mIsOutputMeasured, true)) mOutputLatency = toSamples(output);
    if (!mInput.IsUsed()) return;
    const PaTime heard = hasOutput ? inTimes.outputBufferDacTime : inTimes.currentTime;
    const PaTime way = heard - inTimes.inputBufferAdcTime;
    const bool hasInput = inTimes.inputBufferAdcTime > 0.0 && way > 0.0 && way < kLongest;
    mInputLatency =
        hasInput ? std::max<std::int64_t>(toSamples(way) - (hasOutput ? mOutputLatency.load() : 0), 0) : inCycle;
}

bool PortAudioDevice::IsLatencyMeasured() const {
    return mIsMeasured || SteadyClock::now() - mStart > kLongestStart;
}

std::int64_t PortAudioDevice::ToRenderRate(std::int64_t inSamples) const {
    const double ratio = mToDevice ? static_cast<double>(mRenderRate) / static_cast<double>(GetSampleRate()) : 1.0;
    return std::llround(static_cast<double>(inSamples) * ratio);
}

// ---- The sound system's threads

/// Only for a stream of its own, which nobody hears: it can wait until there is room.
int PortAudioDevice::OnInput(const void* inInput, void*, unsigned long inSamples,
                             const PaStreamCallbackTimeInfo* inTimes, PaStreamCallbackFlags, void* inDevice) {
    auto& device = *static_cast<PortAudioDevice*>(inDevice);
    InputBridge& bridge = *device.mBridge;
    if (bridge.GetPut() == 0) RunInRealtime();
    const PaTime before = static_cast<double>(bridge.GetPut()) / static_cast<double>(device.GetSampleRate());
    if (inTimes) device.mInputStart = device.mInputStarts.Add(inTimes->inputBufferAdcTime - before);
    for (std::size_t done = 0; device.mIsOpen;) {
        done += bridge.Put(static_cast<const float* const*>(inInput), done, inSamples - done);
        if (done == inSamples) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return paContinue;
}

int PortAudioDevice::OnCycle(const void* inInput, void* outOutput, unsigned long inSamples,
                             const PaStreamCallbackTimeInfo* inTimes, PaStreamCallbackFlags, void* inDevice) {
    auto& device = *static_cast<PortAudioDevice*>(inDevice);
    InputBridge& bridge = *device.mBridge;
    PaStreamCallbackTimeInfo times = inTimes ? *inTimes : PaStreamCallbackTimeInfo{};
    const std::uint64_t taken = bridge.GetTaken();
    if (device.mInputStream)  // missed cycles take theirs first
        times.inputBufferAdcTime = device.mInputStart + static_cast<double>(taken + device.mMissed) /
                                                            static_cast<double>(device.GetSampleRate());
    else
        bridge.Put(static_cast<const float* const*>(inInput), 0, inSamples);
    if (inTimes) device.MeasureLatency(times, static_cast<std::int64_t>(inSamples));
    device.mLastCycle = SteadyClock::now().time_since_epoch().count();
    if (!device.mHasBegun.exchange(true)) RunInRealtime();
    const bool isMeasured = !device.mInputStream || taken > 0;
    if (isMeasured) device.mIsMeasured = true;
    device.RunCycles(static_cast<float* const*>(outOutput), static_cast<std::uint32_t>(inSamples));
    return paContinue;
}

void PortAudioDevice::RunCycles(float* const* outOutput, std::uint32_t inSamples) {
    DeviceState& state = DeviceState::Get();
    const std::unique_lock lock(state.cycleLock, std::try_to_lock);
    if (!lock || state.GetCurrent() != this) {
        for (std::uint32_t c = 0; c < output->GetNumChannels(); ++c) vectors::Zero(inSamples, outOutput[c]);
        if (mInput.IsUsed() && mMissed + inSamples < InputBridge::kMostWaiting) mMissed += inSamples;
        return;
    }
    RunMissedCycles();
    for (std::uint32_t done = 0; done < inSamples;) {
        const std::uint32_t count = std::min(inSamples - done, kLongestCycle);
        for (std::uint32_t c = 0; c < output->GetNumChannels(); ++c) mOutputCycle[c] = outOutput[c] + done;
        RunNextCycle(mOutputCycle.data(), count);
        done += count;
    }
}

/// The clock goes on by them, too: what comes in next was not played to what would have been heard then.
void PortAudioDevice::RunMissedCycles() {
    DeviceState::Get().isCycleUnheard = true;
    while (const std::uint32_t count = std::min(mMissed.load(), kLongestCycle)) {
        RunNextCycle(mUnheard.channels.data(), count);
        mMissed -= count;
    }
    DeviceState::Get().isCycleUnheard = false;
}

void PortAudioDevice::RunNextCycle(float* const* outOutput, std::uint32_t inSamples) {
    const CycleFunction& function = DeviceState::Get().cycleFunction;
    mBridge->Take(mTaken.channels.data(), inSamples);
    if (mToDevice)
        RunConvertedCycles(inSamples, mTaken.channels.data(), outOutput, function);
    else
        RunCycle(inSamples, mTaken.channels.data(), outOutput, function);
}

// ---- Another rate than the device's

void PortAudioDevice::SetRenderSampleRate(float inRate) {
    if (inRate == mRenderRate) return;
    mRenderRate = inRate;
    mFromDevice.reset();
    mToDevice.reset();
    mConversionLatency = 0;
    if (inRate == GetSampleRate() || inRate <= 0.0f) return;
    mInputBlock.SetSize(input->GetNumChannels());
    mOutputBlock.SetSize(output->GetNumChannels());
    mFromDevice = std::make_unique<RateConverter>(input->GetNumChannels(), GetSampleRate(), inRate, kLongestCycle);
    mToDevice = std::make_unique<RateConverter>(output->GetNumChannels(), inRate, GetSampleRate(), kLongestCycle);
    if (!mInput.IsUsed() || !mOutput.IsUsed()) return;
    // The engine runs ahead of the device by what one converter looks ahead, and the device's input lags behind by what
    // the other does. So much silence comes first, and from then on the input always suffices.
    constexpr std::int64_t kRoundings = 4;
    mConversionLatency = static_cast<std::int64_t>(mToDevice->GetLookAhead()) +
                         ToRenderRate(static_cast<std::int64_t>(mFromDevice->GetLookAhead())) + kRoundings;
    mFromDevice->PutSilence(static_cast<std::size_t>(mConversionLatency));
}

/// Runs cycles at the engine's rate until there is enough for one at the device's.
void PortAudioDevice::RunConvertedCycles(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput,
                                         const CycleFunction& inFunction) {
    mFromDevice->Put(inInput, inSamples);
    if (!mOutput.IsUsed()) {
        while (const auto count =
                   static_cast<std::uint32_t>(std::min<std::size_t>(mFromDevice->GetAvailable(), kLongestCycle))) {
            mFromDevice->Take(mInputBlock.channels.data(), count);
            RunCycle(count, mInputBlock.channels.data(), mOutputBlock.channels.data(), inFunction);
        }
        return;
    }
    while (mToDevice->GetAvailable() < inSamples) {
        const double missing = static_cast<double>(inSamples - mToDevice->GetAvailable());
        const double needed =
            std::ceil(missing * static_cast<double>(mRenderRate) / static_cast<double>(GetSampleRate()));
        const std::uint32_t count = std::min(static_cast<std::uint32_t>(needed), kLongestCycle);
        mFromDevice->Take(mInputBlock.channels.data(), count);
        RunCycle(count, mInputBlock.channels.data(), mOutputBlock.channels.data(), inFunction);
        mToDevice->Put(mOutputBlock.channels.data(), count);
    }
    mToDevice->Take(outOutput, inSamples);
}

}  // namespace

std::vector<HardwareDeviceInfo> GetHardwareDevices() {
    std::vector<HardwareDeviceInfo> devices;
    if (!StartPortAudio()) return devices;
    for (int id = 0; id < ::Pa_GetDeviceCount(); ++id) {
        const PaDeviceInfo& info = *::Pa_GetDeviceInfo(id);
        const PaHostApiInfo* const system = ::Pa_GetHostApiInfo(info.hostApi);
        devices.push_back({id, info.name, system ? system->name : "", info.maxInputChannels, info.maxOutputChannels,
                           static_cast<float>(info.defaultSampleRate)});
    }
    return devices;
}

bool UseHardwareDevice(const HardwareDeviceOptions& inOptions) {
    if (!StartPortAudio()) return false;
    const auto deviceClass = GetDeviceClass(kHardwareDeviceClass);
    const bool startsInput = !deviceClass || deviceClass->GetStartInputOnDeviceCreation();
    const bool hasInput = startsInput || inOptions.input != HardwareDeviceOptions::kDefault;
    const Side input(hasInput ? inOptions.input : HardwareDeviceOptions::kNone, ::Pa_GetDefaultInputDevice(),
                     &PaDeviceInfo::maxInputChannels, inOptions.inputChannels);
    const Side output(inOptions.output, ::Pa_GetDefaultOutputDevice(), &PaDeviceInfo::maxOutputChannels,
                      inOptions.outputChannels);
    if (!input.IsUsed() && !output.IsUsed()) return false;
    const int leading = output.IsUsed() ? output.id : input.id;
    const float rate = inOptions.sampleRate > 0.0f ? inOptions.sampleRate
                                                   : static_cast<float>(::Pa_GetDeviceInfo(leading)->defaultSampleRate);
    if (!GetCurrentDevice()) UseNoDevice();  // closes one that was lost: it may be back
    const boost::intrusive_ptr<PortAudioDevice> device(new PortAudioDevice(input, output, rate, inOptions.cycleLength));
    if (!device->Open()) {
        // The same hardware may be in use by the old one, which gets it back when that was not the reason.
        const auto old = boost::dynamic_pointer_cast<PortAudioDevice>(DeviceState::Get().GetCurrent());
        if (!old) return false;
        old->Close();
        if (!device->Open()) {
            if (!old->Open() || !old->Start()) DeviceState::Get().Lose(*old);
            return false;
        }
    }
    DeviceState::Get().Use(device);
    if (device->Start()) return true;
    UseNoDevice();
    return false;
}

}  // namespace lumaudiodevice
