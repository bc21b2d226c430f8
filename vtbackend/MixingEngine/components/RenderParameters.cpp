#include "vtbackend/MixingEngine/components/RenderParameters.h"

#include <memory>
#include <utility>

namespace vtb {

/// Refers to the parameters, never to the component, which may be gone by then.
class RenderParameters::UpdateRenderDataMessage : public zedevirav::RealtimeMessage {
public:
    UpdateRenderDataMessage(Ptr inParameters, std::uint32_t inIndex, bool inDefaultValueOnly)
        : mParameters(std::move(inParameters)), mIndex(inIndex) {
        AudioParameter& parameter = *mParameters->mList->GetAudioParameter(inIndex);
        const auto keyframes = parameter.GetKeyframeContainer();
        mDefaultValue = keyframes->GetDefaultValue();
        if (inDefaultValueOnly) return;
        mRenderData = keyframes->CreateRenderData();
        mExchange = std::make_unique<AudioParameter::RenderDataExchange>(parameter.mRenderData, nullptr, mRenderData);
        mReadIndexes = mParameters->CollectReadIndexes();
        mWriteIndexes = mParameters->CollectWriteIndexes();
    }

    Result ExecuteOnRealtimeThread() override {
        boost::intrusive_ptr<vtc::KeyframeRenderData>& renderData = mParameters->mValues[mIndex].renderData;
        if (mExchange) {
            mParameters->mList->GetAudioParameter(mIndex)->Render_SetKeyframeRenderData(*mExchange);
            renderData.swap(mRenderData);
            mParameters->mReadIndexes.swap(mReadIndexes);
            mParameters->mWriteIndexes.swap(mWriteIndexes);
        } else {
            renderData->SetDefaultValue(mDefaultValue);
        }
        mParameters->Update(mIndex);
        return kFinished;
    }

private:
    const Ptr mParameters;
    const std::uint32_t mIndex;
    float mDefaultValue;
    // Only for a new envelope; after the render phase they hold what was replaced.
    boost::intrusive_ptr<vtc::KeyframeRenderData> mRenderData;
    std::unique_ptr<AudioParameter::RenderDataExchange> mExchange;
    std::vector<std::uint32_t> mReadIndexes, mWriteIndexes;
};

class RenderParameters::UpdateModesMessage : public zedevirav::RealtimeMessage {
public:
    explicit UpdateModesMessage(Ptr inParameters)
        : mParameters(std::move(inParameters)),
          mReadIndexes(mParameters->CollectReadIndexes()),
          mWriteIndexes(mParameters->CollectWriteIndexes()) {}

    Result ExecuteOnRealtimeThread() override {
        mParameters->mReadIndexes.swap(mReadIndexes);
        mParameters->mWriteIndexes.swap(mWriteIndexes);
        for (std::uint32_t i = 0; i < mParameters->mValues.size(); ++i) {
            AudioParameter& parameter = *mParameters->mList->GetAudioParameter(i);
            if (parameter.mStarted) parameter.Render_FollowMode();  // else the next pass begins with the mode
            mParameters->Update(i);
        }
        return kFinished;
    }

private:
    const Ptr mParameters;
    std::vector<std::uint32_t> mReadIndexes, mWriteIndexes;
};

RenderParameters::RenderParameters(AudioParameterList::Ptr inList, boost::intrusive_ptr<const AutomationPass> inPass)
    : mList(std::move(inList)),
      mPass(std::move(inPass)),
      mValues(mList->GetNumParams()),
      mReadIndexes(CollectReadIndexes()),
      mWriteIndexes(CollectWriteIndexes()) {
    for (std::uint32_t i = 0; i < mValues.size(); ++i) {
        mValues[i].renderData = mList->GetAudioParameter(i)->RefreshRenderData();
        Update(i);
    }
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> RenderParameters::CreateUpdateMessage(std::uint32_t inIndex,
                                                                                       bool inDefaultValueOnly) {
    return new UpdateRenderDataMessage(this, inIndex, inDefaultValueOnly);
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> RenderParameters::CreateUpdateModesMessage() {
    return new UpdateModesMessage(this);
}

AutomationMode RenderParameters::GetMode(AutomationMode inMode) const {
    const bool isRead = mPass && mPass->IsOffline() && inMode != kAutomationMode_Off;
    return isRead ? kAutomationMode_Read : inMode;
}

std::vector<std::uint32_t> RenderParameters::CollectReadIndexes() const {
    std::vector<std::uint32_t> indexes;
    if (GetMode(mList->GetAutomationMode()) != kAutomationMode_Read) return indexes;
    for (std::uint32_t i = 0; i < mList->GetNumParams(); ++i)
        if (mList->IsAutomated(i)) indexes.push_back(i);
    return indexes;
}

std::vector<std::uint32_t> RenderParameters::CollectWriteIndexes() const {
    std::vector<std::uint32_t> indexes;
    const AutomationMode mode = GetMode(mList->GetAutomationMode());
    if (mode < kAutomationMode_Write || mode > kAutomationMode_Touch) return indexes;
    for (std::uint32_t i = 0; i < mList->GetNumParams(); ++i)
        if (mList->IsAutomatable(i)) indexes.push_back(i);
    return indexes;
}

void RenderParameters::Update(std::uint32_t inIndex) {
    const AudioParameter& parameter = *mList->GetAudioParameter(inIndex);
    Value& value = mValues[inIndex];
    const bool followsEnvelope = GetMode(parameter.GetAutomationMode()) == kAutomationMode_Read;
    value.overridingRead = parameter.Render_IsOverridingRead();
    value.reading = followsEnvelope && value.renderData->HasKeyframes();
    value.currentValue = followsEnvelope && !value.overridingRead ? value.renderData->GetDefaultValue()
                                                                  : parameter.Render_GetParameterValue();
}

float RenderParameters::GetValueAt(std::uint32_t inIndex, std::int64_t inPosition) const {
    const Value& value = mValues[inIndex];
    return value.reading && !value.overridingRead ? value.renderData->GetValue(inPosition) : value.currentValue;
}

void RenderParameters::MoveTo(std::int64_t inPosition, std::int64_t inSequencePosition) {
    const bool isWritten = mPass && mList->FollowPass(*mPass);
    for (const auto* indexes : {GetReadIndexes(), GetWriteIndexes()}) {
        if (!indexes) continue;
        for (const std::uint32_t index : *indexes) {
            mList->UpdateControl(index, inPosition, inSequencePosition);
            if (isWritten) mList->GetAudioParameter(index)->Record(inSequencePosition);
            Update(index);
        }
    }
}

}  // namespace vtb
