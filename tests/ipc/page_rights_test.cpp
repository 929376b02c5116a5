#include "ipc/page_rights.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(PageRights, APageFromTheInternetReachesNothingAtHome) {
    auto may_fetch = preview_page({}, {}).may_fetch;
    for (auto home : {"http://192.168.0.1", "http://router", "ws://nas.:80", "http://printer.local",
                      "http://box.lan", "http://[fd00::1]"}) {
        EXPECT_FALSE(may_fetch(home, "https://example.org")) << home;
        // The origin is empty if a frame hides where it comes from. Such a frame must not reach the home
        // network.
        EXPECT_FALSE(may_fetch(home, "")) << home;
        EXPECT_TRUE(may_fetch(home, "http://router")) << home;
    }
    for (auto far : {"https://example.org", "http://local.example", "http://[2a00:1450::1]", "data:"})
        EXPECT_TRUE(may_fetch(far, "https://example.org")) << far;
    EXPECT_FALSE(may_fetch("http://ip6-localhost:8080", "http://router"));
}

}  // namespace
}  // namespace kq
