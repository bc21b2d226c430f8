#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

class AudioComponent;
class AudioFilterComponentRack;

/// The number by which editing and automation name a component of a track or a clip. Stored sessions use them.
enum ComponentSlot : std::int32_t {
    kComponentSlot_FirstSend = -4096,  ///< plus the number of the send
    kComponentSlot_FirstSendOutput = -3840,
    kComponentSlot_Volume = -16,
    kComponentSlot_Pan = -15,
    kComponentSlot_Mute = -14,
    kComponentSlot_LevelMeter = -13,  ///< tracks only, as are the EQ and the sends
    kComponentSlot_EQ = -12,
    kComponentSlot_EffectsInput = -5,
    kComponentSlot_EffectsOutput = -4,
    kComponentSlot_Effects = -3,
    kComponentSlot_EffectsAlias = -2,  ///< asks for the same component as kComponentSlot_Effects
    kComponentSlot_None = -1,
    kComponentSlot_FirstEffect = 0  ///< plus the number of the slot in the rack
};

/// What has components with such numbers.
class ComponentSlotHost {
public:
    virtual ~ComponentSlotHost() = default;

    /// Null when the slot is empty or unknown.
    virtual boost::intrusive_ptr<AudioComponent> GetComponentForSlot(ComponentSlot inSlot) const = 0;
    virtual std::vector<ComponentSlot> GetComponentSlots() const = 0;
    /// The first slot of GetComponentSlots that holds it.
    virtual ComponentSlot GetSlotForComponent(const boost::intrusive_ptr<AudioComponent>& inComponent) const;

protected:
    // The slots of the effects rack, which may be null.
    static boost::intrusive_ptr<AudioComponent> GetRackComponent(const AudioFilterComponentRack* inRack,
                                                                 ComponentSlot inSlot);
    static void AppendRackSlots(const AudioFilterComponentRack* inRack, std::vector<ComponentSlot>& ioSlots);
};

}  // namespace vtb
