#include "vtbackend/layers/lumaudiodevice/CycleDevice.h"
#include "vtbackend/layers/lumaudiodevice/RateConverter.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <portaudio.h>

#include <chrono>
#include <cmath>
#include <memory>
#include <string>
#include <utility>

namespace lumaudiodevice {

namespace {

using SteadyClock = std::chrono::steady_clock;

// A device that has not run a single cycle by then will not do so.
constexpr std::chrono::seconds kLongestStart{1};

/// The sound systems are looked into once, and left alone until somebody asks.
bool StartPortAudio() {
    static const PaError result = ::Pa_Initialize();
    return result == paNoError;
}

bool IsDevice(int inID) {
    return inID >= 0 && inID < ::Pa_GetDeviceCount();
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
        // That many are offered by sound servers, which take any number, and by large cards.
        constexpr int kAnyNumber = 32;
        if (inWantedChannels > 0)
            channels = std::min(channels, inWantedChannels);
        else if (channels >= kAnyNumber)
            channels = 2;
    }
    bool IsUsed() const { return channels > 0; }
};

/// A device of the machine. Its cycles run on a thread of the sound system, which neither waits for the cycle lock nor
/// is kept waiting: a cycle that finds it taken is silent.
class PortAudioDevice : public CycleDevice {
public:
    PortAudioDevice(const Side& inInput, const Side& inOutput, float inSampleRate, std::uint32_t inCycleLength)
        : CycleDevice({.sampleRate = inSampleRate,
                       .inputLayout = MakeLayout(inInput.channels),
                       .outputLayout = MakeLayout(inOutput.channels),
                       .symmetrical = inInput.IsUsed() && inOutput.IsUsed()}),
          mInput(inInput),
          mOutput(inOutput),
          mCycleLength(inCycleLength),
          mSilence(kLongestCycle),
          mInputCycle(static_cast<std::size_t>(inInput.channels)),
          mOutputCycle(static_cast<std::size_t>(inOutput.channels)) {}
    ~PortAudioDevice() override { Close(); }

    bool Open();
    bool Start();  ///< once it is the device in use
    void Close() override;
    bool IsAtWork() const override;
    void SetRenderSampleRate(float inRate) override;
    std::int64_t GetInputLatency() const override { return ToRenderRate(mInputLatency) + mConversionLatency; }
    std::int64_t GetOutputLatency() const override { return ToRenderRate(mOutputLatency); }
    std::int64_t GetCycleLatency() const override { return 0; }  // the sound system counts it with the others

private:
    using Block = std::vector<std::vector<float>>;

    static int OnCycle(const void* inInput, void* outOutput, unsigned long inSamples,
                       const PaStreamCallbackTimeInfo* inTimes, PaStreamCallbackFlags, void* inDevice);
    void MeasureLatency(const PaStreamCallbackTimeInfo& inTimes, std::int64_t inCycle);
    std::int64_t ToRenderRate(std::int64_t inSamples) const;
    static void OnEnd(void* inDevice);
    void RunCycles(const float* const* inInput, float* const* outOutput, std::uint32_t inSamples);
    void RunConvertedCycles(std::uint32_t inSamples, const float* const* inInput, float* const* outOutput,
                            const CycleFunction& inFunction);
    static std::vector<float*> GetPointers(Block& ioBlock);

    const Side mInput, mOutput;
    const std::uint32_t mCycleLength;
    PaStream* mStream = nullptr;  // the control thread's
    std::atomic<bool> mIsOpen{false};
    std::atomic<SteadyClock::rep> mLastCycle{0};
    vidavad::threads::Gate mHasRun{false};
    std::atomic<std::int64_t> mInputLatency{0}, mOutputLatency{0};  // in the device's samples
    bool mIsOutputMeasured = false;

    const std::vector<float> mSilence;
    std::vector<const float*> mInputCycle;  // pointers into the cycle that runs
    std::vector<float*> mOutputCycle;
    // Null while the engine renders at the device's rate
    std::unique_ptr<RateConverter> mFromDevice, mToDevice;
    float mRenderRate = 0.0f;
    std::int64_t mConversionLatency = 0;  // of both, in the engine's samples
    Block mInputBlock, mOutputBlock;
    std::vector<float*> mInputPointers, mOutputPointers;
};

bool PortAudioDevice::Open() {
    const auto parameters = [](const Side& inSide, double PaDeviceInfo::*inLatency) {
        PaStreamParameters result{};
        result.device = inSide.id;
        result.channelCount = inSide.channels;
        result.sampleFormat = paFloat32 | paNonInterleaved;
        if (inSide.IsUsed()) result.suggestedLatency = ::Pa_GetDeviceInfo(inSide.id)->*inLatency;
        return result;
    };
    const PaStreamParameters in = parameters(mInput, &PaDeviceInfo::defaultLowInputLatency);
    const PaStreamParameters out = parameters(mOutput, &PaDeviceInfo::defaultLowOutputLatency);
    const PaError opened =
        ::Pa_OpenStream(&mStream, mInput.IsUsed() ? &in : nullptr, mOutput.IsUsed() ? &out : nullptr,
                        static_cast<double>(GetSampleRate()), mCycleLength, paNoFlag, &OnCycle, this);
    if (opened != paNoError) {
        vidavad::debug::Trace(std::string("A sound device could not be opened: ") + ::Pa_GetErrorText(opened) + "\r\n");
        mStream = nullptr;
        return false;
    }
    ::Pa_SetStreamFinishedCallback(mStream, &OnEnd);
    const double output = ::Pa_GetStreamInfo(mStream)->outputLatency;  // until a cycle tells it
    mOutputLatency = static_cast<std::int64_t>(output * static_cast<double>(GetSampleRate()));
    mIsOutputMeasured = false;
    mLastCycle = 0;
    mHasRun.Close();
    return true;
}

bool PortAudioDevice::Start() {
    mIsOpen = true;  // before its first cycle, which may be its last one
    if (::Pa_StartStream(mStream) != paNoError) {
        Close();
        return false;
    }
    // Whoever records next asks for the latency.
    mHasRun.PassThrough(static_cast<std::int32_t>(std::chrono::milliseconds(kLongestStart).count()));
    return true;
}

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

std::int64_t PortAudioDevice::ToRenderRate(std::int64_t inSamples) const {
    const double ratio = mToDevice ? static_cast<double>(mRenderRate) / static_cast<double>(GetSampleRate()) : 1.0;
    return std::llround(static_cast<double>(inSamples) * ratio);
}

void PortAudioDevice::Close() {
    mIsOpen = false;
    if (PaStream* const stream = std::exchange(mStream, nullptr)) {
        ::Pa_AbortStream(stream);  // returns when the last cycle has ended
        ::Pa_CloseStream(stream);
    }
}

/// One that was unplugged has no cycles any more, whatever the sound system says.
bool PortAudioDevice::IsAtWork() const {
    constexpr std::chrono::milliseconds kLongestPause{200};
    const SteadyClock::duration sinceStart = SteadyClock::now().time_since_epoch();
    return mIsOpen && sinceStart - SteadyClock::duration(mLastCycle.load()) < kLongestPause;
}

int PortAudioDevice::OnCycle(const void* inInput, void* outOutput, unsigned long inSamples,
                             const PaStreamCallbackTimeInfo* inTimes, PaStreamCallbackFlags, void* inDevice) {
    auto& device = *static_cast<PortAudioDevice*>(inDevice);
    if (inTimes) device.MeasureLatency(*inTimes, static_cast<std::int64_t>(inSamples));
    if (device.mLastCycle.exchange(SteadyClock::now().time_since_epoch().count()) == 0) device.mHasRun.Open();
    device.RunCycles(static_cast<const float* const*>(inInput), static_cast<float* const*>(outOutput),
                     static_cast<std::uint32_t>(inSamples));
    return paContinue;
}

/// Also called within Close, which is no loss.
void PortAudioDevice::OnEnd(void* inDevice) {
    auto& device = *static_cast<PortAudioDevice*>(inDevice);
    if (device.mIsOpen.exchange(false)) DeviceState::Get().Lose(device);
}

void PortAudioDevice::RunCycles(const float* const* inInput, float* const* outOutput, std::uint32_t inSamples) {
    DeviceState& state = DeviceState::Get();
    const std::unique_lock lock(state.cycleLock, std::try_to_lock);
    std::vector<const float*>& in = mInputCycle;
    std::vector<float*>& out = mOutputCycle;
    for (std::uint32_t done = 0; done < inSamples;) {
        const std::uint32_t count = std::min(inSamples - done, kLongestCycle);
        for (std::uint32_t c = 0; c < input->GetNumChannels(); ++c)
            in[c] = inInput ? inInput[c] + done : mSilence.data();
        for (std::uint32_t c = 0; c < output->GetNumChannels(); ++c) out[c] = outOutput[c] + done;
        if (!lock || state.current != this)
            for (std::uint32_t c = 0; c < output->GetNumChannels(); ++c) vectors::Zero(count, out[c]);
        else if (mToDevice)
            RunConvertedCycles(count, in.data(), out.data(), state.cycleFunction);
        else
            RunCycle(count, in.data(), out.data(), state.cycleFunction);
        done += count;
    }
}

// ---- Another rate than the device's

std::vector<float*> PortAudioDevice::GetPointers(Block& ioBlock) {
    std::vector<float*> pointers;
    for (std::vector<float>& channel : ioBlock) pointers.push_back(channel.data());
    return pointers;
}

void PortAudioDevice::SetRenderSampleRate(float inRate) {
    if (inRate == mRenderRate) return;
    mRenderRate = inRate;
    mFromDevice.reset();
    mToDevice.reset();
    mConversionLatency = 0;
    if (inRate == GetSampleRate() || inRate <= 0.0f) return;
    mInputBlock.assign(input->GetNumChannels(), std::vector<float>(kLongestCycle));
    mOutputBlock.assign(output->GetNumChannels(), std::vector<float>(kLongestCycle));
    mInputPointers = GetPointers(mInputBlock);
    mOutputPointers = GetPointers(mOutputBlock);
    mFromDevice = std::make_unique<RateConverter>(mInputBlock.size(), GetSampleRate(), inRate, kLongestCycle);
    mToDevice = std::make_unique<RateConverter>(mOutputBlock.size(), inRate, GetSampleRate(), kLongestCycle);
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
        const auto count =
            static_cast<std::uint32_t>(std::min<std::size_t>(mFromDevice->GetAvailable(), kLongestCycle));
        mFromDevice->Take(mInputPointers.data(), count);
        RunCycle(count, mInputPointers.data(), mOutputPointers.data(), inFunction);
        return;
    }
    while (mToDevice->GetAvailable() < inSamples) {
        const double missing = static_cast<double>(inSamples - mToDevice->GetAvailable());
        const double needed =
            std::ceil(missing * static_cast<double>(mRenderRate) / static_cast<double>(GetSampleRate()));
        const std::uint32_t count = std::min(static_cast<std::uint32_t>(needed), kLongestCycle);
        mFromDevice->Take(mInputPointers.data(), count);
        RunCycle(count, mInputPointers.data(), mOutputPointers.data(), inFunction);
        mToDevice->Put(mOutputPointers.data(), count);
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
        const auto old = dynamic_cast<PortAudioDevice*>(DeviceState::Get().current.load());
        if (!old) return false;
        old->Close();
        if (!device->Open()) {
            if (old->Open()) old->Start();
            return false;
        }
    }
    DeviceState::Get().Use(device);
    if (device->Start()) return true;
    UseNoDevice();
    return false;
}

}  // namespace lumaudiodevice
