#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <vector>

namespace vtb {

/// A component's parameters as its render side uses them.
///
/// Made on the control side, and renewed by messages. A message changes the object that it was made for, so one that is
/// late cannot disturb a new run, which has an object of its own.
class RenderParameters : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<RenderParameters>;
    using Value = AudioComponent::ParameterRenderData;

    /// Only while the render side does not use the parameters. Without a pass nothing is written.
    RenderParameters(AudioParameterList::Ptr inList, boost::intrusive_ptr<const AutomationPass> inPass);

    AudioParameterList& GetList() const { return *mList; }
    const Value& GetValue(std::uint32_t inIndex) const { return mValues[inIndex]; }
    /// The normalized value at a position: from the keyframes while they are read, else the current one.
    float GetValueAt(std::uint32_t inIndex, std::int64_t inPosition) const;
    void Update(std::uint32_t inIndex);
    /// Moves the automated controls to a position.
    void MoveTo(std::int64_t inPosition, std::int64_t inSequencePosition);

    /// Parameters whose keyframes are read, and those that may be written; null for none, and where a run begins that
    /// leaves them alone.
    const std::vector<std::uint32_t>* GetReadIndexes() const { return GetIndexes(mReadIndexes); }
    const std::vector<std::uint32_t>* GetWriteIndexes() const { return GetIndexes(mWriteIndexes); }
    void SetAutomating(bool inAutomating) { mAutomating = inAutomating; }

    /// Takes the present value, or all of the envelope, of one parameter to the render side.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateUpdateMessage(std::uint32_t inIndex,
                                                                         bool inDefaultValueOnly);
    /// Takes the automation modes of all parameters there.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateUpdateModesMessage();

private:
    class UpdateRenderDataMessage;
    class UpdateModesMessage;

    const std::vector<std::uint32_t>* GetIndexes(const std::vector<std::uint32_t>& inIndexes) const {
        return mAutomating && !inIndexes.empty() ? &inIndexes : nullptr;
    }
    AutomationMode GetMode(AutomationMode inMode) const;  ///< by which the run goes
    std::vector<std::uint32_t> CollectReadIndexes() const;
    std::vector<std::uint32_t> CollectWriteIndexes() const;

    const AudioParameterList::Ptr mList;
    const boost::intrusive_ptr<const AutomationPass> mPass;
    std::vector<Value> mValues;
    std::vector<std::uint32_t> mReadIndexes, mWriteIndexes;
    std::atomic<bool> mAutomating{true};
};

}  // namespace vtb
