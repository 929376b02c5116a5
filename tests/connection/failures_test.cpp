#include "connection/failures.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(Failures, TheNumberOfARefusalDecidesAndWordsOnlyWithoutOne) {
    struct Case {
        const char* id;
        const char* text;
        std::string_view kind;
    };
    for (auto [id, text, kind] : {
             Case{"520", "wrong", failure::password},
             {"781", "invalid channel password", failure::channel},
             {"3329", "no", failure::banned},
             {"2568", "no channel for you", failure::not_allowed},
             {"1", "invalid server password", failure::password},
             {"1", "the CHANNEL is full", failure::channel},
             {"1", "you are BANNED", failure::banned},
             {"1", "a ban, sadly", failure::banned},
             {"1", "client is flooding too much", failure::banned},
             {"1", "blacklisted", failure::not_allowed},
             {"1", "the urban server is full", ""},
             {"1", "bän", ""},
         })
        EXPECT_EQ(login_failure(server_error({{"id", id}, {"msg", text}})), kind) << id << " " << text;
}

TEST(Failures, WhatTheServerSaysInWords) {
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
    for (auto& [line, text, level] : cases) {
        EXPECT_EQ(server_error(line).text, text);
        EXPECT_EQ(required_security_level(server_error(line)), level);
    }
}

}  // namespace
}  // namespace kq
