/*
 * Turns engine values into forms that scripts can hold: exact numbers, clip ids, and effect names
 * or ids. The three effect functions share one linear search, which is told by a getter what to
 * compare.
 */
#include "vtbackend/Scripting/Utility.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumscripting/ScriptValues.h"
#include "vtbackend/multitrack/Clip.h"

#include <algorithm>

namespace vts::dom::utility {

namespace {

using lumaudiofilterhost::AudioFilterDescriptor;
using vidavad::UTF16String;

constexpr std::int64_t kLargestExactInteger = std::int64_t(1) << 53;

// The pointer belongs to the manager's list and is not owned by the caller. If several effects
// match, the first one wins.
template <class Getter>
const AudioFilterDescriptor* FindEffect(Getter inGetter, const UTF16String& inText) {
    const auto& effects = lumaudiofilterhost::AudioFilterDescriptorManager::GetInstance();
    const auto found = std::find_if(effects.InfoBegin(), effects.InfoEnd(),
                                    [&](const auto& inEffect) { return ((*inEffect).*inGetter)() == inText; });
    return found == effects.InfoEnd() ? nullptr : found->get();
}

}  // namespace

double ConvertInt64ToDouble(std::int64_t inValue) {
    if (inValue > kLargestExactInteger)
        throw lumscripting::ScriptException(lumscripting::ScriptExceptionType::kNumberTooLarge);
    return static_cast<double>(inValue);
}

// The new id is stored in the clip itself, so later calls return the same one. The clip must not
// be null.
vidavad::utility::Guid GetAudioClipID(const boost::intrusive_ptr<vtb::Clip>& inClip) {
    if (inClip->GetUID().IsNull()) inClip->SetUID(vidavad::utility::Guid::CreateUnique());
    return inClip->GetUID();
}

UTF16String GetComponentID(const UTF16String& inName) {
    const AudioFilterDescriptor* effect = FindEffect(&AudioFilterDescriptor::GetName, inName);
    return effect ? effect->GetUniqueID() : UTF16String();
}

UTF16String GetComponentName(const UTF16String& inID) {
    const AudioFilterDescriptor* effect = FindEffect(&AudioFilterDescriptor::GetUniqueID, inID);
    return effect ? effect->GetName() : UTF16String();
}

bool IsComponentID(const UTF16String& inID) {
    return FindEffect(&AudioFilterDescriptor::GetUniqueID, inID) != nullptr;
}

}  // namespace vts::dom::utility
