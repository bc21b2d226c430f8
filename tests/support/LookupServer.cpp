/*
 * Answers HTTP requests on a thread of its own, one caller after another. The constructor has the
 * socket listening and the port known before the thread starts, so GetAddress can be used at once.
 * Serve reads a whole request, keeps it, sends the answer and waits until the caller hangs up. The
 * destructor therefore needs callers to have hung up, or its join would wait for them.
 */
#include "support/LookupServer.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <utility>

namespace test {

LookupServer::LookupServer(std::string inAnswer) : mAnswer(std::move(inAnswer)) {
    mSocket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // The port is left at zero, so the system picks a free one, which is asked for below.
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ::bind(mSocket, reinterpret_cast<sockaddr*>(&address), sizeof address);
    ::listen(mSocket, 8);
    socklen_t size = sizeof address;
    ::getsockname(mSocket, reinterpret_cast<sockaddr*>(&address), &size);
    mPort = ntohs(address.sin_port);
    mThread = std::thread([this] { Serve(); });
}

LookupServer::~LookupServer() {
    // Set before the shutdown, so that Serve finds it when its accept fails. The socket is closed
    // only after the join, when the thread no longer uses its number.
    mIsEnding = true;
    ::shutdown(mSocket, SHUT_RDWR);  // ends the wait for callers
    mThread.join();
    ::close(mSocket);
}

void LookupServer::Serve() {
    while (!mIsEnding) {
        const int caller = ::accept4(mSocket, nullptr, nullptr, SOCK_CLOEXEC);
        if (caller < 0) continue;
        std::string request;
        // A request is whole at the end of its header, or so many bytes later as it announces.
        // With the blank line found at 100 and a length of 20 that is at 124 bytes. The 16 skipped
        // below are the characters of "Content-Length: ".
        const auto isWhole = [&] {
            const std::size_t header = request.find("\r\n\r\n");
            const std::size_t length = request.find("Content-Length: ");
            return header != request.npos &&
                   (length == request.npos || request.size() >= header + 4 + std::stoul(request.substr(length + 16)));
        };
        char bytes[4096];
        for (ssize_t count = 1; count > 0 && !isWhole();) {
            count = ::recv(caller, bytes, sizeof bytes, 0);
            if (count > 0) request.append(bytes, static_cast<std::size_t>(count));
        }
        // Stored before the answer is sent, so whoever has the answer can read the request.
        mRequest = request;
        if (!mAnswer.empty()) {
            ::send(caller, mAnswer.data(), mAnswer.size(), MSG_NOSIGNAL);
            ::shutdown(caller, SHUT_WR);
        }
        while (::recv(caller, bytes, sizeof bytes, 0) > 0) {
        }  // until the caller hangs up
        ::close(caller);
    }
}

std::string LookupServer::MakeAnswer(const std::string& inText) {
    return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(inText.size()) + "\r\n\r\n" + inText;
}

}  // namespace test
