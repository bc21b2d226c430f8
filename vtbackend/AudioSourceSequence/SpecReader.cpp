#include "vtbackend/AudioSourceSequence/SpecReader.h"

#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/Spectral/BitMask.h"
#include "vtbackend/Spectral/SpecEdit.h"

#include <algorithm>
#include <utility>

namespace vtb {

SpecReader::SpecReader() : mEditor(new spectral::SpecEdit) {
    mEditor->SetLogMode(0);
    mEditor->SetLogScale(1);
}

SpecReader::~SpecReader() = default;

SpecReader::Settings SpecReader::GetSettings() const {
    const std::lock_guard lock(mSettingsLock);
    return mNextSettings;
}

void SpecReader::ChangeSettings(const std::function<void(Settings&)>& inChange) {
    const std::lock_guard lock(mSettingsLock);
    inChange(mNextSettings);
    mHasNewSettings = true;
}

void SpecReader::SetSampleRate(int inRate) {
    ChangeSettings([&](Settings& ioSettings) { ioSettings.sampleRate = inRate; });
}

void SpecReader::SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency) {
    ChangeSettings([&](Settings& ioSettings) {
        ioSettings.start = inStart;
        ioSettings.length = std::max<std::int64_t>(inLength, 0);
        ioSettings.lowFrequency = inLowFrequency;
        ioSettings.highFrequency = inHighFrequency;
    });
}

void SpecReader::SetBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask) {
    ChangeSettings([&](Settings& ioSettings) { ioSettings.mask = inMask; });
}

bool SpecReader::ClearRange() {
    std::int64_t length = 0;
    ChangeSettings([&](Settings& ioSettings) { std::swap(ioSettings.length, length); });
    return length != 0;
}

void SpecReader::TakeSettingsOf(const SpecReader& inOther) {
    const Settings settings = inOther.GetSettings();  // never both locks at once
    ChangeSettings([&](Settings& ioSettings) { ioSettings = settings; });
}

void SpecReader::TakeOverSettings() {
    {
        const std::lock_guard lock(mSettingsLock);
        if (!std::exchange(mHasNewSettings, false)) return;
        mSettings = mNextSettings;
    }
    mLastPosition = -1;
    if (mSettings.length == 0) return;
    mEditor->SetSampleRate(mSettings.sampleRate);
    mEditor->SetFreqRange(mSettings.lowFrequency, mSettings.highFrequency);
    mEditor->SetNumSamples(mSettings.length);
    mEditor->SetBitMask(mSettings.mask);
}

bool SpecReader::ReadAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected, float* outRest,
                               const boost::intrusive_ptr<AudioSourceChannel>& inChannel) {
    if (!inChannel || (!outSelected && !outRest) || inCount <= 0) return true;
    Target everything{outRest, outSelected};  // without a range
    if (!HasRange()) return ReadOutside(inStart, inCount, everything, *inChannel);

    const std::lock_guard lock(mLock);
    TakeOverSettings();
    if (mSettings.length == 0) return ReadOutside(inStart, inCount, everything, *inChannel);

    Target target{outSelected, outRest};
    const std::int64_t end = inStart + inCount;
    const std::int64_t rangeStart = std::clamp(mSettings.start, inStart, end);
    const std::int64_t rangeEnd = std::clamp(mSettings.start + mSettings.length, rangeStart, end);
    if (rangeStart > inStart) mLastPosition = -1;
    const bool isReadBefore = ReadOutside(inStart, rangeStart - inStart, target, *inChannel);
    const bool isRangeRead = ReadRange(rangeStart, rangeEnd - rangeStart, target, *inChannel);
    if (rangeEnd < end) mLastPosition = -1;
    const bool isReadBehind = ReadOutside(rangeEnd, end - rangeEnd, target, *inChannel);
    return isReadBefore && isRangeRead && isReadBehind;
}

bool SpecReader::ReadOutside(std::int64_t inStart, std::int64_t inCount, Target& ioTarget,
                             const AudioSourceChannel& inChannel) {
    if (inCount == 0) return true;
    if (ioTarget.selected) ioTarget.selected = std::fill_n(ioTarget.selected, inCount, 0.0f);
    if (!ioTarget.rest) return true;
    const bool isRead = inChannel.GetAudioData(inStart, inCount, ioTarget.rest, false);
    ioTarget.rest += inCount;
    return isRead;
}

bool SpecReader::ReadRange(std::int64_t inStart, std::int64_t inCount, Target& ioTarget,
                           const AudioSourceChannel& inChannel) {
    constexpr std::int64_t kLargestBlock = 65536;
    bool isRead = true;
    for (const std::int64_t end = inStart + inCount; inStart < end;) {
        const std::int64_t count = std::min(end - inStart, kLargestBlock);
        isRead = ReadBlock(inStart, static_cast<std::size_t>(count), ioTarget, inChannel) && isRead;
        inStart += count;
    }
    return isRead;
}

bool SpecReader::ReadBlock(std::int64_t inStart, std::size_t inCount, Target& ioTarget,
                           const AudioSourceChannel& inChannel) {
    const bool goesOn = !mMustRestart.exchange(false) && mLastPosition == inStart;
    const bool isPrimed = goesOn || Prime(inStart, inChannel);
    const std::size_t latency = mEditor->GetLatency();
    const auto count = static_cast<std::int64_t>(inCount);
    mInput.resize(latency + inCount);
    mEdited.resize(inCount);
    const bool isRead =
        inChannel.GetAudioData(inStart + mEditor->GetLatency(), count, mInput.data() + latency, false) && isPrimed;
    mEditor->Process(mInput.data() + latency, mEdited.data(), static_cast<std::int32_t>(inCount));

    float *edited = ioTarget.selected, *others = ioTarget.rest;
    if (inChannel.IsInverseFrequency()) std::swap(edited, others);
    if (edited) std::copy(mEdited.begin(), mEdited.end(), edited);
    if (others)
        std::transform(mEdited.begin(), mEdited.end(), mInput.begin(), others,
                       [](float inEdited, float inInput) { return inInput - inEdited; });
    if (ioTarget.selected) ioTarget.selected += count;
    if (ioTarget.rest) ioTarget.rest += count;

    mInput.erase(mInput.begin(), mInput.begin() + count);
    mLastPosition = inStart + count;
    return isRead;
}

/// Lets the editor begin so far before the position, but within the range, that it gives there what it would have given
/// in one read from the range's start.
bool SpecReader::Prime(std::int64_t inPosition, const AudioSourceChannel& inChannel) {
    const std::int64_t latency = mEditor->GetLatency(), preProcess = mEditor->GetPreProcess();
    const std::int64_t raster = mEditor->GetRaster();
    const std::int64_t start =
        mSettings.start + std::max<std::int64_t>(inPosition - latency - mSettings.start, 0) / raster * raster;
    const std::int64_t dropped = inPosition + latency - start;  // until the output has come to the position
    mInput.resize(static_cast<std::size_t>(preProcess + dropped));
    mEdited.resize(static_cast<std::size_t>(dropped));
    const bool isRead = inChannel.GetAudioData(start - preProcess, preProcess + dropped, mInput.data(), false);

    mEditor->Deinitialize();
    mEditor->Initialize(start - mSettings.start, start - mSettings.start);
    mEditor->PreProcess(mInput.data(), static_cast<std::int32_t>(preProcess));
    mEditor->Process(mInput.data() + preProcess, mEdited.data(), static_cast<std::int32_t>(dropped));
    mInput.erase(mInput.begin(), mInput.end() - latency);
    return isRead;
}

}  // namespace vtb
