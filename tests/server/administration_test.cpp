/*
 * Checks administration commands from the client's side: headless clients join a test server, send
 * command lines and look at what they hear back. Ann is connected from the start and gives most of
 * the commands, while other clients join to show the effects. Time is simulated, and each join or
 * command lets one second pass so that the answers can arrive. This also means that every step
 * uses up some of the lifetime of bans and passwords.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "protocol/password.h"
#include "server/headless_client.h"
#include "server/test_server.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Members are initialized in the order of their declaration. `ann` must come last, because `join`
// uses the runtime and the server, and her identity must exist too.
struct AdministrationTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};
    std::shared_ptr<TestServer> server = TestServer::start(runtime);
    Identity anns = make_identity(), bobs = make_identity();
    std::shared_ptr<HeadlessClient> ann = join("Ann", anns);

    std::shared_ptr<HeadlessClient> join(const std::string& name, const Identity& identity,
                                         Parameters login = {}) {
        auto client = HeadlessClient::join(
            runtime, [&](auto receiver) { return server->plug_in(std::move(receiver)); }, name, login,
            identity);
        // Gives the login time to finish, so that callers can see at once whether the client got
        // in.
        runtime.run_for(1s);
        return client;
    }
    // Tries to log in. Returns "" if the server accepts the client, else the server's reason.
    std::string knock(const std::string& name, const Identity& identity, Parameters login = {}) {
        auto client = join(name, identity, std::move(login));
        // A client that was not accepted has the id 0, and the last message it heard gives the
        // reason.
        if (!client->id) return text_of(client->heard.back().params, "msg");
        // Accepted clients leave again, so a knock leaves nobody connected.
        client->leave();
        runtime.run_for(1s);
        return "";
    }
    // Sends a command. Returns the value of the property `key` from each row of the answer. If the server
    // refuses the command, returns its error, like "error 5".
    std::vector<std::string> ask(HeadlessClient& client, std::string_view command,
                                 const std::string& key = "") {
        // Forgets older messages, so that only what arrives after this command counts.
        client.heard.clear();
        client.send(command);
        runtime.run_for(1s);
        std::vector<std::string> values;
        // An error with id 0 reports success and adds no value. Rows without the property are
        // skipped too, so an empty result means that nothing was refused and no row had the
        // property.
        for (auto& [name, params] : client.heard) {
            if (name == "error" && text_of(params, "id") != "0")
                values.push_back("error " + text_of(params, "id"));
            if (name != "error" && params.contains(key)) values.push_back(text_of(params, key));
        }
        return values;
    }
    // The id is escaped because tests put it into command lines. It can be asked for only while
    // the client is connected, so tests get it before the client leaves.
    std::string uid(HeadlessClient& client) { return escape_value(server->author(client.id)["uid"]); }
};

TEST_F(AdministrationTest, BansKeepMatchingPeopleOutUntilTheyEnd) {
    auto bob = join("Bob", bobs);
    auto bobs_uid = uid(*bob);
    bob->leave();
    runtime.run_for(1s);
    struct Case {
        std::string ban;
        // The nicknames of clients that the ban keeps out, and of clients that may still enter. "Bob" and
        // "Robert" have the same identity.
        std::vector<std::string> kept_out, let_in;
    };
    // Each round tests one kind of ban: by identity, by hardware id and by nickname. In commands,
    // "\s" stands for a blank, so the second ban matches "the box". The third is a pattern that
    // ignores case: "Spammer 7" matches, "a spammer 7" does not begin with "spam", and "Spammer"
    // does not end with a digit.
    for (auto& [ban, kept_out, let_in] :
         {Case{"uid=" + bobs_uid, {"Bob", "Robert"}, {"Cleo"}},
          {"hwid=the\\sbox", {"Dora"}, {"Bob"}},
          {"name=^spam.*\\\\d$", {"Spammer 7"}, {"a spammer 7", "Spammer"}}}) {
        ask(*ann, "banadd time=60 banreason=so " + ban);
        auto try_it = [&](const std::string& name) {
            return knock(name, name == "Bob" || name == "Robert" ? bobs : make_identity(),
                         {{"client_hwid", name == "Dora" ? "the box" : "another"}});
        };
        // The ban lasts 60 seconds, and the checks must fit into them. In the first round, two
        // refused knocks take 2 seconds, Cleo's visit 2 and the two queries 2 more.
        for (auto& name : kept_out) EXPECT_EQ(try_it(name), "connection failed, you are banned") << ban;
        for (auto& name : let_in) EXPECT_EQ(try_it(name), "") << ban;
        // The ban of the previous round has ended, so the first entry is the one from this round.
        auto id = ask(*ann, "banlist", "banid").at(0);
        // Each refused knock leaves one entry, so the first round must show two.
        EXPECT_EQ(ask(*ann, "bantriggerlist banid=" + id, "client_nickname").size(), kept_out.size());
        runtime.run_for(1min);
        EXPECT_EQ(try_it(kept_out[0]), "") << ban;
        EXPECT_THAT(ask(*ann, "banlist"), ElementsAre("error 1281"));
    }
    // A single parenthesis is not a valid pattern, so the ban is refused.
    EXPECT_THAT(ask(*ann, "banadd name=("), ElementsAre("error 1538"));
    ask(*ann, "banadd uid=" + bobs_uid);
    EXPECT_NE(knock("Bob", bobs), "");
    // This ban is ended by command and not by the passing of time.
    ask(*ann, "bandel banid=" + ask(*ann, "banlist", "banid").at(0));
    EXPECT_EQ(knock("Bob", bobs), "");
}

TEST_F(AdministrationTest, TemporaryPasswordsLetPeopleInUntilTheyEnd) {
    ask(*ann, "serveredit virtualserver_password=main");
    Parameters guest{{"client_server_password", hash_password("guest")}};
    // The guest password must fail before it is added, or its later success would prove nothing.
    EXPECT_EQ(knock("Bob", bobs, guest), "invalid server password");
    ask(*ann, "servertemppasswordadd pw=guest duration=60 desc tcid=2 tcpw");
    auto bob = join("Bob", bobs, guest);
    // "tcid=2" makes the temporary password also decide in which channel the guest arrives.
    EXPECT_EQ(server->world.clients[bob->id].channel, 2u);
    // The main password keeps working next to the temporary one.
    EXPECT_EQ(knock("Cleo", make_identity(), {{"client_server_password", hash_password("main")}}), "");
    EXPECT_EQ(knock("Cleo", make_identity(), {{"client_server_password", hash_password("wrong")}}),
              "invalid server password");
    runtime.run_for(1min);
    EXPECT_EQ(knock("Cleo", make_identity(), guest), "invalid server password");
    // "\s" is a blank, and a password of blanks is refused.
    EXPECT_THAT(ask(*ann, "servertemppasswordadd pw=\\s duration=60"), ElementsAre("error 1538"));
}

TEST_F(AdministrationTest, APrivilegeKeySentWithTheLoginWorksOnce) {
    auto key = ask(*ann, "tokenadd tokentype=0 tokenid1=6", "token").at(0);
    auto groups = [&](HeadlessClient& client) {
        return text_of(server->world.clients[client.id].properties, "client_servergroups");
    };
    auto bob = join("Bob", bobs, {{"client_default_token", key}});
    EXPECT_EQ(groups(*bob), "6");
    // A used key does not keep Cleo out. She gets in but ends up in group 8 and not in the key's
    // group 6.
    auto cleo = join("Cleo", make_identity(), {{"client_default_token", key}});
    EXPECT_EQ(groups(*cleo), "8");
    // Bob leaves the server and comes back with another nickname. He must still be in his group and have the
    // same database id.
    auto id = server->author(bob->id)["cldbid"];
    bob->leave();
    runtime.run_for(1s);
    bob = join("Bobby", bobs);
    EXPECT_EQ(groups(*bob), "6");
    EXPECT_EQ(server->author(bob->id)["cldbid"], id);
    // The search finds "Bobby" by a part of the name, whatever the case. A single result shows
    // that the new nickname did not create a second person.
    EXPECT_THAT(ask(*ann, "clientdbfind pattern=bob", "cldbid"), ElementsAre(id));
}

TEST_F(AdministrationTest, OfflineMessagesReachTheirRecipientOnly) {
    auto bob = join("Bob", bobs);
    auto bobs_uid = uid(*bob);
    // Bob is away when the message is written, so it must wait on the server for him.
    bob->leave();
    runtime.run_for(1s);
    EXPECT_THAT(ask(*ann, "messageadd cluid=nobody subject=s message=m"), ElementsAre("error 512"));
    ask(*ann, "messageadd subject=hello message=m cluid=" + bobs_uid);
    // Ann wrote the message but is not its recipient, so her own list is empty.
    EXPECT_THAT(ask(*ann, "messagelist"), ElementsAre("error 1281"));
    bob = join("Bob", bobs);
    EXPECT_THAT(ask(*bob, "messagelist", "subject"), ElementsAre("hello"));
    auto id = ask(*bob, "messagelist", "msgid").at(0);
    // Ann knows the right id, and still each command answers as if the message did not exist.
    for (std::string command : {"messageget", "messageupdateflag flag=1", "messagedel"})
        EXPECT_THAT(ask(*ann, command + " msgid=" + id), ElementsAre("error 1281")) << command;
    EXPECT_THAT(ask(*bob, "messageget msgid=" + id, "message"), ElementsAre("m"));
    EXPECT_THAT(ask(*bob, "messagedel msgid=" + id), IsEmpty());
    EXPECT_THAT(ask(*bob, "messagelist"), ElementsAre("error 1281"));
}

TEST_F(AdministrationTest, ComplaintsAndQueryLoginsAreKeptOnce) {
    auto bob = join("Bob", bobs);
    auto about_bob = " tcldbid=" + server->author(bob->id)["cldbid"];
    EXPECT_THAT(ask(*ann, "complainadd message=loud" + about_bob), IsEmpty());
    // Another text does not make it a new complaint, since author and target are the same.
    EXPECT_THAT(ask(*ann, "complainadd message=again" + about_bob), ElementsAre("error 1282"));
    EXPECT_THAT(ask(*ann, "complainadd message=loud tcldbid=99"), ElementsAre("error 512"));
    EXPECT_THAT(ask(*ann, "complainlist" + about_bob, "tname"), ElementsAre("Bob"));
    EXPECT_THAT(ask(*ann, "complaindelall" + about_bob), IsEmpty());

    auto password = ask(*ann, "querycreate client_login_name=q", "client_login_password").at(0);
    EXPECT_GE(password.size(), 12u);
    EXPECT_THAT(ask(*ann, "querycreate client_login_name=q"), ElementsAre("error 1282"));
    // The login "q" is in the list, or this would give "error 1281". The result is empty because
    // its row has no password.
    EXPECT_THAT(ask(*ann, "querylist", "client_login_password"), IsEmpty());
}

TEST_F(AdministrationTest, TheLogTellsWhatHappenedAndNoSecrets) {
    ask(*ann, "serveredit virtualserver_password=secret");
    auto key = ask(*ann, "tokenadd tokentype=0 tokenid1=6", "token").at(0);
    ask(*ann, "tokenuse token=" + key);
    // The newest entry comes first, so the actions appear in reverse order.
    EXPECT_THAT(ask(*ann, "logquery limit=3", "action"),
                ElementsAre("Privilege Key Used", "Privilege Key Created", "Server Edited"));
    for (auto& line : server->records.lists["log"])
        for (auto& [name, value] : line) EXPECT_TRUE(value != key && value != "secret") << name;
    auto time = ask(*ann, "logquery limit=1", "timestamp").at(0);
    // An end just before the newest entry leaves out the use of the key, so its creation comes
    // first. The two have different times because each `ask` lets a second pass.
    EXPECT_EQ(ask(*ann, "logquery limit=1 end=" + std::to_string(std::stoll(time) - 1), "action").at(0),
              "Privilege Key Created");
}

}  // namespace
}  // namespace kq
