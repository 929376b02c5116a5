#pragma once

#include "features/forum/account.h"
#include "platform/secrets.h"
#include "runtime/changes.h"
#include "session/settings.h"

namespace kq {

// The only one who reads and writes "forum.json". The file may change by itself, so every look at it is a
// fresh one. Runtime thread only.
class AccountFile {
  public:
    AccountFile(Runtime& runtime, Settings& settings, SecretStore& secrets);

    // none when nobody is logged in.
    boost::asio::awaitable<std::optional<ForumAccount>> read();
    const std::optional<ForumAccount>& last() const { return account; }  // as it was then
    // Of his login; "" when there is none. The desktop keeps it where it can.
    Task<std::string> key();
    // Counts at once, whatever the disk takes. null = nobody is logged in any more.
    boost::asio::awaitable<void> write(Json file);
    // The same, unless somebody has logged in or out since `old` was read.
    boost::asio::awaitable<void> replace(ForumAccount old, Json file);

    Changes changes;  // after the first look: another account, newer data, or nobody

  private:
    // Tells one state of a file from the next.
    struct Stamp {
        std::int64_t inode = 0, size = 0, time = 0;
        bool operator==(const Stamp&) const = default;
    };
    struct Look {
        Stamp stamp;
        std::optional<Json> content;  // none = as before
    };
    static Stamp stamp_of(const fs::path& path);  // of none when there is no file
    static Look look(const fs::path& data_dir, const Stamp& last);
    boost::asio::awaitable<void> refresh();
    boost::asio::awaitable<void> store(Json file);

    Runtime& runtime;
    const fs::path data_dir;
    SecretStore& secrets;
    Keeper& keeper;
    const std::function<void(Json)> keep;
    Turns turns{1};  // nobody reads while another one writes
    std::optional<Stamp> stamp;
    std::optional<Json> unsaved;  // what the file is to say, until it has changed
    std::optional<ForumAccount> account;
};

}  // namespace kq
