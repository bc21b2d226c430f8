#pragma once

#include "vtbackend/multitrack/AudioTrack.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class MetronomeComponent;

/// Carries the clicks of its metronome component. Each document has one. Solo never silences it.
class MetronomeTrack : public AudioTrack {
public:
    using Ptr = boost::intrusive_ptr<MetronomeTrack>;

    /// Shown when the metronome starts out switched on.
    MetronomeTrack(const zodedezezuriz::AudioFormat& inFormat, const vidavad::UTF16String& inName);
    ~MetronomeTrack() override;
    bool IsHideable() const override { return false; }
    /// The copy has a metronome of its own, which is off: no mixdown has clicks in it.
    AudioTrack::Ptr Clone() override;

    boost::intrusive_ptr<MetronomeComponent> GetMetronomeComp() const;
    void SetMetronomeComp(const boost::intrusive_ptr<MetronomeComponent>& inComponent);

private:
    boost::intrusive_ptr<MetronomeComponent> mMetronome;
};

}  // namespace vtb
