#pragma once

#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include <algorithm>
#include <vector>

namespace vtb {

/// The output stages that a track or a send has had. Where it leads decides of which kind the present one is, but pan
/// and envelope are the user's: with the next route that needs such a stage they come back.
class FormerOutputs {
public:
    using Ptr = AudioOutputComponent::Ptr;

    /// The last of each kind stays.
    void Keep(const Ptr& inOutput) {
        std::erase(mOutputs, Find(*inOutput));
        mOutputs.push_back(inOutput);
    }
    /// One that does the same work as this one; null for none.
    Ptr Find(const AudioOutputComponent& inOutput) const {
        const auto found = std::find_if(mOutputs.begin(), mOutputs.end(), [&](const Ptr& inFormer) {
            return inFormer->GetCompID() == inOutput.GetCompID() &&
                   inFormer->GetAudioFormat() == inOutput.GetAudioFormat();
        });
        return found == mOutputs.end() ? nullptr : *found;
    }

private:
    std::vector<Ptr> mOutputs;
};

}  // namespace vtb
