#pragma once

#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

#include <boost/function.hpp>

#include <utility>

namespace vtb {

/// Calls a function when it is posted: a step of a change that only the control side needs, in its place among those
/// that the render side gets.
class ControlMessage : public zedevirav::RealtimeMessage {
public:
    explicit ControlMessage(boost::function<void()> inFunction) : mFunction(std::move(inFunction)) {}
    Result ExecuteOnPost() override {
        mFunction();
        return kFinished;
    }

private:
    const boost::function<void()> mFunction;
};

}  // namespace vtb
