/*
 * Checks the server form in both directions: texts told by a server become typed values for the
 * page, and the values a page sends back become the texts of a serveredit command. The first two
 * tests call the conversions directly. The later ones go through the router, where the form is
 * first asked from the server and then answered from what a notification brought.
 */
#include "features/server_form/server_form.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/in_the_lobby.h"

namespace kq {
namespace {

using testing::IsEmpty;

TEST(ServerForm, ShowsWhatTheServerHasToldAndNeverThePassword) {
    auto empty = server_form({}, "Home");
    EXPECT_EQ(empty.size(), 43u);
    // The second argument stands in for a name that was not told; the empty name told below stays
    // empty.
    EXPECT_EQ(empty["virtualserver_name"], "Home");
    EXPECT_EQ(empty["virtualserver_maxclients"], 32);
    EXPECT_EQ(empty["virtualserver_log_query"], true);
    auto form = server_form({{"virtualserver_name", ""},
                             {"virtualserver_password", "secret"},
                             {"virtualserver_icon_id", "-1"},
                             {"virtualserver_log_query", "0"},
                             {"virtualserver_weblist_enabled", "1"},
                             {"virtualserver_priority_speaker_dimm_modificator", "-12.5"}},
                            "Home");
    EXPECT_EQ(form["virtualserver_name"], "");
    // The password itself is blanked out, and the flag tells the page that there is one.
    EXPECT_EQ(form["virtualserver_password"], "");
    EXPECT_EQ(form["virtualserver_flag_password"], true);
    EXPECT_EQ(server_form({{"virtualserver_flag_password", "0"}}, "")["virtualserver_flag_password"], false);
    // The text -1 is read as an unsigned 32-bit number: 2^32 - 1 = 4294967295.
    EXPECT_EQ(form["virtualserver_icon_id"], 4294967295);
    EXPECT_EQ(form["virtualserver_log_query"], false);
    EXPECT_EQ(form["virtualserver_weblist_enabled"], true);
    EXPECT_EQ(form["virtualserver_priority_speaker_dimm_modificator"], -12.5);
}

TEST(ServerForm, BecomesTheParametersOfAnEdit) {
    // Numbers and booleans turn into text: true gives 1, and 1e21 is written out in digits without
    // an exponent. The null message, the connection id and the unique identifier are left out,
    // while the empty welcome message is kept, since clearing a text is a change too. The blanks
    // around the typed password stay.
    EXPECT_EQ(server_changes({{"connectionId", "3"},
                              {"virtualserver_name", "A"},
                              {"virtualserver_maxclients", 50},
                              {"virtualserver_weblist_enabled", true},
                              {"virtualserver_welcomemessage", ""},
                              {"virtualserver_icon_id", -1},
                              {"virtualserver_priority_speaker_dimm_modificator", -12.5},
                              {"virtualserver_download_quota", 1e21},
                              {"virtualserver_hostmessage", nullptr},
                              {"virtualserver_unique_identifier", "x"},
                              {"virtualserver_password", " typed "}}),
              (Parameters{{"virtualserver_download_quota", "1000000000000000000000"},
                          {"virtualserver_icon_id", "4294967295"},
                          {"virtualserver_maxclients", "50"},
                          {"virtualserver_name", "A"},
                          {"virtualserver_priority_speaker_dimm_modificator", "-12.5"},
                          {"virtualserver_weblist_enabled", "1"},
                          {"virtualserver_welcomemessage", ""},
                          {"virtualserver_password", " typed "}}));
    // None of these holds a change, so no list of parameters comes back at all. A password field
    // that is empty or reads "optional" counts as untouched.
    for (const Json& form : {Json("text"), Json{{"connectionId", "3"}}, Json{{"virtualserver_password", ""}},
                             Json{{"virtualserver_password", "optional"}}})
        EXPECT_FALSE(server_changes(form)) << form;
    // Null, unlike an empty text, means that the password is to be removed, which is sent as an
    // empty value.
    EXPECT_EQ(server_changes({{"virtualserver_password", nullptr}, {"virtualserver_flag_password", true}}),
              (Parameters{{"virtualserver_password", ""}}));
}

struct ServerFormTest : InTheLobby {
    const Info info{registry, ""};
    ServerFormTest() {
        add_info_requests(router, info);
        add_server_form_requests(router, info);
    }
};

TEST_F(ServerFormTest, AnEditedServerIsKnownAtOnce) {
    // A blank travels as \s in a command; the second backslash belongs to the C++ literal.
    const std::vector<Case> cases{
        {"connection:edit-server",
         {{"virtualserver_name", "Home"}, {"virtualserver_password", "a b"}},
         {"serveredit virtualserver_name=Home virtualserver_password=a\\sb"}},
    };
    expect_commands(cases);
    EXPECT_EQ(tab->session.server_name, "Home");
    expect_none_without_login(cases);
}

TEST_F(ServerFormTest, AServerThatCannotBeReadHasNoForm) {
    answer({{"servergetvariables", refusal(2568)}});
    EXPECT_EQ(ask("connection:get-editable-server-properties").error().server_code, 2568);
    answer({{"servergetvariables", row({{"virtualserver_antiflood_points_tick_reduce", "7"}})}});
    EXPECT_EQ(
        ask("connection:get-editable-server-properties")->at("virtualserver_antiflood_points_tick_reduce"),
        7);
    // With the list emptied, IsEmpty below proves that the form came from what the tab knows after
    // the notification and that no new servergetvariables was sent.
    commands.clear();
    hear("notifyserveredited virtualserver_maxclients=9 virtualserver_password=secret");
    auto form = ask("connection:get-editable-server-properties");
    EXPECT_EQ(form->at("virtualserver_maxclients"), 9);
    EXPECT_EQ(form->at("virtualserver_flag_password"), true);
    EXPECT_THAT(commands, IsEmpty());
    answer({{"serveredit", refusal(2568, "no right")}});
    EXPECT_EQ(ask("connection:edit-server", {{"virtualserver_name", "X"}}).error().text,
              "Serveredit fehlgeschlagen: no right");
}

}  // namespace
}  // namespace kq
