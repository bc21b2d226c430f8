#pragma once

#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>

namespace vtb {

/// A recording that is under way, as it stands in one channel. Edits move its places as they move the samples.
struct RunningTake {
    AudioSource::Ptr source;                      // the channel of its file
    std::int64_t count = 0;                       // of its samples that have come
    std::int64_t start = 0;                       // of the first one
    std::int64_t end = 0;                         // where the next one goes
    std::int64_t room = 0;                        // samples that are shown behind the end, as if they were there
    vidavad::value_range<std::int64_t> passes{};  // where those before it lie, in a loop; or empty
    /// The player's, in which it goes on when nobody is left to move it; or empty. No edit moves it.
    vidavad::value_range<std::int64_t> loop{};

    vidavad::value_range<std::int64_t> GetPlace() const;  ///< with the passes before
};

/// What has just come to a take, and all of it that lies there by now. Empty: nothing has come.
struct TakeGrowth {
    vidavad::value_range<std::int64_t> added, take;

    bool IsEmpty() const { return added.start == added.end; }
    void Join(const TakeGrowth& inOther);  ///< that of another channel, or of another pass
};

}  // namespace vtb
