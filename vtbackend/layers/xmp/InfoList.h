#pragma once

#include "vtbackend/layers/xmp/Texts.h"

#include <cstddef>
#include <string>
#include <vector>

namespace xmp {

/// The texts of a WAVE file for players: a list of "INFO", then items: id (4), size (4), text and a zero, filled up to
/// an even size. Items that we don't know stay.
class InfoList {
public:
    void Add(const std::string& inChunk);  // what another list says, or nothing when it is none of these
    bool IsEmpty() const { return mItems.empty(); }
    /// At least so many bytes long.
    std::string Write(std::size_t inSize) const;

    Texts GetTexts() const;
    void SetTexts(const Texts& inTexts);  // those that are missing are removed

private:
    struct Item {
        std::string id, text;  // as it was read
    };
    std::vector<Item> mItems;
};

}  // namespace xmp
