/*
 * Sends HTTP POST requests through libcurl. A session owns one curl handle that its connections
 * share, so their requests can't overlap: Prepare() resets the handle and sets it up anew for each
 * use. Open() only tries whether the server can be reached; Post() connects again for its request
 * and collects the answer in memory.
 */
#include "vtbackend/IO/CD/HttpConnection.h"

#include <curl/curl.h>

#include <cstddef>
#include <utility>

namespace vtb {

namespace {

constexpr std::size_t kLongestAnswer = 4 << 20;

// curl calls this for each piece of the answer. Past 4 MiB the error value stops the transfer, so
// Post() returns false and not a shortened text.
std::size_t AddToAnswer(const char* inBytes, std::size_t, std::size_t inCount, void* ioAnswer) {
    auto& answer = *static_cast<std::string*>(ioAnswer);
    if (answer.size() + inCount > kLongestAnswer) return CURL_WRITEFUNC_ERROR;
    answer.append(inBytes, inCount);
    return inCount;
}

}  // namespace

// curl_easy_init() may give null, which Open() tests before it uses the handle.
HttpSession::HttpSession() : mRequests(::curl_easy_init()) {}

HttpSession::~HttpSession() {
    ::curl_easy_cleanup(mRequests);
}

HttpConnection::HttpConnection(std::shared_ptr<HttpSession> inSession, const std::string& inServer, std::string inAgent,
                               std::chrono::milliseconds inTimeLimit)
    : mSession(std::move(inSession)),
      mAddress("http://" + inServer),
      mAgent(std::move(inAgent)),
      mTimeLimit(inTimeLimit) {}

std::shared_ptr<HttpConnection> HttpConnection::Open(const std::shared_ptr<HttpSession>& inSession,
                                                     const std::string& inServer, const std::string& inAgent,
                                                     std::chrono::milliseconds inTimeLimit) {
    if (inServer.empty() || !inSession->mRequests) return nullptr;
    std::shared_ptr<HttpConnection> connection(new HttpConnection(inSession, inServer, inAgent, inTimeLimit));
    CURL* const request = connection->Prepare("/");
    ::curl_easy_setopt(request, CURLOPT_CONNECT_ONLY, 1L);
    return ::curl_easy_perform(request) == CURLE_OK ? connection : nullptr;
}

// The reset also removes CURLOPT_CONNECT_ONLY, which Open() has set, and the pointers to the last
// request's body and answer.
void* HttpConnection::Prepare(const std::string& inPath) const {
    CURL* const request = mSession->mRequests;
    // By default connecting may take 10 seconds and the whole request 20.
    const auto limit = static_cast<long>(mTimeLimit.count());
    ::curl_easy_reset(request);
    ::curl_easy_setopt(request, CURLOPT_URL, (mAddress + inPath).c_str());
    ::curl_easy_setopt(request, CURLOPT_PROTOCOLS_STR, "http");
    ::curl_easy_setopt(request, CURLOPT_NOSIGNAL, 1L);  // this thread may be anybody's
    ::curl_easy_setopt(request, CURLOPT_FORBID_REUSE, 1L);
    ::curl_easy_setopt(request, CURLOPT_USERAGENT, mAgent.c_str());
    ::curl_easy_setopt(request, CURLOPT_CONNECTTIMEOUT_MS, limit);
    ::curl_easy_setopt(request, CURLOPT_TIMEOUT_MS, 2 * limit);  // the time for connecting included
    return request;
}

bool HttpConnection::Post(const std::string& inPath, const std::string& inBody, std::string& outAnswer) {
    CURL* const request = Prepare(inPath);
    // Collected here and moved out at the end, so that a failure leaves outAnswer alone. curl
    // doesn't copy the body set as CURLOPT_POSTFIELDS, but inBody outlives the request.
    std::string answer;
    ::curl_easy_setopt(request, CURLOPT_POSTFIELDSIZE, static_cast<long>(inBody.size()));
    ::curl_easy_setopt(request, CURLOPT_POSTFIELDS, inBody.c_str());
    ::curl_easy_setopt(request, CURLOPT_WRITEFUNCTION, &AddToAnswer);
    ::curl_easy_setopt(request, CURLOPT_WRITEDATA, &answer);
    long status = 0;
    if (::curl_easy_perform(request) != CURLE_OK ||
        ::curl_easy_getinfo(request, CURLINFO_RESPONSE_CODE, &status) != CURLE_OK || status != 200)
        return false;
    outAnswer = std::move(answer);
    return true;
}

}  // namespace vtb
