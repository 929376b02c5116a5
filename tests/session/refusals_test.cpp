#include "session/refusals.h"

#include <gtest/gtest.h>

#include "base/json.h"

namespace kq {
namespace {

TEST(Refusals, TheNumberOfARefusalDecidesAndWordsOnlyWithoutOne) {
    struct Case {
        const char* id;
        const char* text;
        std::string_view kind;
        const char* more = "";
    };
    for (auto [id, text, kind, more] : {
             Case{"520", "wrong", refusal::password},
             {"1281", "no", refusal::nothing_there},
             {"1282", "database duplicate entry", refusal::exists},
             {"1282", "query account already exists", refusal::name_taken},
             {"1282", "query_already_exists", refusal::name_taken},
             {"1", "sql empty_result", refusal::nothing_there},
             {"1", "invalid permission ID", ""},
             {"512", "invalid clientID", refusal::person_unknown},
             {"0", "banned", ""},
             {"781", "invalid channel password", refusal::channel_password},
             {"3329", "no", refusal::banned},
             {"2568", "no channel for you", refusal::not_allowed},
             {"1", "invalid server password", refusal::password},
             {"1", "the CHANNEL is full", refusal::channel},
             {"1", "you are BANNED", refusal::banned},
             {"1", "a ban, sadly", refusal::banned},
             {"1", "client is flooding too much", refusal::banned},
             {"1", "blacklisted", refusal::unwelcome},
             {"1", "connection failed", refusal::banned, "you are banned"},
             {"2568", "refused", refusal::not_allowed, "you are banned"},
             {"519", "invalid identity", ""},
             {"1", "the urban server is full", ""},
             {"1", "bän", ""},
         })
        EXPECT_EQ(server_error({{"id", id}, {"msg", text}, {"extra_msg", more}}).kind, kind)
            << id << " " << text;
}

TEST(Refusals, WhatTheServerSaysInWords) {
    struct {
        PropertyMap line;
        std::string text;
        std::optional<int> level = {};
    } cases[] = {
        {{{"id", "770"}, {"msg", "already member"}, {"extra_msg", "of Chess"}}, "already member (of Chess)"},
        {{{"id", "7"}}, "error 7"},
        {{{"id", "7"}, {"extra_msg", "23"}}, "error 7 (23)"},
        {{{"id", "519"}, {"extra_msg", "23"}}, "Server verlangt Identitäts-Sicherheitslevel 23", 23},
        {{{"id", "519"}, {"extra_msg", "300"}}, "Server konnte die Identität nicht validieren"},
        {{{"id", "519"}, {"msg", "x"}}, "Server konnte die Identität nicht validieren"},
    };
    EXPECT_EQ(server_error({{"id", "7"}, {"msg", std::string(4'000'000, 'x')}}).text.size(), 2000u);
    for (auto& [line, text, level] : cases) {
        EXPECT_EQ(server_error(line).text, text);
        EXPECT_EQ(required_security_level(server_error(line)), level);
    }
}

TEST(Refusals, PagesSayInTheirOwnWordsWhatTheyKnow) {
    auto said = [](std::string text, std::string more) {
        auto error = server_error({{"id", "512"}, {"msg", std::move(text)}, {"extra_msg", std::move(more)}});
        return json_text(words_json(error));
    };
    EXPECT_EQ(said("invalid clientID", ""), R"({"key":"refusal.personUnknown","values":{}})");
    EXPECT_EQ(said("invalid clientID", "7"), R"({"key":"failure.detailed","values":{"detail":"7",)"
                                             R"("failure":{"key":"refusal.personUnknown","values":{}}}})");
    EXPECT_EQ(said("invalid clientID of a bot", ""), R"("invalid clientID of a bot")");
}

}  // namespace
}  // namespace kq
