/*
 * Turns entries of the debug database into switches and numbers. The cached flag packs the change
 * count and the answer into one atomic word, so threads can share it without a lock and never see
 * the answer of one count with another.
 */
#include "vtbackend/core/DebugFlags.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <charconv>

namespace vtb {

using vidavad::debug::DebugDatabase;

bool GetDebugDatabaseFlag(const DebugDatabase& inDatabase, const std::string& inKey, bool inDefault) {
    return inDatabase.GetEntry(inKey, inDefault ? "true" : "false") == "true";
}

double GetDebugDatabaseFloat(const DebugDatabase& inDatabase, const std::string& inKey, double inDefault) {
    const std::string text = inDatabase.GetEntry(inKey, {});
    double value = inDefault;
    // Leaves the default in place when no number can be read; text behind a number is ignored, so
    // "2.5x" gives 2.5.
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

bool CachedDebugFlag::GetValue() {
    const auto& database = DebugDatabase::Instance();
    // Read before the entry: a change in between leaves an old count, and the next call asks again.
    const std::uint64_t count = database.GetChangeCount();
    const std::uint64_t cache = mCache.load(std::memory_order_relaxed);
    if (cache >> 32 == count) return cache & 1;
    const bool value = GetDebugDatabaseFlag(database, mKey, mDefault);
    mCache.store(count << 32 | std::uint64_t(value), std::memory_order_relaxed);
    return value;
}

}  // namespace vtb
