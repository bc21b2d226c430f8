/*
 * Stores the settings, the analysis id and the results of a music retarget in two properties of a
 * clip, and answers from them what can be done with it. The settings fill one property, written as
 * a whole; id and segments share the other, so changes to it read the list, alter one entry and
 * write the list back. The analysis itself lies in a cache under the id, where clips with the same
 * id find the same object. GetDataState combines duration, id and cache into one state, on which
 * the readiness questions build.
 */
#include "vtbackend/multitrack/ClipMusicRetargetParameters.h"

#include "vtbackend/core/PropertyList.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/multitrack/ObjectCacheManager.h"

#include <boost/make_shared.hpp>

#include <optional>
#include <type_traits>

namespace vtb {
namespace {

using vidavad::proplist::PropList;
using vidavad::utility::Guid;
using vtc::components::kMusicRetargetAnalysisDataGuid;
using vtc::components::kMusicRetargetResultsProperty;
using vtc::components::kMusicRetargetSegmentData;
using DataCache = ObjectCacheManager<ClipMusicRetargetParameters::DataPtr>;

/// Each field with its key, in the order in which they are stored.
template <class Parameters, class Visitor>
void VisitFields(Parameters& ioParameters, Visitor inVisitor) {
    namespace keys = RetargetParameterKeys;
    // Reading and writing both go through this list, so a field added here is covered in both
    // directions, and one left out is silently lost on storing.
    inVisitor(keys::kStartAtBeginning, ioParameters.startAtBeginning);
    inVisitor(keys::kEndAtEnd, ioParameters.endAtEnd);
    inVisitor(keys::kStretchExact, ioParameters.stretchExact);
    inVisitor(keys::kEditLength, ioParameters.editLength);
    inVisitor(keys::kMinimumLoopBeats, ioParameters.minimumLoopBeats);
    inVisitor(keys::kTimbreWeight, ioParameters.timbreWeight);
    inVisitor(keys::kChromaWeight, ioParameters.chromaWeight);
    inVisitor(keys::kMaximumSlack, ioParameters.maximumSlack);
    inVisitor(keys::kSplitIntoSegments, ioParameters.splitIntoSegments);
    inVisitor(keys::kMusicRetargetingEnabled, ioParameters.musicRetargetingEnabled);
    inVisitor(keys::kSourceClipRangeStart, ioParameters.sourceClipRangeStart);
    inVisitor(keys::kSourceClipDuration, ioParameters.sourceClipDuration);
    inVisitor(keys::kTargetDuration, ioParameters.targetDuration);
}

// An absent property is not told apart from a list without the entry sought. The list is a copy:
// changes reach the clip through SetProperty.
PropList GetResultsProperty(const PropertyList& inClip) {
    bool isThere = false;
    return inClip.GetProperty(kMusicRetargetResultsProperty, isThere);
}

std::optional<Guid> GetDataID(const PropertyList& inClip) {
    vidavad::UTF16String id;
    if (!GetResultsProperty(inClip).GetValue(kMusicRetargetAnalysisDataGuid, id)) return std::nullopt;
    return Guid::StringToGUID(id);
}

/// False when the results had no such entry.
bool RemoveFromResults(PropertyList& ioClip, const char* inKey) {
    PropList results = GetResultsProperty(ioClip);
    if (!results.RemoveValue(inKey)) return false;
    ioClip.SetProperty(kMusicRetargetResultsProperty, results);
    return true;
}

enum class DataState { kNone, kValid, kInvalid };

DataState GetDataState(const PropertyList& inClip, const ClipMusicRetargetParameters& inParameters) {
    // A duration of 0 decides before the cache is asked, so it gives kInvalid even for a clip that
    // has no analysis.
    if (inParameters.sourceClipDuration == 0) return DataState::kInvalid;
    const std::optional<Guid> id = GetDataID(inClip);
    ClipMusicRetargetParameters::DataPtr data;
    // An id alone is not enough: when the cache has no object for it, the state is kNone, as for a
    // clip without an id.
    if (!id || !DataCache::GetInstance().GetObjectCache(*id, data)) return DataState::kNone;
    // A null analysis can be cached too, and counts as valid.
    return !data || data->IsValid() ? DataState::kValid : DataState::kInvalid;
}

}  // namespace

// ---- Parameters

ClipMusicRetargetParameters ClipMusicRetargetParameters::GetClipMusicRetargetParameters(ClipProperties inClip) {
    bool isThere = false;
    const PropList& list = inClip->GetProperty(kMusicRetargetParametersProperty, isThere);
    ClipMusicRetargetParameters parameters;
    VisitFields(parameters, [&list](const vidavad::UTF8String& inKey, auto& outField) {
        // decltype of a reference parameter keeps the reference, so the comparison has to name
        // Ratio&; plain Ratio would not match, and ratios would go to GetValue.
        if constexpr (std::is_same_v<decltype(outField), Ratio&>)
            vidavad::proplist::utils::ReadRatio64(list, inKey, outField);
        else
            list.GetValue(inKey, outField);
    });
    return parameters;
}

void ClipMusicRetargetParameters::SetClipMusicRetargetParameters(const ClipMusicRetargetParameters& inParameters,
                                                                 ClipProperties inClip) {
    // Starting from an empty list replaces the whole property, so entries under other keys do not
    // survive.
    PropList list;
    VisitFields(inParameters, [&list](const vidavad::UTF8String& inKey, const auto& inField) {
        if constexpr (std::is_same_v<decltype(inField), const Ratio&>)
            vidavad::proplist::utils::WriteRatio64(list, inKey, inField);
        else
            list.SetValue(inKey, inField);
    });
    inClip->SetProperty(kMusicRetargetParametersProperty, list);
}

// ---- Analysis

ClipMusicRetargetParameters::DataPtr ClipMusicRetargetParameters::GetClipMusicRetargetData(ClipProperties inClip) {
    DataPtr data;
    if (const std::optional<Guid> id = GetDataID(*inClip)) DataCache::GetInstance().GetObjectCache(*id, data);
    return data;
}

void ClipMusicRetargetParameters::SetClipMusicRetargetData(DataPtr inData, ClipProperties inClip) {
    const std::optional<Guid> known = GetDataID(*inClip);
    // A known id is kept, so copies of the clip that name it get the new analysis as well; a new
    // id would cut them off.
    const Guid id = known ? *known : Guid::CreateUnique();
    // The analysis is in the cache before the property names it, so a lookup set off by the change
    // finds it.
    DataCache::GetInstance().AddObjectCache(id, inData);
    PropList results = GetResultsProperty(*inClip);
    results.SetValue(kMusicRetargetAnalysisDataGuid, id.AsString());
    inClip->SetProperty(kMusicRetargetResultsProperty, results);
}

std::shared_ptr<const void> ClipMusicRetargetParameters::HoldClipMusicRetargetData(const PropertyList& inClip) {
    const std::optional<Guid> id = GetDataID(inClip);
    return id ? DataCache::GetInstance().Hold(*id) : nullptr;
}

bool ClipMusicRetargetParameters::RemoveClipMusicRetargetData(ClipProperties inClip) {
    const std::optional<Guid> id = GetDataID(*inClip);
    // Copies of the clip keep their id, but the cache no longer has an object for it and their
    // lookups return null.
    const bool wasInMemory = id && DataCache::GetInstance().RemoveObjectCache(*id);
    RemoveFromResults(*inClip, kMusicRetargetAnalysisDataGuid);
    return wasInMemory;
}

bool ClipMusicRetargetParameters::HasValidClipMusicRetargetData(ClipProperties inClip) {
    return GetDataState(*inClip, GetClipMusicRetargetParameters(inClip)) == DataState::kValid;
}

bool ClipMusicRetargetParameters::IsClipMusicRetargetDataInvalid(ClipProperties inClip) {
    return GetDataState(*inClip, GetClipMusicRetargetParameters(inClip)) == DataState::kInvalid;
}

// ---- Results

ClipMusicRetargetParameters::ResultsPtr ClipMusicRetargetParameters::GetMusicRetargetResults(ClipProperties inClip) {
    // segments points into this copy, which must therefore live until reading is done.
    const PropList results = GetResultsProperty(*inClip);
    const PropList* const segments = results.GetSubList(kMusicRetargetSegmentData);
    const auto read = boost::make_shared<vtc::components::MusicRetargetResults>();
    const bool isReadable = segments && vtc::components::MusicRetargetResults::ReadFromPropertyList(*segments, read);
    return isReadable ? read : nullptr;
}

void ClipMusicRetargetParameters::SetMusicRetargetResults(ClipProperties inClip, ResultsPtr inResults) {
    // Null does not clear earlier results; RemoveMusicRetargetResults does that.
    if (!inResults) return;
    PropList results = GetResultsProperty(*inClip);
    PropList& segments = *results.NewSubList(kMusicRetargetSegmentData);
    segments.Clear();
    vtc::components::MusicRetargetResults::WriteToPropertyList(inResults, segments);
    inClip->SetProperty(kMusicRetargetResultsProperty, results);
}

bool ClipMusicRetargetParameters::HasMusicRetargetResults(ClipProperties inClip) {
    const PropList results = GetResultsProperty(*inClip);
    // Asks for the entry alone, not whether it can be read, so this may be true where
    // GetMusicRetargetResults returns null.
    return results.GetSubList(kMusicRetargetSegmentData) != nullptr;
}

bool ClipMusicRetargetParameters::RemoveMusicRetargetResults(ClipProperties inClip) {
    return RemoveFromResults(*inClip, kMusicRetargetSegmentData);
}

// ---- What can be done

bool ClipMusicRetargetParameters::IsReadyForRetargeting(ClipProperties inClip) {
    return GetClipMusicRetargetParameters(inClip).musicRetargetingEnabled && HasValidClipMusicRetargetData(inClip);
}

bool ClipMusicRetargetParameters::IsRetargetedOrReadyForRetargeting(ClipProperties inClip) {
    // Example: enabled, duration -1 and no analysis give true here but false in
    // IsReadyForRetargeting, since kNone is neither valid nor invalid. With an invalid analysis,
    // stored results still make it true.
    return GetClipMusicRetargetParameters(inClip).musicRetargetingEnabled &&
           (!IsClipMusicRetargetDataInvalid(inClip) || HasMusicRetargetResults(inClip));
}

}  // namespace vtb
