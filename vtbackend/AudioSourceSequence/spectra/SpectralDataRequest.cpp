#include "vtbackend/AudioSourceSequence/spectra/SpectralDataRequest.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Executors.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace vtb::spectral {

/// The spectra of all channels at one place of the document after another.
///
/// Zoomed in, the samples of neighbouring columns overlap almost wholly, so the audio is read in long runs. A run that
/// was read before the last change of the document is read again.
class SpectralDataRequest::Spectra {
public:
    explicit Spectra(SpectralDataRequest& ioRequest)
        : mRequest(ioRequest),
          mWindowLength(2 * std::int64_t(ioRequest.mValuesPerColumn)),
          mOrigin{ioRequest.mValuesPerColumn, ioRequest.mDocument->GetChannelCount(), 0},
          mPatience(ioRequest.mWaitsForDrive ? afs::Patience::Until::kTheEnd : afs::Patience::Until::kSilence),
          mRun(mOrigin.channelCount),
          mRunSamples(mOrigin.channelCount),
          mValues(mOrigin.channelCount, std::vector<float>(static_cast<std::size_t>(mWindowLength))) {}

    /// Computes from the 2 x N samples at inStart. More windows will follow up to inLastStart. False when the request
    /// is cancelled.
    bool Compute(std::int64_t inStart, std::int64_t inLastStart) {
        if (!HoldsWindow(inStart)) ReadRun(inStart, inLastStart);
        for (std::size_t channel = 0; channel < mValues.size(); ++channel) {
            if (mRequest.IsCancelled()) return false;
            std::copy_n(mRun[channel].data() + (inStart - mRunStart), mWindowLength, mValues[channel].data());
            mRequest.mTransform.ComputeMagnitudes(mValues[channel].data(), FFTUtils::kSpectrogramRange,
                                                  FFTUtils::kSpectrogramLevels);
        }
        return !mRequest.IsCancelled();
    }

    /// False while the audio of the last one comes from a drive that sleeps.
    bool IsKnown() const { return mIsRead || !mPatience.GetSleeper(); }
    bool HasFailed() const { return mHasFailed; }
    const afs::Drive::Ptr& GetSleeper() const { return mPatience.GetSleeper(); }
    std::int64_t GetWindowLength() const { return mWindowLength; }
    std::size_t GetChannelCount() const { return mValues.size(); }
    const float* GetValues(std::size_t inChannel) const { return mValues[inChannel].data(); }
    const SpectralDataCache::Origin& GetOrigin() const { return mOrigin; }

private:
    bool HoldsWindow(std::int64_t inStart) const {
        return inStart >= mRunStart && inStart + mWindowLength <= mRunEnd &&
               mRequest.mCache->GetChangeCount() == mOrigin.changeCount;
    }

    /// What can't be read shows as silence, as it is heard.
    void ReadRun(std::int64_t inStart, std::int64_t inLastStart) {
        constexpr std::int64_t kRunLength = 65536;
        const std::int64_t length =
            std::clamp(inLastStart + mWindowLength - inStart, mWindowLength, std::max(kRunLength, mWindowLength));
        // Cleared, because a document that has lost a channel leaves its buffer alone.
        for (std::size_t channel = 0; channel < mRun.size(); ++channel) {
            mRun[channel].assign(static_cast<std::size_t>(length), 0.0f);
            mRunSamples[channel] = mRun[channel].data();
        }
        mRunStart = inStart;
        mRunEnd = inStart + length;
        mOrigin.changeCount = mRequest.mCache->GetChangeCount();  // before the audio: an edit after it will show
        mIsRead = mRequest.mDocument->GetAudioData(inStart, length, mRun.size(), mRunSamples.data(), false);
        mHasFailed |= !mIsRead;
    }

    SpectralDataRequest& mRequest;
    const std::int64_t mWindowLength;
    SpectralDataCache::Origin mOrigin;
    const afs::Patience mPatience;  // other documents wait for their turn
    bool mIsRead = true, mHasFailed = false;
    std::int64_t mRunStart = 0;
    std::int64_t mRunEnd = 0;
    std::vector<std::vector<float>> mRun;
    std::vector<float*> mRunSamples;
    std::vector<std::vector<float>> mValues;
};

/// Every mStride-th of the request's columns, and the stretch in which that brought new ones.
struct SpectralDataRequest::Pass {
    std::uint32_t stride;
    bool hasNewColumns = false;
    std::int64_t first;
    std::int64_t last;
};

void SpectralDataRequest::Init(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                               double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                               FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache) {
    mID = vidavad::utility::Guid::CreateUnique();
    mDocument = inDocument;
    mStart = std::max(inStart, 0.0);
    mEnd = inEnd;
    mColumnCount = inColumnCount;
    mValuesPerColumn = inValuesPerColumn;
    mCache = inCache;
    mTransform.Init(inWindow, inValuesPerColumn, 1.0);
}

bool SpectralDataRequest::PromiseNotice() {
    auto notice = LastNotice::kIfNew;
    const bool isOpen =
        mLastNotice.compare_exchange_strong(notice, LastNotice::kPromised) || notice == LastNotice::kPromised;
    return isOpen && !IsCancelled();
}

void SpectralDataRequest::ProcessSpectralRequest() {
    if (IsCancelled() || !mDocument || !mCache || mColumnCount == 0 || !mTransform.IsInitialized()) return;
    if (!(mStart < mEnd)) return;
    Spectra spectra(*this);
    if (static_cast<double>(mCache->GetSamplesPerColumn() / 2) >= GetColumnDuration())
        ComputeDisplayColumns(spectra);
    else
        ComputeFullResolutionColumns(spectra);
    if (const afs::Drive::Ptr& drive = spectra.GetSleeper(); drive && !mWaitsForDrive) {
        drive->PostWhenAwake([self = Ptr(this)] {
            self->mWaitsForDrive = true;
            SpectralDataManager::GetInstance().PostRequest(self, false);
        });
    } else if (spectra.HasFailed()) {  // perhaps for a moment: a later look asks again
        constexpr std::uint32_t kMilliseconds = 1000;
        const auto forget = [cache = mCache, start = static_cast<std::int64_t>(mStart),
                             end = static_cast<std::int64_t>(mEnd)] { cache->InvalidateRange(start, end); };
        vidavad::threads::AsyncCallFromMainThread(forget, kMilliseconds);
    }
}

/// Zoomed in, a column for each pixel: centred on its time, and repeated until the view has moved on by a fraction of
/// the window.
void SpectralDataRequest::ComputeDisplayColumns(Spectra& ioSpectra) {
    const auto grid = mCache->SetDisplayRange(mStart, mEnd, mColumnCount, ioSpectra.GetOrigin());
    if (grid.width == 0.0) return;  // the settings have changed; the view asks again
    // From the index each time: this way the cache finds the same column, however far into the document.
    const auto getTime = [&](std::uint32_t inColumn) {
        return static_cast<double>(grid.first + inColumn) * grid.width;
    };
    const auto getWindowStart = [&](std::uint32_t inColumn) {
        return static_cast<std::int64_t>(getTime(inColumn)) - mValuesPerColumn;
    };
    const double threshold = mValuesPerColumn / 32.0;
    const std::uint32_t lastColumn = mColumnCount - 1;
    std::vector<std::uint16_t> values(ioSpectra.GetChannelCount() * mValuesPerColumn);
    double computedTime = 0.0;
    bool areAllKnown = true;
    for (std::uint32_t i = 0; i < mColumnCount; ++i) {
        const double time = getTime(i);
        if (i == 0 || i == lastColumn || time - computedTime >= threshold) {
            if (!ioSpectra.Compute(getWindowStart(i), getWindowStart(lastColumn))) return;
            for (std::size_t channel = 0; channel < ioSpectra.GetChannelCount(); ++channel)
                std::copy_n(ioSpectra.GetValues(channel), mValuesPerColumn,
                            values.begin() + channel * mValuesPerColumn);
            computedTime = time;
        }
        if (ioSpectra.IsKnown()) mCache->SetDisplayColumn(time, values.data(), ioSpectra.GetOrigin());
        areAllKnown &= ioSpectra.IsKnown();
        if (IsCancelled()) return;
    }
    TakePromise();
    // Whoever hears of it asks again for what is missing, and would do so without end.
    if (areAllKnown) Notify(mStart, mEnd - mStart + GetColumnDuration() + 1.0);
}

/// Zoomed out, the document's own columns: a coarse picture soon, then what lies between.
void SpectralDataRequest::ComputeFullResolutionColumns(Spectra& ioSpectra) {
    // Display columns of less than 7/8 of a second start finer.
    const double halfRate = mDocument->GetSampleRate() / 2;
    for (std::uint32_t stride = GetColumnDuration() / halfRate * 8.0 < 14.0 ? 8 : 16; stride > 0; stride /= 2) {
        Pass pass{
            .stride = stride, .first = static_cast<std::int64_t>(mEnd), .last = static_cast<std::int64_t>(mStart)};
        if (!ComputePass(ioSpectra, pass)) return;
        const bool isLast = stride == 1;
        const bool isPromised = isLast && TakePromise();
        const auto start = static_cast<double>(pass.first);
        if (pass.hasNewColumns)
            Notify(start, isLast ? mEnd - start : static_cast<double>(pass.last) - start);
        else if (isPromised)
            Notify(mStart, mEnd - mStart);
    }
}

bool SpectralDataRequest::ComputePass(Spectra& ioSpectra, Pass& ioPass) {
    const double step = GetColumnDuration();
    const std::int64_t samplesPerColumn = mCache->GetSamplesPerColumn();
    const std::int64_t reach = mValuesPerColumn, window = ioSpectra.GetWindowLength();
    for (std::uint64_t i = 0; i < mColumnCount; i += ioPass.stride) {
        if (IsCancelled()) return false;
        const auto time = static_cast<std::int64_t>(static_cast<double>(i) * step + mStart);
        const auto column = static_cast<std::uint32_t>(time / samplesPerColumn);
        const std::int64_t duration = mDocument->GetDuration(), centre = column * samplesPerColumn;
        if (centre >= duration || mCache->HasColumn(column)) continue;

        const std::int64_t start =
            std::max<std::int64_t>(centre + reach > duration ? duration - window : centre - reach, 0);
        if (!ioSpectra.Compute(start, start)) return false;
        if (!ioSpectra.IsKnown()) continue;
        for (std::size_t channel = 0; channel < ioSpectra.GetChannelCount(); ++channel)
            mCache->SetColumn(column, static_cast<std::uint32_t>(channel), ioSpectra.GetValues(channel),
                              ioSpectra.GetOrigin());
        ioPass.hasNewColumns = true;  // also when an edit made the cache refuse it: the view must ask again
        ioPass.first = std::min(ioPass.first, time);
        ioPass.last = std::max(ioPass.last, time + static_cast<std::int64_t>(step));
    }
    return !IsCancelled();
}

void SpectralDataRequest::Notify(double inStart, double inLength) const {
    const auto notify = [document = mDocument, inStart, inLength] {
        AudioSourceSequence::NotifySpectralDataUpdate(document, inStart, inLength);
    };
    constexpr bool kAlwaysPost = true;  // while the engine stops, nobody listens
    ThreadUtils::CallFunctionOnUIThread(notify, kAlwaysPost);
}

}  // namespace vtb::spectral
