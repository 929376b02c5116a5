/*
 * Runs a test server with two joined clients, an administrator and a guest, and checks how
 * permissions decide what they may do. The tests send commands and look at the answers, at the
 * changes of permissions that a client hears, and at the stored properties. A made-up third client
 * sets values where the rights of the other two are not the subject. The commands count on the
 * order of joining: they use the database id 1 for Ann and 2 for Bob.
 */
#include "server/permission_values.h"
#include "server/rights.h"
#include "server/server_fixture.h"

namespace kq {
namespace {

using testing::ElementsAre;

// Ann joins first, so she is the administrator; Bob is a guest.
struct PermissionsTest : ServerTest {
    std::shared_ptr<TestServer> server = TestServer::start(runtime);
    // Kept so that Bob can join again as the same person.
    Identity bobs_identity = make_identity();
    std::shared_ptr<HeadlessClient> ann = join(*server, "Ann"), bob = join(*server, "Bob", {}, bobs_identity);
    ClientId director = server->add_made_up_client("Director", 1);

    // Sends a command and returns the server's answer: "ok", the name of the missing permission, or another
    // error.
    std::string ask(HeadlessClient& client, const std::string& command) {
        // Empties `heard`, so that the last message after the wait is the answer to this command.
        // Messages that arrive before the answer stay there for `news`.
        client.heard.clear();
        client.send(command);
        runtime.run_for(seconds(1));
        auto& error = client.heard.back().params;
        // A refusal gives the missing permission by its id; this finds the name, which the tests
        // compare.
        for (auto& [name, id] : permissions(*server).ids)
            if (number_of(error, "failed_permid") == id) return name;
        return text_of(error, "msg");
    }
    // Returns the changes of these permissions that the client has received, like "i_client_ban_power=50".
    std::vector<std::string> news(HeadlessClient& client, std::initializer_list<std::string> names) {
        // Repeated changes give repeated lines, so a test that expects one line also proves that
        // the change was sent only once.
        std::vector<std::string> lines;
        for (auto& [name, params] : client.heard)
            for (auto& wanted : names)
                if (name == "notifyclientneededpermissions" &&
                    number_of(params, "permid") == permission_id(*server, wanted))
                    lines.push_back(wanted + "=" + text_of(params, "permvalue"));
        return lines;
    }
};

TEST_F(PermissionsTest, GuestsAreRefusedWhatAdministratorsMayDo) {
    auto bobs_id = std::to_string(bob->id), anns_id = std::to_string(ann->id);
    const std::pair<std::string, std::string> refused[] = {
        {"clientkick reasonid=5 clid=" + anns_id, "i_client_kick_from_server_power"},
        {"clientkick reasonid=4 clid=" + std::to_string(director), "i_client_kick_from_channel_power"},
        {"clientmove cid=2 clid=" + anns_id, "i_client_move_power"},
        {"banclient clid=" + anns_id, "i_client_ban_power"},
        {"banadd name=x", "b_client_ban_create"},
        {"banlist", "b_client_ban_list"},
        {"channelcreate channel_name=a channel_flag_permanent=1", "b_channel_create_permanent"},
        {"channeledit cid=1 channel_topic=t", "b_channel_modify_settings"},
        {"channeldelete cid=4", "b_channel_delete_permanent"},
        {"serveredit virtualserver_name=n", "b_virtualserver_modify_name"},
        {"servergroupaddclient sgid=6 cldbid=2", "i_group_member_add_power"},
        {"servergroupaddperm sgid=8 permsid=i_client_ban_power permvalue=75", "i_group_modify_power"},
        {"tokenadd tokentype=0 tokenid1=6 tokenid2=0", "b_virtualserver_token_add"},
    };
    for (auto& [command, missing] : refused) EXPECT_EQ(ask(*bob, command), missing) << command;
    // The guest group has what these need, such as `b_channel_create_temporary` with 1 and
    // `i_client_poke_power` with 25.
    for (auto& command :
         std::vector<std::string>{"channelcreate channel_name=a", "clientpoke msg=hi clid=" + anns_id})
        EXPECT_EQ(ask(*bob, command), "ok") << command;
    // The kick must stay last, since it removes Bob from the server.
    for (auto& command : std::vector<std::string>{
             "banadd name=x", "channeledit cid=1 channel_topic=t", "serveredit virtualserver_name=n",
             "servergroupaddperm sgid=8 permsid=i_client_ban_power permvalue=5",
             "clientkick reasonid=5 clid=" + bobs_id})
        EXPECT_EQ(ask(*ann, command), "ok") << command;
}

TEST_F(PermissionsTest, ANewMemberOfAGroupIsToldAllChangesOfTheirPermissions) {
    auto bobs_place = "cldbid=" + std::to_string(database_id(*server, bob->id));
    // The call of `ask` below empties only Ann's messages, so Bob's must be emptied here.
    bob->heard.clear();
    EXPECT_EQ(ask(*ann, "servergroupaddclient sgid=7 " + bobs_place), "ok");
    // `b_client_info_view` is 1 for guests and moderators alike, so the server has no change to
    // tell.
    EXPECT_THAT(news(*bob, {"i_client_ban_power", "b_client_info_view"}),
                ElementsAre("i_client_ban_power=50"));
    EXPECT_EQ(server->world.clients[bob->id].properties["client_servergroups"], "7");
    EXPECT_EQ(ask(*bob, "clientkick reasonid=5 clid=" + std::to_string(ann->id)),
              "i_client_kick_from_server_power");  // Ann is protected by more power than Bob has

    bob->leave();
    runtime.run_for(seconds(1));
    bob = join(*server, "Bobby", {}, bobs_identity);
    EXPECT_EQ("cldbid=" + std::to_string(database_id(*server, bob->id)), bobs_place);
    // This answer means that the command was allowed and found no bans. So the group belongs to
    // the person, and outlasts the connection and the name.
    EXPECT_EQ(ask(*bob, "banlist"), "database empty result set");

    bob->heard.clear();
    EXPECT_EQ(ask(*ann, "servergroupdelclient sgid=7 " + bobs_place), "ok");
    EXPECT_THAT(news(*bob, {"i_client_ban_power", "b_client_info_view"}),
                ElementsAre("i_client_ban_power=0"));
    EXPECT_EQ(ask(*bob, "banlist"), "b_client_ban_list");
}

TEST_F(PermissionsTest, AMoreSpecificValueCountsMore) {
    // Each step has a command, and the value that the permission has for Bob after this command. The steps
    // build on each other.
    const std::pair<const char*, std::int64_t> steps[] = {
        {"servergroupaddperm sgid=8 permvalue=10", 10},
        {"servergroupaddclient sgid=7 cldbid=2", 25},
        {"servergroupaddperm sgid=7 permvalue=20", 20},
        {"servergroupaddclient sgid=6 cldbid=2", 75},  // the highest value of Bob's groups counts
        {"servergroupaddperm sgid=7 permvalue=20 permnegated=1", 20},
        {"channelgroupaddperm cgid=7 permvalue=30", 30},
        {"clientaddperm cldbid=2 permvalue=40", 30},
        {"clientaddperm cldbid=2 permvalue=40 permskip=1", 40},
        {"channelclientaddperm cid=1 cldbid=2 permvalue=50", 50},
        {"channelclientdelperm cid=1 cldbid=2", 40},
        {"clientdelperm cldbid=2", 30},
    };
    // The 25 in the second step comes from the moderators' own copy of the guest values, which the
    // change to 10 did not touch. Later, the person's 40 loses to the channel group's 30 until the
    // skip flag leaves the channel group out. Once both specific values are deleted, that 30
    // counts again.
    for (auto [step, value] : steps) {
        auto command = std::string(step);
        // The space after `perm` matches `addperm` and `delperm` but not `addclient`, which takes
        // no permission.
        if (command.contains("perm ")) command += " permsid=i_client_whisper_power";
        EXPECT_EQ(server->command(director, command).id, 0) << command;
        EXPECT_EQ(permission_of(*server, bob->id, "i_client_whisper_power"), value) << command;
    }
}

TEST_F(PermissionsTest, AGrantAllowsPassingOnAPermission) {
    auto give = [&](const std::string& name, int value) {
        server->command(director,
                        "clientaddperm cldbid=2 permsid=" + name + " permvalue=" + std::to_string(value));
    };
    const std::string change = "clientaddperm cldbid=1 permsid=i_icon_id permvalue=300";
    give("i_permission_modify_power", 50);
    // Bob has modify power but no grant yet, and that is refused.
    EXPECT_EQ(ask(*bob, change), "i_permission_modify_power");
    give("i_needed_modify_power_i_icon_id", 60);
    // The grant of 60 is above Bob's modify power of 50. In the next step both are 50, which is
    // enough.
    EXPECT_EQ(ask(*bob, change), "i_permission_modify_power");
    give("i_needed_modify_power_i_icon_id", 50);
    EXPECT_EQ(ask(*bob, change), "ok");
    EXPECT_EQ(server->world.clients[ann->id].properties["client_icon_id"], "300");
}

}  // namespace
}  // namespace kq
