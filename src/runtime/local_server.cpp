#include "runtime/local_server.h"

#include <atomic>
#include <list>

#include "base/log.h"

namespace kq {
namespace {

constexpr std::uint64_t small_body = 1 << 20;
// The largest amount of memory for the bodies of requests, in all servers together. Small bodies are always
// accepted, so that a program that sends much data cannot block the others.
constexpr std::uint64_t all_bodies = 256 << 20;
std::atomic<std::uint64_t> held_bytes = 0;
constexpr int most_connections = 200, most_attempts = 100;
constexpr seconds patience_for_head{15}, patience_for_body{30}, patience_at_end{2};

struct Service {
    Runtime& runtime;
    LocalServer::Answer answer;
    LocalServer::MayHaveBody may_have_body;
    std::uint64_t largest_body;
    int connections = 0;
    using Line = std::list<TcpStream*>;
    // Idle connections, the oldest first: they have not sent a request yet, or have already got their answer.
    // Any user of this computer can open many of them. So if there are too many connections, the oldest idle
    // one is closed first.
    Line idle;
    // Connections that are still sending the body of their request. The one that has been silent for longest
    // comes first. It is closed if there are too many connections and none of them is idle.
    Line sending;
};

// Counts one connection, and the memory for the body of its request, as long as this object exists. The
// program limits the number of connections, and the memory for all bodies together.
struct Share {
    Share(std::shared_ptr<Service> service_, TcpStream& stream)
        : service(std::move(service_)), stream(stream) {
        ++service->connections;
    }
    Share(const Share&) = delete;
    ~Share() {
        move_to(nullptr);
        --service->connections;
        held_bytes -= body;
    }
    bool reserve(std::uint64_t size) {
        held_bytes += size - body;
        body = size;
        return body <= small_body || held_bytes <= all_bodies;
    }
    void move_to(Service::Line* line) {
        service->idle.remove(&stream);
        service->sending.remove(&stream);
        if (line) line->push_back(&stream);
    }
    std::shared_ptr<Service> service;
    TcpStream& stream;
    std::uint64_t body = 0;
};

// Reads a request. Returns 0 if the server can answer it now, otherwise the HTTP status of the error, such as
// 408 after a timeout. If `may_have_body` does not allow a body for this request, the body is ignored.
boost::asio::awaitable<int> read_request(TcpStream& stream, LocalRequestReader& reader, Share& share) {
    auto& may_have_body = share.service->may_have_body;
    while (!reader.is_complete()) {
        bool body = reader.has_head();
        auto bytes = co_await stream.read(body ? 64 << 10 : 8 << 10,
                                          Clock::now() + (body ? patience_for_body : patience_for_head));
        if (!bytes) co_return bytes.error() == tcp_timeout ? 408 : 400;
        if (bytes->empty()) co_return 400;
        if (int status = reader.take(*bytes)) co_return status;
        if (reader.has_head()) share.move_to(reader.is_complete() ? nullptr : &share.service->sending);
        if (!body && reader.has_head() && !reader.is_complete() && may_have_body &&
            !may_have_body(reader.request)) {
            reader.request.body.clear();
            share.move_to(nullptr);
            co_return 0;
        }
        if (!share.reserve(reader.request.body.size())) co_return 503;
    }
    co_return 0;
}

// Waits until the client has closed the connection, and ignores all data that still arrive. If the server
// closed the connection first, the operating system could reset it, and the client might not get the answer.
Task<> finish(TcpStream& stream) {
    stream.finish_writing();
    auto end = Clock::now() + patience_at_end;
    while (!CO_TRY(co_await stream.read(64 << 10, end)).empty());
    co_return Result<>();
}

Task<> serve(std::shared_ptr<Service> service, TcpStream stream) {
    Share share(service, stream);
    LocalAnswer answer;
    auto& waiting = service->idle.empty() ? service->sending : service->idle;
    if (service->connections > most_connections && waiting.empty()) {
        answer.status = 503;
    } else {
        if (service->connections > most_connections) {
            waiting.front()->close();
            waiting.pop_front();
        }
        share.move_to(&service->idle);
        LocalRequestReader reader(service->largest_body);
        answer.status = co_await read_request(stream, reader, share);
        if (!answer.status) {
            bool can_be_web_socket = reader.request.wants_web_socket();
            LocalRequest head{.method = reader.request.method, .headers = reader.request.headers};
            auto given = co_await service->answer(std::move(reader.request));
            if (given)
                answer = std::move(*given);
            else
                answer = {.status = 502, .body = given.error().text};
            if (answer.web_socket && can_be_web_socket) {
                auto socket = co_await WebSocket::accept(service->runtime, std::move(stream), std::move(head),
                                                         std::move(reader.rest), answer.largest_message);
                if (socket) co_return co_await answer.web_socket(std::move(*socket));
                co_return Result<>();
            }
            if (answer.web_socket) answer = {.status = 400};
        }
    }
    auto bytes = local_answer_bytes(answer.status, answer.headers, answer.body);
    // Send the answer without a timeout: if it is a video, for example, the page's media player stops reading
    // until it needs more data.
    if (!co_await stream.write(bytes, Time::max())) co_return Result<>();
    share.move_to(&service->idle);
    (void)co_await finish(stream);
    co_return Result<>();
}

}  // namespace

Result<LocalServer> LocalServer::listen(Runtime& runtime, std::uint16_t port, Answer answer,
                                        MayHaveBody may_have_body, std::uint64_t largest_body) {
    auto service =
        std::make_shared<Service>(runtime, std::move(answer), std::move(may_have_body), largest_body);
    auto listen_at = [&](const std::string& host, std::uint16_t wanted) {
        return TcpListener::listen(runtime, host + ":" + std::to_string(wanted), [service](TcpStream stream) {
            service->runtime.spawn(serve(service, std::move(stream)));
        });
    };
    // A browser tries two addresses for "localhost": 127.0.0.1 and ::1. So the server listens on both, with
    // the same port. Otherwise another program could listen on the second address and receive requests for
    // this server, which contain secrets.
    for (int attempt = 1;; ++attempt) {
        auto first = TRY(listen_at("127.0.0.1", port));
        auto second = listen_at("[::1]", first.port());
        if (second) return LocalServer(std::move(first), std::move(*second));
        if (second.error().kind == failure::no_such_address) return LocalServer(std::move(first), {});
        if (port != 0 || attempt == most_attempts) return std::unexpected(second.error());
    }
}

}  // namespace kq
