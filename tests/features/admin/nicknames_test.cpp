/*
 * Sends nickname requests through the router and checks both the answers that pages get and the
 * HTTP requests that go out. The directory and the user's own nicknames share the one `http`
 * member, so `requests` records the calls of both in order, and `answers` serves both from one
 * queue. Tests that need a login write it to a file first. The last test covers input that must be
 * refused before anything is sent, and then the messages that faulty answers of the service lead
 * to.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "features/admin/own_nicknames.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct NicknamesTest : testing::Test, TestProgram {
    std::vector<HttpRequest> requests;
    // The answers of the fake service, one for each request. The last answer is repeated.
    std::vector<HttpAnswer> answers{{.status = 200, .body = R"({"ok": true})"}};
    Http http = [this](HttpRequest request) -> Task<HttpAnswer> {
        requests.push_back(std::move(request));
        auto answer = answers.front();
        // The last answer stays in the queue, so that front() still has something to return for
        // later requests. For the same reason, a test must not set `answers` to an empty list.
        if (answers.size() > 1) answers.erase(answers.begin());
        co_return answer;
    };
    // Members are built in the order of their declaration, so `directory` and `account` must stay
    // above `own`, which is built from both.
    ServerNicknames directory{runtime, http, folder.path, "https://names.example.org"};
    AccountFile account{runtime, settings, secrets};
    OwnNicknames own{http, directory, account, "https://names.example.org"};

    NicknamesTest() { add_nickname_requests(router, own); }
    // The blanks around the default token are deliberate: the headers must carry it without them.
    void log_in(Json forum = {{"token", " secret "}}) {
        ASSERT_TRUE(write_json_file(folder.path, "forum.json", forum));
    }
    std::vector<std::string> asked() const {
        std::vector<std::string> actions;
        // A request without a body is a lookup in the directory, and is listed under that word.
        for (auto& request : requests) actions.push_back(request.body.value_or("directory"));
        return actions;
    }
};

const Json harbour{
    {"nickname", "Harbour"}, {"host", "a.example.org"}, {"port", "9987"}, {"targetType", "domain"}};

TEST_F(NicknamesTest, AreMadeChangedAndDeletedInTheNameOfTheUser) {
    log_in();
    // The first request takes the first answer, and all later ones get the second. Only the item
    // with id 7 may reach the page: an id of 0 and a null nickname rule out the other two.
    answers = {{.status = 200, .body = R"({"ok": true})"},
               {.status = 200, .body = R"({"ok": true, "max": "10", "items": [
                   {"id": "7", "nickname": "Harbour", "host": "a.example.org", "port": 9987, "target_type": "ip",
                    "expiresAt": "later", "expires_at": "soon"},
                   {"id": 0, "nickname": "x", "host": "x", "port": 1}, {"id": 1, "nickname": null, "host": "x", "port": 1}]})"}};
    // The id "7" arrives as text and becomes a number, `expires_at` wins over `expiresAt`, and a
    // `max` sent as the text "10" still gives 5.
    Json list{{"items",
               {{{"id", 7},
                 {"nickname", "Harbour"},
                 {"host", "a.example.org"},
                 {"port", 9987},
                 {"targetType", "ip"},
                 {"expiresAt", "soon"}}}},
              {"max", 5},
              {"expiry_days", 30}};
    EXPECT_EQ(ask("server-nicknames:create", harbour), list);
    EXPECT_THAT(
        asked(),
        testing::UnorderedElementsAre(
            R"({"action":"create","host":"a.example.org","nickname":"Harbour","port":9987,"target_type":"domain"})",
            R"({"action":"list"})", "directory"));
    EXPECT_EQ(requests[0].url, "https://names.example.org/api/server-nickname.php");
    EXPECT_THAT(requests[0].headers, testing::IsSupersetOf(HttpHeaders{{"X-Forum-Auth", "secret"},
                                                                       {"Authorization", "Bearer secret"}}));
    auto change = harbour;
    change["id"] = "7";
    EXPECT_EQ(ask("server-nicknames:update", change), list);
    requests.clear();
    EXPECT_EQ(ask("server-nicknames:delete", {{"id", 7}}), list);
    EXPECT_EQ(asked()[0], R"({"action":"delete","id":7})");
}

TEST_F(NicknamesTest, ANewOneIsFoundAtOnce) {
    log_in();
    answers = {{.status = 200, .body = R"({"ok": true})"}, {.status = 503}};
    EXPECT_EQ(ask("server-nicknames:create", harbour), fail("Server-Nickname-API-Fehler (503)"));
    // The service now answers 503, so the nickname can only come from what the program remembered
    // when it was created. The name is trimmed and compared without regard to case, and the answer
    // repeats the spelling that was asked for.
    EXPECT_EQ(
        ask("server-nicknames:resolve", {{"nickname", " HARBOUR "}}),
        (Json{{"nickname", "HARBOUR"}, {"host", "a.example.org"}, {"port", 9987}, {"targetType", "domain"}}));
    EXPECT_EQ(ask("server-nicknames:resolve", {{"nickname", "other"}}),
              fail("Server-Nickname „other“ nicht gefunden"));
}

TEST_F(NicknamesTest, WhatIsWrongIsSaid) {
    EXPECT_EQ(ask("server-nicknames:list"),
              fail("Forum-Login erforderlich, um Server-Nicknames zu verwalten"));
    // The token is blank, so the key under `raw` counts. Its line break would split an HTTP header
    // in two.
    log_in({{"token", " "}, {"raw", {{"auth_key", "two\r\nlines"}}}});
    EXPECT_EQ(ask("server-nicknames:list"), fail("Deine Forum-Anmeldung ist beschädigt. Melde dich neu an."));
    log_in();
    auto with = [](const char* key, Json value) {
        auto changed = harbour;
        changed[key] = value;
        return changed;
    };
    EXPECT_EQ(ask("server-nicknames:create", with("targetType", "IP")), fail("Ungültiger Zieltyp"));
    for (auto& wrong : {with("port", 0), with("port", "x"), with("host", "")})
        EXPECT_EQ(ask("server-nicknames:create", wrong), fail("Nickname, Host und Port angeben"));
    EXPECT_EQ(ask("server-nicknames:update", harbour), fail("Ungültige Server-Nickname-ID"));
    EXPECT_EQ(ask("server-nicknames:resolve", {{"nickname", " "}}), fail("Server-Nickname fehlt"));
    EXPECT_THAT(requests, IsEmpty());

    // the next address has no encryption, so others could read the user's key, and the program must refuse it
    own.service = "http://names.example.org";
    EXPECT_FALSE(ask("server-nicknames:list"));
    EXPECT_THAT(requests, IsEmpty());
    // Without encryption, only a service on the user's own computer is accepted, because the key
    // then stays on that computer.
    own.service = "http://127.0.0.1:8080";
    EXPECT_TRUE(ask("server-nicknames:list"));

    const std::tuple<HttpAnswer, const char*> cases[] = {
        {{.status = 200, .body = R"({"message": "no"})"}, "no"},
        {{.status = 200}, "Server-Nicknames konnten nicht geladen werden"},
        {{.status = 403, .body = R"({"error": "not yours"})"}, "not yours"},
        {{.status = 500, .body = "<html>"}, "Server-Nickname-API: ungültige Antwort (500)"}};
    for (auto& [answer, expected] : cases) {
        answers = {answer};
        EXPECT_EQ(ask("server-nicknames:list"), fail(expected));
    }
}

}  // namespace
}  // namespace kq
