#pragma once

#include <map>

#include "features/media/capture_stream.h"
#include "runtime/local_server.h"
#include "runtime/runtime_thread.h"

namespace kq {

struct CaptureWish {
    PictureLimits limits;
    unsigned pictures_per_second = 30;
};

// Where pages fetch what is captured, and bring the sound of videos: a WebSocket on this computer for each,
// see README.md. It has a thread of its own, so that no picture is ever before the voice.
class CaptureServer {
  public:
    // Called on that thread.
    struct Events {
        std::function<void(std::uint64_t id, std::string_view reason)> ended;  // once for each capture
        std::function<void(std::uint64_t id, bool hidden)> hidden;
    };
    // Only pages of this origin are served.
    static Result<std::unique_ptr<CaptureServer>> open(std::string origin, Events events);
    ~CaptureServer() { thread.stop(); }

    // Gives the secret address at which one page may fetch it, once and soon: it begins then.
    std::string offer(std::uint64_t id, std::unique_ptr<Capture> capture, std::unique_ptr<ProgramSound> sound,
                      CaptureWish wish);
    void end_sound(std::uint64_t id);
    void end(std::uint64_t id, std::string_view reason);  // one of capture_end

    // The other way: the secret address to which one page may send sound, until it closes. `take` gets pairs
    // of left and right on that thread.
    using Sound = std::function<void(std::span<const float> pairs)>;
    std::string receive_sound(Sound take);

  private:
    struct Feed {  // what one page gets
        std::string token;
        std::unique_ptr<Capture> capture;  // until a page has come
        CaptureWish wish;
        WebSocket* socket = nullptr;
        std::unique_ptr<CaptureStream> stream;
        std::unique_ptr<ProgramSound> sound;
    };

    CaptureServer(std::string origin, Events events) : origin(std::move(origin)), events(std::move(events)) {}
    Task<LocalAnswer> answer(LocalRequest request);
    Task<> serve(std::uint64_t id, WebSocket socket);
    static Task<> listen(Sound take, WebSocket socket);
    void finish(std::uint64_t id, std::string_view reason);

    const std::string origin;
    const Events events;
    std::uint16_t port = 0;

    RuntimeThread thread{"kq-pictures"};
    Runtime& runtime = thread.runtime;
    std::map<std::uint64_t, Feed> feeds;     // of that thread
    std::map<std::string, Sound> listeners;  // by their paths, until a page has come
    std::optional<LocalServer> server;
};

}  // namespace kq
