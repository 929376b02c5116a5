#include "features/forum/account_file.h"

#include <sys/stat.h>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view file_name = "forum.json";

// Writes the file. If possible the login key goes into the desktop's secret store, and the previous key is
// deleted there.
Result<> write_account(const fs::path& data_dir, SecretStore& secrets, Json file) {
    const auto old = hidden_login_key(read_json_file(data_dir, file_name));
    if (auto key = login_key_in(file); !key.empty())
        if (auto name = random_hex(32); secrets.keep(name, key)) hide_login_key(file, name);
    auto done = file.is_null() ? write_or_remove(data_dir / file_name, "null")
                               : write_json_file(data_dir, file_name, file);
    if (auto unused = done ? old : hidden_login_key(file); !unused.empty()) secrets.forget(unused);
    return done;
}

}  // namespace

AccountFile::AccountFile(Runtime& runtime_, Settings& settings, SecretStore& secrets_)
    : runtime(runtime_),
      data_dir(settings.folder),
      secrets(secrets_),
      keeper(settings.keeper),
      keep(keeper.file<Json>([this](const Json& file) { return write_account(data_dir, secrets, file); })) {}

AccountFile::Stamp AccountFile::stamp_of(const fs::path& path) {
    struct stat file{};
    if (::stat(path.c_str(), &file) != 0) return {};
    return {std::int64_t(file.st_ino), file.st_size,
            file.st_ctim.tv_sec * 1'000'000'000 + file.st_ctim.tv_nsec};
}

// Reads the file if it has changed. If the file is unreadable or half written, or its disk is missing, the
// account stays as it is. Otherwise the program would take this for a logout, and the user would lose their
// badges.
AccountFile::Look AccountFile::read_if_changed(const fs::path& data_dir, const Stamp& last) {
    auto path = data_dir / file_name;
    auto stamp = stamp_of(path);
    if (stamp == Stamp()) {
        std::error_code failure;
        const bool is_none = !fs::exists(path, failure) && !failure && expect_data_folder(path);
        return is_none ? Look{stamp, Json()} : Look{last, {}};
    }
    if (stamp == last) return {stamp, {}};
    auto text = read_file(path, 4 << 20);
    auto content = text ? parse_json(*text) : std::unexpected(text.error());
    // The parser's error is not logged, because it would quote a piece of the file.
    if (!content) log_warning("[forum] the account cannot be read" + (text ? "" : ": " + text.error().text));
    return {stamp, content ? std::optional(std::move(*content)) : std::nullopt};
}

boost::asio::awaitable<void> AccountFile::refresh() {
    auto seen = co_await runtime.on_pool(
        [folder = data_dir, last = stamp.value_or(Stamp())] { return read_if_changed(folder, last); });
    bool is_first = !stamp;
    if (stamp != seen->stamp) unsaved.reset();
    stamp = seen->stamp;
    if (unsaved) seen->content = unsaved;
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

boost::asio::awaitable<void> AccountFile::store(Json file) {
    unsaved = file;
    keep(std::move(file));
    (void)co_await keeper.finish();  // an error is ignored, because `keeper` retries a failed write
    co_await refresh();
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

boost::asio::awaitable<void> AccountFile::write(Json file) {
    auto turn = co_await turns.take(runtime);
    co_await refresh();
    co_await store(std::move(file));
}

boost::asio::awaitable<void> AccountFile::replace(ForumAccount old, Json file) {
    auto turn = co_await turns.take(runtime);
    co_await refresh();
    if (account == old) co_await store(std::move(file));
}

}  // namespace kq
