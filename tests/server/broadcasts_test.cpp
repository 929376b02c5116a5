/*
 * Tests the broadcast commands with two clients, Ann and Bob, who start in the same channel of a
 * server with the channels A and B. Each step sends a command with ask() and compares the error
 * id, then looks with heard() at what the clients were told. forward_media is not called, so no
 * media flows and only the commands are tested.
 */
#include "server/permission_values.h"
#include "server/server_fixture.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

struct BroadcastTest : ServerTest {
    std::shared_ptr<TestServer> server =
        TestServer::start(runtime, {{"channels", {{{"name", "A"}}, {{"name", "B"}}}}});
    std::shared_ptr<HeadlessClient> ann = join(*server, "Ann"), bob = join(*server, "Bob");

    // Sends a command and returns the id of the server's error; "0" = no error.
    std::string ask(HeadlessClient& client, std::string_view command) {
        // Takes away errors of earlier commands, so that at(0) below belongs to this one.
        heard(client, "error", "id");
        client.send(command);
        runtime.run_for(1s);
        // at() throws if the server has not replied within the second, which fails the test.
        return heard(client, "error", "id").at(0);
    }
};

TEST_F(BroadcastTest, EverybodyInTheChannelLearnsWhatIsShown) {
    EXPECT_EQ(ask(*ann, "broadcastvideo type=1 ssrc=5 broadcast_bitrate_max=2500000"), "0");
    EXPECT_EQ(ask(*ann, "broadcastvideo type=0 ssrc=6 broadcast_bitrate_max=2500000"), "0");
    // The first command sends a list with 1, the second a list with 1 and 2.
    EXPECT_THAT(heard(*bob, "notifybroadcastvideo", "bid"), ElementsAre("1", "1", "2"));
    EXPECT_THAT(heard(*ann, "notifyrtcstreamassignment", "streamid"), ElementsAre("1", "2"));

    EXPECT_EQ(ask(*bob, "broadcastvideojoin bt=0 bid=1"), "1538") << "it is a screen";
    EXPECT_EQ(ask(*bob, "broadcastvideojoin bt=1 bid=1"), "0");
    EXPECT_THAT(heard(*ann, "notifystreamjoined", "clname"), ElementsAre("Bob"));
    EXPECT_EQ(ask(*bob, "broadcastvideoleave bt=1 bid=1"), "0");
    EXPECT_THAT(heard(*ann, "notifystreamleft", "streamid"), ElementsAre("1"));

    ask(*ann, "broadcastvideo type=0 ssrc=0");
    EXPECT_THAT(heard(*bob, "notifybroadcastvideo", "bid"), ElementsAre("1"));
    ask(*bob, "clientmove cid=2 clid=" + std::to_string(bob->id));
    EXPECT_EQ(ask(*bob, "broadcastvideojoin bt=1 bid=1"), "1538") << "from another channel";
    ask(*bob, "requeststreaminfo");
    EXPECT_THAT(heard(*bob, "notifybroadcastvideo", "bid"), ElementsAre("0")) << "a list without any";
}

TEST_F(BroadcastTest, KeepsToRightsAndLimits) {
    // One above the limit. The numbers need an i_video_max_kbps of 8000 on the test server, as
    // 8000 times 1000 is 8000000.
    EXPECT_EQ(ask(*bob, "broadcastvideo type=1 ssrc=5 broadcast_bitrate_max=8000001"), "2568");
    EXPECT_EQ(ask(*bob, "broadcastvideo type=1 ssrc=5 broadcast_bitrate_max=8000000"), "0");
    EXPECT_EQ(ask(*bob, "broadcastvideoconfigure bt=1 broadcast_bitrate_max=9000000"), "2568");
    // Bob shows only a screen. The missing camera is noticed before the bitrate is checked.
    EXPECT_EQ(ask(*bob, "broadcastvideoconfigure bt=0 broadcast_bitrate_max=1"), "1538");
}

}  // namespace
}  // namespace kq
