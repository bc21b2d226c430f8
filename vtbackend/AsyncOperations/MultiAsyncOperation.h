#pragma once

#include "vtbackend/queues/AsyncOperation.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

namespace vtb {

/// Runs operations one after the other as one, on its own worker. The first that fails fails the whole with its error;
/// after one that was cancelled the others do not run. An empty place ends the run; it can be filled until then. The
/// whole has the warnings of all parts. A cancel that comes too late for the last one is too late for all.
///
/// Any thread may call the public functions. mMutex guards the list, the place in it and the completed weight; it is
/// never held while a part runs, ends or is cancelled.
class MultiAsyncOperation : public AsyncOperation {
public:
    using WeightedOperation = std::pair<Ptr, float>;  // the weight is the part's share of the progress

    MultiAsyncOperation(const vidavad::UTF16String& inProgressDescription,
                        const vidavad::UTF16String& inGeneralDescription,
                        const std::vector<WeightedOperation>& inOperations);
    /// All with the same weight.
    MultiAsyncOperation(const vidavad::UTF16String& inProgressDescription,
                        const vidavad::UTF16String& inGeneralDescription, const std::vector<Ptr>& inOperations);

    // Those of the part that runs, unless the own ones are asked for.
    const vidavad::UTF16String& GetProgressDescription() const override;
    const vidavad::UTF16String& GetGeneralDescription() const override;
    void UseOwnDescription(bool inOwn) { mUsesOwnDescription = inOwn; }

    float GetProgress() const override;
    void Cancel() override;
    void EmergencyAbort() override;
    void LeaveBehind() override;  // when its part can be

    /// False, and 0, without an empty place.
    bool GetIndexOfFirstNullOperation(std::uint32_t& outIndex) const;
    /// Does nothing at the place that is running. The weight of the place stays.
    void ReplaceSpecificOperation(std::uint32_t inIndex, Ptr inOperation);

protected:
    void Process() override;

private:
    WeightedOperation GetCurrentOperation() const;
    std::vector<Ptr> TakeWaitingOperations();
    void OnSubOperationProgressChanged();
    void NoteIfDone();  // a cancel is too late then

    mutable std::recursive_mutex mMutex;
    std::vector<WeightedOperation> mOperations;
    std::vector<Ptr> mReplaced;  // somebody may still hold references to their texts
    const float mTotalWeight;
    float mCompletedWeight = 0.0f;
    std::uint64_t mCurrentIndex = 0;
    std::atomic<bool> mUsesOwnDescription{false};
};

}  // namespace vtb
