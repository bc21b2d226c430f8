#pragma once

#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class AudioSourceSequencePlaybackStream;

/// Finds out on the render side where input is being recorded, and tells the listeners of the stream.
class GetPunchInMessage : public zedevirav::RealtimeMessage {
public:
    explicit GetPunchInMessage(boost::intrusive_ptr<AudioSourceSequencePlaybackStream> inStream);
    ~GetPunchInMessage() override;

    Result ExecuteOnRealtimeThread() override;
    Result ExecuteOnControlThread() override;

private:
    const boost::intrusive_ptr<AudioSourceSequencePlaybackStream> mStream;
    std::int64_t mPosition;
};

}  // namespace vtb
