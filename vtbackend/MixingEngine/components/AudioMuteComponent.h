#pragma once

#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"

#include <atomic>
#include <cstdint>

namespace vtb {

/// Silences a block while its owner is muted, by the user or because others are soloed.
class AudioMuteComponent : public AudioInplaceComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioMuteComponent>;
    static constexpr const char16_t* kID = u"Velto.Mute";
    static constexpr std::uint32_t kMuting = 0;  ///< 1 while solo silences the owner
    static constexpr std::uint32_t kMute = 1;    ///< the user's switch: 0.5 or more is muted

    explicit AudioMuteComponent(const zodedezezuriz::AudioFormat& inFormat);
    void Copy(Ptr inOther) { AudioComponent::Copy(inOther); }
    /// -1 mutes all channels.
    void SetChannelIndex(std::int32_t inChannel) { mChannelIndex = inChannel; }

    vidavad::UTF16String GetCompID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"Mute"; }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;

private:
    std::atomic<std::int32_t> mChannelIndex{-1};
};

/// Mutes only inside the range of the document's spectral edit.
class AudioSpectralMuteComponent : public AudioMuteComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSpectralMuteComponent>;

    using AudioMuteComponent::AudioMuteComponent;
    void Copy(Ptr inOther);
    void SetSelectionStart(std::int64_t inPosition) { mSelectionStart = inPosition; }
    void SetSelectionEnd(std::int64_t inPosition) { mSelectionEnd = inPosition; }
    std::int64_t GetSelectionStart() const { return mSelectionStart; }
    std::int64_t GetSelectionEnd() const { return mSelectionEnd; }

    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;

private:
    std::atomic<std::int64_t> mSelectionStart{0};  ///< equal to the end: no range
    std::atomic<std::int64_t> mSelectionEnd{0};
};

}  // namespace vtb
