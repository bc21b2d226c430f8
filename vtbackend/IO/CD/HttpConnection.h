/// Requests to a web server, with a limit of time for each step.
#pragma once

#include <chrono>
#include <memory>
#include <string>

namespace vtb {

/// One thread at a time uses a session and its connections. Nothing throws.
class HttpSession {
public:
    HttpSession();
    ~HttpSession();

private:
    friend class HttpConnection;
    struct Impl;
    const std::unique_ptr<Impl> mImpl;
};

class HttpConnection {
public:
    static constexpr std::chrono::seconds kTimeLimit{10};  // for connecting, and again for each answer

    /// inServer: a name, perhaps with a port ("name:8080"). Null when nobody answers there in time.
    static std::shared_ptr<HttpConnection> Open(const std::shared_ptr<HttpSession>& inSession,
                                                const std::string& inServer, const std::string& inAgent,
                                                std::chrono::milliseconds inTimeLimit = kTimeLimit);
    ~HttpConnection();

    /// False unless the server answers with status 200 and the whole of its text. A second request opens the connection
    /// again.
    bool Post(const std::string& inPath, const std::string& inBody, std::string& outAnswer);

private:
    struct Impl;
    explicit HttpConnection(std::unique_ptr<Impl> inImpl);
    const std::unique_ptr<Impl> mImpl;
};

}  // namespace vtb
