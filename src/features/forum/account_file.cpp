#include "features/forum/account_file.h"

#include <sys/stat.h>

#include "base/log.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view file_name = "forum.json";

}  // namespace

AccountFile::Stamp AccountFile::stamp_of(const fs::path& path) {
    struct stat file{};
    if (::stat(path.c_str(), &file) != 0) return {};
    return {std::int64_t(file.st_ino), file.st_size,
            file.st_ctim.tv_sec * 1'000'000'000 + file.st_ctim.tv_nsec};
}

bool AccountFile::has_changed() const {
    return stamp != stamp_of(data_dir / file_name);
}

// A file that cannot be read, or is half written, says nothing: a logout would cost the user his badges.
AccountFile::Look AccountFile::look(const fs::path& data_dir, const Stamp& last) {
    auto path = data_dir / file_name;
    auto stamp = stamp_of(path);
    std::error_code failure;
    if (stamp == Stamp())
        return {stamp, !fs::exists(path, failure) && !failure ? std::optional(Json()) : std::nullopt};
    if (stamp == last) return {stamp, {}};
    auto text = read_file(path, 4 << 20);
    auto content = text ? parse_json(*text) : std::unexpected(text.error());
    // A parser's words would have a piece of the file.
    if (!content) log_warning("[forum] the account cannot be read" + (text ? "" : ": " + text.error().text));
    return {stamp, content ? std::optional(std::move(*content)) : std::nullopt};
}

boost::asio::awaitable<void> AccountFile::refresh() {
    auto seen = co_await runtime.on_pool(
        [folder = data_dir, last = stamp.value_or(Stamp())] { return look(folder, last); });
    bool is_first = !stamp;
    stamp = seen->stamp;
    if (!seen->content) co_return;
    auto found = read_forum_account(std::move(*seen->content));
    if (found == account) co_return;
    account = std::move(found);
    if (!is_first) changes.tell();
}

boost::asio::awaitable<std::optional<ForumAccount>> AccountFile::read() {
    auto turn = co_await turns.take(runtime);
    co_await refresh();
    co_return account;
}

Task<> AccountFile::store(Json file) {
    auto written = co_await runtime.on_pool(
        [this, old = account ? hidden_login_key(account->file) : "", file = std::move(file)]() mutable {
            if (auto key = login_key_in(file); !key.empty())
                if (auto name = random_hex(32); secrets.keep(name, key)) hide_login_key(file, name);
            auto done = write_json_file(data_dir, file_name, file);
            // None says the same, and a full disk does not keep it.
            std::error_code error;
            if (!done && file.is_null() && (fs::remove(data_dir / file_name, error) || !error)) done = {};
            if (auto unused = done ? old : hidden_login_key(file); !unused.empty()) secrets.forget(unused);
            return done;
        });
    co_await refresh();
    co_return written;
}

Task<std::string> AccountFile::key() {
    auto now = co_await read();
    if (!now) co_return "";
    auto key = login_key_in(now->file), name = hidden_login_key(now->file);
    if (!key.empty() || name.empty()) co_return key;
    auto found = co_await runtime.on_pool([this, name] { return secrets.find(name); });
    if (found) co_return *found;
    log_warning("[forum] the key of the login is out of reach: " + found.error().text);
    co_return fail("failure.forumKeyLocked");
}

Task<> AccountFile::write(Json file) {
    auto turn = co_await turns.take(runtime);
    co_return co_await store(std::move(file));
}

Task<> AccountFile::replace(ForumAccount old, Json file) {
    auto turn = co_await turns.take(runtime);
    co_await refresh();
    if (account != old) co_return Result<>();
    co_return co_await store(std::move(file));
}

}  // namespace kq
