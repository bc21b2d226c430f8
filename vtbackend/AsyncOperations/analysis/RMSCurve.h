#pragma once

#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

class PropertyList;

/// A level profile that can be stored with a document, a clip or anything else that has properties.
class RMSCurve : public dsp::RMSCurve {
public:
    explicit RMSCurve(const Ratio& inStart = 0, const Ratio& inIntegrationSize = 0)
        : dsp::RMSCurve(inStart, inIntegrationSize) {}
    explicit RMSCurve(const dsp::RMSCurve& inCurve) : dsp::RMSCurve(inCurve) {}

    void Serialize(const vidavad::utility::ImmutableString& inKey,
                   const boost::intrusive_ptr<PropertyList>& ioProperties) const;
    /// False, with the curve as it was, when there is none or some of it is missing or damaged.
    bool Deserialize(const vidavad::utility::ImmutableString& inKey,
                     const boost::intrusive_ptr<PropertyList>& inProperties);
    static void RemoveRMSCurveProperties(const vidavad::utility::ImmutableString& inKey,
                                         const boost::intrusive_ptr<PropertyList>& ioProperties);
};

}  // namespace vtb
