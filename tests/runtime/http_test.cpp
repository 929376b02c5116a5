/*
 * Drives an HTTP client against a scripted server in the same process and checks how it handles
 * redirects, limits, broken answers, refused addresses and its own end. The runtime loops on a
 * second thread, while the test thread hands over a request and blocks until a promise brings the
 * answer. The server chooses its reply by method and path, so a new case begins with a path there.
 */
#include "runtime/http.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <thread>

#include "runtime/http_json.h"
#include "support/http_server.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// The order of the members matters. They are destroyed from the last to the first, so the thread
// is joined before the client, the runtime and the server go.
struct HttpTest : testing::Test {
    std::atomic<int> unanswered = 0;
    HttpServer server{[this](std::string request) -> std::string {
        auto path = request.substr(0, request.find(" HTTP"));
        if (path == "GET /hop") return HttpServer::reply("302 Found", "moved", "Location: /end\r\n");
        if (path == "GET /loop") return HttpServer::reply("302 Found", "", "Location: /loop\r\n");
        if (path == "GET /file")
            return HttpServer::reply("302 Found", "", "Location: file:///etc/passwd\r\n");
        if (path == "GET /end")
            return HttpServer::reply("200 OK", "end", "Set-Cookie: a=1\r\nSet-Cookie: b=2\r\n");
        if (path == "HEAD /large" || path == "GET /large")
            return HttpServer::reply("200 OK", std::string(100'000, 'x'));
        // Says keep-alive and gives the length, so the client knows where the body ends and can
        // use the connection again.
        if (path == "GET /open")
            return "HTTP/1.1 200 OK\r\nConnection: keep-alive\r\nContent-Length: 4\r\n\r\nopen";
        // Promises 100 bytes and delivers 9, so the body ends too early.
        if (path == "GET /cut") return "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nonly this";
        if (path == "GET /headers") {
            std::string lines;
            for (int i = 0; i < 400; ++i) lines += "X-Filler: " + std::string(1000, 'x') + "\r\n";
            return HttpServer::reply("200 OK", "", lines);
        }
        if (path == "POST /echo") return HttpServer::reply("404 Not Found", request);
        // No path has matched, and the empty reply leaves the client without an answer. Requests
        // for /never count on this.
        ++unanswered;
        return "";
    }};
    Runtime runtime;
    std::unique_ptr<HttpClient> client = std::make_unique<HttpClient>(runtime);

    std::jthread thread{[this] { runtime.run(); }};
    // Without the stop, run() would not return and the join of the thread would wait forever.
    ~HttpTest() override { runtime.stop(); }

    // Blocks until the task has set the promise, which also keeps the locals alive that the task
    // refers to. A call on the runtime's own thread would wait for itself.
    Result<HttpAnswer> send(HttpRequest request) {
        std::promise<Result<HttpAnswer>> answer;
        runtime.spawn([&]() -> Task<> {
            answer.set_value(co_await (*client)(request));
            co_return Result<>();
        });
        return answer.get_future().get();
    }
    HttpRequest get(const std::string& path) { return {.url = server.url(path)}; }
};

TEST_F(HttpTest, AnswersCarryStatusHeadersAndBody) {
    auto answer =
        send({.url = server.url("/echo"), .headers = {{"X-Mine", "yes"}}, .body = std::string("a\0b", 3)});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status, 404);
    EXPECT_THAT(answer->body, testing::HasSubstr("X-Mine: yes\r\n"));
    EXPECT_TRUE(answer->body.ends_with(std::string("\r\n\r\na\0b", 7)));
    EXPECT_FALSE(send({.url = server.url("/echo"), .headers = {{"X-Mine", "yes\r\nX-Forged: 1"}}}));
}

TEST_F(HttpTest, TheHeadComesWithoutItsBody) {
    auto request = get("/large");
    request.only_head = true;
    auto answer = send(request);
    ASSERT_TRUE(answer);
    // Checks two things at once: the length is that of the full body, and a body that came along
    // would make the text longer.
    EXPECT_EQ(answer->header("content-length") + answer->body, "100000");
}

TEST_F(HttpTest, RedirectsAreBoundedAndLeadToTheWebOnly) {
    EXPECT_EQ(send(get("/hop"))->status, 302);
    auto hop = get("/hop");
    hop.redirects = 1;
    auto answer = send(hop);
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->url, server.url("/end"));
    EXPECT_EQ(answer->body, "end");
    // The lookup gives the first of two equal names, while the list keeps both, with their names
    // in lower case.
    EXPECT_EQ(answer->header("set-cookie"), "a=1");
    EXPECT_EQ(std::ranges::count(answer->headers, "set-cookie", &HttpHeaders::value_type::first), 2);
    // /loop still redirects after the third hop, and /file leaves HTTP with its first.
    for (auto path : {"/loop", "/file"}) {
        auto request = get(path);
        request.redirects = 3;
        EXPECT_FALSE(send(request)) << path;
    }
    EXPECT_FALSE(send({.url = "file:///etc/passwd"}));
}

TEST_F(HttpTest, WhatIsTooLargeCutOffOrTooSlowIsAnError) {
    auto large = get("/large");
    large.body_limit = 99'999;
    EXPECT_EQ(send(large), fail("HTTP answer is too large"));
    EXPECT_EQ(send(get("/headers")), fail("HTTP answer has too many headers"));
    EXPECT_FALSE(send(get("/cut")));
    auto slow = get("/never");
    slow.timeout = 50ms;
    EXPECT_EQ(send(slow), std::unexpected(http_timeout));
}

TEST_F(HttpTest, TheBeginningIsTakenWhereItWillDo) {
    auto large = get("/large"), cut = get("/cut");
    // The limit and the early end now finish the body instead of failing the request.
    large.accepts_partial_body = cut.accepts_partial_body = true;
    large.body_limit = 1000;
    EXPECT_EQ(send(large)->body, std::string(1000, 'x'));
    EXPECT_EQ(send(cut)->body, "only this");
    EXPECT_EQ(send(cut)->status, 200);
}

TEST_F(HttpTest, ReceiverTakesTheBodyInPieces) {
    std::size_t received = 0;
    auto request = get("/large");
    // The limit of 10 does not count here: 100,000 bytes pass through the receiver, and none are
    // kept in the body.
    request.body_limit = 10;
    request.receive = [&](std::string_view piece, std::uint64_t total) {
        EXPECT_EQ(total, 100'000u);
        received += piece.size();
        return true;
    };
    EXPECT_EQ(send(request)->body, "");
    EXPECT_EQ(received, 100'000u);
    request.receive = [](auto, auto) { return false; };
    EXPECT_FALSE(send(request));
}

TEST_F(HttpTest, ReceiverThatWaitsHoldsUpNobody) {
    auto request = get("/large");
    // The inner send needs the runtime to carry a second transfer while this receiver blocks. On
    // the runtime's thread it would wait forever.
    request.receive = [&](auto, auto) { return send(get("/large")).has_value(); };
    EXPECT_TRUE(send(request));
}

TEST_F(HttpTest, ServicesAnswerWithOneJsonText) {
    // The byte 0xFF is not valid UTF-8 and comes out as U+FFFD. A line break after the JSON is
    // accepted, but other text after it, or no text at all, is an error.
    std::map<std::string, std::pair<int, std::string>> pages{{"/good", {200, "{\"a\": \"\xff\"}\n"}},
                                                             {"/more", {200, "{} x"}},
                                                             {"/empty", {200, ""}},
                                                             {"/gone", {503, "{}"}}};
    Http http = [&](HttpRequest request) -> Task<HttpAnswer> {
        auto [status, body] = pages.at(request.url);
        co_return HttpAnswer{.status = status, .body = body};
    };
    auto ask = [&](std::string url) {
        std::promise<Result<Json>> answer;
        runtime.spawn([&]() -> Task<> {
            answer.set_value(co_await http_get_text(http, url));
            co_return Result<>();
        });
        return answer.get_future().get();
    };
    EXPECT_EQ(ask("/good"), Json({{"a", "\uFFFD"}}));
    EXPECT_FALSE(ask("/more"));
    EXPECT_FALSE(ask("/empty"));
    EXPECT_EQ(ask("/gone"), fail("HTTP 503 Service Unavailable (/gone)"));
}

// `may_connect` must get the resolved IP address, even if the URL contains a host name.
TEST_F(HttpTest, RefusedAddressesAreNotConnectedTo) {
    std::vector<std::string> asked;
    auto request = get("/end");
    request.may_connect = [&](const std::string& address) { return asked.push_back(address), false; };
    EXPECT_FALSE(send(request));
    request.url = "http://localhost:" + std::to_string(server.port) + "/end";
    request.may_connect = [&](const std::string& address) {
        return asked.push_back(address), address == "127.0.0.1";
    };
    EXPECT_EQ(send(request)->body, "end");
    EXPECT_THAT(asked, testing::Contains("127.0.0.1").Times(testing::Ge(2)));

    // The client keeps its connection to `server` open. Then `other` redirects it to `server`, and from that
    // moment `may_connect` forbids all addresses. The client must not use the open connection either.
    EXPECT_EQ(send(get("/open"))->body, "open");
    // Set before the redirect is sent, so the connection to `other` is still allowed and the next
    // one is not.
    std::atomic<bool> is_led = false;
    HttpServer other([&](auto) {
        is_led = true;
        return HttpServer::reply("302 Found", "", "Location: " + server.url("/open") + "\r\n");
    });
    request = {.url = other.url("/"), .redirects = 1, .may_connect = [&](auto&) { return !is_led; }};
    EXPECT_FALSE(send(request));
    // Shows that the refusal came after the redirect and not at the first connection.
    EXPECT_TRUE(is_led);
}

TEST_F(HttpTest, EndsWithTransfersUnderWay) {
    for (int i = 0; i < 3; ++i)
        runtime.spawn([&]() -> Task<> {
            auto answer = co_await (*client)(get("/never"));
            ADD_FAILURE() << "answered";
            co_return Result<>();
        });
    while (unanswered < 3) std::this_thread::sleep_for(1ms);
    // The loop must have ended before this thread destroys the client, or both would use it at
    // once.
    runtime.stop();
    thread.join();
    auto start = Clock::now();
    client.reset();
    // without the cancellation, the transfers would time out after 30 s
    EXPECT_LT(Clock::now() - start, 10s);
}

}  // namespace
}  // namespace kq
