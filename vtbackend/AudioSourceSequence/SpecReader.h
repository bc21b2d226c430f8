#pragma once

#include "vtbackend/Spectral/BitMask.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

namespace vtb {

namespace spectral {
class SpecEdit;
}  // namespace spectral
class AudioSourceChannel;

/// Splits the audio of one channel into what a selection in time and frequency holds, and the rest. Both always add up
/// to the channel's audio. Without a range everything is selected; outside the range everything is rest.
///
/// Any thread may call it. Who changes a setting never waits for a read: the next one takes it over. Reads come one at
/// a time. The channel's own lock is taken under mLock, so nobody may read with that one held.
class SpecReader {
public:
    SpecReader();
    ~SpecReader();

    void SetSampleRate(int inRate);  // at which the document plays the channel: by it frequencies count
    int GetSampleRate() const { return GetSettings().sampleRate; }
    void SetRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency, double inHighFrequency);
    void SetBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask);  // null: the whole band
    bool ClearRange();                                                       // true when there was one
    bool HasRange() const { return GetSettings().length != 0; }
    void TakeSettingsOf(const SpecReader& inOther);
    void Restart() { mMustRestart = true; }  // the channel's audio has changed

    /// Either buffer may be null. False when some of the channel's audio could not be read, which then counts as
    /// silence.
    bool ReadAudioData(std::int64_t inStart, std::int64_t inCount, float* outSelected, float* outRest,
                       const boost::intrusive_ptr<AudioSourceChannel>& inChannel);

private:
    struct Settings {
        int sampleRate = 0;
        std::int64_t start = 0, length = 0;  // without a length there is no range
        double lowFrequency = 0, highFrequency = 0;
        boost::intrusive_ptr<spectral::BitMask> mask = {};
    };
    /// Where the next samples of a read go. A null buffer is left out.
    struct Target {
        float* selected;
        float* rest;
    };

    static bool ReadOutside(std::int64_t inStart, std::int64_t inCount, Target& ioTarget,
                            const AudioSourceChannel& inChannel);
    Settings GetSettings() const;
    void ChangeSettings(const std::function<void(Settings&)>& inChange);

    // Called with mLock held.
    void TakeOverSettings();
    bool ReadRange(std::int64_t inStart, std::int64_t inCount, Target& ioTarget, const AudioSourceChannel& inChannel);
    bool ReadBlock(std::int64_t inStart, std::size_t inCount, Target& ioTarget, const AudioSourceChannel& inChannel);
    bool Prime(std::int64_t inPosition, const AudioSourceChannel& inChannel);

    std::atomic<bool> mMustRestart{false};  // what the editor holds is no longer the channel's audio

    mutable std::mutex mSettingsLock;  // guards the next two, and is held for a moment only
    Settings mNextSettings;
    bool mHasNewSettings = false;

    std::mutex mLock;  // guards everything below it
    Settings mSettings;
    std::int64_t mLastPosition = -1;  // up to here the editor has given output; -1: it must be primed
    boost::intrusive_ptr<spectral::SpecEdit> mEditor;
    std::vector<float> mInput;  // the unedited samples from mLastPosition on, as many as the editor lags behind
    std::vector<float> mEdited;
};

}  // namespace vtb
