#pragma once

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <map>
#include <memory>

namespace vtb {

/// Objects that are too large to be stored with what refers to them, by id. Each stays until it is removed, or its last
/// holder goes. Any thread.
template <class T>
class ObjectCacheManager {
public:
    static ObjectCacheManager& GetInstance() {
        static auto* const instance = new ObjectCacheManager;  // there may be holders to the very end
        return *instance;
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

    /// The object goes with the last one who has this.
    std::shared_ptr<const void> Hold(const vidavad::utility::Guid& inID) {
        const Locker lock(mMutex, "vtb::ObjectCacheManager::Hold");
        std::weak_ptr<const void>& known = mHolds[inID];
        std::shared_ptr<const void> hold = known.lock();
        if (!hold) known = hold = std::shared_ptr<const void>(this, [this, inID](const void*) { EndHold(inID); });
        return hold;
    }

private:
    using Locker = vidavad::threads::RecursiveMutex::ScLocker;

    ObjectCacheManager() = default;
    ~ObjectCacheManager() = default;

    void EndHold(const vidavad::utility::Guid& inID) {
        typename std::map<vidavad::utility::Guid, T>::node_type object;  // ends behind the lock
        const Locker lock(mMutex, "vtb::ObjectCacheManager::EndHold");
        const auto known = mHolds.find(inID);
        if (known == mHolds.end() || !known->second.expired()) return;  // somebody holds it again
        mHolds.erase(known);
        object = mObjects.extract(inID);
    }

    mutable vidavad::threads::RecursiveMutex mMutex;
    std::map<vidavad::utility::Guid, T> mObjects;
    std::map<vidavad::utility::Guid, std::weak_ptr<const void>> mHolds;
};

}  // namespace vtb
