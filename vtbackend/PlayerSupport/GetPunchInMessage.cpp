#include "vtbackend/PlayerSupport/GetPunchInMessage.h"

#include "vtbackend/PlayerSupport/AudioSourceSequencePlaybackStream.h"

#include <utility>

namespace vtb {

GetPunchInMessage::GetPunchInMessage(boost::intrusive_ptr<AudioSourceSequencePlaybackStream> inStream)
    : mStream(std::move(inStream)), mPosition(AudioSourceSequencePlaybackStream::kNone) {}

GetPunchInMessage::~GetPunchInMessage() = default;

GetPunchInMessage::Result GetPunchInMessage::ExecuteOnRealtimeThread() {
    mPosition = mStream->mWritePosition;
    return kGoOn;
}

GetPunchInMessage::Result GetPunchInMessage::ExecuteOnControlThread() {
    if (mPosition == AudioSourceSequencePlaybackStream::kNone) return mStream->IsStopped() ? kFinished : kGoOn;
    mStream->SendPunchedInSignal(mPosition);
    return kFinished;
}

}  // namespace vtb
