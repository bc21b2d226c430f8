#include "vtbackend/IO/CD/HttpConnection.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include <netdb.h>

#include <optional>
#include <utility>

namespace vtb {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;

constexpr std::uint64_t kLongestAnswer = 4 << 20;

using Addresses = asio::ip::tcp::resolver::results_type;

/// What the system writes into while it looks a name up.
struct NameLookup {
    NameLookup(const std::string& inHost, const std::string& inPort) : host(inHost), port(inPort) {
        hints.ai_socktype = SOCK_STREAM;
        request.ar_name = host.c_str();
        request.ar_service = port.c_str();
        request.ar_request = &hints;
    }
    ~NameLookup() {
        if (request.ar_result) ::freeaddrinfo(request.ar_result);
    }
    NameLookup(const NameLookup&) = delete;

    const std::string host, port;
    addrinfo hints{};
    gaicb request{};
};

/// No addresses when the name is unknown, or nobody has answered in time.
Addresses LookUp(const std::string& inHost, const std::string& inPort, std::chrono::milliseconds inTimeLimit) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + inTimeLimit;
    auto lookup = std::make_unique<NameLookup>(inHost, inPort);
    gaicb* const request = &lookup->request;
    if (::getaddrinfo_a(GAI_NOWAIT, const_cast<gaicb**>(&request), 1, nullptr) != 0) return {};
    while (::gai_error(request) == EAI_INPROGRESS) {
        const auto left = std::chrono::duration_cast<std::chrono::nanoseconds>(end - Clock::now());
        if (left.count() <= 0) {
            // Nothing stops the system once it has begun. It keeps what it still writes into.
            if (::gai_cancel(request) == EAI_NOTCANCELED) lookup.release();
            return {};
        }
        const timespec wait = {left.count() / 1'000'000'000, left.count() % 1'000'000'000};
        ::gai_suspend(&request, 1, &wait);
    }
    if (::gai_error(request) != 0) return {};
    return Addresses::create(request->ar_result, inHost, inPort);
}

}  // namespace

struct HttpSession::Impl {
    asio::io_context context;

    /// Runs what inStart begins, and gives its result. inStop must end it when the time is up.
    template <class Start, class Stop>
    bool Run(std::chrono::milliseconds inTimeLimit, const Start& inStart, const Stop& inStop) {
        std::optional<beast::error_code> result;
        inStart([&](beast::error_code inError, auto&&...) { result = inError; });
        context.restart();
        context.run_for(inTimeLimit);
        const bool isInTime = result.has_value();
        if (!isInTime) {
            inStop();
            context.restart();
            context.run();
        }
        return isInTime && !*result;
    }
};

HttpSession::HttpSession() : mImpl(std::make_unique<Impl>()) {}

HttpSession::~HttpSession() = default;

struct HttpConnection::Impl {
    Impl(std::shared_ptr<HttpSession> inSession, const std::string& inServer, std::string inAgent,
         std::chrono::milliseconds inTimeLimit)
        : session(std::move(inSession)),
          server(inServer),
          host(inServer.substr(0, inServer.find(':'))),
          port(inServer.find(':') == inServer.npos ? "80" : inServer.substr(inServer.find(':') + 1)),
          agent(std::move(inAgent)),
          timeLimit(inTimeLimit),
          socket(session->mImpl->context) {}

    template <class Start>
    bool Run(const Start& inStart) {
        return session->mImpl->Run(timeLimit, inStart, [this] { Close(); });
    }

    bool Connect() {
        const Addresses addresses = LookUp(host, port, timeLimit);
        return !addresses.empty() && Run([&](auto inDone) { asio::async_connect(socket, addresses, inDone); });
    }

    void Close() {
        beast::error_code ignored;
        socket.close(ignored);
    }

    const std::shared_ptr<HttpSession> session;
    const std::string server, host, port, agent;
    const std::chrono::milliseconds timeLimit;
    asio::ip::tcp::socket socket;
};

HttpConnection::HttpConnection(std::unique_ptr<Impl> inImpl) : mImpl(std::move(inImpl)) {}

HttpConnection::~HttpConnection() = default;

std::shared_ptr<HttpConnection> HttpConnection::Open(const std::shared_ptr<HttpSession>& inSession,
                                                     const std::string& inServer, const std::string& inAgent,
                                                     std::chrono::milliseconds inTimeLimit) {
    auto impl = std::make_unique<Impl>(inSession, inServer, inAgent, inTimeLimit);
    if (impl->host.empty() || !impl->Connect()) return nullptr;
    return std::shared_ptr<HttpConnection>(new HttpConnection(std::move(impl)));
}

bool HttpConnection::Post(const std::string& inPath, const std::string& inBody, std::string& outAnswer) {
    if (!mImpl->socket.is_open() && !mImpl->Connect()) return false;
    http::request<http::string_body> request(http::verb::post, inPath, 11);
    request.set(http::field::host, mImpl->server);  // with its port: one machine may be several servers
    request.set(http::field::user_agent, mImpl->agent);
    request.set(http::field::content_type, "application/x-www-form-urlencoded");
    request.set(http::field::connection, "close");
    request.body() = inBody;
    request.prepare_payload();

    beast::flat_buffer buffer;
    http::response_parser<http::string_body> answer;
    answer.body_limit(kLongestAnswer);
    const bool isAnswered = mImpl->Run([&](auto inDone) { http::async_write(mImpl->socket, request, inDone); }) &&
                            mImpl->Run([&](auto inDone) { http::async_read(mImpl->socket, buffer, answer, inDone); });
    mImpl->Close();
    if (!isAnswered || answer.get().result() != http::status::ok) return false;
    outAnswer = std::move(answer.get().body());
    return true;
}

}  // namespace vtb
