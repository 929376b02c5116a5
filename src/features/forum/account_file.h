#pragma once

#include "features/forum/account.h"
#include "platform/secrets.h"
#include "runtime/changes.h"
#include "session/settings.h"

namespace kq {

// The only class that reads and writes "forum.json". Other programs may change the file, so each `read`
// checks it again. Runtime thread only.
class AccountFile {
  public:
    AccountFile(Runtime& runtime, Settings& settings, SecretStore& secrets);

    // Reads the account; nothing if nobody is logged in.
    boost::asio::awaitable<std::optional<ForumAccount>> read();
    const std::optional<ForumAccount>& last() const { return account; }  // the result of the last `read`
    // The login key; "" if nobody is logged in. If possible it is kept in the desktop's secret store.
    Task<std::string> key();
    // Replaces the content of the file. The new account is used at once, even if the file cannot be written.
    // null = logs the user out.
    boost::asio::awaitable<void> write(Json file);
    // Like `write`, but does nothing if the user has logged in or out since `old` was read.
    boost::asio::awaitable<void> replace(ForumAccount old, Json file);

    Changes changes;  // notifies its subscribers of a login, a logout or newer data; not at the first `read`

  private:
    // Shows whether the file on the disk has changed: each version of the file has another stamp.
    struct Stamp {
        std::int64_t inode = 0, size = 0, time = 0;
        bool operator==(const Stamp&) const = default;
    };
    struct Look {
        Stamp stamp;
        std::optional<Json> content;  // the file's new content; none = the file is unchanged or not readable
    };
    static Stamp stamp_of(const fs::path& path);  // an empty stamp if there is no file
    static Look read_if_changed(const fs::path& data_dir, const Stamp& last);
    boost::asio::awaitable<void> refresh();
    boost::asio::awaitable<void> store(Json file);

    Runtime& runtime;
    const fs::path data_dir;
    SecretStore& secrets;
    Keeper& keeper;
    const std::function<void(Json)> keep;
    Semaphore turns{1};  // one task at a time reads or writes
    std::optional<Stamp> stamp;
    // The newest content of the file, which may not have been written to the disk yet. The program uses this
    // content until the file on the disk changes.
    std::optional<Json> unsaved;
    std::optional<ForumAccount> account;
};

}  // namespace kq
