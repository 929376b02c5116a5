#include "server/commands.h"
#include "server/speech.h"

// Music bots: clients of the server who play the songs of a playlist, all of them the same melody.

namespace kq {
namespace {

enum class Player { playing = 2, paused = 3, stopped = 4 };

struct Bot {
    ClientId id = 0;
    PropertyMap* properties = nullptr;  // null: there is no such bot
};

Bot find_bot(TestServer& server, const std::string& key, const std::string& value) {
    for (auto& [id, client] : server.world.clients)
        if (text_of(client.properties, "client_type") == "4" && text_of(client.properties, key) == value)
            return {id, &client.properties};
    return {};
}

constexpr std::string_view player_news = "notifymusicplayerinfo";

PropertyMap player_row(const PropertyMap& bot) {
    PropertyMap row{{"bot_id", text_of(bot, "client_database_id")}};
    for (auto& [key, value] : bot)
        if (key.starts_with("player_") || key.starts_with("song_")) row.emplace(key, value);
    return row;
}

void tell_player_to_all(TestServer& server, const PropertyMap& bot) {
    auto row = player_row(bot);
    server.tell_all(build_command_text(player_news, {row.begin(), row.end()}));
}

std::vector<PropertyMap> songs_of(TestServer& server, const PropertyMap& bot) {
    auto songs = server.records.lists["songs"];
    std::erase_if(songs, [&](auto& song) {
        return text_of(song, "playlist_id") != text_of(bot, "client_playlist_id");
    });
    return songs;
}

// `step` songs further; 0 stays.
void choose_song(TestServer& server, PropertyMap& bot, int step) {
    auto songs = songs_of(server, bot);
    if (songs.empty()) return;
    auto current = std::ranges::find(songs, text_of(bot, "song_id"),
                                     [](auto& song) { return text_of(song, "song_id"); });
    auto count = std::ptrdiff_t(songs.size());
    auto place = current == songs.end() ? 0 : (current - songs.begin() + step + count) % count;
    auto& song = songs[std::size_t(place)];
    bot["song_id"] = song["song_id"];
    bot["song_url"] = song["song_url"];
    bot["song_title"] = song["song_url"];
    bot["player_replay_index"] = "0";
}

// Plays until the bot is stopped or gone.
Task<> play(std::shared_ptr<TestServer> server, ClientId id) {
    static const auto melody = made_up_melody();
    auto next = server->runtime.now();
    for (std::uint16_t turn = 0;; ++turn) {
        auto bot = server->world.clients.find(id);
        bool plays = bot != server->world.clients.end() &&
                     number_of(bot->second.properties, "player_state") == int(Player::playing);
        VoicePacket voice{id, turn, Codec::opus_music, false, turn < 5};
        if (plays) voice.payload = melody[turn % melody.size()];
        server->speak(std::move(voice));
        if (!plays) co_return Result<>();
        bot->second.properties["player_replay_index"] =
            std::to_string(number_of(bot->second.properties, "player_replay_index") + 20);
        next += milliseconds(20);
        co_await server->runtime.sleep_until(next);
    }
}

Refusal create(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto channel = number_of(params, "cid");
    if (!channel) channel = server.world.clients[client].channel;
    if (!server.world.channels.contains(channel)) return no_channel;
    server.command(client, "playlistcreate");
    auto playlist = text_of(server.records.lists["playlists"].back(), "playlist_id");
    auto id = server.add_made_up_client("MusicBot", 0);
    auto& bot = server.world.clients[id].properties;
    for (auto& [key, value] : Parameters{{"client_type", "4"},
                                         {"client_type_exact", "4"},
                                         {"client_version", "MusicBot"},
                                         {"client_playlist_id", playlist},
                                         {"player_state", std::to_string(int(Player::stopped))},
                                         {"player_volume", "1.0"},
                                         {"player_replay_index", "0"},
                                         {"player_max_index", "180000"},
                                         {"player_seekable", "1"}})
        bot[key] = value;
    server.enter(id, channel);
    return ok;
}

Refusal act(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto bot = find_bot(server, "client_database_id", text_of(params, "bot_id"));
    if (!bot.properties) return no_client;
    auto& properties = *bot.properties;
    auto before = number_of(properties, "player_state");
    auto set = [&](Player state) { properties["player_state"] = std::to_string(int(state)); };
    auto at = number_of(properties, "player_replay_index"), units = number_of(params, "units");
    switch (number_of(params, "action")) {
        case 0:
            set(Player::stopped);
            break;
        case 1:
            set(Player::playing);
            choose_song(server, properties, 0);
            break;
        case 2:
            set(Player::paused);
            break;
        case 3:
            choose_song(server, properties, 1);
            break;
        case 4:
            choose_song(server, properties, -1);
            break;
        case 5:
            properties["player_replay_index"] = std::to_string(at + units);
            break;
        case 6:
            properties["player_replay_index"] = std::to_string(at - std::min(at, units));
            break;
        default:
            return {1538, "invalid parameter"};
    }
    tell_player_to_all(server, properties);
    if (before != int(Player::playing) && number_of(properties, "player_state") == int(Player::playing))
        server.runtime.spawn(play(server.shared_from_this(), bot.id));
    return ok;
}

Refusal tell_player(CommandCall& call) {
    auto bot = find_bot(call.server, "client_database_id", text_of(call.params, "bot_id"));
    if (!bot.properties) return no_client;
    call.server.answer(call.client, player_news, {player_row(*bot.properties)});
    return ok;
}

Refusal remove(CommandCall& call) {
    auto bot = find_bot(call.server, "client_database_id", text_of(call.params, "bot_id"));
    if (!bot.properties) return no_client;
    call.server.leave(bot.id, 8, "");
    return ok;
}

Refusal set_song(CommandCall& call) {
    auto bot = find_bot(call.server, "client_playlist_id", text_of(call.params, "playlist_id"));
    if (!bot.properties) return no_client;
    (*bot.properties)["song_id"] = text_of(call.params, "song_id");
    choose_song(call.server, *bot.properties, 0);
    tell_player_to_all(call.server, *bot.properties);
    return ok;
}

Refusal nothing(CommandCall&) {
    return ok;
}

}  // namespace

const Actions music_commands = {
    {"musicbotcreate", create},           {"musicbotdelete", remove},
    {"musicbotplayeraction", act},        {"musicbotplayerinfo", tell_player},
    {"musicbotsetsubscription", nothing}, {"playlistsetsubscription", nothing},
    {"playlistsongsetcurrent", set_song},
};

}  // namespace kq
