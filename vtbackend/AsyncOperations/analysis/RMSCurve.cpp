#include "vtbackend/AsyncOperations/analysis/RMSCurve.h"

#include "vtbackend/core/PropertyList.h"

#include <utility>

namespace vtb {

namespace {

using vidavad::proplist::PropList;
using vidavad::utility::ImmutableString;

constexpr const char *kData = "RMS.Data", *kDuration = "RMS.Duration", *kStartTime = "RMS.StartTime",
                     *kIntegrationSize = "RMS.IntegrationSize";

}  // namespace

void RMSCurve::Serialize(const ImmutableString& inKey, const boost::intrusive_ptr<PropertyList>& ioProperties) const {
    PropList list;
    list.SetValue(kData, mValues);
    vidavad::proplist::utils::WriteRatio64(list, kDuration, mDuration);
    vidavad::proplist::utils::WriteRatio64(list, kStartTime, mContentStartTime);
    vidavad::proplist::utils::WriteRatio64(list, kIntegrationSize, mIntegrationSize);
    ioProperties->SetProperty(inKey, list);
}

bool RMSCurve::Deserialize(const ImmutableString& inKey, const boost::intrusive_ptr<PropertyList>& inProperties) {
    bool isThere = false;
    const PropList& list = inProperties->GetProperty(inKey, isThere);
    RMSCurve curve;
    if (!isThere || !list.GetValue(kData, curve.mValues) ||
        !vidavad::proplist::utils::ReadRatio64(list, kDuration, curve.mDuration) ||
        !vidavad::proplist::utils::ReadRatio64(list, kStartTime, curve.mContentStartTime) ||
        !vidavad::proplist::utils::ReadRatio64(list, kIntegrationSize, curve.mIntegrationSize))
        return false;
    *this = std::move(curve);
    return true;
}

void RMSCurve::RemoveRMSCurveProperties(const ImmutableString& inKey,
                                        const boost::intrusive_ptr<PropertyList>& ioProperties) {
    ioProperties->RemoveProperty(inKey);
}

}  // namespace vtb
