#pragma once

#include <atomic>

namespace vtb::afs {

/// While one lives, what is kept free on the temp drives counts as room: for audio that exists nowhere else, and has no
/// time to wait.
class LastRoom {
public:
    LastRoom() { ++sUsers; }
    ~LastRoom() { --sUsers; }
    LastRoom(const LastRoom&) = delete;
    LastRoom& operator=(const LastRoom&) = delete;

    static bool IsUsed() { return sUsers > 0; }

private:
    static inline std::atomic<int> sUsers{0};
};

}  // namespace vtb::afs
