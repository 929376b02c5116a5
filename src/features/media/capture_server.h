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

// A local WebSocket server, see README.md. Pages connect to it to receive the pictures and the sound of a
// capture, or to send the sound of a video. It has its own thread, so that pictures never delay the voice.
class CaptureServer {
  public:
    // Callbacks about the captures. They are called on the server's thread.
    struct Events {
        // called once for each capture, when it has ended
        std::function<void(std::uint64_t id, std::string_view reason)> ended;
        std::function<void(std::uint64_t id, bool hidden)> hidden;
    };
    // Only pages of this origin are served.
    static Result<std::unique_ptr<CaptureServer>> open(std::string origin, Events events);
    ~CaptureServer() { thread.stop(); }

    // Returns a secret address where one page can receive the capture, once. The capture begins when the page
    // connects. The page has to connect soon, or the address expires.
    std::string offer(std::uint64_t id, std::unique_ptr<Capture> capture, std::unique_ptr<ProgramSound> sound,
                      CaptureWish wish);
    void end_sound(std::uint64_t id);
    void end(std::uint64_t id, std::string_view reason);  // `reason` is one of `capture_end`

    // Returns a secret address to which one page may send sound. The address is valid for one connection.
    // `take` is called with the sound, as pairs of left and right samples, on the server's thread.
    using Sound = std::function<void(std::span<const float> pairs)>;
    std::string receive_sound(Sound take);

  private:
    struct Feed {  // a capture of a screen or window, which one page receives
        std::string token;
        std::unique_ptr<Capture> capture;  // moves into `stream` when a page connects
        CaptureWish wish;
        WebSocket* socket = nullptr;
        std::unique_ptr<CaptureStream> stream;
        std::unique_ptr<ProgramSound> sound;
        bool follows_sound = false;  // another capture had some sound when this one was opened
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
    std::map<std::uint64_t, Feed> feeds;  // used only on the server's thread
    // For each page that may send sound but has not connected yet: the secret path in its address, and the
    // callback that gets the sound.
    std::map<std::string, Sound> listeners;
    std::optional<LocalServer> server;
};

}  // namespace kq
