#include "session/mute.h"

#include "session/voice_routing.h"
#include "session_test.h"

namespace kq {
namespace {

struct MuteTest : SessionTest {
    // "-" the microphone is open, "m" it is muted, "d" deafened, "D" deafened with the microphone muted
    // before.
    static char flags(const Tab& tab) {
        const Session& session = tab.session;
        if (session.output_muted)
            return !session.input_muted ? '?' : session.mic_muted_before_deafen ? 'D' : 'd';
        return session.input_muted ? 'm' : '-';
    }
    void press(char key) {
        switch (key) {
            case 'm':
                return set_input_muted(registry, true);
            case 'u':
                return set_input_muted(registry, false);
            case 'd':
                return set_output_muted(registry, true);
            case 'h':
                return set_output_muted(registry, false);
            case 'a':
                tab->session.away = true;
                return mute_for_away(*tab);
            case 'b':
                tab->session.away = false;
                return restore_mute_after_away(*tab, true);
            case 'x':
                tab->session.away = false;
                return restore_mute_after_away(*tab, false);  // disconnected
        }
    }
    Json saved() { return read_json_file(folder.path, "audio-prefs.json"); }
};

TEST_F(MuteTest, WhatIsPressedAndWhatFollows) {
    // m mute, u unmute, d deafen, h hear again, a go away, b come back, x the connection ends
    for (auto [keys, result] : {std::pair("m", "m"),
                                {"mu", "m-"},
                                {"dh", "d-"},
                                {"mdh", "mDm"},
                                {"du", "d-"},
                                {"dmh", "dDm"},
                                {"mdu", "mD-"},
                                {"ddh", "dd-"},
                                {"ab", "d-"},
                                {"mab", "mdm"},
                                {"dab", "ddd"},
                                {"dabh", "ddd-"},
                                {"aab", "dd-"},
                                {"auhb", "ddd-"},
                                {"ax", "d-"},
                                {"mx", "mm"},
                                {"b", "-"},
                                // what is pressed while away stays when the user comes back
                                {"amb", "dDm"},
                                {"adbh", "ddd-"},
                                {"madbh", "mdDDm"}}) {
        tab->session.input_muted = tab->session.output_muted = tab->session.mic_muted_before_deafen = false;
        tab->session.mute_before_away.reset();
        std::string seen_flags;
        for (char key : std::string_view(keys)) {
            press(key);
            seen_flags += flags(*tab);
        }
        EXPECT_EQ(seen_flags, result) << keys;
    }
}

TEST_F(MuteTest, OneTabSpeaks) {
    auto second = connect("tab-2", true);
    EXPECT_EQ(flags(*tab), 'm');
    EXPECT_EQ(flags(*second), '-');
    press('u');
    EXPECT_EQ(flags(*tab), '-');
    EXPECT_EQ(flags(*second), 'm');
    press('d');
    EXPECT_EQ(flags(*connect("tab-3", true)), 'D');
    EXPECT_EQ(flags(*second), 'm');
}

TEST_F(MuteTest, TheServerLearnsTheFlagsInTheOrderOfTheChanges) {
    while (tab->outgoing.pop_now()) {
    }
    std::string expected, sent;
    for (char key : std::string("mudhdumu")) {
        press(key);
        expected += tab->session.input_muted ? tab->session.output_muted ? "11 " : "10 " : "00 ";
    }
    runtime.run_for(milliseconds(0));
    while (auto item = tab->outgoing.pop_now()) {
        const auto& request = std::get<Request>(*item);
        EXPECT_EQ(request.command, "clientupdate");
        sent += request.params.at(0).second + request.params.at(1).second + " ";
    }
    EXPECT_EQ(sent, expected);
}

TEST_F(MuteTest, TheLastChoiceIsKeptForTheNextStart) {
    close_tab(registry, "tab-1");
    set_output_muted(registry, true);
    set_output_muted(registry, false);
    set_output_muted(registry, true);
    runtime.run_for(seconds(1));
    EXPECT_EQ(saved(), (Json{{"inputMuted", false}, {"outputMuted", true}, {"micMutedBeforeDeafen", false}}));

    TabRegistry next(runtime, events, folder.path);
    auto first = add_tab(next, "tab-1", "voice.example.org", "me", false);
    EXPECT_EQ(flags(*first), 'd');

    for (auto [text, input] : {std::pair("[true,false,true]", true),
                               {"{\"inputMuted\":true,\"x\":1}", true},
                               {"{\"inputMuted\":true,\"outputMuted\":1}", false},
                               {"[true]", false},
                               {"{", false}}) {
        ASSERT_TRUE(write_file(folder.path / "audio-prefs.json", text));
        EXPECT_EQ(load_mute_preference(folder.path).input_muted, input) << text;
    }
}

}  // namespace
}  // namespace kq
