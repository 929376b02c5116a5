#pragma once

#include <map>

#include "features/media/capture_server.h"
#include "ipc/events.h"
#include "runtime/reply.h"
#include "runtime/scope.h"

namespace kq {

// All captures of the program, by number, with the windows that have asked for them. Runtime thread only.
class Captures {
  public:
    Captures(Runtime& runtime, Events& events, std::shared_ptr<CaptureSystem> system, std::string page_origin)
        : runtime(runtime), events(events), system(std::move(system)), page_origin(std::move(page_origin)) {}
    Captures(const Captures&) = delete;

    // Returns "id", "width", "height", "audio", and the "address" from which the page fetches the capture.
    // The capture begins when the page connects.
    Task<Json> start(Json payload, std::string window, Scope page);
    // Ends the capture, and waits until it has ended. No error if it has ended already.
    Task<> end(std::uint64_t id, std::string_view reason);
    Task<> end_all();
    void end_sound(std::uint64_t id);  // the capture continues without sound
    // The address to which a page sends the sound of a video, see CaptureServer.
    Result<std::string> receive_sound(CaptureServer::Sound take);
    // Ends the capture when `scope` ends, for example because a window closes or a connection is lost. If
    // `scope` has already ended, the capture ends at once.
    void end_with(std::uint64_t id, Scope scope, std::string_view reason);

  private:
    struct Session {
        std::string window;
        bool is_offered = false;
        std::vector<ReplySender<bool>> waiting;  // tasks that wait for the end of the capture
        std::vector<Scope::Ending> endings;
    };

    Result<> open_server();
    void tell(std::uint64_t id, const char* event, Json what);
    void ended(std::uint64_t id, std::string_view reason);

    Runtime& runtime;
    Events& events;
    std::shared_ptr<CaptureSystem> system;
    const std::string page_origin;
    std::map<std::uint64_t, Session> sessions;
    std::uint64_t last_id = 0;
    std::shared_ptr<Captures*> self = std::make_shared<Captures*>(this);
    std::unique_ptr<CaptureServer> server;  // created at its first use
};

}  // namespace kq
