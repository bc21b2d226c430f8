#include "vtbackend/AsyncOperations/processing/FrequencyBandSplitterOperation.h"

#include "vtbackend/AsyncOperations/processing/OfflineReader.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/queues/EndOfRun.h"

#include <algorithm>
#include <utility>

namespace vtb {

FrequencyBandSplitterOperation::FrequencyBandSplitterOperation(
    const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect,
    const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription,
    AudioSourceSequence::Ptr inDocument, const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
    std::int64_t inLength, bool inIsSpectral)
    : AudioOfflineProcessRenderOperation(inEffect, inProgressDescription, inGeneralDescription, std::move(inDocument),
                                         inChannels, inStart, inLength, inIsSpectral, {}) {}

void FrequencyBandSplitterOperation::DoProcess() {
    std::vector<boost::intrusive_ptr<vtc::DefaultOfflineWriter>> writers;
    const EndOfRun end([&] {
        for (const auto& writer : writers) writer->SetOpenToWrite(false);
        EndEffect();
    });
    PrepareEffect();
    auto* const splitter = dynamic_cast<vtc::components::FrequencyBandSplitter*>(&GetEffect());
    if (!splitter) return;

    const int block = GetPullBlockSize();
    const std::size_t channelCount = GetChannels().size();
    splitter->GetBandNames(mBandNames);
    for (std::size_t band = 0; band < mBandNames.size(); ++band) writers.push_back(CreateWriter());
    const boost::intrusive_ptr<OfflineReader> reader(
        new OfflineReader(GetChannels(), GetStart(), GetProcessLength(), IsSpectral(), {}));
    splitter->SetOfflineInput(reader);
    splitter->SetBandOutputs({writers.begin(), writers.end()});
    CheckEffectChannels();
    GetResult().SetStart(0);  // the bands have positions of their own
    splitter->StartOfflineProcessing(GetStart(), GetLength());

    dsp::AudioBuffer buffer(static_cast<std::uint32_t>(channelCount), static_cast<std::uint32_t>(block));
    float* const* const channels = buffer.GetBuffersAsFloats();
    const std::int64_t length = GetLength();
    std::int64_t done = 0;
    const auto write = [&](std::int64_t inCount) {
        GetResult().Write(done, inCount, channels);
        done += inCount;
    };
    for (std::size_t band = 0; band < writers.size(); ++band) {
        const std::int64_t bandEnd = static_cast<std::int64_t>(band + 1) * length;
        while (!mCancelRequested) {
            const std::int64_t count = writers[band]->GetAudio(channels, channelCount, block);
            if (reader->HasFailed()) throw AsyncOperationException(CreateAudioReadError());
            if (count < 1 && splitter->IsBandFinished(band)) break;
            if (const std::int64_t used = std::min(count, bandEnd - done); used > 0) write(used);
            const float percent = length > 0 ? static_cast<float>(done) * 100.0f / static_cast<float>(length) : 0.0f;
            SetProgress(percent / static_cast<float>(writers.size()));
        }
        for (std::size_t i = 0; i < channelCount; ++i)
            vuridevideraz::utility::Zero(static_cast<std::size_t>(block), channels[i]);
        while (done < bandEnd) write(std::min<std::int64_t>(bandEnd - done, block));
    }
    if (!writers.empty()) SetStartAdjust(writers.front()->GetStartAdjust());
    if (!mCancelRequested) SetProgress(100.0f);
}

void FrequencyBandSplitterOperation::GetBandData(std::int64_t inBand, AudioSelection& ioSelection) {
    const std::int64_t offset = inBand * GetLength();
    const std::int64_t count = std::min(GetLength(), GetResult().GetFrameCount() - offset);
    if (inBand < 0 || count < 1) return;
    ClampStartAdjust();
    std::vector<pk::PeakChannel::Ptr> peaks;
    GetResult().SetStart(0);
    for (const pk::PeakChannel::Ptr& channel : GetResult().GetPeakChannels()) {
        peaks.emplace_back(new pk::PeakChannel(channel->GetRange(offset, count)));
        peaks.back()->SetStartOffset(0);
    }
    ioSelection = AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(
        AudioSourceBlock::CreateBlocksFromMultiChannelSource(0, count, offset, GetResult().GetFile()), peaks,
        GetResult().GetFormat());
    MapSelectionToChannelGroup(GetChannels(), ioSelection, false);
}

}  // namespace vtb
