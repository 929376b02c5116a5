#pragma once

#include "server/commands.h"

namespace kq {

// Music bots are clients of the server who play the songs of a playlist. Every song is a made-up tune; its
// address may say how high and how long: "https://tunes.example/Rain?hertz=330&seconds=20". Files of a
// channel sound by their name.

struct Music {
    std::set<ClientId> playing;                                  // bots that are heard right now
    std::map<std::string, std::set<ClientId>> player_followers;  // by the bot's database id
    std::map<std::string, std::set<ClientId>> song_followers;    // by playlist id
};

std::vector<PropertyMap> songs_of(TestServer& server, const std::string& playlist);
PropertyMap* find_playlist(TestServer& server, const std::string& id);  // null when there is none
void remove_song(TestServer& server, const std::string& playlist, const std::string& song);

// Whoever plays it has no playlist from then on.
void playlist_gone(TestServer& server, const std::string& id);

// Tells the followers, but not the one whose command it is: he has it in his answer.
void tell_followers(TestServer& server, const std::set<ClientId>& followers, std::string_view name,
                    const PropertyMap& row, ClientId but = 0);

// What "clientedit" does to a bot.
Refusal edit_bot(CommandCall& call, ClientId bot, Parameters changes);

// A bot in a channel of its own that plays some songs all the time.
void add_jukebox(TestServer& server);

}  // namespace kq
