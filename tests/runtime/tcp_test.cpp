/*
 * Checks TCP streams over the loopback interface in real time, first with coroutines and then with
 * blocking calls. The first server counts bytes until its client finishes writing and only then
 * answers, which lets the test provoke both a timeout and a normal end. The second test asks the
 * kernel which segment sizes the connection uses.
 */
#include "runtime/tcp.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "runtime/blocking_tcp.h"
#include "support/real_time.h"

namespace kq {
namespace {

using TcpTest = RealTimeTest;

TEST_F(TcpTest, CarriesBytesBothWaysUntilTheEnd) {
    auto soon = [&] { return runtime.now() + seconds(5); };
    std::optional<TcpListener> listener;
    run([&]() -> Task<> {
        // Port 0 lets the system choose a free port, which `listener->port()` then tells.
        listener = CO_TRY(TcpListener::listen(runtime, "127.0.0.1:0", [&](TcpStream stream) {
            runtime.spawn([&, stream = std::move(stream)]() mutable -> Task<> {
                std::string heard;
                for (;;) {
                    auto bytes = CO_TRY(co_await stream.read(1000, soon()));
                    // An empty result without an error means that the other side has finished
                    // writing.
                    if (bytes.empty()) break;
                    heard += bytes;
                }
                co_return co_await stream.write("got " + std::to_string(heard.size()), soon());
            });
        }));
        auto address = "127.0.0.1:" + std::to_string(listener->port());
        auto stream = CO_TRY(co_await TcpStream::connect(runtime, address, soon()));
        CO_TRY(co_await stream.write(std::string(300'000, 'x'), soon()));
        // This client has not finished writing, so the server is still reading and sends no
        // answer. The read must give up after 20 milliseconds.
        auto late = co_await stream.read(10, runtime.now() + milliseconds(20));
        EXPECT_EQ(late.error(), tcp_timeout);

        stream = CO_TRY(co_await TcpStream::connect(runtime, address, soon()));
        CO_TRY(co_await stream.write("12345", soon()));
        // Ends only the client's direction. The answer can still come back, and the empty read
        // after it shows that the server has closed its side too.
        stream.finish_writing();
        EXPECT_EQ(co_await stream.read(100, soon()), "got 5");
        EXPECT_EQ(co_await stream.read(100, soon()), "");

        listener.reset();
        EXPECT_FALSE(co_await TcpStream::connect(runtime, address, soon()));
        co_return Result<>();
    });
}

// VPN tunnels and some networks lose large packets, so TCP must use small ones.
TEST(BlockingTcp, TravelsInSmallPacketsBothWays) {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* place = reinterpret_cast<sockaddr*>(&address);
    int door = ::socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(::bind(door, place, size), 0);
    ASSERT_EQ(::listen(door, 1), 0);
    ::getsockname(door, place, &size);
    // The socket is already listening, so the kernel completes the connection before `accept` is
    // called, and one thread can play both sides.
    auto client = BlockingTcp::connect("127.0.0.1:" + std::to_string(ntohs(address.sin_port))).value();
    int end = ::accept(door, nullptr, nullptr);
    ::close(door);
    BlockingTcp server(end);

    // The same thread writes all of this before it reads any of it, so the bytes must fit into the
    // socket buffers.
    std::string piece(60'000, 'x');
    ASSERT_TRUE(client.write(piece));
    ASSERT_TRUE(server.read(piece));
    tcp_info line{};
    size = sizeof line;
    ::getsockopt(end, IPPROTO_TCP, TCP_INFO, &line, &size);
    EXPECT_LE(line.tcpi_snd_mss, 1160u);
    EXPECT_LE(line.tcpi_rcv_mss, 1160u);
}

}  // namespace
}  // namespace kq
