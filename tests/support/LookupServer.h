/// A web server on this machine that gives one answer to every request.
#pragma once

#include <atomic>
#include <string>
#include <thread>

namespace test {

class LookupServer {
public:
    /// The whole answer, with its header. An empty one is never sent: the caller waits in vain.
    explicit LookupServer(std::string inAnswer);
    ~LookupServer();
    LookupServer(const LookupServer&) = delete;

    std::string GetAddress() const { return "127.0.0.1:" + std::to_string(mPort); }
    /// Of the last request. Valid once its answer has come.
    const std::string& GetRequest() const { return mRequest; }

    static std::string MakeAnswer(const std::string& inText);

private:
    void Serve();

    const std::string mAnswer;
    std::string mRequest;
    int mSocket = -1;
    int mPort = 0;
    std::atomic<bool> mIsEnding{false};
    std::thread mThread;
};

}  // namespace test
