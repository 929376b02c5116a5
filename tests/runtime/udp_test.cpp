/*
 * Checks an echo between two UDP sockets on one runtime, and that bad addresses are refused. The
 * client sends its second datagram when the first echo arrives and stops the runtime at the second
 * echo, so `run` returns only after both round trips.
 */
#include "runtime/udp.h"

#include "runtime/runtime.h"

namespace kq {
namespace {

TEST(UdpSocket, ServerAnswersEachClient) {
    Runtime runtime;
    std::optional<UdpSocket> server, client;
    std::vector<std::string> heard;
    runtime.post([&] {
        server = *UdpSocket::listen(runtime, "127.0.0.1:0",
                                    [&](std::string_view datagram, std::string_view sender) {
                                        server->send("echo " + std::string(datagram), sender);
                                    });
        client = *UdpSocket::connect(runtime, "127.0.0.1:" + std::to_string(server->port()),
                                     [&](std::string_view datagram) {
                                         heard.emplace_back(datagram);
                                         if (heard.size() < 2) return client->send("two");
                                         // destroys the socket within its own callback, which is allowed
                                         client.reset();
                                         server.reset();
                                         runtime.stop();
                                     });
        // Sent last, so both sockets exist before a callback uses them.
        client->send("one");
    });
    runtime.run();
    EXPECT_THAT(heard, testing::ElementsAre("echo one", "echo two"));
    // Neither address can work: the first has no port, and 99999 is above 65535, the highest port.
    EXPECT_FALSE(UdpSocket::connect(runtime, "localhost", {}));
    EXPECT_FALSE(UdpSocket::listen(runtime, "127.0.0.1:99999", {}));
}

}  // namespace
}  // namespace kq
