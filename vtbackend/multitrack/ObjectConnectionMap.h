#pragma once

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <map>

namespace vtb {

/// At most one connection for each object to one of its signals. They end with the map, and with the object, which the
/// map does not keep alive.
template <class Object>
class ObjectConnectionMap {
public:
    /// Does nothing for an object that is connected.
    template <class Signal>
    void Connect(const boost::intrusive_ptr<Object>& inObject, Signal& ioSignal,
                 const typename Signal::slot_type& inSlot) {
        auto& connection = mConnections[inObject.get()];
        // An ended connection belonged to an object that is gone, and this one has its address.
        if (!connection.connected()) connection = ioSignal.connect(inSlot);
    }

    /// False when there was none.
    bool Disconnect(const boost::intrusive_ptr<Object>& inObject) {
        const auto found = mConnections.find(inObject.get());
        if (found == mConnections.end()) return false;
        const bool wasConnected = found->second.connected();
        mConnections.erase(found);
        return wasConnected;
    }

private:
    std::map<const Object*, boost::signals2::scoped_connection> mConnections;
};

}  // namespace vtb
