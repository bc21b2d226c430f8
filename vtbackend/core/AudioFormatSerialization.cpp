/*
 * Writes an audio format into a property list as flat keys and reads it back. The channel layout
 * is stored without a count, as numbered keys whose first missing number marks the end. Writing
 * therefore has to clear higher numbers that the list still holds, and reading changes the format
 * only once the rate and the type are both found.
 */
#include "vtbackend/core/AudioFormatSerialization.h"

namespace vtb {

using namespace zodedezezuriz;
using vidavad::UTF8String;
using vidavad::proplist::PropList;

namespace {

constexpr char kSampleRateKey[] = "SampleRate";
constexpr char kSampleTypeKey[] = "SampleType";

UTF8String ChannelKey(std::size_t inIndex) {
    return "Channel_" + std::to_string(inIndex);
}

}  // namespace

void AudioFormat_SerializeOut(const AudioFormat& inFormat, PropList& ioList) {
    ioList.SetValue(kSampleRateKey, inFormat.GetSampleRate());
    ioList.SetValue(kSampleTypeKey, static_cast<std::uint32_t>(inFormat.GetSampleType()));
    const AudioChannelLayout& layout = inFormat.GetChannelLayout();
    for (std::size_t i = 0; i < layout.size(); ++i)
        ioList.SetValue(ChannelKey(i), static_cast<std::uint32_t>(layout[i].label));
    // A list that held six channels and now takes two loses Channel_2 to Channel_5 here; otherwise
    // a reader would take them for channels of the new format.
    for (std::size_t i = layout.size(); ioList.RemoveValue(ChannelKey(i)); ++i) continue;  // of a format before
}

bool AudioFormat_SerializeIn(const PropList& inList, AudioFormat& outFormat) {
    std::int32_t rate = 0;
    std::uint32_t type = 0;
    if (!inList.GetValue(kSampleRateKey, rate) || !inList.GetValue(kSampleTypeKey, type)) return false;

    AudioChannelLayout layout;
    // The number of labels read so far is also the number of the next key.
    for (std::uint32_t label = 0; inList.GetValue(ChannelKey(layout.size()), label);)
        layout.push_back(static_cast<AudioChannelLabel>(label));
    outFormat.SetSampleRate(rate);
    outFormat.SetSampleType(static_cast<AudioSampleType>(type));
    outFormat.SetChannelLayout(layout);
    return true;
}

}  // namespace vtb
