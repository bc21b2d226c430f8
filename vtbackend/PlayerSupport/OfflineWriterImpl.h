#pragma once

#include "vtbackend/layers/vtc/Offline.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>

namespace vtb {

class AudioBuffer;
class AudioSourceSequence;

/// Takes the output of an offline effect for a preview, and tells when there is enough to begin with.
///
/// With the spectral flag the effect has changed only what the document's selection in time and frequency holds. The
/// rest is read for the same positions and added, on the effect's thread.
class OfflineWriterImpl : public vtc::DefaultOfflineWriter {
public:
    OfflineWriterImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument, bool inSpectral, std::int64_t inStart,
                      std::int64_t inLoopStart, std::int64_t inLoopEnd);

    void Initialize(std::uint64_t inChannels, int inCapacity) override;
    int PutAudio(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inOffset,
                 int inCount) override;
    /// Nobody waits until all has been heard: the next pass may follow.
    void Flush() override { TellReady(); }

private:
    void ReadRest(int inCount);
    void TellReady();

    const boost::intrusive_ptr<AudioSourceSequence> mDocument;
    const bool mIsSpectral;
    const std::int64_t mLoopStart, mLoopEnd;
    std::int64_t mPosition;              // in the document, of the next frame
    std::unique_ptr<AudioBuffer> mRest;  // null without the spectral flag
    std::atomic<bool> mMustTellReady{true};
};

}  // namespace vtb
