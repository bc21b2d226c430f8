/// The form in which documents and virtual files store an audio format: "SampleRate", "SampleType", and the channel
/// labels under "Channel_0", "Channel_1" and so on.
#pragma once

#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

namespace vtb {

void AudioFormat_SerializeOut(const zodedezezuriz::AudioFormat& inFormat, vidavad::proplist::PropList& ioList);
/// False, with the format as it was, without rate or type. Channels end at the first missing number.
bool AudioFormat_SerializeIn(const vidavad::proplist::PropList& inList, zodedezezuriz::AudioFormat& outFormat);

}  // namespace vtb
