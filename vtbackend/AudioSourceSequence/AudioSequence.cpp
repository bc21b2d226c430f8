/*
 * Gives each document a unique ID and guards its name and channel layout with one mutex. The
 * channel count is atomic and is read without it.
 */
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
    // The layout comes as a reference, so the lock is held while it is used. The mutex is not
    // recursive: an override of GetChannelLayout must not call GetName or the Store methods.
    format.SetChannelLayout(GetChannelLayout());
    return format;
}

}  // namespace vtb
