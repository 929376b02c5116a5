#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace kq {

// A web server on 127.0.0.1 for tests. It handles one request at a time and sends the text that `answer`
// returns. If that text is empty, the server sends nothing, and the client keeps waiting.
class HttpServer {
  public:
    explicit HttpServer(std::function<std::string(std::string request)> answer_)
        : answer(std::move(answer_)) {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        ::bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener, 16);
        ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        thread = std::jthread([this] { serve(); });
    }
    ~HttpServer() {
        ::shutdown(listener, SHUT_RDWR);
        thread.join();
        ::close(listener);
        for (int client : waiting) ::close(client);
    }

    std::string url(const std::string& path) const {
        return "http://127.0.0.1:" + std::to_string(port) + path;
    }

    static std::string reply(const std::string& status, const std::string& body,
                             const std::string& headers = "") {
        return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) +
               "\r\nConnection: close\r\n" + headers + "\r\n" + body;
    }

    int port = 0;

  private:
    // Waits for data on all connections at once, since browsers open some connections in advance and do not
    // use them yet.
    void serve() {
        std::vector<pollfd> open{{.fd = listener, .events = POLLIN, .revents = 0}};
        while (::poll(open.data(), open.size(), -1) > 0) {
            if (open[0].revents) {
                int client = ::accept(listener, nullptr, nullptr);
                if (client < 0) break;
                open.push_back({.fd = client, .events = POLLIN, .revents = 0});
                continue;
            }
            auto speaker = std::ranges::find_if(open, [](const pollfd& each) { return each.revents != 0; });
            int client = speaker->fd;
            open.erase(speaker);
            std::string bytes = answer(read_request(client));
            if (bytes.empty()) {
                waiting.push_back(client);
                continue;
            }
            ::send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (bytes.contains("Connection: keep-alive"))
                open.push_back({.fd = client, .events = POLLIN, .revents = 0});
            else
                ::close(client);
        }
        for (std::size_t i = 1; i < open.size(); ++i) ::close(open[i].fd);
    }

    static std::string read_request(int client) {
        std::string request;
        std::size_t end = 0, body = 0;
        char piece[4096];
        while (!end || request.size() < end + body) {
            auto size = ::recv(client, piece, sizeof piece, 0);
            if (size <= 0) break;
            request.append(piece, std::size_t(size));
            if (auto found = request.find("\r\n\r\n"); !end && found != request.npos) {
                end = found + 4;
                if (auto length = request.find("Content-Length: "); length < found)
                    body = std::stoul(request.substr(length + 16));
            }
        }
        return request;
    }

    std::function<std::string(std::string)> answer;
    int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::vector<int> waiting;
    std::jthread thread;
};

}  // namespace kq
