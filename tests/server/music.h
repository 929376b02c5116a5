#pragma once

#include "server/commands.h"

namespace kq {

// Music bots are clients of the server that play the songs of a playlist. Every song is a made-up tune. Its
// address can set pitch and length: "https://tunes.example/Rain?hertz=330&seconds=20". For a song from the
// files of a channel, the file's name can do that.

struct Music {
    std::set<ClientId> playing;                                  // bots that are heard right now
    std::map<std::string, std::set<ClientId>> player_followers;  // by the bot's database id
    std::map<std::string, std::set<ClientId>> song_followers;    // by playlist id
};

std::vector<PropertyMap> songs_of(TestServer& server, const std::string& playlist);
PropertyMap* find_playlist(TestServer& server, const std::string& id);  // null when there is none
void remove_song(TestServer& server, const std::string& playlist, const std::string& song);

// For a playlist that was deleted: the bot that played it stops and has no playlist.
void playlist_gone(TestServer& server, const std::string& id);

// Sends news to all followers except `but`, who gave the command and gets the news in the answer.
void tell_followers(TestServer& server, const std::set<ClientId>& followers, std::string_view name,
                    const PropertyMap& row, ClientId but = 0);

// Changes a bot as "clientedit" demands.
Refusal edit_bot(CommandCall& call, ClientId bot, Parameters changes);

// Adds a bot that plays a few songs forever, in a channel made for it.
void add_jukebox(TestServer& server);

}  // namespace kq
