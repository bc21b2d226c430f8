#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <memory>

namespace vtb {

class PieceTable;

/// The blocks of a selection, used like the boost::shared_ptr<AudioSourceBlockMap> from which it can be made and which
/// it becomes: copies share them.
///
/// What was taken out of a channel shares the channel's pieces until somebody looks at its blocks. So a document can
/// keep thousands of undo steps, and put one back, for little more than what they differ in.
///
/// Any thread may read it.
class SelectedBlocks {
public:
    SelectedBlocks() = default;  // null: no audio
    SelectedBlocks(boost::shared_ptr<AudioSourceBlockMap> inBlocks);
    /// The pieces begin at inStart.
    SelectedBlocks(std::int64_t inStart, PieceTable inPieces);

    explicit operator bool() const { return mContent != nullptr; }
    AudioSourceBlockMap* get() const;
    AudioSourceBlockMap& operator*() const { return *get(); }
    AudioSourceBlockMap* operator->() const { return get(); }
    operator boost::shared_ptr<AudioSourceBlockMap>() const;
    void reset(AudioSourceBlockMap* inBlocks = nullptr);
    /// With blocks of its own, moved by inOffset; their keys stay.
    SelectedBlocks Copy(std::int64_t inOffset) const;

    /// They were never in a document, such as the result of an operation.
    bool AreNew() const;

    // These leave the pieces as they are.
    bool IsEmpty() const;  // also for null
    /// From the start of the first block to the end of the last one; there is at least one.
    vidavad::value_range<std::int64_t> GetRange() const;
    /// Null when there are none without gaps, or not any more: who looks at blocks may change them.
    const PieceTable* GetPieces() const;

private:
    struct Content;

    std::shared_ptr<Content> mContent;
};

/// The pieces that touch the range, whole, each moved by inOffset.
boost::shared_ptr<AudioSourceBlockMap> MakeBlocks(const PieceTable& inPieces, std::int64_t inStart, std::int64_t inEnd,
                                                  std::int64_t inOffset);

}  // namespace vtb
