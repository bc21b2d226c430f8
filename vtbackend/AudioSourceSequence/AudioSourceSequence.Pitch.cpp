#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int64_t kReadBlock = 2048;
constexpr unsigned kSmallestFFTSize = 1024, kLargestFFTSize = 4096;
enum EngineParameter { kEngine_ReferenceChannel = 0, kEngine_FFTSize = 1 };

/// A buffer for each channel, one after the other.
class ChannelBuffers {
public:
    explicit ChannelBuffers(std::uint64_t inChannelCount) : mSamples(inChannelCount * kReadBlock) {
        for (std::uint64_t i = 0; i < inChannelCount; ++i) mPointers.push_back(&mSamples[i * kReadBlock]);
    }
    std::uint64_t GetCount() const { return mPointers.size(); }
    float* const* Get() const { return mPointers.data(); }

private:
    std::vector<float> mSamples;  // zeros, should the document get fewer channels meanwhile
    std::vector<float*> mPointers;
};

}  // namespace

void AudioSourceSequence::ScanPitchProfile(const Ptr& inDocument, unsigned inStopCount) {
    VIDAVAD_PROFILE_SCOPE("AudioSourceSequence::ScanPitchProfile");
    inDocument->ScanPitchProfileImpl(inStopCount);
}

void AudioSourceSequence::ScanPitchProfileImpl(unsigned inStopCount) {
    /// Whoever waits for the end of the scan must hear of it however it ends.
    struct End {
        AudioSourceSequence& document;
        ~End() {
            document.mScanningPitch = false;
            document.mPitchProgress.Finish();
            document.PostNotice(NotifyPitchProfileScanFinished);
            document.mPitchProfileScanFinishedToQueue(&document);
        }
    };
    mScanningPitch = true;
    const End end{*this};
    PostNotice(NotifyPitchProfileScanStarted);
    mPitchProgress.Begin();
    ReadPitchProfile(inStopCount);
}

/// After an edit or a new setting; a scan that runs ends without one too.
void AudioSourceSequence::ForgetPitchProfile() {
    const std::lock_guard lock(mPitchMutex);
    StopScanPitchProfile();
    mPitchProfile.clear();
}

/// A scan that is stopped leaves no profile. One that can't read the audio ends there, and the profile has no pitch
/// from there on: whoever shows it would ask for a missing one again and again.
void AudioSourceSequence::ReadPitchProfile(unsigned inStopCount) {
    ChannelBuffers buffers(GetChannelCount());
    const std::int64_t duration = mDuration;
    dsp::PitchCorrectDSP engine;
    engine.SetChannels(static_cast<int>(buffers.GetCount()));
    engine.SetSampleRate(mSampleRate);
    engine.SetDuration(duration);
    {
        const std::lock_guard lock(mPitchMutex);
        mPitchProfile.clear();
        engine.SetParameter(kEngine_FFTSize, static_cast<float>(mPitchFFTSize));
        engine.SetParameter(kEngine_ReferenceChannel, static_cast<float>(mPitchReferenceChannel));
    }
    engine.Resume();
    engine.Initialize(true, false);
    const unsigned blockSize = engine.GetBlockSize();
    if (blockSize == 0) return;

    const auto isStopped = [&] {
        return mPitchScanStops != inStopCount || pitch::PitchThreadQueue::IsCancelled(*this);
    };
    const std::int64_t blocks = (duration + blockSize - 1) / blockSize;
    bool isRead = true;
    for (std::int64_t position = 0, left = blocks * blockSize; left > 0 && isRead && !isStopped();) {
        const std::int64_t count = std::min(left, kReadBlock);
        isRead = GetAudioData(position, count, buffers.GetCount(), buffers.Get(), false);
        engine.ProcessProfile(buffers.Get(), static_cast<int>(count), false);
        position += count;
        left -= count;
        mPitchProgress.Set(position, duration);
    }
    engine.ProcessFinished();
    if (const std::lock_guard lock(mPitchMutex); !isStopped()) {
        mPitchBlockSize = blockSize;
        engine.GetPitchProfile(mPitchProfile);
        mPitchProfile.resize(static_cast<std::size_t>(blocks));
    }
    engine.Suspend();
}

void AudioSourceSequence::GetPitchProfile(KeyframeSet& outKeyframes, bool inScanIfMissing) {
    std::vector<float> profile;
    unsigned blockSize = 0;
    {
        const std::lock_guard lock(mPitchMutex);  // edits wait for it
        if (mScanningPitch) return;
        profile = mPitchProfile;
        blockSize = mPitchBlockSize;
    }
    if (profile.empty()) {
        if (mDuration > mPitchFFTSize && inScanIfMissing) pitch::PitchThreadQueue::Queue(this);
        return;
    }
    std::int64_t position = 0;
    for (const float period : profile) {
        vtc::KeyframeBase<float> keyframe;
        keyframe.position = position;
        keyframe.value = period == 0.0f ? 0.0f : 2.0f / period;  // the frequency as a part of the highest one
        if (const auto found = outKeyframes.find(keyframe); found != outKeyframes.end()) {
            keyframe.hold = found->hold;
            keyframe.selected = found->selected;
            outKeyframes.erase(found);
        }
        outKeyframes.insert(keyframe);
        position += blockSize;
    }
}

void AudioSourceSequence::GetPitchCorrection(KeyframeSet& outKeyframes) const {
    const std::lock_guard lock(mPitchMutex);
    outKeyframes = mPitchCorrection;
}

void AudioSourceSequence::SetPitchCorrection(const KeyframeSet& inKeyframes) {
    const std::lock_guard lock(mPitchMutex);
    if (!inKeyframes.empty()) mPitchCorrection = inKeyframes;
}

void AudioSourceSequence::SetPitchCorrectFFTSize(unsigned inSize, bool inRescan) {
    SetPitchSetting(mPitchFFTSize, std::clamp(inSize, kSmallestFFTSize, kLargestFFTSize), inRescan);
}

void AudioSourceSequence::SetPitchCorrectRefChannel(unsigned inChannel, bool inRescan) {
    SetPitchSetting(mPitchReferenceChannel, inChannel, inRescan);
}

/// The main thread alone writes the settings, so it may compare without the mutex.
void AudioSourceSequence::SetPitchSetting(unsigned& ioSetting, unsigned inValue, bool inRescan) {
    if (ioSetting == inValue) return;
    {
        const std::lock_guard lock(mPitchMutex);
        ioSetting = inValue;
    }
    ForgetPitchProfile();
    if (mDuration >= 1 && inRescan) pitch::PitchThreadQueue::Queue(this);
}

void AudioSourceSequence::NotifyPitchProfileScanStarted(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPitchProfileScanStartedImpl();
}

void AudioSourceSequence::NotifyPitchProfileScanFinished(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPitchProfileScanFinishedImpl();
}

}  // namespace vtb
