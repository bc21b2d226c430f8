#pragma once

#include "vtbackend/AsyncOperations/processing/AudioOfflineProcessRenderOperation.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// Splits the region into frequency bands. The result holds one after the other, each as long as the region; the
/// application gets them one by one.
class FrequencyBandSplitterOperation : public AudioOfflineProcessRenderOperation {
public:
    /// With an effect that is no vtc::components::FrequencyBandSplitter there are no bands.
    FrequencyBandSplitterOperation(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
                                   const vidavad::UTF16String& inProgressDescription,
                                   const vidavad::UTF16String& inGeneralDescription,
                                   boost::intrusive_ptr<AudioSourceSequence> inDocument,
                                   const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                   std::int64_t inLength, bool inIsSpectral);

    // Once the operation has ended. A band counts from 0 and lies at the start of its selection; one that is not there
    // leaves the selection alone.
    virtual void GetBandData(std::int64_t inBand, AudioSelection& ioSelection);
    virtual const std::vector<vidavad::UTF16String>& GetBandNames() const { return mBandNames; }

protected:
    void DoProcess() override;

private:
    std::vector<vidavad::UTF16String> mBandNames;
};

}  // namespace vtb
