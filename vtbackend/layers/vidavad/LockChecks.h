/// Says which lock guards what, so that clang checks it (-Wthread-safety). Other compilers see nothing of it.
///
///     class Log {
///     public:
///         void Add(std::string inLine) {
///             const vidavad::threads::ScLock lock(mLock);
///             mLines.push_back(std::move(inLine));
///             DropOldest();
///         }
///
///     private:
///         void DropOldest() VT_REQUIRES(mLock);  // to be called with it held
///
///         vidavad::threads::CheckedMutex mLock;
///         std::deque<std::string> mLines VT_GUARDED_BY(mLock);
///     };
///
/// It looks at one function at a time, and a lambda is one: it captures what it needs, or says VT_REQUIRES for itself.
#pragma once

#ifdef __clang__
#define VT_LOCK_CHECK(...) __attribute__((__VA_ARGS__))
#else
#define VT_LOCK_CHECK(...)
#endif

#define VT_GUARDED_BY(inLock) VT_LOCK_CHECK(guarded_by(inLock))
#define VT_REQUIRES(...) VT_LOCK_CHECK(requires_capability(__VA_ARGS__))
#define VT_REQUIRES_SHARED(...) VT_LOCK_CHECK(requires_shared_capability(__VA_ARGS__))

// For the locks themselves and those who hold them for a scope
#define VT_LOCK VT_LOCK_CHECK(capability("lock"))
#define VT_SCOPED_LOCK VT_LOCK_CHECK(scoped_lockable)
#define VT_ACQUIRES(...) VT_LOCK_CHECK(acquire_capability(__VA_ARGS__))
#define VT_ACQUIRES_SHARED(...) VT_LOCK_CHECK(acquire_shared_capability(__VA_ARGS__))
#define VT_TRIES() VT_LOCK_CHECK(try_acquire_capability(true))
#define VT_TRIES_SHARED() VT_LOCK_CHECK(try_acquire_shared_capability(true))
#define VT_RELEASES(...) VT_LOCK_CHECK(release_capability(__VA_ARGS__))
#define VT_RELEASES_SHARED(...) VT_LOCK_CHECK(release_shared_capability(__VA_ARGS__))
