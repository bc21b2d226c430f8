#pragma once

#include "vtbackend/AudioSourceSequence/AudioChanges.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>

namespace vtb {

/// What every audio document has, whatever its kind: an identity, a name, a format, a length, and the signals by which
/// viewers, renderers, players and operations follow it.
///
/// The main thread writes the fields; anyone may read them, but the reference that GetChannelLayout gives is for the
/// main thread. Signals whose names end in "ToQueue" are raised on the worker that did the work, all others on the main
/// thread.
class AudioSequence : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioSequence>;
    /// At the first number, the second many samples were replaced by the third many.
    using AudioChangedSignal = AudioChanges::Signal;
    using FormatChangedSignal = boost::signals2::signal<void(Ptr, const zodedezezuriz::AudioFormat& inOld,
                                                             const zodedezezuriz::AudioFormat& inNew)>;
    using DocumentSignal = boost::signals2::signal<void(Ptr)>;
    using SpectralDataSignal = boost::signals2::signal<void(Ptr, double inStart, double inLength)>;

    ~AudioSequence() override;

    virtual std::uint64_t GetChannelCount() const { return mChannelCount; }
    virtual const zodedezezuriz::AudioChannelLayout& GetChannelLayout() const { return mChannelLayout; }
    virtual int GetSampleRate() const { return mSampleRate; }
    virtual zodedezezuriz::AudioSampleType GetSampleType() const { return mSampleType; }
    virtual void SetSampleType(zodedezezuriz::AudioSampleType inType) { mSampleType = inType; }
    virtual std::int64_t GetDuration() const { return mDuration; }
    virtual vidavad::UTF16String GetName() const;
    virtual bool IsGeneratingPeaks() const { return false; }
    virtual unsigned GetPeakProgress() const { return 0; }  // percent

    vidavad::utility::Guid GetID() const { return mID; }
    zodedezezuriz::AudioFormat GetAudioFormat() const;

    boost::signals2::connection ConnectAudioChanged(const AudioChangedSignal::slot_type& inSlot) {
        return mAudioChanges.Connect(inSlot);
    }
    boost::signals2::connection ConnectSequenceFormatChanged(const FormatChangedSignal::slot_type& inSlot) {
        return mFormatChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectPeakGenerationStarted(const DocumentSignal::slot_type& inSlot) {
        return mPeakGenerationStarted.connect(inSlot);
    }
    boost::signals2::connection ConnectPeakGenerationFinished(const DocumentSignal::slot_type& inSlot) {
        return mPeakGenerationFinished.connect(inSlot);
    }
    /// Groups are called in ascending order, before the slots without one.
    boost::signals2::connection ConnectPeakGenerationFinished(const DocumentSignal::slot_type& inSlot, int inGroup) {
        return mPeakGenerationFinished.connect(inGroup, inSlot);
    }
    boost::signals2::connection ConnectPeakGenerationFinishedToQueue(const DocumentSignal::slot_type& inSlot) {
        return mPeakGenerationFinishedToQueue.connect(inSlot);
    }
    boost::signals2::connection ConnectSpectralDataUpdate(const SpectralDataSignal::slot_type& inSlot) {
        return mSpectralDataUpdate.connect(inSlot);
    }
    boost::signals2::connection ConnectPitchProfileScanStarted(const DocumentSignal::slot_type& inSlot) {
        return mPitchProfileScanStarted.connect(inSlot);
    }
    boost::signals2::connection ConnectPitchProfileScanFinished(const DocumentSignal::slot_type& inSlot) {
        return mPitchProfileScanFinished.connect(inSlot);
    }
    boost::signals2::connection ConnectPitchProfileScanFinishedToQueue(const DocumentSignal::slot_type& inSlot) {
        return mPitchProfileScanFinishedToQueue.connect(inSlot);
    }

protected:
    AudioSequence();

    void StoreName(const vidavad::UTF16String& inName);
    void StoreChannelLayout(const zodedezezuriz::AudioChannelLayout& inLayout);

    std::atomic<int> mSampleRate{0};
    std::atomic<zodedezezuriz::AudioSampleType> mSampleType{zodedezezuriz::kAudioSampleType_Float32};
    std::atomic<std::int64_t> mDuration{0};

    AudioChanges mAudioChanges;
    FormatChangedSignal mFormatChanged;
    DocumentSignal mPeakGenerationStarted;
    DocumentSignal mPeakGenerationFinished;
    DocumentSignal mPeakGenerationFinishedToQueue;
    SpectralDataSignal mSpectralDataUpdate;
    DocumentSignal mPitchProfileScanStarted;
    DocumentSignal mPitchProfileScanFinished;
    DocumentSignal mPitchProfileScanFinishedToQueue;

private:
    const vidavad::utility::Guid mID;
    std::atomic<std::uint64_t> mChannelCount{0};
    mutable std::mutex mMutex;  // guards what follows against readers on other threads
    vidavad::UTF16String mName;
    zodedezezuriz::AudioChannelLayout mChannelLayout;
};

}  // namespace vtb
