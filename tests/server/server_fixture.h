#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {

struct ServerTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};

    std::shared_ptr<HeadlessClient> join(TestServer& server, const std::string& name, Parameters login = {},
                                         Identity identity = make_identity()) {
        auto client = HeadlessClient::join(
            runtime, [&](auto receiver) { return server.plug_in(std::move(receiver)); }, name, login,
            identity);
        runtime.run_for(seconds(1));
        return client;
    }
    // Searches the commands that the client has received since the last call. Returns the property `key` of
    // each command with this name.
    static std::vector<std::string> heard(HeadlessClient& client, std::string_view name, const char* key) {
        std::vector<std::string> texts;
        for (auto& command : client.heard)
            if (command.name == name) texts.push_back(text_of(command.params, key));
        std::erase_if(client.heard, [&](auto& command) { return command.name == name; });
        return texts;
    }
};

}  // namespace kq
