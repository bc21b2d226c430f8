#pragma once

#include <cstdint>
#include <memory>
#include <utility>

namespace vtb {

/// A matrix, column after column, each of them a frame of values. An alias views memory that belongs to someone else.
class array {
public:
    array() = default;
    array(float* inView, std::uint64_t inRows, std::uint64_t inCols)
        : mData(inView), mRows(inRows), mCols(inCols), mIsAlias(true) {}
    array(array&& ioOther) noexcept { *this = std::move(ioOther); }
    array& operator=(array&& ioOther) noexcept;

    /// Keeps the values when the size is the same; else they are not initialised. An alias cannot change its size.
    void resize(std::uint64_t inRows, std::uint64_t inCols);
    void fill(float inValue);

    std::uint64_t rows() const { return mRows; }
    std::uint64_t cols() const { return mCols; }
    std::uint64_t size() const { return mRows * mCols; }
    float* data() { return mData; }
    const float* data() const { return mData; }
    float* column(std::uint64_t inColumn) { return mData + inColumn * mRows; }
    const float* column(std::uint64_t inColumn) const { return mData + inColumn * mRows; }

private:
    std::unique_ptr<float[]> mOwned;
    float* mData = nullptr;
    std::uint64_t mRows = 0, mCols = 0;
    bool mIsAlias = false;
};

}  // namespace vtb
