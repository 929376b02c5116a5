#include "connection/known_servers.h"

#include <gtest/gtest.h>

#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(KnownServers, AreFoundByTheSameAddressOnly) {
    TemporaryFolder folder;
    auto key = [&](auto address) { return known_server_key(folder.path, address); };
    ASSERT_TRUE(remember_server_key(folder.path, "Voice.example.org", "one"));
    ASSERT_TRUE(remember_server_key(folder.path, "10.0.0.1", "two"));
    for (auto same : {"voice.example.org", " VOICE.example.org. "}) EXPECT_EQ(key(same), "one") << same;
    EXPECT_EQ(key("10.0.0.1:9987"), "two");
    // If an address has no port, the server's port may come from DNS (an SRV record). So the same address
    // with the default port may be another server.
    for (auto other : {"voice.example.org:9987", "example.org", "10.0.0.1:9988"})
        EXPECT_EQ(key(other), "") << other;
}

TEST(KnownServers, KeepTheirIdsAlsoWithANewKey) {
    TemporaryFolder folder;
    ASSERT_TRUE(remember_server_key(folder.path, "voice.example.org", "one"));
    ASSERT_TRUE(remember_server_id(folder.path, "a+b=", "one"));
    // The program must not store the id "a/b=" for the second server. In file names it becomes "a_b_", like
    // the id "a+b=" of the first server. The icons of both servers would then have the same file names.
    ASSERT_TRUE(remember_server_id(folder.path, "a/b=", "two"));
    EXPECT_EQ(known_server_ids(folder.path), ServerIds({{"a_b_", "one"}}));
    ASSERT_TRUE(remember_server_key(folder.path, "voice.example.org", "new"));
    EXPECT_EQ(known_server_ids(folder.path), ServerIds({{"a_b_", "new"}}));
}

}  // namespace
}  // namespace kq
