/*
 * Runs the real handlers against a test program and checks what a page learns about the program:
 * its details, the services it can use, and the release notes in German or English.
 */
#include "features/about/about.h"

#include <gtest/gtest.h>

#include "features/features.h"
#include "support/test_program.h"

namespace kq {
namespace {

struct AboutTest : testing::Test, TestProgram {
    AboutTest() {
        program.browser_version = "102.0";
        add_about(program);
    }
};

TEST_F(AboutTest, AboutTellsWhatItIsMadeOf) {
    Json about = *ask("app:get-about-info");
    EXPECT_EQ(about.size(), 16u);
    EXPECT_EQ(about["version"], "4.3.4");
    EXPECT_EQ(about["webviewVersion"], "102.0");
    EXPECT_TRUE(about["packages"]["libcurl"].is_array());
}

TEST_F(AboutTest, PagesLearnWhichServicesThereAre) {
    EXPECT_EQ(ask("app:list-services"), Json::array());
    program.services.videos = "https://videos.example";
    program.services.forum = "https://forum.example";
    // A service is listed once its address is set.
    EXPECT_EQ(ask("app:list-services"), (Json{"forum", "videos"}));
}

TEST(ReleaseNotes, AreThereInTwoLanguages) {
    // Case and what follows "de" make no difference, but "d" alone is too short and counts as not
    // German.
    for (auto [language, german] :
         {std::pair{"DE-AT", true}, {"deu", true}, {"d", false}, {"", false}, {"fr", false}})
        EXPECT_EQ(release_notes(language) == release_notes("de"), german) << language;
    EXPECT_TRUE(release_notes("en").starts_with("\uFEFF====="));
}

}  // namespace
}  // namespace kq
