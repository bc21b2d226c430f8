#pragma once

#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/Spectral/FFTUtils.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>

namespace vtb {
class AudioSourceSequence;
}

namespace vtb::spectral {

/// One job of the spectral worker: compute the spectrogram of a stretch of a document into the document's cache, and
/// tell the document on the main thread. Anyone may cancel it at any time; what it stored until then stays.
class SpectralDataRequest : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<SpectralDataRequest>;

    /// Start and end are in samples; a column has inValuesPerColumn values.
    void Init(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart, double inEnd,
              std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn, FFTWindowType inWindow,
              const SpectralDataCache::Ptr& inCache);

    void Cancel() { ++mCancelled; }
    bool IsCancelled() const { return mCancelled != 0; }
    /// Asks for a notice at the end even when nothing new was computed, because a view waits for this request in place
    /// of another. False when the last notice is out, or none will come.
    bool PromiseNotice();

    vidavad::utility::Guid GetID() const { return mID; }
    const boost::intrusive_ptr<AudioSourceSequence>& GetDocument() const { return mDocument; }
    double GetStartTime() const { return mStart; }
    double GetEndTime() const { return mEnd; }
    std::uint32_t GetColumnCount() const { return mColumnCount; }
    std::uint32_t GetValuesPerColumn() const { return mValuesPerColumn; }
    double GetColumnDuration() const { return (mEnd - mStart) / mColumnCount; }

    /// On the spectral worker, once; and again when a drive has slept meanwhile, for which it then waits.
    void ProcessSpectralRequest();

private:
    enum class LastNotice { kIfNew, kPromised, kSent };
    class Spectra;
    struct Pass;

    void ComputeDisplayColumns(Spectra& ioSpectra);
    void ComputeFullResolutionColumns(Spectra& ioSpectra);
    bool ComputePass(Spectra& ioSpectra, Pass& ioPass);
    bool TakePromise() { return mLastNotice.exchange(LastNotice::kSent) == LastNotice::kPromised; }
    void Notify(double inStart, double inLength) const;

    vidavad::utility::Guid mID;
    boost::intrusive_ptr<AudioSourceSequence> mDocument;
    double mStart = 0.0;
    double mEnd = 0.0;
    std::uint32_t mColumnCount = 0;
    std::uint32_t mValuesPerColumn = 512;
    FFTUtils mTransform;
    SpectralDataCache::Ptr mCache;
    bool mWaitsForDrive = false;
    std::atomic<std::uint32_t> mCancelled{0};
    std::atomic<LastNotice> mLastNotice{LastNotice::kIfNew};
};

}  // namespace vtb::spectral
