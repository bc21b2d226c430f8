#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace vtb::spectral {

/// A painted selection in time and frequency: width x height cells, row after row, from 0 (not selected) to 255.
class BitMask : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<BitMask>;

    /// How a cell becomes a gain between the editor's two levels.
    enum MappingMode : std::uint32_t { kMappingMode_Linear = 0, kMappingMode_InverseDecibels, kMappingMode_Decibels };

    BitMask() = default;
    BitMask(std::uint32_t inWidth, std::uint32_t inHeight) { Init(inWidth, inHeight); }
    static Ptr CreateByCopy(const Ptr& inMask);  // null for null

    /// New cells, not cleared.
    void Init(std::uint32_t inWidth, std::uint32_t inHeight);
    void Clear() { std::fill_n(mCells.get(), GetCellCount(), std::uint8_t(0)); }

    std::uint8_t* GetMask() const { return mCells.get(); }  // null without cells
    std::uint32_t GetWidth() const { return mWidth; }       // cells in time
    std::uint32_t GetHeight() const { return mHeight; }     // cells in frequency

    std::uint32_t GetMappingMode() const { return mMappingMode; }
    void SetMappingMode(std::uint32_t inMode) { mMappingMode = inMode; }
    double GetExponent() const { return mExponent; }
    void SetExponent(double inExponent) { mExponent = inExponent; }
    /// A value of the mask's maker; it is only kept and copied.
    std::uint32_t GetUserValue() const { return mUserValue; }
    void SetUserValue(std::uint32_t inValue) { mUserValue = inValue; }

    /// Keeps what lies in both selections. This mask spans the frequencies from inLow to inHigh with its top row
    /// highest; the other selection spans inOtherLow to inOtherHigh, and is a whole band without inOther.
    void Overlapping(double inLow, double inHigh, double inOtherLow, double inOtherHigh, const Ptr& inOther);

private:
    std::size_t GetCellCount() const { return std::size_t(mWidth) * mHeight; }
    void KeepBand(double inFirst, double inLast);
    void KeepCells(double inFirst, double inLast, const BitMask& inOther);

    std::uint32_t mMappingMode = kMappingMode_Linear;
    std::uint32_t mUserValue = 0;
    double mExponent = 1.0;
    std::uint32_t mWidth = 0;
    std::uint32_t mHeight = 0;
    std::unique_ptr<std::uint8_t[]> mCells;
};

}  // namespace vtb::spectral
