#include "vtbackend/multitrack/EditParameters.h"

#include <algorithm>

namespace vtb {

EditParameters::EditParameters() : mParameters{{kComponentSlot_Volume, 0}} {}

EditParameters::EditParameters(const EditParameters& inOther) : mParameters(inOther.mParameters) {}

EditParameters& EditParameters::operator=(const EditParameters& inOther) {
    mParameters = inOther.mParameters;
    return *this;
}

void EditParameters::AddParameter(const Parameter& inParameter) {
    mParameters.push_back(inParameter);
    mChanged();
}

void EditParameters::AddParameters(const Parameters& inParameters) {
    const Parameters added = inParameters;  // the caller may hand over this very list
    mParameters.insert(mParameters.end(), added.begin(), added.end());
    mChanged();
}

void EditParameters::RemoveParameter(const Parameter& inParameter) {
    RemoveFirst(inParameter);
    mChanged();
}

void EditParameters::RemoveParameters(const Parameters& inParameters) {
    const Parameters removed = inParameters;
    for (const auto& parameter : removed) RemoveFirst(parameter);
    mChanged();
}

void EditParameters::RemoveParameters(ComponentSlot inSlot) {
    std::erase_if(mParameters, [inSlot](const Parameter& inParameter) { return inParameter.first == inSlot; });
    mChanged();
}

void EditParameters::ClearParameters() {
    mParameters.clear();
    mChanged();
}

bool EditParameters::HasParameter(const Parameter& inParameter) const {
    return std::find(mParameters.begin(), mParameters.end(), inParameter) != mParameters.end();
}

void EditParameters::RemoveFirst(const Parameter& inParameter) {
    const auto found = std::find(mParameters.begin(), mParameters.end(), inParameter);
    if (found != mParameters.end()) mParameters.erase(found);
}

boost::signals2::connection EditParameters::ConnectChanged(const ChangedSignal::slot_type& inSlot) {
    return mChanged.connect(inSlot);
}

}  // namespace vtb
