#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"
#include "runtime/http.h"

namespace kq {

// Short names that stand for a server's address. An outside service keeps the directory; this is our copy of
// it, stored in "server-nickname-directory.json" so that it also serves when the service does not answer.
class ServerNicknames {
  public:
    struct Entry {
        std::string host;
        std::int64_t port = 0;
        std::string target_type;  // "ip" or "domain"
        bool operator==(const Entry&) const = default;
    };

    // `service` is the base address of the service; empty = there is none.
    ServerNicknames(Runtime& runtime, Http http, fs::path data_dir, std::string service);

    // Looks into our copy, and asks the service if the nickname is missing there. An old copy is renewed in
    // the background, for the next time.
    boost::asio::awaitable<std::optional<Entry>> find(std::string nickname);
    // Like `find`, but gives "host:port"; "" = unknown.
    Task<std::string> address_of(std::string nickname);

    // Adds a nickname that the service has just accepted, so that it is found at once.
    Task<> remember(std::string nickname, Entry entry);

    // Fetches the directory. Unless forced, the service may answer that our copy is still the newest.
    Task<> refresh(bool force);
    void refresh_later(bool force);  // does not wait; a failure is logged

  private:
    boost::asio::awaitable<void> load();
    Task<> save();

    Runtime& runtime;
    Http http;
    fs::path data_dir;
    std::string service;
    bool loaded = false;
    std::map<std::string, Entry> entries;  // by name in lower case
    std::string etag;                      // of the service's last whole answer
    std::int64_t generated_at = 0;         // when the service has made it
    std::int64_t fetched_at = 0;           // ms since 1970; 0 = never
};

// Lenient readers, because the service is not strict about numbers and texts. 0 if the value is no number.
std::int64_t loose_integer_at(const Json& object, std::string_view key);
std::string loose_text_at(const Json& object, std::string_view key);
std::string nickname_target_type(const Json& object);  // "ip" or "domain"

}  // namespace kq
