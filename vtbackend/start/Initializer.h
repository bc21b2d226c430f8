/// Brings the engine's services up and down in their one order.
#pragma once

#include <memory>

namespace vtb {

/// The application makes one, calls Initialize once on its user-interface thread, whose event loop the engine adopts,
/// and Terminate on the same thread before it unloads the library or ends. A service that cannot start reports
/// through its own means.
///
/// Two parts of one application that know nothing of each other, as two plug-ins, each make their own: the first one
/// starts the services, the last one stops them. A copy belongs to the same part, which starts and stops them once.
class Initializer {
public:
    Initializer() = default;
    Initializer(const Initializer&) = default;
    Initializer& operator=(const Initializer&) = default;
    void Initialize();
    void Terminate();

private:
    std::shared_ptr<bool> mInitialized = std::make_shared<bool>(false);
};

}  // namespace vtb
