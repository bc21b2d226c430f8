/// Ids of the native format handlers, and timecode texts.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <utility>

namespace vtcore::utility {

vidavad::utility::Guid GetNativeHandlerID(int inIndex);  // 0 to 12, fixed and distinct
bool SupportsSharpSymbol();                              // true

/// A function that whoever has been given it can call, until it is cancelled.
template <class Function>
class CancelableCallback : public vidavad::utility::RefCountedObject {
public:
    explicit CancelableCallback(Function inFunction) : mFunction(std::move(inFunction)) {}
    void Cancel() { mFunction = Function(); }
    template <class... A>
    void operator()(A&&... a) const {
        if (mFunction) mFunction(std::forward<A>(a)...);
    }

private:
    Function mFunction;
};

enum TimecodeFormat : std::int32_t {
    kTimecode_Decimal = 0,
    kTimecode_Samples = 1,
    kTimecode_Frames = 2,
    kTimecode_2997 = 3,
    kTimecode_2997Drop = 4,
    kTimecode_5994 = 12,
    kTimecode_5994Drop = 13,
    kTimecode_23976 = 14
};
struct BeatInfo;  // callers pass null
bool ConvertSamplesToTimecode(vidavad::UTF16String& outText, std::int64_t inPosition, std::int32_t inSampleRate,
                              TimecodeFormat, std::int32_t inFrameRate, const BeatInfo*, bool);
bool ConvertTimecodeToSamples(std::int64_t& outPosition, const vidavad::UTF16String&, TimecodeFormat,
                              std::int32_t inSampleRate, std::int32_t inFrameRate, const BeatInfo*, bool);

}  // namespace vtcore::utility
