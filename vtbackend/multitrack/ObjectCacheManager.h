#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <map>

namespace vtb {

/// Objects that are too large to be stored with what refers to them, by id, for the life of the process. Any thread.
template <class T>
class ObjectCacheManager {
public:
    static ObjectCacheManager& GetInstance() {
        static ObjectCacheManager instance;
        return instance;
    }

    void AddObjectCache(const vidavad::utility::Guid& inID, const T& inObject) {
        const Locker lock(mMutex, "vtb::ObjectCacheManager::AddObjectCache");
        mObjects[inID] = inObject;
    }

    /// False, with outObject untouched, when there is none.
    bool GetObjectCache(const vidavad::utility::Guid& inID, T& outObject) const {
        const Locker lock(mMutex, "vtb::ObjectCacheManager::GetObjectCache");
        const auto found = mObjects.find(inID);
        if (found == mObjects.end()) return false;
        outObject = found->second;
        return true;
    }

    bool RemoveObjectCache(const vidavad::utility::Guid& inID) {
        const Locker lock(mMutex, "vtb::ObjectCacheManager::RemoveObjectCache");
        return mObjects.erase(inID) != 0;
    }

private:
    using Locker = vidavad::threads::RecursiveMutex::ScLocker;

    ObjectCacheManager() = default;
    ~ObjectCacheManager() = default;

    mutable vidavad::threads::RecursiveMutex mMutex;
    std::map<vidavad::utility::Guid, T> mObjects;
};

}  // namespace vtb
