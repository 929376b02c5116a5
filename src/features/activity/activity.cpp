#include "features/activity/activity.h"

#include <malloc.h>

#include "base/build_info.h"
#include "base/files.h"
#include "base/log.h"
#include "base/moment.h"
#include "base/services.h"
#include "base/text.h"
#include "features/activity/detection.h"
#include "features/features.h"
#include "features/program.h"
#include "protocol/wire.h"
#include "runtime/http_json.h"
#include "session/client_kind.h"
#include "session/properties.h"
#include "session/publication.h"

namespace kq {
namespace {

constexpr const char* entry_key = "client_meta_data";
// The program adds this property to its own data about a client when it has requested the client's activity,
// so that it requests the activity only once. The server does not know this property.
constexpr const char* asked_mark = "kq_asked";
// An empty file with this name means that the user shares nothing. It can be created even on a full disk,
// where the settings cannot be saved.
constexpr std::string_view unshared_mark = "activity-not-shared";
constexpr std::string_view catalog_file = "game-catalog.json";

struct Activities {
    TabRegistry& tabs;
    const Http http;
    const std::string games;
    const std::function<std::vector<DesktopWindow>()> read_windows;
    std::shared_ptr<const GameCatalog> catalog = std::make_shared<GameCatalog>();
    // Call this when the user switches the sharing on or off. It runs `keep_mark`, which creates or deletes
    // the file `unshared_mark`.
    std::function<void(bool)> shares;
    int settings_changes = 0;
};

// The activity that was sent to the server and that the server has not confirmed yet.
struct SentEntry {
    std::optional<std::string> text;
};

// ---- The user's own activity

// Finds the game or the music that the user shares at the moment, as a text for the servers.
boost::asio::awaitable<std::string> current_entry(const Activities& activities) {
    auto entry = co_await activities.tabs.runtime.on_pool(
        [wanted = read_activity_settings(activities.tabs.settings.all()),
         read_windows = activities.read_windows, catalog = activities.catalog] {
            return build_activity_meta(wanted.share ? detect_activity(read_windows(), wanted, *catalog)
                                                    : std::nullopt);
        });
    co_return std::move(*entry);
}

// Sends the user's activity to all servers that do not have it yet, and waits for their answers.
Task<> publish(TabRegistry& tabs, std::string entry) {
    struct Update {
        std::shared_ptr<Tab> tab;
        ReplyReceiver<CommandReply> answer;
    };
    std::vector<Update> updates;
    for (auto& tab : tabs.tabs) {
        auto own = tab->session.clients.find(tab->session.own_clid);
        if (!tab->session.is_connected() || !own) continue;
        auto& sent = tab->of<SentEntry>().text;
        if (sent.value_or(prop_text(*own, entry_key)) == entry) continue;
        auto answer = begin_request(*tab, "clientupdate", {{entry_key, entry}});
        if (!answer) continue;
        sent = entry;
        updates.push_back({tab, std::move(*answer)});
    }
    auto until = tabs.runtime.now() + seconds(15);
    for (auto& [tab, answer] : updates) {
        auto reply = co_await answer.wait(until);
        if (reply && *reply) {
            tab->session.clients.set(tab->session.own_clid, entry_key, entry);
            publish_session_state(*tab);
        } else {
            log_debug("[activity] clientupdate failed: " + (reply ? reply->error().text : "no answer"));
        }
        if (auto& sent = tab->of<SentEntry>().text; sent == entry) sent.reset();
    }
    co_return Result<>();
}

Task<> share_activity(Activities& activities) {
    std::string entry;
    int changes;
    do {  // repeat this if the settings have changed meanwhile, because the user may share less now
        changes = activities.settings_changes;
        entry = co_await current_entry(activities);
    } while (changes != activities.settings_changes);
    co_return co_await publish(activities.tabs, std::move(entry));
}

Task<> keep_sharing(std::shared_ptr<Activities> activities) {
    auto& tabs = activities->tabs;
    for (;;) {
        co_await tabs.runtime.sleep_for(seconds(10));
        if (std::ranges::any_of(tabs.tabs, [](auto& tab) { return tab->session.is_connected(); }))
            (void)co_await share_activity(*activities);
    }
}

// ---- The activities of other people

// Requests each client's activity from the server once. The server reports later changes by itself.
Task<> ask_for_entries(std::shared_ptr<Tab> tab) {
    constexpr std::size_t at_once = 15;
    auto& clients = tab->session.clients;
    std::vector<std::int64_t> unknown;
    for (auto& client : clients)
        if (!client.properties.contains(asked_mark) && unknown.size() < at_once &&
            client.id != tab->session.own_clid && prop_text(client.properties, "client_type") != "1")
            unknown.push_back(client.id);
    for (auto clid : unknown) {
        auto rows =
            co_await send_request(tab, "clientinfo", {{"clid", std::to_string(clid)}}, {}, seconds(5));
        if (!tab->session.is_connected()) break;
        clients.set(clid, asked_mark, "1");
        // If the server does not answer, do not ask it about more clients now. The other servers are waiting
        // for their turn.
        if (!rows && rows.error().kind == failure::silence) break;
        if (!rows) continue;
        for (auto& row : *rows) {
            auto entry = row.find(entry_key);
            auto client = clients.find(clid);
            if (entry == row.end() || !client || prop_text(*client, entry_key) == entry->second) continue;
            clients.set(clid, entry_key, entry->second);
            publish_session_state(*tab);
        }
    }
    co_return Result<>();
}

Task<> keep_asking(TabRegistry& tabs) {
    for (;;) {
        co_await tabs.runtime.sleep_for(seconds(2));
        for (auto& tab : std::vector(tabs.tabs))
            if (tab->session.is_connected()) (void)co_await ask_for_entries(tab);
    }
}

// ---- The catalog of games

Task<> renew_catalog(Activities& activities) {
    auto url = CO_TRY(service_url(activities.games, "/api/v9/applications/detectable"));
    auto answer = CO_TRY(
        co_await activities.http({.url = url,
                                  .headers = {{"User-Agent", "Talvori-KQ/" + std::string(client_version)}},
                                  .timeout = seconds(60),
                                  .body_limit = 64 << 20,
                                  .redirects = 10}));
    if (answer.status < 200 || answer.status > 299) co_return fail(http_refusal(answer.status, url));
    activities.catalog = CO_TRY(co_await activities.tabs.runtime.on_pool(
        [&data_dir = activities.tabs.data_dir,
         body = std::move(answer.body)] -> Result<std::shared_ptr<const GameCatalog>> {
            Json answer = TRY(parse_json(valid_text(body)));
            Json games = TRY(read_detectable_games(answer));
            // if the catalog cannot be stored, the next start downloads it again
            (void)write_file(data_dir / catalog_file,
                             json_text({{"fetchedAt", unix_milliseconds()}, {"games", games}}));
            return std::make_shared<GameCatalog>(games);
        }));
    log_info("[activity] game catalog: " + std::to_string(activities.catalog->size()) + " executables");
    co_return Result<>();
}

Task<> load_catalog(std::shared_ptr<Activities> activities) {
    bool is_fresh = false;
    auto stored = co_await activities->tabs.runtime.on_pool([&] {
        Json stored = read_json_file(activities->tabs.data_dir, catalog_file);
        auto fetched_at = member(stored, "fetchedAt"), games = member(stored, "games");
        if (!fetched_at || !fetched_at->is_number_unsigned() || !games || !games->is_array())
            return std::make_shared<GameCatalog>();
        is_fresh = is_fresh_catalog(fetched_at->get<std::int64_t>(), unix_milliseconds());
        return std::make_shared<GameCatalog>(*games);
    });
    activities->catalog = std::move(*stored);
    if (!is_fresh && !activities->games.empty())
        if (auto renewed = co_await renew_catalog(*activities); !renewed)
            log_warning("[activity] game catalog download failed: " + renewed.error().text);
    // Return free memory to the system. Reading the catalog takes twenty times as much memory as the catalog
    // itself, and the program would otherwise hold that memory for days.
    co_await activities->tabs.runtime.on_pool([] { ::malloc_trim(0); });
    co_return Result<>();
}

// ---- Settings

void change_settings(Settings& settings, const Json& change) {
    auto before = member(settings.all(), "activity");
    Json choice = before && before->is_object() ? *before : Json::object();
    for (auto key : {"share", "games", "music"})
        if (auto wanted = member(change, key); wanted && wanted->is_boolean()) choice[key] = *wanted;
    settings.set("activity", std::move(choice));
}

// If the settings could not be stored, an empty file remembers that the user has stopped sharing. Otherwise
// the next start would share again, only because the disk was full.
Result<> keep_mark(const fs::path& folder, bool shares) {
    const auto mark = folder / unshared_mark;
    bool is_stored = read_activity_settings(read_json_file(folder, "settings.json")).share == shares;
    if (!shares && !is_stored) return write_marker_file(mark);
    std::error_code ignored;
    fs::remove(mark, ignored);
    return {};
}

Task<Json> set_settings(Activities& activities, const IpcRequest& request) {
    change_settings(activities.tabs.settings, request.payload);
    activities.shares(read_activity_settings(activities.tabs.settings.all()).share);
    ++activities.settings_changes;
    CO_TRY(co_await share_activity(activities));
    co_return nullptr;
}

}  // namespace

void add_activity(Router& router, TabRegistry& tabs, Http http, std::string games,
                  std::function<std::vector<DesktopWindow>()> read_windows) {
    auto activities =
        std::make_shared<Activities>(tabs, std::move(http), std::move(games), std::move(read_windows));
    activities->shares = tabs.settings.keeper.file<bool>(
        [folder = tabs.data_dir](const bool& shares) { return keep_mark(folder, shares); });
    if (std::error_code ignored; fs::exists(tabs.data_dir / unshared_mark, ignored)) {
        change_settings(tabs.settings, {{"share", false}});
        activities->shares(false);
    }
    router.add("activity:get-settings", [activities](IpcRequest&) -> Task<Json> {
        auto wanted = read_activity_settings(activities->tabs.settings.all());
        co_return Json{{"share", wanted.share}, {"games", wanted.games}, {"music", wanted.music}};
    });
    router.add("activity:set-settings",
               [activities](IpcRequest& request) { return set_settings(*activities, request); });
    router.add("activity:get-current", [activities](IpcRequest&) -> Task<Json> {
        co_return parse_activity_meta(co_await current_entry(*activities));
    });
    tabs.runtime.spawn(load_catalog(activities));
    tabs.runtime.spawn(keep_sharing(activities));
    tabs.runtime.spawn(keep_asking(tabs));
}

void add_activity(Program& program) {
    add_activity(program.router, program.tabs, program.http, program.services.games, read_desktop_windows);
}

}  // namespace kq
