/*
 * Translates saved effect ids through one static table and rewraps a plug-in's preset chunk to go
 * with the new id. Ids that the table doesn't hold pass through unchanged, so a caller can map an
 * id without testing it first.
 */
#include "vtbackend/MixingEngine/effects/Effects.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <vector>

namespace vtb::effects {

using vidavad::UTF16String;
using namespace lumaudiofilters;

namespace {

// Plug-in ids are "2:", the maker's four-letter code as a decimal number, and the effect's name, or "3:" and a class
// id.
const std::map<UTF16String, UTF16String>& GetIDMap() {
    // Built on the first call, and only once even if several threads arrive together.
    static const std::map<UTF16String, UTF16String> map = {
        {u"2:1517175108 AnalogDelay", kPartnerAnalogDelayID},
        {u"2:1517175622 ChorusFlanger", kPartnerChorusFlangerID},
        {u"2:1517175634 ConvolutionReverb", kPartnerConvolutionReverbID},
        {u"2:1517175108 DeEsser", kPartnerDeEsserID},
        {u"2:1517175108 DeHummer", kPartnerDeHummerID},
        {u"2:1517176659 GuitarSuite", kPartnerGuitarSuiteID},
        {u"2:1517178179 MultiBandCompressor", kPartnerMultiBandCompressorID},
        {u"2:1517178984 Phaser", kPartnerPhaserID},
        {u"2:1517179725 SimpleMastering", kPartnerSimpleMasteringID},
        {u"2:1517179715 SingleBandCompressor", kPartnerSingleBandCompressorID},
        {u"2:1517175634 SurroundReverb", kPartnerSurroundReverbID},
        {u"2:1517179971 TubeModeledCompressor", kPartnerTubeModeledCompressorID},
        {u"2:1517180485 VocalEnhancer", kPartnerVocalEnhancerID},
        {u"2:1517180755 Distortion", kPartnerDistortionID},
        {u"3:24e81ecf 935d4253 26f4e4c3 3a945a38", u"3:24e81ecf 935d4253 26f4e4c3 3a945a38"},  // is one, keeps its id
        {kHardLimiterIDLegacy, kHardLimiterID}};
    return map;
}

// Shifting, unlike a copy of the memory, gives the same eight bytes on any host: 3 becomes 3 and
// seven zeros.
void AppendLittleEndian(std::vector<std::uint8_t>& ioBytes, std::uint64_t inValue) {
    for (int shift = 0; shift < 64; shift += 8) ioBytes.push_back(static_cast<std::uint8_t>(inValue >> shift));
}

}  // namespace

UTF16String GetMappedPartnerFilterID(const UTF16String& inID) {
    const auto found = GetIDMap().find(inID);
    return found == GetIDMap().end() ? inID : found->second;
}

bool IsBuildInThirdPartyEffect(const UTF16String& inID) {
    // Searches both columns, so an id that has already been mapped counts as well. The map is
    // sorted by the old ids only, hence the linear scan.
    return std::any_of(GetIDMap().begin(), GetIDMap().end(),
                       [&](const auto& row) { return row.first == inID || row.second == inID; });
}

// | length, u64 | length, u64 | chunk | chunk |, little-endian
void ConvertPresetDataForMappedPartner(lumaudiofilterhost::PresetData& ioPreset) {
    std::vector<std::uint8_t> chunk, converted;
    // Without a chunk the preset stays untouched. An empty chunk is still converted, to two
    // lengths of zero.
    if (!ioPreset.GetChunkData(chunk)) return;
    // n bytes become 16 + 2n. Nothing marks the result as converted, so a second call would wrap
    // it again: 3 bytes become 22, then 60.
    for (int i = 0; i < 2; ++i) AppendLittleEndian(converted, chunk.size());
    for (int i = 0; i < 2; ++i) converted.insert(converted.end(), chunk.begin(), chunk.end());
    ioPreset.SetChunkData(converted);
}

}  // namespace vtb::effects
