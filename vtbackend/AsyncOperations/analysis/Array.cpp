#include "vtbackend/AsyncOperations/analysis/Array.h"

#include <algorithm>
#include <limits>
#include <new>
#include <stdexcept>

namespace vtb {

array& array::operator=(array&& ioOther) noexcept {
    mOwned = std::move(ioOther.mOwned);
    mData = std::exchange(ioOther.mData, nullptr);
    mRows = std::exchange(ioOther.mRows, 0);
    mCols = std::exchange(ioOther.mCols, 0);
    mIsAlias = std::exchange(ioOther.mIsAlias, false);
    return *this;
}

void array::resize(std::uint64_t inRows, std::uint64_t inCols) {
    if (inRows == mRows && inCols == mCols) return;
    if (mIsAlias) throw std::runtime_error("array::resize(): Cannot resize alias array");
    constexpr std::uint64_t kMost = std::numeric_limits<std::uint32_t>::max();
    if (inCols > 0 && inRows > kMost / inCols) throw std::bad_alloc();
    mOwned.reset();
    mRows = mCols = 0;
    mData = nullptr;
    mOwned = std::make_unique_for_overwrite<float[]>(inRows * inCols);
    mData = mOwned.get();
    mRows = inRows;
    mCols = inCols;
}

void array::fill(float inValue) {
    std::fill_n(mData, size(), inValue);
}

}  // namespace vtb
