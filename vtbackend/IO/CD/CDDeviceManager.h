#pragma once

#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

/// The drives of this machine, as they were found by the last search.
class CDDeviceManager : public vidavad::utility::RefCountedObject {
public:
    virtual std::uint32_t GetDeviceCount() const = 0;
    virtual vidavad::UTF16String GetDeviceName(std::uint32_t inIndex, bool inWithLetter) const = 0;
    /// Null without a drive of that index, or without a disc in it.
    virtual boost::intrusive_ptr<CDDevice> OpenDevice(std::uint32_t inIndex) = 0;
    virtual void Refresh() = 0;
};

}  // namespace vtb
