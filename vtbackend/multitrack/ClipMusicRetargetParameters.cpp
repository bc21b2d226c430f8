#include "vtbackend/multitrack/ClipMusicRetargetParameters.h"

#include "vtbackend/core/PropertyList.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/multitrack/ObjectCacheManager.h"

#include <boost/make_shared.hpp>

#include <optional>

namespace vtb {
namespace {

using vidavad::proplist::PropList;
using vidavad::utility::Guid;
using vtc::components::kMusicRetargetAnalysisDataGuid;
using vtc::components::kMusicRetargetResultsProperty;
using vtc::components::kMusicRetargetSegmentData;
using DataCache = ObjectCacheManager<ClipMusicRetargetParameters::DataPtr>;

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
    if (inParameters.sourceClipDuration == 0) return DataState::kInvalid;
    const std::optional<Guid> id = GetDataID(inClip);
    ClipMusicRetargetParameters::DataPtr data;
    if (!id || !DataCache::GetInstance().GetObjectCache(*id, data)) return DataState::kNone;
    return !data || data->IsValid() ? DataState::kValid : DataState::kInvalid;
}

}  // namespace

// ---- Parameters

ClipMusicRetargetParameters ClipMusicRetargetParameters::GetClipMusicRetargetParameters(ClipProperties inClip) {
    namespace keys = RetargetParameterKeys;
    using vidavad::proplist::utils::ReadRatio64;
    bool isThere = false;
    const PropList& list = inClip->GetProperty(kMusicRetargetParametersProperty, isThere);
    ClipMusicRetargetParameters parameters;
    list.GetValue(keys::kStartAtBeginning, parameters.startAtBeginning);
    list.GetValue(keys::kEndAtEnd, parameters.endAtEnd);
    list.GetValue(keys::kStretchExact, parameters.stretchExact);
    list.GetValue(keys::kEditLength, parameters.editLength);
    list.GetValue(keys::kMinimumLoopBeats, parameters.minimumLoopBeats);
    list.GetValue(keys::kTimbreWeight, parameters.timbreWeight);
    list.GetValue(keys::kChromaWeight, parameters.chromaWeight);
    list.GetValue(keys::kMaximumSlack, parameters.maximumSlack);
    list.GetValue(keys::kSplitIntoSegments, parameters.splitIntoSegments);
    list.GetValue(keys::kMusicRetargetingEnabled, parameters.musicRetargetingEnabled);
    ReadRatio64(list, keys::kSourceClipRangeStart, parameters.sourceClipRangeStart);
    ReadRatio64(list, keys::kSourceClipDuration, parameters.sourceClipDuration);
    ReadRatio64(list, keys::kTargetDuration, parameters.targetDuration);
    return parameters;
}

void ClipMusicRetargetParameters::SetClipMusicRetargetParameters(const ClipMusicRetargetParameters& inParameters,
                                                                 ClipProperties inClip) {
    namespace keys = RetargetParameterKeys;
    using vidavad::proplist::utils::WriteRatio64;
    PropList list;
    list.SetValue(keys::kStartAtBeginning, inParameters.startAtBeginning);
    list.SetValue(keys::kEndAtEnd, inParameters.endAtEnd);
    list.SetValue(keys::kStretchExact, inParameters.stretchExact);
    list.SetValue(keys::kEditLength, inParameters.editLength);
    list.SetValue(keys::kMinimumLoopBeats, inParameters.minimumLoopBeats);
    list.SetValue(keys::kTimbreWeight, inParameters.timbreWeight);
    list.SetValue(keys::kChromaWeight, inParameters.chromaWeight);
    list.SetValue(keys::kMaximumSlack, inParameters.maximumSlack);
    list.SetValue(keys::kSplitIntoSegments, inParameters.splitIntoSegments);
    list.SetValue(keys::kMusicRetargetingEnabled, inParameters.musicRetargetingEnabled);
    WriteRatio64(list, keys::kSourceClipRangeStart, inParameters.sourceClipRangeStart);
    WriteRatio64(list, keys::kSourceClipDuration, inParameters.sourceClipDuration);
    WriteRatio64(list, keys::kTargetDuration, inParameters.targetDuration);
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
    const Guid id = known ? *known : Guid::CreateUnique();
    DataCache::GetInstance().AddObjectCache(id, inData);
    PropList results = GetResultsProperty(*inClip);
    results.SetValue(kMusicRetargetAnalysisDataGuid, id.AsString());
    inClip->SetProperty(kMusicRetargetResultsProperty, results);
}

bool ClipMusicRetargetParameters::RemoveClipMusicRetargetData(ClipProperties inClip) {
    const std::optional<Guid> id = GetDataID(*inClip);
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
    const PropList results = GetResultsProperty(*inClip);
    const PropList* const segments = results.GetSubList(kMusicRetargetSegmentData);
    const auto read = boost::make_shared<vtc::components::MusicRetargetResults>();
    const bool isReadable = segments && vtc::components::MusicRetargetResults::ReadFromPropertyList(*segments, read);
    return isReadable ? read : nullptr;
}

void ClipMusicRetargetParameters::SetMusicRetargetResults(ClipProperties inClip, ResultsPtr inResults) {
    if (!inResults) return;
    PropList results = GetResultsProperty(*inClip);
    PropList& segments = *results.NewSubList(kMusicRetargetSegmentData);
    segments.Clear();
    vtc::components::MusicRetargetResults::WriteToPropertyList(inResults, segments);
    inClip->SetProperty(kMusicRetargetResultsProperty, results);
}

bool ClipMusicRetargetParameters::HasMusicRetargetResults(ClipProperties inClip) {
    const PropList results = GetResultsProperty(*inClip);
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
    return GetClipMusicRetargetParameters(inClip).musicRetargetingEnabled &&
           (!IsClipMusicRetargetDataInvalid(inClip) || HasMusicRetargetResults(inClip));
}

}  // namespace vtb
