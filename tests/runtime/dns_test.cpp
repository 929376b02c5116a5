#include "runtime/dns.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <thread>

namespace kq {
namespace {

using namespace std::string_literals;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

std::string two(int number) {
    return {char(number >> 8), char(number)};
}

// Builds the name server's answer to `question` with these records. In a record, "\xc0\x0c" stands for the
// name in the question.
std::string answer(std::string question, int flags, std::vector<std::string> records) {
    question.replace(2, 2, two(0x8000 | flags));
    question.replace(6, 2, two(int(records.size())));
    for (auto& record : records) question += record;
    return question;
}
std::string srv(int priority, int weight, int port, const std::string& host) {
    return "\xc0\x0c\0\x21\0\1\0\0\0\x0a"s + two(6 + int(host.size())) + two(priority) + two(weight) +
           two(port) + host;
}

const std::string question = srv_question(0x1234, "_fnm._udp.example.org");

TEST(SrvAnswer, UsableRecordsAreReadInOrder) {
    std::string alias = "\xc0\x0c\0\5\0\1\0\0\0\x0a\0\2\xc0\x0c"s;
    auto result = read_srv_answer(answer(question, 0,
                                         {alias, srv(10, 5, 9987, "\5voice\xc0\x16"s), srv(0, 0, 1, "\0"s),
                                          srv(0, 0, 0, "\1a\0"s), srv(20, 0, 2, "\1b\0"s)}),
                                  question);
    ASSERT_TRUE(result);
    EXPECT_THAT(result->records,
                ElementsAre(SrvRecord{"voice.example.org", 9987, 10, 5}, SrvRecord{"b", 2, 20, 0}));
}

TEST(SrvAnswer, NoRecordsAreNoFailure) {
    EXPECT_THAT(read_srv_answer(answer(question, 0, {}), question)->records, IsEmpty());
    EXPECT_THAT(read_srv_answer(answer(question, 3, {}), question)->records, IsEmpty());
    for (int code : {1, 2, 5}) EXPECT_FALSE(read_srv_answer(answer(question, code, {}), question));
    EXPECT_TRUE(read_srv_answer(answer(question, 0x200, {}), question)->truncated);
}

TEST(SrvAnswer, HostileBytesAreRefused) {
    auto place = char(question.size() + 18);  // the position of the first record's host name
    for (auto& host : {
             "\xc0"s + place,     // a compressed name that refers to itself
             "\1a\xc0"s + place,  // a compressed name that ends with a reference to its own beginning
             "\xff\xff"s,         // a name that continues after the message's end
             "\x40" + std::string(64, 'a'),  // a label that is too long
             "\3a.b\0"s,
             "\3a\0b\0"s,
             "\1 \0"s,  // characters that are not allowed in host names
             "\1a\0more"s,
             "\5ab"s,
         })
        EXPECT_FALSE(read_srv_answer(answer(question, 0, {srv(0, 0, 1, host)}), question))
            << testing::PrintToString(host);

    auto good = answer(question, 0, {srv(0, 0, 1, "\1a\0"s)});
    ASSERT_TRUE(read_srv_answer(good, question));
    for (std::size_t size = 0; size < good.size(); ++size)
        EXPECT_FALSE(read_srv_answer(good.substr(0, size), question));
    EXPECT_FALSE(read_srv_answer(good, srv_question(0x1234, "_fnm._udp.example.com")));
    EXPECT_FALSE(read_srv_answer(good, srv_question(0x1235, "_fnm._udp.example.org")));
    EXPECT_EQ(srv_question(1, "a..b"), "");
    EXPECT_EQ(srv_question(1, std::string(64, 'a')), "");
}

// A name server on 127.0.0.1 for tests. It answers over UDP and TCP.
class TestNameServer {
  public:
    using Answer = std::function<std::vector<std::string>(std::string question, bool tcp)>;
    explicit TestNameServer(Answer answer_) : reply(std::move(answer_)) {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        do {  // repeats until a port is free for both TCP and UDP
            if (tcp >= 0) ::close(tcp);
            tcp = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
            address.sin_port = 0;
            ::bind(tcp, reinterpret_cast<sockaddr*>(&address), size);
            ::getsockname(tcp, reinterpret_cast<sockaddr*>(&address), &size);
        } while (::bind(udp, reinterpret_cast<sockaddr*>(&address), size) != 0 && errno == EADDRINUSE);
        ::listen(tcp, 4);
        port = ntohs(address.sin_port);
        thread = std::jthread([this](std::stop_token stop) { serve(stop); });
    }
    ~TestNameServer() {
        thread.request_stop();
        thread.join();
        ::close(udp);
        ::close(tcp);
    }
    NameServer address() const { return {"127.0.0.1", port}; }
    std::uint16_t port = 0;

  private:
    void serve(std::stop_token stop) {
        while (!stop.stop_requested()) {
            pollfd ready[] = {{udp, POLLIN, 0}, {tcp, POLLIN, 0}};
            ::poll(ready, 2, 10);
            char bytes[1024];
            sockaddr_in from{};
            socklen_t size = sizeof from;
            if (ready[0].revents) {
                auto count =
                    ::recvfrom(udp, bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*>(&from), &size);
                for (auto& message : reply({bytes, std::size_t(count)}, false))
                    ::sendto(udp, message.data(), message.size(), 0, reinterpret_cast<sockaddr*>(&from),
                             size);
            }
            if (ready[1].revents) {
                int client = ::accept(tcp, nullptr, nullptr);
                auto count = ::recv(client, bytes, sizeof bytes, 0);
                for (auto& message : reply({bytes + 2, std::size_t(count - 2)}, true)) {
                    auto whole = two(int(message.size())) + message;
                    ::send(client, whole.data(), whole.size(), MSG_NOSIGNAL);
                }
                ::close(client);
            }
        }
    }
    Answer reply;
    int udp = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    int tcp = -1;
    std::jthread thread;
};

struct LookUpTest : testing::Test {
    Runtime runtime;
    std::jthread thread{[this] { runtime.run(); }};
    ~LookUpTest() override { runtime.stop(); }

    template <class T, class Start>
    T wait(Start start) {
        std::promise<T> result;
        runtime.spawn([&]() -> Task<> {
            result.set_value(co_await start());
            co_return Result<>();
        });
        return result.get_future().get();
    }
    std::vector<SrvRecord> look_up(std::vector<NameServer> servers) {
        return wait<std::vector<SrvRecord>>(
            [&] { return look_up_srv(runtime, servers, "_hw3._udp.example.org"); });
    }
    Result<std::vector<SrvRecord>> query(NameServer server) {
        return wait<Result<std::vector<SrvRecord>>>(
            [&] { return query_srv(runtime, server, "_hw3._udp.example.org"); });
    }
};

TEST_F(LookUpTest, LongAnswersComeOverTcpAndStrangeMessagesAreIgnored) {
    TestNameServer server([](std::string asked, bool tcp) -> std::vector<std::string> {
        if (tcp) return {answer(asked, 0, {srv(1, 2, 3, "\1a\0"s)})};
        return {"", "?!" + answer(asked, 0, {}).substr(2), answer(asked, 0x200, {})};
    });
    EXPECT_THAT(query(server.address()).value(), ElementsAre(SrvRecord{"a", 3, 1, 2}));
}

TEST_F(LookUpTest, FirstAnswerWinsAndFailuresDoNotCount) {
    TestNameServer silent([](auto, auto) { return std::vector<std::string>(); });
    TestNameServer broken([](std::string asked, auto) { return std::vector{answer(asked, 2, {})}; });
    TestNameServer good([](std::string asked, auto) {
        std::this_thread::sleep_for(20ms);
        return std::vector{answer(asked, 0, {srv(1, 2, 3, "\1a\0"s)})};
    });
    auto start = Clock::now();
    EXPECT_EQ(look_up({silent.address(), broken.address(), good.address()}).size(), 1u);
    EXPECT_THAT(look_up({broken.address(), {"127.0.0.1", 1}, {"nonsense"}}), IsEmpty());
    EXPECT_THAT(look_up({}), IsEmpty());
    EXPECT_LT(Clock::now() - start, 3900ms);  // no request had to time out
}

TEST_F(LookUpTest, ALostQuestionIsAskedAgain) {
    std::atomic<int> questions = 0;
    TestNameServer server([&](std::string asked, auto) -> std::vector<std::string> {
        if (++questions == 1) return {};
        return {answer(asked, 3, {})};
    });
    EXPECT_THAT(query(server.address()).value(), IsEmpty());
    EXPECT_GE(questions, 2);
}

}  // namespace
}  // namespace kq
