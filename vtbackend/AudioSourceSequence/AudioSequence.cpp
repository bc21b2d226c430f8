#include "vtbackend/AudioSourceSequence/AudioSequence.h"

namespace vtb {

AudioSequence::AudioSequence() : mID(vidavad::utility::Guid::CreateUnique()) {}

AudioSequence::~AudioSequence() = default;

vidavad::UTF16String AudioSequence::GetName() const {
    const std::lock_guard lock(mMutex);
    return mName;
}

void AudioSequence::StoreName(const vidavad::UTF16String& inName) {
    const std::lock_guard lock(mMutex);
    mName = inName;
}

void AudioSequence::StoreChannelLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
    const std::lock_guard lock(mMutex);
    mChannelLayout = inLayout;
    mChannelCount = inLayout.size();
}

zodedezezuriz::AudioFormat AudioSequence::GetAudioFormat() const {
    zodedezezuriz::AudioFormat format;
    format.SetSampleRate(GetSampleRate());
    format.SetSampleType(GetSampleType());
    const std::lock_guard lock(mMutex);
    format.SetChannelLayout(GetChannelLayout());
    return format;
}

boost::signals2::connection AudioSequence::ConnectAudioChanged(const AudioChangedSignal::slot_type& inSlot) {
    return mAudioChanges.Connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectSequenceFormatChanged(const FormatChangedSignal::slot_type& inSlot) {
    return mFormatChanged.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPeakGenerationStarted(const DocumentSignal::slot_type& inSlot) {
    return mPeakGenerationStarted.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPeakGenerationFinished(const DocumentSignal::slot_type& inSlot) {
    return mPeakGenerationFinished.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPeakGenerationFinished(const DocumentSignal::slot_type& inSlot,
                                                                         int inGroup) {
    return mPeakGenerationFinished.connect(inGroup, inSlot);
}

boost::signals2::connection AudioSequence::ConnectPeakGenerationFinishedToQueue(
    const DocumentSignal::slot_type& inSlot) {
    return mPeakGenerationFinishedToQueue.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectSpectralDataUpdate(const SpectralDataSignal::slot_type& inSlot) {
    return mSpectralDataUpdate.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPitchProfileScanStarted(const DocumentSignal::slot_type& inSlot) {
    return mPitchProfileScanStarted.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPitchProfileScanFinished(const DocumentSignal::slot_type& inSlot) {
    return mPitchProfileScanFinished.connect(inSlot);
}

boost::signals2::connection AudioSequence::ConnectPitchProfileScanFinishedToQueue(
    const DocumentSignal::slot_type& inSlot) {
    return mPitchProfileScanFinishedToQueue.connect(inSlot);
}

}  // namespace vtb
