#pragma once

#include <gtest/gtest.h>

#include "features/plugins/host.h"
#include "runtime/tcp.h"
#include "support/browser_socket.h"

namespace kq {

// Simulates a plugin's page without a browser. It loads the page's files like a browser, and then makes the
// calls that a test wants.
class FarPage {
  public:
    FarPage(Runtime& runtime, PluginHost::Opened opened)
        : runtime(runtime),
          host(opened.origin.substr(7)),
          folder("/host/" + opened.key + "/"),
          origin(std::move(opened.origin)),
          socket(runtime) {}

    // Requests a path and returns the whole HTTP response. `changes` replaces headers that a browser would
    // send.
    Task<std::string> get(std::string path, std::string body = "",
                          std::map<std::string, std::string> changes = {}) {
        std::map<std::string, std::string> headers{{"Host", host},
                                                   {"Cookie", cookie},
                                                   {"Origin", origin},
                                                   {"Content-Length", std::to_string(body.size())}};
        changes.merge(headers);
        std::string request = "GET " + (path.starts_with('/') ? path : folder + path) + " HTTP/1.1\r\n";
        for (auto& [name, value] : changes) request += name + ": " + value + "\r\n";
        auto until = runtime.now() + seconds(120);  // a slow test build needs long for the largest file
        auto port = host.substr(host.find(':'));
        auto stream = CO_TRY(co_await TcpStream::connect(runtime, "127.0.0.1" + port, until));
        CO_TRY(co_await stream.write(request + "\r\n" + body, until));
        std::string answer;
        for (;;) {
            auto bytes = CO_TRY(co_await stream.read(100'000, until));
            if (bytes.empty()) break;
            answer += bytes;
        }
        if (auto start = answer.find("set-cookie: "); start != answer.npos)
            cookie = answer.substr(start + 12, answer.find(';', start) - start - 12);
        co_return answer;
    }

    Task<Json> call_blocking(std::string op, Json arguments) {
        auto answer = CO_TRY(co_await get("rpc", json_text({{"op", op}, {"args", arguments}})));
        co_return parse_json(answer.substr(answer.find("\r\n\r\n") + 4));
    }

    Task<> load() {
        EXPECT_TRUE(CO_TRY(co_await get("index.html")).starts_with("HTTP/1.1 200"));
        CO_TRY(co_await socket.open(std::uint16_t(std::stoi(host.substr(host.find(':') + 1))), host,
                                    folder + "socket", {{"Cookie", cookie}, {"Origin", origin}}));
        co_return Result<>();
    }

    boost::asio::awaitable<void> send(Json items) {
        co_await socket.send({.bytes = json_text(items), .is_text = true});
    }
    // Waits for the next message from the program and returns it; null = the program has closed the socket.
    boost::asio::awaitable<Json> next() {
        while (arrived.empty()) {
            auto message = co_await socket.next();
            if (!message) co_return nullptr;
            for (auto& item : *parse_json(message->bytes)) arrived.push_back(item);
        }
        auto item = arrived.front();
        arrived.erase(arrived.begin());
        co_return item;
    }

    Runtime& runtime;
    std::string host, folder, origin, cookie;
    std::vector<Json> arrived;
    BrowserSocket socket;
};

}  // namespace kq
