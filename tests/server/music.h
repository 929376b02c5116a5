#pragma once

#include "server/commands.h"

namespace kq {

// Music bots are clients of the server that play a playlist. Each song is a generated tune. Its address can
// contain the pitch and the length: "https://tunes.example/Rain?hertz=330&seconds=20". If the song is a file
// of a channel, the file's name can contain them.

struct Music {
    std::set<ClientId> playing;  // bots that are playing now
    // The clients that are told what a music bot plays, by the bot's database id.
    std::map<std::string, std::set<ClientId>> player_followers;
    // The clients that are told about changes of a playlist, by the playlist's id.
    std::map<std::string, std::set<ClientId>> song_followers;
};

std::vector<PropertyMap> songs_of(TestServer& server, const std::string& playlist);
PropertyMap* find_playlist(TestServer& server, const std::string& id);  // null = no such playlist
void remove_song(TestServer& server, const std::string& playlist, const std::string& song);

// Call this when a playlist is deleted. If a music bot uses this playlist, the bot stops.
void playlist_gone(TestServer& server, const std::string& id);

// Sends an event to the clients in `followers`, except the client `but`. That client has caused the event by
// a command, and gets the same data in the command's answer.
void tell_followers(TestServer& server, const std::set<ClientId>& followers, std::string_view name,
                    const PropertyMap& row, ClientId but = 0);

// Changes a bot for the command "clientedit".
Refusal edit_bot(CommandCall& call, ClientId bot, Parameters changes);

// Adds a new channel with a bot that plays some songs without end.
void add_jukebox(TestServer& server);

}  // namespace kq
