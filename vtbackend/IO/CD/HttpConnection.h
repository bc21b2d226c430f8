/// Requests to a web server, with a limit of time for each step.
#pragma once

#include <chrono>
#include <memory>
#include <string>

namespace vtb {

/// What a program needs in order to ask web servers, through the proxy that its user has set. One thread at a time uses
/// a session and its connections. Nothing throws.
class HttpSession {
public:
    HttpSession();
    ~HttpSession();
    HttpSession(const HttpSession&) = delete;
    HttpSession& operator=(const HttpSession&) = delete;

private:
    friend class HttpConnection;
    void* const mRequests;
};

class HttpConnection {
public:
    static constexpr std::chrono::seconds kTimeLimit{10};  // for connecting, and again for each answer

    /// inServer: a name, perhaps with a port ("name:8080"). Null when nobody answers there in time.
    static std::shared_ptr<HttpConnection> Open(const std::shared_ptr<HttpSession>& inSession,
                                                const std::string& inServer, const std::string& inAgent,
                                                std::chrono::milliseconds inTimeLimit = kTimeLimit);

    /// False unless the server answers with status 200 and the whole of its text.
    bool Post(const std::string& inPath, const std::string& inBody, std::string& outAnswer);

private:
    HttpConnection(std::shared_ptr<HttpSession> inSession, const std::string& inServer, std::string inAgent,
                   std::chrono::milliseconds inTimeLimit);
    /// Sets what all requests share, and forgets the one before.
    void* Prepare(const std::string& inPath) const;

    const std::shared_ptr<HttpSession> mSession;
    const std::string mAddress, mAgent;
    const std::chrono::milliseconds mTimeLimit;
};

}  // namespace vtb
