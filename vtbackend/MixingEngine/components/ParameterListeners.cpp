#include "vtbackend/MixingEngine/components/ParameterListeners.h"

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

namespace vtb {

ParameterListeners::ParameterListeners(AudioComponent& ioComponent)
    : mComponent(ioComponent), mTimerLink(std::make_shared<WeakLink<AudioComponent>>(ioComponent)) {}

ParameterListeners::~ParameterListeners() {
    mTimerLink->Cut();
    mTimerConnection.disconnect();
}

boost::signals2::connection ParameterListeners::Connect(std::uint32_t inIndex, const Signal::slot_type& inSlot) {
    std::shared_ptr<Entry>& entry = mEntries[inIndex];
    if (!entry) {
        entry = std::make_shared<Entry>();
        entry->lastValue = GetValue(inIndex);
    }
    const boost::signals2::connection connection = entry->signal.connect(inSlot);
    if (!mTimerConnection.connected())
        mTimerConnection = lumaudiofilterhost::ModuleUITimer::GetInstance().ConnectTick([this, link = mTimerLink] {
            if (const AudioComponent::Ptr component = link->Get()) OnTimerTick();
        });
    return connection;
}

float ParameterListeners::GetValue(std::uint32_t inIndex) const {
    return mComponent.GetAudioParameterList()->GetParameterValue(inIndex);
}

void ParameterListeners::Publish(std::uint32_t inIndex) {
    const auto found = mEntries.find(inIndex);
    const AudioParameterList* parameters = mComponent.GetAudioParameterList();
    if (found == mEntries.end() || !parameters || inIndex >= parameters->GetNumParams()) return;
    const std::shared_ptr<Entry> entry = found->second;  // a listener may be the last to leave
    const float value = GetValue(inIndex);
    if (value == entry->lastValue) return;
    entry->lastValue = value;
    entry->signal(inIndex, value);
}

void ParameterListeners::OnTimerTick() {
    std::erase_if(mEntries, [](const auto& inEntry) { return inEntry.second->signal.empty(); });
    if (mEntries.empty()) return mTimerConnection.disconnect();
    const auto entries = mEntries;  // listeners connect and disconnect
    for (const auto& [index, entry] : entries) Publish(index);
}

}  // namespace vtb
