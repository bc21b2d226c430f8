#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <algorithm>
#include <tuple>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

constexpr int kSampleRateWithoutAudio = 44100;

const AudioFormat& GetDefaultFormat() {
    static const AudioFormat format = AudioFormat::CreateDefaultAudioFormat(2, 48000);
    return format;
}

/// The asked one, unless some block can be kept only as floats.
zodedezezuriz::AudioSampleType ChooseSampleType(const AudioSelection& inSelection,
                                                zodedezezuriz::AudioSampleType inRequested) {
    const auto fits = [&](const auto& inBlock) {
        const zodedezezuriz::AudioSampleType type = inBlock.second->GetSampleType();
        return type == inRequested || type == zodedezezuriz::kAudioSampleType_Float32;
    };
    const bool allFit = std::all_of(inSelection.begin(), inSelection.end(), [&](const auto& inEntry) {
        const AudioSourceBlockMap& blocks = *inEntry.second.blocks;
        return std::all_of(blocks.begin(), blocks.end(), fits);
    });
    return allFit ? inRequested : zodedezezuriz::kAudioSampleType_Float32;
}

}  // namespace

AudioSourceSequence::Ptr AudioSourceSequence::Create(const vidavad::UTF16String& inName,
                                                     const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile,
                                                     const vidavad::UTF16String& inDisplayName) {
    if (!inFile) {
        const Ptr document = new AudioSourceSequence;
        document->StoreName(inName);
        document->mSampleRate = GetDefaultFormat().GetSampleRate();
        document->CreateComponents(GetDefaultFormat());
        return document;
    }

    const Ptr document = new AudioSourceSequence({}, inFile->GetFormat(), true);
    document->StoreName(inName);
    const std::int64_t count = inFile->GetSampleCount();
    for (const auto& [index, channel] : document->mChannels)
        channel->AddAudioSourceBlock(AudioSourceBlock::Create(0, count, 0, AudioSource::Create(inFile, index)), false);
    document->UpdateDuration();
    if (!document->LoadPeakFile(inFile->GetVirtualFilename())) {
        document->mPeakProgressText =
            vidavad::ZString("$$$/app/asset/ReadingFileProgressDescription=Reading @0...", inDisplayName);
        document->RequestAnnouncedScan();
    }
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::Create(const vidavad::UTF16String& inName,
                                                     const AudioSelection& inSelection,
                                                     zodedezezuriz::AudioSampleType inRequestedType) {
    AudioSelection copy;
    CopySelection(inSelection, copy);
    SetStartOffsetOfSelection(copy, 0);

    AudioFormat format;
    zodedezezuriz::AudioChannelLayout layout;
    GetSelectionChannelLayout(copy, layout);
    format.SetChannelLayout(layout);
    format.SetSampleRate(copy.empty() ? kSampleRateWithoutAudio : copy.begin()->second.sampleRate);
    format.SetSampleType(ChooseSampleType(copy, inRequestedType));

    AudioSelection numbered;
    for (auto& [index, info] : copy) {
        info.sampleRate = format.GetSampleRate();
        numbered.emplace(numbered.size(), std::move(info));
    }
    const Ptr document = new AudioSourceSequence(inName, format, true);
    // Inserting wants the same span in every channel; put in place, a shorter one is padded and nothing is lost.
    if (!document->AddAudio(numbered, false)) {
        std::erase_if(numbered, [](const auto& inEntry) { return inEntry.second.blocks->empty(); });
        std::ignore = document->ReplaceAudio(numbered);
    }
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateEmpty(const vidavad::UTF16String& inName,
                                                          const AudioFormat& inFormat) {
    return new AudioSourceSequence(inName, inFormat, true);
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateForOffline(const vidavad::UTF16String& inName,
                                                               const AudioFormat& inFormat) {
    const Ptr document = new AudioSourceSequence(inName, inFormat, false);
    document->SetOffline();
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateByCopy(const Ptr& inSource, const vidavad::UTF16String& inName,
                                                           bool inCopyEffectsRack, bool inCopyMainComponent) {
    const Ptr document = new AudioSourceSequence;
    document->Copy(inSource, inName, inCopyEffectsRack, inCopyMainComponent);
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateSnapshot(const Ptr& inSource) {
    if (!inSource) return nullptr;
    const Ptr snapshot = new AudioSourceSequence;
    snapshot->StoreName(inSource->GetName());
    const ReadLock lock(inSource->mChannelMapLock);
    const AudioFormat format = inSource->GetAudioFormat();
    snapshot->SetFormat(format);
    snapshot->mDuration = inSource->mDuration.load();
    for (std::uint64_t i = 0; i < format.GetChannelCount(); ++i) {
        AudioSourceChannel::Ptr& copy = snapshot->mChannels[i];
        if (const AudioSourceChannel::Ptr channel = inSource->FindChannel(i)) {
            copy = AudioSourceChannel::CreateSnapshot(channel);
        } else {
            copy = AudioSourceChannel::Create(i, format.GetChannelLayout()[i].label, format.GetSampleRate());
            copy->ExtendSilence(snapshot->mDuration);
        }
    }
    snapshot->mOffline = inSource->IsOffline();
    return snapshot;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateByCopy(const Ptr& inSource, std::int64_t inStart,
                                                           std::int64_t inEnd) {
    const Ptr document = CreateByCopy(inSource, {}, true, false);
    const std::int64_t duration = document->GetDuration(), end = std::clamp<std::int64_t>(inEnd, 0, duration);
    const std::int64_t start = std::clamp<std::int64_t>(inStart, 0, end);
    // Both ranges lie in the document, so neither is refused.
    std::ignore = document->RemoveAudio(end, duration, true) && document->RemoveAudio(0, start, true);
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateByCopy(const Ptr& inSource,
                                                           const std::vector<std::uint64_t>& inChannels) {
    const Ptr document = CreateByCopy(inSource, {}, true, false);
    document->KeepChannels(inChannels, false);
    document->SetComponentFormat(document->GetAudioFormat());
    return document;
}

AudioSourceSequence::Ptr AudioSourceSequence::CreateByCopy(const Ptr& inSource,
                                                           const AudioSourceChannelGroup& inChannels,
                                                           bool inKeepLabels) {
    const Ptr document = CreateByCopy(inSource, {}, true, false);
    document->KeepChannels(AudioSourceChannelGroupToChannelIndexVector(inChannels), true);
    if (!inKeepLabels && (inChannels.size() == 1 || inChannels.size() == 2)) {
        document->StoreChannelLayout(inChannels.size() == 1 ? zodedezezuriz::CreateMonoChannelLayout()
                                                            : zodedezezuriz::CreateStereoChannelLayout());
        for (const auto& [index, channel] : document->mChannels)
            channel->SetChannelLabel(document->GetChannelLayout()[index].label);
    }
    document->SetComponentFormat(document->GetAudioFormat());
    return document;
}

void AudioSourceSequence::KeepChannels(const std::vector<std::uint64_t>& inChannels, bool inLeaveGaps) {
    const EditLock lock(mChannelMapLock);
    ChannelMap all;
    all.swap(mChannels);
    zodedezezuriz::AudioChannelLayout layout;
    std::uint64_t next = 0;
    for (const std::uint64_t index : inChannels) {
        const auto found = all.find(index);
        if (found == all.end()) {
            if (inLeaveGaps) ++next;
            continue;
        }
        const bool isTaken = std::any_of(mChannels.begin(), mChannels.end(),
                                         [&](const auto& inEntry) { return inEntry.second == found->second; });
        mChannels[next++] = isTaken ? AudioSourceChannel::CreateByCopy(found->second) : found->second;
        layout.emplace_back(found->second->GetChannelLabel());
    }
    StoreChannelLayout(layout);
    UpdateDuration();
    MeasureNewChannels();
}

/// The only way to another format, or to other channels for what is recorded. Whoever holds the old one keeps it.
bool AudioSourceSequence::ChangeFormat(const std::function<void()>& inChange) {
    const EditLock lock(mChannelMapLock);
    if (IsFormatHeld()) return false;
    inChange();
    MeasureNewChannels();
    return true;
}

bool AudioSourceSequence::Copy(const Ptr& inSource, const vidavad::UTF16String& inName, bool inCopyEffectsRack,
                               bool inCopyMainComponent) {
    // The two documents are never locked at once, so crossing copies do not wait for each other.
    ChannelMap channels;
    AudioFormat format;
    std::int64_t duration = 0;
    {
        const ReadLock lock(inSource->mChannelMapLock);
        for (const auto& [index, channel] : inSource->mChannels)
            channels[index] = AudioSourceChannel::CreateByCopy(channel);
        format = inSource->GetAudioFormat();
        duration = inSource->mDuration;
    }
    const AudioFilterComponentRack::Ptr rack =
        inCopyEffectsRack && inSource->mEffectsRack ? inSource->mEffectsRack->Clone(false) : nullptr;

    const bool isCopied = ChangeFormat([&] {
        mAudioChanges.Note({0, GetDuration(), duration});
        StoreName(inName.empty() ? inSource->GetName() : inName);
        SetFormat(format);
        mDuration = duration;
        mRoomEnd = 0;
        mChannels.swap(channels);
        mOverviewScan.Want();  // one that still runs for the source does nothing for us
    });
    if (!isCopied) return false;
    CreateComponents(AudioFormat::CreateDefaultAudioFormat(format.GetChannelCount(), format.GetSampleRate()));
    mEffectsRack = rack;
    if (inCopyMainComponent) CopyMainComponent(*inSource);
    TellAudioChanges();
    return true;
}

bool AudioSourceSequence::SetNewFormat(const AudioFormat& inFormat, const AudioSelection& inAudio) {
    ChannelMap channels = CreateEmptyChannels(inFormat);
    if (!IsInsertable(inAudio, channels)) return false;
    const AudioFormat oldFormat = GetAudioFormat();
    const bool isChanged = ChangeFormat([&] {
        const std::int64_t removed = GetDuration();
        SetFormat(inFormat);
        mChannels.swap(channels);
        Change replaced;
        ReplaceAudioPrivate(0, mDuration, inAudio, replaced);
        UpdateDuration();
        mAudioChanges.Note({0, removed, mDuration});
    });
    if (!isChanged) return false;
    CreateComponents(inFormat);
    NotifyFormatChanged(oldFormat, inFormat);
    TellAudioChanges();
    return true;
}

bool AudioSourceSequence::SetChannelLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
    const AudioFormat oldFormat = GetAudioFormat();
    const bool isChanged = ChangeFormat([&] {
        zodedezezuriz::AudioChannelLayout layout;
        ChannelMap channels;
        for (const auto& [index, channel] : mChannels) {
            const std::uint64_t place = channels.size();
            channels[place] = channel;
            if (place >= inLayout.size()) continue;
            channel->SetChannelLabel(inLayout[place].label);
            layout.push_back(inLayout[place]);
        }
        mChannels.swap(channels);
        StoreChannelLayout(layout);
    });
    if (!isChanged) return false;
    CreateComponents(GetAudioFormat());
    NotifyFormatChanged(oldFormat, GetAudioFormat());
    return true;
}

}  // namespace vtb
