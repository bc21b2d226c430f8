/// Snapshots of a clip's automation, to put it back or carry it over after the clip's audio was cut anew.
#pragma once

#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtc/Keyframes.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioClip;
class AudioComponent;
class PropertyList;

/// The keyframes of one parameter of a component.
struct ComponentKeyframeInfo {
    vidavad::utility::Guid componentID;
    std::uint32_t parameterIndex = 0;
    vtc::KeyframeSet keyframes;
};

namespace AudioClipUtils {

using ComponentVisitor = boost::function<void(const boost::intrusive_ptr<AudioComponent>&,
                                              std::uint32_t inParameterIndex, vtc::KeyframeSet& ioKeyframes)>;

/// Visits each parameter of the clip's effects, volume and panner, also those without keyframes.
void IterateOverClipComponents(const boost::intrusive_ptr<AudioClip>& inClip, const ComponentVisitor& inVisitor);
/// A visitor, once the vector is bound to it: notes parameters that have keyframes.
void GetComponentsKeyframesInfo(const boost::intrusive_ptr<AudioComponent>& inComponent, std::uint32_t inParameterIndex,
                                const vtc::KeyframeSet& inKeyframes, std::vector<ComponentKeyframeInfo>& outInfos);

/// The snapshot is a property of the clip, which is stored and copied with it.
std::vector<ComponentKeyframeInfo> GetClipComponentInfos(boost::intrusive_ptr<PropertyList> inClip);
void SetClipComponentInfos(const std::vector<ComponentKeyframeInfo>& inInfos,
                           boost::intrusive_ptr<PropertyList> inClip);

}  // namespace AudioClipUtils
}  // namespace vtb
