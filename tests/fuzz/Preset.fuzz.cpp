/// Effects racks out of preset files.
#include "fuzz/Fuzzer.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <fstream>
#include <iterator>

using lumaudiofilterhost::PresetData;
using vidavad::proplist::PropList;

namespace {

vtb::AudioFilterComponentRack::Ptr MakeRack() {
    // Static, so that the effect is installed once, before the first rack is made, and stays for
    // all later ones.
    static const test::TestFilter::Installation sInstallation;
    return new vtb::AudioFilterComponentRack(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
}

}  // namespace

std::vector<std::string> fuzz::MakeSamples() {
    const auto rack = MakeRack();
    rack->SetSlotEffect(3, test::TestFilter::kID, true, nullptr);
    PropList list;
    PresetData preset(list);
    rack->SaveSettings(preset);
    vidavad::proplist::utils::SavePropList(vidavad::filesupport::File(u"sample.xml"), list);
    std::ifstream file("sample.xml");
    const std::string good(std::istreambuf_iterator<char>(file), {});
    std::string damaged = good;  // its values once threw when they were asked for
    for (std::size_t value = 0; (value = damaged.find("<f32 ", value)) != damaged.npos;) {
        const std::size_t end = damaged.find("</f32>", value);
        const std::size_t key = damaged.find('>', value);
        // Turns <f32 key="a">0.5</f32> into <json key="a">{</json>: the attributes stay up to and
        // with their '>', and the value becomes JSON that breaks off. The new text holds no "<f32
        // ", so the search moves on to the next value.
        damaged.replace(value, end + 6 - value, "<json " + damaged.substr(value + 5, key - value - 4) + "{</json>");
    }
    return {good, damaged};
}

void fuzz::Read(const std::string&, const std::u16string& inPath) {
    PropList list;
    // Each input gets a rack of its own, so no settings are left over from the one before.
    if (vidavad::proplist::utils::LoadPropList(inPath, list)) MakeRack()->LoadSettings(PresetData(list));
}
