#pragma once

#include <gtest/gtest.h>

#include "session/notifications.h"
#include "support/test_program.h"

namespace kq {

// The user Ann (client 1) and Bob (client 2) are in the channel Lobby (1). The channel Rooms (2) is below
// Lobby.
struct InTheLobby : testing::Test, TestProgram {
    std::shared_ptr<Tab> tab;

    InTheLobby() {
        tab = open_tab("a");
        auto& session = tab->session;
        session.channels.merge(
            {{"cid", "1"}, {"pid", "0"}, {"channel_order", "0"}, {"channel_name", "Lobby"}});
        session.channels.merge(
            {{"cid", "2"}, {"pid", "0"}, {"channel_order", "1"}, {"channel_name", "Rooms"}});
        session.clients.merge({{"clid", "1"}, {"cid", "1"}, {"client_nickname", "Ann"}});
        session.clients.merge({{"clid", "2"}, {"cid", "1"}, {"client_nickname", "Bob"}});
    }
    void hear(std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
        runtime.run_for(milliseconds(0));
    }
    // Sets the server's answers, by the name of the command. All other commands succeed with an empty answer.
    void answer(std::map<std::string, CommandReply> replies) {
        server = [replies](const Request& request) -> CommandReply {
            auto reply = replies.find(request.command);
            return reply == replies.end() ? std::vector<PropertyMap>() : reply->second;
        };
    }
    static CommandReply row(PropertyMap properties) { return std::vector{std::move(properties)}; }
    static CommandReply refusal(std::int64_t code, std::string text = "no") {
        return std::unexpected(Error{std::move(text), code});
    }

    struct Case {
        const char* channel;
        Json payload;
        std::vector<std::string> commands;
    };
    void expect_commands(const std::vector<Case>& cases) {
        for (const auto& [channel, payload, expected] : cases) {
            commands.clear();
            EXPECT_EQ(ask(channel, payload), nullptr) << channel;
            EXPECT_EQ(commands, expected) << channel;
        }
    }
    // The user is not logged in. Expects that none of these requests sends a command to the server.
    void expect_none_without_login(const std::vector<Case>& cases) {
        tab->session.state = TabState::reconnecting;
        commands.clear();
        for (const auto& [channel, payload, expected] : cases)
            if (!expected.empty())
                EXPECT_EQ(ask(channel, payload), fail("Nicht mit einem Server verbunden")) << channel;
        EXPECT_TRUE(commands.empty());
    }
};

}  // namespace kq
