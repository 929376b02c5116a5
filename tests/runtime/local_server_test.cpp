/*
 * Checks how HTTP requests are read from raw bytes, how answers are written, and how a local
 * server treats real connections. The first tests call the reader and the writer directly, without
 * a network. The others start a server on a free port and talk to it from tasks on the same
 * runtime, so neither side may block the thread. Each of these tests brings its own handler.
 */
#include "runtime/local_server.h"

#include <sys/resource.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "support/browser_socket.h"
#include "support/real_time.h"

namespace kq {
namespace {

using namespace std::string_literals;

// 67,108,864 bytes. The cases below try this length, which is accepted, and one byte more, which
// gives 413.
constexpr std::uint64_t largest_body = 64 << 20;

// Gives the status of a refusal, 200 for a complete request, or 0 if the reader still waits for
// more bytes.
int status_of(const std::string& bytes) {
    LocalRequestReader reader(largest_body);
    int status = reader.take(bytes);
    return status || !reader.is_complete() ? status : 200;
}

TEST(LocalRequest, IsRefusedWhenItsHeadIsWrong) {
    auto get = [](const std::string& headers) { return "GET / HTTP/1.1\r\n" + headers + "\r\n"; };
    // Some limits are easy to miss. The first 20 bytes of the third case end right after "Host",
    // so the head is unfinished. A length of 20 digits does not fit into 64 bits and counts as
    // malformed (400), not as too large (413). A head without an end may reach 65,536 bytes, and
    // one more gives 431. Line feeds alone do not end a head.
    const std::pair<std::string, int> cases[] = {
        {get(""), 200},
        {"get /a\r\n\r\n", 200},
        {get("Host: x\r\n").substr(0, 20), 0},
        {"GET\r\n\r\n", 400},
        {" / HTTP/1.1\r\n\r\n", 400},
        {"GET http://example.org/ HTTP/1.1\r\n\r\n", 400},
        {get("no colon\r\n"), 400},
        {get("Transfer-Encoding: gzip, Chunked\r\nContent-Length: 1\r\n"), 411},
        {get("Content-Length: 0\r\n"), 200},
        {get("Content-Length: +2\r\n") + "ab", 200},
        {get("Content-Length: -2\r\n"), 400},
        {get("Content-Length: 1 2\r\n"), 400},
        {get("Content-Length:\r\n"), 400},
        {get("Content-Length: 67108864\r\n"), 0},
        {get("Content-Length: 67108865\r\n"), 413},
        {get("Content-Length: 99999999999999999999\r\n"), 400},
        {std::string(65536, 'x'), 0},
        {std::string(65537, 'x'), 431},
        {"GET / HTTP/1.1\nHost: x\n\n", 0},
    };
    for (auto& [bytes, status] : cases) EXPECT_EQ(status_of(bytes), status) << bytes.substr(0, 80);
}

TEST(LocalRequest, IsPutTogetherFromAnyPieces) {
    // The method becomes upper case, the later of two equal headers wins, and spaces around a
    // value go. The length counts bytes, so the line break inside "12\r\n5" belongs to the body.
    const std::string bytes =
        "post /a%20b?c=d HTTP/1.1\r\nX-Name:  first\r\nHost: [::1]:80\r\nx-name: last \r\n"
        "Content-Length: 5\r\n\r\n12\r\n5and more";
    for (std::size_t piece : {1, 3, 1000}) {
        LocalRequestReader reader(largest_body);
        std::size_t taken = 0;
        // If the request never became complete, substr would throw as soon as `taken` lies beyond
        // the end, so the loop cannot run forever.
        for (; !reader.is_complete(); taken += piece) ASSERT_EQ(reader.take(bytes.substr(taken, piece)), 0);
        EXPECT_EQ(reader.request.method, "POST");
        EXPECT_EQ(reader.request.target, "/a%20b?c=d");
        EXPECT_EQ(reader.request.path(), "/a%20b");
        EXPECT_EQ(reader.request.header("x-name"), "last");
        EXPECT_EQ(reader.request.header("host"), "[::1]:80");
        EXPECT_EQ(reader.request.body, "12\r\n5");
        // With smaller pieces the loop stops before all of the text after the body has been handed
        // over.
        if (piece == 1000) EXPECT_EQ(reader.rest, "and more");
    }
}

TEST(LocalAnswer, KeepsItsFormWhateverTheHeadersSay) {
    // Line breaks are taken out of a value, and a header with one in its name is left out. The
    // length and the transfer encoding given here are dropped in favour of the real length, 4. A
    // set-cookie value is the exception: its line feed separates two cookies, which get a line
    // each.
    EXPECT_EQ(local_answer_bytes(999,
                                 {{"a", "1\r\nb: 2"},
                                  {"bad\r\nname", "x"},
                                  {"Content-Length", "7"},
                                  {"set-cookie", "c=1; HttpOnly\nd=2"},
                                  {"transfer-encoding", "chunked"}},
                                 "body"),
              "HTTP/1.1 999 Status\r\na: 1b: 2\r\nset-cookie: c=1; HttpOnly\r\nset-cookie: d=2\r\n"
              "content-length: 4\r\nconnection: close\r\n\r\nbody");
}

struct LocalServerTest : RealTimeTest {
    // Empty until a test starts the server with the handler it needs.
    std::optional<LocalServer> server;

    // Counted anew for each step, so a long exchange may take more than 5 seconds in all.
    Time soon() const { return runtime.now() + seconds(5); }
    // Sends one request and collects the answer until the server closes the connection, which read
    // reports as an empty piece. A server that kept it open would make this fail at the deadline.
    Task<std::string> ask(std::string request, std::string host = "127.0.0.1") {
        auto stream =
            CO_TRY(co_await TcpStream::connect(runtime, host + ":" + std::to_string(server->port()), soon()));
        CO_TRY(co_await stream.write(request, soon()));
        std::string answer;
        for (;;) {
            auto bytes = CO_TRY(co_await stream.read(100'000, soon()));
            if (bytes.empty()) co_return answer;
            answer += bytes;
        }
    }
};

TEST_F(LocalServerTest, AnswersEachRequestOnceAndAlsoEarlyOnesWhole) {
    server = *LocalServer::listen(runtime, 0, [](LocalRequest request) -> Task<LocalAnswer> {
        // A handler that fails becomes a 502 with the text of the error as its body, here 13
        // bytes.
        if (request.path() == "/bad") co_return fail("no such thing");
        if (request.path() == "/socket")
            co_return LocalAnswer{.web_socket = [](WebSocket) -> Task<> {
                // Must not run: a plain GET has not asked for a WebSocket and gets a 400 instead.
                ADD_FAILURE();
                co_return Result<>();
            }};
        // The header reports the size of the body that arrived, so the test sees that all
        // 3,000,000 bytes came although only 3 go back.
        co_return LocalAnswer{.headers = {{"x-size", std::to_string(request.body.size())}},
                              .body = request.body.substr(0, 3)};
    });
    auto taken = LocalServer::listen(runtime, server->port(), {});
    EXPECT_EQ(taken.error().kind, failure::address_in_use);

    run([&]() -> Task<> {
        auto post = "POST /a HTTP/1.1\r\nContent-Length: 3000000\r\n\r\n" + std::string(3'000'000, 'x');
        EXPECT_EQ(co_await ask(post),
                  "HTTP/1.1 200 OK\r\nx-size: 3000000\r\ncontent-length: 3\r\nconnection: close\r\n\r\nxxx");
        EXPECT_EQ(co_await ask("GET /bad HTTP/1.1\r\n\r\n"),
                  "HTTP/1.1 502 Bad Gateway\r\ncontent-length: 13\r\nconnection: close\r\n\r\nno such thing");
        EXPECT_TRUE(CO_TRY(co_await ask("GET /socket HTTP/1.1\r\n\r\n")).starts_with("HTTP/1.1 400"));
        // The server refuses this request while the client is still sending data. The client must get the
        // answer nevertheless.
        auto large = "POST / HTTP/1.1\r\nContent-Length: 99999999\r\n\r\n" + std::string(3'000'000, 'x');
        EXPECT_TRUE(CO_TRY(co_await ask(large)).starts_with("HTTP/1.1 413"));
        co_return Result<>();
    });
}

TEST_F(LocalServerTest, BothAddressesOfThisComputerLeadToIt) {
    auto answer = [](LocalRequest request) -> Task<LocalAnswer> {
        co_return LocalAnswer{.body = request.path()};
    };
    auto other = TcpListener::listen(runtime, "[::1]:0", [](TcpStream) {});
    if (!other) GTEST_SKIP() << other.error().text;
    // The port is taken on the IPv6 side only, and that is enough to refuse it.
    EXPECT_EQ(LocalServer::listen(runtime, other->port(), answer).error().kind, failure::address_in_use);
    server = *LocalServer::listen(runtime, 0, answer);
    run([&]() -> Task<> {
        for (auto host : {"127.0.0.1", "[::1]"})
            EXPECT_TRUE(CO_TRY(co_await ask("GET /a HTTP/1.1\r\n\r\n", host)).ends_with("\r\n\r\n/a"));
        co_return Result<>();
    });
}

TEST_F(LocalServerTest, ThoseWhoDoNotFinishMakeRoomForOthers) {
    server =
        *LocalServer::listen(runtime, 0, [](LocalRequest) -> Task<LocalAnswer> { co_return LocalAnswer{}; });
    run([&]() -> Task<> {
        // The first round says nothing at all, the second sends 1 of the 9 bytes it has announced.
        for (std::string said : {"", "POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\n1"}) {
            // Holds the 250 connections open until the round ends, so the request below has to
            // find room beside them.
            std::vector<TcpStream> silent;
            for (int i = 0; i < 250; ++i) {
                silent.push_back(CO_TRY(co_await TcpStream::connect(
                    runtime, "127.0.0.1:" + std::to_string(server->port()), soon())));
                (void)co_await silent.back().write(said, soon());
            }
            EXPECT_TRUE(CO_TRY(co_await ask("GET / HTTP/1.1\r\n\r\n")).starts_with("HTTP/1.1 200")) << said;
        }
        co_return Result<>();
    });
}

TEST_F(LocalServerTest, ABodyThatIsNotAllowedIsNotRead) {
    server = *LocalServer::listen(
        runtime, 0,
        [](LocalRequest request) -> Task<LocalAnswer> {
            co_return LocalAnswer{.body = std::to_string(request.body.size())};
        },
        [](const LocalRequest& head) { return head.header("key") == "right"; });
    run([&]() -> Task<> {
        const std::string post = "POST / HTTP/1.1\r\nContent-Length: 30\r\nKey: ";
        // Only 5 of the 30 announced bytes are sent, so a server that waited for the body would
        // not answer in time.
        EXPECT_TRUE(CO_TRY(co_await ask(post + "wrong\r\n\r\nfirst")).ends_with("\r\n\r\n0"));
        EXPECT_TRUE(
            CO_TRY(co_await ask(post + "right\r\n\r\n" + std::string(30, 'x'))).ends_with("\r\n\r\n30"));
        co_return Result<>();
    });
}

TEST_F(LocalServerTest, CarriesMessagesBothWaysOverAWebSocket) {
    std::vector<WebSocket::Message> heard;
    bool ended = false;
    server = *LocalServer::listen(runtime, 0, [&](LocalRequest request) -> Task<LocalAnswer> {
        EXPECT_TRUE(request.wants_web_socket());
        co_return LocalAnswer{.web_socket = [&](WebSocket socket) -> Task<> {
                                  // The three messages are sent without waiting, so some of their
                                  // 15 MB must still be under way afterwards.
                                  for (int i = 0; i < 3; ++i)
                                      socket.send({.bytes = std::string(5'000'000, 'x')});
                                  EXPECT_GT(socket.under_way(), 0);
                                  while (auto message = co_await socket.read()) {
                                      // The browser side speaks only after it has read all three
                                      // messages, so nothing can be left to send.
                                      EXPECT_EQ(socket.under_way(), 0);
                                      heard.push_back(std::move(*message));
                                      socket.send({.bytes = "ä", .is_text = true});
                                  }
                                  ended = true;
                                  co_return Result<>();
                              },
                              .largest_message = 100'000};
    });
    run([&]() -> Task<> {
        // A message of exactly 100,000 bytes is heard and answered. One byte more ends the
        // conversation, so read gives nothing and the handler's loop stops.
        for (bool too_large : {false, true}) {
            ended = false;
            BrowserSocket far(runtime);
            // The cookie makes the head of the opening request more than 9000 bytes long, which
            // must not stop the connection.
            CO_TRY(
                co_await far.open(server->port(), "x.localhost", "/", {{"Cookie", std::string(9000, 'c')}}));
            for (int i = 0; i < 3; ++i)
                EXPECT_EQ(co_await far.next(), (WebSocket::Message{.bytes = std::string(5'000'000, 'x')}));
            co_await far.send({.bytes = std::string(too_large ? 100'001 : 100'000, 'm')});
            if (!too_large) {
                EXPECT_EQ(co_await far.next(), (WebSocket::Message{.bytes = "ä", .is_text = true}));
                co_await far.close();
            }
            // The handler notices the end a little later, so this gives it up to 5 seconds.
            for (int i = 0; i < 500 && !ended; ++i) co_await runtime.sleep_for(milliseconds(10));
            EXPECT_TRUE(ended);
        }
        EXPECT_EQ(heard, std::vector{WebSocket::Message{.bytes = std::string(100'000, 'm')}});
        co_return Result<>();
    });
}

namespace asio = boost::asio;

TEST_F(LocalServerTest, WaitsCalmlyWhenNoFileCanBeOpened) {
    server =
        *LocalServer::listen(runtime, 0, [](LocalRequest) -> Task<LocalAnswer> { co_return LocalAnswer{}; });
    run([&]() -> Task<> {
        rlimit usual;
        getrlimit(RLIMIT_NOFILE, &usual);
        // Opened before the limit falls, because this socket needs a file descriptor too.
        asio::ip::tcp::socket far(runtime.io(), asio::ip::tcp::v4());
        // Only the soft limit becomes 0. The hard limit stays, so the usual value can be set again
        // below.
        rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        // The system completes the connection on its own, even though the server cannot accept it
        // yet.
        co_await far.async_connect({asio::ip::address_v4::loopback(), server->port()}, asio::use_awaitable);
        // std::clock counts processor time, not time that passes. A server that kept trying to
        // accept without a pause would use up far more than the 0.1 s allowed in these 300 ms.
        auto before = std::clock();
        co_await runtime.sleep_for(milliseconds(300));
        EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10);
        setrlimit(RLIMIT_NOFILE, &usual);
        std::string request = "GET / HTTP/1.1\r\n\r\n", answer(8, '\0');
        co_await far.async_send(asio::buffer(request), asio::use_awaitable);
        // The connection that waited is now accepted and answered, without the client connecting
        // again.
        co_await far.async_receive(asio::buffer(answer), asio::use_awaitable);
        EXPECT_EQ(answer, "HTTP/1.1");
        co_return Result<>();
    });
}

}  // namespace
}  // namespace kq
