/*
 * Simulates music bots: ordinary clients whose player state, song and position are texts in their
 * property maps. The commands mostly just change these properties, and a `play` task for each
 * playing bot reads them again every 20 ms, so it needs no other signal to change the song or to
 * end. `choose_song` picks songs from the playlist, and `song_ended` moves on when one is over.
 * Changes of the player go to the bot's followers through `tell_player`.
 */
#include "server/music.h"

#include "server/people.h"
#include "server/rights.h"
#include "server/speech.h"

namespace kq {
namespace {

// The numbers are written to "player_state" and sent to clients, so they must not change.
enum class Player { playing = 2, paused = 3, stopped = 4 };
// The order matters, because the number in "playlist_replay_mode" is cast to this type: 0 is
// `once`, 1 is `all`, 2 is `shuffle` and 3 is `one`.
enum class ReplayMode { once, all, shuffle, one };

// The result of a search. `properties` points into the server's list of clients, so do not keep it
// after the bot may have left.
struct Bot {
    ClientId id = 0;
    PropertyMap* properties = nullptr;  // null = the bot does not exist
};

bool is_bot(const PropertyMap& client) {
    return text_of(client, "client_type") == "4";
}

Bot find_bot(TestServer& server, const std::string& key, const std::string& value) {
    for (auto& [id, client] : server.world.clients)
        if (is_bot(client.properties) && text_of(client.properties, key) == value)
            return {id, &client.properties};
    return {};
}

Bot bot_in(CommandCall& call) {
    return find_bot(call.server, "client_database_id", text_of(call.params, "bot_id"));
}

void set_state(PropertyMap& bot, Player state) {
    bot["player_state"] = std::to_string(int(state));
}

constexpr std::string_view player_news = "notifymusicplayerinfo";

// Selects the properties by prefix, so a new property named "player_..." or "song_..." is sent
// without a change here. The "bot_id" is the database id, not the client id.
PropertyMap player_row(const PropertyMap& bot) {
    PropertyMap row{{"bot_id", text_of(bot, "client_database_id")}};
    for (auto& [key, value] : bot)
        if (key.starts_with("player_") || key.starts_with("song_")) row.emplace(key, value);
    return row;
}

void tell_player(TestServer& server, const PropertyMap& bot) {
    auto& followers = server.of<Music>().player_followers[text_of(bot, "client_database_id")];
    tell_followers(server, followers, player_news, player_row(bot));
}

// Loads a song into the player and rewinds it. Null empties the player and sets the length to 0.
// The buffered position equals the length, so clients see the song as fully loaded.
void take_song(PropertyMap& bot, const PropertyMap* song) {
    for (auto key : {"song_id", "song_url", "song_title"}) bot[key] = song ? text_of(*song, key) : "";
    bot["player_max_index"] = song ? text_of(*song, "song_metadata_length") : "0";
    bot["player_buffered_index"] = bot["player_max_index"];
    bot["player_replay_index"] = "0";
}

// Selects a song from the bot's playlist: the next one if `step` is 1, or the current one again if it is 0.
// If the bot has no current song, it gets the first one.
void choose_song(TestServer& server, PropertyMap& bot, int step) {
    auto songs = songs_of(server, text_of(bot, "client_playlist_id"));
    if (songs.empty()) return take_song(bot, nullptr);
    auto current = std::ranges::find(songs, text_of(bot, "song_id"),
                                     [](auto& song) { return text_of(song, "song_id"); });
    auto count = std::ptrdiff_t(songs.size());
    // Adding `count` keeps the sum from becoming negative for a step of -1. With 4 songs, a step
    // back from the first gives (0 - 1 + 4) % 4 = 3, the last one, and a step forward from the
    // last gives (3 + 1 + 4) % 4 = 0. If the current song is not in the list, `step` has no
    // effect.
    auto place = current == songs.end() ? 0 : (current - songs.begin() + step + count) % count;
    take_song(bot, &songs[std::size_t(place)]);
}

// Moves on after a song. It selects the next song before it removes the played one, because the
// place in the list is found by the played song's id. With songs 1, 2, 3 and 1 just ended, it
// selects 2 and then removes 1.
void song_ended(TestServer& server, PropertyMap& bot) {
    auto playlist_id = text_of(bot, "client_playlist_id"), ended = text_of(bot, "song_id");
    auto playlist = find_playlist(server, playlist_id);
    auto mode = ReplayMode(playlist ? number_of(*playlist, "playlist_replay_mode") : 0);
    auto songs = songs_of(server, playlist_id);
    bool was_last = songs.empty() || text_of(songs.back(), "song_id") == ended;
    auto others = int(songs.size()) - 1;
    // A shuffle moves 1 to `others` places, so it never repeats the same song: with 4 songs the
    // step is 1, 2 or 3. With a single song, `others` is 0, and the check avoids a division by
    // zero.
    int step = mode == ReplayMode::one                     ? 0
               : mode == ReplayMode::shuffle && others > 0 ? 1 + std::rand() % others
                                                           : 1;
    choose_song(server, bot, step);
    if (playlist && number_of(*playlist, "playlist_flag_delete_played")) {
        remove_song(server, playlist_id, ended);
        // The ended song is selected again if it was the only one or if the mode is `one`. It is
        // no longer in the playlist, so this call takes the first remaining song, or none.
        if (text_of(bot, "song_id") == ended) choose_song(server, bot, 0);
    }
    // In the mode `once`, the selection has already wrapped around to the first song, so the next
    // start plays the list from its beginning.
    if ((mode == ReplayMode::once && was_last) || songs_of(server, playlist_id).empty())
        set_state(bot, Player::stopped);
    tell_player(server, bot);
}

// Reads the number after a name like "hertz=" in a song's address.
double told_in(const std::string& address, std::string_view name, double fallback) {
    auto place = address.find(name);
    // `atof` stops at the first character that does not belong to a number, so
    // "hertz=330&seconds=20" gives 330.
    return place == address.npos ? fallback : std::atof(address.c_str() + place + name.size());
}

double pitch_of(const PropertyMap& bot) {
    // Spreads songs over the twelve semitones from 220 Hz up. Song 3 gives 15 % 12 = 3, which is
    // about 261.6 Hz. Because 5 and 12 have no common factor, twelve consecutive ids get twelve
    // different pitches.
    auto usual = 220 * std::pow(2, double(number_of(bot, "song_id") * 5 % 12) / 12);
    return std::clamp(told_in(text_of(bot, "song_url"), "hertz=", usual), 50., 2000.);
}

// Plays the playlist until the bot is paused, stopped or removed.
Task<> play(std::shared_ptr<TestServer> server, ClientId id) {
    auto& playing = server->of<Music>().playing;
    // Allows one task per bot. If a bot is started again while its task still runs, that task
    // simply goes on with the new state, and this one ends.
    if (!playing.insert(id).second) co_return Result<>();
    std::vector<std::string> tune;
    std::pair<double, double> sound;  // the pitch and the volume of `tune`
    auto next = server->runtime.now();
    for (std::uint16_t turn = 0;; ++turn) {
        // Looks the bot up in each turn, because it can leave while the task waits. A reference
        // from before a `co_await` may no longer be valid.
        auto client = server->world.clients.find(id);
        bool plays = client != server->world.clients.end() &&
                     number_of(client->second.properties, "player_state") == int(Player::playing);
        if (!plays) {
            server->speak({id, turn, Codec::opus_music, false, false});
            // Without this, a later start would find the id still in the set and play nothing.
            playing.erase(id);
            co_return Result<>();
        }
        auto& bot = client->second.properties;
        std::pair wanted{pitch_of(bot), std::atof(text_of(bot, "player_volume").c_str())};
        // `sound` starts as zeros and a pitch is at least 50, so the first turn always generates a
        // tune before one is used. Later, this happens only when the pitch or the volume changes.
        if (std::exchange(sound, wanted) != wanted) {
            tune = CO_TRY(co_await server->runtime.on_pool(
                [=] { return made_up_melody(wanted.first, wanted.second); }));
            // Generating the tune took time. Starting the clock again keeps the loop from sending
            // a burst of packets to catch up, and `continue` looks the bot up again after the
            // wait.
            next = server->runtime.now();
            continue;
        }
        auto at = number_of(bot, "player_replay_index");
        VoicePacket voice{id, turn, Codec::opus_music, false, turn < 5};
        // One piece of the tune lasts 20 ms. Position 1000 is piece 50, and in a tune of 40 pieces
        // that is piece 10, so a short tune repeats until the song is over.
        voice.payload = tune[at / 20 % tune.size()];
        server->speak(std::move(voice));
        // Must come before `song_ended`, which rewinds to 0 for the next song. The other way
        // round, the old position would overwrite that.
        bot["player_replay_index"] = std::to_string(at + 20);
        if (at + 20 >= number_of(bot, "player_max_index")) song_ended(*server, bot);
        // Counts from the planned time, not from the current one, so small delays do not add up.
        next += milliseconds(20);
        co_await server->runtime.sleep_until(next);
    }
}

void begin(TestServer& server, const Bot& bot) {
    if (text_of(*bot.properties, "song_id").empty()) choose_song(server, *bot.properties, 0);
    if (text_of(*bot.properties, "song_id").empty()) return;  // the playlist is empty, so there is no song
    set_state(*bot.properties, Player::playing);
    // The state is set before the task starts, because `play` ends at once for a bot that is not
    // playing.
    server.runtime.spawn(play(server.shared_from_this(), bot.id));
}

// The bot enters the channel last, when its properties are complete.
ClientId add_bot(TestServer& server, ChannelId channel, const std::string& playlist) {
    auto id = server.add_made_up_client("MusicBot", 0);
    auto& bot = server.world.clients[id].properties;
    for (auto& [key, value] : Parameters{{"client_type", "4"},
                                         {"client_type_exact", "4"},
                                         {"client_version", "MusicBot"},
                                         {"client_playlist_id", playlist},
                                         {"player_volume", "1.00"},
                                         {"player_seekable", "1"}})
        bot[key] = value;
    set_state(bot, Player::stopped);
    take_song(bot, nullptr);
    server.enter(id, channel);
    return id;
}

Refusal create(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    if (auto refusal = may(call, "b_client_music_create"); refusal.id) return refusal;
    auto channel = number_of(params, "cid");
    if (!channel) channel = server.world.clients[client].channel;
    if (!server.world.channels.contains(channel)) return no_channel;
    // Creates the playlist as the calling client, so a refusal ends the command before a bot
    // exists. The new playlist is then taken from the end of the list.
    if (auto refusal = server.command(client, "playlistcreate"); refusal.id) return refusal;
    auto& playlist = server.records.lists["playlists"].back();
    auto bot = add_bot(server, channel, text_of(playlist, "playlist_id"));
    playlist["playlist_bot_id"] = std::to_string(database_id(server, bot));
    return ok;
}

// Controls the player. Stop and pause only change the state, and the `play` task notices it in its
// next turn. A change of song keeps the state, so a paused bot stays paused.
Refusal act(CommandCall& call) {
    auto& server = call.server;
    auto bot = bot_in(call);
    if (!bot.properties) return no_client;
    if (auto refusal = may_against(call, "i_client_music_play_power", bot.id); refusal.id) return refusal;
    auto& properties = *bot.properties;
    auto at = number_of(properties, "player_replay_index"), units = number_of(call.params, "units"),
         end = number_of(properties, "player_max_index");
    switch (number_of(call.params, "action")) {
        case 0:
            set_state(properties, Player::stopped);
            properties["player_replay_index"] = "0";
            break;
        case 1:
            begin(server, bot);
            break;
        case 2:
            if (number_of(properties, "player_state") == int(Player::playing))
                set_state(properties, Player::paused);
            break;
        case 3:
            choose_song(server, properties, 1);
            break;
        case 4:
            choose_song(server, properties, -1);
            break;
        case 5:
            properties["player_replay_index"] = std::to_string(std::min(at + units, end));
            break;
        case 6:
            // The numbers are unsigned, so the step back is limited to the current position: 5000
            // units back from 3000 gives 0, not a huge number.
            properties["player_replay_index"] = std::to_string(at - std::min(at, units));
            break;
        default:
            return {1538, "invalid parameter"};
    }
    tell_player(server, properties);
    return ok;
}

Refusal tell_state(CommandCall& call) {
    auto bot = bot_in(call);
    if (!bot.properties) return no_client;
    call.server.answer(call.client, player_news, {player_row(*bot.properties)});
    return ok;
}

Refusal remove(CommandCall& call) {
    auto bot = bot_in(call);
    if (!bot.properties) return no_client;
    if (auto refusal = may(call, "b_client_music_delete"); refusal.id) return refusal;
    // The `play` task needs no call here: it ends when it no longer finds the client.
    call.server.leave(bot.id, 8, "");
    return ok;
}

Refusal set_song(CommandCall& call) {
    auto bot = find_bot(call.server, "client_playlist_id", text_of(call.params, "playlist_id"));
    if (!bot.properties) return no_client;
    if (auto refusal = may_against(call, "i_client_music_play_power", bot.id); refusal.id) return refusal;
    (*bot.properties)["song_id"] = text_of(call.params, "song_id");
    // A step of 0 finds the id that was just set and loads the song's other data. An id that is
    // not in the playlist selects the first song.
    choose_song(call.server, *bot.properties, 0);
    tell_player(call.server, *bot.properties);
    return ok;
}

Refusal follow(CommandCall& call) {
    auto bot = bot_in(call);
    if (!bot.properties) return no_client;
    // Followers are not removed when they leave; `tell_followers` skips those who are not online.
    call.server.of<Music>().player_followers[text_of(call.params, "bot_id")].insert(call.client);
    return ok;
}

}  // namespace

void tell_followers(TestServer& server, const std::set<ClientId>& followers, std::string_view name,
                    const PropertyMap& row, ClientId but) {
    for (auto follower : followers)
        if (follower != but && server.world.clients.contains(follower))
            server.tell_rows(follower, name, {row});
}

void playlist_gone(TestServer& server, const std::string& id) {
    auto bot = find_bot(server, "client_playlist_id", id);
    if (!bot.properties) return;
    take_song(*bot.properties, nullptr);
    set_state(*bot.properties, Player::stopped);
    server.update(bot.id, {{"client_playlist_id", "0"}});
    tell_player(server, *bot.properties);
}

Refusal edit_bot(CommandCall& call, ClientId bot, Parameters changes) {
    if (auto refusal = may_against(call, "i_client_music_modify_power", bot); refusal.id) return refusal;
    if (call.params.contains("player_volume"))
        changes.emplace_back("player_volume", text_of(call.params, "player_volume"));
    // A new volume is heard while the song plays, because `play` compares it in each turn and
    // generates a new tune.
    call.server.update(bot, std::move(changes));
    return ok;
}

void add_jukebox(TestServer& server) {
    auto channel = server.world.add_channel(0, {{"channel_name", "Music"}, {"channel_flag_permanent", "1"}});
    // The bot starts without a playlist because it creates the playlist itself, by a command in
    // its own name. The ids are then entered on both sides, as `create` does.
    auto id = add_bot(server, channel, "");
    server.command(id, "playlistcreate playlist_title=Jukebox playlist_replay_mode=1");
    auto& playlist = server.records.lists["playlists"].back();
    auto& bot = server.world.clients[id].properties;
    bot["client_playlist_id"] = text_of(playlist, "playlist_id");
    playlist["playlist_bot_id"] = text_of(bot, "client_database_id");
    // In commands, "\s" stands for a space and "\/" for a slash.
    for (std::string title : {"Rain", "Two\\sDoors", "Night\\sTrain", "Harbour"})
        server.command(id, "playlistsongadd type=url playlist_id=" + text_of(playlist, "playlist_id") +
                               " url=https:\\/\\/tunes.example\\/" + title);
    begin(server, {id, &bot});
}

const Actions music_commands = {
    {"musicbotcreate", create},          {"musicbotdelete", remove},
    {"musicbotplayeraction", act},       {"musicbotplayerinfo", tell_state},
    {"musicbotsetsubscription", follow}, {"playlistsongsetcurrent", set_song},
};

}  // namespace kq
