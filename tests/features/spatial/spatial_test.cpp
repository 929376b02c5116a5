#include <gmock/gmock.h>

#include "base/files.h"
#include "features/voice/voice.h"
#include "support/test_program.h"

namespace kq {
namespace {

struct SpatialTest : testing::Test, TestProgram {
    SpatialTest() {
        add_voice(program);
        add_spatial(program);
    }
    StereoGains heard(std::uint16_t client) { return *program.get<Voice>().audio_of("tab", client).position; }
};

TEST_F(SpatialTest, WhereTheUserPutsSomebodyIsHeardAndRemembered) {
    auto tab = open_tab("tab");
    for (auto [id, name] : {std::pair(7, "Ada"), {8, "Bob"}})
        tab->session.clients.merge({{"clid", std::to_string(id)}, {"client_nickname", name}});
    Json clients = {{{"clientId", 7}, {"nickname", "Ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}};
    EXPECT_EQ(ask("voice:set-spatial-state", {{"enabled", true}, {"clients", clients}})->at("connection"),
              "tab");
    EXPECT_EQ(events_named("voice:on-spatial-changed").at(0)["clients"], clients);
    EXPECT_EQ(ask("voice:get-spatial-state")->at("clients"), clients);
    EXPECT_LT(heard(7).left, heard(7).right);
    EXPECT_EQ(heard(8), StereoGains());
    EXPECT_EQ(read_json_file(folder.path, "spatial-3d.json"),
              Json({{"enabled", true}, {"placements", {{{"nickname", "ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}}}}));
}

TEST_F(SpatialTest, WhatWasNotStoredIsNotAnsweredWithOk) {
    fs::create_directory(folder.path / "spatial-3d.json");
    EXPECT_FALSE(ask("voice:set-spatial-state", {{"enabled", true}}));
}

}  // namespace
}  // namespace kq
