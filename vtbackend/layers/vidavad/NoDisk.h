#pragma once

#include <atomic>

namespace vidavad::filesupport {

/// While it lives, the calling thread holds what others need who use another disk, so it may wait for none.
///
///     const std::lock_guard lock(mListOfAllFiles);
///     const NoDisk noDisk;
///
/// Tests see to it. A window, which is to answer whatever a disk does, may have others ask it, and wait for a moment.
class NoDisk {
public:
    enum Wait { kNone, kMoment };
    explicit NoDisk(Wait inAllowed = kNone);
    ~NoDisk();
    NoDisk(const NoDisk&) = delete;
    NoDisk& operator=(const NoDisk&) = delete;

    /// For who is about to ask the disk, or has another thread do it and waits for that.
    static void Check(bool inIsForAMoment = false) {
        if (const auto breach = sBreach.load(); breach && !IsAllowed(inIsForAMoment)) breach();
    }
    /// For tests: called on the thread that breaks it.
    static void SetBreach(void (*inBreach)()) { sBreach = inBreach; }

private:
    static bool IsAllowed(bool inIsForAMoment);  // on this thread

    const Wait mAllowed;
    static std::atomic<void (*)()> sBreach;
};

}  // namespace vidavad::filesupport
