/*
 * Converts blocks of samples between channel layouts by choosing a table of gains, one row for
 * each output and one column for each input, and applying it. The public functions check the
 * channel counts, pick the rows from fixed levels, a 5.1 fold, an average or the label matrix, and
 * hand them to Mix. Mix computes all outputs in the caller's scratch before it copies them out,
 * which is what lets inputs and outputs share buffers. When the counts don't suit a function, it
 * returns and leaves the outputs untouched.
 */
#include "vtbackend/AsyncOperations/conversion/ChannelConversion.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <algorithm>
#include <optional>

namespace vtb {

using zodedezezuriz::AudioChannelLayout;

namespace {

/// What one output takes of each input.
using MixRow = std::vector<float>;

/// One output, made beside them all: a later output may still need the input that lies under it.
void MixInto(std::vector<float>& outSamples, const ChannelBuffers& inInputs, const MixRow& inRow,
             std::int64_t inCount) {
    using namespace vuridevideraz::utility;
    const auto count = static_cast<std::size_t>(inCount);
    // The scratch only grows, so later blocks of the same size or smaller need no allocation. What
    // lies beyond the count is left from earlier blocks.
    outSamples.resize(std::max(outSamples.size(), count));
    bool isFirst = true;
    for (std::size_t i = 0; i < inRow.size(); ++i) {
        // Inputs without a share are skipped before isFirst is looked at, so the first one that
        // counts overwrites the old samples and the others add to it. For a row of 0, 0.5, 0.5 the
        // second input overwrites and the third adds.
        if (inRow[i] == 0.0f) continue;
        if (isFirst)
            MulConstant(count, inInputs[i], inRow[i], outSamples.data());
        else
            AddConstantProduct(count, inInputs[i], inRow[i], outSamples.data());
        isFirst = false;
    }
    // With no gain in the row nothing has been written yet, and the scratch may still hold an
    // earlier block.
    if (isFirst) SilenceUtils::FillBufferWithNoise(outSamples.data(), inCount, false);
}

void Mix(const ChannelBuffers& inInputs, const ChannelBuffers& inOutputs, const std::vector<MixRow>& inRows,
         std::int64_t inCount, ChannelScratch& ioScratch) {
    // A negative count would turn into a huge one when cast to size_t.
    if (inCount < 1) return;
    ioScratch.resize(std::max(ioScratch.size(), inRows.size()));
    for (std::size_t i = 0; i < inRows.size(); ++i) MixInto(ioScratch[i], inInputs, inRows[i], inCount);
    // Copying waits until all rows are done. If left and right were swapped in place row by row,
    // the second row would read the first one's result, and both would end up with the same
    // channel.
    for (std::size_t i = 0; i < inRows.size(); ++i)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), ioScratch[i].data(), inOutputs[i]);
}

/// Channels without a label take those that so many channels usually have, when the target has labels at all.
AudioChannelLayout LabelLike(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget) {
    AudioChannelLayout labels = inSource;
    // Six channels without labels, for example, get the default labels for six, by which the 5.1
    // fold can then tell them apart. If the target has no labels either, the source stays as it
    // is.
    if (HasChannelLabel(labels, zodedezezuriz::kAudioChannelLabel_Discrete) && HasChannelLabeling(inTarget)) {
        ReplaceDiscreteLabelsWithDestinationLayoutLabels(
            labels,
            zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(labels.size())));
    }
    return labels;
}

std::vector<MixRow> GetMatrix(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget) {
    std::vector<MixRow> rows;
    for (const auto& row : ComputeChannelConversionMatrix(inSource, inTarget))
        rows.emplace_back(row.begin(), row.end());
    return rows;
}

/// Mono and stereo are heard from the left and right speakers at their levels.
std::vector<MixRow> GetUpmix(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget, float inFirstLevel,
                             float inSecondLevel) {
    // The two levels apply to one or two inputs only; from three on the gains come from the
    // labels.
    if (inSource.size() > 2) return GetMatrix(inSource, inTarget);
    std::vector<MixRow> rows(inTarget.size(), MixRow(inSource.size()));
    // With one input, front and back of a row are the same element, so mono reaches both speakers.
    // A target without these labels uses its first two outputs, which is why it needs at least
    // two. Rows of the other speakers stay zero and come out silent.
    rows[FindSpeaker(inTarget, zodedezezuriz::kAudioChannelLabel_Left).value_or(0)].front() = inFirstLevel;
    rows[FindSpeaker(inTarget, zodedezezuriz::kAudioChannelLabel_Right).value_or(1)].back() = inSecondLevel;
    return rows;
}

}  // namespace

void UpmixChannels(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource, const ChannelBuffers& inOutputs,
                   const AudioChannelLayout& inTarget, std::int64_t inCount, float inFirstLevel, float inSecondLevel,
                   ChannelScratch& ioScratch) {
    const std::size_t sources = inSource.size(), targets = inTarget.size();
    // At least one source is required, as GetUpmix takes the front and back of rows that are as
    // long as the source.
    if (sources < 1 || targets <= sources || inInputs.size() < sources || inOutputs.size() < targets) return;
    // Other numbers of outputs go by the matrix, where the levels have no effect.
    if (targets == 2 || targets == 6)
        Mix(inInputs, inOutputs, GetUpmix(inSource, inTarget, inFirstLevel, inSecondLevel), inCount, ioScratch);
    else
        ConvertChannelsByMatrix(inInputs, inSource, inOutputs, inTarget, inCount, ioScratch);
}

void DownmixChannels(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource,
                     const ChannelBuffers& inOutputs, const AudioChannelLayout& inTarget, std::int64_t inCount,
                     float inFirstLevel, float inSecondLevel, ChannelScratch& ioScratch) {
    const std::size_t sources = inSource.size(), targets = inTarget.size();
    if (targets < 1 || sources <= targets || inInputs.size() < sources || inOutputs.size() < targets) return;

    const auto source = zodedezezuriz::AudioFormat::CreateAudioFormat(LabelLike(inSource, inTarget), 0);
    std::vector<MixRow> rows;
    // This comes before the fold, so stereo to mono goes by the caller's levels; the other ways
    // down ignore them.
    if (targets == 1 && sources == 2) {
        rows = {{inFirstLevel, inSecondLevel}};
    } else if (const auto folded = targets <= 2 ? Fold51(source, targets == 1) : std::nullopt) {
        rows = *folded;
    } else if (targets == 1) {
        // No fold was found, so all inputs count equally: four channels holding 1, 2, 4 and 8 give
        // 15 / 4 = 3.75.
        rows = {MixRow(sources, 1.0f / static_cast<float>(sources))};
    } else {
        // The layout is passed as it came, because ConvertChannelsByMatrix does its own labelling.
        return ConvertChannelsByMatrix(inInputs, inSource, inOutputs, inTarget, inCount, ioScratch);
    }
    Mix(inInputs, inOutputs, rows, inCount, ioScratch);
}

void ReorderChannels(const ChannelBuffers& ioChannels, const AudioChannelLayout& inSource,
                     const AudioChannelLayout& inTarget, std::int64_t inCount, ChannelScratch& ioScratch) {
    // Equal layouts need no work. The same buffers serve as input and output, which relies on Mix
    // finishing all rows first.
    if (inSource.size() == inTarget.size() && inSource != inTarget)
        Mix(ioChannels, ioChannels, GetMatrix(inSource, inTarget), inCount, ioScratch);
}

void ConvertChannelsByMatrix(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource,
                             const ChannelBuffers& inOutputs, const AudioChannelLayout& inTarget, std::int64_t inCount,
                             ChannelScratch& ioScratch) {
    AudioChannelLayout labels = inSource;
    if (!HasChannelLabeling(labels) && HasChannelLabeling(inTarget)) {
        labels = zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inSource.size()));
    }
    // This follows the default labels, so that only channels still discrete after that step take
    // theirs from the target.
    ReplaceDiscreteLabelsWithDestinationLayoutLabels(labels, inTarget);
    Mix(inInputs, inOutputs, GetMatrix(labels, inTarget), inCount, ioScratch);
}

}  // namespace vtb
