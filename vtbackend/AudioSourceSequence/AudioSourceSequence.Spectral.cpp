#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"

#include <algorithm>
#include <cmath>

namespace vtb {

void AudioSourceSequence::GetSpectralAttributes(unsigned* outFFTSize, spectral::FFTWindowType* outWindow,
                                                double* outValue) const {
    if (outFFTSize) *outFFTSize = mSpectralCache->GetFFTSize();
    if (outWindow) *outWindow = mSpectralCache->GetWindowType();
    if (outValue) *outValue = mSpectralValue;
}

void AudioSourceSequence::SetSpectralAttributes(unsigned inFFTSize, spectral::FFTWindowType inWindow, double inValue) {
    const bool isNew = inFFTSize != mSpectralCache->GetFFTSize() || inWindow != mSpectralCache->GetWindowType();
    if (inFFTSize == 0 || !isNew) return;
    spectral::CancelCurrentSpectralRequest(this);
    mSpectralCache->SetFFTSize(inFFTSize);
    mSpectralCache->SetWindowType(inWindow);
    mSpectralValue = inValue;
}

/// Forgets the columns that hear the edited range.
void AudioSourceSequence::RefreshSpectralCache(std::int64_t inStart, std::int64_t inEnd) {
    const std::int64_t reach = mSpectralCache->GetFFTSize(), duration = GetDuration();
    // Columns hear so far on both sides, but one near the end hears the last samples, twice as many.
    const bool isHeardLast = inEnd > duration - 2 * reach;
    mSpectralCache->InvalidateRange(inStart - reach, isHeardLast ? std::max(inEnd, duration) + reach : inEnd + reach);
}

void AudioSourceSequence::PurgeSpectralCache() {
    mSpectralCache->InvalidateRange(0, kLastPosition);
}

bool AudioSourceSequence::GetSpectralData(double inStart, double inLength, unsigned inColumns, double, double,
                                          const std::vector<std::uint16_t*>& outColumns) {
    const double start = std::max(inStart, 0.0), end = inStart + inLength;
    if (!(start < end) || inColumns == 0 || outColumns.size() < GetChannelCount()) return false;
    mSpectralCache->SetDimensions(GetChannelCount(), GetDuration());  // as they are now
    const double samplesPerColumn = (end - start) / inColumns;
    return samplesPerColumn > static_cast<double>(mSpectralCache->GetSamplesPerColumn() / 2)
               ? GetFullResolutionColumns(start, end, inColumns, outColumns)
               : GetDisplayColumns(start, end, inColumns, outColumns);
}

/// Zoomed out: each column of the view is the stored column at its start. The gaps show what stands left of them until
/// they are computed.
bool AudioSourceSequence::GetFullResolutionColumns(double inStart, double inEnd, unsigned inColumns,
                                                   const std::vector<std::uint16_t*>& outColumns) {
    const unsigned columnSize = mSpectralCache->GetFFTSize();
    const double samplesPerColumn = (inEnd - inStart) / inColumns;
    const std::int64_t samplesPerStoredColumn = mSpectralCache->GetSamplesPerColumn();
    bool isComplete = true;
    std::vector<std::uint16_t*> column = outColumns;
    for (unsigned i = 0; i < inColumns; ++i) {
        const auto position = static_cast<std::int64_t>(i * samplesPerColumn + inStart);
        if (!mSpectralCache->GetColumn(static_cast<std::uint32_t>(position / samplesPerStoredColumn), column)) {
            isComplete = false;
            if (i > 0)
                for (std::uint16_t* values : column) std::copy_n(values - columnSize, columnSize, values);
        }
        for (std::uint16_t*& values : column) values += columnSize;
    }
    if (!isComplete) {
        spectral::PostFullResolutionRequest(this, inStart, inEnd, inColumns, columnSize,
                                            mSpectralCache->GetWindowType(), mSpectralCache);
    }
    return isComplete;
}

bool AudioSourceSequence::GetDisplayColumns(double inStart, double inEnd, unsigned inColumns,
                                            const std::vector<std::uint16_t*>& outColumns) {
    double missingStart = 0.0, missingEnd = 0.0;
    if (mSpectralCache->GetDisplayColumns(inStart, inEnd, inColumns, outColumns, missingStart, missingEnd)) return true;
    const double samplesPerColumn = (inEnd - inStart) / inColumns;
    const auto missing = static_cast<unsigned>((missingEnd - missingStart) / samplesPerColumn + 0.5);
    // Several views may wait. Of one that scrolls fast only the last places matter.
    vidavad::utility::Guid& oldest = mDisplayRequests[mNextDisplayRequest++ % mDisplayRequests.size()];
    spectral::RemoveSpectralRequest(oldest);
    oldest = spectral::PostDisplayRequest(this, missingStart, missingEnd, missing, mSpectralCache->GetFFTSize(),
                                          mSpectralCache->GetWindowType(), mSpectralCache)
                 ->GetID();
    return false;
}

void AudioSourceSequence::NotifySpectralDataUpdate(const Ptr& inDocument, double inStart, double inLength) {
    if (inDocument) inDocument->NotifySpectralDataUpdateImpl(inStart, inLength);
}

void AudioSourceSequence::SetSpecEditRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency,
                                           double inHighFrequency) {
    {
        const ReadLock lock(mChannelMapLock);
        for (const auto& [index, channel] : mChannels)
            channel->SetSpecEditRange(inStart, inLength, inLowFrequency, inHighFrequency);
    }
    SetMutedRange(inStart, inStart + inLength);
    mSpecEditRangeChanged();
}

void AudioSourceSequence::ClearSpecEditRange() {
    bool hadRange = false;
    {
        const ReadLock lock(mChannelMapLock);
        for (const auto& [index, channel] : mChannels) hadRange |= channel->ClearSpecEditRange();
    }
    SetMutedRange(0, 0);
    if (hadRange) mSpecEditRangeChanged();
}

void AudioSourceSequence::SetMutedRange(std::int64_t inStart, std::int64_t inEnd) {
    if (!mSpectralMuteComponent) return;
    mSpectralMuteComponent->SetSelectionStart(inStart);
    mSpectralMuteComponent->SetSelectionEnd(inEnd);
}

void AudioSourceSequence::SetSpecEditBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask) {
    const ReadLock lock(mChannelMapLock);
    for (const auto& [index, channel] : mChannels) channel->SetSpecEditBitMask(inMask);
}

bool AudioSourceSequence::HasValidSpectralSelection() const {
    const ReadLock lock(mChannelMapLock);
    return std::any_of(mChannels.begin(), mChannels.end(),
                       [](const auto& inEntry) { return inEntry.second->HasValidSpectralSelection(); });
}

void AudioSourceSequence::SetInverseFrequencies(bool inInverse) {
    const ReadLock lock(mChannelMapLock);
    for (const auto& [index, channel] : mChannels) channel->SetInverseFrequency(inInverse);
}

void AudioSourceSequence::SetPlayOnlySelectedFrequencies(bool inOnly) {
    if (inOnly == mPlayOnlySelectedFrequencies) return;
    mPlayOnlySelectedFrequencies = inOnly;
    if (mSpectralMuteComponent) mSpectralMuteComponent->SetParam(AudioMuteComponent::kMute, inOnly ? 1.0f : 0.0f);
}

}  // namespace vtb
