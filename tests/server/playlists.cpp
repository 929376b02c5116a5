/*
 * Playlist commands are checked against the caller's power and then carried out on the lists in
 * `server.records`. TestServer::command looks up the command's name in `playlist_commands`, the
 * table at the end, and calls the function stored there. Where one list is enough, the function
 * checks the rights and leaves the work to Records::command through keep. The verbs there do not
 * cover songs, so the functions here edit the "songs" list themselves and send events to the
 * clients in `song_followers`.
 */
#include "server/music.h"
#include "server/people.h"
#include "server/rights.h"

namespace kq {
namespace {

constexpr Refusal no_playlist() {
    return {2816, "invalid playlist ID"};
}

std::string playlist_in(const CommandCall& call) {
    return text_of(call.params, "playlist_id");
}

// Returns the value of a permission for a playlist, or nullopt if it is not set. `list` is the name of the
// list to search: "playlist client permissions" contains the power of single persons, and "playlist
// permissions" the power that playlists require. The value comes from the first row that has all properties
// in `wanted`.
std::optional<std::int64_t> value_of(TestServer& server, std::string_view list, const PropertyMap& wanted) {
    for (auto& row : server.records.lists[list])
        if (std::ranges::all_of(
                wanted, [&](auto& property) { return text_of(row, property.first) == property.second; }))
            return std::atoll(text_of(row, "permvalue").c_str());
    return {};
}

// Checks whether the client has enough power for an action on a playlist. `right` is the action's part of the
// permission's name, like "song_add" in "i_playlist_song_add_power".
Refusal may_with_playlist(CommandCall& call, const std::string& right) {
    auto& [server, client, entries, params] = call;
    auto playlist = playlist_in(call);
    if (!find_playlist(server, playlist)) return no_playlist();
    // The playlist must exist for every caller, but power is only compared for clients that
    // is_real accepts.
    if (!server.is_real(client)) return ok;
    auto power = "i_playlist_" + right + "_power";
    // A row for this person and this playlist comes first. The client's general permission counts
    // only if there is no such row, so a personal value of 0 overrides a general value of 75.
    auto own = value_of(server, "playlist client permissions",
                        {{"playlist_id", playlist},
                         {"permsid", power},
                         {"cldbid", std::to_string(database_id(server, client))}})
                   .value_or(permission_of(server, client, power));
    auto needed = value_of(server, "playlist permissions",
                           {{"playlist_id", playlist}, {"permsid", "i_playlist_needed_" + right + "_power"}});
    // An own value of -1 passes every requirement. Otherwise at least 1 is needed, so 0 is refused
    // even if the playlist requires nothing. If the playlist requires 50, then 49 fails and 50
    // passes.
    return own == -1 || own >= std::max<std::int64_t>(1, needed.value_or(0)) ? ok : missing(server, power);
}

// Runs a command that only reads or changes a list in `server.records`. Check the client's rights before you
// call this.
Refusal keep(CommandCall& call) {
    auto listed = call.server.records.command(call.entries, call.server.author(call.client));
    // A command that only changes something has an empty answer name and ends in ok without rows.
    if (listed && !listed->name.empty()) {
        if (listed->rows.empty()) return no_result;
        call.server.answer(call.client, listed->name, listed->rows);
    }
    return ok;
}

// `right` is a lambda that returns the name, because a string literal cannot be a template
// argument. Each instance is a plain function that fits into the command table.
template <auto right>
Refusal keep_if(CommandCall& call) {
    auto refusal = may_with_playlist(call, right());
    return refusal.id ? refusal : keep(call);
}

// No playlist exists yet whose requirements could be compared, so this checks a permission that
// does not depend on one.
Refusal create(CommandCall& call) {
    auto refusal = may(call, "b_playlist_create");
    return refusal.id ? refusal : keep(call);
}

Refusal remove(CommandCall& call) {
    if (auto refusal = may_with_playlist(call, "delete"); refusal.id) return refusal;
    // Songs are in a list of their own and would stay behind without this step. The playlist's own
    // row goes last, in keep, so playlist_gone runs while that row still exists.
    std::erase_if(call.server.records.lists["songs"],
                  [&](auto& song) { return text_of(song, "playlist_id") == playlist_in(call); });
    playlist_gone(call.server, playlist_in(call));
    return keep(call);
}

// Returns the title from a song's address: "Rain" for "https://tunes.example/Rain?seconds=20".
std::string title_in(std::string address) {
    // The query goes first, so that a slash inside it does not count as the last one. Without a
    // slash, rfind returns npos, and npos + 1 is 0, so the whole rest becomes the title.
    address = address.substr(0, address.find('?'));
    return address.substr(address.rfind('/') + 1);
}

Refusal add_song(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    if (auto refusal = may_with_playlist(call, "song_add"); refusal.id) return refusal;
    auto playlist = playlist_in(call), address = text_of(params, "url");
    if (address.empty()) return {1541, "invalid parameter size"};
    // The pointer is not null here, because may_with_playlist has already found the playlist. A
    // limit of 0 means no limit. With a limit of 3, the fourth song is refused.
    auto most = number_of(*find_playlist(server, playlist), "playlist_max_songs");
    if (most && songs_of(server, playlist).size() >= most) return {2818, "playlist is full"};
    auto title = title_in(address);
    if (text_of(params, "type") == "channel") {
        // The address of a file in a channel is itself a list of parameters. The word "file" in
        // front lets parse_commands read it: "cid=5 path=music name=Rain" leads to "music/Rain" in
        // channel 5.
        auto file = parse_commands("file " + address).at(0).params;
        title = text_of(file, "name");
        if (!server.files.read(number_of(file, "cid"), text_of(file, "path") + "/" + title))
            return {2051, "file not found"};
    }
    auto seconds = address.find("seconds=");
    // 8 is the length of "seconds=". So "seconds=20" becomes 20000 milliseconds below, and an
    // address without a length gets 60000.
    auto length = seconds == address.npos ? 60. : std::atof(address.c_str() + seconds + 8);
    PropertyMap song{{"playlist_id", playlist},
                     {"song_id", std::to_string(++server.records.last_id)},
                     {"song_url", address},
                     {"song_title", title},
                     {"song_metadata_title", title},
                     {"song_metadata_length", std::to_string(int(length * 1000))},
                     {"song_metadata_thumbnail_url", "none"}};
    server.records.lists["songs"].push_back(song);
    server.answer(client, "notifyplaylistsongadd", {song});
    tell_followers(server, server.of<Music>().song_followers[playlist], "notifyplaylistsongadd", song,
                   client);
    return ok;
}

Refusal take_song_out(CommandCall& call) {
    if (auto refusal = may_with_playlist(call, "song_remove"); refusal.id) return refusal;
    remove_song(call.server, playlist_in(call), text_of(call.params, "song_id"));
    return ok;
}

Refusal list_songs(CommandCall& call) {
    if (!find_playlist(call.server, playlist_in(call))) return no_playlist();
    auto songs = songs_of(call.server, playlist_in(call));
    if (songs.empty()) return no_result;
    call.server.answer(call.client, "notifyplaylistsonglist", songs);
    return ok;
}

Refusal follow(CommandCall& call) {
    if (!find_playlist(call.server, playlist_in(call))) return no_playlist();
    call.server.of<Music>().song_followers[playlist_in(call)].insert(call.client);
    return ok;
}

constexpr auto modify = [] { return "modify"; };
constexpr auto permission_modify = [] { return "permission_modify"; };

}  // namespace

std::vector<PropertyMap> songs_of(TestServer& server, const std::string& playlist) {
    // This is a copy, so the next line removes the songs of other playlists from the result and
    // not from the server.
    auto songs = server.records.lists["songs"];
    std::erase_if(songs, [&](auto& song) { return text_of(song, "playlist_id") != playlist; });
    return songs;
}

// The pointer leads into the list itself, so changes through it last. Do not keep it while
// playlists are added or removed, because that can move the rows.
PropertyMap* find_playlist(TestServer& server, const std::string& id) {
    auto& all = server.records.lists["playlists"];
    auto found = std::ranges::find(all, id, [](auto& playlist) { return text_of(playlist, "playlist_id"); });
    return found == all.end() ? nullptr : &*found;
}

void remove_song(TestServer& server, const std::string& playlist, const std::string& song) {
    PropertyMap row{{"playlist_id", playlist}, {"song_id", song}};
    std::erase_if(server.records.lists["songs"], [&](auto& other) {
        return text_of(other, "playlist_id") == playlist && text_of(other, "song_id") == song;
    });
    tell_followers(server, server.of<Music>().song_followers[playlist], "notifyplaylistsongremove", row);
}

const Actions playlist_commands = {
    {"playlistaddperm", keep_if<permission_modify>},
    {"playlistclientaddperm", keep_if<permission_modify>},
    {"playlistclientdelperm", keep_if<permission_modify>},
    {"playlistcreate", create},
    {"playlistdelete", remove},
    {"playlistdelperm", keep_if<permission_modify>},
    {"playlistedit", keep_if<modify>},
    {"playlistsetsubscription", follow},
    {"playlistsongadd", add_song},
    {"playlistsonglist", list_songs},
    {"playlistsongremove", take_song_out},
};

}  // namespace kq
