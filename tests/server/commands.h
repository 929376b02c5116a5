#pragma once

#include <unordered_map>

#include "server/test_server.h"

namespace kq {

// A command that a client has sent and that the server is running.
struct CommandCall {
    TestServer& server;
    ClientId client;  // the sender
    const std::vector<Command>& entries;
    // The parameters of the command's first entry. Some commands contain several entries, separated by "|".
    const PropertyMap& params;
};

using Action = Refusal (*)(CommandCall&);
using Actions = std::unordered_map<std::string_view, Action>;

extern const Actions administration_commands;  // privilege keys, complaints, offline messages, query logins
extern const Actions answers;                  // commands that only read, see answers.cpp
extern const Actions broadcast_commands;       // screens, cameras and who watches them
extern const Actions change_commands;          // commands that change something, see change_commands.cpp
extern const Actions entrance_commands;        // bans, temporary passwords
extern const Actions file_commands;
extern const Actions group_commands;
extern const Actions log_commands;
extern const Actions music_commands;
extern const Actions people_commands;
extern const Actions permission_commands;
extern const Actions playlist_commands;

// Whether the client may read the messages of the channel "cid"; channel 0 = the server's chat.
Refusal may_read_conversation(const CommandCall& call);

inline const Refusal ok;
inline const Refusal no_client{512, "invalid clientID"};
inline const Refusal no_channel{768, "invalid channelID"};
inline const Refusal no_group{2560, "invalid group ID"};
inline const Refusal no_result{1281, "database empty result set"};
inline const Refusal duplicate{1282, "database duplicate entry"};

}  // namespace kq
