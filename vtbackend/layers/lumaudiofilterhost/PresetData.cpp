/*
 * Reads and writes the fields of a preset in a property list that belongs to the caller.
 * PresetData holds just a pointer to that list, so the list must outlive it, and what is set here
 * is at once in the caller's list. Type, parameters, chunk and custom data lie under keys of their
 * own, so a preset can carry several of them side by side.
 */
#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include <utility>

namespace lumaudiofilterhost {

using vidavad::proplist::PropList;

namespace {
constexpr const char *kVersionKey = "Version", *kTypeKey = "PresetType", *kCustomDataKey = "CustomData",
                     *kParametersKey = "Parameters", *kChunkKey = "Chunk", *kChunkLengthKey = "ChunkLength";
constexpr std::size_t kBytesPerWord = 4;
}  // namespace

PresetData::PresetData(PropList& ioList) : mList(&ioList) {}

void PresetData::Clear() {
    mList->Clear();
}

float PresetData::GetVersion() const {
    float version = 0.0f;
    mList->GetValue(kVersionKey, version);
    return version;
}

void PresetData::SetVersion(float inVersion) {
    mList->SetValue(kVersionKey, inVersion);
}

std::int32_t PresetData::GetPresetType() const {
    std::int32_t type = -1;
    mList->GetValue(kTypeKey, type);
    return type;
}

void PresetData::SetPresetType(std::int32_t inType) {
    mList->SetValue(kTypeKey, inType);
}

PropList* PresetData::GetCustomData() {
    return mList->NewSubList(kCustomDataKey);
}

const PropList* PresetData::GetCustomData() const {
    // Even in a const method mList points to a list that can be changed; as_const picks the lookup
    // that only reads.
    return std::as_const(*mList).GetSubList(kCustomDataKey);
}

std::vector<float> PresetData::GetParameterList() const {
    std::vector<float> values;
    mList->GetValue(kParametersKey, values);
    return values;
}

void PresetData::SetParameterList(const std::vector<float>& inValues) {
    mList->SetValue(kParametersKey, inValues);
}

// Lists hold no bytes: a chunk is stored as its length and little-endian words, the last one filled up with zeros.
bool PresetData::GetChunkData(std::vector<std::uint8_t>& outBytes) const {
    std::uint64_t length = 0;
    std::vector<std::uint32_t> words;
    if (!mList->GetValue(kChunkLengthKey, length) || !mList->GetValue(kChunkKey, words)) return false;
    // Two words hold at most 8 bytes, so a stored length of 9 is refused. This comes before the
    // resize, so outBytes keeps its contents on failure.
    if (length > words.size() * kBytesPerWord) return false;
    outBytes.resize(length);
    for (std::size_t i = 0; i < outBytes.size(); ++i)
        outBytes[i] = static_cast<std::uint8_t>(words[i / kBytesPerWord] >> (8 * (i % kBytesPerWord)));
    return true;
}

void PresetData::SetChunkData(const std::vector<std::uint8_t>& inBytes) {
    // Rounds up: the bytes 1, 2, 3, 4, 5 take two words, 0x04030201 and 0x00000005. The stored
    // length tells the fifth byte from the three zeros behind it.
    std::vector<std::uint32_t> words((inBytes.size() + kBytesPerWord - 1) / kBytesPerWord);
    for (std::size_t i = 0; i < inBytes.size(); ++i)
        words[i / kBytesPerWord] |= static_cast<std::uint32_t>(inBytes[i]) << (8 * (i % kBytesPerWord));
    mList->SetValue(kChunkLengthKey, static_cast<std::uint64_t>(inBytes.size()));
    mList->SetValue(kChunkKey, words);
}

// Copies the contents of the list, not the pointer: both presets stay with their own lists.
void PresetData::CopyFrom(const PresetData& inOther) {
    *mList = *inOther.mList;
}

bool PresetData::operator==(const PresetData& inOther) const {
    return *mList == *inOther.mList;
}

}  // namespace lumaudiofilterhost
