#pragma once

#include "vtbackend/AudioFileSubSystem/AudioFileTypes.h"

#include <cstdint>
#include <functional>

namespace vtb::afs {

class BlockTable;

/// Mends a table that was read back after a crash. Its file is written in pieces, so records from before and after the
/// last change can stand side by side: then a free list leads into a file's blocks, or offers a position that a file
/// still reads from. Blocks in use are never given up; what is wrong is the lists, which are then made anew.
///
/// Audio that its temporary file does not hold becomes silence, which counts no bytes: so whoever takes the block sees
/// that something is missing. inGetTempFileSize answers in bytes, and with kNoTempFile also for one that is away.
///
/// Returns where the lists begin.
constexpr std::int64_t kNoTempFile = -1;
FreeListHeads RepairBlockTable(const BlockTable& inTable, const FreeListHeads& inHeads, std::uint32_t inBlockSize,
                               const std::function<std::int64_t(SourceIndex)>& inGetTempFileSize);

}  // namespace vtb::afs
