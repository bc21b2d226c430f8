/// Switches and numbers in the debug database.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace vidavad::debug {
class DebugDatabase;
}

namespace vtb {

/// True exactly when the entry's text is "true"; the default counts when there is none.
bool GetDebugDatabaseFlag(const vidavad::debug::DebugDatabase& inDatabase, const std::string& inKey, bool inDefault);

/// The default when there is no entry, or none that begins with a number. A point separates decimals everywhere.
double GetDebugDatabaseFloat(const vidavad::debug::DebugDatabase& inDatabase, const std::string& inKey,
                             double inDefault);

/// A flag that the render side may ask: it costs one comparison while the database stays as it is. After a change,
/// and at first, one caller's question goes to the database, which locks.
class CachedDebugFlag {
public:
    constexpr CachedDebugFlag(const char* inKey, bool inDefault) : mKey(inKey), mDefault(inDefault) {}
    bool GetValue();

private:
    const char* const mKey;
    const bool mDefault;
    // Change count in the upper half, answer in the lowest bit. Starts with a count that the database never has.
    std::atomic<std::uint64_t> mCache{~std::uint64_t(0)};
};

}  // namespace vtb
