#include "vtbackend/AsyncOperations/conversion/ChannelConversion.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb {

using zodedezezuriz::AudioChannelLayout;

namespace {

/// What one output takes of each input.
using MixRow = std::vector<float>;

// Folding 5.1 down.
constexpr float kFront = 0.39129114f, kCenter = 0.26884377f, kLowFrequency = 0.17741894f, kSurround = 0.17218685f;

/// One output, made beside them all: a later output may still need the input that lies under it.
void MixInto(std::vector<float>& outSamples, const ChannelBuffers& inInputs, const MixRow& inRow,
             std::int64_t inCount) {
    using namespace vuridevideraz::utility;
    const auto count = static_cast<std::size_t>(inCount);
    outSamples.resize(std::max(outSamples.size(), count));
    bool isFirst = true;
    for (std::size_t i = 0; i < inRow.size(); ++i) {
        if (inRow[i] == 0.0f) continue;
        if (isFirst)
            MulConstant(count, inInputs[i], inRow[i], outSamples.data());
        else
            AddConstantProduct(count, inInputs[i], inRow[i], outSamples.data());
        isFirst = false;
    }
    if (isFirst) SilenceUtils::FillBufferWithNoise(outSamples.data(), inCount, false);
}

void Mix(const ChannelBuffers& inInputs, const ChannelBuffers& inOutputs, const std::vector<MixRow>& inRows,
         std::int64_t inCount, ChannelScratch& ioScratch) {
    if (inCount < 1) return;
    ioScratch.resize(std::max(ioScratch.size(), inRows.size()));
    for (std::size_t i = 0; i < inRows.size(); ++i) MixInto(ioScratch[i], inInputs, inRows[i], inCount);
    for (std::size_t i = 0; i < inRows.size(); ++i)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), ioScratch[i].data(), inOutputs[i]);
}

/// Channels without a label take those that so many channels usually have, when the target has labels at all.
AudioChannelLayout LabelLike(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget) {
    AudioChannelLayout labels = inSource;
    if (HasChannelLabel(labels, zodedezezuriz::kAudioChannelLabel_Discrete) && HasChannelLabeling(inTarget)) {
        ReplaceDiscreteLabelsWithDestinationLayoutLabels(
            labels,
            zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(labels.size())));
    }
    return labels;
}

/// Fills outPositions with each channel's place in the broadcast order. False when the layout is not 5.1.
bool FindBroadcast51Order(const AudioChannelLayout& inLabels, std::vector<std::uint64_t>& outPositions) {
    const AudioChannelLayout broadcast = zodedezezuriz::CreateBroadcast51ChannelLayout();
    return inLabels.size() == broadcast.size() && RemapChannelOrdering(inLabels, broadcast, outPositions);
}

/// Coefficients in broadcast order, put under the channels as they stand.
MixRow Reorder(const MixRow& inBroadcast, const std::vector<std::uint64_t>& inPositions) {
    MixRow row;
    for (const std::uint64_t position : inPositions) row.push_back(inBroadcast[position]);
    return row;
}

std::vector<MixRow> GetUpmix(std::size_t inSources, std::size_t inTargets, float inFirstLevel, float inSecondLevel) {
    std::vector<MixRow> rows(inTargets, MixRow(inSources));
    if (inSources <= 2) {
        rows[0][0] = inFirstLevel;
        rows[1][inSources - 1] = inSecondLevel;
    } else {
        for (std::size_t i = 0; i < inSources; ++i) rows[i][i] = 1.0f;
    }
    return rows;
}

}  // namespace

void UpmixChannels(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource, const ChannelBuffers& inOutputs,
                   const AudioChannelLayout& inTarget, std::int64_t inCount, float inFirstLevel, float inSecondLevel,
                   ChannelScratch& ioScratch) {
    const std::size_t sources = inSource.size(), targets = inTarget.size();
    if (sources < 1 || targets <= sources || inInputs.size() < sources || inOutputs.size() < targets) return;
    if (targets == 2 || targets == 6)
        Mix(inInputs, inOutputs, GetUpmix(sources, targets, inFirstLevel, inSecondLevel), inCount, ioScratch);
    else
        ConvertChannelsByMatrix(inInputs, inSource, inOutputs, inTarget, inCount, ioScratch);
}

void DownmixChannels(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource,
                     const ChannelBuffers& inOutputs, const AudioChannelLayout& inTarget, std::int64_t inCount,
                     float inFirstLevel, float inSecondLevel, ChannelScratch& ioScratch) {
    const std::size_t sources = inSource.size(), targets = inTarget.size();
    if (targets < 1 || sources <= targets || inInputs.size() < sources || inOutputs.size() < targets) return;

    std::vector<std::uint64_t> order;
    const bool is51 = FindBroadcast51Order(LabelLike(inSource, inTarget), order);
    std::vector<MixRow> rows;
    if (targets == 1 && sources == 2) {
        rows = {{inFirstLevel, inSecondLevel}};
    } else if (targets == 1 && is51) {
        rows = {
            Reorder({kFront * 0.5f, kFront * 0.5f, kCenter, kLowFrequency, kSurround * 0.5f, kSurround * 0.5f}, order)};
    } else if (targets == 1) {
        rows = {MixRow(sources, 1.0f / static_cast<float>(sources))};
    } else if (targets == 2 && is51) {
        rows = {Reorder({kFront, 0, kCenter, kLowFrequency, kSurround, 0}, order),
                Reorder({0, kFront, kCenter, kLowFrequency, 0, kSurround}, order)};
    } else {
        return ConvertChannelsByMatrix(inInputs, inSource, inOutputs, inTarget, inCount, ioScratch);
    }
    Mix(inInputs, inOutputs, rows, inCount, ioScratch);
}

void ConvertChannelsByMatrix(const ChannelBuffers& inInputs, const AudioChannelLayout& inSource,
                             const ChannelBuffers& inOutputs, const AudioChannelLayout& inTarget, std::int64_t inCount,
                             ChannelScratch& ioScratch) {
    AudioChannelLayout labels = inSource;
    if (!HasChannelLabeling(labels) && HasChannelLabeling(inTarget)) {
        labels = zodedezezuriz::CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inSource.size()));
    }
    ReplaceDiscreteLabelsWithDestinationLayoutLabels(labels, inTarget);
    std::vector<MixRow> rows;
    for (const auto& row : ComputeChannelConversionMatrix(labels, inTarget)) rows.emplace_back(row.begin(), row.end());
    Mix(inInputs, inOutputs, rows, inCount, ioScratch);
}

}  // namespace vtb
