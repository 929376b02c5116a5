#include "features/media/capture_server.h"

#include <cstring>

#include "base/log.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr auto patience = seconds(6);
constexpr std::string_view folder = "/capture/", sound_folder = "/sound/";
constexpr std::size_t largest_sound = 64 << 10;

}  // namespace

Result<std::unique_ptr<CaptureServer>> CaptureServer::open(std::string origin, Events events) {
    std::unique_ptr<CaptureServer> made(new CaptureServer(std::move(origin), std::move(events)));
    auto answers = [self = made.get()](LocalRequest request) { return self->answer(std::move(request)); };
    made->server = TRY(LocalServer::listen(made->runtime, 0, answers, LocalServer::takes_no_body));
    made->port = made->server->port();
    return made;
}

std::string CaptureServer::offer(std::uint64_t id, std::unique_ptr<Capture> capture,
                                 std::unique_ptr<ProgramSound> sound, CaptureWish wish) {
    auto token = random_hex(32);
    runtime.post([this, id, token, wish, opened = std::move(capture), heard = std::move(sound)]() mutable {
        bool follows_sound = std::ranges::any_of(
            feeds, [](auto& each) { return each.second.stream && each.second.stream->is_heard; });
        feeds[id] = {token, std::move(opened), wish, nullptr, nullptr, std::move(heard), follows_sound};
        runtime.spawn([this, id]() -> Task<> {
            co_await runtime.sleep_for(patience);
            auto feed = feeds.find(id);
            if (feed != feeds.end() && feed->second.capture) finish(id, capture_end::stalled);
            co_return Result<>();
        });
    });
    return "ws://127.0.0.1:" + std::to_string(port) + std::string(folder) + token;
}

void CaptureServer::end_sound(std::uint64_t id) {
    runtime.post([this, id] {
        auto feed = feeds.find(id);
        if (feed == feeds.end() || !feed->second.sound) return;
        feed->second.sound.reset();
        log_info("[capture] #" + std::to_string(id) + " system sound off");
    });
}

void CaptureServer::end(std::uint64_t id, std::string_view reason) {
    runtime.post([this, id, reason] { finish(id, reason); });
}

void CaptureServer::finish(std::uint64_t id, std::string_view reason) {
    auto feed = feeds.extract(id);
    if (!feed) return;
    feed.mapped().sound.reset();
    feed.mapped().stream.reset();
    if (feed.mapped().socket) feed.mapped().socket->close();
    events.ended(id, reason);
}

std::string CaptureServer::receive_sound(Sound take) {
    auto path = std::string(sound_folder) + random_hex(32);
    runtime.post([this, path, listener = std::move(take)]() mutable {
        listeners[path] = std::move(listener);
        runtime.spawn([this, path]() -> Task<> {
            co_await runtime.sleep_for(patience);
            listeners.erase(path);
            co_return Result<>();
        });
    });
    return "ws://127.0.0.1:" + std::to_string(port) + path;
}

Task<> CaptureServer::listen(Sound take, WebSocket socket) {
    while (auto message = co_await socket.read()) {
        std::vector<float> pairs(message->bytes.size() / (2 * sizeof(float)) * 2);
        std::memcpy(pairs.data(), message->bytes.data(), pairs.size() * sizeof(float));
        take(pairs);
    }
    co_return Result<>();
}

// Checks the origin and the secret path, because any program and any web page on this computer can send
// requests here.
Task<LocalAnswer> CaptureServer::answer(LocalRequest request) {
    auto path = request.path();
    if (request.header("origin") == origin)
        if (auto listener = listeners.extract(path))
            co_return LocalAnswer{
                .web_socket = [take = std::move(listener.mapped())](
                                  WebSocket socket) { return listen(take, std::move(socket)); },
                .largest_message = largest_sound};
    auto feed = std::ranges::find_if(feeds, [&](auto& each) {
        return each.second.capture && path == std::string(folder) + each.second.token;
    });
    if (request.header("origin") != origin || feed == feeds.end()) co_return LocalAnswer{.status = 404};
    co_return LocalAnswer{
        .web_socket = [this, id = feed->first](WebSocket socket) { return serve(id, std::move(socket)); }};
}

Task<> CaptureServer::serve(std::uint64_t id, WebSocket socket) {
    auto feed = feeds.find(id);
    if (feed == feeds.end() || !feed->second.capture) co_return Result<>();
    auto& wish = feed->second.wish;
    feed->second.socket = &socket;
    feed->second.stream = std::make_unique<CaptureStream>(
        runtime, std::move(feed->second.capture), wish.limits, wish.pictures_per_second,
        CaptureStream::Callbacks{
            .send = [&socket](std::string message) { socket.send({.bytes = std::move(message)}); },
            .ended = [this, id](std::string_view reason) { finish(id, reason); },
            .hidden = [this, id](bool hidden) { events.hidden(id, hidden); }});
    // This capture may take the place of another one. If the sound then paused, the viewers' browsers would
    // no longer know which sound belongs to which picture, and would delay one of them.
    feed->second.stream->is_heard = feed->second.follows_sound;
    if (auto& sound = feed->second.sound)
        sound->start([this, id](std::span<const float> samples, Time begin) {
            runtime.post([this, id, begin, block = std::vector(samples.begin(), samples.end())] {
                auto found = feeds.find(id);
                if (found != feeds.end()) found->second.stream->add_sound(block, begin);
            });
        });
    while (auto message = co_await socket.read()) {
        feed = feeds.find(id);
        if (feed == feeds.end()) break;
        feed->second.stream->confirmed(message->bytes == "sound" ? MessageKind::sound : MessageKind::picture);
    }
    finish(id, capture_end::stopped);
    co_return Result<>();
}

}  // namespace kq
