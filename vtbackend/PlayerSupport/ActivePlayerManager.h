#pragma once

#include <boost/signals2.hpp>

#include <memory>

namespace zedevirav {
class Player;
}

namespace vtb {

/// Hands the device from one player to another. Main thread.
class ActivePlayerManager {
public:
    using PlayerPtr = std::shared_ptr<zedevirav::Player>;
    using ChangedSignal = boost::signals2::signal<void(const PlayerPtr& inOld, const PlayerPtr& inNew)>;

    static ActivePlayerManager& Get();

    PlayerPtr GetActivePlayer() const;
    /// Stops the old one. A player without a master stream takes the device from it all the same.
    void SetActivePlayer(const PlayerPtr& inPlayer);
    boost::signals2::connection ConnectActivePlayerPreChanged(const ChangedSignal::slot_type& inSlot);
    boost::signals2::connection ConnectActivePlayerPostChanged(const ChangedSignal::slot_type& inSlot);

private:
    ActivePlayerManager() = default;

    ChangedSignal mPreChanged, mPostChanged;
};

}  // namespace vtb
