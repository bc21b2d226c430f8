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

    void Disconnect(const boost::intrusive_ptr<Object>& inObject) { mConnections.erase(inObject.get()); }

private:
    std::map<const Object*, boost::signals2::scoped_connection> mConnections;
};

}  // namespace vtb
