#include "vtbackend/AsyncOperations/MultiAsyncOperation.h"

#include <boost/signals2/connection.hpp>

#include <algorithm>
#include <numeric>

namespace vtb {

namespace {

std::vector<MultiAsyncOperation::WeightedOperation> AddWeights(const std::vector<AsyncOperation::Ptr>& inOperations) {
    std::vector<MultiAsyncOperation::WeightedOperation> weighted;
    for (const AsyncOperation::Ptr& operation : inOperations) weighted.emplace_back(operation, 1.0f);
    return weighted;
}

}  // namespace

MultiAsyncOperation::MultiAsyncOperation(const vidavad::UTF16String& inProgressDescription,
                                         const vidavad::UTF16String& inGeneralDescription,
                                         const std::vector<WeightedOperation>& inOperations)
    : AsyncOperation(inProgressDescription, inGeneralDescription),
      mOperations(inOperations),
      mTotalWeight(std::accumulate(inOperations.begin(), inOperations.end(), 0.0f,
                                   [](float inSum, const auto& inEntry) { return inSum + inEntry.second; })) {}

MultiAsyncOperation::MultiAsyncOperation(const vidavad::UTF16String& inProgressDescription,
                                         const vidavad::UTF16String& inGeneralDescription,
                                         const std::vector<Ptr>& inOperations)
    : MultiAsyncOperation(inProgressDescription, inGeneralDescription, AddWeights(inOperations)) {}

const vidavad::UTF16String& MultiAsyncOperation::GetProgressDescription() const {
    const Ptr current = mUsesOwnDescription ? nullptr : GetCurrentOperation().first;
    return current ? current->GetProgressDescription() : AsyncOperation::GetProgressDescription();
}

const vidavad::UTF16String& MultiAsyncOperation::GetGeneralDescription() const {
    const Ptr current = mUsesOwnDescription ? nullptr : GetCurrentOperation().first;
    return current ? current->GetGeneralDescription() : AsyncOperation::GetGeneralDescription();
}

MultiAsyncOperation::WeightedOperation MultiAsyncOperation::GetCurrentOperation() const {
    const std::lock_guard lock(mMutex);
    return mCurrentIndex < mOperations.size() ? mOperations[mCurrentIndex] : WeightedOperation(nullptr, 1.0f);
}

float MultiAsyncOperation::GetProgress() const {
    std::unique_lock lock(mMutex);
    const auto [operation, weight] = GetCurrentOperation();
    const float completed = mCompletedWeight;
    const bool isEmpty = mOperations.empty();
    lock.unlock();
    if (!operation) return isEmpty ? 0.0f : 100.0f;
    if (mTotalWeight == 0.0f) return 1.0f;
    return (completed * 100.0f + operation->GetProgress() * weight) / mTotalWeight;
}

void MultiAsyncOperation::OnSubOperationProgressChanged() {
    SetProgress(GetProgress());
}

void MultiAsyncOperation::Process() {
    while (const Ptr current = GetCurrentOperation().first) {
        {
            const boost::signals2::scoped_connection progress =
                current->ConnectToProgressChangedSignal([this](float, bool) { OnSubOperationProgressChanged(); });
            current->ProcessStart(true);
        }
        const AsyncOperationStatus status = current->GetOperationStatus();
        const AsyncOperationError error = current->GetOperationError();
        if (status == Failed) throw AsyncOperationException(error);
        for (unsigned i = 0; i < error.GetWarningCount(); ++i) Warn(error.GetWarningText(i));
        if (status != Completed) break;
        const std::lock_guard lock(mMutex);
        if (GetCurrentOperation().first != current) break;  // a cancel has taken them all
        mCompletedWeight += GetCurrentOperation().second;
        ++mCurrentIndex;
    }
    NoteIfDone();
}

void MultiAsyncOperation::NoteIfDone() {
    const std::lock_guard lock(mMutex);
    const bool isDone = std::ranges::all_of(mOperations, [](const WeightedOperation& inEntry) {
        return inEntry.first && inEntry.first->GetOperationStatus() == Completed;
    });
    if (isDone) IgnoreCancel();
}

/// All that have not ended. From here on none of them begins any more.
std::vector<AsyncOperation::Ptr> MultiAsyncOperation::TakeWaitingOperations() {
    const std::lock_guard lock(mMutex);
    std::vector<Ptr> waiting;
    for (; mCurrentIndex < mOperations.size(); ++mCurrentIndex)
        if (const Ptr& operation = mOperations[mCurrentIndex].first) waiting.push_back(operation);
    return waiting;
}

void MultiAsyncOperation::Cancel() {
    AsyncOperation::Cancel();
    for (const Ptr& operation : TakeWaitingOperations()) operation->Cancel();
}

void MultiAsyncOperation::EmergencyAbort() {
    mCancelRequested = true;  // first, or it ends as completed when its parts are gone
    for (const Ptr& operation : TakeWaitingOperations()) operation->EmergencyAbort();
    AsyncOperation::EmergencyAbort();
}

void MultiAsyncOperation::LeaveBehind() {
    std::vector<WeightedOperation> parts;
    {
        const std::lock_guard lock(mMutex);
        parts = mOperations;
    }
    AsyncOperationError error;
    for (const auto& [operation, weight] : parts) {
        if (!operation || operation->GetOperationStatus() != Processing) continue;
        operation->LeaveBehind();
        if (operation->GetOperationStatus() == Processing) return;
        error = operation->GetOperationError();
    }
    NoteIfDone();
    EndLeftBehind(error);
}

bool MultiAsyncOperation::GetIndexOfFirstNullOperation(std::uint32_t& outIndex) const {
    const std::lock_guard lock(mMutex);
    const auto place = std::find_if(mOperations.begin(), mOperations.end(),
                                    [](const WeightedOperation& inEntry) { return !inEntry.first; });
    const bool isFound = place != mOperations.end();
    outIndex = isFound ? static_cast<std::uint32_t>(place - mOperations.begin()) : 0;
    return isFound;
}

void MultiAsyncOperation::ReplaceSpecificOperation(std::uint32_t inIndex, Ptr inOperation) {
    const std::lock_guard lock(mMutex);
    if (inIndex >= mOperations.size()) return;
    if (inIndex == mCurrentIndex && GetOperationStatus() != NotStarted) return;
    std::swap(mOperations[inIndex].first, inOperation);
    if (inOperation) mReplaced.push_back(std::move(inOperation));
}

}  // namespace vtb
